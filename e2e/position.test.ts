/*
 * Drives the demo's locate button in a browser whose position the tests set, and checks that the
 * map marks, follows, recenters and lets go. A test opens a map, acts through the user it gets
 * back, and then polls, because positions and pictures arrive some time after the act. Where the
 * map stands is worked out from the bbox in a picture's address and the picture's place on the
 * screen, and the size of the circle from canvas pixels. A test that counts watches must pass
 * countWatches as its prepare step, so that the wrapping is there before the page's own scripts
 * run.
 */
import type { Page, Route } from 'playwright';
import { expect } from 'vitest';
import { test } from './fixtures';
import { type DocumentChange, type Pixel, putFingers, type User } from './user';

const warsaw = { latitude: 52.23, longitude: 21.01, accuracy: 40 };
const sydney = { latitude: -33.87, longitude: 151.21, accuracy: 40 };
const unavailable = 'Location unavailable, please check your location settings.';

/** The demo keeps the camera too high to see a few metres. */
const allowNear: DocumentChange = (document) => ({ ...document, clientConfiguration: { useProxy: false } });

const mainButton = (page: Page) => page.locator('#btn-main');
const marker = (page: Page) => page.locator('#map img[src*="location"]');

const menu = (page: Page) => page.locator('.button-share-items');

/**
 * Holds the mouse down until the menu shows its Track button and only then lets go, so the length
 * of the hold follows the page and not a fixed delay.
 */
async function openMenu(page: Page): Promise<void> {
  await mainButton(page).hover();
  await page.mouse.down();
  await menu(page).getByRole('button', { name: 'Track' }).waitFor();
  await page.mouse.up();
}

async function choose({ page }: User, action: string): Promise<void> {
  await openMenu(page);
  await menu(page).getByRole('button', { name: action }).click();
}

/**
 * Joins label and pressed state into one string, such as "Track on" or "Recenter", so that a poll
 * compares both as they stood at the same moment.
 */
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
/**
 * The set lives in the page, hence an expression in a string. Without countWatches there is no
 * such set and the evaluation throws.
 */
const watches = (page: Page) => page.evaluate<number>('watches.size');

/** What a map in degrees shows at a pixel, read from the picture that lies there. */
const placeAt = (page: Page, x: number, y: number) =>
  page.evaluate(
    ({ x, y }) => {
      for (const picture of document.querySelectorAll<HTMLImageElement>('#map img[src*="/wms"]')) {
        const { left, top, width, height } = picture.getBoundingClientRect();
        // Only the first picture whose box holds the pixel is read.
        if (x < left || x > left + width || y < top || y > top + height) continue;
        // The box comes latitude first: south, west, north, east.
        const [south, west, north, east] = /bbox=([^&]+)/i
          .exec(decodeURIComponent(picture.src))![1]!
          .split(',')
          .map(Number);
        // Pixels count downwards and latitude upwards, so the height is taken off the north edge.
        // In a picture 256 high from 52 to 53 degrees, a pixel 64 below the top lies at 53 - 0.25
        // = 52.75.
        return {
          latitude: north! - ((y - top) / height) * (north! - south!),
          longitude: west! + ((x - left) / width) * (east! - west!),
        };
      }
      // Between two views there may be no picture at the pixel. A poll then just looks again.
      return undefined;
    },
    { x, y },
  );

/**
 * The middle of a screen of 360 by 740 pixels.
 */
const centreOf = (page: Page) => placeAt(page, 180, 370);

/**
 * Three digits mean less than 0.0005 degrees off, so a step of 0.001 is told from standing still.
 */
const near = ({ latitude, longitude }: typeof warsaw) => ({
  latitude: expect.closeTo(latitude, 3),
  longitude: expect.closeTo(longitude, 3),
});

/** The width and the height in pixels of what is drawn amid the canvas of shapes. */
const circleSize = (page: Page) =>
  page.evaluate(() => {
    const canvas = document.querySelector<HTMLCanvasElement>('#map canvas');
    const context = canvas?.getContext('2d');
    if (!canvas || !context) return undefined;
    const { width, height } = canvas;
    // Reads one row and one column through the middle. Every fourth byte is the alpha of a pixel,
    // so counting those above zero gives the drawn width, then the drawn height.
    return [context.getImageData(0, height / 2, width, 1), context.getImageData(width / 2, 0, 1, height)].map(
      ({ data }) => data.filter((value, index) => index % 4 === 3 && value > 0).length,
    );
  });

/** At the height of a locate a pixel is 1.19 m of the map. That is a metre of ground only where nothing is stretched. */
const across = (2 * warsaw.accuracy) / 1.194;
/**
 * 80 m make about 67 pixels unstretched. At 52.23 degrees the cosine is about 0.6125, which makes
 * about 109 of them.
 */
const stretched = across / Math.cos((warsaw.latitude * Math.PI) / 180);

// Each row holds the name of a map, then the width and the height expected of the circle.
for (const [name, ...circle] of [
  ['World map', stretched, stretched],
  ['World in latitude and longitude', stretched, across],
  ['Poland, national grid', across, across],
] as const) {
  test.concurrent(`${name}: a tap marks the position for a moment`, async ({ openMap, expect }) => {
    const { page, press } = await openMap(name, {
      geolocation: warsaw,
      change: allowNear,
      // The clock has to be replaced before the page sets its timers, or they would run on real
      // time.
      prepare: ({ page }) => page.clock.install(),
    });
    // The mark must not go before a busy machine has looked at it.
    await page.clock.pauseAt(Date.now() + 60_000);
    await press('Locate');
    const look = async () => {
      // The clock stands still, so each look must itself let 20 ms pass for the page to get any
      // further.
      await page.clock.runFor(20);
      // The count comes first because boundingBox would wait for a marker that is not there.
      const box = (await marker(page).count()) > 0 ? await marker(page).boundingBox() : null;
      return box && { x: box.x + box.width / 2, y: box.y + box.height / 2, circle: await circleSize(page) };
    };
    // A precision of -0.7 allows 10^0.7 / 2, about 2.5 pixels either way.
    await expect.poll(look, { interval: 100 }).toEqual({
      x: expect.closeTo(180, -0.7),
      y: expect.closeTo(370, -0.7),
      circle: circle.map((pixels) => expect.closeTo(pixels, -0.7)),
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
    change: allowNear,
    prepare: countWatches,
  });
  const { page } = user;
  // The offset counts from Warsaw, not from the place before.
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
  // The change from Track to Recenter must not leave a second watch running beside the first.
  expect(await watches(page)).toBe(1);
  const far = await goTo(0.02);
  await expect.poll(() => centreOf(page)).toEqual(near(far));

  await mainButton(page).tap();
  await expect.poll(() => lookOf(page)).toBe('Recenter');
  expect(await watches(page)).toBe(0);
  // The button keeps its last mode, and this tap starts a watch again, so that leaving the map
  // below has one to end.
  await mainButton(page).tap();
  await expect.poll(() => watches(page)).toBe(1);

  await user.pressInSideBar('Configurations');
  await user.press('World map');
  await user.expectMap('World map');
  expect([await lookOf(page), await watches(page)]).toEqual(['Locate', 0]);
});

test.concurrent('a slow service arrives while the map follows the device', async ({ openMap, expect }) => {
  const user = await openMap('World in latitude and longitude', {
    geolocation: warsaw,
    // A single tile makes one picture cover the whole view, so each view costs one request and the
    // requests can be counted.
    change: (document, demo) => {
      Object.assign(document.legends[0]!.entries[0]!, { style: { image: { singleTile: true } } });
      return allowNear(document, demo);
    },
  });
  const { page } = user;
  await user.press('Locate');
  await expect.poll(() => centreOf(page)).toEqual(near(warsaw));
  await choose(user, 'Track');
  await expect.poll(() => lookOf(page)).toBe('Track on');

  const pictures = page.locator('#map img[src*="/wms"]');
  const areShown = () => pictures.evaluateAll((all) => all.map(({ style }) => style.visibility === ''));
  // Exactly one picture, already visible: no request of an earlier view may be under way when the
  // holding begins.
  await expect.poll(areShown).toEqual([true]);
  const held: Route[] = [];
  // From here on the requests for pictures stay unanswered until the test lets them go.
  await page.route(/request=GetMap/i, (route) => void held.push(route));
  const places = [1, 2, 3].map((step) => ({ ...warsaw, longitude: warsaw.longitude + step * 0.0004 }));
  // Allows about 0.0001 degrees, a quarter of a step. The tolerance of near is wider than a step
  // of 0.0004 and would take one place for the next.
  const exactly = ({ longitude }: typeof warsaw) => ({ longitude: expect.closeTo(longitude, 3.7) });
  for (const place of places) {
    await page.context().setGeolocation(place);
    // Waiting for each place makes the map really move three times while the first request is
    // held.
    await expect.poll(() => centreOf(page)).toMatchObject(exactly(place));
  }
  const middleOf = (route: Route) => {
    const [, west, , east] = /bbox=([^&]+)/i.exec(decodeURIComponent(route.request().url()))![1]!.split(',');
    return { longitude: (Number(west) + Number(east)) / 2 };
  };
  // Three moves have led to one request: while a picture is awaited, no other is asked for.
  await expect.poll(() => held.length).toBe(1);
  await held[0]!.continue();
  // Once the first is answered, the next request is for the last place, and the second place is
  // skipped.
  await expect.poll(() => held.map(middleOf)).toEqual([exactly(places[0]!), exactly(places[2]!)]);
  // The second request is still held, so the visible picture must be the first answer, although
  // the map has moved on since.
  const shown = await pictures.filter({ visible: true }).getAttribute('src');
  expect(new URL(shown!).href).toBe(held[0]!.request().url());
});

test.concurrent('signing out ends the watch', async ({ openMap, expect }) => {
  const user = await openMap('World map', { geolocation: warsaw, prepare: countWatches });
  const { page } = user;
  await choose(user, 'Track');
  // The watch must be seen running first, or the zero below would prove nothing.
  await expect.poll(() => watches(page)).toBe(1);
  await user.pressInSideBar('Sign out');
  await expect.poll(() => watches(page)).toBe(0);
});

test.concurrent('a fix that comes during a pinch does not take the zoom back', async ({
  openMap,
  expect,
}) => {
  const user = await openMap('World in latitude and longitude', { geolocation: warsaw, change: allowNear });
  const { page } = user;
  await user.press('Locate');
  await expect.poll(() => centreOf(page)).toEqual(near(warsaw));
  await choose(user, 'Track');
  await expect.poll(() => lookOf(page)).toBe('Track on');

  // One finger above the middle and one below at equal distance, so the pinch itself does not
  // shift the centre.
  const apart = (offset: number): Pixel[] => [
    [180, 370 - offset],
    [180, 370 + offset],
  ];
  const fingers = await putFingers(page, apart(240));
  async function pinchTo(offset: number) {
    await fingers.moveTo(...apart(offset));
    // Waits for a frame, so that the page can handle each move by itself.
    await page.evaluate(() => new Promise(requestAnimationFrame));
  }
  await pinchTo(210);
  const step = { ...warsaw, longitude: warsaw.longitude + 0.002 };
  // The position changes while both fingers are down and the zoom is under way.
  await page.context().setGeolocation(step);
  for (const offset of [160, 120, 90, 60, 30]) await pinchTo(offset);
  await fingers.lift();
  await expect.poll(() => centreOf(page)).toEqual(near(step));
  // The fingers have made the view eight times as wide.
  const degreesAcross = async () =>
    (await centreOf(page))!.longitude - (await placeAt(page, 0, 370))!.longitude;
  // From 240 to 30 pixels is a factor of eight. Half the screen then spans 8 * 180 * 1.194 = 1719
  // m, about 0.0154 degrees; with the zoom taken back it would be about 0.0019.
  await expect.poll(degreesAcross).toBeCloseTo((8 * 180 * 1.194) / 111_320, 3);
});

test.concurrent('one press of the back button closes one thing', async ({ openMap, expect }) => {
  const { page, press, pressBackButton, expectAlert } = await openMap();
  await openMenu(page);
  await pressBackButton();
  await menu(page).waitFor({ state: 'hidden' });
  expect(await page.getByRole('alert').count()).toBe(0);

  // The menu gives way to what opens after it.
  await openMenu(page);
  await press('Menu');
  await expect.poll(() => mainButton(page).getAttribute('aria-expanded')).toBe('false');
  // One press must be enough for the side bar: the menu that closed by itself may not use up a
  // press.
  await pressBackButton();
  await page.locator('.sidebar_outer.shown').waitFor({ state: 'detached' });
  expect(await page.getByRole('alert').count()).toBe(0);

  await pressBackButton();
  await expectAlert('Press back button again to quit the application');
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
  // The list must hold a single alert, so the second refusal adds none.
  await expect
    .poll(() => page.getByRole('alert').allInnerTexts())
    .toEqual([expect.stringContaining(unavailable)]);
});

test.concurrent('a device that finds no position in time says so, and can be asked again', async ({
  openMap,
  expect,
}) => {
  const user = await openMap('World in latitude and longitude', { geolocation: warsaw, change: allowNear });
  // The replacement keeps the failure callback for giveUp and removes itself when called, so the
  // next request reaches the browser's own method. The closing 0 is the value of the expression:
  // Playwright would call a function that it got as the result.
  await user.page.evaluate(`navigator.geolocation.getCurrentPosition = (_found, failed) => {
    globalThis.giveUp = () => failed({ code: 3, message: 'Timeout expired' });
    delete navigator.geolocation.getCurrentPosition;
  }, 0`);
  await user.press('Locate');
  // This alert shows that the request is under way, so giveUp exists by now.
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
  // Without this wait the list could be empty before and after, and the comparison would hold for
  // nothing.
  await expect.poll(pictures).not.toEqual([]);
  const before = await pictures();
  await user.press('Locate');
  await user.expectAlert('Your location is outside the area of this map.');
  expect(await pictures()).toEqual(before);
});
