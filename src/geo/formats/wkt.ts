/*
 * Reads well-known text into GeoJSON geometries and writes it back. Reading cuts the text into
 * tokens and descends through them with one method for each level: geometry, list, nested part,
 * position. Any fault on the way throws, and `readWkt` turns that into undefined. Writing walks
 * the coordinates recursively, after deciding once for the whole geometry whether heights are
 * written.
 */
import type { Geometry, GeometryCollection, Position } from 'geojson';
import { linesOf, mapPositions, type Structure } from '../coordinates';
import { withoutEmptyParts } from './bad-features';

type CoordsGeometry = Exclude<Geometry, GeometryCollection>;
type Nested = (number | Nested)[];

const typeNames: Readonly<Record<string, Geometry['type']>> = {
  POINT: 'Point',
  MULTIPOINT: 'MultiPoint',
  LINESTRING: 'LineString',
  MULTILINESTRING: 'MultiLineString',
  POLYGON: 'Polygon',
  MULTIPOLYGON: 'MultiPolygon',
  GEOMETRYCOLLECTION: 'GeometryCollection',
};

/**
 * Good for one text only: `index` moves forward over the tokens and is never set back.
 */
class WktReader {
  private readonly tokens: readonly string[];
  private index = 0;

  constructor(text: string) {
    // Parentheses and commas are tokens of their own, and everything else runs to the next space
    // or mark: `POINT(1 2)` gives `POINT`, `(`, `1`, `2`, `)`. A text without tokens matches null,
    // hence the empty list.
    this.tokens = text.match(/[(),]|[^\s(),]+/g) ?? [];
  }

  /** The one geometry that the text holds. */
  read(): Geometry {
    const geometry = this.geometry();
    // Without this check, `POINT (1 2) x` would pass as a point.
    if (this.index < this.tokens.length) this.fail();
    return geometry;
  }

  private geometry(): Geometry {
    // The name is matched lazily so that the suffix gets its letters: `POINTZM` splits into
    // `POINT` and `ZM`.
    const [, name, suffix] = /^([A-Z]+?)(ZM|Z|M)?$/.exec(this.next().toUpperCase()) ?? [];
    const type = typeNames[name ?? ''] ?? this.fail();
    const dimensions = suffix ?? (/^(zm|z|m)$/i.test(this.tokens[this.index] ?? '') ? this.next() : '');
    const isEmpty = this.skip('EMPTY');
    if (type === 'GeometryCollection') {
      const geometries = isEmpty ? [] : this.list(() => this.geometry());
      // Members read their own names and suffixes, and empty ones are left out, so a collection of
      // nothing but empty members is empty itself.
      return { type, geometries: geometries.filter((member) => !isEmptyGeometry(member)) };
    }
    if (isEmpty) return { type, coordinates: [] };
    // A measure is no height.
    const size = dimensions.toUpperCase() === 'M' ? 2 : 3;
    const nested = this.list(() => this.nested(size));
    // The list around a point holds one position, which is taken out of it. For `((1 2),(3 4))`
    // each part is `[[1, 2]]` and is flattened to `[1, 2]`; a bare position stays as it is.
    const coordinates = type === 'Point' ? nested[0] : type === 'MultiPoint' ? nested.map(unwrap) : nested;
    return withoutEmptyParts({ type, coordinates } as CoordsGeometry) ?? { type, coordinates: [] };
  }

  private nested(size: number): Nested {
    if (this.skip('EMPTY')) return [];
    return this.tokens[this.index] === '(' ? this.list(() => this.nested(size)) : this.position(size);
  }

  private position(size: number): Position {
    const numbers: number[] = [];
    // The end of the tokens counts as a closing parenthesis here, so the loop stops and `list`
    // reports the missing one.
    while (!/^[(),]$/.test(this.tokens[this.index] ?? ')')) numbers.push(Number(this.next()));
    if (numbers.length < 2 || numbers.some(Number.isNaN)) this.fail();
    // With size 3, `1 2 3 4` loses its fourth number; with size 2, only `1 2` remains.
    return numbers.slice(0, size);
  }

  /**
   * Needs at least one element: `()` fails, since no position can be read from it.
   */
  private list<T>(element: () => T): T[] {
    if (!this.skip('(')) this.fail();
    const elements: T[] = [];
    do elements.push(element());
    while (this.skip(','));
    if (!this.skip(')')) this.fail();
    return elements;
  }

  private next(): string {
    return this.tokens[this.index++] ?? this.fail();
  }

  /**
   * Steps over the token only if it is the one asked for, in upper or lower case.
   */
  private skip(token: string): boolean {
    const isNext = this.tokens[this.index]?.toUpperCase() === token;
    if (isNext) this.index++;
    return isNext;
  }

  /**
   * The type `never` lets it stand after `??` wherever a value is needed.
   */
  private fail(): never {
    throw new Error('No well-known text');
  }
}

/** Points of a multi-point may stand in parentheses of their own. */
const unwrap = (position: Nested): Nested => position.flat() as Nested;

export const isEmptyGeometry = (geometry: Geometry): boolean =>
  (geometry.type === 'GeometryCollection' ? geometry.geometries : geometry.coordinates).length === 0;

/** A GeoJSON geometry, or nothing for a text that is not readable. */
export function readWkt(text: string): Geometry | undefined {
  try {
    return new WktReader(text).read();
  } catch {
    return undefined;
  }
}

/**
 * Parts that are positions stand bare and deeper ones get parentheses: `[[1, 2], [3, 4]]` gives `1
 * 2, 3 4`, and the same line as a ring of a polygon gives `(1 2, 3 4)`. The outermost pair is
 * added by `writeWkt`.
 */
function writeStructure(structure: Structure): string {
  const isPosition = typeof structure[0] === 'number';
  return isPosition
    ? structure.join(' ')
    : (structure as readonly Structure[])
        .map((part) => (typeof part[0] === 'number' ? writeStructure(part) : `(${writeStructure(part)})`))
        .join(', ');
}

/** Standard text. The points of a multi-point stand bare, which all readers understand. */
export function writeWkt(geometry: Geometry): string {
  const name = geometry.type.toUpperCase();
  if (isEmptyGeometry(geometry)) return `${name} EMPTY`;
  // Each member decides about its own `Z`, so the collection carries none.
  if (geometry.type === 'GeometryCollection')
    return `${name} (${geometry.geometries.map(writeWkt).join(', ')})`;
  const coordinates = geometry.coordinates as unknown as Structure;
  const hasHeight = linesOf(coordinates).some((line) => line.some((position) => position.length > 2));
  if (!hasHeight) return `${name} (${writeStructure(coordinates)})`;
  // All positions get three numbers, because the `Z` in the name holds for each of them.
  const complete = mapPositions(coordinates, ([x, y, height = 0]) => [x, y, height]);
  return `${name} Z (${writeStructure(complete)})`;
}
