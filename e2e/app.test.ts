/*
 * Walks through the app as a user does, from the first screen to the map and out again, in a
 * browser against the demo server. The user fixture does the pressing and waiting, while
 * demo.controls makes paths of the server fail or lag and counts the requests that reach them. The
 * tests cover faults of the service, work without a network, changing the map, leaving the app and
 * what the page refuses or gives away. A spoilt path stays so until it is reset, so the order of
 * spoiling, acting and resetting matters.
 */
import { describe, expect, vi } from 'vitest';
import { demoAccount, inspectorAccount } from '../demo/configuration-service';
import type { Fault } from '../demo/controls';
import { sampleConfiguration } from '../src/model/sample';
import { test } from './fixtures';

/**
 * The tests overlap in time, those from the table included, so none may count on what another has
 * done.
 */
const it = test.concurrent;

it('a new user comes from the agreement to a map that can be seen', async ({ user, expect }) => {
  await user.openMap();
  // One digit allows 0.05 either way: sea from 0.25 to 0.35 and land from 0.45 to 0.55. The look
  // is polled because the map fills in bit by bit.
  const view = { sea: expect.closeTo(0.3, 1), land: expect.closeTo(0.5, 1) };
  await expect.poll(() => user.lookAtMap()).toEqual(view);
});

it('a configuration that uses all there is opens, also where the services are missing', async ({
  openMap,
}) => {
  const user = await openMap('World map', {
    // The document is replaced as a whole by the sample, which needs the demo's address for its
    // services.
    change: (_, demo) => ({ ...sampleConfiguration(demo.address), startingWorkspaceId: 'harbour' }),
  });
  // A single loaded tile is enough; if none appears, the wait itself fails the test.
  await user.page.locator('.leaflet-tile-loaded').first().waitFor();
});

it('a remembered user needs only the password, also without a network', async ({ user }) => {
  const { page, demo } = user;
  await user.openMap('Poland, national grid');
  await page.reload();
  await user.expectScreen('Sign in');
  expect(await page.getByLabel('Login').inputValue()).toBe(demoAccount.username);

  // Without this wait the network could go before the page is stored, and the goto below would
  // have nothing to load.
  await user.waitUntilPageIsKept();
  await page.context().setOffline(true);
  // Starts the counts afresh, so the zero at the end speaks only of the time without a network.
  demo.controls.reset();
  await page.goto(`${demo.address}/index.html`);
  // A wrong password comes first, to show that it is really checked offline and not just waved
  // through.
  await user.signIn({ ...demoAccount, password: 'wrong' });
  await user.expectAlert(refused);
  await user.signIn();
  await user.expectMap('Poland, national grid');
  expect(demo.controls.count('/configuration-service')).toBe(0);
});

it('another configuration leaves nothing of the first behind', async ({ user, expect }) => {
  const { page } = user;
  const greetings: string[] = [];
  page.on('console', (message) => {
    if (message.text().startsWith('Hello')) greetings.push(message.text());
  });
  await user.openMap();
  await page.evaluate(() => {
    const elements = ['#map', '#sidebar', '#attributions'].map(
      (selector) => document.querySelector(selector)!,
    );
    // Weak references do not keep the elements alive, so counting them cannot itself cause the
    // leak that the test looks for.
    const first = elements.map((element) => new WeakRef(element));
    Object.assign(globalThis, { countFirst: () => first.filter((element) => element.deref()).length });
  });
  await user.pressInSideBar('Configurations');
  await user.press('Poland, national grid');
  await user.expectMap('Poland, national grid');
  // The customization script runs for each map.
  expect(greetings).toEqual(['Hello, demo', 'Hello, demo']);
  // Whatever still listened for the first map would keep its elements.
  const countFirst = async () => {
    // Elements only vanish from the count after a collection, and one may not be enough, so each
    // poll asks for another.
    await page.requestGC();
    return page.evaluate<number>('countFirst()');
  };
  await expect.poll(countFirst).toBe(0);
});

const badAddress = 'The provided URL is invalid, it must be a valid either HTTP or HTTPS URL';
/**
 * The offline test further up uses this as well. That works because test bodies run after the
 * module has been evaluated.
 */
const refused = 'Your login and/or password are incorrect. Please try again or contact administrator';
const noAnswer = 'Server communication error';
const failed = 'App initialization failed';

describe('a configuration service that', () => {
  // After the fault come four texts, one for each step in the order of steps below. An undefined
  // text means that the step is not tried with the fault.
  it.for<[string, Fault, ...texts: (string | undefined)[]]>([
    ['is down', { isOffline: true }, badAddress, noAnswer, noAnswer, noAnswer],
    ['does not answer', { delay: 60_000 }, badAddress, noAnswer, noAnswer, noAnswer],
    ['answers 500', { status: 500 }, noAnswer, noAnswer, noAnswer, noAnswer],
    ['answers 400', { status: 400 }, badAddress, refused, refused, 'No or invalid configuration'],
    // Whatever answers at the address may be a service; the sign-in tells.
    ['answers nonsense', { isNonsense: true }, undefined, failed, failed, failed],
  ])('%s is told on each screen, and the user can go on', async ([, fault, ...texts], { user, expect }) => {
    const { page, demo } = user;
    // The page's timers have to be replaced before it starts them; otherwise the jump in time
    // below would not reach them.
    await page.clock.install();
    await user.openStartScreen();
    const steps: [path: string, step: () => Promise<void>][] = [
      ['/validate', () => user.goToService()],
      ['/authenticate', () => user.signIn()],
      ['/configurationsMetadata', () => user.signIn()],
      ['/configuration', () => user.press('World map')],
    ];
    // For each step the fault is set, the step is tried, its alert is read and the fault is
    // lifted. The same step is then repeated to reach the next screen.
    for (const [index, [name, step]] of steps.entries()) {
      const path = `/configuration-service${name}`;
      const text = texts[index];
      if (text !== undefined) {
        demo.controls.spoil(path, fault);
        await step();
        if (fault.delay) {
          // The request must have arrived before the clock jumps, or the page's time limit might
          // not be running yet. The server would answer after 60 seconds, so 30 seconds in the
          // page end the wait first.
          await expect.poll(() => demo.controls.count(path)).toBe(1);
          await page.clock.fastForward(30_000);
        }
        await user.expectAlert(text);
        demo.controls.reset();
      }
      // The next step signs in again.
      if (name !== '/authenticate') await step();
    }
    await user.expectMap('World map');
  });

  it('is slow is asked once, whatever is pressed meanwhile', async ({ user }) => {
    const { page, demo } = user;
    await user.openStartScreen();
    await user.goToService();
    // Set after the service was chosen, so the delay affects what follows. The path is the common
    // start of the four paths counted below.
    demo.controls.spoil('/configuration-service', { delay: 500 });
    await user.signIn();
    await user.pressKeys('Enter', 'Tab', 'Enter', 'Tab', 'Enter');
    await user.expectScreen('Choose configuration');
    await page.getByRole('button', { name: 'World map' }).dblclick();
    await user.pressKeys('Enter', 'Tab', 'Enter', 'Tab', 'Enter', 'Tab', 'Enter');
    await user.expectMap('World map');
    await user.pressInSideBar('Configurations');
    await user.pressKeys('Enter', 'Tab', 'Enter', 'Tab', 'Enter');
    await user.expectScreen('Choose configuration');
    const asked = ['authenticate', 'configurationsMetadata', 'configuration', 'signout'].map((name) =>
      demo.controls.count(`/configuration-service/${name}`),
    );
    // One sign-in, the list fetched on arrival and again on the way back, one configuration
    // despite the double click, and no sign-out set off by stray keys.
    expect(asked).toEqual([1, 2, 1, 0]);
  });
});

it('signing out leads to the sign-in, from which no key reaches the map', async ({ user }) => {
  const { page, demo } = user;
  await user.openMap();
  await user.pressInSideBar('Sign out');
  await user.expectScreen('Sign in');
  expect(await page.getByLabel('Login').inputValue()).toBe(demoAccount.username);
  const reached = new Set<string | undefined>();
  // Twelve tabs are meant to go around the screen. Each time, the id of the section that holds the
  // focus is noted, or undefined where the focus is in none.
  for (let count = 0; count < 12; count++) {
    await user.pressKeys('Tab');
    reached.add(
      await page.evaluate(() => document.activeElement?.closest<HTMLElement>('.mapSection > *')?.id),
    );
  }
  // Focus outside the sections is allowed; what remains must be the sign-in screen alone.
  reached.delete(undefined);
  expect([...reached]).toEqual(['signInScreenView']);
  expect(demo.controls.count('/configuration-service/signout')).toBe(1);
  expect(await page.evaluate(() => localStorage.getItem('configuration'))).toBeNull();
});

it("the device's back button closes the side bar, then warns, then leaves the app", async ({ user }) => {
  const { page } = user;
  await user.openMap();
  const pressBack = () => page.evaluate(() => document.dispatchEvent(new Event('backbutton')));
  const sideBar = page.getByRole('dialog', { name: 'Menu' });
  const warning = page.getByText('Press back button again to quit the application');
  await user.press('Menu');
  await sideBar.waitFor();
  await pressBack();
  await sideBar.waitFor({ state: 'hidden' });
  // The first press is used up by the side bar and must not count towards leaving.
  expect(await warning.count()).toBe(0);
  await pressBack();
  await warning.waitFor();
  await pressBack();
  await page.waitForURL('about:blank');
});

it('the page refuses scripts of other origins and evaluated code', async ({ user }) => {
  const { page, demo } = user;
  await user.openStartScreen();
  // The page's one inline script, which shells call, is admitted by its hash.
  expect(await page.evaluate('typeof handleOpenURL')).toBe('function');
  const refusals = await page.evaluate(
    async (foreignScript) => {
      const directives: string[] = [];
      document.addEventListener('securitypolicyviolation', (event) =>
        directives.push(event.effectiveDirective),
      );
      // The same server under another host name is another origin to the browser, so this script
      // must be refused although the file could be served.
      const script = Object.assign(document.createElement('script'), { src: foreignScript });
      document.body.append(script);
      document.body.insertAdjacentHTML('beforeend', '<img src="data:," onerror="document.title = 1">');
      // In a turn of the page's own, since whoever drives the browser may evaluate.
      setTimeout(() => {
        // biome-ignore lint/security/noGlobalEval: the page must refuse it.
        eval('document.title = 1');
      });
      // The three refusals arrive in their own time, so the script waits for that many; fewer
      // would leave the test to run into its time limit.
      while (directives.length < 3) await new Promise((resolve) => setTimeout(resolve, 50));
      return directives;
    },
    `${demo.address.replace('127.0.0.1', 'localhost')}/custom.js`,
  );
  // Sorted because the order of arrival is not fixed. The eval gives script-src, the onerror
  // attribute script-src-attr and the foreign script script-src-elem.
  expect(refusals.sort()).toEqual(['script-src', 'script-src-attr', 'script-src-elem']);
  await vi.waitUntil(() => user.errors.length > 0);
  // Taking the error out with splice leaves the list empty, as this one was provoked on purpose.
  expect(user.errors.splice(0)).toMatchObject([{ name: 'EvalError' }]);
});

it('no secret reaches the log or lies on the device in the clear', async ({ user }) => {
  const { page } = user;
  const secrets = [inspectorAccount.password, 'a wrong one'];
  page.on('response', async (response) => {
    if (response.url().endsWith('/authenticate') && response.ok()) {
      // The token is known only once the service has issued it, so it joins the list from the
      // successful answer. The refused attempt adds none.
      secrets.push((await response.json()).token);
    }
  });
  // Installed before the page's own code runs, so no early line escapes the record.
  await page.addInitScript(() => {
    const lines: string[] = [];
    Object.assign(globalThis, { readLog: () => lines.join('\n') });
    // An Error turns into an empty record under JSON.stringify, since its own members are not
    // enumerable. Naming them brings out a secret hidden in a message or an added field.
    const describe = (value: unknown) =>
      value instanceof Error
        ? `${value.stack} ${JSON.stringify(value, Object.getOwnPropertyNames(value))}`
        : JSON.stringify(value);
    for (const level of ['log', 'debug', 'info', 'warn', 'error'] as const) {
      console[level] = (...message) => lines.push(message.map(describe).join(' '));
    }
  });
  await user.openStartScreen('?debug');
  await user.goToService();
  await user.signIn({ ...inspectorAccount, password: 'a wrong one' });
  await user.expectAlert(refused);
  await user.signIn(inspectorAccount);
  await user.expectMap('World map');

  const log = await page.evaluate<string>('readLog()');
  const stored = await page.evaluate(async () => {
    const answer = <T>(request: IDBRequest<T>) =>
      new Promise<T>((resolve, reject) => {
        request.onsuccess = () => resolve(request.result);
        request.onerror = () => reject(request.error);
      });
    // Goes down through nested records and lists and joins what it finds. Binary data is decoded
    // with one character for each byte, so plain ASCII text within it would still be found.
    const read = (value: unknown): string => {
      if (value instanceof ArrayBuffer) return new TextDecoder('latin1').decode(value);
      if (typeof value !== 'object' || value === null) return String(value);
      return Object.values(value).map(read).join(' ');
    };
    const texts = [JSON.stringify({ ...localStorage, ...sessionStorage })];
    for (const { name } of await indexedDB.databases()) {
      const database = await answer(indexedDB.open(name!));
      for (const store of database.objectStoreNames) {
        const values = await answer(database.transaction(store).objectStore(store).getAll());
        texts.push(`${name} ${store}: ${values.map(read).join(' ')}`);
      }
    }
    return texts.join('\n');
  });
  // These three checks guard the ones below, which would also pass on an empty log, an unread
  // database or a list without the token. The three secrets are the right password, the wrong one
  // and the token.
  expect(log).toContain('authenticate online [STOP]');
  expect(stored).toContain('qrl_ss values');
  expect(secrets).toHaveLength(3);
  // The last one is a word of the configuration document.
  for (const secret of [...secrets, 'startingWorkspaceId']) {
    expect(log).not.toContain(secret);
    expect(stored).not.toContain(secret);
  }
});
