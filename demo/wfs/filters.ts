/*
 * Turns the XML of a filter into a function that accepts or refuses one feature. readFilter picks
 * a reader by the element's name, and the logical operators call it again for their children, so
 * the tests nest as the elements do. Names, limits and coordinates are checked while the filter is
 * read, which means a bad filter fails before any feature is looked at. Spatial operators bring
 * the requested geometry into shapes in the plane of its reference system, and meeting compares
 * them with the feature's parts on that same plane.
 */
import type { ReferenceSystem } from '../map/planes';
import { findCrossings, type Shape, toShape, touches } from '../map/shapes';
import { OgcError } from '../ogc';
import { type Feature, type FeatureType, geometryFieldName, type Part, partsOn } from './feature-types';
import { findAll, findOne, localName, type XmlElement } from './xml';

export type Test = (feature: Feature) => boolean;

export interface RequestContext {
  /** Of the coordinates beside that name, which may be missing. */
  readonly systemOf: (srsName: string | undefined) => ReferenceSystem;
  /** The demo's own. */
  readonly address: string;
}

export interface FilterContext extends Pick<RequestContext, 'systemOf'> {
  readonly type: FeatureType;
}

const invalid = (message: string) => new OgcError('InvalidParameterValue', message);

/** East before north. */
function readShape(numbers: readonly string[], { isNorthFirst }: ReferenceSystem, dimension = 2): Shape {
  // Number('') is 0 and would pass as a coordinate, so an empty text is made invalid by hand.
  const values = numbers.map((text) => (text === '' ? Number.NaN : Number(text)));
  if (values.length === 0 || values.length % dimension !== 0 || !values.every(Number.isFinite)) {
    throw invalid(`"${numbers.join(' ').slice(0, 80)}" is no list of coordinates`);
  }
  const points: number[] = [];
  for (let i = 0; i < values.length; i += dimension) {
    // With north first, "52.5 13.4" becomes 13.4, 52.5. In three dimensions the step of the loop
    // passes over the height.
    points.push(values[isNorthFirst ? i + 1 : i]!, values[isNorthFirst ? i : i + 1]!);
  }
  return toShape(points);
}

/**
 * Counts how often the rings are crossed east of the point, at its height; an odd number means
 * inside. In a square from 0 to 10 with a hole from 4 to 6, the point 5 5 has crossings at 6 and
 * 10 and is outside, while 2 5 has them at 4, 6 and 10 and is inside. One point is enough: if no
 * lines cross, the whole shape lies on the same side.
 */
const holds = (rings: Part, { points }: Shape): boolean =>
  rings.flatMap((ring) => findCrossings(ring, points[1]!)).filter((x) => x > points[0]!).length % 2 === 1;

/** On which side of the segment that begins at `i` a point lies. */
const sideOf = (line: ArrayLike<number>, i: number, x: number, y: number): number =>
  Math.sign((line[i + 2]! - line[i]!) * (y - line[i + 1]!) - (line[i + 3]! - line[i + 1]!) * (x - line[i]!));

/**
 * Two segments cross when the ends of each lie on different sides of the other. For 0 0 to 4 4 and
 * 0 4 to 4 0 the sides are 1 and -1. An end on the line gives 0, which differs from both, so a
 * touch at an angle counts too. Comparing the bounds first saves the double loop for shapes far
 * apart.
 */
function cross({ points: a, bounds }: Shape, { points: b, bounds: other }: Shape): boolean {
  if (!touches(bounds, other)) return false;
  for (let i = 0; i + 3 < a.length; i += 2) {
    for (let j = 0; j + 3 < b.length; j += 2) {
      const isAcrossA = sideOf(a, i, b[j]!, b[j + 1]!) !== sideOf(a, i, b[j + 2]!, b[j + 3]!);
      if (isAcrossA && sideOf(b, j, a[i]!, a[i + 1]!) !== sideOf(b, j, a[i + 2]!, a[i + 3]!)) return true;
    }
  }
  return false;
}

/**
 * A point has no segment for cross to test and no inside, so meeting needs a case of its own for
 * two points: touching bounds are enough.
 */
const isPoint = ({ points }: Shape): boolean => points.length === 2;

/** What has a point in common with any of the parts, which are polygons or are not. */
const meeting =
  (asked: readonly Part[], isArea: boolean, { plane }: ReferenceSystem, type: FeatureType): Test =>
  (feature) =>
    partsOn(plane, type, feature).some((part) =>
      asked.some(
        (other) =>
          touches(part[0]!.bounds, other[0]!.bounds) &&
          ((isPoint(part[0]!) && isPoint(other[0]!)) ||
            (isArea && holds(other, part[0]!)) ||
            (type.geometryType === 'MultiPolygon' && holds(part, other[0]!)) ||
            part.some((line) => other.some((otherLine) => cross(line, otherLine)))),
      ),
    );

/** Two corners, as texts. */
export function inBox(corners: readonly string[], srsName: string | undefined, context: FilterContext): Test {
  const system = context.systemOf(srsName);
  if (corners.length !== 4) throw invalid('A box has four numbers');
  // Taking the bounds puts the corners in order, whichever comes first. The ring then repeats its
  // first corner, as each side must be a segment for cross.
  const { west, south, east, north } = readShape(corners, system).bounds;
  const ring = toShape([west, south, east, south, east, north, west, north, west, south]);
  return meeting([[ring]], true, system, context.type);
}

/**
 * Without the trim, a line break around the numbers would add empty texts. An element with no text
 * still gives one empty text, which readShape refuses.
 */
const numbersOf = ({ text }: XmlElement): string[] => text.trim().split(/\s+/);

/** In the units of the system's plane. Like some real servers, it looks for a list's dimension on the list alone. */
export const readParts = (geometry: XmlElement, system: ReferenceSystem): Part[] =>
  findAll(geometry, 'Point', 'LineString', 'Polygon').map((member) => {
    findOne(member, 'pos', 'posList');
    return findAll(member, 'pos', 'posList').map((list) => {
      const numbers = numbersOf(list);
      // A single position shows its height by having three numbers, but a list of six could be
      // three points or two, so there the attribute decides.
      const hasHeight = list.name === 'pos' ? numbers.length === 3 : list.attributes.srsDimension === '3';
      return readShape(numbers, system, hasHeight ? 3 : 2);
    });
  });

/**
 * The caller says which properties the operator may use, so an unknown name is an error and not a
 * filter that quietly finds nothing.
 */
function propertyOf(operator: XmlElement, known: readonly string[]): string {
  const name = localName(findOne(operator, 'PropertyName', 'ValueReference').text);
  if (!known.includes(name)) throw invalid(`${operator.name} cannot be applied to the property ${name}`);
  return name;
}

/**
 * References to photos and other files are not among a type's attributes, so they cannot be
 * filtered by.
 */
const attributeOf = (operator: XmlElement, { type }: FilterContext): string =>
  propertyOf(operator, ['id', ...Object.keys(type.attributes)]);

/** Below zero when the value comes first; numbers are compared as numbers, and a missing value with nothing. */
const order = (value: string | number | undefined, literal: string): number =>
  typeof value === 'string'
    ? Number(value > literal) - Number(value < literal)
    : Number(value) - Number(literal);

type Reader = (operator: XmlElement, context: FilterContext) => Test;

const comparing =
  (accepts: (order: number) => boolean): Reader =>
  (operator, context) => {
    // Read once, outside the returned test, which then only compares. A population of 900 against
    // "1000" gives -100 and is less; as texts, "900" would come after "1000".
    const [name, { text }] = [attributeOf(operator, context), findOne(operator, 'Literal')];
    return ({ properties }) => accepts(order(properties[name], text));
  };

const operandsOf = ({ children }: XmlElement, context: FilterContext): Test[] =>
  children.map((child) => readFilter(child, context));

/**
 * Without operands every is true, so an empty Filter accepts all features.
 */
const all: Reader = (operator, context) => {
  const tests = operandsOf(operator, context);
  return (feature) => tests.every((test) => test(feature));
};

/** Stars are followed one at a time, from the last one only: no pattern takes long. */
function isLike(text: string, pattern: readonly string[]): boolean {
  // The variables are the place in the text, the place in the pattern, the last star and where the
  // text it covers ends. On a mismatch the star takes one more sign and the rest is tried again.
  // For "abbc" against a star, "b", "c", the star first takes "a", then "ab", and the rest fits.
  let [at, next, star, starAt] = [0, 0, -1, 0];
  while (at < text.length) {
    if (pattern[next] === 'any') [star, starAt] = [next++, at];
    else if (pattern[next] === 'one' || pattern[next] === text[at]) [at, next] = [at + 1, next + 1];
    else if (star < 0) return false;
    else [at, next] = [++starAt, star + 1];
  }
  // The text is used up, so what is left of the pattern must be able to stand for nothing.
  return pattern.slice(next).every((sign) => sign === 'any');
}

/** As few as a common server takes. */
const mostAlternatives = 30;

const readers: Readonly<Record<string, Reader>> = {
  Filter: all,
  And: all,
  Or: (operator, context) => {
    const tests = operandsOf(operator, context);
    // Counts direct operands only; an Or inside another has its own limit.
    if (tests.length > mostAlternatives) throw invalid(`Or takes no more than ${mostAlternatives} operands`);
    return (feature) => tests.some((test) => test(feature));
  },
  Not: (operator, context) => {
    const test = all(operator, context);
    return (feature) => !test(feature);
  },
  PropertyIsEqualTo: comparing((sign) => sign === 0),
  PropertyIsNotEqualTo: comparing((sign) => sign !== 0),
  PropertyIsLessThan: comparing((sign) => sign < 0),
  PropertyIsLessThanOrEqualTo: comparing((sign) => sign <= 0),
  PropertyIsGreaterThan: comparing((sign) => sign > 0),
  PropertyIsGreaterThanOrEqualTo: comparing((sign) => sign >= 0),
  PropertyIsBetween: (operator, context) => {
    const name = attributeOf(operator, context);
    const bound = (boundary: string) => findOne(findOne(operator, boundary), 'Literal').text;
    const [lower, upper] = [bound('LowerBoundary'), bound('UpperBoundary')];
    // Both boundaries belong to the range.
    return ({ properties }) => order(properties[name], lower) >= 0 && order(properties[name], upper) <= 0;
  },
  PropertyIsLike: (operator, context) => {
    const name = attributeOf(operator, context);
    const { wildCard, singleChar, escapeChar, matchCase } = operator.attributes;
    const inCase = (text: string) => (matchCase === 'true' ? text : text.toLowerCase());
    const literal = inCase(findOne(operator, 'Literal').text);
    const pattern: string[] = [];
    for (let at = 0; at < literal.length; at++) {
      const sign = literal[at]!;
      // An escaped sign stands for itself, and an escape sign at the very end does too. With "*"
      // as wildcard and "!" as escape, "a!**" becomes "a", "*" and a star. The words "any" and
      // "one" cannot be mistaken for text, whose signs are single characters.
      if (sign === escapeChar) pattern.push(literal[++at] ?? sign);
      else pattern.push(sign === wildCard ? 'any' : sign === singleChar ? 'one' : sign);
    }
    return ({ properties }) => isLike(inCase(String(properties[name] ?? '')), pattern);
  },
  BBOX: (operator, context) => {
    propertyOf(operator, [geometryFieldName]);
    const envelope = findOne(operator, 'Envelope');
    // Two corners of two numbers each make the four that inBox insists on; corners with heights
    // would make six and are refused.
    const corners = findAll(envelope, 'lowerCorner', 'upperCorner').flatMap(numbersOf);
    return inBox(corners, envelope.attributes.srsName, context);
  },
  Intersects: (operator, { type, systemOf }) => {
    propertyOf(operator, [geometryFieldName]);
    // The geometry comes last, after the property's name.
    const geometry = operator.children.at(-1)!;
    const system = systemOf(geometry.attributes.srsName);
    return meeting(readParts(geometry, system), findAll(geometry, 'Polygon').length > 0, system, type);
  },
};

/** A filter of either version, as a test of features. */
export function readFilter(operator: XmlElement, context: FilterContext): Test {
  // A plain lookup would also find inherited members for names such as "constructor"; only the
  // table's own entries are operators.
  if (!Object.hasOwn(readers, operator.name)) throw invalid(`There is no operator ${operator.name}`);
  return readers[operator.name]!(operator, context);
}
