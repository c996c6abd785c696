/*
 * Drives the page in a browser through its start: agreement, service address, sign-in, list of
 * configurations, map, and the ways back from there. Replaced files, changed documents and the
 * fake clock are put in place before the page is opened, because a route touches only requests
 * that come after it. `startToList` and `startSkipping` bring the user to the list, and the test
 * presses on from there. Outcomes are read off the screen as headings, alerts, button names and
 * the name of the running map.
 */
import { join } from 'node:path';
import type { Route } from 'playwright';
import { describe } from 'vitest';
import { demoAccount, inspectorAccount } from '../demo/configuration-service';
import { pageFolder, test } from './fixtures';
import { until } from './until';
import { type DocumentChange, serviceUrl, type User } from './user';

/**
 * Tests declared with this may overlap, so those that assert take `expect` from their own context,
 * which ties an assertion to its test.
 */
const it = test.concurrent;

const failed = 'App initialization failed';
const noConnection = 'Unable to connect';
const world = 'World map';
const poland = 'Poland, national grid';

/** Replaces one of the deployment's files, for the page and for its service worker. */
const deploy = ({ page }: User, path: string, body: string) =>
  page
    .context()
    .route(`**/${path}`, (route) =>
      route.fulfill({ body, contentType: path.endsWith('.js') ? 'text/javascript' : 'application/json' }),
    );

/** Starts a deployment that asks less, up to the list of configurations. */
async function startSkipping(user: User, step: 'isLoginSkipped' | 'isServerConfigurationSkipped') {
  // Fetched outside the page, so the route set below has no part in it. Settings that the test
  // does not name keep the demo's values.
  const settings = await (await fetch(`${user.demo.address}/data/dev_config.json`)).json();
  await deploy(user, 'dev_config.json', JSON.stringify({ ...settings, isEulaSkipped: true, [step]: true }));
  await user.page.goto(user.demo.address);
  // Only the login step can be left out by `step` here; with a preset service address the user
  // still has to sign in.
  if (step !== 'isLoginSkipped') await user.signIn();
}

async function startToList(user: User): Promise<void> {
  await user.openStartScreen();
  await user.goToService();
  await user.signIn();
}

/**
 * Answers a copy with a shorter list, which `changeDocuments` sends in place of the document it
 * fetched.
 */
const withoutCrs =
  (code: string): DocumentChange =>
  (document) => ({ ...document, crses: document.crses!.filter((crs) => crs.code !== code) });

describe('a map that cannot be built', () => {
  // A change works in either of two ways. Most rows answer a new document;
  // `Reflect.deleteProperty` changes the given one and answers a boolean, which is no document, so
  // the changed original is sent.
  it.for<[string, DocumentChange]>([
    ['without the system that it is shown in', withoutCrs('EPSG:2180')],
    ['without EPSG:4326', withoutCrs('EPSG:4326')],
    ['without its workspace', (document) => ({ ...document, startingWorkspaceId: 'lost' })],
    ['without its camera', (document) => ({ ...document, cameraPositions: [] })],
    [
      'whose workspace has no camera',
      (document) => ({
        ...document,
        workspaces: [{ ...document.workspaces![0], activeCameraPositions: {} }],
      }),
    ],
    [
      'whose camera names no system',
      (document) => Reflect.deleteProperty(document.cameraPositions![0]!, 'displayCRS'),
    ],
    ['with settings that are not there', (document) => ({ ...document, clientConfiguration: 'lost' })],
    [
      'with limits that are not there',
      (document) => ({ ...document, clientConfiguration: { mapConfiguration: 'lost' } }),
    ],
  ])('%s fails the load, and another one opens', async ([, change], { user }) => {
    // For any other configuration this yields `false`, and its document goes out untouched. That
    // is why the world map can still open after the failure.
    await user.changeDocuments((document, demo) => document.appName === poland && change(document, demo));
    await startToList(user);
    await user.press(poland);
    await user.expectAlert(failed);
    await user.press(world);
    await user.expectMap(world);
  });

  it('fails the load also when that shows only after a long silence', async ({ user }) => {
    const { page } = user;
    // Has to precede the page's own scripts, so that the timers they set obey `fastForward`.
    await page.clock.install();
    // A handler that neither fulfils nor aborts leaves the request hanging, which makes the
    // silence.
    await page.route('**/backend/**', () => {});
    await user.changeDocuments((document, demo) => {
      // Written into the document itself; `withoutCrs` then copies it with this address included.
      document.clientConfiguration = { backendUrl: `${demo.address}/backend` };
      return withoutCrs('EPSG:2180')(document, demo);
    });
    await startToList(user);
    // The wait is set up before the press, so the request can't slip by, and time is moved only
    // once the backend has been asked.
    await Promise.all([page.waitForRequest('**/backend/**'), user.press(poland)]);
    await page.clock.fastForward(10_000);
    // A jump fires a due timer at most once. Going 10 and then 20 seconds lets timers that were
    // set after the first jump run out in the second.
    await page.clock.fastForward(20_000);
    await user.expectAlert(failed);
  });

  it('leads back to the list where nobody signs in', async ({ user }) => {
    // All documents lose the system here, yet the world map opens without it; only the Polish one
    // fails.
    await user.changeDocuments(withoutCrs('EPSG:2180'));
    await startSkipping(user, 'isLoginSkipped');
    await user.press(world);
    await user.pressInSideBar('Configurations');
    await user.press(poland);
    // Without a sign-in the failure takes a screen of its own instead of an alert over the list,
    // and "Back" is the way out.
    await user.expectScreen(noConnection);
    await user.press('Back');
    await user.press(world);
    await user.expectMap(world);
  });
});

it("after 30 seconds the map is the user's, though a script never answers", async ({ user }) => {
  const { page } = user;
  await page.clock.install();
  // The promise stays open, and its reject function becomes a global, so that the test can let the
  // script fail at a moment of its choice.
  await deploy(
    user,
    'custom.js',
    "jzt.ready('v1.0', () => new Promise((_, fail) => { globalThis.fail = fail; }))",
  );
  await startToList(user);
  await user.press(world);
  // Time may jump only after the script's callback has begun, or the 30 seconds would pass before
  // there is anything to wait for.
  await until(page, () => 'fail' in globalThis);
  await page.getByRole('status', { name: 'Loading' }).waitFor();
  await page.clock.fastForward(30_000);
  await user.expectMap(world);
  // The map is already the user's, so this failure must change nothing: the side bar still leads
  // to the list. Left uncaught, it would be gathered in `user.errors`.
  await page.evaluate("fail(new Error('Too late to matter'))");
  await user.pressInSideBar('Configurations');
  await user.expectScreen('Choose configuration');
});

it('a script that turns the user away leaves the sign-in, also where a single configuration opens by itself', async ({
  user,
  expect,
}) => {
  const { page } = user;
  // Signs the user out as soon as the script gets hold of them, and ends its promise when the
  // sign-out is done.
  await deploy(
    user,
    'custom.js',
    "jzt.ready('v1.0', ({ user }) => new Promise((done) => user.logout(done)))",
  );
  // Cuts the real list down to its first entry, so nothing has to be pressed for the configuration
  // to open.
  await page.route('**/configurationsMetadata', async (route) => {
    const [first] = await (await route.fetch()).json();
    await route.fulfill({ json: [first] });
  });
  await Promise.all([page.waitForRequest('**/signout'), startToList(user)]);
  // The checks below look once and do not wait, so the loading has to be over first.
  await page.getByRole('status', { name: 'Loading' }).waitFor({ state: 'hidden' });
  expect(await page.getByRole('heading', { name: 'Sign in' }).isVisible()).toBe(true);
  expect(await page.getByLabel('Login').inputValue()).toBe(demoAccount.username);
  expect(await page.getByLabel('Password').inputValue()).toBe('');
});

it("where nobody signs in, the map's code is on its way before the service is asked", async ({ user }) => {
  const { page } = user;
  const asked = page.waitForRequest('**/scripts/map-application-*');
  // Holds the service's check back until the map's script is requested. A page that waited for the
  // check before loading the script would hang here, and the test would time out.
  await page.route('**/validate', (route) => asked.then(() => route.continue()));
  await startSkipping(user, 'isLoginSkipped');
  await user.press(world);
  await user.expectMap(world);
});

it.for<[string, (user: User) => Promise<void>, way: string]>([
  ['the address is preset', (user) => startSkipping(user, 'isServerConfigurationSkipped'), 'Back'],
  ['nobody signs in', (user) => startSkipping(user, 'isLoginSkipped'), 'Back'],
  ['there is a start screen', startToList, 'Back to the map'],
])(
  '"Configurations" without a network leaves the running map where %s',
  async ([, start, way], { user, expect }) => {
    const { page } = user;
    await start(user);
    await user.press(world);
    await user.expectMap(world);
    // Keeps hold of this very element. Were the map built anew on the way back, the old element
    // would be detached and no longer visible.
    const map = await page.locator('#map').elementHandle();
    await page.context().setOffline(true);
    await user.pressInSideBar('Configurations');
    await user.expectScreen(noConnection);
    await user.press(way);
    await user.expectMap(world);
    expect(await map!.isVisible()).toBe(true);
    await page.context().setOffline(false);
    await user.pressInSideBar('Configurations');
    await user.expectScreen('Choose configuration');
  },
);

it('"Configurations" with a service that is down leads back to the map, or to the start screen', async ({
  openMap,
  demo,
}) => {
  const user = await openMap(world);
  // Only the service's path fails; the browser itself stays online.
  demo.controls.spoil('/configuration-service', { isOffline: true });
  await user.pressInSideBar('Configurations');
  await user.press('Back to the map');
  await user.expectMap(world);
  // The same screen is opened a second time to try its other button, which gives the map up and
  // goes to the start screen.
  await user.pressInSideBar('Configurations');
  await user.press('Back');
  await user.expectScreen('Enter Configuration URL');
});

it.for(['http', 'https'])(
  'on an %s page a bare address gets that scheme',
  async (scheme, { user, expect }) => {
    const { page } = user;
    // Serves the built files under an invented host, so both schemes work without a server for
    // either.
    await page.route(`${scheme}://app.example/**`, (route) =>
      route.fulfill({ path: join(pageFolder, new URL(route.request().url()).pathname) }),
    );
    // Nothing needs to answer there, since the test reads only the address of the request.
    await page.route('*://maps.example/**', (route) => route.abort());
    await page.goto(`${scheme}://app.example/index.html`);
    await user.press('Accept');
    await page.getByLabel('Configuration URL').fill('maps.example/service');
    const [check] = await Promise.all([page.waitForRequest('**/validate'), user.press('Continue')]);
    expect(check.url()).toBe(`${scheme}://maps.example/service/validate`);
  },
);

it.for<[string, string]>([
  ['that is no JSON', '{ "Platform": '],
  ['whose version is a text', '{ "Platform": { "android": { "version": "2", "text": "Terms" } } }'],
  ['without a text', '{ "Platform": { "android": { "version": 2 } } }'],
])('an agreement %s says so, and cannot be accepted', async ([, file], { user, expect }) => {
  const { page } = user;
  // The pattern covers the agreement of whichever language the page asks for.
  await deploy(user, 'nls/*/Eula.json', file);
  await page.goto(user.demo.address);
  await page.getByRole('alert').getByText('The end-user agreement cannot be read').waitFor();
  // `count` does not wait, so it comes after the alert; before that, a missing button would prove
  // nothing.
  expect(await page.getByRole('button', { name: 'Accept' }).count()).toBe(0);
});

it('"Accept" leads on although the storage is full', async ({ user }) => {
  await user.page.addInitScript(() => {
    // Set on the prototype before the page's scripts run, so local and session storage both refuse
    // to write.
    Storage.prototype.setItem = () => {
      throw new DOMException('The storage is full', 'QuotaExceededError');
    };
  });
  // This presses "Accept" and waits for the next heading, which is the whole check.
  await user.openStartScreen();
});

it('a service without a version is warned of once, however often it is checked', async ({ user, expect }) => {
  const { page } = user;
  await page.route('**/validate', (route) => route.fulfill({ json: { name: 'old' } }));
  await user.openStartScreen();
  await user.goToService();
  await user.press('Change configuration URL');
  // The second check of the same service, which must not add a second warning.
  await user.goToService();
  await user.expectScreen('Sign in');
  expect(await page.getByText('Backend version is not compatible').count()).toBe(1);
  expect(await page.locator('#signInScreenView input[autocomplete=off]').count()).toBe(2);
});

it.for(['before', 'after'])(
  'a sign-out that fails %s the next sign-in does not speak on the next map',
  async (when, { user, expect }) => {
    const { page, demo } = user;
    const signOut = `${serviceUrl(demo)}/signout`;
    const complaint = page.getByText('An error occurred while signing out');
    await user.openMap();
    // Resolves with the route and leaves it unanswered, so the sign-out stays pending until the
    // test aborts it.
    const asked = new Promise<Route>((resolve) => void page.route(signOut, resolve));
    await user.pressInSideBar('Sign out');
    const route = await asked;
    // Here the complaint must first appear, so the last line proves that it has gone again by the
    // next map.
    if (when === 'before') await route.abort().then(() => complaint.waitFor());
    await user.signIn(inspectorAccount);
    await user.expectMap(world);
    // Waits until the browser reports the failure, or the count below could be taken too early.
    if (when === 'after') await Promise.all([page.waitForEvent('requestfailed'), route.abort()]);
    await user.press('Menu');
    await page.getByText(`Logged in as: ${inspectorAccount.username}`).waitFor();
    expect(await complaint.count()).toBe(0);
  },
);
