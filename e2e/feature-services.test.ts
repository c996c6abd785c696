/*
 * Reads features through the client's own managers inside a bare page and compares them with what
 * the demo's services hold. Each test first calls open, which shows a document whose feature
 * service can be asked in one way only, and then read, which runs in the page and brings the
 * features back as plain data. The page and the demo server are shared by all tests here, so a
 * fault set with spoil has to be reset before a later read can succeed.
 */
import { describe, expect, it } from 'vitest';
import { configurations } from '../demo/configurations';
import { describeFeatureService } from '../demo/configurations/feature-layers';
import { systems } from '../demo/map/planes';
import type { WfsVersion } from '../demo/wfs/formats';
import type { Box, CoordsGeometry } from '../src/geo';
import type { FilterAsset } from '../src/model/filters/filter-tree';
import { bboxFilterOf } from '../src/services/filters/filter-geometries';
import { serveBareMap } from './bare-map';

const { demo, browser } = await serveBareMap();
const page = await browser.newPage();
await page.goto(demo.address);

const gml = 'text/xml; subtype=gml/3.1.1';

interface Setting {
  readonly version?: WfsVersion;
  readonly method?: string;
  readonly format?: string;
  readonly isEastFirst?: boolean;
}

/** The demo's document without layers, its feature service offering one way only. */
async function open({ version, method = 'get', format = gml, isEastFirst = false }: Setting = {}) {
  const document = configurations[0]!.createDocument(demo.address);
  const address = `${demo.address}/wfs${isEastFirst ? '/east-first' : ''}`;
  const metadata = describeFeatureService(address, version);
  // With one endpoint and one format on offer, the client has no other way to ask than the one
  // under test.
  const getFeature = { endpoints: { [method]: address }, parameters: { formats: [format] } };
  const axes = isEastFirst && { expectsInputWithAxes: 'enu', providesOutputWithAxes: 'enu' };
  // Empty legends keep layers from sending requests of their own. The feature types lose their own
  // output formats, which leaves the one named by the operation.
  const changed = {
    ...document,
    legends: [{ id: 'legend', name: 'Empty', entries: [] }],
    services: document.services.map((each) => (each.id === 'features' ? { ...each, ...axes } : each)),
    servicesMetadata: [
      document.servicesMetadata![0],
      {
        ...metadata,
        operationsMetadata: { getFeature },
        featureTypes: metadata.featureTypes.map((each) => ({ ...(each as object), outputFormats: [] })),
      },
    ],
  };
  await page.evaluate((each) => showMap(each as never), changed);
}

/** Reads a description through a recordset, as layers, taps and searches do. */
const read = (
  description: { type: string; source: string | object },
  crsCode: string,
  options: object = {},
) =>
  page.evaluate(
    async ({ description, crsCode, options }) => {
      const { modelManager, crsManager, data } = shownMap;
      const crs = await crsManager.getCRS(crsCode);
      const source = await modelManager.getModel('featureSourceDescription', description.source);
      // A stand-alone model with nothing but toAsset: the description, its source resolved from an
      // id or an object. This is how a query can be the source of another query.
      const model = { toAsset: async () => ({ ...description, source: await source.toAsset() }) };
      const wms = { inputCrs: crs, width: 100, height: 100, imageFormat: 'image/png' };
      const recordset = await data.recordsetManager.getRecordset(model, {
        format: 'internal',
        crs,
        wms,
        ...options,
      });
      const found: { id: string | null; name: unknown; type: string; numbers: number[] }[] = [];
      await recordset.getRecords().forEach((feature) => {
        const geometry = feature.getGeometry() as CoordsGeometry;
        // A multi-polygon's coordinates in one more array are five levels deep, so flat(4) leaves
        // a plain row in which first and second coordinates take turns. A point gives just its two
        // numbers.
        const numbers = [geometry.getCoords() as unknown[]].flat(4) as number[];
        found.push({
          id: feature.getId(),
          name: feature.getProperties().name,
          type: geometry.getType(),
          numbers,
        });
      });
      return found;
    },
    { description, crsCode, options },
  );

const query = (source: string | object, filter: FilterAsset) => ({ type: 'query', source, filter });
/**
 * The box runs south, west, north, east, because EPSG:4326 puts latitude first.
 */
const inDegrees = (box: Box) => bboxFilterOf({ box, crsCode: 'EPSG:4326' });

/** A place in the axis order of a code, by the demo's own projections. */
function placeIn(code: string, latitude: number, longitude: number): [number, number] {
  const { plane, isNorthFirst } = systems.get(code)!;
  const [east, north] = plane.project(longitude, latitude);
  return isNorthFirst ? [north, east] : [east, north];
}

/**
 * Two versions, two methods and two formats make eight ways, and the east-first service is the
 * ninth.
 */
const ways: Setting[] = [
  ...(['1.1.0', '2.0.0'] as const).flatMap((version) =>
    ['get', 'post'].flatMap((method) =>
      [gml, 'application/json'].map((format) => ({ version, method, format })),
    ),
  ),
  { isEastFirst: true },
];

it.each(ways)('towns, borders and countries come with their places: %j', async (setting) => {
  await open(setting);
  // Frankfurt lies on the Oder, which is the border.
  const view = inDegrees([52.34, 14.54, 52.35, 14.6]);
  for (const code of ['EPSG:4326', 'EPSG:3857', 'EPSG:2180']) {
    const town = placeIn(code, 52.34714, 14.55062);
    // Distances are divided by this: 0.01 degrees as a rough kilometre, or 1000 metres. The limit
    // of 0.002 for a town is then 0.00002 degrees or 2 metres.
    const kilometre = code === 'EPSG:4326' ? 0.01 : 1000;
    const tap = { type: 'Point', coordinates: placeIn(code, 52.35, 14.8), crsCode: code } as const;
    const [towns, borders, countries] = await Promise.all([
      read(query('places', view), code),
      read(query('borders', view), code),
      read(
        query('countries', { operator: 'intersects', operands: [{ operator: 'literal', value: tap }] }),
        code,
      ),
    ]);
    const kilometresTo = (name: string, found: typeof towns) => {
      const { numbers } = found.find((each) => each.name === name)!;
      // A point starts at each even position; the odd ones become Infinity and drop out of the
      // minimum. The result is the distance to the nearest vertex, not to the line between two,
      // hence the wider limits for borders and countries.
      const distances = numbers.map((value, at) =>
        at % 2 ? Infinity : Math.hypot(value - town[0], numbers[at + 1]! - town[1]),
      );
      return Math.min(...distances) / kilometre;
    };
    expect(kilometresTo('Frankfurt (Oder)', towns), code).toBeLessThan(0.002);
    // This also holds the reads to exactly one border and one country.
    expect([...borders, ...countries].map(({ type }) => type)).toEqual(['MultiLineString', 'MultiPolygon']);
    expect(kilometresTo('Germany – Poland', borders), code).toBeLessThan(5);
    expect(kilometresTo('Poland', countries), code).toBeLessThan(20);
  }
});

it('5,000 towns arrive in one answer, in order', async () => {
  await open();
  const towns = await read(query('places', inDegrees([-90, -180, 90, 180])), 'EPSG:3857', {
    wfs: { maxFeatures: 5000 },
  });
  expect(towns.map(({ id }) => id)).toEqual(Array.from({ length: 5000 }, (_, index) => String(index + 1)));
  expect(demo.controls.count('/wfs')).toBe(1);
});

it('a query of a query finds what both ask for', async () => {
  await open();
  const beginning: FilterAsset = {
    operator: 'propertyIsLike',
    operands: [
      { operator: 'valueReference', value: 'name' },
      { operator: 'literal', value: 'W' },
    ],
  };
  // The inner filter goes by name and the outer one by place, so losing either could let in more
  // than Warsaw.
  const found = await read(query(query('capitals', beginning), inDegrees([40, 0, 60, 30])), 'EPSG:2180');
  expect(found.map(({ name }) => name)).toEqual(['Warsaw']);
});

it('a newer read of the same client cancels the request of the older one', async () => {
  await open();
  const capitals = () =>
    read(query('capitals', inDegrees([52, 20, 53, 22])), 'EPSG:4326', { clientId: 'layer' });
  demo.controls.spoil('/wfs', { delay: 60_000 });
  // The handler is attached at once because this read is rejected while the test awaits the newer
  // one. It turns the error into text for the check below.
  const older = capitals().catch(String);
  // The older request must have reached the server before the newer read starts, or there would be
  // none to abort. The reset then spares the newer one the delay.
  await expect.poll(() => demo.controls.count('/wfs')).toBe(1);
  demo.controls.reset();
  // Listening has to start before the read that causes the event, which could otherwise be missed.
  const cancelled = page.waitForEvent('requestfailed');
  expect(await capitals()).toMatchObject([{ name: 'Warsaw' }]);
  expect(await older).toContain('InterruptedException');
  expect((await cancelled).failure()?.errorText).toContain('ABORTED');
});

describe.each([gml, 'application/json'])('a read of %s fails with its reason', (format) => {
  const capitals = query('capitals', inDegrees([52, 20, 53, 22]));

  it.each([
    [{ isOffline: true }, 'ConnectionError: Cannot retrive features from WFS service.'],
    [{ status: 503 }, 'InvalidStatus: 503'],
    [{ isNonsense: true }, 'InvalidResponse'],
  ])('when the service has the fault %j, and works again after it', async (fault, reason) => {
    await open({ format });
    demo.controls.spoil('/wfs', fault);
    await expect(read(capitals, 'EPSG:4326')).rejects.toThrow(reason);
    demo.controls.reset();
    // There is no second open here: the same client has to recover by itself.
    expect(await read(capitals, 'EPSG:4326')).toHaveLength(1);
  });

  it.each(['1.1.0', '2.0.0'] as const)('when version %s refuses it', async (version) => {
    await open({ format, version });
    const operands = [
      { operator: 'valueReference', value: 'colour' },
      { operator: 'literal', value: 'red' },
    ] as const;
    await expect(
      read(query('capitals', { operator: 'propertyIsEqualTo', operands }), 'EPSG:4326'),
    ).rejects.toThrow('cannot be applied to the property colour');
  });
});

it.each(['EPSG:4326', 'EPSG:3857', 'EPSG:2180'])(
  'the map service tells the town under a tap in %s',
  async (code) => {
    await open();
    const [x, y] = placeIn(code, 52.22977, 21.01178);
    // The town is the centre of a box 2 degrees or 200,000 metres wide. As read asks for an image
    // of 100 by 100, the town is at pixel 50, 50, and one pixel covers 0.02 degrees or 2,000
    // metres.
    const half = code === 'EPSG:4326' ? 1 : 100_000;
    const view = bboxFilterOf({ box: [x - half, y - half, x + half, y + half], crsCode: code });
    const tap = {
      type: 'wmsFeature',
      x: 50,
      y: 50,
      queryLayers: ['population'],
      source: query('towns', view),
    };
    expect(await read(tap, code)).toMatchObject([{ name: 'Warsaw' }]);
  },
);
