/*
 * Runs `KeptPage` against a simulated server, whose current edition is the text in `deployed` and
 * whose failures stand in `faults`. Before each test an edition "old" is kept; the test then
 * changes those two and starts the page again. Every ordinary answer has the edition's name as its
 * body, so the bodies show which edition a file came from. Work handed to `waitUntil` gathers in
 * `background`, which a test awaits before it relies on what was written.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { IdGen } from '../../kernel/ids';
import { createDeferred } from '../../kernel/promises';
import { FILE_LIST, KeptPage } from './kept-page';

type Answer = (init?: RequestInit) => Response | Promise<Response>;

/**
 * Taken before `fetch` is replaced, for the test that needs a request which really obeys its abort
 * signal.
 */
const download = globalThis.fetch;

const names = ['', 'bridge.js', 'app.js', 'scripts/map-1.js', 'sqlite-worker.js', 'resources/main.css'];
const silence: Answer = () => new Promise(() => {});
/**
 * The head arrives and the body never ends, so waiting for the response alone would not notice it.
 */
const stalledBody: Answer = () => new Response(new ReadableStream());
const noNetwork: Answer = () => Promise.reject(new TypeError('Failed to fetch'));

let folder: string;
let deployed: string;
/** By the name of a file, or "*" for all. */
let faults: Record<string, Answer>;
let background: Promise<unknown>[];
const waitUntil = (work: Promise<unknown>) => void background.push(work);

beforeEach(async () => {
  // A folder of its own for each test keeps its addresses apart from copies that other tests left
  // in the browser's cache.
  [folder, deployed, faults, background] = [`https://app.example/${IdGen()}/`, 'old', {}, []];
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (request, init) => {
    // The page itself has the empty name, with or without the query that `open` adds here.
    const name = new Request(request).url.slice(folder.length).replace('?debug', '');
    const body = name === FILE_LIST ? JSON.stringify(names) : deployed;
    // A fault for one name goes before the one for all. Answers are made anew for each call,
    // because a body can be read only once.
    return (faults[name] ?? faults['*'])?.(init) ?? new Response(body, { headers: { ETag: deployed } });
  });
  await new KeptPage(folder).adopt();
  // Vitest runs the returned function after each test.
  return () => vi.restoreAllMocks();
});

/** The browser ends its worker whenever it likes, so each request here meets a new one. */
const worker = (isPatient: boolean) => new KeptPage(folder, isPatient ? 30_000 : 50);
const open = (isPatient = true) => worker(isPatient).open(new Request(`${folder}?debug`), waitUntil);
const load = async (name: string, init?: RequestInit, isPatient = true) =>
  (await worker(isPatient).respond(new Request(folder + name, init), waitUntil)).text();

/** The editions that the files of one start are of. */
async function start(isPatient = true): Promise<string[]> {
  // The page comes first, since opening it settles which edition its files are then served from. A
  // single text in the result means that no editions were mixed.
  const page = await (await open(isPatient)).text();
  return [...new Set([page, ...(await Promise.all(names.slice(1).map((name) => load(name))))])];
}

test('a new deployment runs at the next start, and then without a network', async () => {
  deployed = 'new';
  expect(await start()).toEqual(['new']);
  // With every request failing, what is served now can only be a copy.
  faults = { '*': noNetwork };
  expect(await start()).toEqual(['new']);
});

test.each<[string, Answer, boolean]>([
  ['is silent', silence, false],
  ['stalls in its body', stalledBody, false],
  ['is broken off', noNetwork, true],
  ['fails', () => new Response('', { status: 503 }), true],
])('when one new file %s, all files are the old ones', async (_fault, answer, isPatient) => {
  deployed = 'new';
  // The page, a script and the list are each tried, as a fault in one of them must hold back the
  // whole edition.
  for (const name of ['', 'app.js', FILE_LIST]) {
    faults = { [name]: answer };
    expect(await start(isPatient)).toEqual(['old']);
  }
});

test('a deployment that still lacks one of its scripts does not take the place of the kept one', async () => {
  deployed = 'new';
  // A 404 is an answer that can be kept for other files, but a listed script without code makes
  // the renewal fail.
  faults = { 'scripts/map-1.js': () => new Response('', { status: 404 }) };
  expect(await start()).toEqual(['old']);
});

test('an edition that comes late is kept from the page that runs, and serves the next', async () => {
  const slow = createDeferred();
  deployed = 'new';
  faults = { 'app.js': () => slow.promise.then(() => new Response('new')) };
  expect(await start(false)).toEqual(['old']);
  slow.resolve();
  // The renewal went on after `open` had stopped waiting. Once it is done the new edition is
  // stored, yet the running page must still get the old one.
  await Promise.all(background);
  expect(await load('sqlite-worker.js')).toBe('old');
  faults = { '*': noNetwork };
  expect(await start()).toEqual(['new']);
});

test('only the page itself is urgent, not the files that are kept for later', async () => {
  // Clears the calls that `adopt` made during the setup.
  const { calls } = vi.mocked(fetch).mockClear().mock;
  await open();
  await Promise.all(background);
  // Without this the next check could pass with no file requested at all. Here nine requests are
  // made: the page, the list and seven files, against six names.
  expect(calls.length).toBeGreaterThan(names.length);
  const urgent = calls.filter(([, init]) => init?.priority !== 'low');
  expect(urgent.map(([request]) => new Request(request).url)).toEqual([`${folder}?debug`]);
});

test('a start that overtakes the writing of a copy leaves one', async () => {
  deployed = 'new';
  faults = { 'app.js': (init) => download('data:text/javascript,new', { signal: init!.signal! }) };
  const page = worker(true);
  const { put } = Cache.prototype;
  // The first write to the cache starts a second renewal, which aborts the requests of the first
  // in the middle of its writing. As the network is gone by then, only the first can leave a new
  // copy.
  vi.spyOn(Cache.prototype, 'put').mockImplementationOnce(function (this: Cache, ...file) {
    faults['*'] = noNetwork;
    waitUntil(page.adopt());
    return put.apply(this, file);
  });
  await page.open(new Request(folder), waitUntil);
  await Promise.all(background);
  expect(await start()).toEqual(['new']);
});

test('a tab must ask for a kept script each time, however long the server lets it stay', async () => {
  faults = { 'app.js': () => new Response('new', { headers: { 'Cache-Control': 'max-age=86400' } }) };
  await open();
  const { headers } = await worker(true).respond(new Request(`${folder}app.js`), waitUntil);
  expect(headers.get('Cache-Control')).toBe('no-cache');
});

test('a page that was reloaded past the worker gets files as new as itself', async () => {
  deployed = 'new';
  // The same object must adopt and respond, because `respond` waits for the adoption that this
  // object holds.
  const page = worker(true);
  waitUntil(page.adopt());
  expect(await (await page.respond(new Request(`${folder}sqlite-worker.js`), waitUntil)).text()).toBe('new');
});

// With 401 the page's status gives it away; with 200 it is the HTML that comes in place of
// `bridge.js`. Either way nothing is stored and the server's answer is shown.
test.each([401, 200])(
  'a server that asks who is there with %i is heard, and costs no copy',
  async (status) => {
    faults = { '*': () => new Response('Sign in', { status, headers: { 'Content-Type': 'text/html' } }) };
    expect(await (await open()).text()).toBe('Sign in');
    faults = { '*': noNetwork };
    expect(await start()).toEqual(['old']);
  },
);

test('neither a spoilt list nor a full device keeps a new deployment from its users', async () => {
  deployed = 'new';
  // The trailing comma makes it invalid JSON, so the renewal goes by its fixed names alone.
  faults = { [FILE_LIST]: () => new Response('["app.js",]') };
  expect(await start()).toEqual(['new']);
  deployed = 'newer';
  vi.spyOn(Cache.prototype, 'put').mockRejectedValue(new DOMException('Full', 'QuotaExceededError'));
  expect(await start()).toEqual(['newer']);
});

test('a file on no list is the server’s while that answers, and its copy while that stalls', async () => {
  // The loop assigns the shared variable itself, so the simulated server changes its edition with
  // each round.
  for (deployed of ['old', 'new']) {
    expect(await load('nls/de/Core.json')).toBe(deployed);
    await Promise.all(background);
  }
  faults = { '*': stalledBody };
  expect(await load('nls/de/Core.json', {}, false)).toBe('new');
});

// Each row has one reason against keeping: a query, credentials, a request not to store, a private
// answer, and a query at the page's own address.
test.each<[string, RequestInit, HeadersInit]>([
  ['data/wfs?token=secret', {}, {}],
  ['data/mine.json', { headers: { Authorization: 'Basic secret' } }, {}],
  ['data/notes.geojson', { cache: 'no-store' }, {}],
  ['data/account.json', {}, { 'Cache-Control': 'private' }],
  ['?service=WMS', {}, {}],
])('what a service answers to %s is not kept', async (name, init, headers) => {
  faults = { [name]: () => new Response('for one user', { headers }) };
  expect(await load(name, init)).toBe('for one user');
  await Promise.all(background);
  faults = { '*': noNetwork };
  // A copy would have been served in place of the network's error, so the error shows that there
  // is none.
  await expect(load(name, init)).rejects.toThrow('Failed to fetch');
});
