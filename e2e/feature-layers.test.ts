/*
 * Drives the demo page in a phone-sized browser and checks vector layers by the pixels, labels and
 * panels they leave on the screen. A test hands showing(...) to openMap, which changes the
 * configuration before the map opens: it picks the visible layers and puts a known place in the
 * middle of the screen. Drawing waits for the network, so a first look at the canvas is a poll,
 * and single reads follow one that succeeded.
 */
import type { Page } from 'playwright';
import { namedTowns } from '../demo/configurations/feature-layers';
import type { ConfigurationDocument } from '../src/model/schema';
import { test } from './fixtures';

const warsaw = [21.01178, 52.22977] as const;
/**
 * Half of the 360 by 740 viewport that newUser sets, so the camera's position is drawn here.
 */
const middle = { x: 180, y: 370 };

/** Warsaw in the middle of the screen, with the base map and these layers. */
const showing =
  (ids: readonly string[], height = 1_500_000, coords: readonly number[] = warsaw) =>
  ({ legends, cameraPositions }: ConfigurationDocument) => {
    const entries = legends[0]!.entries as { id: string; visible?: boolean }[];
    for (const entry of entries) entry.visible = ['base', ...ids].includes(entry.id);
    const vector = namedTowns('#b3261e', [1_000_000, 3_000_000]);
    // Object.assign throws on undefined, so an entry with the id capitals must exist, even for
    // tests that do not show it.
    Object.assign(entries.find(({ id }) => id === 'capitals')!, { style: { vector } });
    Object.assign(cameraPositions[0]!, { height });
    Object.assign(cameraPositions[0]!.geoPosition, { coords });
  };

/** Red, green, blue and alpha of the shapes in a square of the screen, pixel after pixel. */
const readShapes = (page: Page, at: { x: number; y: number }, side = 1): Promise<number[]> =>
  page.evaluate(
    ({ x, y, side }) => {
      const canvas = document.querySelector<HTMLCanvasElement>('#map .leaflet-overlay-pane canvas');
      // Zeros read as a transparent pixel, so a poll goes on instead of failing while there is no
      // canvas yet.
      if (canvas === null) return [0, 0, 0, 0];
      const { left, top } = canvas.getBoundingClientRect();
      return [...canvas.getContext('2d')!.getImageData(x - left, y - top, side, side).data];
    },
    { ...at, side },
  );

const alphaAt = async (page: Page, at = middle): Promise<number> => (await readShapes(page, at))[3]!;
const label = (page: Page, text: string) => page.locator('.feature-label').getByText(text, { exact: true });

async function drag(page: Page, right: number, down: number): Promise<void> {
  await page.mouse.move(middle.x, middle.y);
  await page.mouse.down();
  await page.mouse.move(middle.x + right, middle.y + down, { steps: 2 });
  await page.mouse.up();
}

for (const name of ['World map', 'World in latitude and longitude', 'Poland, national grid']) {
  test(`"${name}" shows towns over countries, styled and labelled`, async ({ openMap, expect }) => {
    const { page } = await openMap(name, { change: showing(['countries', 'borders', 'capitals']) });
    const hueAt = async (at: typeof middle) => {
      const [red, green] = await readShapes(page, at);
      // Where neither colour is drawn this gives false, which matches no expectation and keeps the
      // poll going.
      return red! > green! ? 'red' : green! > 0 && 'green';
    };
    await expect.poll(() => hueAt(middle)).toBe('red');
    await expect.poll(() => hueAt({ x: middle.x, y: middle.y + 25 })).toBe('green');
    const box = (await label(page, 'Warsaw').boundingBox())!;
    // A precision of -0.7 allows 10^0.7 / 2, about 2.5 pixels, between the middle of the label and
    // the town.
    expect(box.y + box.height / 2).toBeCloseTo(middle.y, -0.7);
    expect(Math.min(Math.abs(box.x - middle.x), Math.abs(box.x + box.width - middle.x))).toBeLessThan(25);
    expect(box.height).toBeGreaterThan(14);
  });
}

test('a tap beside a line finds the line', async ({ openMap, expect }) => {
  // Egypt's frontier with Sudan runs along this parallel.
  const { page } = await openMap('World map', { change: showing(['borders'], 200_000, [28, 22]) });
  // The line has to be drawn before the tap, which lands 12 pixels above it and so needs a
  // tolerance to hit.
  await expect.poll(() => alphaAt(page)).toBeGreaterThan(0);
  await page.touchscreen.tap(middle.x, middle.y - 12);
  const panel = page.getByRole('region', { name: 'Feature Attributes' });
  await expect.poll(() => panel.textContent()).toMatch(/Frontiers.*Egypt – Sudan/s);
});

test('fifty quick pans leave one shape for each feature', async ({ openMap, expect }) => {
  const { page } = await openMap('World map', {
    change: (document) => {
      showing(['countries'])(document);
      const countries = document.legends[0]!.entries.find(
        (entry) => 'dataset' in entry && entry.dataset === 'countries',
      );
      Object.assign(countries!, { style: { vector: { fill: { opacity: 0.2 }, stroke: { opacity: 0 } } } });
    },
  });
  // One shape with an opacity of 0.2 has an alpha of 0.2 × 255 = 51.
  await expect.poll(() => alphaAt(page)).toBe(51);
  // Two drags go right and two go left, so the offset runs 90, 180, 90, 0, and the last two of the
  // fifty leave it at 180.
  for (let pan = 0; pan < 50; pan++) await drag(page, pan % 4 < 2 ? 90 : -90, 0);
  // Two shapes on top of each other would be darker than one, as neighbours are in a few pixels of their border.
  const alphas = async () =>
    (await readShapes(page, { x: 100, y: 380 }, 160)).filter((_, at) => at % 4 === 3);
  await expect
    .poll(async () => (await alphas()).filter((alpha) => alpha === 51).length)
    .toBeGreaterThan(5000);
  // A second shape on top would give 51 + 0.8 × 51, about 92, which is over 80. The poll above
  // comes first because an empty canvas would pass this check too.
  expect((await alphas()).filter((alpha) => alpha > 80).length).toBeLessThan(200);
}, 120_000);

test('a feature layer is switched, faded and limited like a picture', async ({ openMap, expect }) => {
  const { page, press } = await openMap('World map', { change: showing([], 500_000) });
  await press('Legend');
  await page.getByRole('switch', { name: 'Countries', exact: true }).tap();
  await expect.poll(() => alphaAt(page)).toBe(64);
  await press('Countries');
  await page.getByRole('slider', { name: 'Opacity' }).fill('50');
  await expect.poll(() => alphaAt(page)).toBe(32);
  await press('Back to the map');
  // Wheel events go to what lies under the pointer, so it has to be over the map.
  await page.mouse.move(middle.x, middle.y);
  // Each poll turns the wheel once more and then reads, until the zoom is outside the range in
  // which the layer draws.
  await expect
    .poll(async () => page.mouse.wheel(0, -200).then(() => alphaAt(page)), { interval: 500 })
    .toBe(0);
});

test('the legend tells of a failed read, and the towns come with the network', async ({
  openMap,
  demo,
  expect,
}) => {
  demo.controls.spoil('/wfs', { isOffline: true });
  const { page, press } = await openMap('World map', { change: showing(['capitals']) });
  await press('Legend');
  const statuses = async () => (await page.locator('.layer-status').allTextContents()).join();
  await expect.poll(statuses).toMatch(/load/i);
  const failed = await statuses();
  demo.controls.reset();
  // After the reset the server answers again, but nothing has told the page. Going offline and
  // back gives it the browser's online event, and the towns must then come without a touch.
  await page.context().setOffline(true);
  await page.context().setOffline(false);
  await label(page, 'Warsaw').waitFor({ state: 'attached' });
  await expect.poll(statuses).not.toBe(failed);
});

test.for([undefined, 'twin'])('two layers with the id %s are two layers', async (id, { openMap, expect }) => {
  const { page, press } = await openMap('World map', {
    change: (document) => {
      showing(['countries', 'capitals'])(document);
      const entries = document.legends[0]!.entries as { id: string | undefined }[];
      // The ids change only after showing has run, since it finds its entries by them. From here
      // on the two layers share one id, or have none.
      for (const entry of entries) if (['countries', 'capitals'].includes(entry.id!)) entry.id = id;
    },
  });
  const shown = async () => ({
    countries: (await alphaAt(page, { x: middle.x, y: middle.y + 25 })) > 0,
    capitals: (await label(page, 'Warsaw').count()) > 0,
  });
  await expect.poll(shown).toEqual({ countries: true, capitals: true });
  await press('Legend');
  const toggle = (name: string) => page.getByRole('switch', { name, exact: true }).tap();
  await toggle('Countries');
  await expect.poll(shown).toEqual({ countries: false, capitals: true });
  await toggle('Countries');
  await toggle('Capitals');
  await expect.poll(shown).toEqual({ countries: true, capitals: false });
});
