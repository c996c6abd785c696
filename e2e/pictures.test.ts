/*
 * Measures on screenshots where the map puts its pictures, and reads from the legend what becomes
 * of those that fail. `openMap` turns a short setting into a whole configuration with one legend
 * entry for each source, and `readLegend` gives one state for each entry in the same order.
 * `findCircle` finds the town as drawn, to be compared with the place that the map computes or
 * with another service's drawing. The later tests deal with services that refuse, stay silent or
 * fail, and with their recovery.
 */
import { createCanvas, loadImage } from '@napi-rs/canvas';
import type { Page } from 'playwright';
import { beforeEach, describe, expect, it } from 'vitest';
import { createMap } from '../demo/configurations/document';
import { readPlaces } from '../demo/map/places';
import { startDemo } from '../demo/server';
import type { LatLng } from '../src/geo';
import { projectedCrsAssets } from '../src/geo/crs.fixture';
import type { ScreenPoint } from '../src/map';
import { getHeight } from '../src/map/zoom-levels';
import { serveBareMap } from './bare-map';
import { until } from './until';

/** Where pictures lie, and what becomes of those that fail. */

const size = { x: 360, y: 640 };
const { demo, browser, pageFolder } = await serveBareMap();
let page: Page;
beforeEach(async () => {
  page = await browser.newPage({ viewport: { width: size.x, height: size.y } });
  // Belongs to one test. It is checked after the page has closed, so a test fails on any uncaught
  // error in the page, even if its own expectations were met.
  const errors: Error[] = [];
  page.on('pageerror', (error) => errors.push(error));
  await page.goto(demo.address);
  return async () => {
    await page.close();
    expect(errors).toEqual([]);
  };
});

function placeOf(name: string): LatLng {
  const { lat, lng } = readPlaces().find((place) => place.name === name)!;
  return { latitude: lat, longitude: lng };
}

const [utm, europeanGrid] = projectedCrsAssets;
/**
 * The copy lists the axes of the European grid in reverse order. `toReversed` leaves the fixture
 * as it was.
 */
const furtherCrses = [utm, { ...europeanGrid!, axes: europeanGrid!.axes.toReversed() }];

type Source = Record<string, unknown>;
const wms = (layerName: string): Source => ({ type: 'wmsLayer', service: 'maps', layerName });
const wmts = (layerName: string): Source => ({ type: 'wmtsLayer', service: 'wmts', layerName });

interface Setting {
  readonly displayCrs?: string;
  readonly center?: LatLng;
  readonly zoom?: number;
  /** A legend entry for each, from the ground up. */
  readonly sources: readonly Source[];
  readonly services?: readonly object[];
  readonly image?: object;
}

async function openMap(setting: Setting): Promise<void> {
  const {
    displayCrs = 'EPSG:3857',
    center = placeOf('Warsaw'),
    zoom = 7,
    sources,
    services = [],
    image = {},
  } = setting;
  const centre = [center.longitude, center.latitude] as const;
  // Tests speak of zoom levels, but the configuration takes a camera height, which also depends on
  // the size of the view.
  const height = getHeight(zoom, size);
  const base = createMap({ id: 'map', name: 'Map', displayCrs, centre, height }).createDocument(demo.address);
  // The index makes the id that ties the legend entry, dataset and source together: the third
  // source becomes `layer2`.
  const ids = sources.map((_, index) => `layer${index}`);
  const document = {
    ...base,
    // Without the demo's least height, which would keep the deep levels out of reach.
    clientConfiguration: { useProxy: false },
    crses: [...base.crses!, ...furtherCrses],
    services: [...base.services!, ...services],
    legends: [
      {
        id: 'legend',
        name: 'Map',
        entries: ids.map((id) => ({ id, name: id, dataset: id, style: { image } })),
      },
    ],
    datasets: ids.map((id) => ({ id, sources: [id] })),
    featureSourceDescriptions: ids.map((id, index) => ({ id, ...sources[index] })),
  };
  await page.evaluate((configuration) => showMap(configuration), document as never);
}

/** For each legend entry what the legend would say of it. */
const readLegend = () =>
  page.evaluate(async () => {
    // Loading is asked first, so a state counts only once it is settled. A detail, such as the
    // service's own words, goes before the general reason, and an entry with neither is shown.
    const { mapadapter: map, activeLegendHandleMain: legend } = shownMap;
    return (await legend.getFlattenedLegendEntries()).map((entry) =>
      map.isLegendEntryLoading(entry)
        ? 'loading'
        : (map.getNoDisplayDetail(entry) ?? map.getNoDisplayReason(entry) ?? 'shown'),
    );
  });
/**
 * Polled until all entries match at once. A state may also be a matcher, such as
 * `expect.stringContaining`.
 */
const expectLegend = (...states: unknown[]) => expect.poll(readLegend).toEqual(states);

async function look(): Promise<Uint8ClampedArray> {
  // Tiles fade in.
  await until(page, () => [...document.images].every(({ style }) => ['', '1'].includes(style.opacity)));
  // Draws the screenshot onto a canvas to get at its pixels: four bytes each for red, green, blue
  // and alpha, row by row from the top left.
  const context = createCanvas(size.x, size.y).getContext('2d');
  context.drawImage(await loadImage(await page.screenshot()), 0, 0);
  return context.getImageData(0, 0, size.x, size.y).data;
}

/** The middle of the red circle that stands for a town, near where it should be. */
async function findCircle(near: ScreenPoint): Promise<ScreenPoint> {
  const pixels = await look();
  // A pixel is red when its red exceeds its blue by more than 40, so white and grey do not count.
  // The pixel at x 2 and y 1 begins at byte (360 + 2) * 4 = 1448.
  const isRed = (x: number, y: number) =>
    pixels[(y * size.x + x) * 4]! - pixels[(y * size.x + x) * 4 + 2]! > 40;
  // Keyed by one number for each pixel, it also marks where the search has been, without which the
  // recursion would not end.
  const found = new Map<number, ScreenPoint>();
  const flood = (x: number, y: number): void => {
    // Above or below the picture the bytes are `undefined`, the difference is `NaN`, and the
    // comparison is false, so the search stops there too.
    if (found.has(y * size.x + x) || !isRed(x, y)) return;
    // Half a pixel is added to get the middle of each. A circle that covers columns 179 and 180
    // then has its centre at 180, the middle of the view.
    found.set(y * size.x + x, { x: x + 0.5, y: y + 0.5 });
    for (const [dx, dy] of [
      [1, 0],
      [-1, 0],
      [0, 1],
      [0, -1],
    ] as const)
      flood(x + dx, y + dy);
  };
  // The start has to lie on the circle. If it is not red, nothing is found, the mean is 0 / 0, and
  // the `NaN` fails the caller's comparison.
  flood(near.x, near.y);
  const meanOf = (axis: 'x' | 'y') =>
    [...found.values()].reduce((sum, point) => sum + point[axis], 0) / found.size;
  return { x: meanOf('x'), y: meanOf('y') };
}

const distance = (a: ScreenPoint, b: ScreenPoint): number => Math.hypot(a.x - b.x, a.y - b.y);
const middle = { x: size.x / 2, y: size.y / 2 };
const toScreen = (place: LatLng) => page.evaluate((where) => shownMap.widget.toScreenPoint(where), place);

it.each([
  ['EPSG:3857', 'Minsk'],
  ['EPSG:4326', 'Minsk'],
  ['EPSG:2180', 'Szczecin'],
  ['EPSG:32633', 'Berlin'],
  ['EPSG:3035', 'Minsk'],
])('a map in %s opens on %s at every zoom, with the town under its coordinates', async (displayCrs, name) => {
  const center = placeOf(name);
  for (let zoom = 0; zoom <= 17; zoom++) {
    // Even levels ask for a single picture and odd ones do not, so both ways are tried over the
    // whole range without doubling the runs.
    await openMap({
      displayCrs,
      center,
      zoom,
      sources: [wms('population')],
      image: { singleTile: zoom % 2 === 0 },
    });
    await expectLegend('shown');
    // The computed place and the drawn one are checked apart. The first shows a wrong projection,
    // the second a picture that is laid in the wrong place.
    expect(distance(await toScreen(center), middle), `level ${zoom}`).toBeLessThan(1.5);
    // Further out the service may leave the town out.
    if (zoom >= 6) expect(distance(await findCircle(middle), middle), `level ${zoom}`).toBeLessThan(2);
  }
});

describe('a projected map', () => {
  const getCenter = () => page.evaluate(() => shownMap.widget.getCenter());

  // Gives the centre while the button is still down, so that a caller can tell whether the map
  // moves after the release. The rest before it leaves Leaflet no speed with which to carry the
  // map on.
  async function drag(dx: number, dy: number): Promise<LatLng> {
    await page.mouse.move(middle.x, middle.y);
    await page.mouse.down();
    await page.mouse.move(middle.x + dx, middle.y + dy, { steps: 4 });
    await page.waitForTimeout(100);
    const held = await getCenter();
    await page.mouse.up();
    return held;
  }

  it('stays where the finger leaves it when it is smaller than the view, and cannot be pushed out', async () => {
    await openMap({ displayCrs: 'EPSG:2180', zoom: 5, sources: [wms('map')] });
    const held = await drag(0, 300);
    // Time for a movement back to show itself. The exact equality below allows none.
    await page.waitForTimeout(300);
    expect(await getCenter()).toEqual(held);
    expect(held.latitude).toBeCloseTo(55, 0);
  });

  it('lets a finger reach the corners of the country, and no further', async () => {
    const port = placeOf('Świnoujście');
    await openMap({
      displayCrs: 'EPSG:2180',
      center: { latitude: 53.9, longitude: 16 },
      zoom: 9,
      sources: [wms('map')],
    });
    // Four drags make 680 pixels, nearly twice the width of the view, so the limit is what stops
    // the map.
    for (let times = 0; times < 4; times++) await drag(170, 0);
    const { x } = await toScreen(port);
    expect(x).toBeGreaterThan(0);
    // The port is in view but still left of the middle, so the map did not follow the finger all
    // the way.
    expect(x).toBeLessThan(middle.x);
  });
});

it.each(['EPSG:3857', 'EPSG:2180'])(
  'a tile service in its grid for %s lies within a pixel of the map service',
  async (displayCrs) => {
    const town = placeOf('Warsaw');
    // The offset halves with each level, as does the ground under a pixel: 0.78 degrees at level 7
    // and 0.2 at level 9. The town thus stays about equally far from the middle on the screen.
    for (const zoom of [6, 7, 9, 12, 15]) {
      // Off the middle, where a wrong scale shows, too.
      const center = {
        latitude: town.latitude - 100 / 2 ** zoom,
        longitude: town.longitude - 100 / 2 ** zoom,
      };
      const circles: ScreenPoint[] = [];
      // The two views differ only in their source, so a distance between the circles comes from
      // how the pictures are placed.
      for (const source of [wms, wmts]) {
        await openMap({ displayCrs, center, zoom, sources: [source('population')] });
        await expectLegend('shown');
        circles.push(await findCircle(await toScreen(town)));
      }
      expect(distance(circles[0]!, circles[1]!), `level ${zoom}`).toBeLessThan(1);
    }
  },
);

describe('one layer costs only itself', () => {
  it.each([false, true])(
    'when its service refuses a picture of several (one picture: %s)',
    async (singleTile) => {
      // The configuration still lists a layer that the service has given up.
      await page.route(/\/wms\?.*borders/, (route) =>
        route.continue({ url: route.request().url().replace('borders', 'gone') }),
      );
      // A request for several layers that names `borders` is refused as a whole, so the other two
      // have to be asked for again without it.
      await openMap({ sources: ['land', 'borders', 'places'].map(wms), image: { singleTile } });
      await expectLegend('shown', 'There is no layer gone', 'shown');
    },
  );

  it('when that service lets no other page read why', async () => {
    // A server on another port is another origin to the browser. Port 0 lets the system choose a
    // free one.
    const other = await startDemo({ port: 0, pageFolder });
    other.controls.spoil('/wms', { isSameOriginOnly: true });
    await page.route(/\/wms\?.*borders/, (route) =>
      route.continue({ url: route.request().url().replace('borders', 'gone') }),
    );
    const services = [
      { id: 'other', type: 'wmsService', url: `${other.address}/wms`, serviceMetadata: 'mapsMetadata' },
    ];
    try {
      await openMap({
        services,
        sources: ['land', 'borders'].map((name) => ({ ...wms(name), service: 'other' })),
      });
      // The refusal cannot be read across origins, so the legend can say only that no picture
      // came, unlike in the test before.
      await expectLegend('shown', 'InvalidResponse: The service answered no picture');
    } finally {
      // This server belongs to the test alone and has to be closed even when an expectation fails.
      await other.close();
    }
  });

  it('when it is silent, has an address with an unknown place, is for a globe, or cannot be read', async () => {
    const asked: string[] = [];
    await page.route('**/silent/**', (route) => void asked.push(new URL(route.request().url()).pathname));
    const silent = `${demo.address}/silent`;
    await openMap({
      services: [
        { id: 'bing', type: 'bingMapsService', url: `${silent}/{imagerySet}`, key: 'key' },
        { id: 'holey', type: 'osmService', url: `${demo.address}/tiles/{z}/{x}/{y}.png?key={apiKey}` },
        { id: 'globe', type: 'korrindService', url: silent, configurationUrl: `${silent}/globe.json` },
      ],
      sources: [
        { type: 'bingMapsLayer', service: 'bing' },
        { type: 'slippyMapLayer', service: 'holey' },
        { type: 'korrindLayer', service: 'globe', layerName: 'houses' },
        { type: 'wmsLayer', service: 'missing', layerName: 'map' },
        wms('map'),
      ],
    });
    // One state for each source, in the same order. The last layer is an ordinary one and has to
    // show beside the other four.
    await expectLegend(
      'loading',
      'No value provided for variable {apiKey}',
      expect.stringMatching(/^cluster-/),
      expect.stringContaining('missing'),
      'shown',
    );
    // The place in the first address was filled in and asked for once. The globe's configuration
    // lies under the same path but was not fetched.
    expect(asked).toEqual(['/silent/Aerial']);
  });
});

describe('pictures that have failed', () => {
  const sources = [{ type: 'slippyMapLayer', service: 'tiles' }, wms('borders'), wmts('population')];
  const countMissing = () =>
    page.evaluate(() => [...document.images].filter((image) => image.naturalWidth === 0).length);

  it('come again when the network is back', async () => {
    // Time stands still, so that no pause ends.
    await page.clock.install({ time: 0 });
    await page.clock.pauseAt(3_600_000);
    // The page itself is already loaded, so only the requests for pictures fail.
    await page.context().setOffline(true);
    await openMap({ sources, image: { singleTile: true } });
    await expectLegend(...Array(3).fill('ConnectionError: The service cannot be reached'));
    await page.context().setOffline(false);
    await expectLegend('shown', 'shown', 'shown');
    expect(await countMissing()).toBe(0);
  });

  it('come again after a pause when the service works again', async () => {
    await page.clock.install();
    demo.controls.spoil('/', { status: 503 });
    await openMap({ sources });
    await expectLegend(...Array(3).fill('InvalidStatus: 503 Service Unavailable'));
    demo.controls.reset();
    // Skips the pause on the page's clock. No network event comes in this test, so the passing
    // time has to bring the new attempt.
    await page.clock.fastForward(30_000);
    await expectLegend('shown', 'shown', 'shown');
    expect(await countMissing()).toBe(0);
    // Leaflet gives a tile this class once it has arrived, so one without it would have been left
    // unfinished.
    expect(await page.locator('.leaflet-tile:not(.leaflet-tile-loaded)').count()).toBe(0);
  });

  it('are no fault of a layer that ends there', async () => {
    // This tile holds Warsaw at level 7, the defaults of `openMap`: (21.01 + 180) / 360 * 128 is
    // 71.5, hence column 71. Other defaults would need another tile here.
    demo.controls.spoil('/tiles/7/71/42.png', { status: 404 });
    await openMap({ sources: sources.slice(0, 1) });
    // Once for the picture, once for the reason.
    await expect.poll(() => demo.controls.count('/tiles/7/71/42.png')).toBeGreaterThan(1);
    // The entry may read `shown` before the second answer is dealt with, so a wrongly reported
    // fault gets a moment to appear.
    await page.waitForTimeout(200);
    await expectLegend('shown');
  });
});
