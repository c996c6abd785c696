import type { Geometry as GeoJsonGeometry } from 'geojson';
import { errorText } from '../../kernel/errors';
import { getLogger } from '../../kernel/logging';

/** What keeps one feature's fault from costing the others. */

const logger = getLogger('Formats');

/**
 * Reads each item. For one that fails, `withoutPlace` answers what is left of it: its attributes are still of use.
 * One line tells of all, since a service that gets one geometry wrong often gets thousands wrong.
 */
export function readEach<I, R>(items: readonly I[], read: (item: I) => R, withoutPlace: (item: I) => R): R[] {
  const faults: string[] = [];
  const results = items.map((item, index) => {
    try {
      return read(item);
    } catch (error) {
      faults.push(`number ${index + 1}: ${errorText(error)}`);
      return withoutPlace(item);
    }
  });
  if (faults.length > 0) {
    logger.warn(
      `${faults.length} of ${items.length} features have a geometry that cannot be read. The first is ${faults[0]}`,
    );
  }
  return results;
}

const isEmptyList = (value: unknown): boolean => Array.isArray(value) && value.length === 0;

/** Does not look into positions: every geometry of an answer passes here. */
function hasEmptyList(value: unknown): boolean {
  if (!Array.isArray(value) || typeof value[0] === 'number') return false;
  if (typeof value[0]?.[0] === 'number') return value.some(isEmptyList);
  return value.length === 0 || value.some(hasEmptyList);
}

const withoutEmptyLists = (value: unknown): unknown =>
  hasEmptyList(value)
    ? (value as unknown[]).map(withoutEmptyLists).filter((part) => !isEmptyList(part))
    : value;

/** The geometry without its parts that have no position; null when nothing else is left. Faults stay as they are. */
export function withoutEmptyParts(geometry: GeoJsonGeometry | null): GeoJsonGeometry | null {
  if (geometry?.type === 'GeometryCollection') {
    if (!Array.isArray(geometry.geometries)) return geometry;
    const geometries = geometry.geometries.map(withoutEmptyParts).filter((member) => member !== null);
    return geometries.length === 0 ? null : { ...geometry, geometries };
  }
  if (!geometry || !hasEmptyList(geometry.coordinates)) return geometry;
  const coordinates = withoutEmptyLists(geometry.coordinates);
  return isEmptyList(coordinates) ? null : ({ ...geometry, coordinates } as GeoJsonGeometry);
}
