import { expect, test } from 'vitest';
import { PrivateFiles } from './file-system';
import { respond } from './served-files';

const base = 'https://device.example/files/';
const files = new PrivateFiles(base);

test('serves files to the page, but never as its scripts', async () => {
  await files.save(`${base}zdjęcia/my signature.svg`, new Blob(['<svg/>']).stream());
  const address = new URL(`${base}zdjęcia/my signature.svg?1`).href;
  const picture = await respond(files, base, address, 'image');
  expect([picture.status, picture.headers.get('content-type')]).toEqual([200, 'image/svg+xml']);
  expect(await picture.text()).toBe('<svg/>');
  expect((await respond(files, base, address, 'script')).status).toBe(404);
  expect((await respond(files, base, `${base}data/missing.svg`, 'image')).status).toBe(404);
});
