import type { Browser, BrowserContext, BrowserContextOptions } from 'playwright';
import { test as base, inject } from 'vitest';
import { type Demo, startDemo } from '../demo/server';
import { launchChromium } from '../tools/chromium';
import type {} from './build-page';
import { type DocumentChange, User } from './user';

export const pageFolder = inject('pageFolder');

/** A phone with a touch screen, unless the options say otherwise. With a `geolocation` the page may ask for it. */
export type DeviceOptions = BrowserContextOptions;

export interface MapOptions extends DeviceOptions {
  readonly change?: DocumentChange;
  /** Runs before the page is opened: for routes, clocks and listeners. */
  readonly prepare?: (user: User) => unknown;
}

interface Fixtures {
  browser: Browser;
  /** What the demo serves as its page. */
  servedFolder: string;
  /** The test's own, on a free port. */
  demo: Demo;
  /** Somebody with a device of their own, before an empty page. */
  newUser: (options?: DeviceOptions) => Promise<User>;
  user: User;
  /** Takes a new user through the start to the demo's configuration of that name. */
  openMap: (name?: string, options?: MapOptions) => Promise<User>;
}

/** A route that is still waiting for an answer must not fail the run when its page goes away. */
async function closeDevice(device: BrowserContext): Promise<void> {
  const routed = [device, ...device.pages()];
  await Promise.all(routed.map((place) => place.unrouteAll({ behavior: 'ignoreErrors' })));
  await device.close();
}

/** For tests that drive the built page. They share nothing but the browser, so `test.concurrent` is safe. */
export const test = base.extend<Fixtures>({
  browser: [
    // biome-ignore lint/correctness/noEmptyPattern: this is how a fixture says that it needs no other.
    async ({}, use) => {
      const browser = await launchChromium();
      await use(browser);
      await browser.close();
    },
    { scope: 'file' },
  ],
  servedFolder: pageFolder,
  demo: async ({ servedFolder }, use) => {
    const demo = await startDemo({ port: 0, pageFolder: servedFolder });
    await use(demo);
    await demo.close();
  },
  newUser: async ({ browser, demo }, use) => {
    const users: User[] = [];
    await use(async (options = {}) => {
      const device = await browser.newContext({
        viewport: { width: 360, height: 740 },
        hasTouch: true,
        permissions: options.geolocation ? ['geolocation'] : [],
        ...options,
      });
      const user = new User(await device.newPage(), demo);
      users.push(user);
      return user;
    });
    const [uncaught] = users.flatMap(({ errors }) => errors);
    await Promise.all(users.map(({ page }) => closeDevice(page.context())));
    if (uncaught) throw new Error(`The page did not catch: ${uncaught.message}`, { cause: uncaught });
  },
  user: async ({ newUser }, use) => use(await newUser()),
  openMap: ({ newUser }, use) =>
    use(async (name, { change, prepare, ...device } = {}) => {
      const user = await newUser(device);
      if (change) await user.changeDocuments(change);
      await prepare?.(user);
      await user.openMap(name);
      return user;
    }),
});

/** The same, before the page of the test edition. */
export const editionTest = test.extend<Pick<Fixtures, 'servedFolder'>>({
  servedFolder: inject('editionFolder'),
});
