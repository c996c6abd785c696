/*
 * Checks coordinates, geometries and features against rules, and offers two helpers for rings and
 * nested coordinates. A rule gives the text of the first fault it meets, or undefined when there
 * is none, and larger rules are built from smaller ones, so a fault deep inside a polygon comes
 * out unchanged. `holds` ends each check: it logs the fault and turns it into a boolean. Features
 * find their rule by the type that their geometry names.
 */
import { isAbsent, isObject, isPlainObject } from '../kernel/checks';
import { getLogger } from '../kernel/logging';
import type { Position } from './axes';
import { closed, linesOf, listOf, type Rule, type Structure } from './coordinates';
import type { CrsBase } from './crs';

const logger = getLogger('GeometryHelper');

const position: Rule = (value) => {
  if (!Array.isArray(value)) return 'Coords must be an array';
  if (value.length < 2 || value.length > 3) return 'There must be two or three elements';
  // Counting by index also reaches the holes of a sparse array, which `every` would skip.
  for (let index = 0; index < value.length; index++) {
    if (typeof value[index] !== 'number') return 'Coords must be a number';
  }
  return undefined;
};
/**
 * For these lists the number is the least count of elements, and the text after it is the fault
 * for fewer.
 */
const multiPoint = listOf(position, 'Positions must be an array', 1, 'Array of possitions cannot be empty');
const lineString = listOf(position, 'Positions must be an array', 2, 'There must be at least two elements');
const multiLineString = listOf(
  lineString,
  'LineStrings must be an array',
  1,
  'Array of lineStrings cannot be empty',
);
/**
 * Four positions are the least for a closed ring: a triangle such as (0 0), (1 0), (0 1) repeats
 * its first position at the end.
 */
const ring = closed(
  lineString,
  4,
  'There must be at least four elements',
  'The first and last positions are not equivalent',
);
const polygon = listOf(ring, 'Polygon must be an array');
const multiPolygon = listOf(polygon, 'Polygons must be an array', 1, 'Array of Polygons cannot be empty');

/** What the rules read of a geometry. */
interface GeometryLike {
  getType(): string;
  getCRS(): CrsBase;
  getCoords?(): unknown;
  getGeometries?(): unknown;
}

/**
 * Copes with members that are null or lack `getCRS`, so it must run before anything below calls
 * that method outright.
 */
const hasCrs = (geometry?: Partial<GeometryLike> | null): boolean => isObject(geometry?.getCRS?.());

const geometryCollection: Rule = (value) => {
  if (!Array.isArray(value)) return 'Geometries must be an array';
  if (value.length === 0) return 'Geometries cannot be empty';
  if (!value.every(hasCrs)) return 'Geometries must have the CRS code';
  const geometries = value as GeometryLike[];
  // Comparing all members with the first is enough, and the check for an empty list above makes
  // sure that there is one.
  const crs = geometries[0]!.getCRS();
  if (!geometries.every((geometry) => geometry.getCRS().equalsTo(crs))) {
    return 'Geometries must have the same CRS';
  }
  // Looks only at the type of each member, not at its coordinates. `rules` is declared further
  // down, which works because this runs only when a check is called, after the module has loaded.
  return geometries.every((geometry) => geometry.getType() in rules) ? undefined : 'Object is not a Geometry';
};

/** The kinds that a collection may hold, each with the rule for its coordinates or members. */
const rules: Readonly<Record<string, Rule>> = {
  Point: position,
  MultiPoint: multiPoint,
  LineString: lineString,
  MultiLineString: multiLineString,
  Polygon: polygon,
  MultiPolygon: multiPolygon,
  GeometryCollection: geometryCollection,
};

/**
 * Geometry, properties and id are checked in this order, and the first fault ends it. The geometry
 * needs no particular class, only the methods that are asked for here.
 */
function featureFault(geometry: unknown, properties: unknown, id: unknown): string | undefined {
  if (!isObject(geometry)) return 'Feature must have an object geometry';
  if (properties !== null && !isPlainObject(properties)) {
    return "Feature's properties must be either null or an object";
  }
  if (!isAbsent(id) && typeof id !== 'string' && typeof id !== 'number') {
    return "Feature's id must be either null or a string or a number";
  }
  const like = geometry as Partial<GeometryLike>;
  // An object without `getType` gets the empty name, which has no rule, and so ends as not
  // supported.
  const type = like.getType?.() ?? '';
  // An empty geometry is a valid place for a feature, though it has no rule and can't be a member
  // of a collection.
  if (type === 'Empty') return undefined;
  const rule = rules[type];
  // Collections have members in place of coordinates, so whichever of the two methods gives a
  // value feeds the rule.
  return rule === undefined
    ? 'Not supported geometry type'
    : rule(like.getCoords?.() ?? like.getGeometries?.());
}

/**
 * Each failed check leaves one line in the log, even when the caller only wanted to ask.
 */
function holds(fault: string | undefined): boolean {
  if (fault !== undefined) logger.error(fault);
  return fault === undefined;
}

/** Checks of coordinates and of what is made of them. A check that fails logs its innermost reason. */
export const GeometryHelper = {
  isValidPosition: (value: unknown): boolean => holds(position(value)),
  isValidMultiPoint: (value: unknown): boolean => holds(multiPoint(value)),
  isValidLineString: (value: unknown): boolean => holds(lineString(value)),
  isValidMultiLineString: (value: unknown): boolean => holds(multiLineString(value)),
  isValidPolygon: (value: unknown): boolean => holds(polygon(value)),
  isValidMultiPolygon: (value: unknown): boolean => holds(multiPolygon(value)),
  isValidGeometryCollection: (value: unknown): boolean => holds(geometryCollection(value)),

  isValidFeature: (geometry: unknown, properties: unknown, id: unknown): boolean =>
    holds(featureFault(geometry, properties, id)),

  // Only the list itself is checked; the features in it aren't looked at.
  isValidFeatureCollection(features: unknown): boolean {
    if (!Array.isArray(features)) return holds('Features must be an array');
    return holds(features.length === 0 ? 'Features cannot be empty' : undefined);
  },

  // `Number.isFinite` refuses NaN, infinities and numbers given as text. How many values there are
  // isn't checked.
  isValidBoundingBoxCoordinates: (value: unknown): boolean =>
    holds(
      Array.isArray(value) && value.every(Number.isFinite)
        ? undefined
        : 'A Bounding box coordinates must be an array with a numerical values',
    ),

  /** Counts crossings of the one ring given; holes are the caller's business. */
  isPointInsidePolygon([x, y]: Position, ringPositions: readonly Position[]): boolean {
    let isInside = false;
    // Starting from the last position closes the ring, whether or not it repeats its first. A
    // repeated position makes an edge of no length, which never counts. An empty ring skips the
    // loop and holds no point.
    let [xj, yj] = ringPositions.at(-1) ?? [0, 0];
    for (const [xi, yi] of ringPositions) {
      // An edge counts if its ends lie on different sides of the height y and it crosses that
      // height to the right of x. Different sides also mean that `yj - yi` isn't zero. In the
      // square (0 0), (4 0), (4 4), (0 4), the point (1 2) has only the edge at x = 4 to its
      // right: one crossing, so it is inside.
      if (yi > y !== yj > y && x < ((xj - xi) * (y - yi)) / (yj - yi) + xi) isInside = !isInside;
      [xj, yj] = [xi, yi];
    }
    return isInside;
  },

  /** All positions of a coordinate structure of any depth, in order. */
  getFlattenCoordinates: (coordinates: Structure): Position[] =>
    linesOf(coordinates)
      .flat()
      .map((each) => each.slice(0, 3) as unknown as Position),
};
