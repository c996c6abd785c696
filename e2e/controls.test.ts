/*
 * Works the map's controls by finger, keyboard and back button, and checks what the page then
 * shows in the legend, the settings, the credits and the alerts. Each test opens a map of its own
 * through openMap, whose options can change the document and prepare the page or the demo. The
 * page updates in its own time, so a test first polls or waits for a state, and only then makes
 * the plain checks that rely on it.
 */
import type { Page } from 'playwright';
import { test } from './fixtures';
import { stroke } from './user';

const title = (page: Page) => page.locator('#titleBar .element-center').innerText();

test.concurrent('a layer is switched on and faded in the legend', async ({ openMap, expect }) => {
  const { page, press } = await openMap();
  const opacityOnMap = () =>
    page.evaluate(() => {
      // Leaflet fades the container of a tile layer, but a single picture carries its own opacity,
      // so the container is taken if there is one. Without the picture the result is null, which
      // below means that the layer is off the map.
      const picture = document.querySelector('#map img[src*="population"]');
      const faded = picture?.closest('.leaflet-layer') ?? picture;
      return faded && getComputedStyle(faded).opacity;
    });
  await press('Legend');
  await page.getByRole('heading', { name: 'Overlays' }).waitFor();
  await page.getByRole('switch', { name: 'Towns by population' }).tap();
  await expect.poll(opacityOnMap).toBe('1');

  // The row's name opens the options, while its switch only turns the layer on or off. The slider
  // counts in percent, so 40 must arrive as 0.4.
  await press('Towns by population');
  await page.getByRole('slider', { name: 'Opacity' }).fill('40');
  await expect.poll(opacityOnMap).toBe('0.4');
  await page.getByRole('switch', { name: 'Towns by population' }).tap();
  await expect.poll(opacityOnMap).toBe(null);
  expect(await page.getByRole('slider').isDisabled()).toBe(true);
});

test.concurrent('back leads from the options to the legend to the map', async ({ openMap, expect }) => {
  const { page, press, pressBackButton } = await openMap();
  // Each way back is tried for both steps, and each round must end on the bare map, where the next
  // one starts.
  const ways = [pressBackButton, () => press('Back'), () => page.keyboard.press('Escape')];
  for (const goBack of ways) {
    await press('Legend');
    await page.getByRole('button', { name: 'Outlines of countries' }).click();
    await expect.poll(() => title(page)).toBe('Layers options');
    expect(await page.getByRole('button', { name: 'Menu' }).count()).toBe(0);
    await goBack();
    await expect.poll(() => title(page)).toBe('Layers');
    await page.getByRole('heading', { name: 'Overlays' }).waitFor();
    await goBack();
    await page.getByRole('button', { name: 'Menu' }).waitFor();
    // On the bare map a press of the back button raises the alert about quitting, so an alert here
    // would show a press that went one step too far.
    expect(await page.locator('.legend-sheet, .bar, [role="alert"]').filter({ visible: true }).count()).toBe(
      0,
    );
  }
  // Leaving for the map straight from the options must close them too: the legend opens at its
  // list again.
  await press('Legend');
  await page.getByRole('button', { name: 'Outlines of countries' }).click();
  await press('Back to the map');
  await press('Legend');
  await page.getByRole('heading', { name: 'Overlays' }).waitFor();
});

test.concurrent('the legend says what keeps layers from showing', async ({ openMap, demo, expect }) => {
  const { page, press } = await openMap('World map', {
    // The legend lists the entries from last to first. Towns needs the spoiled path, Lost names a
    // dataset that does not exist, Near shows only up to a height of 1000, and Base has nothing to
    // report.
    change: ({ legends }) => {
      legends[0]!.entries = [
        { id: 'base', name: 'Base', dataset: 'base' },
        { id: 'near', name: 'Near', dataset: 'outlines', heightBounds: { upperBound: 1000 } },
        { id: 'lost', name: 'Lost', dataset: 'nowhere' },
        { id: 'towns', name: 'Towns', dataset: 'towns' },
      ];
    },
    prepare: () => demo.controls.spoil('/wms', { status: 500 }),
  });
  await press('Legend');
  const statuses = () => page.locator('.layer-status').allTextContents();
  const others = ['Wrongly configured', 'Not shown at this zoom', ''];
  await expect.poll(statuses).toEqual(['Not loaded, retrying', ...others]);
  demo.controls.reset();
  // The event stands for a network that has come back, and is the test's only prompt to load the
  // failed pictures anew.
  await page.evaluate(() => document.dispatchEvent(new Event('online')));
  await expect.poll(statuses).toEqual(['', ...others]);
});

test.concurrent('the system of measurement is kept on the device', async ({ openMap, expect }) => {
  const user = await openMap();
  const { page } = user;
  const stored = () => page.evaluate(() => localStorage.getItem('measurementSystemUnit'));
  const units = page.getByLabel('Measurement system unit');
  // A stored value that is no known unit must give way to the default, in the storage too, once
  // the settings are open.
  await page.evaluate(() => localStorage.setItem('measurementSystemUnit', 'furlongs'));
  await user.pressInSideBar('Settings');
  await expect.poll(stored).toBe('metric');
  await units.selectOption('US customary');
  await expect.poll(stored).toBe('US customary');
  await user.pressBackButton();

  await user.pressInSideBar('Configurations');
  await user.press('Poland, national grid');
  await user.expectMap('Poland, national grid');
  await user.pressInSideBar('Settings');
  await user.expectScreen('Settings');
  // The choice has to outlast the change to another configuration.
  expect(await units.inputValue()).toBe('US customary');
  await user.press('Back to the map');
  await user.press('Legend');
});

test.concurrent('the open credits go at a press of the back button, and at a swipe', async ({
  openMap,
  expect,
}) => {
  const { page, press, pressBackButton } = await openMap();
  const credits = page.getByRole('group', { name: 'Credits' });
  // Folded credits are at most 44 pixels high. They must stay visible in both states, since a
  // hidden element has no box.
  const isOpen = async () => (await credits.boundingBox())!.height > 44;
  // The touch that begins a swipe has to be enough, so no movement follows.
  const startSwipe = () => page.locator('#map').dispatchEvent('pointerdown');
  for (const close of [pressBackButton, startSwipe]) {
    await credits.tap();
    await expect.poll(isOpen).toBe(true);
    await close();
    await expect.poll(isOpen).toBe(false);
    expect(await page.getByRole('alert').count()).toBe(0);
  }
  // With the credits closed, the next press of the back button must go to the legend and not be
  // spent on them.
  await press('Legend');
  await pressBackButton();
  await page.getByRole('button', { name: 'Menu' }).waitFor();
});

test.concurrent('an alert that stays leaves the buttons at the top in reach', async ({ openMap }) => {
  const { press, expectAlert } = await openMap();
  await press('Locate');
  await expectAlert('Location unavailable, please check your location settings.');
  // A press fails if something else lies over its button. The order is a path through the app:
  // Back leaves the legend, and Map leaves the search.
  for (const name of ['Legend', 'Back', 'Search', 'Map', 'Menu']) await press(name);
});

test.concurrent('the names for screen readers are translated like all texts', async ({ openMap }) => {
  const SpokenNames = { Menu: 'Menü', Close: 'Schließen', Legend: 'Legende' };
  // A service worker could answer the request for the texts itself, out of reach of the route
  // below.
  const { page, press } = await openMap('World map', {
    serviceWorkers: 'block',
    prepare: ({ page }) =>
      page.route('**/nls/root/Controls.json', (route) =>
        route.fulfill({ json: { Bootstrap: { SpokenNames } } }),
      ),
  });
  await press('Menü');
  await page.getByRole('dialog', { name: 'Menü' }).getByRole('button', { name: 'Schließen' }).click();
  await press('Legende');
});

test.concurrent("a layer's credit can't cover the map", async ({ openMap, expect }) => {
  const cover = '<b id="cover" style="position: fixed; inset: -100vh -100vw; z-index: 99999">Ours</b>';
  const { page, press } = await openMap(undefined, {
    change: (document) => {
      for (const service of document.services) Object.assign(service, { attribution: cover });
    },
  });
  // Until the credit is in the page, the next check would pass without proving anything.
  await page.locator('#cover').waitFor({ state: 'attached' });
  expect(await page.evaluate(() => document.elementFromPoint(180, 370)?.id)).not.toBe('cover');
  await press('Legend');
});

/** A slow finger, from a point sideways. */
const drag = (page: Page, x: number, y: number, distance: number) =>
  stroke(page, [x, y], [distance, 0], { pace: 125 });

test.concurrent('a knob is dragged to its other end, and the edge opens the menu on the map only', async ({
  openMap,
  expect,
}) => {
  const { page, press } = await openMap();
  const menu = page.getByRole('dialog', { name: 'Menu' });
  await press('Legend');
  const knob = page.getByRole('switch', { name: 'Towns by population' });
  for (const [distance, isOn] of [
    [22, true],
    [-22, false],
  ] as const) {
    // Hovering waits until the switch stands still, so the box read next is not that of a sheet on
    // the move.
    await knob.hover();
    const { x, y, width, height } = (await knob.boundingBox())!;
    // With a distance of 22 the finger goes from 54 to 32 pixels before the right edge, and with
    // -22 the same way back, so each drag begins on the knob at its present end.
    await drag(page, x + width - 43 - distance / 2, y + height / 2, distance);
    await expect.poll(() => knob.isChecked()).toBe(isOn);
  }
  // The same drag that opens the menu at the end of the test must do nothing over the legend, and
  // nothing over the search.
  await drag(page, 4, 400, 200);
  await press('Back to the map');
  await press('Search');
  await drag(page, 4, 400, 200);
  await press('Map');
  // The hover succeeds only when nothing covers the menu button, so the count is taken with the
  // map in front again.
  await page.getByRole('button', { name: 'Menu' }).hover();
  expect(await menu.count()).toBe(0);
  await drag(page, 4, 400, 200);
  await menu.waitFor();
});

test.concurrent.for([undefined, 'same'])(
  'layers with the id %s each have their own status',
  async (id, { openMap, demo, expect }) => {
    const { page, press } = await openMap('World map', {
      change: ({ legends }) => {
        legends[0]!.entries = [
          { id, name: 'Base', dataset: 'base' },
          { id, name: 'Towns', dataset: 'towns' },
          { id, name: 'Outlines', dataset: 'outlines', visible: false },
        ] as never;
      },
      prepare: () => demo.controls.spoil('/wms', { status: 500 }),
    });
    await press('Legend');
    const statuses = () => page.locator('.layer-status').allTextContents();
    // Listed from last to first: Outlines is off from the start, Towns fails and Base shows. The
    // tap on Base may change the third status alone, though all three ids are alike.
    await expect.poll(statuses).toEqual(['Switched off', 'Not loaded, retrying', '']);
    await page.getByRole('switch', { name: 'Base' }).tap();
    await expect.poll(statuses).toEqual(['Switched off', 'Not loaded, retrying', 'Switched off']);
  },
);
