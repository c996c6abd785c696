/*
 * Runs the coordinates transformer against a stubbed `fetch` that plays the geoprocessing server.
 * The stub reads the positions out of each request and converts them with a linear formula, so
 * expected results can be worked out by hand. `open` builds fresh models for a test, and `bodyOf`
 * lets the test look at what was sent. The tests cover the way to the image and back, failing
 * answers, and conversions that need no server.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { type AxisOrder, type CrsBase, Point, Polygon, type Position } from '../../geo';
import { crsAssets, mapCrs } from '../../geo/crs.fixture';
import type { ModelOf } from '../document/model-manager';
import { SCHEMA_V10 } from '../document/schema-versions';
import { createModels } from '../models';

/** The processes of a document, from their records to the server and back. */

const service = { id: 'server', type: 'geoprocessingService', url: 'https://geo.example/api?key=secret' };
/**
 * The id equals `provides`, so one text finds the process and says what it does. The slash in
 * `model` is there to show that it gets escaped in the address.
 */
const processes = ['groundToImage', 'imageToGround'].map((provides) => ({
  id: provides,
  model: `${provides}/2`,
  provides,
  type: 'geoprocessingServiceProcess',
  service: 'server',
}));

function open(hasHandles = true) {
  // `processOf` is declared further down, which works because the handle reads it only when
  // `getModel` is called. Calling it before that declaration has run would throw.
  const handleOf = (id: string) => (hasHandles ? { getModel: () => processOf(id) } : undefined);
  // The fixture of coordinate systems is shared by the tests, so each set of models gets a deep
  // copy and cannot change it for the next.
  const models = createModels({
    assetsProvider: [
      () => ({ schema: SCHEMA_V10, crses: structuredClone(crsAssets), services: [service], processes }),
    ],
    backendClient: async () => undefined,
    activeGroundToImageHandleMain: handleOf('groundToImage'),
    activeImageToGroundHandleMain: handleOf('imageToGround'),
  });
  const processOf = (id: string): Promise<ModelOf<'process'>> => models.modelManager.getModel('process', id);
  const imageCrs = (fixedAxes: AxisOrder): Promise<CrsBase> =>
    models.crsManager.getCRS({
      base: 'CRS:1',
      fixedAxes,
      imageFileUri: 'a.tif',
      elevationFileUri: 'dem.tif',
    });
  return { ...models.coordinatesTransformer, imageCrs };
}

/**
 * Positions are `unknown` so that a test can also send malformed ones.
 */
const answerOf = (positions: readonly unknown[]) =>
  Response.json({
    Outputs: [
      { Data: { Value: { features: positions.map((coordinates) => ({ geometry: { coordinates } })) } } },
    ],
  });

/** The image begins at 19° E, 53° N, and has a thousand pixels in a degree. */
const server = vi.fn<typeof fetch>();
/**
 * The call must have been made already; an index past the last call throws a TypeError.
 */
const bodyOf = (call: number) => JSON.parse(server.mock.calls[call]![1]!.body as string);
// The reset also empties the list of calls, so call 0 is the first one of the current test.
beforeEach(() => {
  server.mockReset().mockImplementation(async (address) => {
    // The mock records a call before it runs the implementation, so the last entry is the request
    // being answered. The feature set is the third input, after the two file names.
    const { features } = bodyOf(server.mock.calls.length - 1).Inputs[2].Data.Value;
    // 20° E, 52° N becomes pixel [1000, 1000], and that pixel becomes 20° E, 52° N again with a
    // height of 120.
    const convert = String(address).includes('groundToImage')
      ? ([x, y]: Position) => [(x - 19) * 1000, (53 - y) * 1000, 0]
      : ([x, y]: Position) => [19 + x / 1000, 53 - y / 1000, 120];
    return answerOf(
      features.map(({ geometry }: { geometry: { coordinates: Position } }) => convert(geometry.coordinates)),
    );
  });
  vi.stubGlobal('fetch', server);
});
afterEach(() => vi.unstubAllGlobals());

/**
 * Three corners and the first one again, a closed ring of four positions: `square(1, 2, 3)` gives
 * [1, 2], [4, 2], [4, 5], [1, 2].
 */
const square = (x: number, y: number, side: number): Position[] => [
  [x, y],
  [x + side, y],
  [x + side, y + side],
  [x, y],
];

// Both systems of a row put the same axis first, so a single `inOrder` serves grid and image
// alike.
it.each<[AxisOrder, AxisOrder]>([
  ['enu', 'esu'],
  ['neu', 'seu'],
])(
  'takes a polygon with a hole from a grid (%s) to an image (%s) and back',
  async (groundAxes, imageAxes) => {
    const { transformGeometry, imageCrs } = open();
    const grid = mapCrs('EPSG:2180', groundAxes);
    const inOrder = ([x, y]: Position): Position => (groundAxes === 'enu' ? [x, y] : [y, x]);
    // The second ring lies inside the first and is the hole. With four positions each, the rings
    // make the 8 features expected in the request.
    const rings = [square(500_000, 459_309.21, 9000), square(505_000, 460_000, 1000)].map((ring) =>
      ring.map(inOrder),
    );

    const onImage = await transformGeometry(new Polygon(grid, rings), imageCrs(imageAxes));
    // The first corner is at 19° E, 52° N, hence column (19 - 19) * 1000 = 0 and row (53 - 52) *
    // 1000 = 1000.
    expect(onImage.getCoords()[0]![0]).toEqual(inOrder([0, 1000]).map((pixel) => expect.closeTo(pixel!, 1)));
    // The path is inserted before the query, and the slash of the model is escaped so that it does
    // not split the path.
    expect(server.mock.calls[0]![0]).toBe(
      'https://geo.example/api/api/v1.0/models/groundToImage%2F2?key=secret',
    );
    const crs = { type: 'name', properties: { name: 'urn:ogc:def:crs:EPSG::4326' } };
    // Ground positions are sent in degrees with the longitude first, whatever the axis order of
    // the grid.
    const firstPoint = { type: 'Point', coordinates: [expect.closeTo(19, 4), expect.closeTo(52, 4)] };
    expect(bodyOf(0)).toEqual({
      Method: 'Synchronous',
      Inputs: [
        { Name: 'Raster Filename In', Data: { Type: 'LUMEQ.File', Value: 'a.tif', Input: true } },
        { Name: 'Elevation Filename In', Data: { Type: 'LUMEQ.File', Value: 'dem.tif', Input: true } },
        {
          Name: 'Feature Set In',
          Data: {
            Type: 'LUMEQ.FeatureSet',
            Value: {
              type: 'FeatureCollection',
              features: expect.arrayContaining([
                { type: 'Feature', id: null, properties: {}, geometry: firstPoint },
              ]),
              crs,
              geometryInfo: { geometryType: 0, numDimensions: 2, coordinateReferenceSystemID: crs },
              numberOfFeatures: 8,
            },
          },
        },
      ],
    });

    const back = await transformGeometry(onImage, grid);
    // The height comes from the server's answer; the rings that went in had two coordinates.
    expect(back.getCoords()).toEqual(
      rings.map((ring) => ring.map(([a, b]) => [expect.closeTo(a, 2), expect.closeTo(b, 2), 120])),
    );
    // Pixels have no coordinate system on the ground, so the request towards the ground carries
    // none.
    expect(bodyOf(1).Inputs[2].Data.Value).not.toHaveProperty('crs');
    expect(bodyOf(1).Inputs[2].Data.Value.geometryInfo.interpretations).toEqual(['X', 'Y']);
  },
);

// Each row makes its response in a function, since a response body can be read only once. The
// first pattern ends at the model, so the query of the address must stay out of the message.
it.each<[string, () => Response, string | RegExp]>([
  ['status 500', () => new Response('', { status: 500 }), /^RemoteCallFailed: .* url: https:.*%2F2$/],
  ['a short answer', () => answerOf([]), 'InvalidResponse'],
  ['a position without numbers', () => answerOf([[null, 1]]), 'InvalidResponse'],
  ['a web page', () => new Response('<html>Sign in</html>'), 'InvalidResponse'],
])('fails for %s and asks again, once for equal calls', async (_name, answer, message) => {
  const { transformGeometry, imageCrs } = open();
  const convert = () => transformGeometry(new Point(mapCrs('EPSG:4326'), [52, 20]), imageCrs('esu'));
  // Only the next call gets this answer; later calls fall back to the linear conversion.
  server.mockResolvedValueOnce(answer());
  await expect(convert()).rejects.toThrow(message);
  const points = [...(await Promise.all([convert(), convert()])), await convert()];
  expect(points.map((point) => point.getCoords())).toEqual(Array(3).fill([1000, 1000]));
  // One request failed and one served all three later conversions, so a failure is not remembered
  // while a good answer is.
  expect(server).toHaveBeenCalledTimes(2);
});

it('needs no process between images, and fails without one towards the ground', async () => {
  const { transformGeometry, transformGeometrySync, imageCrs } = open(false);
  const shape = new Polygon(await imageCrs('esu'), [square(1, 2, 3)]);
  const turned = await imageCrs('seu');
  // Only the axes differ between the two image systems, so [4, 2] becomes [2, 4] without a
  // process.
  expect(transformGeometrySync(shape, turned).getCoords()).toEqual([
    [
      [2, 1],
      [2, 4],
      [5, 4],
      [2, 1],
    ],
  ]);
  expect(await transformGeometry(shape, turned)).toEqual(transformGeometrySync(shape, turned));
  await expect(transformGeometry(shape, mapCrs('EPSG:4326'))).rejects.toThrow('There is no process');
  // The synchronous call throws at once instead of returning a rejected promise, so it has to be
  // wrapped in a function.
  expect(() => transformGeometrySync(shape, mapCrs('EPSG:4326'))).toThrow('This transfomer is async only');
});
