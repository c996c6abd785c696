/*
 * Turns a GML geometry element into a GeoJSON one, with the numbers in the order in which the
 * document has them. readGmlGeometry picks a reader by local name, and the readers collect
 * positions through line, lines and polygons, which go down by turns through properties and the
 * parts inside them. The dimension travels down as an argument, so an element with its own
 * srsDimension changes it only for what it holds. Malformed numbers and segments stated by a
 * centre throw, while a geometry without positions gives undefined. isGmlGeometry has to hold
 * before readGmlGeometry is called.
 */
import type { Geometry, Position } from 'geojson';
import { childrenOf, type XmlElement } from '../../kernel/xml';
import { arcsThrough, circleThrough } from './gml-arcs';
import { type Dimension, dimensionOf, sizeOfPositions } from './gml-dimension';

/** True for all versions of GML, whose namespaces start alike. */
export const isGml = (element: XmlElement): boolean =>
  element.namespaceURI?.startsWith('http://www.opengis.net/gml') ?? false;

/** What the properties of a geometry hold: its members, segments or patches. */
function* partsOf(element: XmlElement): Generator<XmlElement> {
  for (const property of childrenOf(element)) yield* childrenOf(property);
}

const positionElements = new Set(['posList', 'pos', 'coordinates']);

function toPositions(
  text: string,
  separator: RegExp,
  sizeOf: (numbers: readonly number[]) => number,
): Position[] {
  // An empty text would split into one empty piece, which Number reads as 0, so it is taken as no
  // numbers at all.
  const numbers = text === '' ? [] : text.split(separator).map(Number);
  const step = sizeOf(numbers);
  const refuse = (): never => {
    throw new Error(`InvalidResponse: "${text.slice(0, 80)}" is no list of coordinates`);
  };
  // An empty list passes whatever its step, even the 0 of an empty pos, since the loop below then
  // does not run.
  if (numbers.length > 0 && (step < 2 || numbers.length % step !== 0)) refuse();
  const positions: Position[] = [];
  for (let index = 0; index < numbers.length; index += step) {
    const first = numbers[index]!;
    const second = numbers[index + 1]!;
    const height = step > 2 ? numbers[index + 2] : undefined;
    // The sum is not finite when either value is NaN or infinite, so one check covers both. A
    // height that is not finite is merely left out.
    if (!Number.isFinite(first + second)) refuse();
    positions.push(Number.isFinite(height) ? [first, second, height!] : [first, second]);
  }
  return positions;
}

/** What stands before decimals, between coordinates and between positions, by the attribute that names another sign. */
const usualSigns = Object.entries({ decimal: '.', cs: ',', ts: ' ' });

function withUsualSigns(element: XmlElement, text: string): string {
  // Keys are the signs that the document uses, values the usual ones. With decimal="," cs=" "
  // ts=";" the text "1,5 2;-3 4" becomes "1.5,2 -3,4"; the single pass keeps a comma just written
  // from being replaced again.
  const usual = new Map(usualSigns.map(([name, sign]) => [element.getAttribute(name) ?? sign, sign]));
  return text.replace(/\D/g, (character) => usual.get(character) ?? character);
}

/** The positions that an element states: "1 2 3 4", or "1,2 3,4" in older documents. */
function statedPositions(element: XmlElement, inherited: Dimension): Position[] {
  const text = element.textContent!.trim();
  if (element.localName === 'posList') {
    // Without a count this is 0, and the division by it gives no usable size, so sizeOfPositions
    // goes by the numbers instead.
    const [dimension, count] = [dimensionOf(element, inherited), Number(element.getAttribute('count'))];
    return toPositions(text, /\s+/, (numbers) => sizeOfPositions(numbers, dimension, count));
  }
  // A pos is one position, so all its values belong together and no srsDimension is asked.
  if (element.localName === 'pos') return toPositions(text, /\s+/, ({ length }) => length);
  const usual = element.hasAttributes() ? withUsualSigns(element, text) : text;
  // The first tuple tells the size: "1,2 3,4" starts with "1,2", hence 2.
  return toPositions(usual, /[\s,]+/, () => usual.split(/\s/, 1)[0]!.split(',').length);
}

/**
 * Heights are not compared, so ends that differ in height alone still join.
 */
const isSame = (a: Position | undefined, b: Position | undefined): boolean =>
  a?.[0] === b?.[0] && a?.[1] === b?.[1];

/** The segments that are round between their positions. */
const bends = new Map([
  ['Arc', arcsThrough],
  ['ArcString', arcsThrough],
  ['Circle', circleThrough],
]);

/** The position that these state is their centre: read as a corner, it would draw a wrong shape. */
const aroundCentre = new Set(['ArcByCenterPoint', 'CircleByCenterPoint']);

/** The positions of a point, line, ring or curve. Segments share their ends. */
function line(element: XmlElement, inherited: Dimension): Position[] {
  if (aroundCentre.has(element.localName))
    throw new Error(`NotImplemented: ${element.localName} is not read`);
  const dimension = dimensionOf(element, inherited);
  const positions: Position[] = [];
  for (const property of childrenOf(element)) {
    if (positionElements.has(property.localName)) {
      for (const position of statedPositions(property, dimension)) positions.push(position);
      continue;
    }
    for (const part of childrenOf(property)) {
      const next = line(part, dimension);
      // A shared end is kept once: 1 2, 3 4 followed by 3 4, 5 6 gives three positions.
      for (let index = isSame(next[0], positions.at(-1)) ? 1 : 0; index < next.length; index++) {
        positions.push(next[index]!);
      }
    }
  }
  // Turned round before the caller joins it, because the caller compares the first position of
  // this part with its own last one.
  if (element.getAttribute('orientation') === '-') positions.reverse();
  const bend = positions.length > 2 ? bends.get(element.localName) : undefined;
  return bend === undefined ? positions : bend(positions);
}

const ringProperties = new Set(['exterior', 'interior', 'outerBoundaryIs', 'innerBoundaryIs']);

/** The polygons of a surface of any kind, each a list of rings. */
function polygons(element: XmlElement, inherited: Dimension): Position[][][] {
  const dimension = dimensionOf(element, inherited);
  const rings: Position[][] = [];
  for (const property of childrenOf(element)) {
    const ring = property.firstElementChild;
    if (ring === null || !ringProperties.has(property.localName)) continue;
    const positions = line(ring, dimension);
    if (positions.length > 0) rings.push(positions);
  }
  // Rings found directly inside make one polygon. An element without them, such as a MultiSurface,
  // is searched through its parts, and one without children ends the descent with an empty list.
  return rings.length > 0 ? [rings] : [...partsOf(element)].flatMap((part) => polygons(part, dimension));
}

const lines = (element: XmlElement, inherited: Dimension): Position[][] =>
  [...partsOf(element)]
    .map((part) => line(part, dimensionOf(element, inherited)))
    .filter((positions) => positions.length > 0);

type Reader = (element: XmlElement, dimension: Dimension) => Geometry;

const readLine: Reader = (element, dimension) => ({
  type: 'LineString',
  coordinates: line(element, dimension),
});
const readLines: Reader = (element, dimension) => ({
  type: 'MultiLineString',
  coordinates: lines(element, dimension),
});
const readPolygons: Reader = (element, dimension) => ({
  type: 'MultiPolygon',
  coordinates: polygons(element, dimension),
});
const readSurface: Reader = (element, dimension) => {
  const parts = polygons(element, dimension);
  return parts.length > 1
    ? { type: 'MultiPolygon', coordinates: parts }
    : { type: 'Polygon', coordinates: parts[0] ?? [] };
};

const readers: Readonly<Record<string, Reader>> = {
  Point: (element, dimension) => ({ type: 'Point', coordinates: line(element, dimension)[0] ?? [] }),
  // Each member is read as a line of its own, and flat takes that level away again.
  MultiPoint: (element, dimension) => ({
    type: 'MultiPoint',
    coordinates: lines(element, dimension).flat(),
  }),
  LineString: readLine,
  Curve: readLine,
  CompositeCurve: readLine,
  OrientableCurve: readLine,
  MultiLineString: readLines,
  MultiCurve: readLines,
  Polygon: readSurface,
  Surface: readSurface,
  CompositeSurface: readSurface,
  OrientableSurface: readSurface,
  PolyhedralSurface: readSurface,
  MultiPolygon: readPolygons,
  MultiSurface: readPolygons,
  MultiGeometry: (element, inherited) => {
    const dimension = dimensionOf(element, inherited);
    // Kinds without a reader are dropped first, since readGmlGeometry would call undefined for
    // them.
    const members = [...partsOf(element)]
      .filter(isGmlGeometry)
      .map((part) => readGmlGeometry(part, dimension));
    return { type: 'GeometryCollection', geometries: members.filter((member) => member !== undefined) };
  },
};

/**
 * Asking for own keys keeps a name such as toString from matching what objects inherit.
 */
export const isGmlGeometry = (element: XmlElement): boolean =>
  Object.hasOwn(readers, element.localName) && isGml(element);

/** The geometry with its positions as they stand, or nothing for one without any. */
export function readGmlGeometry(element: XmlElement, dimension: Dimension): Geometry | undefined {
  const geometry = readers[element.localName]!(element, dimension);
  const content = geometry.type === 'GeometryCollection' ? geometry.geometries : geometry.coordinates;
  return content.length === 0 ? undefined : geometry;
}
