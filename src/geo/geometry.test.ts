/*
 * Builds geometries, features and collections from small literals and checks what they hand back,
 * or the message they throw. The CRS, the closed ring and the point at the top are made once and
 * shared, so no test may leave them changed. A refusal by the helper shows in two places: the
 * exception names the kind, and the console gets the reason. The last tests call the helper
 * directly, without a geometry.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { mapCrs } from './crs.fixture';
import { Feature, FeatureCollection } from './feature';
import {
  BoundingBox,
  EmptyGeometry,
  GeometryCollection,
  LineString,
  MultiLineString,
  MultiPoint,
  MultiPolygon,
  Point,
  Polygon,
} from './geometry';
import { GeometryHelper } from './geometry-helper';

// The reset comes before the silent implementation because it would otherwise remove it. Without
// the reset, calls recorded by earlier rows would break the exactly-once check below.
beforeEach(() => {
  vi.spyOn(console, 'error')
    .mockReset()
    .mockImplementation(() => {});
});

const wgs84 = mapCrs('EPSG:4326');
/**
 * A ring of the least length allowed: four positions, the last repeating the first. With slice(1)
 * three are left, one too few.
 */
const square = [
  [0, 0],
  [0, 9],
  [9, 9],
  [0, 0],
] as const;
const point = new Point(wgs84, [54.3, 18.6]);

describe('what no geometry can be made of', () => {
  // The third column is what the exception names, the fourth what the console gets. In the row
  // that starts with [0, 0, 1] the ring ends at [0, 0], so a ring that closes in two dimensions
  // but not in the third is refused.
  test.each([
    [Point, [1, 2, 3, 4], 'Position', 'There must be two or three elements'],
    [Point, ['1', 2], 'Position', 'Coords must be a number'],
    [MultiPoint, [], 'MultiPoint', 'Array of possitions cannot be empty'],
    [LineString, [[1, 2]], 'LineString', 'There must be at least two elements'],
    [MultiLineString, [[[1, 2]]], 'MultiLineString', 'There must be at least two elements'],
    [Polygon, [square.slice(1)], 'Polygon', 'There must be at least four elements'],
    [
      Polygon,
      [[[0, 0, 1], ...square.slice(1)]],
      'Polygon',
      'The first and last positions are not equivalent',
    ],
    [MultiPolygon, [], 'MultiPolygon', 'Array of Polygons cannot be empty'],
  ])('%o of %j', (Kind, coordinates, what, reason) => {
    expect(() => new Kind(wgs84, coordinates as never)).toThrow(`InvalidParameter: ${what} is invalid`);
    expect(console.error).toHaveBeenCalledExactlyOnceWith('[ERROR] GeometryHelper:', reason);
  });

  // Point checks its position before it calls the base constructor, where the CRS is checked. With
  // both wrong, the position is therefore what the message names.
  test('coordinates are checked ahead of the CRS', () => {
    expect(() => new Point(undefined as never, [1] as never)).toThrow('Position is invalid');
    expect(() => new Point(undefined as never, [1, 2])).toThrow('CRS not provided or not a CRS instance.');
    expect(() => new BoundingBox(wgs84, [0, 0, 1, Number.NaN])).toThrow('Bounding box coordinates');
  });
});

// The same ring serves as outline and hole, so validity does not depend on how the rings lie to
// each other.
test('a polygon may have holes or no ring at all', () => {
  expect(new Polygon(wgs84, [square, square]).getCoords()).toEqual([square, square]);
  expect(new Polygon(wgs84, []).getCoords()).toEqual([]);
});

// The point is shared by other tests: if getCoords gave out its own list, this write would turn
// 54.3 into 0 for them too.
test('the caller of a point may change what it got', () => {
  point.getCoords()[0] = 0;
  expect(point.getCoords()).toEqual([54.3, 18.6]);
});

test('a collection holds geometries of one CRS, collections too', () => {
  const inner = new GeometryCollection([point]);
  // The CRS comes from the first member, here a collection that took its own from the point, so
  // the same object is passed up through two levels.
  expect(new GeometryCollection([inner, point]).getCRS()).toBe(wgs84);
  const elsewhere = new Point(mapCrs('EPSG:3857'), [1, 2]);
  const box = new BoundingBox(wgs84, [0, 0, 1, 1]);
  // In turn: no member, a second CRS, a bounding box, and the empty geometry.
  for (const geometries of [[], [point, elsewhere], [point, box], [point, EmptyGeometry]]) {
    expect(() => new GeometryCollection(geometries)).toThrow('GeometryCollection is invalid');
  }
});

describe('a feature', () => {
  test('has text ids and a record of properties, whatever it was given', () => {
    const feature = new Feature(EmptyGeometry, null, 42);
    expect([feature.getId(), feature.getProperties()]).toEqual(['42', {}]);
    expect(new Feature(point).getId()).toBeNull();
  });

  // A null geometry is refused, so a missing place has to be given as EmptyGeometry.
  test.each([
    [new BoundingBox(wgs84, [0, 0, 1, 1]), {}, null],
    [null, {}, null],
    [{}, {}, null],
    [point, [], null],
    [point, {}, true],
  ])('cannot be made of %o, %j, %j', (geometry, properties, id) => {
    expect(() => new Feature(geometry as never, properties as never, id as never)).toThrow(
      'InvalidParameter: Feature is invalid',
    );
  });

  // The empty feature stands first on purpose: taking the CRS from the first feature would give
  // the wrong code here.
  test('without a place does not decide the CRS of a collection', () => {
    const located = new Feature(new Point(mapCrs('EPSG:3857'), [1, 2]));
    expect(new FeatureCollection([new Feature(EmptyGeometry), located]).getCRS().getCode()).toBe('EPSG:3857');
    expect(new FeatureCollection([new Feature(EmptyGeometry)]).getCRS().getAxes()).toBe('neu');
    expect(() => new FeatureCollection([])).toThrow('FeatureCollection is invalid');
  });
});

test('a point is inside a ring by its crossings, and holes do not count', () => {
  // The corners are 0 0, 0 9, 9 9, 9 0 and 0 0 again, a square with sides of 9.
  const ring = [...square.slice(0, 3), [9, 0], [0, 0]] as [number, number][];
  expect(GeometryHelper.isPointInsidePolygon([4, 5], ring)).toBe(true);
  expect(GeometryHelper.isPointInsidePolygon([4, 10], ring)).toBe(false);
  // Without its first position the ring no longer closes, and the answer has to stay the same.
  expect(GeometryHelper.isPointInsidePolygon([4, 5], ring.slice(1))).toBe(true);
});

test('coordinates of any depth are flattened in order', () => {
  // A bare list of numbers counts as one position, of which at most three numbers are kept: the 4
  // is dropped.
  expect(GeometryHelper.getFlattenCoordinates([1, 2, 3, 4] as never)).toEqual([[1, 2, 3]]);
  expect(GeometryHelper.getFlattenCoordinates([[[[1, 2]], [[3, 4, 5]]], [[[7, 8]]]])).toEqual([
    [1, 2],
    [3, 4, 5],
    [7, 8],
  ]);
});
