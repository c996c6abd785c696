/*
 * Drives the demo maps in a browser and checks what the attributes panel shows after a tap. Each
 * test changes the configuration document before the map opens, mostly through above, and then
 * works through the helpers of withPanel. Where a service has to be silent, changed or faked, a
 * Playwright route stands between the page and the service. Taps wait until the layers are drawn,
 * since what is not yet on the map cannot be found.
 */
import type { Request, Route } from 'playwright';
import type { ConfigurationDocument } from '../src/model/schema';
import { test } from './fixtures';
import { until } from './until';
import { stroke, type User } from './user';

// These run one after the other: one thread draws for all demos, and a tap waits only 5 seconds for a late service.

const gdansk = [18.64912, 54.35227];
/**
 * The pixel under which the place given to above lies. The expanded panel is 740 high, and 370 is
 * half of that.
 */
const middle = [180, 370] as const;

/** Opens close above a place, with the map service's towns switched on. */
const above =
  (coords: number[], height = 60_000) =>
  (document: ConfigurationDocument) => {
    Object.assign(document.cameraPositions[0]!, { height });
    Object.assign(document.cameraPositions[0]!.geoPosition!, { coords });
    // A legend entry can also be something other than an object, hence the check before its id is
    // read.
    const towns = document.legends[0]!.entries.find(
      (entry) => typeof entry === 'object' && entry.id === 'towns',
    );
    Object.assign(towns!, { visible: true });
  };

const isFeatureInfo = (url: URL) => /request=GetFeatureInfo/i.test(url.search);

/**
 * Uses only what the page itself has, as it looks at the page's own canvases. The fourth byte of a
 * pixel is its opacity: 0 means that nothing is painted at the middle of that canvas.
 */
const isMiddleDrawn = () =>
  [...document.querySelectorAll<HTMLCanvasElement>('#map canvas')].some(
    (canvas) =>
      canvas.width &&
      canvas.getContext('2d')!.getImageData(canvas.width / 2, canvas.height / 2, 1, 1).data[3],
  );

function withPanel(user: User) {
  const { page } = user;
  const panel = page.getByRole('region', { name: 'Feature Attributes' });
  // Runs of white space become one space, so that a page can be matched as a single line.
  const text = async () => (await panel.innerText()).replace(/\s+/g, ' ');
  return {
    panel,
    text,
    pressBack: () => page.evaluate("document.dispatchEvent(new Event('backbutton'))"),
    /** Once the layers are on the map: a tap before that finds nothing. */
    async tapTown() {
      // Tiles and canvas are drawn apart from each other, so each needs a wait of its own.
      await page.locator('.leaflet-tile-loaded[src*=population]').first().waitFor();
      await until(page, isMiddleDrawn);
      await page.touchscreen.tap(...middle);
      await panel.waitFor();
    },
    /** What each page says, without the counter. */
    async readPages() {
      // A text that ends in "1 / 3" gives 3 pages; one without a counter counts as a single page.
      // Reading assumes that the first page is showing.
      const count = Number(/\/ (\d+)$/.exec(await text())?.[1] ?? 1);
      const pages = [];
      for (let number = 1; number <= count; number++) {
        if (number > 1) await user.press('Next feature');
        pages.push((await text()).replace(` ${number} / ${count}`, ''));
      }
      return pages;
    },
  };
}

for (const name of ['World map', 'World in latitude and longitude', 'Poland, national grid']) {
  test(`a tap on a town shows it from the map service and the feature layer: ${name}`, async ({
    openMap,
    expect,
  }) => {
    const { tapTown, readPages } = withPanel(await openMap(name, { change: above(gdansk) }));
    await tapTown();
    const pages = await readPages();
    for (const layer of ['Towns by population', 'Towns and villages']) {
      // The order of the pages is left open: each layer has to be on one of them.
      expect(pages).toContainEqual(
        expect.stringMatching(`^${layer} Name Gdańsk Country Poland Population \\d+`),
      );
    }
  });
}

test('the back button steps down, one thing for each press, and a tap on the sea hides the panel', async ({
  openMap,
  expect,
}) => {
  const user = await openMap('World map', { change: above(gdansk) });
  const { page } = user;
  const { panel, tapTown, pressBack } = withPanel(user);
  const height = async () => (await panel.boundingBox())?.height;
  const warning = page.getByText('Press back button again');

  await tapTown();
  await user.press('Expand');
  // Full height first, then one step for each press: 740, 370, hidden.
  await expect.poll(height).toBe(740);
  await pressBack();
  await expect.poll(height).toBe(370);
  await pressBack();
  await panel.waitFor({ state: 'hidden' });
  // Had a press gone past the panel, the app would have warned that the next one leaves it.
  expect(await warning.count()).toBe(0);

  await tapTown();
  await user.press('Menu');
  await panel.waitFor({ state: 'hidden' });
  // The menu has already hidden the panel, so this one press has only the menu to close.
  await pressBack();
  await page.getByRole('dialog', { name: 'Menu' }).waitFor({ state: 'hidden' });
  expect(await warning.count()).toBe(0);

  await tapTown();
  await page.touchscreen.tap(330, 120);
  await panel.waitFor({ state: 'hidden' });
  // With nothing left open the press reaches the app, and now the warning must come.
  await pressBack();
  await warning.waitFor();
});

test('a silent service holds up the others for a moment only, and its request ends', async ({
  openMap,
  expect,
}) => {
  const user = await openMap('World map', { change: above(gdansk) });
  const { tapTown, readPages } = withPanel(user);
  const unanswered: Route[] = [];
  // The route is kept and neither fulfilled nor aborted, so the request stays open until the page
  // gives it up.
  await user.page.route(isFeatureInfo, (route) => void unanswered.push(route));
  await tapTown();
  // Exactly one page: the silent layer adds none, not even an empty one.
  expect(await readPages()).toEqual([expect.stringMatching('^Towns and villages Name Gdańsk')]);
  // failure() is null as long as the request is under way, and its end may come after the panel
  // has opened.
  await expect.poll(() => unanswered[0]?.request().failure()).toBeTruthy();
});

test('long texts wrap, markup stays text, and a finger scrolls and turns the pages', async ({
  openMap,
  expect,
}) => {
  const user = await openMap('World map', {
    change(document) {
      above(gdansk)(document);
      Object.assign(document.featureSourceDescriptions[0]!, { featureTypeMetadata: undefined });
    },
  });
  const { page } = user;
  const { panel, tapTown, text } = withPanel(user);
  // Three trials in one answer: escaped markup that the XML parser turns back into "<img …>", a
  // name and a value with no place to break, and forty rows, a0 to a39, that make the list higher
  // than its view.
  const attributes = [
    ['note', '&lt;img src=x onerror=alert(1)&gt;'],
    ['w'.repeat(200), 'W'.repeat(300)],
    ...Array.from({ length: 40 }, (_, index) => [`a${index}`, index]),
  ].map(([name, value]) => `<Attribute Name="${name}">${value}</Attribute>`);
  const body = `<FeatureCollection><featureMember><Layer Name="x">${attributes.join('')}</Layer></featureMember></FeatureCollection>`;
  await page.route(isFeatureInfo, (route) => route.fulfill({ contentType: 'text/xml', body }));
  await tapTown();

  const list = panel.locator('.features-panel-attributes');
  async function swipe(right: number, down: number) {
    await list.hover();
    await stroke(page, [260, 640], [right, down]);
  }
  // Either layer may come first, so the page with the invented attributes is looked for.
  if (!(await text()).includes('a39')) await user.press('Next feature');
  expect(await text()).toContain('note <img src=x onerror=alert(1)>');
  // Equal widths mean that the long words have wrapped and nothing sticks out sideways.
  expect(await list.evaluate((area) => area.scrollWidth - area.clientWidth)).toBe(0);
  // A stroke to the left turns the page, which brings the feature layer's own answer. The upward
  // one further down has to scroll and stay on its page.
  await swipe(-220, 0);
  await expect.poll(text).toContain('Gdańsk');
  await user.press('Previous feature');
  await swipe(0, -180);
  await expect.poll(() => list.evaluate((area) => area.scrollTop)).toBeGreaterThan(50);
  expect(await text()).toContain('a39');
});

test('the map service is asked about the tapped place when the view reaches past the date line', async ({
  openMap,
  expect,
}) => {
  const user = await openMap('World map', { change: above([178.44149, -18.14161], 3_000_000) });
  async function longitudeAskedBy(tap: () => Promise<void>) {
    // The wait starts before the tap; the other way round a quick request could be missed.
    const [request] = await Promise.all([
      user.page.waitForRequest((request) => isFeatureInfo(new URL(request.url()))),
      tap(),
    ]);
    const query = new URL(request.url()).searchParams;
    const [west = 0, , east = 0] = query.get('BBOX')!.split(',').map(Number);
    const share = Number(query.get('I')) / Number(query.get('WIDTH'));
    expect(Math.floor(share)).toBe(0);
    // In Web Mercator 20,037,508 metres are 180 degrees: 19,864,000 metres come out near 178.44.
    return ((west + (east - west) * share) / 20_037_508) * 180;
  }
  expect(await longitudeAskedBy(withPanel(user).tapTown)).toBeCloseTo(178.4, 0);
  // This tap is 120 pixels right of the middle and beyond the date line. The request has to name
  // -176.3, not 183.7, which is the same meridian counted on past 180. With 0 digits, toBeCloseTo
  // allows a difference below 0.5.
  expect(await longitudeAskedBy(() => user.page.touchscreen.tap(300, 300))).toBeCloseTo(-176.3, 0);
});

test('a tap on the date line asks a feature service about its few pixels, not about a band round the earth', async ({
  openMap,
  expect,
}) => {
  const { page } = await openMap('World map', { change: above([179.999, -20]) });
  // The filter may travel in the body of a POST or in the address, so either is searched.
  const textOf = (request: Request) => decodeURIComponent(request.postData() ?? request.url());
  const question = page.waitForRequest((request) => textOf(request).includes('Intersects'));
  await page.locator('.leaflet-tile-loaded[src*=population]').first().waitFor();
  await page.touchscreen.tap(...middle);
  const ring = /posList[^>]*>([^<]+)/
    .exec(textOf(await question))![1]!
    .split(' ')
    .map(Number);
  // Compares the first corner of the ring with the third, which starts at index 4. Corners at
  // 179.998 and 180 differ by a ratio of about 0.00001, while -180 against 180 gives 2. A ratio
  // works for degrees and metres alike.
  const [first, second] = [0, 1].map((axis) => Math.abs(ring[axis]! / ring[4 + axis]! - 1));
  expect(Math.max(first!, second!)).toBeLessThan(0.01);
});

test('two feature services with a type of the same name each show their own values', async ({
  openMap,
  expect,
}) => {
  const user = await openMap('World map', {
    change(document, demo) {
      above(gdansk)(document);
      const towns = document.featureSourceDescriptions.find(({ id }) => id === 'places')!;
      const service = document.services.find(({ id }) => id === 'features')!;
      const metadata = document.servicesMetadata!.find(({ id }) => id === 'featuresMetadata')!;
      // The round trip through JSON makes a deep copy and moves its addresses to the twin in one
      // go. The changes come last, so they override what was copied.
      const twinOf = (record: object, changes = {}) => ({
        ...JSON.parse(JSON.stringify(record).replaceAll(`${demo.address}/wfs`, `${demo.address}/twin`)),
        id: 'twin',
        ...changes,
      });
      // The chain has to be complete: the legend entry names the dataset, that names the source,
      // the source its service, and the service its metadata.
      document.servicesMetadata!.push(twinOf(metadata));
      document.services.push(twinOf(service, { serviceMetadata: 'twin' }));
      document.featureSourceDescriptions.push(twinOf(towns, { service: 'twin' }));
      document.datasets.push({ id: 'twin', sources: ['twin'] });
      document.legends[0]!.entries.push({ id: 'twin', name: 'Twin towns', dataset: 'twin' });
    },
    prepare: ({ page }) =>
      page.route(/\/twin/, async (route) => {
        // No service answers under the twin's address. The real one is asked instead, and only the
        // town's name is altered, so the type keeps its name while the values differ.
        const response = await route.fetch({ url: route.request().url().replace('/twin', '/wfs') });
        await route.fulfill({ response, body: (await response.text()).replaceAll('Gdańsk', 'Danzig') });
      }),
  });
  const { tapTown, readPages } = withPanel(user);
  await tapTown();
  const pages = await readPages();
  expect(pages).toContainEqual(expect.stringMatching('^Towns and villages Name Gdańsk'));
  expect(pages).toContainEqual(expect.stringMatching('^Twin towns Name Danzig'));
});

test('without a network a tap says which layers it could not ask, until they answer again', async ({
  openMap,
  expect,
}) => {
  const user = await openMap('World map', { change: above(gdansk) });
  const { page } = user;
  const { panel, tapTown } = withPanel(user);
  await tapTown();
  await user.press('Close');
  await panel.waitFor({ state: 'hidden' });
  await page.context().setOffline(true);
  // Not through tapTown, since that waits for the panel, and here an alert is expected.
  await page.touchscreen.tap(...middle);
  expect(await page.getByRole('alert').innerText()).toMatch(/Towns by population, .*Towns and villages/);

  await page.context().setOffline(false);
  await tapTown();
  expect(await page.getByRole('alert').count()).toBe(0);
});

test('a layer of the map service that the legend lists twice shows its features', async ({
  openMap,
  expect,
}) => {
  const user = await openMap('World map', {
    change(document) {
      above(gdansk)(document);
      // The copy differs in its id alone, so two sources now stand for one layer of the service.
      // The second entry in the legend is switched off.
      document.featureSourceDescriptions.push({ ...document.featureSourceDescriptions[0]!, id: 'again' });
      document.datasets.push({ id: 'again', sources: ['again'] });
      document.legends[0]!.entries.push({ id: 'again', name: 'Once more', dataset: 'again', visible: false });
    },
  });
  const { tapTown, readPages } = withPanel(user);
  await tapTown();
  expect(await readPages()).toContainEqual(expect.stringMatching('^Towns by population Name Gdańsk'));
});

test('a second tap shows what the service has changed meanwhile', async ({ openMap, expect }) => {
  const user = await openMap('World map', { change: above(gdansk) });
  const { tapTown, readPages, panel } = withPanel(user);
  await tapTown();
  // Set only after the first tap, so that the panel has shown the old values once. Both services
  // are changed, and a page still saying "Poland" would come from an earlier answer.
  await user.page.route(
    (url) => isFeatureInfo(url) || url.pathname.includes('wfs'),
    async (route) => {
      const response = await route.fetch();
      await route.fulfill({ response, body: (await response.text()).replaceAll('Poland', 'Polska') });
    },
  );
  // A tap right after another would be a double tap.
  await user.press('Next feature');
  await user.page.touchscreen.tap(middle[0], middle[1] - 2);
  // The old text may stand until the new answers are in, so the pages are read only after this.
  await panel.getByText('Polska').waitFor();
  expect((await readPages()).join()).not.toContain('Poland');
});

test('a layer with a faulty attribute is drawn and answers taps', async ({ openMap, expect }) => {
  const user = await openMap('World map', {
    change(document) {
      above(gdansk)(document);
      for (const source of document.featureSourceDescriptions) {
        const metadata = 'featureTypeMetadata' in source ? source.featureTypeMetadata : undefined;
        // A source without such an attribute gets the assignment on a throwaway object and stays
        // as it was.
        Object.assign(metadata?.attributesMetadata.population ?? {}, { type: 'integer' });
      }
    },
  });
  const { tapTown, readPages } = withPanel(user);
  await tapTown();
  const pages = await readPages();
  for (const layer of ['Towns by population', 'Towns and villages']) {
    expect(pages).toContainEqual(expect.stringMatching(`^${layer} Name Gdańsk .*Population \\d+`));
  }
});
