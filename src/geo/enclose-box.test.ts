/*
 * Checks that a box carried into another CRS holds its whole content, also where edges bend,
 * points cannot be converted, or the pole lies inside.
 */
import { expect, test } from 'vitest';
import { CoordinatesTransformer } from './coordinates-transformer';
import { mapCrs } from './crs.fixture';
import { encloseBox } from './enclose-box';
import type { Box } from './geometry';

const { transformSync } = new CoordinatesTransformer();
const degrees = mapCrs('EPSG:4326', 'enu');

test.each<[string, Box, [number, number]]>([
  // The middle of the southern edge lies far below both corners.
  ['EPSG:3035', [-30, 30, 40, 80], [10, 30.01]],
  // The zone is widest on the equator.
  ['EPSG:32633', [12, 0, 18, 84], [17.99, 0.01]],
  // Most of the world is no place in a national grid.
  ['EPSG:2180', [-180, -85, 180, 85], [21, 52]],
])('a box in %s holds what lies between its corners', (code, box, place) => {
  const [west, south, east, north] = encloseBox(box, degrees, mapCrs(code))!;
  const [x, y] = transformSync(degrees, mapCrs(code), place);
  expect([west < x, x < east, south < y, y < north]).toEqual([true, true, true, true]);
  // Infinite limits would pass the comparisons above, so they are ruled out separately.
  expect([west, south, east, north].every(Number.isFinite)).toBe(true);
});

// 1,113,195 m east is 10 degrees of longitude and 2,273,031 m north is 20 of latitude; the target
// puts latitude first, hence 20 before 10.
test('each box has the axis order of its own system', () => {
  const box = encloseBox([0, 0, 1_113_195, 2_273_031], mapCrs('EPSG:3857'), mapCrs('EPSG:4326'))!;
  expect(box.map(Math.round)).toEqual([0, 0, 20, 10]);
});

test('a box around the pole reaches it and has all longitudes', () => {
  const [west, , east, north] = encloseBox([3e6, 6e6, 6e6, 9e6], mapCrs('EPSG:3035'), degrees)!;
  expect([west, east, north]).toEqual([-180, 180, 90]);
});

// This projection reaches about 12,700 km from its centre, and the box starts over 35,000 km east
// of it.
test('a box beyond the edge of the world is nowhere', () => {
  expect(encloseBox([4e7, 4e7, 5e7, 5e7], mapCrs('EPSG:3035'), degrees)).toBeUndefined();
});
