/*
 * Checks the bare map in a real browser: which pictures it asks for, and how it follows the
 * legend, a finger, height limits and a change of coordinate system. Each test gets a fresh page,
 * whose responses are collected in `answers`, and `layersAsked` reads from them what was
 * requested. `openMap` builds a configuration on the test's side, hands it to the page's `showMap`
 * and waits for the pictures. After that, tests reach into the page through `shownMap`.
 */
import type { Page } from 'playwright';
import { beforeEach, describe, expect, it } from 'vitest';
import { sampleConfiguration } from '../src/model/sample';
import { serveBareMap } from './bare-map';
import { until } from './until';
import { hold, stroke } from './user';

const { demo, browser } = await serveBareMap();
let page: Page;
/** What the page was answered since the map was opened. */
let answers: { readonly address: URL; readonly type: string | undefined }[] = [];

// The listener is attached before the page is opened. Vitest runs the returned function as the
// clean-up after each test.
beforeEach(async () => {
  page = await browser.newPage({ viewport: { width: 360, height: 640 }, hasTouch: true });
  page.on('response', (response) => {
    answers.push({ address: new URL(response.url()), type: response.headers()['content-type'] });
  });
  await page.goto(demo.address);
  return () => page.close();
});

type Entry = Record<string, unknown>;

/** The sample's base map and the three layers of one map service, from the ground up. */
async function openMap(cameraPosition = 'europe', changes: Record<string, Entry> = {}): Promise<void> {
  // Drops what came with the page itself, so that the check of content types sees only the map's
  // pictures.
  answers = [];
  const sample = sampleConfiguration(demo.address);
  const ids = ['base-map', 'land', 'borders', 'places'];
  // The changes are spread last, so they win over the values derived from the id.
  const entries = ids.map((id) => ({ id, name: id, dataset: id, ...changes[id] }));
  const configuration = {
    ...sample,
    legends: [{ id: 'world', name: 'World', entries }],
    workspaces: [{ ...sample.workspaces[0]!, activeCameraPositions: { main: cameraPosition } }],
    mapCompositions: [],
  };
  await page.evaluate((document) => showMap(document), configuration);
  await loaded();
}

/** All pictures that the map has asked for are there. */
const loaded = () =>
  until(page, () => {
    // `every` is true for an empty list, so a map without pictures has to be ruled out first.
    // `complete` is also true for a picture that failed, so this wait ends even when a service is
    // out of order.
    const pictures = [...document.querySelectorAll<HTMLImageElement>('#map img')];
    return pictures.length > 0 && pictures.every(({ complete }) => complete);
  });

/**
 * The distinct kinds of picture, in the order of their first answers. Any number of tiles gives
 * one `tiles`, a map service request gives its `layers` parameter as a single string, and other
 * addresses drop out.
 */
const layersAsked = (): (string | null)[] => [
  ...new Set(
    answers.flatMap(({ address }) => {
      if (address.pathname.startsWith('/tiles')) return ['tiles'];
      return address.pathname === '/wms' ? [address.searchParams.get('layers')] : [];
    }),
  ),
];

describe('a map with tiles and three layers of one service', () => {
  it.each([
    ['europe', ['tiles', 'land,borders,places']],
    ['europe-geographic', ['land,borders,places']],
    ['country-grid', ['land,borders,places']],
  ])('looks at %s with one request for all three', async (cameraPosition, layers) => {
    await openMap(cameraPosition);
    // One joined string means one combined request. Separate requests would give `land`, `borders`
    // and `places` as three items.
    await expect.poll(layersAsked).toEqual(layers);
    expect(new Set(answers.map(({ type }) => type))).toEqual(new Set(['image/png']));
  });

  it('follows the legend: what is switched off, faded and moved', async () => {
    await openMap();
    await page.evaluate(async () => {
      const { activeLegendHandleMain: legend } = shownMap;
      const [base, land, borders] = await legend.getFlattenedLegendEntries();
      await legend.setLegendEntryVisibility(borders!, false);
      await legend.setLegendEntryOpacity(land!, 0.5);
      // Position 3 is the last of four, so the tiles move from the ground to the top.
      await legend.setLegendEntryPosition(base!, 3);
    });
    // Leaflet stacks layers by z-index, not by their order in the document, hence the sorting. The
    // name comes from the first picture's address: the `layers` parameter if there is one, else
    // the first part of the path, so `/tiles/7/71/42.png` gives `tiles`. An unset opacity is read
    // as 1.
    const readLayers = () =>
      page.evaluate(() =>
        [...document.querySelectorAll<HTMLElement>('.leaflet-tile-pane > .leaflet-layer')]
          .sort((a, b) => Number(a.style.zIndex) - Number(b.style.zIndex))
          .map((layer) => {
            const { pathname, searchParams } = new URL(layer.querySelector('img')!.src);
            return [searchParams.get('layers') ?? pathname.split('/')[1], layer.style.opacity || '1'];
          }),
      );
    // A combined picture can no longer serve here: `land` is faded on its own, and `borders`
    // between it and `places` is gone.
    await expect.poll(readLayers).toEqual([
      ['land', '0.5'],
      ['places', '1'],
      ['tiles', '1'],
    ]);
  });

  it('shows the tiles when the service of the others is out of order', async () => {
    demo.controls.spoil('/wms', { status: 500 });
    await openMap();
    const isLoading = () =>
      page.evaluate(async () => {
        const entries = await shownMap.activeLegendHandleMain.getFlattenedLegendEntries();
        return entries.some((entry) => shownMap.mapadapter.isLegendEntryLoading(entry));
      });
    await expect.poll(isLoading).toBe(false);
    const widths = await page.evaluate(() =>
      [...document.querySelectorAll<HTMLImageElement>('img[src*="/tiles/"]')].map(
        (tile) => tile.naturalWidth,
      ),
    );
    // A failed picture has a natural width of 0, and no tiles at all would give an empty set, so
    // both would fail here.
    expect(new Set(widths)).toEqual(new Set([256]));
  });
});

/** Until then, the map takes the end of a move for that of its own. */
const ownMoveTime = 900;

describe('a finger on the map', () => {
  /** Records what the camera handle and the map's dispatcher tell. */
  const listen = () =>
    page.evaluate(() => {
      const events: string[] = [];
      // `heard` reads this list from the page's global scope by name.
      Object.assign(globalThis, { events });
      // The event's context tells who moved the camera. The map adapter stands there when the
      // movement began on the map itself.
      shownMap.activeCameraPositionHandleMain.on('cameraPositionChanged', (_event, { context }) =>
        events.push(context === shownMap.mapadapter ? 'moved by hand' : 'moved'),
      );
      for (const type of ['tap', 'hold'] as const) {
        shownMap.eventDispatcher.addEventListener(type, () => void events.push(type));
      }
    });
  const heard = () => page.evaluate<string[]>('events');

  it('moves it, which the camera handle hears once and the map not again', async () => {
    await openMap();
    await listen();
    await page.waitForTimeout(ownMoveTime);
    // The finger goes up by 100 pixels, which brings the south into view and lowers the latitude
    // of the centre.
    await stroke(page, [180, 400], [0, -100], { rest: 300 });
    await expect.poll(heard).toEqual(['moved by hand']);
    expect((await page.evaluate(() => shownMap.widget.getCenter())).latitude).toBeLessThan(50);
    await page.evaluate(() =>
      shownMap.activeCameraPositionHandleMain.setCameraPosition({ latitude: 48, longitude: 2 }),
    );
    await expect
      .poll(async () => (await page.evaluate(() => shownMap.widget.getCenter())).latitude)
      .toBeCloseTo(48, 0);
    // Gives an echo time to arrive. If the map took the move it was told to make for one by hand,
    // a third event would be in the list.
    await page.waitForTimeout(ownMoveTime);
    expect(await heard()).toEqual(['moved by hand', 'moved']);
    expect((await page.evaluate(() => shownMap.widget.getCenter())).latitude).toBeCloseTo(48, 0);
  });

  it('taps and holds', async () => {
    await openMap();
    await listen();
    await page.touchscreen.tap(180, 300);
    await expect.poll(heard).toEqual(['tap']);
    await hold(page, [100, 300]);
    await expect.poll(heard).toContain('hold');
    // `toContain` would let an extra tap after the hold pass, so the full list is compared after a
    // short pause.
    await page.waitForTimeout(100);
    expect(await heard()).toEqual(['tap', 'hold']);
  });
});

it('a zoom by hand over a limit shows and hides the layer', async () => {
  await openMap('europe', { 'base-map': { heightBounds: { upperBound: 6_000_000 } } });
  // A zoom before this time has passed would be taken for the map's own move and not for one by
  // hand.
  await page.waitForTimeout(ownMoveTime);
  const hasTiles = async () => (await page.locator('img[src*="/tiles/"]').count()) > 0;
  expect(await hasTiles()).toBe(true);
  // Two levels out lift the camera over the 6,000,000 of the upper bound, and two levels in bring
  // it back below.
  await page.evaluate(() => shownMap.widget.zoomBy(-2));
  await expect.poll(hasTiles).toBe(false);
  await page.evaluate(() => shownMap.widget.zoomBy(2));
  await expect.poll(hasTiles).toBe(true);
});

it('another coordinate system brings another map with what fits there', async () => {
  await openMap();
  await page.evaluate(() => shownMap.activeCameraPositionHandleMain.setDisplayCRS('EPSG:2180'));
  await expect.poll(layersAsked).toContain('land,borders,places');
  await loaded();
  // A second pane would mean that the old map was left in the page beside the new one.
  expect(await page.locator('.leaflet-map-pane').count()).toBe(1);
  const reasons = await page.evaluate(async () => {
    const entries = await shownMap.activeLegendHandleMain.getFlattenedLegendEntries();
    return entries.map((entry) => shownMap.mapadapter.getNoDisplayReason(entry));
  });
  // Only the tiles cannot be drawn in this system. `undefined` means that nothing keeps an entry
  // from showing.
  expect(reasons).toEqual(['cluster-does-not-support-crs', undefined, undefined, undefined]);
});
