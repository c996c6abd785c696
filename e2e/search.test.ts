/*
 * Drives the demo maps through Playwright and checks what a search shows in its list, as pins on
 * the map, in the panel and in the status line, and how the back button leads out again. The tests
 * run concurrently, so each opens a map of its own with openMap and usually passes the user to
 * openSearch, which returns locators and small readers of the page. Slow, failing or made-up
 * answers come from hold, demo.controls and page.route, set up before the step that sends the
 * request. The page reacts with a delay, so results are polled, while a bare expect checks what
 * must hold at that very moment.
 */
import type { Page } from 'playwright';
import { beforeAll } from 'vitest';
import { oddPlace } from '../demo/map/places';
import { makePackages } from '../demo/packages';
import { type MapOptions, test } from './fixtures';
import { stroke, type User } from './user';

beforeAll(makePackages);

/** The towns of this one are found by the search backend, those of the others by the feature service or a database. */
const withBackend = 'World in latitude and longitude';
const backendStart = '/search-backend/search/places';

/**
 * Needs a closed bar with its button in view. The locators look the page up anew at each use, so
 * they can be made before there are rows or pins and stay valid when the bar is closed and opened
 * again.
 */
async function openSearch(user: User) {
  const { page } = user;
  await user.press('Search');
  const [bar, input] = [page.getByRole('search'), page.getByRole('searchbox')];
  const rows = page.locator('.x-boundlist-item');
  await input.waitFor();
  return {
    page,
    bar,
    input,
    rows,
    panel: page.locator('#features-panel'),
    pins: page.locator('.leaflet-marker-pane .leaflet-marker-icon[src*="marker-icon"]'),
    // A row can hold more lines than the name: "Zakopane\nTowns" gives "Zakopane". An empty list
    // gives [] without waiting, so callers poll.
    names: async () => (await rows.allInnerTexts()).map((text) => text.split('\n')[0]!.trim()),
    status: () => bar.getByRole('status').innerText(),
    // Waits until no moving loader is left, as first() finds another one while there is any. It
    // also passes at once when none has appeared yet, so call it when a search is known to be
    // running.
    finished: () => page.locator('.searchLoaderItem.animate').first().waitFor({ state: 'detached' }),
    // Sends the page the event that Cordova raises for the back key, without a step in the
    // browser's history.
    pressBack: () => page.evaluate(() => document.dispatchEvent(new Event('backbutton'))),
  };
}

/** Keeps the requests that match until they are let go. */
async function hold(page: Page, address: RegExp) {
  // The executor of a promise runs at once, so release is set before hold returns.
  let release!: () => void;
  const released = new Promise<void>((resolve) => (release = resolve));
  // Listening starts before the caller types, or a quick request would be missed. Its timeout runs
  // from here as well.
  const asked = page.waitForRequest(address);
  // Requests that come after the release pass straight through, for the promise stays resolved.
  // continue() can reject when the page has dropped the request or is closed, which must not fail
  // the test.
  await page.route(address, (route) => released.then(() => route.continue()).catch(() => {}));
  return { asked, release };
}

test.concurrent.for(['World map', withBackend, 'Poland, national grid', 'Offline'])(
  'a town is found, framed above its panel and gone with the bar in "%s"',
  async (name, { openMap, expect }) => {
    const user = await openMap(name);
    const { bar, input, rows, pins, panel, names, pressBack, page } = await openSearch(user);
    // Far in the east, where the grid's north is not up.
    await page.keyboard.type('Hrubiesz');
    // A database is fetched at its first opening.
    await expect.poll(names).toEqual(['Hrubieszów']);
    // One row and one pin are a precondition of what follows: click() and boundingBox() throw when
    // a locator matches several elements.
    await expect.poll(() => pins.count()).toBe(1);

    await rows.click();
    await panel.getByText('Hrubieszów').waitFor();
    const tip = async () => {
      const { x, y, width, height } = (await pins.boundingBox())!;
      // The tip of a pin is the middle of its lower edge. A box of 24 by 40 at (168, 173) has it
      // at (168 + 12, 173 + 40) = (180, 213), a distance of 0.
      return Math.hypot(x + width / 2 - 180, y + height - 213);
    };
    // Halfway between the bar and the panel.
    await expect.poll(tip).toBeLessThan(6);
    expect(await rows.isVisible()).toBe(false);

    // The full screen is the panel's own step; the next press closes it and leads back to the list.
    await user.press('Expand');
    await panel.getByRole('button', { name: 'Back' }).waitFor();
    await pressBack();
    await page.getByRole('button', { name: 'Expand' }).waitFor();
    expect(await rows.isVisible()).toBe(false);
    await pressBack();
    await panel.waitFor({ state: 'hidden' });
    // The click waits for a visible row, so it also proves that the second press has brought the
    // list back.
    await rows.click();
    await panel.getByText('Hrubieszów').waitFor();

    await bar.getByRole('button', { name: 'Map' }).click();
    await panel.waitFor({ state: 'hidden' });
    await expect.poll(() => pins.count()).toBe(0);
    await user.press('Legend');
    // count() does not wait. Without a first layer name on the screen, the zero below would also
    // be true of a legend that is not drawn yet.
    await page.locator('#legendPanelView .layer-name').first().waitFor();
    expect(await page.getByText('Search results').count()).toBe(0);
    await pressBack();
    await user.press('Search');
    // The bar opened anew must have neither the old text nor the old rows.
    expect([await input.inputValue(), await rows.count()]).toEqual(['', 0]);
  },
);

test.concurrent('a swipe across the list is not taken for the back button', async ({ openMap, expect }) => {
  const user = await openMap('World map', { isMobile: true });
  const { page, input, rows } = await openSearch(user);
  await input.fill('Warsaw');
  // A fourth row makes sure that the list is filled before the finger crosses it.
  await rows.nth(3).waitFor();
  await stroke(page, [20, 200], [300, 0]);
  // Nothing tells that the browser has decided against going back.
  await page.waitForTimeout(1000);
  expect(await input.isVisible()).toBe(true);
});

test.concurrent('back closes only the panel of a former pick, and keeps the new search', async ({
  openMap,
  expect,
}) => {
  const user = await openMap();
  const { input, rows, panel, names } = await openSearch(user);
  await input.fill('Zakopan');
  await rows.click();
  await panel.getByText('Zakopane').waitFor();
  await input.fill('Kołobrze');
  // The panel still shows the former pick here. The new hits have to be in before the first press,
  // so that the check after it can tell that they were kept.
  await expect.poll(names).toEqual(['Kołobrzeg']);
  await user.pressBackButton();
  await panel.waitFor({ state: 'hidden' });
  expect(await names()).toEqual(['Kołobrzeg']);
  await user.pressBackButton();
  await input.waitFor({ state: 'hidden' });
});

test.concurrent('letters ask once after the pause, and a newer text leaves only its own hits', async ({
  openMap,
  demo,
  expect,
}) => {
  // The clock is replaced during preparation, so that the timers of the app are already made with
  // it.
  const user = await openMap(withBackend, { prepare: ({ page }) => page.clock.install() });
  const { page, names, pins, finished } = await openSearch(user);
  // The $ limits this to the request for the two letters; the one for "Zakopan" is not held.
  const early = await hold(page, /freetext\/Za$/);
  await page.keyboard.type('Za');
  await early.asked;

  // From here time moves only by runFor, so a slow machine cannot stretch the gap between two
  // letters. The target is reckoned from the page's own clock, since pauseAt can only go forward.
  await page.clock.pauseAt((await page.evaluate(() => Date.now())) + 60_000);
  for (const letter of 'kopan') {
    await page.keyboard.type(letter);
    // Less than the pause that the search waits for: the five letters take 2250 ms together, yet
    // no text between "Za" and "Zakopan" may be asked for. The held requests for "Za" have not
    // left the browser and so do not add to the count below.
    await page.clock.runFor(450);
  }
  await page.clock.resume();
  await expect.poll(names).toEqual(['Zakopane']);
  await expect.poll(() => pins.count()).toBe(1);
  // The list and the map ask, each for itself.
  expect(demo.controls.count(backendStart)).toBe(2);

  // The older answer comes in last, when the newer hits are already shown, and must not replace or
  // join them.
  early.release();
  await finished();
  expect([await names(), await pins.count()]).toEqual([['Zakopane'], 1]);
});

const allSources: MapOptions = {
  change: ({ workspaces, searchables }) => {
    searchables!.push({ id: 'broken', name: 'Broken', dataset: 'nowhere' });
    // "broken" names a dataset that cannot be read. "missing" is not added to the searchables, and
    // the status expected below does not mention it.
    workspaces[0]!.activeSearches = { main: ['broken', 'missing', 'gazetteer', 'places'] };
  },
};

test.concurrent('a slow, a failing and an unreadable source each cost only their own hits', async ({
  openMap,
  demo,
  expect,
}) => {
  const user = await openMap('World map', allSources);
  const { page, input, rows, pins, panel, names, status, finished } = await openSearch(user);
  demo.controls.spoil('/search-backend', { status: 500 });
  await input.fill('Zakopan');
  await expect.poll(status).toBe('Could not search in: Broken, Gazetteer');
  await expect.poll(names).toEqual(['Zakopane']);
  await expect.poll(() => pins.count()).toBe(1);

  demo.controls.reset();
  // Held before the press, since that press starts the failed search again and its request would
  // otherwise slip through.
  const slow = await hold(page, /freetext/);
  await user.press('Broken');
  await expect.poll(status).toBe('Still searching in: Gazetteer');
  await expect.poll(() => pins.count()).toBe(1);

  // What arrives after a pick does not lead back to the list.
  await rows.click();
  await panel.getByText('Zakopane').waitFor();
  slow.release();
  // Counts rows in the document, hidden ones included: the late hit joins the list behind the
  // panel, and the list itself stays out of sight.
  await expect.poll(() => rows.count()).toBe(2);
  await expect.poll(() => pins.count()).toBe(2);
  await finished();
  expect(await rows.first().isVisible()).toBe(false);
  await input.fill('Zakopanx');
  await page.getByText('Nothing found.').waitFor();
});

test.concurrent('a search without a network says so, and runs again when it is back', async ({
  openMap,
  expect,
}) => {
  const { page, input, names, status } = await openSearch(await openMap());
  // Cut off after the map has opened, so that just the search meets the missing network.
  await page.context().setOffline(true);
  await input.fill('Zakopan');
  await expect.poll(status).toBe('No network. Could not search in: Countries, Towns');
  await page.context().setOffline(false);
  // Nothing is typed in between, so the hits can come only from a search that the app has started
  // by itself.
  await expect.poll(names).toEqual(['Zakopane']);
});

test.concurrent('hits have their rows again once the template can be read', async ({
  openMap,
  demo,
  expect,
}) => {
  const user = await openMap('World map', {
    // Spoiled before the map opens, so that the first reading of the template already fails.
    prepare: () => demo.controls.spoil('/resources/templates', { status: 503 }),
  });
  const { input, rows, names, pressBack } = await openSearch(user);
  await input.fill('Zakopan');
  await expect.poll(names).toEqual(['No default resultlist template']);
  demo.controls.reset();
  // Each round starts and ends with an open bar, which lets the poll repeat it until the template
  // has been read.
  const searchAnew = async () => {
    await pressBack();
    await user.press('Search');
    await input.fill('Zakopan');
    await rows.waitFor();
    return names();
  };
  await expect.poll(searchAnew).toEqual(['Zakopane']);
});

test.concurrent('closing the bar ends its search', async ({ openMap, expect }) => {
  const user = await openMap(withBackend);
  const { page, bar, input, rows, pins, pressBack } = await openSearch(user);
  const slow = await hold(page, /freetext/);
  await input.fill('Zakopan');
  await slow.asked;
  // Listening starts before the press, as the browser reports an aborted request just once.
  const cancelled = page.waitForEvent('requestfailed', (request) => request.url().includes('freetext'));
  await pressBack();
  await cancelled;
  // Letting go after the abort gives a late answer its chance to bring rows or pins back, which
  // the last check rules out.
  slow.release();
  await page.getByRole('button', { name: 'Search' }).waitFor();
  expect([await bar.isVisible(), await rows.count(), await pins.count()]).toEqual([false, 0, 0]);
});

test.concurrent('a double tap opens or closes the bar once', async ({ openMap, expect }) => {
  const { page } = await openMap();
  // Measured once: both double taps go to the same spot, the first to open the bar and the second
  // to close it. Were each tap of a pair to count, the bar would end as it began.
  const place = (await page.getByRole('button', { name: 'Search' }).boundingBox())!;
  for (const isOpen of [true, false]) {
    await page.mouse.dblclick(place.x + place.width / 2, place.y + place.height / 2, { delay: 50 });
    await expect.poll(() => page.locator('input[type=search]:focus').count()).toBe(Number(isOpen));
    expect(await page.getByRole('search').isVisible()).toBe(isOpen);
  }
});

/** For what takes a hundred steps, each of which waits for a frame of a busy machine. */
const manyFrames = { timeout: 90_000 };

test.concurrent('a thousand hits come page by page, and scroll to the last', async ({ openMap, expect }) => {
  const { input, rows, pins, page } = await openSearch(await openMap(withBackend));
  await input.fill('ville');
  // The map gets its thousand pins without any scrolling; the list grows by a page when its end is
  // reached.
  await expect.poll(() => pins.count()).toBe(1000);
  const scrollOn = async () => {
    // Each poll goes to the present end of the list, which calls for the next page and moves that
    // end further down.
    await page.locator('.searchResultList').evaluate((list) => list.scrollTo(0, list.scrollHeight));
    return rows.count();
  };
  await expect.poll(scrollOn, { interval: 20, ...manyFrames }).toBe(1000);
});

test.concurrent.for(['World map', withBackend, 'Offline'])(
  'signs in a name are searched and shown as they stand in "%s"',
  async (name, { openMap, expect }) => {
    const { input, names, rows, pins } = await openSearch(await openMap(name));
    // Signs with a meaning elsewhere: & and < in HTML, % in addresses and LIKE patterns, the
    // apostrophe in quoted strings, the dot in regular expressions.
    const text = "R&D <b>100%</b> St. O'";
    await input.fill(text);
    await expect.poll(names).toEqual([oddPlace.name]);
    // Had the name been taken as HTML, the <b> would be gone from this text. The mark must also
    // span the whole of it.
    expect(await rows.locator('.webgis-search-match').innerText()).toBe(text);
    await expect.poll(() => pins.count()).toBe(1);
  },
);

test.concurrent('a hit in a second property has its pin, clear of the bar of a phone on its side', async ({
  openMap,
  expect,
}) => {
  const user = await openMap('World map', {
    viewport: { width: 740, height: 360 },
    change: ({ searchables }) => {
      // The text matches the second property, the name, and not the country before it.
      searchables!.find(({ id }) => id === 'places')!.anyTextProperties = ['country', 'name'];
    },
  });
  const { page, input, rows, pins } = await openSearch(user);
  await input.fill('Zakopan');
  await expect.poll(() => pins.count()).toBe(1);
  await rows.click();
  const barHeight = (await page.locator('.searchInputItem').boundingBox())!.height;
  const isFramed = async () => {
    const { x, y, width, height } = (await pins.boundingBox())!;
    // The tip lies in the middle of the width, 740 / 2 = 370, and the pin between the bar and half
    // the height, 360 / 2 = 180.
    return Math.abs(x + width / 2 - 370) < 2 && y > barHeight && y + height < 180;
  };
  await expect.poll(isFramed).toBe(true);
});

const backendHit = (id: string, properties: object) => ({
  type: 'Feature',
  id,
  geometry: { type: 'Point', coordinates: [20, 50] },
  properties,
});

/** A search in these datasets of the backend, each of which answers every question with its one page. */
async function searchBackend(
  openMap: (name: string, options: MapOptions) => Promise<User>,
  pages: Record<string, object>,
) {
  // One key serves as id of the dataset, the source and the searchable, as the name in the status
  // line, and as the token.
  const ids = Object.keys(pages);
  const user = await openMap(withBackend, {
    change: (document) => ({
      ...document,
      workspaces: [{ ...document.workspaces[0], activeSearches: { main: ids } }],
      featureSourceDescriptions: [
        ...document.featureSourceDescriptions,
        ...ids.map((id) => ({ id, type: 'searchBackendDataset', service: 'search', backendDatasetId: id })),
      ],
      searchables: ids.map((id) => ({
        id,
        name: id,
        displayPropertyName: 'name',
        dataset: { id, sources: [id] },
      })),
    }),
  });
  for (const [id, json] of Object.entries(pages)) {
    // A question takes two requests: /search/wells/... answers with the token "wells", and
    // /search/token/wells then gives the page. Both routes must stand before anything is typed.
    await user.page.route(`**/search/${id}/**`, (route) => route.fulfill({ json: { token: id } }));
    await user.page.route(`**/search/token/${id}`, (route) => route.fulfill({ json }));
  }
  return openSearch(user);
}

test.concurrent('hits of one id from two datasets each show their own values, beside one that is no text', async ({
  openMap,
  expect,
}) => {
  // String() throws on { toString: 1 }, as it finds no function to call. That hit must still get
  // its row and pin, making 2 + 1 = 3. The id 17 occurs in both datasets, so a lookup by id alone
  // would show the wrong name in the panel.
  const { bar, input, rows, pins, panel } = await searchBackend(openMap, {
    wells: {
      results: [
        backendHit('1', { name: { toString: 1 }, type: { toString: 1 } }),
        backendHit('17', { name: 'Old well' }),
      ],
    },
    inns: { results: [backendHit('17', { name: 'Old inn' })] },
  });
  await input.fill('Old');
  await expect.poll(() => Promise.all([rows.count(), pins.count()])).toEqual([3, 3]);
  for (const name of ['Old well', 'Old inn']) {
    await rows.filter({ hasText: name }).click();
    await panel.getByText(name, { exact: true }).first().waitFor();
    await bar.getByRole('button', { name: 'Back' }).click();
  }
});

test.concurrent('a backend that never ends has failed, and its hits stay', async ({ openMap, expect }) => {
  // With final: false the same page comes back at each request, so the search cannot reach an end
  // by itself.
  const { input, rows, pins, status } = await searchBackend(openMap, {
    wells: { results: [backendHit('1', { name: 'Old well' })], final: false },
  });
  await input.fill('Old');
  await expect.poll(status, manyFrames).toBe('Could not search in: wells');
  await rows.first().waitFor();
  await pins.first().waitFor();
});

test.concurrent('hits of a published map, a catalog and HERE Places wait for the network, and reach the map and the panel', async ({
  openMap,
  expect,
}) => {
  const url = 'http://other.example';
  // Sources, services and the answers further down belong together by their index, so keep the
  // three in the same order.
  const sources = [
    { type: 'qaptFeatureClass', sourceItemId: 1, geometryAttributeName: 'Shape', resultType: 'Well' },
    { type: 'calveraCatalogDataset' },
    { type: 'herePlacesDataset', appId: 'id', appCode: 'code' },
  ];
  const services = ['qaptService', 'calveraCatalogService', 'herePlacesService'];
  const user = await openMap('World map', {
    change: (document) => ({
      ...document,
      workspaces: [{ ...document.workspaces[0], activeSearches: { main: services } }],
      searchables: services.map((id, index) => {
        const service = { id, type: id, name: id, url: `${url}/${id}`, username: 'ann', password: 'x' };
        return { id, name: id, dataset: { id, sources: [{ ...sources[index], id, service }] } };
      }),
    }),
  });
  const { page, bar, input, rows, pins, panel, status } = await openSearch(user);
  await page.context().setOffline(true);
  await input.fill('old');
  await expect.poll(status).toBe(`No network. Could not search in: ${services.join(', ')}`);

  const attributes = Object.entries({ AnyText: 'Old well', Shape: { Coordinates: [15, 48] } });
  // Each service has its own form of place: a coordinate pair with longitude first, an envelope of
  // west, south, east and north, and a position with latitude first.
  const answers = [
    [{ Features: [{ Attributes: attributes.map(([Key, Value]) => ({ Key, Value })) }] }],
    { results: [{ name: 'Old picture', _class: 'Image', footprint: { envelope: [16, 47, 17, 48] } }] },
    { results: [{ title: 'Old inn', position: [46, 14] }] },
  ];
  // Set while the network is still off, because the search runs again as soon as it is back.
  for (const [index, json] of answers.entries()) {
    await page.route(`${url}/${services[index]}/**`, (route) => route.fulfill({ json }));
  }
  await page.context().setOffline(false);
  await expect.poll(() => pins.count()).toBe(3);
  for (const name of ['Old well', 'Old picture', 'Old inn']) {
    await rows.filter({ hasText: name }).click();
    await panel.getByText(name, { exact: true }).first().waitFor();
    await bar.getByRole('button', { name: 'Back' }).click();
  }
});
