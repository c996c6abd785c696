/*
 * Covers the factories that make geometries by type name, the builders that copy models with
 * changes, and the helper that alters the number of values per position. One CRS fixture serves
 * all the cases.
 */
import { expect, test, vi } from 'vitest';
import {
  coordsGeometryFactory,
  createAsyncGeometryFactory,
  FeatureModelBuilder,
  GeometryModelBuilder,
  geometryDimensionHelper,
  geometryFactory,
} from './builders';
import { mapCrs } from './crs.fixture';
import { Feature } from './feature';
import { EmptyGeometry, LineString, Point } from './geometry';

const crs = mapCrs('EPSG:4326');
const noMatch = 'No match was made and no wildcard was present.';

// The two factories differ in one row each: "PointZ" is known to the first and "Empty" to the
// second, and each refuses the other's.
test('geometries are made by the name of their type', () => {
  expect(geometryFactory.create({ type: 'PointZ' }, crs, [1, 2, 3])).toEqual(new Point(crs, [1, 2, 3]));
  expect(coordsGeometryFactory.create({ type: 'Empty' }, crs, [])).toBe(EmptyGeometry);
  expect(() => coordsGeometryFactory.create({ type: 'PointZ' }, crs, [1, 2, 3])).toThrow(noMatch);
  expect(() => geometryFactory.create({ type: 'Empty' }, crs, [])).toThrow(noMatch);
});

// The source point has a CRS, yet the builder doesn't take it over, so a copy can't silently keep
// the old CRS with new coordinates.
test('a copy of a geometry needs its CRS anew', () => {
  const builder = new GeometryModelBuilder(new Point(crs, [1, 2]));
  expect(() => builder.getModel()).toThrow('CRS not provided');
  builder.setCRS(crs);
  builder.setCoordinates([3, 4]);
  expect(builder.getModel()).toEqual(new Point(crs, [3, 4]));
});

// The number 7 comes out as the text "7", since the feature turns its id into a string.
test('a copy of a feature keeps what is not set', () => {
  const builder = new FeatureModelBuilder(new Feature(EmptyGeometry, { name: 'Ring' }));
  builder.setId(7);
  expect(builder.getModel()).toEqual(new Feature(EmptyGeometry, { name: 'Ring' }, '7'));
});

// A CRS value wins over a lookup, hence no call of getCRS in the first case. An unknown type
// throws at once instead of rejecting, so the last check has no await.
test('a configured position becomes a flat point in its CRS', async () => {
  const getCRS = vi.fn(async () => crs);
  const factory = createAsyncGeometryFactory({ getCRS });
  const coords = [10, 20, 30];
  expect((await factory.create({ type: 'point', crs, coords })).getCoords()).toEqual([10, 20]);
  expect(getCRS).not.toHaveBeenCalled();
  expect((await factory.create({ type: 'point', crsCode: 'EPSG:4326', coords })).getCRS()).toBe(crs);
  expect(() => factory.create({ type: 'Point', crs, coords })).toThrow(noMatch);
});

// Cutting loses the heights: padding the flat line again gives 0 where 6 had been. The empty
// geometry has no position to measure and counts as 0.
test('positions are cut or padded to a dimension', () => {
  const { detectGeometryDimension, fixGeometryCoordinatesDimension } = geometryDimensionHelper;
  const line = new LineString(crs, [
    [1, 2, 3],
    [4, 5, 6],
  ]);
  const flat = fixGeometryCoordinatesDimension(line, 2) as LineString;
  expect(flat.getCoords()).toEqual([
    [1, 2],
    [4, 5],
  ]);
  expect((fixGeometryCoordinatesDimension(flat, 3) as LineString).getCoords()[1]).toEqual([4, 5, 0]);
  expect([line, flat, EmptyGeometry].map(detectGeometryDimension)).toEqual([3, 2, 0]);
});
