/*
 * Runs functions against the map's script API in a page of the demo and compares what they hand
 * back. A test opens a map through the openMap fixture, passes a function to runScript, or to
 * deployScript while the map is being prepared, and checks the plain data that returns. Values
 * from the test enter such a function as an argument, since it cannot close over them. Inside it,
 * ask turns a pair of success and error callbacks into a promise. Several calls are deliberately
 * left without an await, so that the API itself has to keep them in order.
 */
import type { ExpectStatic } from 'vitest';
import { featureNamespace, featurePrefix, geometryFieldName } from '../demo/wfs/feature-types';
import type { Jzt } from '../src/api/contract';
import type { LayerConfig, LegendItem, Query } from '../src/api/contract/legend';
import type { MapView, ZoomLevels } from '../src/api/contract/map';
import { test } from './fixtures';
import { deployScript, runScript } from './script';
import type { DocumentChange, User } from './user';

const warsaw = { latitude: 52.23, longitude: 21.01, accuracy: 40 };
/**
 * Serves as the name of the map to open, as the button to press and as the appName by which a
 * change recognises the document.
 */
const grid = 'Poland, national grid';

/** The demo keeps the camera too high to tell a house from its neighbour. */
const allowNear: DocumentChange = (document) => ({ ...document, clientConfiguration: { useProxy: false } });

/**
 * Takes the expect of the running test, as concurrent tests get theirs from the context. With
 * digits d a value may differ by less than half of 10 to the power of -d: 5 allows 0.000005 and -1
 * allows 5. Under toEqual a point with any member besides x and y fails.
 */
const near = (expect: ExpectStatic, [x, y]: readonly number[], digits: number) => ({
  x: expect.closeTo(x!, digits),
  y: expect.closeTo(y!, digits),
});

/** Warsaw in each CRS's own axis order, and a step that is some tens of pixels at 100 km of height. */
const maps = [
  { name: 'World map', crs: 'EPSG:3857', place: [2338822.5, 6841820.9], step: 10_000, isNorthFirst: false },
  { name: grid, crs: 'EPSG:2180', place: [486786.4, 637231.1], step: 10_000, isNorthFirst: true },
  {
    name: 'World in latitude and longitude',
    crs: 'EPSG:4326',
    place: [52.23, 21.01],
    step: 0.1,
    isNorthFirst: true,
  },
];

// Unlike each, for passes the row whole and the fixtures as a second argument. The step is in
// units of the row's CRS, so it is metres for two maps and degrees for the third.
test.concurrent.for(maps)(
  'a script moves and reads the map in $crs',
  async ({ name, crs, place, step, isNorthFirst }, { openMap, expect }) => {
    const user = await openMap(name, { geolocation: warsaw, change: allowNear });
    // The script has a step parameter of its own, filled from the value after the function.
    const seen = await runScript(
      user,
      async ({ map, utils, position }, ask, step) => {
        const look = async () => (await ask<{ info: MapView }>(map.info)).info;
        // Read before any move, so the test can tell that a map nobody has touched has finite
        // bounds.
        const start = await look();
        // The browser's fixed geolocation comes back in the map's CRS and axis order, which is why
        // it can be held against the row's place.
        const { position: here } = await ask<{ position: MapView['center'] }>(position.getCurrent);
        // All in one go, and with one record that changes meanwhile.
        const move = { ...here };
        map.center(move);
        // Had the map kept the record instead of its values, it would now go to x 0 and the centre
        // in zoomed would miss the place.
        move.x = 0;
        map.zoom({ height: 200_000 });
        // A number is a factor on the height: 200,000 times 0.5 gives the 100,000 that the test
        // looks for.
        map.zoom(0.5);
        const zoomed = await look();
        // The pan is added to x, whichever direction x has in this CRS, so the map moves north
        // where north comes first and east elsewhere.
        await ask((...answers) => map.pan([step, 0], ...answers));
        const panned = await look();
        // The map has moved by one step since it was centred here, so the place now lies off the
        // middle of the screen by that step.
        const { point } = await ask<{ point: MapView['center'] }>((done) => utils.getInScreenCrs(here, done));
        const back = await ask<MapView['center']>((done) => utils.getInMapCrs(point, done));
        // The corners are longitude before latitude whatever the map's CRS. The record is handed
        // back too, to show that zooming leaves it as it was.
        const box = { bbox: [19, 50, 21, 51] as MapView['bbox'], use4326: true };
        map.zoom(box);
        const boxed = await look();
        map.center(here);
        // A bare array is read in the map's own CRS, so the bounds reported earlier can be passed
        // straight back to restore that view.
        map.zoom(zoomed.bbox);
        const again = await look();

        const { mode } = await ask<{ mode: string }>(map.getMode);
        const { info: level } = await ask<{ info: number }>(map.getCurrentZoomLevel);
        // Only x is given outright. The y has to come from the current centre plus offsetY, and
        // the factor of 2 doubles the height.
        const config = { x: here.x, offsetY: step, zoomFactor: 2 };
        await ask((...answers) => map.transform(config, ...answers));
        const moved = await look();
        const { info: nextLevel } = await ask<{ info: number }>(map.getCurrentZoomLevel);
        const { info: levels } = await ask<{ info: ZoomLevels }>(map.getZoomLevels);
        // The answer to the setter is kept apart from the levels read afterwards, so that an echo
        // alone does not pass for a change.
        const { info: set } = await ask<{ info: ZoomLevels }>((done) => map.setZoomLevels([3, 9], done));
        const { info: kept } = await ask<{ info: ZoomLevels }>(map.getZoomLevels);
        const zoom = { level, nextLevel, levels, set, kept };
        return { start, here, zoomed, panned, point, back, box, boxed, again, mode, moved, zoom };
      },
      step,
    );
    const { start, here, zoomed, panned, point, back, boxed, again, moved } = seen;
    // The tolerance follows the unit: a step of 0.1 degrees gets 5 digits, a step of 10,000 metres
    // gets -1 and so may be up to 5 metres off.
    const digits = step < 1 ? 5 : -1;
    expect(start.wgs84.bbox.every(Number.isFinite)).toBe(true);
    expect(here).toEqual(near(expect, place, digits));
    expect(zoomed).toMatchObject({
      crs,
      center: near(expect, place, digits),
      wgs84: { crs: 'WGS:84', center: near(expect, [21.01, 52.23], 5) },
    });
    // Half a doubling either way is allowed, so heights from about 70,700 to 141,400 pass.
    expect(Math.abs(Math.log2(zoomed.height / 100_000))).toBeLessThan(0.5);
    // The screen is upright, so its longer side is the one to the north.
    const [minX, minY, maxX, maxY] = zoomed.bbox;
    expect([minX < here.x && here.x < maxX, minY < here.y && here.y < maxY]).toEqual([true, true]);
    // Where north comes first, x measures the longer side; elsewhere y does, and the comparison
    // has to be false.
    expect(maxX - minX > maxY - minY).toBe(isNorthFirst);

    expect(panned).toMatchObject({
      height: zoomed.height,
      center: near(expect, [here.x + step, here.y], digits),
    });
    // The middle of the screen is taken as 180, 370. After a move north the place lies below it,
    // so y grows; after a move east it lies to the left, so x shrinks. Both cases are turned so
    // that along is positive and across stays near zero.
    const [across, along] = isNorthFirst ? [point.x - 180, point.y - 370] : [point.y - 370, 180 - point.x];
    expect(Math.abs(across)).toBeLessThan(2);
    expect(along).toBeGreaterThan(30);
    // A step covers more than 30 pixels, as just checked, so step / 30 is worth at least one
    // pixel. For a step of 10,000 that allows about 333 metres between the place and its way to
    // the screen and back.
    expect(Math.hypot(back.x - here.x, back.y - here.y)).toBeLessThan(step / 30);

    expect(seen.box).toEqual({ bbox: [19, 50, 21, 51], use4326: true });
    // The middle of 19 to 21 and 50 to 51, with 0.05 degrees to spare.
    expect(boxed.wgs84.center).toEqual(near(expect, [20, 50.5], 1));
    // The box is 2 degrees wide, but the view has the shape of the screen and may show more than
    // was asked for.
    expect(boxed.wgs84.bbox[2] - boxed.wgs84.bbox[0]).toSatisfy(
      (width: number) => width > 1.7 && width < 4.5,
    );
    // Going back to the former bounds must restore the very same height, while the centre is only
    // compared to two digits.
    expect(again.height).toBe(zoomed.height);
    expect(again.wgs84.center).toEqual(near(expect, [21.01, 52.23], 2));

    expect(seen.mode).toBe('2D');
    expect(moved).toMatchObject({
      height: expect.closeTo(2 * again.height, -1),
      center: near(expect, [here.x, again.center.y + step], digits),
    });
    // The level depends on the map, so only the difference counts: twice the height is one level
    // less. The range at the start may be any pair of numbers, whereas the one that was set must
    // be 3 to 9.
    const { level, nextLevel, levels, ...others } = seen.zoom;
    expect(nextLevel).toBe(level - 1);
    expect(levels).toEqual([expect.any(Number), expect.any(Number)]);
    expect(others).toEqual({ set: [3, 9], kept: [3, 9] });
  },
);

test.concurrent('a script changes the display CRS and transforms', async ({ openMap, expect }) => {
  const user = await openMap();
  const seen = await runScript(user, async ({ crs, map }, ask) => {
    // Resolves with whatever either callback receives, so a refusal becomes a value to compare and
    // does not end the script. The operation is called without a this, as scripts may pass the
    // API's functions around.
    const outcome = (operation: (...args: never[]) => unknown, config: unknown) =>
      new Promise((resolve) => Reflect.apply(operation, undefined, [config, resolve, resolve]));
    const first = crs.getCurrent();
    const unknown = await outcome(crs.setCurrent, 'EPSG:1');
    // The code may come as a bare string or within a record. The centre on the next line is
    // already in the new CRS, with north as x, though nothing waits for the change.
    crs.setCurrent({ code: 'EPSG:2180' });
    map.center({ x: 486786.4, y: 637231.1, height: 500_000 });
    // The failed move is awaited before the map is read, so info shows that the earlier centring
    // still holds.
    const failedMove = await outcome(map.center, { x: 1e30, y: 1e30 });
    const { info } = await ask<{ info: MapView }>(map.info);
    const geometry = { type: 'Point', coordinates: [21.01, 52.23] };
    // A feature without a place is valid GeoJSON; it has to come through with its null and its
    // properties.
    const features = [geometry, null].map((geometry) => ({
      type: 'Feature',
      properties: { a: 1 },
      geometry,
    }));
    const from = { sourceCrsId: 'EPSG:4326' };
    // Promise.all keeps the order, so the answers line up with the expected list below. Most
    // records name no target and so get the current CRS, EPSG:2180. In the array with two points
    // the second lies 90 degrees from that projection's meridian, and this one point makes the
    // whole request fail.
    const transformed = await Promise.all(
      [
        { ...from, points: [{ x: 21.01, y: 52.23 }] },
        {
          ...from,
          points: [{ x: 52.23, y: 21.01 }],
          sourceCrsFixedAxes: 'neu',
          targetCrsFixedAxesEnu: false,
        },
        { ...from, points: [], geojson: geometry, targetCrsFixedAxesEnu: false },
        { ...from, geojson: { type: 'FeatureCollection', features } },
        { ...from, geojson: [] },
        { ...from, geojson: { type: 'Point' } },
        { ...from, geojson: [geometry, { type: 'Point', coordinates: [109, 0] }] },
        { ...from, points: [{ x: 'east', y: 1 }] },
        { ...from, points: [], targetCrsId: 'EPSG:1' },
      ].map((config) => outcome(crs.transform, config)),
    );
    return { first, unknown, info, current: crs.getCurrent(), transformed, failedMove };
  });
  // The values stand east first, the reverse of the x and y given to map.center above. Each may be
  // up to 5 metres off.
  const [east, north] = [637231.1, 486786.4].map((value) => expect.closeTo(value, -1));
  // Expected even where targetCrsFixedAxesEnu is false: that option swaps the x and y of points,
  // but GeoJSON coordinates stay east first.
  const point = { type: 'Point', coordinates: [east, north] };
  const crs = { type: 'name', properties: { name: 'EPSG:2180' } };
  expect(seen).toMatchObject({
    first: 'EPSG:3857',
    unknown: { message: 'Invalid parameter: CRS EPSG:1 is not supported' },
    current: 'EPSG:2180',
    info: { crs: 'EPSG:2180', wgs84: { center: near(expect, [21.01, 52.23], 3) } },
    transformed: [
      { points: [{ x: east, y: north, crsId: 'EPSG:2180' }] },
      { points: [{ x: north, y: east }] },
      { geojson: { ...point, crs } },
      {
        geojson: {
          type: 'FeatureCollection',
          features: [
            { geometry: point, crs },
            { geometry: null, properties: { a: 1 } },
          ],
        },
      },
      { geojson: [] },
      {
        message: 'Error while transforming: Error: InvalidArgument: A point must have a coordinates property',
      },
      {
        message:
          'Error while transforming: Error: InvalidArgument: the coordinates are no place on the earth',
      },
      { message: 'Error while transforming: Error: InvalidArgument: x and y have to be numbers' },
      {
        message: expect.stringMatching(/^Error while resolving CRS: Error: /),
        sourceCrs: 'EPSG:4326',
        targetCrs: 'EPSG:1',
        points: [],
      },
    ],
    failedMove: {
      message: 'Error while map transform: Error: InvalidArgument: the coordinates are no place on the earth',
    },
  });
});

test.concurrent('a CRS that the map cannot show leaves it in the former one', async ({ openMap, expect }) => {
  // The added CRS copies the rest of its record from the second one, so only its projection and
  // its area are unusual.
  const user = await openMap('World map', {
    change({ crses }) {
      // Its area lies a quarter of the earth from its meridian, where the projection has no numbers.
      crses!.push({
        ...crses![1]!,
        id: 'astray',
        code: 'EPSG:99001',
        proj4Config: '+proj=tmerc +lon_0=110 +ellps=WGS84 +units=m',
        wGS84BBox: { west: 19, east: 21, south: -1, north: 1 },
      });
    },
  });
  const seen = await runScript(user, async ({ crs, map }, ask) => {
    const point = { points: [{ x: 110, y: 0 }], sourceCrsId: 'EPSG:4326', targetCrsId: 'EPSG:99001' };
    // A point on the projection's own meridian can be transformed. This shows that the CRS is
    // registered and that the later refusal concerns showing it on the map.
    const known = await ask((...answers) => crs.transform(point, ...answers));
    // Not awaited yet, so the centring below is requested while the change is still undecided. Its
    // coordinates are those of EPSG:3857 and must be applied there once the change has failed.
    const refusal = new Promise((resolve) => crs.setCurrent('EPSG:99001', resolve, resolve));
    map.center({ x: 2_000_000, y: 6_000_000 });
    const { info } = await ask<{ info: MapView }>(map.info);
    return { known, refusal: await refusal, current: crs.getCurrent(), info };
  });
  expect(seen).toMatchObject({
    known: { success: true },
    refusal: { message: 'Invalid parameter: CRS EPSG:99001 is not supported' },
    current: 'EPSG:3857',
    info: { crs: 'EPSG:3857', center: near(expect, [2_000_000, 6_000_000], 0) },
  });
});

/**
 * What the deployed script leaves on the page's global object, one entry for each map it has run
 * for, oldest first.
 */
declare const runs: { api: Jzt; custom: unknown; towns: unknown[]; readings: number }[];

/**
 * Waits for the first switch because evaluateAll does not wait and would return an empty list from
 * a sheet still being filled. It ends with Back, so the caller can go on with the map.
 */
async function readLegend({ page, press }: User): Promise<string[]> {
  await press('Legend');
  const switches = page.locator('.legend-sheet').getByRole('switch');
  await switches.first().waitFor();
  const names = await switches.evaluateAll((all) => all.map(({ ariaLabel }) => ariaLabel!));
  await press('Back');
  return names;
}

test.concurrent('a script builds its map within each load', async ({ openMap, demo, expect }) => {
  const wfs = { featurePrefix, geometryFieldName, featureClassId: `{${featureNamespace}}capitals` };
  const warnings: string[] = [];
  const user = await openMap('World map', {
    geolocation: warsaw,
    // Called for more than one document. This one edits the document in place and returns nothing,
    // whereas allowNear returns a changed copy.
    change: (document) => {
      document.legends[0]!.entries = document.legends[0]!.entries.slice(0, 2);
      // Only the other map gets a custom configuration, so the script has to read the team North
      // there and an empty record on this one.
      if (document.appName === grid) return;
      document.applicationApiCustomConfigurationId = 'ours';
      document.customConfigurations = [{ id: 'ours', properties: { team: 'North' } }];
    },
    prepare(user) {
      // Listens before the script is deployed, so that complaints from its first run are caught
      // too. The list must still be empty after both maps.
      user.page.on('console', (line) => /Invalid API|ERROR/.test(line.text()) && warnings.push(line.text()));
      return deployScript(
        user,
        async (api, ask, { address, wfs }) => {
          const { configuration, legend, map, position, queries } = api;
          type Items = { legendItems: LegendItem[] };
          // The global object outlives a change of map, as the page is not loaded again. The
          // second run therefore finds the first run's records here.
          const kept = globalThis as { runs?: typeof runs; borders?: LayerConfig };
          // One record for all loads, as a script with a constant has it.
          kept.borders ??= {
            definitionName: 'WMS',
            url: `${address}/wms`,
            serviceMetadata: 'mapsMetadata',
            id: 'borders',
            name: 'Borders',
          };
          await ask((...answers) => legend.add(kept.borders!, ...answers));
          // Fill and stroke share one opaque colour, so the test can find the dots by counting
          // pixels of exactly that colour.
          const dot = (color: string) => ({
            vector: { fill: { color, opacity: 1 }, stroke: { color }, radius: 12 },
          });
          // Not awaited: the layer must still end up below the query that is added later.
          legend.add({
            ...wfs,
            definitionName: 'WFS',
            url: `${address}/wfs`,
            serviceMetadata: 'featuresMetadata',
            id: 'capitals',
            geometryType: 'Point',
            primaryKeyFieldName: 'id',
            style: dot('#ff00ff'),
          });
          const operands = [
            { operator: 'valueReference', value: 'name' },
            { operator: 'literal', value: 'Toruń' },
          ];
          const config = {
            featureSourceDescriptionId: 'places',
            queryName: 'Our town',
            filter: { operator: 'propertyIsEqualTo', operands },
          };
          const { query } = await ask<{ query: Query }>((...answers) => queries.add(config, ...answers));
          await ask((...answers) => legend.addQuery(query, { style: dot('#00ff00') }, ...answers));
          const { features } = await ask<{ features: unknown[] }>((...answers) =>
            query.getData({}, ...answers),
          );

          // An item is found if either its id or its name fits: the first result is the towns
          // layer, the second the borders added above.
          const { legendItems } = await ask<Items>((...answers) =>
            legend.find({ id: 'towns', name: 'Borders' }, ...answers),
          );
          const [towns, borders] = legendItems;
          borders!.setName('Frontiers');
          // The high priority brings the layer to the top, which is why Frontiers comes first in
          // the legend although it was added first.
          await borders!.setPriority(99);
          await ask(towns!.remove);
          await ask((...answers) => map.zoom({ bbox: [17, 51, 23, 54], use4326: true }, ...answers));

          const run = { api, custom: await ask(configuration.getCustom), towns: features, readings: 0 };
          // The callback counts on the same object that is stored in runs, so readings goes on
          // growing after the script has ended.
          position.watch(() => run.readings++);
          kept.runs = [...(kept.runs ?? []), run];
        },
        { address: demo.address, wfs },
      );
    },
  });
  const { page } = user;
  // The api holds functions, which cannot be carried out of the page, so it is dropped from each
  // run.
  const readRuns = () => page.evaluate(() => runs.map(({ api: _, ...run }) => run));
  // With -4 digits a coordinate may be up to 5,000 off. The features come in the CRS of the map
  // they were asked from, east first, hence such different numbers for the same town.
  const town = (east: number, north: number) => ({
    type: 'Feature',
    properties: { name: 'Toruń' },
    geometry: { coordinates: [expect.closeTo(east, -4), expect.closeTo(north, -4)] },
  });
  // Run once for each map. Drawing and location readings arrive in their own time, so they are
  // polled. The last legend name is cut off, which leaves the script's own three layers and their
  // order.
  async function expectScriptsMap(): Promise<void> {
    await expect.poll(() => user.countPixels('#ff00ff')).toBeGreaterThan(200);
    await expect.poll(() => user.countPixels('#00ff00')).toBeGreaterThan(200);
    await page.locator('#map img[src*="borders"]').first().waitFor({ state: 'attached' });
    expect((await readLegend(user)).slice(0, -1)).toEqual(['Frontiers', 'Our town', 'Capitals']);
    await expect.poll(async () => (await readRuns()).at(-1)!.readings).toBeGreaterThan(0);
  }

  await expectScriptsMap();
  await user.pressInSideBar('Configurations');
  await user.press(grid);
  await user.expectMap(grid);
  await expectScriptsMap();

  expect(await readRuns()).toMatchObject([
    { custom: { configuration: { team: 'North' } }, towns: [town(2_070_000, 6_985_000)] },
    { custom: { configuration: {} }, towns: [town(473_000, 572_000)] },
  ]);
  expect(warnings).toEqual([]);

  const borders = page.locator('#map img[src*="borders"]').first();
  // The address has to be read before the refresh, as a new one is the sign that the picture was
  // requested again.
  const address = await borders.getAttribute('src');
  await page.evaluate(() => runs[1]!.api.map.refresh());
  await expect.poll(() => borders.getAttribute('src')).not.toBe(address);

  // The first map's api is used after its map is gone. Moving the map must be refused, the user
  // can still be asked for, and ready must hand out the second api. That comparison is made in the
  // page, where both objects live.
  const ofFormerApi = await page.evaluate(() => {
    const { map, user, ready } = runs[0]!.api;
    return Promise.all([
      new Promise((resolve) => map.zoom(2, resolve, resolve)),
      new Promise((resolve) => user.getCurrent(resolve)),
      ready('v1.0', (api) => api === runs[1]!.api),
    ]);
  });
  expect(ofFormerApi).toMatchObject([
    { message: 'InvalidState: The map has been closed' },
    { username: 'demo' },
    true,
  ]);
});

test.concurrent('a script hears of what is missing, broken or refused', async ({ openMap, demo, expect }) => {
  // No customization has the id lost, and no geolocation is given, which is what makes the two
  // position calls fail.
  const user = await openMap('World map', {
    change: (document) => ({ ...document, applicationApiCustomConfigurationId: 'lost' }),
  });
  // Spoilt only once the map is open. Adding the query to places still works, and the failure
  // comes when its data is fetched.
  demo.controls.spoil('/wfs', { status: 500 });
  const messages = await runScript(user, async ({ configuration, queries, position }, ask) => {
    const operands = [
      { operator: 'valueReference', value: 'name' },
      { operator: 'literal', value: 'Toruń' },
    ];
    const add = (featureSourceDescriptionId: string) =>
      ask<{ query: Query }>((...answers) =>
        queries.add(
          { featureSourceDescriptionId, filter: { operator: 'propertyIsEqualTo', operands } },
          ...answers,
        ),
      );
    const failures = [
      ask(configuration.getCustom),
      add('nowhere'),
      add('places').then(({ query }) => ask((...answers) => query.getData({}, ...answers))),
      ask(position.getCurrent),
      ask(position.watch),
    ];
    // The messages keep the order of the list above. A call that succeeds by mistake would put its
    // answer in the place of a message and so fail the comparison.
    return Promise.all(failures.map((failure) => failure.catch(({ message }) => message)));
  });
  expect(messages).toEqual([
    'Error while getting custom configuration: Error: Asset with provided id was not found (lost).',
    'Error while adding query: Asset with provided id was not found (nowhere).',
    expect.stringMatching(/^Error while getting query data : \w/),
    expect.stringMatching(/^NavigatorError: /),
    expect.stringMatching(/^NavigatorError: /),
  ]);
});
