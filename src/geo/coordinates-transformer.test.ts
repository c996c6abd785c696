/*
 * Checks that geo data keeps its structure, identity and metadata while its coordinates move
 * between systems. Most cases use one definition in two axis orders, where the right answer is a
 * plain swap of numbers; others compare with proj4 directly or convert there and back. Image
 * conversions run against a fake server function whose results can be told from the input. The
 * transformer shared by the tests has no image converters, which the failure cases rely on.
 */
import proj4 from 'proj4';
import { describe, expect, test, vi } from 'vitest';
import type { Position } from './axes';
import type { ReaderFeature } from './coordinate-extractors';
import { BoundingBoxConverter, CoordinatesTransformer } from './coordinates-transformer';
import { ImageSpaceCRS } from './crs';
import { mapCrs } from './crs.fixture';
import { Feature, FeatureCollection, MetadataDecoratedFeature, WrappedGeoData } from './feature';
import {
  EmptyGeometry,
  type GeoData,
  GeometryCollection,
  LineString,
  MultiPolygon,
  Point,
  Polygon,
} from './geometry';

/**
 * These two differ in nothing but axis order: the first has latitude first, the second longitude
 * first.
 */
const northEast = mapCrs('EPSG:4326');
const eastNorth = mapCrs('EPSG:4326', 'enu');
const mercator = mapCrs('EPSG:3857');
const transformer = new CoordinatesTransformer();

/**
 * A closed triangle of four positions: ring(54, 18, 3) gives [54, 18], [54, 21], [57, 18] and [54,
 * 18] again.
 */
const ring = (latitude: number, longitude: number, size: number): Position[] => [
  [latitude, longitude],
  [latitude, longitude + size],
  [latitude + size, longitude],
  [latitude, longitude],
];
/**
 * Takes the first two values and drops a height, so it suits the flat rings here but not the point
 * with a height.
 */
const swap = ([first, second]: Position): Position => [second, first];
const polygon = [ring(54, 18, 3), ring(55, 19, 1)];

describe('transformGeometry', () => {
  test('keeps the structure: features, parts, holes, members and features without a place', async () => {
    // The last collection holds a polygon without rings, which yields no lines. If it used one up,
    // shapes would end up with the wrong coordinates.
    const shapes = [
      EmptyGeometry,
      new Point(northEast, [54, 18, 7]),
      new MultiPolygon(northEast, [polygon, [ring(10, 20, 1)]]),
      new GeometryCollection([new Polygon(northEast, polygon), new Polygon(northEast, [])]),
    ];
    // The index serves as both property and id, so a lost or reordered feature shows in the
    // comparison below.
    const features = shapes.map((shape, index) => new Feature(shape, { index }, index));
    const moved = await transformer.transformGeometry(new FeatureCollection(features), eastNorth);

    expect(moved.getFeatures().map((feature) => [feature.getId(), feature.getProperties()])).toEqual(
      features.map((feature) => [feature.getId(), feature.getProperties()]),
    );
    const [empty, point, parts, collection] = moved.getFeatures().map((feature) => feature.getGeometry());
    // An empty geometry must come back as the very same object, not as an equal copy.
    expect(empty).toBe(EmptyGeometry);
    // Latitude and longitude change places while the height of 7 stays third.
    expect((point as Point).getCoords()).toEqual([18, 54, 7]);
    expect((parts as MultiPolygon).getCoords()).toEqual([
      polygon.map((line) => line.map(swap)),
      [ring(10, 20, 1).map(swap)],
    ]);
    // Takes the first member, the polygon with rings; the one without rings is not looked at.
    const [member] = (collection as GeometryCollection).getGeometries();
    expect((member as Polygon).getCoords()).toEqual(polygon.map((line) => line.map(swap)));
    expect(member!.getCRS()).toBe(eastNorth);
  });

  test('reads a map position in its own axis order', async () => {
    const [x, y] = (
      await transformer.transformGeometry(new Point(northEast, [54.35, 18.65]), mercator)
    ).getCoords();
    // proj4 is given longitude first, whereas the point above has latitude first. Equal results
    // show that the axis order was applied before projecting.
    expect([x, y]).toEqual(proj4('EPSG:4326', 'EPSG:3857', [18.65, 54.35]));
    const back = await transformer.transformGeometry(new Point(mercator, [x, y]), northEast);
    expect(back.getCoords()[0]).toBeCloseTo(54.35, 9);
  });

  test('shows what touches a pole, which Mercator cannot reach', async () => {
    // The ring has three positions at latitude -90 and one at -60, so one shape covers both the
    // pole and an ordinary latitude.
    const icecap = new Polygon(northEast, [ring(-90, 18, 30)]);
    const moved = await transformer.transformGeometry(icecap, mercator);
    expect(moved.getCoords().flat(2).every(Number.isFinite)).toBe(true);
    const back = await transformer.transformGeometry(moved, northEast);
    // The pole is compared to five decimals and the -60 position to nine, so a small shift is
    // tolerated at the pole alone.
    expect(back.getCoords()[0]![0]![0]).toBeCloseTo(-90, 5);
    expect(back.getCoords()[0]![2]![0]).toBeCloseTo(-60, 9);
  });

  test('answers the data itself when nothing changes, also when it is awaited', async () => {
    const point = new Point(northEast, [54, 18]);
    // The target comes from a separate call with the same code, so the shortcut must rest on
    // equality of the systems and not on which object was passed.
    const target = Promise.resolve(mapCrs('EPSG:4326'));
    expect(await transformer.transformGeometry(Promise.resolve(point), target)).toBe(point);
  });

  test('lets features keep the layer that they come from', async () => {
    const origin = { layerId: 'Roads', serviceType: 'WFS' };
    const feature = new MetadataDecoratedFeature(new Feature(new Point(northEast, [54, 18])), origin);
    const wrapped = new WrappedGeoData(northEast, [feature], 'internal');
    const [moved] = (await transformer.transformGeometry(wrapped, eastNorth)).getValue();
    // The origin is compared by identity, so the rebuilt feature has to carry the same metadata
    // object along.
    expect(moved!.getMetadata()).toBe(origin);
  });

  test('transforms clones of reader features', async () => {
    // A minimal reader feature whose coordinates live in the closure. A clone starts from the
    // current value but has its own variable, so setting coordinates on it leaves the first
    // feature alone.
    const reader = (coordinates: unknown): ReaderFeature => ({
      getGeometry: () =>
        ({
          getType: () => 'LineString',
          getCoordinates: () => coordinates,
          setCoordinates: (changed: unknown) => {
            coordinates = changed;
          },
        }) as never,
      clone: () => reader(coordinates),
    });
    const feature = reader([
      [54, 18],
      [55, 19],
    ]);
    // A single feature is wrapped here rather than a list, yet the answer is a list, hence the
    // destructuring below.
    const wrapped = new WrappedGeoData(northEast, feature as unknown, 'readerFeatures');
    const [clone] = (await transformer.transformGeometry(wrapped, eastNorth)).getValue() as ReaderFeature[];
    expect(clone!.getGeometry().getCoordinates()).toEqual([
      [18, 54],
      [19, 55],
    ]);
    // Had the conversion written to the source feature, its values would be swapped here as well.
    expect(feature.getGeometry().getCoordinates()).toEqual([
      [54, 18],
      [55, 19],
    ]);
  });

  test('lets the page work while a large layer is transformed', async () => {
    // Latitudes run from 0 to 49.999 in one line, so the pauses have to fall inside the line;
    // pausing between shapes would not be enough.
    const line = new LineString(
      northEast,
      Array.from({ length: 50_000 }, (_, index) => [index / 1000, 18]),
    );
    const pageWork = vi.fn();
    // A timer callback runs only when the event loop gets its turn. Settled promises alone would
    // not let it through, so a call proves that the conversion really gave way.
    const timer = setInterval(pageWork, 0);
    const moved = await transformer.transformGeometry(line, mercator);
    clearInterval(timer);
    expect(pageWork).toHaveBeenCalled();
    expect(moved.getCoords()).toHaveLength(50_000);
  });

  const image = new ImageSpaceCRS({
    code: 'CRS:1',
    axes: 'esu',
    imageFileUri: 'a.tif',
    elevationFileUri: null,
  });
  test('hands all positions of a shape to the server in one list', async () => {
    // Keeps the first value of a position and puts 7 in place of the second, so a result can be
    // traced to its source position.
    const batchTransform = vi.fn(async (positions: Position[]) => positions.map(([first]) => [first, 7]));
    const groundToImage = { create: () => ({ batchTransform }) as never };
    const shape = new MultiPolygon(northEast, [polygon, [ring(10, 20, 1)]]);
    const moved = await new CoordinatesTransformer({ groundToImage }).transformGeometry(shape, image);
    // Three rings of four positions reach the function as one flat list of twelve, in a single
    // call.
    expect(batchTransform).toHaveBeenCalledExactlyOnceWith([...polygon, ring(10, 20, 1)].flat());
    // The flat answer has to be cut into rings again: two in the first part and one in the second,
    // four positions each.
    expect(moved.getCoords().map((part) => part.map((line) => line.length))).toEqual([[4, 4], [4]]);
    // The third position of ring(10, 20, 1) is [11, 20], which the fake turns into [11, 7].
    // Finding it here shows that the last ring got its own slice.
    expect(moved.getCoords()[1]![0]![2]).toEqual([11, 7]);
  });

  // The two cases fail at different steps: the format is looked up before a converter is sought,
  // so the first never gets as far as the missing server.
  test.each<[string, GeoData, string]>([
    ['another format', new WrappedGeoData(northEast, [], 'geojson'), "Unsupported format type 'geojson'"],
    [
      'an image without a server',
      new Point(northEast, [1, 2]),
      'cannot find transformer for pair: in: mapSpace, out: imageSpace',
    ],
  ])('fails for %s', async (_what, data, message) => {
    await expect(transformer.transformGeometry(data, image)).rejects.toThrow(message);
  });
});

test('projected zeros are plain zeros', () => {
  // toStrictEqual tells -0 from 0, so a negative zero left over from the projection would fail
  // here.
  expect(transformer.transformSync(mercator, eastNorth, [-0, 0])).toStrictEqual([0, 0]);
});

test('one definition with two axis orders needs no projection', () => {
  // Exact numbers can be expected because swapping axes involves no arithmetic that could round
  // them.
  expect(transformer.transformSync(northEast, eastNorth, [[50, 8]] as Position[])).toEqual([[8, 50]]);
});

describe('a converted box', () => {
  const converter = new BoundingBoxConverter(transformer);

  test('has its smallest values first, in the order of the target', async () => {
    // The corners [10, 20] and [0, 5] become [20, 10] and [5, 0]. Sorting per axis then gives 5
    // and 0 as the smallest values, 20 and 10 as the largest.
    expect(await converter.convert([10, 20, 0, 5], northEast, eastNorth)).toEqual([5, 0, 20, 10]);
  });

  // The list is typed as four numbers, so the casts below are needed to pass a short list, a NaN
  // or a missing CRS.
  test.each([
    [[1, 2, 3], northEast, 'Missing or invalid the boundingBox parameter'],
    [[1, 2, 3, Number.NaN], northEast, 'Missing or invalid the boundingBox parameter'],
    [[1, 2, 3, 4], null, 'inCrs is a mandatory parameter'],
  ])('cannot be made of %j', async (box, crs, message) => {
    await expect(converter.convert(box as never, crs as never, eastNorth)).rejects.toThrow(message);
  });
});
