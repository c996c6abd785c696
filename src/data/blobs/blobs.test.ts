/*
 * Runs the blob store over the browser's private file system, with `fetch` replaced by a spy so
 * that no test needs a network. Each test builds its own store with `createStore` and gets helpers
 * beside it that look at the files directly, not through the store. The tests follow a blob
 * through its life: a reference is parsed and checked, `get` fills the cache, `commit` puts a
 * captured file there or deletes it, and `push` sends it to the service. A push of type 'put'
 * needs a commit before it, since otherwise there is no file to send.
 */
import { afterEach, describe, expect, test, vi } from 'vitest';
import { PrivateFiles } from '../../device/browser/file-system';
import { createFileTransfer } from '../../device/browser/transfer';
import { File, FileTransfer } from '../../device/files';
import { PlatformPathProvider } from '../../device/paths';
import { createHttpClient, failFromStatus } from '../../kernel/http';
import { I18n } from '../../kernel/i18n';
import { IdGen } from '../../kernel/ids';
import { BlobModel } from './blob-model';
import { type BlobOperation, BlobStore } from './blob-store';

const serviceUrl = 'https://blobs.example/all';
const reference = { id: 'one', properties: { contentType: 'image/jpeg' }, serviceUrl, version: '0.1' };
/**
 * The changes are spread last and so win over the defaults. Going through JSON text gives the
 * parser what it gets in use, a string.
 */
const blobOf = (changes: object = {}) => BlobModel.parse(JSON.stringify({ ...reference, ...changes }));

/**
 * Gives bare names without their folders, so a test sees which files exist but not where. Empty
 * folders leave no trace in the list.
 */
async function listFiles(folder: FileSystemDirectoryHandle): Promise<string[]> {
  const names = [];
  for await (const entry of folder.values())
    names.push(...(entry instanceof FileSystemDirectoryHandle ? await listFiles(entry) : [entry.name]));
  return names;
}

/** Over the browser's files, in a data directory of its own. */
function createStore() {
  const files = new PrivateFiles('https://device.example/');
  // The browser's storage outlives a test, so a new folder for each store keeps earlier files from
  // being found in the cache.
  const folder = IdGen();
  const directory = `https://device.example/${folder}/`;
  const platform = {
    file: new File(files.plugin),
    fileTransfer: { ...new FileTransfer(createFileTransfer(files), {}) },
    platformPathProvider: new PlatformPathProvider(
      { platform: 'Android' },
      { externalDataDirectory: directory },
    ),
  };
  const client = createHttpClient(failFromStatus());
  // The translation differs from its key, so an expected 'Nein: ' proves that the message went
  // through the translator.
  const i18nControlsTranslator = new I18n({
    Bootstrap: { Mobile: { Blobs: { 'Failed to upload blob: ': 'Nein: ' } } },
  });
  const shell = { simpleRestClient: client, uploadRestClient: client, i18nControlsTranslator };
  return {
    store: new BlobStore({ platform, ...shell }),
    platform,
    fetched: vi.spyOn(window, 'fetch'),
    read: async (path: string) => (await files.fileAt(path)).text(),
    async listCache() {
      // Both folders are created where they are missing: a store that has written nothing then
      // lists as empty instead of failing here.
      const own = await (await navigator.storage.getDirectory()).getDirectoryHandle(folder, { create: true });
      return listFiles(await own.getDirectoryHandle('cache', { create: true }));
    },
    async capture(text: string) {
      // Saved beside the `cache` folder and not in it, so `listCache` does not show the file
      // before a commit.
      await platform.file.save(`${directory}captured`, text);
      return `${directory}captured`;
    },
  };
}

// The spy sits on the shared `window`; left in place, its calls and faked answers would reach into
// the next test.
afterEach(() => vi.restoreAllMocks());

describe('a reference', () => {
  test('is written as it was read, and gets an id where it has none', () => {
    const text = JSON.stringify(reference);
    // Comparing text makes the order of the properties count as well as their values.
    expect(JSON.stringify(BlobModel.parse(text).toAsset())).toBe(text);
    expect(blobOf({ id: null }).getId()).not.toBe(blobOf({ id: null }).getId());
  });

  // Each case changes one property, whose name the message must give: `{ id: '..' }` expects
  // 'InvalidArgument: id must'. Many of the ids would mean another folder once used in a path,
  // some only after decoding: '%252e' becomes '%2e' and then '.'.
  test.each([
    ...[
      '',
      '.',
      '..',
      'a/b',
      'a\\b',
      '%2e%2e',
      '.%2E',
      '%2e%2e%2fx',
      '%5Cx',
      '%252e%252e',
      'a%252fb',
      'a\0',
      7,
    ].map((id) => ({ id })),
    ...['', 'file:///data', 'javascript:alert(1)', '//host/blobs', '/blobs', 'http:///x'].map(
      (serviceUrl) => ({ serviceUrl }),
    ),
    { properties: null },
    { version: null },
  ])('is refused with %j', (changes) => {
    expect(() => blobOf(changes)).toThrow(`InvalidArgument: ${Object.keys(changes)[0]} must`);
  });
});

describe('getting', () => {
  test('downloads once for all who ask, and again only when the file is gone', async () => {
    const { store, fetched, read, listCache } = createStore();
    // Builds a new response for each call, because a body can be read only once and this test
    // downloads twice.
    fetched.mockImplementation(async () => new Response('picture'));
    // These characters have a meaning in an address, so there they must be encoded, while the
    // cached file keeps the id as it is.
    const id = 'a b?#%';
    // The second request starts before the first has ended, so the single fetch below shows that
    // they share one download.
    const [path, same] = await Promise.all([store.get(blobOf({ id })), store.get(blobOf({ id }))]);
    // Another version of the same id gets the same path without a new download.
    expect([same, await store.get(blobOf({ id, version: '2' }))]).toEqual([path, path]);
    expect(fetched.mock.calls.map(([address]) => address)).toEqual([`${serviceUrl}/a%20b%3F%23%25`]);
    expect([await read(path), await listCache()]).toEqual(['picture', [`${id}.jpg`]]);

    // Deleting removes the cached file, which makes the next `get` fetch again.
    await store.commit(blobOf({ id }), 'delete');
    expect(await listCache()).toEqual([]);
    expect(await read(await store.get(blobOf({ id })))).toBe('picture');
  });

  test('keeps the downloads of two services apart, and takes a captured file before any', async () => {
    const { store, fetched, read, capture } = createStore();
    fetched.mockImplementation(async (address) => new Response(`from ${new URL(address as string).host}`));
    // Has the same id as the default reference, so only the service can tell the two files apart.
    const other = blobOf({ serviceUrl: 'https://other.example/all' });
    const paths = await Promise.all([store.get(blobOf()), store.get(other)]);
    expect(await Promise.all(paths.map(read))).toEqual(['from blobs.example', 'from other.example']);

    await store.commit(blobOf({ id: 'two' }), 'put', await capture('taken'));
    // The service differs from the one that the file was committed under. A download would have
    // read 'from moved.example'.
    const captured = await store.get(blobOf({ id: 'two', serviceUrl: 'https://moved.example' }));
    expect([captured.endsWith('/cache/two.jpg'), await read(captured)]).toEqual([true, 'taken']);
  });

  test('keeps nothing of what a shell left half written, and tries again', async () => {
    const { store, platform, fetched, read, listCache } = createStore();
    // Only the first download is replaced; the second `get` runs the real one and must not find
    // 'pic' in the cache.
    vi.spyOn(platform.fileTransfer, 'download').mockImplementationOnce(async (_address, path) => {
      await platform.file.save(path, 'pic');
      throw new Error('connection lost');
    });
    await expect(store.get(blobOf())).rejects.toThrow('connection lost');
    expect(await listCache()).toEqual([]);
    fetched.mockResolvedValue(new Response('picture'));
    expect(await read(await store.get(blobOf()))).toBe('picture');
  });

  // The answer is labelled as HTML each time, so the label alone must not decide. An image whose
  // body begins like a web page is refused and leaves no file, an image with another body is kept,
  // and so is a page where HTML was asked for.
  test.each([
    ['image/jpeg', '<!DOCTYPE html>Sign in', []],
    ['image/jpeg', 'picture', ['one.jpg']],
    ['text/html', '<!DOCTYPE html>Report', ['one.html']],
    ['application/json', '{}', ['one']],
  ])('of %s, "%s" that comes as a web page leaves %j', async (contentType, body, kept) => {
    const { store, fetched, listCache } = createStore();
    fetched.mockResolvedValue(
      new Response(body, { headers: { 'Content-Type': 'text/html; charset=utf-8' } }),
    );
    // Turns a rejection into a status, so that the cache can be checked after a failure too.
    const [{ status }] = await Promise.allSettled([store.get(blobOf({ properties: { contentType } }))]);
    expect([status, await listCache()]).toEqual([kept.length > 0 ? 'fulfilled' : 'rejected', kept]);
  });
});

describe('pushing', () => {
  test('uploads what was captured, and nothing without a file', async () => {
    const { store, fetched, capture } = createStore();
    // This failed push must not reach the network either: the count of one call below covers both
    // pushes.
    await expect(store.push(blobOf(), 'put')).rejects.toThrow('File not found');
    await store.commit(blobOf(), 'put', await capture('taken'));
    fetched.mockResolvedValue(new Response(null, { status: 201 }));
    await store.push(blobOf(), 'put');
    expect(fetched).toHaveBeenCalledTimes(1);
    // Building a request from the recorded arguments lets the method, headers and body be read
    // back in one way.
    const sent = new Request(...fetched.mock.calls[0]!);
    expect([sent.method, sent.url, sent.headers.get('content-type'), await sent.text()]).toEqual([
      'PUT',
      `${serviceUrl}/one`,
      'image/jpeg',
      'taken',
    ]);
  });

  // No status means that the network itself fails, and no message means that the push succeeds.
  test.each<[string, number | undefined, string | undefined]>([
    ['put', 302, 'Nein: 302 - Said so'],
    ['put', 403, 'Nein: 403 - Said so'],
    ['put', undefined, 'Nein: ConnectionError: no network'],
    ['delete', 200, undefined],
    ['delete', 404, 'InvalidArgument: file with provided id does not exist'],
    ['delete', 500, 'InvalidStatus: 500 Said so'],
    ['move', 200, 'InvalidArgument: operationType is not supported it must be put or delete'],
  ])('"%s" answered with %s tells: %s', async (operation, status, message) => {
    const { store, fetched, capture } = createStore();
    // Without this file a 'put' would end in 'File not found' before any answer counts.
    await store.commit(blobOf(), 'put', await capture('taken'));
    if (status) fetched.mockResolvedValue(new Response('', { status, statusText: 'Said so' }));
    else fetched.mockRejectedValue(new Error('no network'));
    // An error becomes its message, while a push that succeeds gives undefined. The cast lets
    // 'move' past the type, to reach the check at run time.
    expect(await store.push(blobOf(), operation as BlobOperation).catch((error) => error.message)).toBe(
      message,
    );
  });
});
