/** Geometries as GeoPackages store them: well-known binary behind a header of their own. */

/** Nested as in GeoJSON. */
type Coordinates = number[] | Coordinates[];

interface Shape {
  /** The number of its name in the list of kinds, from 1. */
  readonly kind: number;
  readonly dimensions: Dimensions;
  /** A collection's members are shapes. */
  readonly content: Coordinates | Shape[];
}

/**
 * The order is that of the well-known binary codes: a kind is its index here plus 1, which
 * `parse`, `textOf` and the numeric comparisons on kinds rely on.
 */
const kinds = [
  'POINT',
  'LINESTRING',
  'POLYGON',
  'MULTIPOINT',
  'MULTILINESTRING',
  'MULTIPOLYGON',
  'GEOMETRYCOLLECTION',
];
const POINT = 1;
const POLYGON = 3;
const COLLECTION = 7;

/** In the order of their codes. */
const dimensions = ['', 'Z', 'M', 'ZM'] as const;
type Dimensions = (typeof dimensions)[number];

/** The number of values in each kind of envelope. */
const envelopeSizes = [0, 4, 6, 6, 8];
const HEADER_SIZE = 8;

/**
 * The order is that of the envelope in the header, so `fromWkt` writes bounds as they are and
 * `boundsOf` takes the first four values.
 */
export type Bounds = readonly [minX: number, maxX: number, minY: number, maxY: number];

/** Fails for bytes that are no geometry. */
export const toWkt = (geometry: Uint8Array): string => textOf(readShape(new Input(geometry)));

/** Nothing for an empty geometry. */
export function boundsOf(geometry: Uint8Array): Bounds | undefined {
  const input = new Input(geometry);
  const [minX, maxX, minY, maxY] = input.envelope;
  // Without an envelope the whole geometry must be read. Points from `fromWkt` take this way, as
  // they are written without one.
  if (minX === undefined) return boundsOfPositions(positionsOf(readShape(input).content));
  // An envelope of NaN marks an empty geometry.
  return Number.isNaN(minX) ? undefined : [minX, maxX!, minY!, maxY!];
}

function boundsOfPositions(positions: readonly number[][]): Bounds | undefined {
  if (positions.length === 0) return undefined;
  const bounds: [number, number, number, number] = [Infinity, -Infinity, Infinity, -Infinity];
  // Z and M, if there are any, are passed over: bounds are flat.
  for (const [x, y] of positions as [number, number][]) {
    bounds[0] = Math.min(bounds[0], x);
    bounds[1] = Math.max(bounds[1], x);
    bounds[2] = Math.min(bounds[2], y);
    bounds[3] = Math.max(bounds[3], y);
  }
  return bounds;
}

/** The texts don't name a reference system. The system 0 is the undefined one. */
export function fromWkt(text: string, srsId = 0): Uint8Array {
  const shape = parse(text);
  const bounds = boundsOfPositions(positionsOf(shape.content));
  const envelope = shape.kind === POINT ? undefined : bounds;
  const output = new Output();
  // The letters GP, version 0, then the flags: 1 for little-endian, 2 for an envelope of four
  // values, 16 for empty. A line gets 3, a point 1, and an empty geometry 17.
  for (const byte of [0x47, 0x50, 0, 1 | (envelope ? 2 : 0) | (bounds ? 0 : 16)]) output.uint8(byte);
  output.uint32(srsId);
  // `forEach` also hands over an index and the array, which `float64` ignores. It can be passed
  // without its object because it is an arrow function.
  envelope?.forEach(output.float64);
  writeShape(output, shape);
  return Uint8Array.from(output.bytes);
}

/** Reads what follows the header. */
class Input {
  readonly envelope: readonly number[];
  private readonly view: DataView;
  private offset = HEADER_SIZE;

  constructor(bytes: Uint8Array) {
    // The bytes may be a section of a larger buffer, so the view needs their offset and length.
    this.view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
    // The length is checked first, since reading the two letters from too short a view would throw
    // a RangeError instead.
    if (bytes.length < HEADER_SIZE || this.view.getUint16(0) !== 0x4750)
      throw new Error('Not a GeoPackage geometry');
    const flags = this.view.getUint8(3);
    const size = envelopeSizes[(flags >> 1) & 7] ?? 0;
    // Reading the envelope moves the offset past it, so the next read starts at the geometry
    // itself. The header's byte order holds for the envelope only; `readShape` finds its own.
    this.envelope = Array.from({ length: size }, () => this.float64((flags & 1) === 1));
  }

  uint8(): number {
    return this.view.getUint8(this.offset++);
  }

  uint32(isLittleEndian: boolean): number {
    this.offset += 4;
    return this.view.getUint32(this.offset - 4, isLittleEndian);
  }

  float64(isLittleEndian: boolean): number {
    this.offset += 8;
    return this.view.getFloat64(this.offset - 8, isLittleEndian);
  }
}

class Output {
  readonly bytes: number[] = [];
  /**
   * Scratch space that both number writers share. Each fills it and copies the bytes out at once,
   * so nothing in it lasts between calls.
   */
  private readonly view = new DataView(new ArrayBuffer(8));

  readonly uint8 = (value: number): void => {
    this.bytes.push(value);
  };

  readonly uint32 = (value: number): void => {
    this.view.setUint32(0, value, true);
    this.bytes.push(...new Uint8Array(this.view.buffer, 0, 4));
  };

  readonly float64 = (value: number): void => {
    this.view.setFloat64(0, value, true);
    this.bytes.push(...new Uint8Array(this.view.buffer));
  };
}

function readShape(input: Input): Shape {
  const isLittleEndian = input.uint8() === 1;
  const code = input.uint32(isLittleEndian);
  // The thousands give the dimensions and the rest the kind: 3002 is a LINESTRING with ZM, 1003 a
  // POLYGON with Z.
  const kind = code % 1000;
  const axes = dimensions[Math.floor(code / 1000)];
  if (axes === undefined || kind < POINT || kind > COLLECTION)
    throw new Error(`Unknown geometry type ${code}`);

  // The count is read before the first item, and the items in their order, as each read moves the
  // shared offset.
  const list = <T>(readItem: () => T): T[] => Array.from({ length: input.uint32(isLittleEndian) }, readItem);
  const position = () => Array.from({ length: 2 + axes.length }, () => input.float64(isLittleEndian));
  const nested = (depth: number): Coordinates => (depth === 0 ? position() : list(() => nested(depth - 1)));

  // A point is a bare position, a line a list of them, a polygon a list of lists: depths 0, 1 and
  // 2, which is the kind less 1.
  if (kind <= POLYGON) return { kind, dimensions: axes, content: nested(kind - 1) };
  const members = list(() => readShape(input));
  // Members of a multi-geometry are complete geometries with a byte order and a code each. Only
  // their coordinates are kept, which gives the nesting of GeoJSON.
  const content = kind === COLLECTION ? members : members.map((member) => member.content as Coordinates);
  return { kind, dimensions: axes, content };
}

function writeShape(output: Output, { kind, dimensions: axes, content }: Shape): void {
  const nested = (coordinates: Coordinates, depth: number): void => {
    // A position has no count before it; its length follows from the dimensions.
    if (depth > 0) output.uint32(coordinates.length);
    for (const item of coordinates) {
      if (typeof item === 'number') output.float64(item);
      else nested(item, depth - 1);
    }
  };
  output.uint8(1);
  output.uint32(dimensions.indexOf(axes) * 1000 + kind);
  if (kind <= POLYGON) {
    nested(content as Coordinates, kind - 1);
    return;
  }
  output.uint32(content.length);
  for (const item of content as (Coordinates | Shape)[]) {
    // Coordinates within a multi-geometry become a full member again, of the kind three lower: a
    // MULTIPOLYGON, 6, holds POLYGONs, 3.
    writeShape(output, 'kind' in item ? item : { kind: kind - 3, dimensions: axes, content: item });
  }
}

const isPosition = (content: Shape['content']): content is number[] => typeof content[0] === 'number';
/**
 * An empty point has no count that could be 0, so it is a position of NaN. For nested content the
 * second test is false, as a list or a shape is not the number NaN.
 */
const isEmpty = (content: Shape['content']): boolean => content.length === 0 || Number.isNaN(content[0]);

function positionsOf(content: Shape['content']): number[][] {
  if (isEmpty(content)) return [];
  if (isPosition(content)) return [content];
  return (content as (Coordinates | Shape)[]).flatMap((item) =>
    positionsOf('kind' in item ? item.content : item),
  );
}

/**
 * Without dimensions the middle part is an empty text, which the filter drops, so that no double
 * space is left: "POINT (1 2)", but "POINT Z (1 2 3)".
 */
const textOf = ({ kind, dimensions: axes, content }: Shape): string =>
  [kinds[kind - 1], axes, contentText(content)].filter(Boolean).join(' ');

function contentText(content: Shape['content']): string {
  if (isEmpty(content)) return 'EMPTY';
  if (isPosition(content)) return `(${content.join(' ')})`;
  const items = (content as (Coordinates | Shape)[]).map((item) => {
    if ('kind' in item) return textOf(item);
    // Positions in a list stand without parentheses, and lists in a list with them: "(1 2, 3 4)"
    // and "((0 0, 1 0, 0 0))".
    return isPosition(item) ? item.join(' ') : contentText(item);
  });
  return `(${items.join(', ')})`;
}

function parse(text: string): Shape {
  // Splits into words, numbers and single signs, whatever the case: "Point z(1 -2.5e3)" gives
  // POINT, Z, (, 1, -2.5E3 and ).
  const tokens = text.toUpperCase().match(/[A-Z]+|[-+]?[\d.]+(E[-+]?\d+)?|\S/g) ?? [];
  let next = 0;
  const fail = (): never => {
    throw new Error(`Not a geometry text: ${text}`);
  };
  const skip = (token: string): boolean => {
    const isThere = tokens[next] === token;
    if (isThere) next++;
    return isThere;
  };

  function list<T>(parseItem: () => T): T[] {
    if (!skip('(')) fail();
    // At least one item is read, since a geometry without any is written as EMPTY.
    const items = [parseItem()];
    while (skip(',')) items.push(parseItem());
    if (!skip(')')) fail();
    return items;
  }

  /** A multipoint's positions may stand in parentheses of their own. */
  function position(): number[] {
    const isWrapped = skip('(');
    const values: number[] = [];
    // Ends at the first token that is no number. Past the last token, `Number(undefined)` is NaN
    // and ends it as well.
    while (Number.isFinite(Number(tokens[next]))) values.push(Number(tokens[next++]));
    return isWrapped && !skip(')') ? fail() : values;
  }

  const nested = (depth: number): Coordinates => (depth === 0 ? position() : list(() => nested(depth - 1)));

  function shape(): Shape {
    const kind = kinds.indexOf(tokens[next++] ?? '') + 1;
    if (kind === 0) fail();
    // The search also consumes the token that it finds.
    const named = dimensions.find((axes) => axes !== '' && skip(axes));
    if (skip('EMPTY')) {
      const axes = named ?? '';
      return {
        kind,
        dimensions: axes,
        content: kind === POINT ? Array(2 + axes.length).fill(Number.NaN) : [],
      };
    }
    if (kind === COLLECTION) return { kind, dimensions: named ?? '', content: list(shape) };

    // A point's parentheses are read as a list of one. Multi-geometries lie one level deeper than
    // their members: MULTIPOLYGON has 6 - 3 = 3, POLYGON 3 - 1 = 2.
    const content = kind === POINT ? list(position)[0]! : nested(kind <= POLYGON ? kind - 1 : kind - 3);
    const sizes = positionsOf(content).map(({ length }) => length);
    // Without a tag the first position decides: two values mean none, three Z, four ZM. M alone
    // has to be named, as three values are taken for Z.
    const axes = named ?? (['', 'Z', 'ZM'] as const)[sizes[0]! - 2] ?? fail();
    // All positions must have the same size: "LINESTRING (0 0, 1 1 1)" fails.
    return sizes.every((size) => size === 2 + axes.length) ? { kind, dimensions: axes, content } : fail();
  }

  const result = shape();
  // Tokens left over after a complete geometry make the text invalid.
  return next === tokens.length ? result : fail();
}
