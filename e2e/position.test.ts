import type { Page } from 'playwright';
import { expect } from 'vitest';
import { test } from './fixtures';
import type { User } from './user';

const warsaw = { latitude: 52.23, longitude: 21.01, accuracy: 40 };
const sydney = { latitude: -33.87, longitude: 151.21, accuracy: 40 };
const unavailable = 'Location unavailable, please check your location settings.';

const mainButton = (page: Page) => page.locator('#btn-main');
const marker = (page: Page) => page.locator('#map img[src*="location"]');

async function choose({ page }: User, action: string): Promise<void> {
  await mainButton(page).hover();
  await page.mouse.down();
  const item = page.locator('.button-share-items').getByRole('button', { name: action });
  await item.waitFor();
  await page.mouse.up();
  await item.click();
}

const lookOf = (page: Page) =>
  mainButton(page).evaluate(
    ({ ariaLabel, ariaPressed }) => `${ariaLabel}${ariaPressed === 'true' ? ' on' : ''}`,
  );

/** Counts the page's running watches. */
const countWatches = ({ page }: User) =>
  page.addInitScript(`{
    const { geolocation } = navigator;
    const [watch, clear] = [geolocation.watchPosition, geolocation.clearWatch];
    globalThis.watches = new Set();
    geolocation.watchPosition = (...args) => { const id = watch.apply(geolocation, args); watches.add(id); return id; };
    geolocation.clearWatch = (id) => { watches.delete(id); clear.call(geolocation, id); };
  }`);
const watches = (page: Page) => page.evaluate<number>('watches.size');

/** Where a map in degrees is centred, read from the picture that lies in the middle of the screen. */
const centreOf = (page: Page) =>
  page.evaluate(() => {
    const [x, y] = [innerWidth / 2, innerHeight / 2];
    for (const picture of document.querySelectorAll<HTMLImageElement>('#map img[src*="/wms"]')) {
      const { left, top, width, height } = picture.getBoundingClientRect();
      if (x < left || x > left + width || y < top || y > top + height) continue;
      const [south, west, north, east] = /bbox=([^&]+)/i
        .exec(decodeURIComponent(picture.src))![1]!
        .split(',')
        .map(Number);
      return {
        latitude: north! - ((y - top) / height) * (north! - south!),
        longitude: west! + ((x - left) / width) * (east! - west!),
      };
    }
    return undefined;
  });

const near = ({ latitude, longitude }: typeof warsaw) => ({
  latitude: expect.closeTo(latitude, 3),
  longitude: expect.closeTo(longitude, 3),
});

/** The width in pixels of what is drawn on the canvas of shapes. */
const circleWidth = (page: Page) =>
  page.evaluate(() => {
    const canvas = document.querySelector<HTMLCanvasElement>('#map canvas');
    const middle = canvas?.getContext('2d')?.getImageData(0, canvas.height / 2, canvas.width, 1).data ?? [];
    return [...middle].filter((value, index) => index % 4 === 3 && value > 0).length;
  });

for (const name of ['World map', 'World in latitude and longitude', 'Poland, national grid']) {
  test.concurrent(`${name}: a tap marks the position for a moment`, async ({ openMap, expect }) => {
    const { page, press } = await openMap(name, {
      geolocation: warsaw,
      prepare: ({ page }) => page.clock.install(),
    });
    // The mark must not go before a busy machine has looked at it.
    await page.clock.pauseAt(Date.now() + 60_000);
    await press('Locate');
    const look = async () => {
      await page.clock.runFor(20);
      const box = (await marker(page).count()) > 0 ? await marker(page).boundingBox() : null;
      return box && { x: box.x + box.width / 2, y: box.y + box.height / 2, circle: await circleWidth(page) };
    };
    // At this height a pixel is about 1.2 m wide.
    await expect.poll(look, { interval: 100 }).toEqual({
      x: expect.closeTo(180, -0.7),
      y: expect.closeTo(370, -0.7),
      circle: expect.closeTo(67, -0.7),
    });
    await page.clock.runFor(3000);
    await expect.poll(() => marker(page).count()).toBe(0);
    expect(await page.getByRole('alert').count()).toBe(0);
  });
}

test.concurrent('the map follows the device until the user stops it or leaves', async ({
  openMap,
  expect,
}) => {
  const user = await openMap('World in latitude and longitude', {
    geolocation: warsaw,
    prepare: countWatches,
  });
  const { page } = user;
  const goTo = async (east: number) => {
    const place = { ...warsaw, longitude: warsaw.longitude + east };
    await page.context().setGeolocation(place);
    return place;
  };
  await user.press('Locate');
  await expect.poll(() => centreOf(page)).toEqual(near(warsaw));

  await choose(user, 'Track');
  await expect.poll(() => lookOf(page)).toBe('Track on');
  const step = await goTo(0.001);
  await expect.poll(() => centreOf(page)).toEqual(near(step));

  await choose(user, 'Recenter');
  await expect.poll(() => lookOf(page)).toBe('Recenter on');
  expect(await watches(page)).toBe(1);
  const far = await goTo(0.02);
  await expect.poll(() => centreOf(page)).toEqual(near(far));

  await mainButton(page).tap();
  await expect.poll(() => lookOf(page)).toBe('Recenter');
  expect(await watches(page)).toBe(0);
  await mainButton(page).tap();
  await expect.poll(() => watches(page)).toBe(1);

  await user.pressInSideBar('Configurations');
  await user.press('World map');
  await user.expectMap('World map');
  expect([await lookOf(page), await watches(page)]).toEqual(['Locate', 0]);
});

test.concurrent('a refused permission is told once and leaves the button off', async ({
  openMap,
  expect,
}) => {
  const user = await openMap('World map', { prepare: countWatches });
  const { page } = user;
  await user.press('Locate');
  await user.expectAlert(unavailable);
  await choose(user, 'Track');
  await expect.poll(async () => [await lookOf(page), await watches(page)]).toEqual(['Track', 0]);
  await expect
    .poll(() => page.getByRole('alert').allInnerTexts())
    .toEqual([expect.stringContaining(unavailable)]);
});

test.concurrent('a device that finds no position in time says so, and can be asked again', async ({
  openMap,
  expect,
}) => {
  const user = await openMap('World in latitude and longitude', { geolocation: warsaw });
  await user.page.evaluate(`navigator.geolocation.getCurrentPosition = (_found, failed) => {
    globalThis.giveUp = () => failed({ code: 3, message: 'Timeout expired' });
    delete navigator.geolocation.getCurrentPosition;
  }, 0`);
  await user.press('Locate');
  await user.expectAlert('Acquiring location.');
  await user.page.evaluate('giveUp()');
  await user.expectAlert(unavailable);
  await user.press('Locate');
  await expect.poll(() => centreOf(user.page)).toEqual(near(warsaw));
  await user.page.getByText(unavailable).waitFor({ state: 'detached' });
});

test.concurrent('a position outside the map is told, and the map stays', async ({ openMap, expect }) => {
  const user = await openMap('Poland, national grid', { geolocation: sydney });
  const pictures = () =>
    user.page.locator('#map img').evaluateAll((all) => all.map((picture) => picture.getAttribute('src')));
  await expect.poll(pictures).not.toEqual([]);
  const before = await pictures();
  await user.press('Locate');
  await user.expectAlert('Your location is outside the area of this map.');
  expect(await pictures()).toEqual(before);
});
