/*
 * Checks how the application copes when scripts that it loads on demand come late, fail, hold the
 * wrong content or belong to another build. Routes over the script addresses play the failing
 * server, and a test lifts them or lets the request through to see the next attempt succeed. Tests
 * that meddle with requests block service workers, because a worker could answer from its store
 * and the route would see nothing. Waits of a minute pass at once on a clock that the test moves,
 * which has to be installed before the page opens.
 */
import { cpSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { type ConsoleMessage, chromium, type Route } from 'playwright';
import { inject } from 'vitest';
import { createDeferred } from '../src/kernel/promises';
import { chromiumPath } from '../tools/chromium';
import { pageFolder, test } from './fixtures';
import { until } from './until';
import { User } from './user';

const missing =
  'A part of the application could not be loaded. Please try again, or start the application anew.';
/**
 * The star stands for the part of the file name after the dash, so tests need not know it.
 */
const script = (name: string) => `**/scripts/${name}-*`;
/** A page that no worker keeps, so that each script comes from the server. */
const unkept = { serviceWorkers: 'block' } as const;

const refuse = (route: Route) => route.abort();
/**
 * This answer and the empty one arrive with status 200, so the request itself does not fail.
 */
const answerWithSignIn = (route: Route) => route.fulfill({ contentType: 'text/html', body: '<p>Sign in' });
const answerWithNothing = (route: Route) => route.fulfill({ contentType: 'text/javascript', body: '' });

const openLegend = async (user: User) => {
  await user.press('Legend');
  await user.page.getByRole('switch').first().waitFor();
};

/**
 * Expects the screen for the configuration address to be reached, with the terms already accepted.
 */
async function goToList(user: User): Promise<void> {
  await user.goToService();
  await user.signIn();
  await user.page.getByRole('button', { name: 'World map' }).waitFor();
}

/**
 * Gives the full addresses that this page has requested since it was loaded.
 */
const askedFor = ({ page }: User): Promise<string[]> =>
  page.evaluate(() => performance.getEntriesByType('resource').map(({ name }) => name));

test.concurrent('the first tile waits for no script of a control, and the first screen for none at all', async ({
  newUser,
  expect,
}) => {
  const user = await newUser(unkept);
  const signingIn = createDeferred();
  // Holds back every script until the first screen has been seen, which proves that the screen
  // needs none.
  await user.page.route('**/scripts/*', (route) => signingIn.promise.then(() => route.continue()));
  // Waiting for the load event could take as long as the held scripts.
  await user.page.goto(user.demo.address, { waitUntil: 'commit' });
  await user.press('Accept');
  await user.expectScreen('Enter Configuration URL');
  signingIn.resolve();
  await goToList(user);
  // The application's script must have been requested before the next route swallows all that
  // follow.
  await expect.poll(async () => (await askedFor(user)).join()).toContain('scripts/map-application-');

  // The newest route is asked first, and this one never answers.
  await user.page.route('**/scripts/*', () => {});
  // The wait starts together with the press, so an early request for a tile is not missed.
  await Promise.all([user.page.waitForRequest('**/tiles/**'), user.press('World map')]);
});

test.concurrent.for([
  ['is broken off', refuse],
  ['is a sign-in page', answerWithSignIn],
  ['is empty', answerWithNothing],
] as const)(
  'a button whose script %s says so, and works when it is there',
  async ([, answer], { openMap }) => {
    const user = await openMap(undefined, {
      ...unkept,
      prepare: ({ page }) => page.route(script('legend-screen'), answer),
    });
    await user.press('Legend');
    await user.expectAlert(missing);
    // The page reports markup that it was given as a script.
    user.errors.length = 0;
    // From here on the server answers, so the next press can only fail if the application holds on
    // to the first failure.
    await user.page.unrouteAll();
    await openLegend(user);
  },
);

test.concurrent('a silent script is given up, and asked for anew', async ({ openMap }) => {
  const user = await openMap(undefined, {
    ...unkept,
    async prepare({ page }) {
      await page.clock.install();
      // This route stays in force for the second press too. That press can only succeed by asking
      // under an address that the pattern, which ends in ".js", does not match.
      await page.route(`${script('search-screen')}.js`, () => {});
    },
  });
  await user.press('Search');
  await user.page.clock.fastForward(30_000);
  await user.expectAlert(missing);
  await user.press('Search');
  await user.page.getByRole('search').waitFor();
});

test.concurrent.for(['map-application', 'modules'])(
  'without the script %s a configuration fails, and can be chosen again',
  async (name, { newUser }) => {
    const user = await newUser(unkept);
    await user.page.route(script(name), refuse);
    await user.openStartScreen();
    await goToList(user);
    await user.press('World map');
    await user.expectAlert(missing);
    await user.page.unrouteAll();
    await user.press('World map');
    await user.expectMap('World map');
  },
);

test.concurrent('a load waits for scripts that take more than a minute', async ({ newUser }) => {
  const user = await newUser(unkept);
  const { page } = user;
  await page.clock.install();
  for (const [name, step] of [
    ['map-application', 'Building the map application'],
    ['modules', 'Running the customization scripts'],
  ] as const) {
    const predicate = (line: ConsoleMessage) => line.text().includes(`${step} [START]`);
    // The wait is set up before the page opens, so the line cannot slip by, and it has no time
    // limit of its own.
    const waiting = page.waitForEvent('console', { predicate, timeout: 0 });
    const answerLate = async (route: Route) => {
      // The script is held until the step that needs it has begun. Only then do 70 seconds of page
      // time pass, so they count against that step's patience.
      await waiting;
      await page.clock.fastForward(70_000);
      await route.continue();
    };
    // Only the first request is late; a repeated one would go straight through.
    await page.route(script(name), answerLate, { times: 1 });
  }
  await user.openStartScreen('?debug');
  await goToList(user);
  await user.press('World map');
  await user.expectMap('World map');
});

test.concurrent.for([
  ['is answered', 'second'],
  ['fails, while the first is late', 'first'],
] as const)(
  'after a minute, a load asks once more for a script, and opens the map where that %s',
  async ([, answered], { newUser, expect }) => {
    const user = await newUser(unkept);
    const { page } = user;
    await page.clock.install();
    const requests: Route[] = [];
    await page.route(script('map-application'), (route) => void requests.push(route));
    await user.openStartScreen();
    await goToList(user);
    // The clock may move only when a request is waiting, or the minute would pass before the count
    // begins.
    await expect.poll(() => requests.length).toBe(1);
    await page.clock.fastForward(60_000);
    await expect.poll(() => requests.length).toBe(2);
    // A further minute must not bring a third request, as the count at the end confirms.
    await page.clock.fastForward(60_000);
    // Only now: the service has half a minute to answer.
    await user.press('World map');
    const [first, second] = requests as [Route, Route];
    if (answered === 'first') {
      // The page must have seen the second request fail before the first is answered, or the case
      // would not be put to the test.
      await Promise.all([page.waitForEvent('requestfailed'), second.abort()]);
      await first.continue();
    } else {
      await second.continue();
    }
    await user.expectMap('World map');
    expect(requests).toHaveLength(2);
  },
);

test.concurrent('without a script of the deployment, the API’s may fail without a word', async ({
  newUser,
  expect,
}) => {
  const user = await newUser(unkept);
  const { page } = user;
  await page.route('**/custom.js', answerWithNothing);
  const { promise: opened, resolve: open } = createDeferred();
  // The script fails only after the map has opened, so the failure meets a map in use.
  await page.route(script('modules'), (route) => opened.then(() => route.abort()));
  await user.openMap();
  await Promise.all([page.waitForEvent('requestfailed'), open()]);
  await openLegend(user);
  expect(await page.getByText(missing).count()).toBe(0);
});

test.concurrent("a map opens behind silent tiles of the page's own host", async ({ newUser }) => {
  const user = await newUser(unkept);
  user.demo.controls.spoil('/tiles', { delay: 60_000 });
  await user.openMap();
});

/** Serves a copy of the page, which a test may change. */
const deploymentTest = test.extend<{ servedFolder: string }>({
  // biome-ignore lint/correctness/noEmptyPattern: this is how a fixture says that it needs no other.
  servedFolder: async ({}, use) => {
    // Each test gets its own folder, so a change to the build cannot reach tests that run at the
    // same time.
    const folder = mkdtempSync(join(tmpdir(), 'deployment-'));
    cpSync(pageFolder, folder, { recursive: true });
    await use(folder);
    rmSync(folder, { recursive: true });
  },
});

function deployOtherBuild(folder: string): void {
  // Copying only adds and overwrites, so the old scripts are removed first. After this the server
  // can no longer deliver them.
  rmSync(join(folder, 'scripts'), { recursive: true });
  cpSync(inject('editionFolder'), folder, { recursive: true });
}

deploymentTest.concurrent(
  'a kept page stays with its build when another is deployed, and starts that the next time',
  async ({ user, servedFolder, expect }) => {
    await user.openStartScreen();
    // The worker must hold the whole page before the old scripts vanish from the server.
    await user.waitUntilPageIsKept();
    deployOtherBuild(servedFolder);
    await goToList(user);
    await user.press('World map');
    await openLegend(user);
    // The legend has opened from the kept build, without asking for a script of the new one.
    expect((await askedFor(user)).join()).not.toContain('scripts/edition-');

    // On a busy machine it may not be in time for the first start.
    await expect
      .poll(async () => {
        // Each attempt is a new start, and app.js is fetched as the page would get it, then
        // compared with the deployed file.
        await user.page.reload();
        return user.page.evaluate("fetch('app.js').then((answer) => answer.text())");
      })
      .toBe(readFileSync(join(servedFolder, 'app.js'), 'utf8'));
  },
);

test.concurrent('a map that shows has all its code, also where no worker keeps the page', async ({
  openMap,
  expect,
}) => {
  const user = await openMap(undefined, unkept);
  await until(user.page, () => document.querySelector('#legend-list') !== null);
  const asked = (await askedFor(user)).join();
  // Lists the scripts in the folder that the page never asked for; there must be none.
  expect(readdirSync(join(pageFolder, 'scripts')).filter((name) => !asked.includes(name))).toEqual([]);
  // Without a network, the legend can open only with code that is already loaded.
  await user.page.context().setOffline(true);
  await openLegend(user);
});

test.concurrent.for(['pageFolder', 'editionFolder'] as const)(
  'the %s runs from a "file:" address',
  async (folder, { demo, expect, onTestFinished }) => {
    // As in a shell, the page may read the files beside it.
    const args = ['--allow-file-access-from-files'];
    const shell = await chromium.launch({ executablePath: chromiumPath(), args });
    onTestFinished(() => shell.close());
    // The user is built by hand here, because the page belongs to a browser started with its own
    // flag.
    const user = new User(await shell.newPage({ viewport: { width: 360, height: 740 } }), demo);
    await user.page.goto(pathToFileURL(join(inject(folder), 'index.html')).href);
    await user.press('Accept');
    await goToList(user);
    await user.press('World map');
    await openLegend(user);
    expect(user.errors).toEqual([]);
  },
);

test('the sheet has the shared parts first, and an edition’s last', ({ expect }) => {
  const sheet = readFileSync(join(inject('editionFolder'), 'resources/style/main.css'), 'utf8');
  const marks = [':root{', '.eula-text', '.leaflet-pane', '.legend-sheet', '.features-panel', '.tool-bar{'];
  const places = marks.map((mark) => sheet.indexOf(mark));
  // This check comes first because a missing mark gives -1, which at the front of the list would
  // still pass as sorted.
  expect(places).not.toContain(-1);
  // The comparison is numeric, since the default sort would put 1000 before 200.
  expect(places).toEqual(places.toSorted((a, b) => a - b));
});
