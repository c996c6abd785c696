import type { Geometry as GeoJsonGeometry } from 'geojson';
import { errorText } from '../../kernel/errors';
import { getLogger } from '../../kernel/logging';
import { mapInSteps, type Steps } from '../../kernel/turns';

/** What keeps one feature's fault from costing the others. */

const logger = getLogger('Formats');

/**
 * Reads each item. For one that fails, `withoutPlace` answers what is left of it: its attributes are still of use.
 * One line tells of all, since a service that gets one geometry wrong often gets thousands wrong.
 */
export function* readEach<I, R>(
  items: Iterable<I>,
  read: (item: I) => R,
  withoutPlace: (item: I) => R,
): Steps<R[]> {
  const faults: string[] = [];
  const results = yield* mapInSteps(items, (item, index) => {
    try {
      return read(item);
    } catch (error) {
      faults.push(`number ${index + 1}: ${errorText(error)}`);
      return withoutPlace(item);
    }
  });
  if (faults.length > 0) {
    logger.warn(
      `${faults.length} of ${results.length} features have a geometry that cannot be read. The first is ${faults[0]}`,
    );
  }
  return results;
}

const isEmptyList = (value: unknown): boolean => Array.isArray(value) && value.length === 0;

/**
 * How deep the parts lie that may be empty. Nothing here looks inside a position: code that reads lists of lists and
 * lists of numbers alike makes the engine box every coordinate, which halves the speed of all that follows.
 */
const depthOfParts = new Map([
  ['MultiPoint', 1],
  ['MultiLineString', 1],
  ['Polygon', 1],
  ['MultiPolygon', 2],
]);

const hasEmptyList = (value: unknown, depth: number): boolean =>
  Array.isArray(value) &&
  (value.length === 0 || (depth > 0 && value.some((part) => hasEmptyList(part, depth - 1))));

const withoutEmptyLists = (value: unknown, depth: number): unknown =>
  Array.isArray(value) && depth > 0
    ? value.map((part) => withoutEmptyLists(part, depth - 1)).filter((part) => !isEmptyList(part))
    : value;

/** The geometry without its parts that have no position; null when nothing else is left. Faults stay as they are. */
export function withoutEmptyParts(geometry: GeoJsonGeometry | null): GeoJsonGeometry | null {
  if (geometry?.type === 'GeometryCollection') {
    if (!Array.isArray(geometry.geometries)) return geometry;
    const geometries = geometry.geometries.map(withoutEmptyParts).filter((member) => member !== null);
    return geometries.length === 0 ? null : { ...geometry, geometries };
  }
  if (!geometry) return geometry;
  const depth = depthOfParts.get(geometry.type) ?? 0;
  if (!hasEmptyList(geometry.coordinates, depth)) return geometry;
  const coordinates = withoutEmptyLists(geometry.coordinates, depth);
  return isEmptyList(coordinates) ? null : ({ ...geometry, coordinates } as GeoJsonGeometry);
}
