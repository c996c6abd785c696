/*
 * Saves files under the device's base address and asks for them as the page would, through
 * "respond". The cases cover which uses are admitted and how odd characters in names survive the
 * way from saving to serving.
 */
import { expect, test } from 'vitest';
import { File } from '../files';
import { PrivateFiles } from './file-system';
import { respond } from './served-files';

const base = 'https://device.example/files/';
const files = new PrivateFiles(base);

test('serves files to the page, but never as its scripts', async () => {
  await files.save(`${base}zdjęcia/my signature.svg`, new Blob(['<svg/>']).stream());
  // URL encodes the space and the Polish letters, as a browser does in a request. No file has "?1"
  // in its name, so the second lookup, without the query, finds it.
  const address = new URL(`${base}zdjęcia/my signature.svg?1`).href;
  const picture = await respond(files, address, 'image');
  expect([picture.status, picture.headers.get('content-type')]).toEqual([200, 'image/svg+xml']);
  expect(await picture.text()).toBe('<svg/>');
  expect((await respond(files, address, 'script')).status).toBe(404);
  expect((await respond(files, `${base}data/missing.svg`, 'image')).status).toBe(404);
});

test.each(['a%23b%3F.txt', 'a#b?.txt', '50% ż.txt', 'a%2Fb.txt', 'dir%20%231/a.txt'])(
  'what the app saves as %s is read and served at that address',
  async (path) => {
    const file = new File(files.plugin);
    // The content is the path itself, so a mix-up of two similar names would show.
    await file.save(base + path, path);
    expect(new TextDecoder().decode(await file.read(base + path))).toBe(path);
    expect(await (await respond(files, new URL(base + path).href, 'image')).text()).toBe(path);
  },
);
