/*
 * Sends geometry texts through the binary form and back, checks the bounds read from the bytes,
 * and expects malformed texts to throw.
 */
import { expect, test } from 'vitest';
import { boundsOf, fromWkt, toWkt } from './geopackage-geometry';

// Bounds are least x, greatest x, least y, greatest y, without Z or M: the 7s don't show. An empty
// geometry has none.
test.each([
  ['POINT (18.6 54.35)', [18.6, 18.6, 54.35, 54.35]],
  ['POINT Z (1 2 3)', [1, 1, 2, 2]],
  ['LINESTRING (0 0, -1.5e-7 2)', [-1.5e-7, 0, 0, 2], 'LINESTRING (0 0, -1.5e-7 2)'],
  ['POLYGON ((0 0, 4 0, 4 4, 0 0), (1 1, 2 1, 2 2, 1 1))', [0, 4, 0, 4]],
  ['MULTIPOINT ((1 2), (3 4))', [1, 3, 2, 4], 'MULTIPOINT (1 2, 3 4)'],
  ['multilinestring((0 0,1 1),(2 2,3 3))', [0, 3, 0, 3], 'MULTILINESTRING ((0 0, 1 1), (2 2, 3 3))'],
  ['MULTIPOLYGON M (((0 0 7, 1 0 7, 1 1 7, 0 0 7)))', [0, 1, 0, 1]],
  ['GEOMETRYCOLLECTION (POINT (1 2), LINESTRING (3 4, 5 6))', [1, 5, 2, 6]],
  ['POINT EMPTY', undefined],
  ['POLYGON EMPTY', undefined],
])('keeps %s', (text, bounds, written = text) => {
  // Spelling may change: MULTIPOINT loses its inner parentheses.
  expect(toWkt(fromWkt(text))).toBe(written);
  expect(boundsOf(fromWkt(text))).toEqual(bounds);
});

// Every position needs the same count of numbers, three after Z, and nothing may follow the last
// parenthesis.
test.each([
  '',
  'CIRCLE (1 2)',
  'POINT (1)',
  'POINT Z (1 2)',
  'LINESTRING (1 2, 3 4 5)',
  'POINT (1 2',
  'POINT (1 2) x',
])('refuses %j', (text) => {
  expect(() => fromWkt(text)).toThrow('Not a geometry text');
});
