/*
 * Opens the app's `Offline` configuration, cuts or spoils the network, and checks which layers
 * still appear by counting pixels of their colours. `aboveWarsaw` adds a green layer of filtered
 * towns, `changePlaces` rewrites one database on its way to the page, and `expectAllLayers` is the
 * yardstick shared by the tests of stored layers. Another test asks the same of the page itself,
 * which has to come from its copy while the server fails. Checks are repeated, because downloads
 * and drawing end at no fixed time.
 */
import type { Route } from 'playwright';
import { beforeAll, expect, vi } from 'vitest';
import { makePackages, placesFile } from '../demo/packages';
import { changePackage } from '../demo/packages/geopackage';
import type { ConfigurationDocument } from '../src/model/schema';
import { test } from './fixtures';
import type { User } from './user';

// Each of these starts the app two or three times.
vi.setConfig({ testTimeout: 120_000 });
beforeAll(makePackages);

/**
 * Repeats a check until it no longer throws or the time is up. The interval keeps costly checks,
 * such as counting pixels, from following each other too closely.
 */
const eventually = (check: () => unknown) => vi.waitFor(check, { interval: 250 });
const middle = [180, 370] as const;
const isPackage = '**/databases/*';

const aboveWarsaw = (displayCRS: string) => (document: ConfigurationDocument) => {
  Object.assign(document.cameraPositions[0]!, { displayCRS, height: 3_000_000 });
  Object.assign(document.cameraPositions[0]!.geoPosition!, { coords: [21.01178, 52.22977] });
  // On top of all, and with its filter it leaves the larger towns uncovered.
  const filter = {
    operator: 'propertyIsBetween' as const,
    operands: [
      { operator: 'valueReference' as const, value: 'population' },
      { operator: 'lowerBoundary' as const, value: '230000' },
      { operator: 'upperBoundary' as const, value: '290000' },
    ],
  };
  const vector = { fill: { color: '#00c000', opacity: 1 }, radius: 9 };
  // One id ties the source, the dataset and the legend entry together. A town of 250,000 passes
  // the filter, and one of 300,000 does not.
  document.featureSourceDescriptions.push({ id: 'some', type: 'query', source: 'places', filter });
  document.datasets.push({ id: 'some', sources: ['some'] });
  document.legends[0]!.entries.push({ id: 'some', name: 'Some towns', dataset: 'some', style: { vector } });
};

const greenPixel =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAIAAACQd1PeAAAADElEQVR42mNgOMAAAAGEAMHLb26xAAAAAElFTkSuQmCC';

/** The cities come from a view that numbers its rows itself, and beside them lies a picture. */
async function changePlaces(route: Route): Promise<void> {
  const response = await route.fetch();
  // The table gives its name to a view, so whoever reads `cities` gets the view. Row 5 then has
  // the id 1005 and keeps 5 as `number`. The column has to be renamed first, or the view would
  // have two columns called `id`.
  const places = await changePackage(Uint8Array.from(await response.body()), (database) =>
    database.exec(`CREATE TABLE icons (id INTEGER, symbol_data TEXT);
      INSERT INTO icons VALUES (7, '${greenPixel}');
      ALTER TABLE cities RENAME TO stored;
      ALTER TABLE stored RENAME id TO number;
      CREATE VIEW cities AS SELECT number + 1000 AS id, * FROM stored`),
  );
  await route.fulfill({ response, body: Buffer.from(places) });
}

function showPicture(document: ConfigurationDocument): void {
  // The address names the row that `changePlaces` adds to `icons`, so the two have to be used
  // together.
  const icon = { image: `gpkg://${placesFile}/icons/7`, size: [18, 18] };
  // Takes the last entry for the green towns, so `aboveWarsaw` must have added it before.
  Object.assign(document.legends[0]!.entries.at(-1)!, { style: { vector: { icon } } });
}

const expectTiles = (user: User) =>
  eventually(async () => expect((await user.lookAtMap()).land).toBeGreaterThan(0.3));

/** The stored tiles' land, the countries' outlines, and the dots of cities, capitals and filtered towns. */
async function expectAllLayers(user: User): Promise<void> {
  await expectTiles(user);
  // The colour is also the message of the check, which names the missing layer when it fails.
  for (const color of ['#7b4b94', '#0b6e99', '#b3261e', '#00c000']) {
    await eventually(async () => expect(await user.countPixels(color), color).toBeGreaterThan(50));
  }
}

test.concurrent.for(['EPSG:3857', 'EPSG:2180'])(
  'after one visit the stored layers open without a network, and answer a tap and a search: %s',
  async (displayCrs, { openMap }) => {
    const user = await openMap('Offline', {
      change: (document) => {
        aboveWarsaw(displayCrs)(document);
        showPicture(document);
      },
      prepare: ({ page }) => page.route(`**/${placesFile}`, changePlaces),
    });
    const { page } = user;
    await expectAllLayers(user);
    await user.restartWithoutNetwork('Offline');
    // The network was cut only after all layers had shown once, so what appears now comes from the
    // device.
    await expectAllLayers(user);
    await page.touchscreen.tap(...middle);
    await page.getByRole('region', { name: 'Feature Attributes' }).getByText('Warsaw').waitFor();
    await user.press('Search');
    // Two small letters are enough to find `Łódź`.
    await page.getByRole('searchbox').fill('łó');
    await page.locator('.x-boundlist-item', { hasText: 'Łódź' }).waitFor();
  },
);

test.concurrent('the page is the server’s while that answers, and its copy while that fails', async ({
  user,
  demo,
}) => {
  const { page } = user;
  await user.openStartScreen();
  await user.waitUntilPageIsKept();
  // The changed script leaves a mark by which its version can be told from the server's own.
  await page.context().route('**/custom.js', (route) => route.fulfill({ body: 'window.isNew = true' }));
  // On a busy machine it may not be in time for the first start.
  await eventually(async () => {
    await page.reload();
    expect(await page.evaluate('window.isNew')).toBe(true);
  });
  // From here the server's own script would not set the mark, so the checks below can be met only
  // from the kept copy.
  await page.context().unroute('**/custom.js');

  // An error, no connection, and an answer that comes far too late. The copy has to step in for
  // each of them.
  for (const fault of [{ status: 502 }, { isOffline: true }, { delay: 60_000 }]) {
    demo.controls.spoil('/', fault);
    await page.goto(`${demo.address}/index.html?debug`);
    await user.expectScreen('Enter Configuration URL');
    expect(await page.evaluate('window.isNew')).toBe(true);
  }
});

test.concurrent('a package that could not be fetched shows when the network is back', async ({
  openMap,
  demo,
}) => {
  // Set before the app starts, so that its first download already brings nonsense.
  demo.controls.spoil('/databases', { isNonsense: true });
  const user = await openMap('Offline', { change: aboveWarsaw('EPSG:3857') });
  const context = user.page.context();
  await user.press('Legend');
  await user.page.getByRole('button', { name: 'Countries' }).click();
  await user.page.getByText('The server’s file is no database').waitFor();
  await user.press('Back to the map');

  await context.setOffline(true);
  // The server works again before the page is back online, so the fetch follows from the network's
  // return.
  demo.controls.reset();
  await context.setOffline(false);
  await expectAllLayers(user);
});

test.concurrent('a silent download holds up neither the other package nor another configuration', async ({
  openMap,
}) => {
  const unanswered: Route[] = [];
  const user = await openMap('Offline', {
    change: aboveWarsaw('EPSG:3857'),
    // Requests for the places stay open without an answer, while the other package is let through.
    prepare: ({ page }) =>
      page.route(isPackage, (route) =>
        route.request().url().includes('places') ? void unanswered.push(route) : route.continue(),
      ),
  });
  await expectTiles(user);
  await eventually(() => expect(unanswered.length).toBe(1));

  await user.pressInSideBar('Configurations');
  await user.press('World map');
  await user.expectMap('World map');
  // Leaving the configuration has to cancel its download. A cancelled request has a failure, while
  // one still pending has `null`.
  await eventually(() => expect(unanswered[0]!.request().failure()).toBeTruthy());
  await eventually(() => expect(user.page.workers().length).toBe(0));

  // The first download never ended, so the second visit has to fetch the package anew.
  await user.page.unroute(isPackage);
  await user.pressInSideBar('Configurations');
  await user.press('Offline');
  await expectAllLayers(user);
});
