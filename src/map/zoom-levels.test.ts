/*
 * Checks the conversions between camera height, zoom level, scale and resolution with worked
 * numbers, including the limits at both ends of the range of levels.
 */
import { expect, it } from 'vitest';
import { mapCrs } from '../geo/crs.fixture';
import { getHeight, getResolutionsForCRS, getScale, getZoomLevel } from './zoom-levels';

const square = { x: 1000, y: 1000 };
const phone = { x: 360, y: 640 };
const tablet = { x: 1080, y: 1920 };

// First row: 10000 m * 1.1547 / 1000 pixels is about 11.55 m for each pixel, nearer to level 14
// (9.55) than to level 13 (19.11). An empty map makes every distance infinite, and the first level
// wins.
it.each([
  [10_000, square, 14],
  [800, tablet, 18],
  [800, phone, 17],
  [300_000_000, phone, 0],
  [0, phone, 26],
  [10_000, { x: 0, y: 0 }, 0],
])('a camera at %d m over a map of %o shows level %d', (height, size, level) => {
  expect(getZoomLevel(height, size)).toBe(level);
  expect(getZoomLevel(height, { x: size.y, y: size.x })).toBe(level);
});

it('refuses a camera without a height', () => {
  expect(() => getZoomLevel(undefined as never, phone)).toThrow(
    'InvalidArgument: Invalid height provided it must be a number',
  );
});

it('tells height and scale of a level', () => {
  // Levels are rounded before use: 13.5 counts as 14, and 13.4 as 13.
  expect(getHeight(14, square)).toBeCloseTo(8274.754, 3);
  expect(getHeight(13.5, square)).toBe(getHeight(14, square));
  expect(getHeight(13.4, square)).toBe(getHeight(13, square));
  expect(getScale(14)).toBeCloseTo(34124.511, 3);
});

it('measures pixels in the units of the coordinate system', () => {
  expect(getResolutionsForCRS(mapCrs('EPSG:3857'))[0]).toBe(156546.875);
  const [whole, half, ...finer] = getResolutionsForCRS(mapCrs('EPSG:4326'));
  expect([whole, half]).toEqual([expect.closeTo(360 / 256, 9), expect.closeTo(180 / 256, 9)]);
  expect(finer).toHaveLength(25);
});
