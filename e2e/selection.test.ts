/*
 * Checks selecting and measuring on the map by touching fixed pixels and reading the bar. What is
 * drawn on the map is judged by its colours: showing puts a known place under the middle of the
 * screen and hides other layers, and untilShown waits for a stroke colour to appear or go. The
 * longer tests run their steps, load the map again with loadAnew and repeat them, so each round
 * has to leave the bar and panel closed for the next.
 */
import type { Page } from 'playwright';
import { vi } from 'vitest';
import type { ConfigurationDocument } from '../src/model/schema';
import { editionTest as test } from './fixtures';
import type { Pixel, User } from './user';

/**
 * Longitude comes first, as in the other places here.
 */
const warsaw = [21.01178, 52.22977];
const middle: Pixel = [180, 370];
/** Of the strokes of the default styles. */
const [selectedColor, drawingColor] = ['#34d015', '#83bbfb'];

/** That place in the middle of the screen, with these layers alone. */
const showing =
  (ids: readonly string[], coords: readonly number[] = warsaw, height = 1_500_000) =>
  ({ legends, cameraPositions }: ConfigurationDocument) => {
    // Layers that are not listed are switched off, so showing([]) leaves none of these entries
    // visible.
    for (const entry of legends[0]!.entries as { id: string; visible?: boolean }[]) {
      entry.visible = ids.includes(entry.id);
    }
    Object.assign(cameraPositions[0]!, { height });
    Object.assign(cameraPositions[0]!.geoPosition, { coords });
  };

/**
 * textContent keeps runs of spaces, on which the patterns for coordinates rely with their {3}.
 */
const readBar = (page: Page) => page.locator('#measure-bar output').textContent();

async function tap(page: Page, ...spots: Pixel[]): Promise<void> {
  // One after the other, since the order of the taps is the order of the corners.
  for (const spot of spots) await page.touchscreen.tap(...spot);
}

async function loadAnew(user: User, name: string): Promise<void> {
  await user.pressInSideBar('Configurations');
  await user.press(name);
  await user.expectMap(name);
}

/**
 * The comparison with 0 comes first, then the one with isShown: for false, a count of 0 gives
 * false === false and ends the wait. It rejects after 30 seconds.
 */
const untilShown = (user: User, color: string, isShown = true) =>
  vi.waitUntil(async () => (await user.countPixels(color)) > 0 === isShown, { timeout: 30_000 });

/** The polygon around it reaches past the date line, where the map goes on. */
const suva = [178.44, -18.14];

for (const [name, town] of [
  ['World map', suva],
  ['Poland, national grid', warsaw],
] as const) {
  test.concurrent(`"${name}": taps and polygons toggle towns, in each load`, async ({ openMap, expect }) => {
    const user = await openMap(name, { change: showing(['capitals'], town) });
    const { page } = user;
    // The triangle holds the middle of the screen: at a height of 370 it reaches from about x =
    // 103 to x = 283, and the town is at 180.
    const aroundTown: Pixel[] = [
      [60, 420],
      [340, 420],
      [180, 280],
    ];
    const expectBar = (text: string) => expect.poll(() => readBar(page)).toContain(text);
    const expectCount = (count: number) => expectBar(`${count} selected`);

    async function select(): Promise<void> {
      await untilShown(user, '#b3261e');
      await user.pressInSideBar('Select');
      await user.press('Tap');
      await expectBar('Tap a feature');
      await tap(page, middle);
      await expectCount(1);
      await untilShown(user, selectedColor);
      // The tap on the bare map must keep the selection: 1, still 1, then 0 by the town. If it
      // cleared the selection, the second tap would select the town again and the count would be
      // 1.
      await tap(page, [60, 600], middle);
      await expectCount(0);
      await untilShown(user, selectedColor, false);
      expect(await page.getByRole('region', { name: 'Feature Attributes' }).isVisible()).toBe(false);

      await user.press('Polygon');
      // The same polygon twice: the first selects the town, the second takes it out again.
      for (const count of [1, 0]) {
        await expectBar('Place first point');
        await tap(page, ...aroundTown);
        await untilShown(user, drawingColor);
        // On the drawing itself, and on the bare map.
        await user.hold(count ? [180, 400] : [40, 600]);
        await expectCount(count);
        await untilShown(user, drawingColor, false);
      }

      await expectBar('Place first point');
      // Two corners enclose nothing. Done must still drop the drawing and end the selecting, so
      // that the next tap opens the attributes of the town.
      await tap(page, ...aroundTown.slice(1));
      await untilShown(user, drawingColor);
      await user.press('Done');
      await untilShown(user, drawingColor, false);
      await tap(page, middle);
      await page.getByRole('region', { name: 'Feature Attributes' }).waitFor();
      await user.pressBackButton();
    }
    await select();
    await loadAnew(user, name);
    await select();
  });
}

test.concurrent('measures by taps and by the locate button, with undo, in each load', async ({
  openMap,
  expect,
}) => {
  // The device stands one degree east of the middle, on the equator.
  const geolocation = { longitude: 1, latitude: 0 };
  const user = await openMap('World map', { change: showing([], [0, 0]), geolocation });
  const { page } = user;
  const locateButton = page.locator('#drawing-locateme-button');
  const expectBar = (text: string | RegExp) => expect.poll(() => readBar(page)).toMatch(text);
  const readNumber = async () => Number.parseFloat((await readBar(page))!);

  // degree is the length of one degree of the equator in that unit, which is the distance from the
  // middle to the device.
  async function measure(degree: number, unit: string): Promise<void> {
    expect(await locateButton.isVisible()).toBe(false);
    await user.pressInSideBar('Measure');
    await expectBar('Tap along the line');
    await tap(page, middle);
    await locateButton.tap();
    await expectBar(new RegExp(`^[\\d.]+ ${unit}$`));
    const length = await readNumber();
    // Within 0.05 of 1, so about 105.8 to 116.9 for 111.319 km, which leaves room for the tap
    // falling on a whole pixel.
    expect(length / degree).toBeCloseTo(1, 1);
    await tap(page, [100, 600]);
    await expect.poll(readNumber).toBeGreaterThan(length);
    await user.press('Undo');
    // Exactly the former number, as Undo takes back the last point and nothing else.
    await expect.poll(readNumber).toBe(length);

    await user.press('Area');
    await expectBar('Tap the corners');
    await tap(page, [60, 300], [260, 300], [260, 500]);
    await expectBar(new RegExp(`^[\\d.]+ ${unit}2$`));
    const triangle = await readNumber();
    await tap(page, [60, 500]);
    // The three corners are half of a square of 200 pixels, 20,000 square pixels; the fourth makes
    // it 40,000, twice as much.
    await expect.poll(async () => (await readNumber()) / triangle).toBeCloseTo(2, 1);

    await user.press('Point');
    await expectBar('Tap a place');
    await locateButton.tap();
    // A hair beside the equator may read N or S, and a hair below one degree is rounded to
    // 59′60.0″.
    await expectBar(/^0°0′0\.0″[NS] {3}(1°0′0\.0|0°59′60\.0)″E$/);
    await user.pressBackButton();
    await untilShown(user, drawingColor, false);
    expect(await page.locator('#measure-bar').innerHTML()).toBe('');
  }
  await measure(111.319, 'km');
  // Set before the map is loaded again, and the second round then expects miles.
  await page.evaluate(() => localStorage.setItem('measurementSystemUnit', 'imperial'));
  await loadAnew(user, 'World map');
  await measure(69.171, 'mi');
});

for (const name of ['Poland, national grid', 'World in latitude and longitude']) {
  test.concurrent(`"${name}": measures the ground, not the map`, async ({ openMap, expect }) => {
    const geolocation = { longitude: 22.01, latitude: 52.01 };
    const user = await openMap(name, { change: showing([], [21.01, 52.01], 20_000), geolocation });
    const { page } = user;
    await user.pressInSideBar('Measure');
    await expect.poll(() => readBar(page)).toBe('Tap along the line');
    await tap(page, middle);
    await page.locator('#drawing-locateme-button').tap();
    // One degree of that parallel is 68.66 km.
    await expect.poll(() => readBar(page)).toMatch(/^68\.[67]\d* km$/);
    await untilShown(user, drawingColor);
    await user.press('Point');
    await expect.poll(() => readBar(page)).toBe('Tap a place');
    await tap(page, middle);
    // The map has moved to the device, so the middle is now there: 0.01 degrees are 36″, and the
    // pattern takes 30.0″ to 39.9″.
    await expect.poll(() => readBar(page)).toMatch(/^52°0′3\d\.\d″N {3}22°0′3\d\.\d″E$/);
  });
}
