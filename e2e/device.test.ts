/*
 * Checks how the page keeps data on the device: that it asks the browser for lasting storage, and
 * that files written through deviceBridge can be fetched by their addresses.
 */
import type { DirectoryEntry, FileEntry } from '../src/device/bridge';
import { test } from './fixtures';
import { until } from './until';

test('the page asks for storage that lasts', async ({ user, expect }) => {
  // Runs before the page's own scripts, so the replacement is in place when they ask. Reflect.set
  // returns true, which also serves as the browser's consent.
  await user.page.addInitScript(() => {
    navigator.storage.persist = async () => Reflect.set(globalThis, 'wasAsked', true);
  });
  await user.openStartScreen();
  expect(await user.page.evaluate('globalThis.wasAsked')).toBe(true);
});

test('files can be loaded by their addresses, whatever their names hold', async ({ user, expect }) => {
  // In an address # and ? would cut a name short, and %20 must not turn into a space, because 'a
  // b.txt' is a file of its own. Each file holds its own name, so a mix-up shows in the contents.
  const names = ['plot #4.txt', 'plot', 'why?.txt', '100% żyto.txt', 'a%20b.txt', 'a b.txt'];
  await user.openStartScreen();
  // Fetches pass through the service worker only once it controls the page.
  await until(user.page, () => navigator.serviceWorker.controller !== null);
  const contents = await user.page.evaluate(async (names) => {
    const { root } = await new Promise<{ root: DirectoryEntry }>((resolve, reject) =>
      deviceBridge!.fileSystemPlugin.requestFileSystem(1, 0, resolve, reject),
    );
    const addresses: string[] = [];
    for (const name of names) {
      const entry = await new Promise<FileEntry>((resolve, reject) =>
        root.getFile(name, { create: true }, resolve, reject),
      );
      await new Promise<void>((resolve, reject) =>
        entry.createWriter((writer) => {
          writer.onwriteend = resolve;
          writer.write(new Blob([name]));
        }, reject),
      );
      addresses.push(entry.nativeURL);
    }
    // The first ones also as somebody joins them without encoding.
    addresses.push(...names.slice(0, 4).map((name) => root.nativeURL + name));
    return Promise.all(addresses.map(async (address) => (await fetch(address)).text()));
  }, names);
  // The last two names are not joined unencoded, as 'a%20b.txt' would read just like the encoded
  // address of 'a b.txt'.
  expect(contents).toEqual([...names, ...names.slice(0, 4)]);
});
