/*
 * Runs FileTransfer and FileOpener against the browser plugins and a real PrivateFiles store, with
 * only fetch and the click on a link replaced. A faked response travels through the silence watch
 * into the store, and the tests then look at the stored file or at the error that came back. The
 * store is shared by the tests and not emptied between them, so each test keeps to its own file
 * names.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { File, FileOpener, FileTransfer } from '../files';
import { PrivateFiles } from './file-system';
import { createFileOpener, createFileTransfer } from './transfer';

const base = 'https://device.example/files/';
const files = new PrivateFiles(base);
const file = new File(files.plugin);
const transfer = new FileTransfer(createFileTransfer(files), { 'mobile-id': 'device-1' });

afterEach(() => vi.restoreAllMocks());

test('downloads into new directories, with the given headers', async () => {
  const fetched = vi.spyOn(window, 'fetch').mockResolvedValue(new Response('picture'));
  await transfer.download('https://blobs.example/1', `${base}cache/new/1.jpg`);
  // Matched loosely, because fetch is also given the abort signal of the silence watch.
  expect(fetched).toHaveBeenCalledWith(
    'https://blobs.example/1',
    expect.objectContaining({ headers: { 'mobile-id': 'device-1' } }),
  );
  expect(await (await files.fileAt(`${base}cache/new/1.jpg`)).text()).toBe('picture');
});

test('leaves no file behind when a download fails or breaks off', async () => {
  const broken = new ReadableStream({
    start(controller) {
      controller.enqueue(new Uint8Array(10));
      controller.error(new Error('connection lost'));
    },
  });
  // The 404 fails before anything is saved, the broken stream only once saving has been handed the
  // body. Both aim at the same path, so the one check at the end covers both.
  const fetched = vi.spyOn(window, 'fetch');
  fetched.mockResolvedValueOnce(new Response('<html>', { status: 404, statusText: 'Not Found' }));
  await expect(transfer.download('a', `${base}cache/2.jpg`)).rejects.toThrow(
    'Download failed: 404 Not Found',
  );
  fetched.mockResolvedValueOnce(new Response(broken));
  await expect(transfer.download('a', `${base}cache/2.jpg`)).rejects.toThrow('connection lost');
  expect(await file.exists(`${base}cache/2.jpg`)).toBe(false);
});

test('gives up on silence, not on a download that takes long', async () => {
  const impatient = new FileTransfer(createFileTransfer(files, 1000), {});
  const trickle = (pieces: number, isEnding: boolean) =>
    new ReadableStream({
      async pull(controller) {
        await new Promise((resolve) => setTimeout(resolve, 50));
        // Once the pieces are spent and isEnding is false, a pull neither delivers nor closes, so
        // the reader is left waiting.
        if (pieces-- > 0) controller.enqueue(new Uint8Array(1));
        else if (isEnding) controller.close();
      },
    });
  // Thirty pieces at 50 ms take at least 1500 ms, longer than the allowed 1000 ms of silence, but
  // no single gap comes near it.
  const fetched = vi.spyOn(window, 'fetch').mockResolvedValueOnce(new Response(trickle(30, true)));
  await impatient.download('a', `${base}cache/slow`);
  fetched.mockResolvedValueOnce(new Response(trickle(2, false)));
  await expect(impatient.download('a', `${base}cache/silent`)).rejects.toThrow('stalled');
  expect(await file.exists(`${base}cache/silent`)).toBe(false);
});

test('opens what the browser shows in a tab and hands over the rest', async () => {
  const clicked: HTMLAnchorElement[] = [];
  // Keeps the test from really opening tabs. It has to be a function with its own "this", which is
  // the clicked link.
  vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(function (this: HTMLAnchorElement) {
    clicked.push(this);
  });
  const opener = new FileOpener(createFileOpener(files));
  await file.save(`${base}a.bin`, 'a');
  const shown = ['application/pdf', 'image/png'];
  // None of these may open in a tab: HTML is not in the pattern, and the plus sign and the comma
  // are outside the characters it allows in a subtype.
  const handedOver = ['text/html', 'image/svg+xml', 'video/any+xml', 'image/png,text/html'];
  for (const type of [...shown, ...handedOver]) await opener.open(`${base}a.bin`, type);
  // A link without a target reads as an empty string there, so the download name shows through
  // instead.
  expect(clicked.map(({ target, download }) => target || download)).toEqual([
    ...shown.map(() => '_blank'),
    ...handedOver.map(() => 'a.bin'),
  ]);
  await expect(opener.open(`${base}missing.pdf`, 'application/pdf')).rejects.toThrow('File not found');
});
