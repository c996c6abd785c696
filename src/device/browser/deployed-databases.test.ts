/*
 * Checks when a deployed database is downloaded, renewed, kept or refused. `fetch` is replaced by
 * `serve`, which a test exchanges to change what the server does, and `requests` records what was
 * asked. Files are real ones in the browser's storage, told apart by their size. `supply` makes a
 * new `DeployedDatabases` each time and so acts as a new start of the app, while `oneStart` and a
 * supplier passed to `use` keep one across openings.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { IdGen } from '../../kernel/ids';
import { createDeferred } from '../../kernel/promises';
import { DeployedDatabases } from './deployed-databases';
import { PrivateFiles } from './file-system';
import layers from './fixtures/layers.gpkg?url';
import tiles from './fixtures/tiles.gpkg?url';
import { createSqlite } from './sqlite';

const base = 'https://device.example/files/';
const files = new PrivateFiles(base);
/**
 * Fetched while the module loads, before `beforeEach` replaces `fetch`. The two must differ in
 * size, because sizes and the tags made of them are all that the tests compare.
 */
const [older, newer] = await Promise.all(
  [layers, tiles].map(async (address) => (await fetch(address)).blob()),
);
const places = {
  dataDirectory: `${base}data/`,
  arrivalDirectory: `${base}arrived/`,
  deployedFolder: 'https://app.example/databases/',
};

let name: string;
let serve: (signal: AbortSignal) => Response | Promise<Response>;
let requests: string[];
/**
 * Makes a new response for each request, as a body can be read only once. The tag is the file's
 * size, so another file means another tag.
 */
const deploy = (file: Blob | undefined) => () => new Response(file, { headers: { ETag: `"${file?.size}"` } });
/**
 * A server that never answers: only the abort ends the request, with the signal's reason.
 */
const silence = (signal: AbortSignal) =>
  new Promise<Response>((_resolve, reject) => signal.addEventListener('abort', () => reject(signal.reason)));

beforeEach(() => {
  // A new name for each test keeps files and notes of earlier ones out of it.
  name = `${IdGen()}/map.gpkg`;
  requests = [];
  serve = deploy(older);
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (address, { method, signal } = {}) => {
    requests.push(`${method} ${address}`);
    return serve(signal!);
  });
  return () => vi.restoreAllMocks();
});

/**
 * The times are milliseconds. The 20 seconds are long enough not to matter, so a test shortens
 * just the one it is about.
 */
const deployment = (times = {}) =>
  new DeployedDatabases(files, places, { patience: 20_000, silence: 20_000, ...times });
const copy = () => files.findFile(places.dataDirectory + name);

/** Answers the size of what an opening would find. */
async function supply(times = {}, signal = new AbortController().signal) {
  await deployment(times).provide(places.dataDirectory + name, signal);
  return (await copy())?.size;
}

/** Opens the copy, runs the statement, and answers what closes it. */
async function use(statement: string, supplier = deployment()) {
  const worker = new Worker(new URL('./sqlite-worker.ts', import.meta.url), { type: 'module' });
  onTestFinished(() => worker.terminate());
  const plugin = createSqlite(files, () => worker, supplier);
  const database = plugin.openDatabase({ path: places.dataDirectory + name, bgType: 1 });
  await new Promise<void>((resolve, reject) => database.open(resolve, reject));
  const close = () =>
    new Promise<void>((resolve, reject) => plugin.closeDatabase(database.dbpath, resolve, reject));
  // A failed statement closes the database before its error is passed on; left open, the file
  // could not be replaced by later steps.
  await new Promise((resolve, reject) => database.executeSql(statement, [], resolve, reject)).catch((error) =>
    close().then(() => Promise.reject(error)),
  );
  return close;
}

test('fetches a file once, and again when the deployment’s has changed and no tab has it open', async () => {
  const close = await use('SELECT * FROM roads');
  expect(await supply()).toBe(older!.size);
  // The first opening downloads; the second only asks for the headers and finds the same tag.
  expect(requests).toEqual(['GET', 'HEAD'].map((method) => `${method} ${places.deployedFolder}${name}`));

  serve = deploy(newer);
  // The database is still open here, so the older file stays although the server has a newer one.
  expect(await supply()).toBe(older!.size);
  await close();
  expect(await supply()).toBe(newer!.size);
});

test('never replaces a file that was written to, nor one that came another way', async () => {
  await (await use('UPDATE roads SET lanes = 9'))();
  serve = deploy(newer);
  expect(await supply()).toBe(older!.size);

  name = `${IdGen()}.gpkg`;
  // Saved without `provide`, so the file doesn't count as the deployment's and stays.
  await files.save(places.dataDirectory + name, older!.stream());
  expect(await supply()).toBe(older!.size);
});

test.each<[string, typeof serve]>([
  ['File not found', () => new Response('', { status: 404 })],
  ['Download failed: 503', () => new Response('', { status: 503 })],
  ['is no database', () => new Response('<!doctype html>Sign in to use the guest network.'.repeat(9))],
  ['is no database', () => new Response('')],
  ['is not whole', deploy(newer!.slice(0, 8192))],
  ['can’t be fetched now', () => Promise.reject(new TypeError('Failed to fetch'))],
  [
    'was broken off',
    () => new Response(new ReadableStream({ pull: (body) => body.error(new TypeError('network error')) })),
  ],
  ['has stalled', silence],
  ['has stalled', () => new Response(new ReadableStream())],
])('"%s" leaves no file, and leaves a good one alone', async (text, fault) => {
  // Only the stalling servers need a short silence; for the others, 20 ms could pass before the
  // real fault shows.
  const times = text === 'has stalled' ? { silence: 20 } : {};
  serve = fault;
  await expect(supply(times)).rejects.toThrow(text);
  expect(await copy()).toBeUndefined();

  serve = deploy(older);
  await supply();
  serve = fault;
  // With a good copy in place, the same fault no longer rejects: the opening gets the older file.
  expect(await supply(times)).toBe(older!.size);
});

test('does not wait for a slow renewal, whose file serves the next opening', async () => {
  await supply();
  const slow = createDeferred();
  serve = () => slow.promise.then(deploy(newer));
  // After 1 ms of patience the opening goes on with the old copy, while the renewal continues
  // behind it.
  expect(await supply({ patience: 1 })).toBe(older!.size);
  slow.resolve();
  // The renewed file waits in the arrival directory. The next opening puts it in place, even
  // though the server can't be reached by then.
  await expect.poll(() => files.findFile(places.arrivalDirectory + name)).toBeDefined();
  serve = () => Promise.reject(new TypeError('Failed to fetch'));
  expect(await supply()).toBe(newer!.size);
});

test('breaks a download off when it is told to', async () => {
  const opening = new AbortController();
  serve = (signal) => {
    // Delayed by a microtask so that `silence` is already listening when the abort comes.
    queueMicrotask(() => opening.abort());
    return silence(signal);
  };
  await expect(supply({}, opening.signal)).rejects.toThrow('The download was broken off');
});

/** Openings within one start of the app. */
function oneStart() {
  const supplier = deployment();
  return () => supplier.provide(places.dataDirectory + name, new AbortController().signal);
}
const methods = () => requests.map((request) => request.split(' ')[0]).join();
const noRoom = () => {
  throw new DOMException('No room', 'QuotaExceededError');
};

test.each([
  ['No room', noRoom],
  ['This browser can’t store files', undefined],
])('"%s" is remembered until the next start', async (text, createWritable) => {
  const { prototype } = FileSystemFileHandle;
  const original = prototype.createWritable;
  onTestFinished(() => void Object.assign(prototype, { createWritable: original }));
  Object.assign(prototype, { createWritable });
  const provide = oneStart();
  for (const _minute of [1, 2]) await expect(provide()).rejects.toThrow(text);
  // The second attempt fails without any request, so a large file isn't downloaded again in vain.
  expect(methods()).toBe('GET');
  prototype.createWritable = original;
  expect(await supply()).toBe(older!.size);
});

test.each([
  ['is no database', new Blob(['Sign in to use the guest network.'.repeat(9)])],
  ['is not whole', older!.slice(0, 8192)],
])('a file that %s is fetched again only when the server has another', async (text, bad) => {
  const provide = oneStart();
  serve = deploy(bad);
  for (const _minute of [1, 2]) await expect(provide()).rejects.toThrow(text);
  serve = deploy(older);
  await provide();
  // The first call downloads the bad file. The second sees the same tag and fails on the headers
  // alone. The third sees a new tag, such as that of the whole file instead of "8192", and
  // downloads.
  expect([methods(), (await copy())?.size]).toEqual(['GET,HEAD,HEAD,GET', older!.size]);
});

const damage = (file: Blob) => files.save(places.dataDirectory + name, file.stream());

test.each([
  ['emptied', new Blob([])],
  ['cut off', older!.slice(0, 8192)],
])('a copy that was %s counts as missing, unless the app has written to it', async (_how, rest) => {
  await supply();
  await damage(rest);
  expect(await supply()).toBe(older!.size);
  await (await use('UPDATE roads SET lanes = 9'))();
  await damage(rest);
  // Once written to, the copy stays even at 0 or 8192 bytes.
  expect(await supply()).toBe(rest.size);
});

test('a copy that SQLite finds damaged within is fetched anew, once for each start', async () => {
  // The first 4096 bytes and the size stay right, so the damage shows only when SQLite reads
  // further.
  const rotten = new Blob([new Uint8Array(await older!.arrayBuffer()).fill(7, 4096)]);
  await supply();
  await damage(rotten);
  const supplier = deployment();
  await expect(use('SELECT * FROM roads', supplier)).rejects.toThrow('malformed');
  await (await use('SELECT * FROM roads', supplier))();
  await damage(rotten);
  for (const _minute of [1, 2])
    await expect(use('SELECT * FROM roads', supplier)).rejects.toThrow('malformed');
  // One GET for the first supply, one HEAD at the new start, and one GET to replace the damaged
  // copy. The last two openings request nothing.
  expect(methods()).toBe('GET,HEAD,GET');
});

test('a file takes its place only once its note is written, and newer ones follow', async () => {
  const provide = oneStart();
  // Notes are kept in the browser's `Storage`, so a full one makes the writing of the note fail,
  // not the download.
  const full = vi.spyOn(Storage.prototype, 'setItem').mockImplementation(noRoom);
  for (const _minute of [1, 2]) await expect(provide()).rejects.toThrow('No room');
  expect(await copy()).toBeUndefined();
  full.mockRestore();
  for (const _opening of [1, 2]) await provide();
  // One download serves all four calls: the file is put in place when the note can be written, and
  // the HEAD is a later check for a newer one.
  expect(methods()).toBe('GET,HEAD');
  serve = deploy(newer);
  expect(await supply()).toBe(newer!.size);
});
