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
const deploy = (file: Blob | undefined) => () => new Response(file, { headers: { ETag: `"${file?.size}"` } });
const silence = (signal: AbortSignal) =>
  new Promise<Response>((_resolve, reject) => signal.addEventListener('abort', () => reject(signal.reason)));

beforeEach(() => {
  name = `${IdGen()}/map.gpkg`;
  requests = [];
  serve = deploy(older);
  const spy = vi.spyOn(globalThis, 'fetch').mockImplementation(async (address, { method, signal } = {}) => {
    requests.push(`${method} ${address}`);
    return serve(signal!);
  });
  return () => spy.mockRestore();
});

const deployment = (times = {}) =>
  new DeployedDatabases(files, places, { patience: 20_000, silence: 20_000, ...times });
const copy = () => files.findFile(places.dataDirectory + name);

/** Answers the size of what an opening would find. */
async function supply(times = {}, signal = new AbortController().signal) {
  await deployment(times).provide(places.dataDirectory + name, signal);
  return (await copy())?.size;
}

/** Opens the copy, runs the statement, and answers what closes it. */
async function use(statement: string) {
  const worker = new Worker(new URL('./sqlite-worker.ts', import.meta.url), { type: 'module' });
  onTestFinished(() => worker.terminate());
  const plugin = createSqlite(files, () => worker, deployment());
  const database = plugin.openDatabase({ path: places.dataDirectory + name, bgType: 1 });
  await new Promise<void>((resolve, reject) => database.open(resolve, reject));
  await new Promise((resolve, reject) => database.executeSql(statement, [], resolve, reject));
  return () => new Promise<void>((resolve, reject) => plugin.closeDatabase(database.dbpath, resolve, reject));
}

test('fetches a file once, and again when the deployment’s has changed and no tab has it open', async () => {
  const close = await use('SELECT * FROM roads');
  expect(await supply()).toBe(older!.size);
  expect(requests).toEqual(['GET', 'HEAD'].map((method) => `${method} ${places.deployedFolder}${name}`));

  serve = deploy(newer);
  expect(await supply()).toBe(older!.size);
  await close();
  expect(await supply()).toBe(newer!.size);
});

test('never replaces a file that was written to, nor one that came another way', async () => {
  await (await use('UPDATE roads SET lanes = 9'))();
  serve = deploy(newer);
  expect(await supply()).toBe(older!.size);

  name = `${IdGen()}.gpkg`;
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
  const times = text === 'has stalled' ? { silence: 20 } : {};
  serve = fault;
  await expect(supply(times)).rejects.toThrow(text);
  expect(await copy()).toBeUndefined();

  serve = deploy(older);
  await supply();
  serve = fault;
  expect(await supply(times)).toBe(older!.size);
});

test('does not wait for a slow renewal, whose file serves the next opening', async () => {
  await supply();
  const slow = createDeferred();
  serve = () => slow.promise.then(deploy(newer));
  expect(await supply({ patience: 1 })).toBe(older!.size);
  slow.resolve();
  await expect.poll(() => files.findFile(places.arrivalDirectory + name)).toBeDefined();
  serve = () => Promise.reject(new TypeError('Failed to fetch'));
  expect(await supply()).toBe(newer!.size);
});

test('breaks a download off when it is told to', async () => {
  const opening = new AbortController();
  serve = (signal) => {
    queueMicrotask(() => opening.abort());
    return silence(signal);
  };
  await expect(supply({}, opening.signal)).rejects.toThrow('The download was broken off');
});
