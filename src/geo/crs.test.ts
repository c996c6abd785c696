/*
 * Checks the values that the CRS factory makes, above all how their axis order is chosen or
 * refused, and how codes are read out of service names. Map systems come from the shared fixture;
 * malformed and image descriptions are put together here and given to the factory directly.
 */
import { describe, expect, test } from 'vitest';
import { type CrsCreationInfo, crsFactory } from './crs';
import { crsAssets, mapCrs } from './crs.fixture';
import { crsCodeOf } from './crs-names';

const wgs84 = crsAssets[0]!;
/**
 * The cast lets a test pass descriptions that the types forbid, such as a numeric fixedAxes or a
 * record without axes.
 */
const creation = (crsInfo: object, crsCodeDef: object = {}, type = 'mapCrs'): CrsCreationInfo =>
  ({ definition: { type, version: '1.0.0', crsInfo }, crsCodeDef }) as CrsCreationInfo;
const withDirection = (direction: number) => ({ ...wgs84, axes: [{ direction, label: '' }] });

describe('the axis order of a map CRS', () => {
  test('follows from the first axis, unless the definition fixes it', () => {
    expect(mapCrs('EPSG:4326').getAxes()).toBe('neu');
    expect(mapCrs('EPSG:3857').getAxes()).toBe('enu');
    expect(mapCrs('EPSG:4326', 'enu').getDefinition()).toEqual({ base: 'EPSG:4326', fixedAxes: 'enu' });
    expect(mapCrs('EPSG:4326', null).getAxes()).toBe('neu');
  });

  // A record without axes fails like one whose first axis points south (2): neither finds an
  // order. 'seu' is a string but starts with neither n nor e, while 5 is refused before its text
  // is looked at.
  test.each([
    [withDirection(2), {}, 'Only CRSes with north or east first axis are supported now.'],
    [{ code: 'X:1' }, {}, 'Only CRSes with north or east first axis are supported now.'],
    [wgs84, { fixedAxes: 'seu' }, 'is invalid (only north or east first axis is supported now)'],
    [wgs84, { fixedAxes: 5 }, 'is invalid (not a string)'],
  ])('cannot be anything else', (info, definition, message) => {
    expect(() => crsFactory.create(creation(info, definition))).toThrow(message);
  });
});

test('an image CRS keeps its own axes unless the definition names others', () => {
  const grid = { code: 'CRS:1', axes: 'esu', imageFileUri: 'plan.tif', elevationFileUri: null };
  const crs = crsFactory.create(creation(grid, {}, 'imageCrs'));
  expect([crs.getName(), crs.getAxes(), crs.getUnit()]).toEqual(['CRS:1', 'esu', 'pixel']);
  expect(crsFactory.create(creation(grid, { fixedAxes: 'seu' }, 'imageCrs')).getAxes()).toBe('seu');
  // Unlike a map CRS, which takes null as "not fixed", an image CRS accepts only undefined for
  // that.
  expect(() => crsFactory.create(creation(grid, { fixedAxes: null }, 'imageCrs'))).toThrow('(not a string)');
  expect(() => crs.getWgs84BBox()).toThrow('NotImplemented');
});

test('CRS values are equal by all their fields, axis order included', () => {
  expect(mapCrs('EPSG:4326').equalsTo(mapCrs('EPSG:4326'))).toBe(true);
  expect(mapCrs('EPSG:4326').equalsTo(mapCrs('EPSG:4326', 'enu'))).toBe(false);
  expect(mapCrs('EPSG:4326').equalsTo(null)).toBe(false);
});

// The factory clones the record. Without that the nested unit would still be the caller's object,
// and getUnit would answer 7.
test('a CRS value does not follow later changes of its description', () => {
  const unit = { name: 'metre', fromMetersRatio: 1 };
  const crs = crsFactory.create(creation({ ...wgs84, unit }));
  unit.fromMetersRatio = 7;
  expect(crs.getUnit()).toEqual({ name: 'metre', fromMetersRatio: 1 });
});

// The number is the run of digits at the very end, so the version 6.9 before 2180 is skipped. A
// name with no code in it comes back unchanged.
test.each([
  ['EPSG:4326', 'EPSG:4326'],
  ['urn:ogc:def:crs:EPSG::3857', 'EPSG:3857'],
  ['urn:x-ogc:def:crs:EPSG:6.9:2180', 'EPSG:2180'],
  ['http://www.opengis.net/def/crs/EPSG/0/4326', 'EPSG:4326'],
  ['http://www.opengis.net/gml/srs/epsg.xml#4326', 'EPSG:4326'],
  ['urn:ogc:def:crs:OGC:1.3:CRS84', 'CRS:84'],
  ['local grid', 'local grid'],
])('%s names %s', (name, code) => {
  expect(crsCodeOf(name)).toBe(code);
});
