/*
 * Tests File on top of the browser's PrivateFiles plugin, so that paths, queueing and replacement
 * are tried on real storage. Faults are put in only where a test needs one, at the write stream or
 * at the address lookup. The files stay from one test to the next, which is why the tests use
 * different names.
 */
import { expect, test, vi } from 'vitest';
import { PrivateFiles } from './browser/file-system';
import { File } from './files';

const root = 'https://device.example/files/';
const file = new File(new PrivateFiles(root).plugin);
const contentOf = async (path: string) => new TextDecoder().decode(await file.read(path));

test('a saved file holds exactly the data, in the root as in a new directory', async () => {
  // The spaces around the second path are on purpose: save trims its target, while read passes the
  // address on as given, hence the trim below.
  for (const path of [`${root}note.txt`, ` ${root}saved/deep/note.txt `]) {
    // The longer text goes first. If the second save only wrote over it, "abc bytes." would be
    // left.
    await file.save(path, 'ten bytes.');
    await file.save(path, 'abc');
    expect(await contentOf(path.trim())).toBe('abc');
  }
});

test('a save that fails leaves the old file whole, and nothing beside it', async () => {
  const path = `${root}full/note.txt`;
  await file.save(path, 'old');
  const full = new DOMException('The storage is full', 'QuotaExceededError');
  // Fails one write only; later writes reach the real method again.
  vi.spyOn(FileSystemWritableFileStream.prototype, 'write').mockRejectedValueOnce(full);
  await expect(file.save(path, 'new')).rejects.toBe(full);
  expect(await contentOf(path)).toBe('old');
  expect(await file.exists(`${path}.saving`)).toBe(false);
});

test('saves to one path run one after another', async () => {
  const path = `${root}overlap.txt`;
  // The first text is 300,000 characters long, so without the queue a short later save could
  // finish before it and then be overwritten.
  const texts = ['first '.repeat(50_000), 'second', 'third '.repeat(9)];
  await Promise.all(texts.map((text) => file.save(path, text)));
  expect(await contentOf(path)).toBe(texts[2]);
});

// The first case fails on the prefix, the last on its empty file name. The two between begin with
// the root's address and are refused for a ".." among their names, in the encoded case after
// decoding.
test.each([
  ['outside of the root', 'https://device.example/other/a.txt'],
  ['a way up', `${root}data/../../a.txt`],
  ['an encoded way up', `${root}data/%2e%2E/a.txt`],
  ['a directory', `${root}data/`],
])('refuses %s as a target', async (_what, target) => {
  // The source exists, so the copy can fail only because of its target.
  await file.save(`${root}source.txt`, 'source');
  const refused = "InvalidArgument: targetPath must name a file among the device's own files";
  await expect(file.save(target, 'a')).rejects.toThrow(refused);
  await expect(file.copy(`${root}source.txt`, target)).rejects.toThrow(refused);
});

test('copies, moves and deletes files', async () => {
  await file.save(`${root}from.txt`, 'content');
  // Longer than what replaces it, so that leftovers of the old content would show.
  await file.save(`${root}placed/copy.txt`, 'something older and longer');
  expect(await file.copy(`${root}from.txt`, `${root}placed/copy.txt`)).toBe(true);
  expect(await file.move(`${root}from.txt`, `${root}placed/moved.txt`)).toBe(true);
  expect(await contentOf(`${root}placed/copy.txt`)).toBe('content');
  expect(await contentOf(`${root}placed/moved.txt`)).toBe('content');
  expect(await file.exists(`${root}from.txt`)).toBe(false);

  await file.delete(`${root}placed/copy.txt`);
  expect(await file.exists(`${root}placed/copy.txt`)).toBe(false);
});

test('tells directories from files', async () => {
  await file.save(`${root}folder/a.txt`, 'a');
  const message = 'InvalidArgument: object at specified path is not a file';
  expect(await file.exists(`${root}folder`)).toBe(false);
  await expect(file.read(`${root}folder`)).rejects.toThrow(message);
  await expect(file.delete(`${root}folder`)).rejects.toThrow(message);
  // Here the target is well formed, and the failure comes from the copying itself. The message
  // names only the last part of the path.
  await expect(file.copy(`${root}folder/a.txt`, `${root}folder`)).rejects.toThrow(
    'InvalidArgument: cannot copy file: folder',
  );
});

test('passes on failures other than a missing file', async () => {
  const plugin = new PrivateFiles(root).plugin;
  // The other methods stay, since the constructor of File checks for them.
  const locked = new File({
    ...plugin,
    resolveLocalFileSystemURL: (_path, _success, fail) => fail({ code: 2 }),
  });
  await expect(locked.exists(`${root}a.txt`)).rejects.toEqual({ code: 2 });
});
