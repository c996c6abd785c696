import type { CrsBase, CrsUnit } from '../geo';
import { InvalidArgument } from '../kernel/checks';
import type { ScreenPoint } from './map-adapter';

/** What ties the levels of the map widget to camera heights, scales and the resolutions of a coordinate system. */

const earthCircumference = 40_076_000;
const earthRadius = earthCircumference / (2 * Math.PI);
const tileSize = 256;
const highestLevel = 26;
/** Metres; what a scale takes for the width of a pixel. */
const pixelWidth = 0.00028;
/** The width of ground that the camera sees from a height of 1: it looks 30 degrees to each side. */
const fieldFactor = 2 * Math.tan(Math.PI / 6);

/** Metres for each pixel, by level. */
const resolutions = Array.from(
  { length: highestLevel + 1 },
  (_, level) => earthCircumference / (tileSize * 2 ** level),
);

/** Metres for each pixel. */
export const getResolution = (level: number): number =>
  resolutions[Math.min(Math.max(Math.round(level), 0), highestLevel)]!;

/** The view spans the longer side of the map. */
const spanOf = ({ x, y }: ScreenPoint): number => Math.max(x, y);

/** For degrees, as they are along the equator. */
export function getMetersPerUnit(crs: CrsBase): number {
  const { fromMetersRatio } = crs.getUnit() as CrsUnit;
  return crs.getIsGeographic() ? fromMetersRatio * earthRadius : fromMetersRatio;
}

/** Units for each pixel, by level. */
export function getResolutionsForCRS(crs: CrsBase): number[] {
  const metersPerUnit = getMetersPerUnit(crs);
  return resolutions.map((resolution) => resolution / metersPerUnit);
}

/** The level that comes nearest to what a camera at that height, in metres, sees; the lower one of two. */
export function getZoomLevel(height: number, mapSize: ScreenPoint): number {
  if (typeof height !== 'number') {
    throw new InvalidArgument('Invalid height provided it must be a number');
  }
  const wanted = (height * fieldFactor) / spanOf(mapSize);
  const distances = resolutions.map((resolution) => Math.abs(resolution - wanted));
  return distances.indexOf(Math.min(...distances));
}

/** In metres. */
export const getHeight = (zoomLevel: number, mapSize: ScreenPoint): number =>
  (getResolution(zoomLevel) * spanOf(mapSize)) / fieldFactor;

/** The denominator. */
export const getScale = (zoomLevel: number): number => getResolution(zoomLevel) / pixelWidth;
