/*
 * Runs scripts against the API inside a real page and checks what a user sees and what the scripts
 * are told. One test deploys a script that adds pins, buttons, popups and searches, uses them all,
 * switches the configuration and uses them all again. Others run short scripts on an open map and
 * compare coordinates, selections and the place of a pin on the screen. Scripts live in the page,
 * so they hand results back through a global list or as a return value. Most taps rely on the
 * document being changed so that Warsaw lies at a known spot.
 */
import { featureNamespace } from '../demo/wfs/feature-types';
import type { Jzt } from '../src/api/contract';
import type { ApiFeature } from '../src/api/contract/geojson';
import type { Query } from '../src/api/contract/legend';
import type { MapView } from '../src/api/contract/map';
import type { ApiImageIcon } from '../src/api/contract/ui';
import { test } from './fixtures';
import { deployScript, runScript, type Script } from './script';
import type { DocumentChange, User } from './user';

declare global {
  /** What the script has been told since the test last looked. */
  var told: unknown[];
  // The API that the script got in the first load, kept so that the test can call it after another
  // configuration has replaced that load.
  var firstApi: Jzt;
}

type Spot = readonly [x: number, y: number];

const featureClassId = `{${featureNamespace}}capitals`;
/**
 * Where Warsaw is drawn, in pixels of the page, once aboveWarsaw has set the camera.
 */
const middle: Spot = [180, 370];
const grid = 'Poland, national grid';

/** Warsaw in the middle of the screen, as the only thing to tap. */
const aboveWarsaw: DocumentChange = ({ legends, cameraPositions: [camera] }) => {
  // Everything but the capitals is hidden, so a tap cannot hit a feature of another layer.
  for (const entry of legends[0]!.entries as { id: string; visible?: boolean }[]) {
    entry.visible = entry.id === 'capitals';
  }
  Object.assign(camera!, { height: 1_500_000 });
  Object.assign(camera!.geoPosition, { coords: [21.01178, 52.22977] });
};

/**
 * Answers the request for the icon within the browser, since the script names a picture that is
 * made up for this test. The view box is 2 by 2, so the circle fills it.
 */
const servePictures = ({ page }: User) =>
  page.route('**/resources/custom/well.svg', (route) =>
    route.fulfill({
      contentType: 'image/svg+xml',
      body: '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 2 2"><circle cx="1" cy="1" r="1" fill="#08f"/></svg>',
    }),
  );

/**
 * Runs in the page once for each configuration loaded, so what it needs from the test has to come
 * in as an argument. The order of its calls fixes the order of the news that useAll expects.
 */
const wellsScript: Script<string, void> = async (api, ask, featureClassId) => {
  const { ui, map, events, dynamicFeatureEvents, selection, search } = api;
  // Assigned only when still unset, so the second load keeps the API of the first. The list of
  // news below starts afresh each time.
  globalThis.firstApi ??= api;
  globalThis.told = [];
  // Makes one line of each report, flattening lists of names: 'pin' and 'Deep well' become 'pin
  // Deep well'.
  const tell = (...news: unknown[]) => void told.push(news.flat().join(' '));
  const namesOf = (features: ApiFeature[]) => features.map(({ properties }) => properties.name);
  const done = () => {};

  // Here and below, ask supplies the callbacks of an API call and gives its answer as a promise.
  const { username } = await ask<{ username: string | undefined }>(api.user.getCurrent);
  const lines = '<br>A well'.repeat(30);
  // The handler on the bold text has to be gone when the popup is shown, while the bold itself
  // stays; the thirty lines make the popup longer than the screen.
  const message = `Hello, <b onclick="alert(1)">${username}</b>${lines}<br><i>The last</i>`;
  // Frozen, so that strict code trying to write to the caller's object would throw.
  ui.popup.show(Object.freeze({ message, title: 'Wells', type: 'error' }), done);
  ui.popup.show({ message: 'A later one' }, done);
  // Both questions are put at once, but they have to be shown one after the other in this order,
  // as the test first cancels and then accepts.
  for (const message of ['Is it raining?', 'Go on?']) {
    ui.confirm.show({ message, title: null }, ({ isConfirmed }) => tell(message, isConfirmed));
  }

  const { icon } = await ask<{ icon: ApiImageIcon }>((...answers) =>
    ui.icon.addImage({ name: 'well', url: 'well.svg' }, ...answers),
  );
  // An icon without the expected methods has to be refused through the failure callback, and no
  // button may appear.
  ui.sidebar.addButton({ title: 'Broken', icon: {} as never, onTapHandler: done }, done, ({ message }) =>
    tell(message),
  );
  const onTapHandler = () => {
    selection.setType({ type: 'polygon' }, done);
    selection.start(() => tell('selecting'));
  };
  // The angle brackets check that a title is shown as text and not read as markup.
  ui.sidebar.addButton({ title: 'Pick <towns>', headline: 'By polygon', icon, onTapHandler }, done);

  // The feature is given as a string here, so this also covers GeoJSON that has yet to be parsed.
  map.pin.add({
    geojson:
      '{ "type": "Feature", "properties": { "name": "Deep well" }, "geometry": { "type": "Point", "coordinates": [21, 50] } }',
    icon: { url: icon.getUrl(), size: [44, 44], anchor: [22, 22] },
    actions: { clicked: (_marker, pin) => tell('pin', (pin as ApiFeature).properties.name) },
  });

  // The first tap on a town is the handler's, the second the listener's, and the third the panel's.
  let taps = 0;
  dynamicFeatureEvents.register({
    featureClassId,
    // Returning true ends the tap here. The first tap does so and never reaches the listener
    // below; later ones return false and go on.
    tap(town) {
      if (++taps === 1) tell('handled', namesOf([town]));
      return taps === 1;
    },
  });
  // True keeps the panel closed. On the second tap taps is 2, so the listener is told and no panel
  // opens; on the third it is told again, returns false and the panel follows.
  events.featureInfo.completed.register(({ id, features }) => {
    tell(id, namesOf(features));
    return taps === 2;
  });
  // The selection has to be ended by the script itself, and the names are told only after that has
  // succeeded.
  events.feature.selected.register(({ features }) => {
    selection.end(() => tell('selected', namesOf(features)));
  });

  const well = { type: 'Feature', geometry: { type: 'Point', coordinates: [20, 51] } } as const;
  // Two ways for a source to behave: Wells answers later through a callback, with the text
  // searched for in the name, while Springs is the one that the test expects to be reported as
  // failing.
  const handlers = {
    Wells: (text: string) => (callback: (answer: object) => void) =>
      callback({ results: [{ ...well, properties: { name: `Well ${text}` } }] }),
    Springs: () => JSON.parse(''),
  };
  for (const [displayName, customSearchHandler] of Object.entries(handlers)) {
    const { sourceId } = await ask<{ sourceId: string }>((...answers) =>
      search.source.addCustomSource(
        { displayName, customSearchHandler, customSearchCrs: 'CRS:84' },
        ...answers,
      ),
    );
    // Adding a source only gives it an id; it is registered for the search of the user interface
    // in this second step.
    await ask((...answers) => search.handle.registerSource(sourceId, 'ui', ...answers));
  }
};

test.concurrent('a script adds to the screen, answers taps, selects and searches, once in each load', async ({
  openMap,
  expect,
}) => {
  // Requests that a service worker handles are not seen by page.route, so workers are blocked for
  // the picture to be served.
  const user = await openMap('World map', {
    serviceWorkers: 'block',
    change: aboveWarsaw,
    prepare: (user) => Promise.all([servePictures(user), deployScript(user, wellsScript, featureClassId)]),
  });
  const { page } = user;
  const panel = page.getByRole('region', { name: 'Feature Attributes' });
  // Waits until the news is exactly what is expected, then empties the list. Nothing may be left
  // over or come twice, as it would spoil the next comparison.
  async function expectNews(...news: unknown[]): Promise<void> {
    await expect.poll(() => page.evaluate(() => told)).toEqual(news);
    await page.evaluate(() => told.splice(0));
  }

  // Goes through everything that the script added and leaves the map open at the end, so that it
  // can run again after another load. Each step uses up its own news before the next one starts.
  async function useAll(): Promise<void> {
    await expectNews(expect.stringMatching(/^InvalidState: .*icon must have getType method$/));
    await user.press('Cancel');
    await expectNews('Is it raining? false');
    await user.press('Accept');
    await expectNews('Go on? true');
    const popup = page.locator('.alert-danger');
    // The name has to stand in a bare b element, which shows that the onclick is gone. The s flag
    // lets the dots run over line breaks.
    expect(await popup.innerHTML()).toMatch(/Wells.*Hello, <b>\w+<\/b>/s);
    // It is longer than the screen.
    await popup.hover();
    await page.mouse.wheel(0, 9999);
    const readEdges = () =>
      popup.evaluate((alert) => {
        // The popup, its button, its last line and the popup after it, measured in one go so that
        // the positions belong together.
        const parts = [
          alert,
          alert.querySelector('button')!,
          alert.querySelector('i')!,
          alert.parentElement!.nextElementSibling!,
        ];
        const [all, close, end, later] = parts.map((part) => part.getBoundingClientRect());
        // After scrolling to the end, the popup takes at most 60 percent of the window, its button
        // is not scrolled out at the top, the last line is in view and the later popup still fits
        // on the screen.
        return {
          isLow: all!.height <= 0.6 * innerHeight,
          hasButton: close!.top >= all!.top,
          hasEnd: end!.bottom <= all!.bottom,
          leavesRoom: later!.bottom <= innerHeight,
        };
      });
    // Polled, because the call that turns the wheel does not wait for the scrolling to finish.
    await expect.poll(readEdges).toEqual({ isLow: true, hasButton: true, hasEnd: true, leavesRoom: true });
    for (const text of ['Wells', 'A later one']) {
      await page.getByRole('alert').filter({ hasText: text }).getByRole('button').click();
    }
    await page.locator('#map img[src="resources/custom/well.svg"]').tap();
    await expectNews('pin Deep well');

    // Waits until something in the colour of the capitals is drawn; an earlier tap would find
    // nothing.
    await expect.poll(() => user.countPixels('#b3261e')).toBeGreaterThan(0);
    await page.touchscreen.tap(...middle);
    await expectNews('handled Warsaw');
    await page.touchscreen.tap(...middle);
    await expectNews(`${featureClassId} Warsaw`);
    // The listener has reported by now and claimed the tap, so the panel has to be closed still.
    expect(await panel.isVisible()).toBe(false);
    await page.touchscreen.tap(...middle);
    await expectNews(`${featureClassId} Warsaw`);
    await panel.getByRole('button', { name: 'Close' }).click();

    // The refused button has left nothing behind. The same check catches the stale button that is
    // added between the two rounds.
    expect(await page.locator('.sideBarButton', { hasText: 'Broken' }).count()).toBe(0);
    expect(await page.locator('.sideBarButtonIcon').getAttribute('src')).toBe('resources/custom/well.svg');
    await user.pressInSideBar('Pick <towns>');
    await expectNews('selecting');
    // A triangle around the middle. At the height of Warsaw, y = 370, it reaches from about x =
    // 129 to 231, so 180 lies inside.
    for (const [x, y] of [
      [100, 420],
      [260, 420],
      [180, 280],
    ])
      await page.touchscreen.tap(x!, y!);
    // The long press completes the polygon, upon which the script ends the selection and tells
    // what was in it.
    await user.hold([40, 600]);
    await expectNews('selected Warsaw');

    await user.press('Search');
    await page.getByRole('searchbox').fill('no. 77');
    // Exactly one result, which shows that the source is registered once, in the second load as
    // well. The failure of Springs must not cost the result of Wells.
    await expect
      .poll(() => page.locator('.x-boundlist-item').allInnerTexts())
      .toEqual([expect.stringMatching(/^Well no. 77/)]);
    await page.getByText('Could not search in: Springs').waitFor();
    // The marker only has to be in the document; it need not be visible while the results are
    // shown.
    await page.locator('#map img[src*="marker-icon"]').waitFor({ state: 'attached' });
    await page.locator('.x-boundlist-item').click();
    await panel.getByText('Well no. 77').waitFor();
    await user.press('Map');
  }

  await useAll();
  await user.pressInSideBar('Configurations');
  await user.press(grid);
  await user.expectMap(grid);
  // Calls the API of the load that is gone. The pin, the button, the popup and the selection must
  // not reach the new map, so the second round has to pass unchanged. The function runs in the
  // page and cannot see names of the test, hence its own done.
  await page.evaluate(() => {
    const done = () => {};
    firstApi.map.pin.add({ x: 0, y: 0 });
    firstApi.ui.sidebar.addButton({ title: 'Broken', onTapHandler: done }, done);
    firstApi.ui.popup.show({ message: 'Stale', type: 'error' }, done);
    firstApi.selection.start(done);
  });
  await useAll();
});

/** Warsaw in each CRS's own axis order. */
const maps = [
  { name: 'World map', place: [2339020, 6841780], tolerance: 100, isNorthFirst: false },
  { name: grid, place: [486760, 637350], tolerance: 100, isNorthFirst: true },
  { name: 'World in latitude and longitude', place: [52.23, 21.012], tolerance: 0.001, isNorthFirst: true },
];

// Runs once for each map, so that the API is checked in metres and in degrees, and with either
// axis first.
test.concurrent.for(maps)(
  'features have the east first, and pins the axes of $name',
  async ({ name, place, tolerance, isNorthFirst }, { openMap, expect }) => {
    const user = await openMap(name, { change: aboveWarsaw });
    const { page } = user;
    await expect.poll(() => user.countPixels('#b3261e')).toBeGreaterThan(0);
    const seen = await runScript(
      user,
      async ({ features, selectedFeatures, map }, ask, { featureClassId, place: [x, y] }) => {
        type Found = { features: ApiFeature[] };
        const operands = [
          { operator: 'valueReference', value: 'name' } as const,
          { operator: 'literal', value: 'Warsaw' } as const,
        ];
        const config = { featureClassId, filter: { operator: 'propertyIsEqualTo', operands } as const };
        const found = await ask<Found>((...answers) => features.findByFilter(config, ...answers));
        // The second id matches no feature; it has to be passed over without spoiling the
        // selection of the first.
        const ids = { featureClassId, featureIds: [found.features[0]!.id!, 'not drawn'] };
        await ask((...answers) => selectedFeatures.add(ids, ...answers));
        const selected = await ask<Found>((...answers) => selectedFeatures.findAll(config, ...answers));
        // Not awaited on purpose: the removal is asked for while this may still be under way, and
        // has to win because it came later. The same goes for the clearing below.
        selectedFeatures.add(ids, () => {});
        await ask((...answers) => selectedFeatures.remove(ids, ...answers));
        const left = await ask<Found>((...answers) => selectedFeatures.findByFilter(config, ...answers));
        selectedFeatures.add(ids, () => {});
        await ask(selectedFeatures.clear);
        const cleared = await ask<Found>((...answers) => selectedFeatures.findAll(config, ...answers));

        // All in one go, and with one record that changes meanwhile.
        const pin = { x: 0, y: 0, featureClassId: 'gone' };
        // Adds a pin, clears it and then reuses the same record for another one. The first must
        // vanish although its record changes meanwhile, so that a single pin is left.
        map.pin.add(pin);
        map.pin.clear(pin);
        // The anchor is the centre of the 40 by 40 icon, so the middle of the label lies on the
        // place itself.
        const icon = { html: 'Warsaw', size: [40, 40], anchor: [20, 20], className: 'label' };
        Object.assign(pin, {
          x,
          y,
          featureClassId: 'kept',
          icon,
          actions: {
            // A method and not an arrow function, because the API passes the pin as this.
            clicked(this: { center(): void }) {
              this.center();
            },
          },
        });
        map.pin.add(pin);
        // Visibility is given once as a bare boolean and once as an object, and both forms have to
        // work.
        await ask((callback) => map.pin.setVisibility(false, callback));
        const hidden = document.querySelectorAll('.leaflet-marker-icon').length;
        await ask((callback) => map.pin.setVisibility({ visibility: true }, callback));
        return { found, selected, left, cleared, hidden };
      },
      { featureClassId, place },
    );
    const [warsaw] = seen.found.features;
    const [east, north] = (warsaw!.geometry as { coordinates: number[] }).coordinates;
    // Features come east first, so they are swapped for a system with north first: for the
    // national grid, north 486760 is compared before east 637350. The tolerance is in the units of
    // the system, metres or degrees.
    const [x, y] = isNorthFirst ? [north!, east!] : [east!, north!];
    expect(Math.hypot(x - place[0]!, y - place[1]!)).toBeLessThan(tolerance);
    // Selected holds Warsaw alone, and both ways of undoing the selection leave nothing.
    expect([seen.selected, seen.left, seen.cleared].map(({ features }) => features)).toEqual([
      [warsaw],
      [],
      [],
    ]);
    expect(seen.hidden).toBe(0);

    const pin = page.locator('.leaflet-marker-icon');
    // Distance in pixels from the centre of the icon to the middle. Half its size, 20, is added to
    // the upper left corner; a second marker would make the locator ambiguous and fail.
    const offMiddle = async () => {
      const { x, y } = (await pin.boundingBox())!;
      return Math.hypot(x + 20 - middle[0], y + 20 - middle[1]);
    };
    const look = () => runScript(user, async ({ map }, ask) => (await ask<{ info: MapView }>(map.info)).info);
    expect(await offMiddle()).toBeLessThan(3);

    await runScript(user, async ({ crs, map }, ask) => {
      const other = crs.getCurrent() === 'EPSG:3857' ? 'EPSG:2180' : 'EPSG:3857';
      await ask((...answers) => crs.setCurrent(other, ...answers));
      // The centre of this box is 21.2 east and 52.35 north, away from Warsaw, so the pin leaves
      // the middle and centring it has something to do. The box is in degrees although the map is
      // now in metres.
      map.zoom({ bbox: [20.8, 52.1, 21.6, 52.6], use4326: true });
    });
    // Read after the zoom and before the tap, to show below that centring moves the map without
    // changing its height.
    const { height } = await look();
    expect(await offMiddle()).toBeGreaterThan(20);
    await pin.tap();
    await expect.poll(offMiddle).toBeLessThan(3);
    expect((await look()).height).toBe(height);
  },
);

// Filters twice: the document defines a query on places in Poland, and the script adds a query of
// that query for capitals. The first takes effect through the configuration and the second through
// the API, and both have to hold for what is drawn and for what a tap finds.
test.concurrent('a query of a configured query is drawn and tapped under the filters of both', async ({
  openMap,
  expect,
}) => {
  // Builds a filter that compares one property with a fixed text, in the form that both the
  // document and the API take.
  const equals = (value: string, literal: string) => ({
    operator: 'propertyIsEqualTo' as const,
    operands: [
      { operator: 'valueReference' as const, value },
      { operator: 'literal' as const, value: literal },
    ],
  });
  const user = await openMap('World map', {
    change: (document, demo) => {
      aboveWarsaw(document, demo);
      // The legend is emptied after aboveWarsaw has used its entries, so whatever is drawn comes
      // from the query that the script adds.
      document.legends[0]!.entries = [];
      // The style writes the name beside each feature, which lets the test read from the page what
      // has been drawn.
      const primary = { radius: 8, textStyle: { propertyName: 'name', style: {} } };
      document.featureStyles = [{ id: 'named', primary }];
      const filter = equals('country', 'Poland');
      document.featureSourceDescriptions.push({ id: 'polish', type: 'query', source: 'places', filter });
    },
  });
  const { page } = user;
  await runScript(
    user,
    async ({ queries, legend }, ask, filter) => {
      // The query refers by id to the configured one, whose own filter is not repeated here.
      const config = { featureSourceDescriptionId: 'polish', queryName: 'Our capital', filter };
      const { query } = await ask<{ query: Query }>((...answers) => queries.add(config, ...answers));
      await ask((...answers) => legend.addQuery(query, { style: { vector: 'named' } }, ...answers));
    },
    equals('capital', 'yes'),
  );
  // Warsaw has to be the only label, as a place must be in Poland and a capital to pass both
  // filters.
  await expect.poll(() => page.locator('.feature-label').allInnerTexts()).toEqual(['Warsaw']);
  await page.touchscreen.tap(...middle);
  const panel = page.getByRole('region', { name: 'Feature Attributes' });
  // The panel has to show the name given to the query and, after it, the town.
  await expect.poll(() => panel.textContent()).toMatch(/Our capital.*Warsaw/s);
});
