import type { Box } from './planes';

/** A line or ring as a flat list of coordinates, east before north. */
export interface Shape {
  readonly points: ArrayLike<number>;
  readonly bounds: Box;
  /** The bounds of each stretch of a long shape, so that a cut can pass over what is far away. */
  readonly stretches?: readonly Box[];
}

/** Numbers in a stretch: two for each point. */
const stretchLength = 128;

export function toShape(points: ArrayLike<number>): Shape {
  const bounds = boundsOf(points, 0, points.length);
  if (points.length < 4 * stretchLength) return { points, bounds };
  const stretches: Box[] = [];
  for (let start = 0; start < points.length; start += stretchLength) {
    stretches.push(boundsOf(points, start, Math.min(start + stretchLength, points.length)));
  }
  return { points, bounds, stretches };
}

function boundsOf(points: ArrayLike<number>, start: number, end: number): Box {
  let west = Infinity;
  let south = Infinity;
  let east = -Infinity;
  let north = -Infinity;
  for (let i = start; i < end; i += 2) {
    const x = points[i]!;
    const y = points[i + 1]!;
    if (x < west) west = x;
    if (x > east) east = x;
    if (y < south) south = y;
    if (y > north) north = y;
  }
  return { west, south, east, north };
}

export const touches = (a: Box, b: Box): boolean =>
  a.west <= b.east && a.east >= b.west && a.south <= b.north && a.north >= b.south;

/**
 * Cuts a shape to a box, one edge after the other. Where the shape leaves the box and comes back, the
 * result runs along the box's edge, so the box must be larger than what will be seen.
 */
export function clip(shape: Shape, box: Box, isRing: boolean): ArrayLike<number> {
  const { bounds } = shape;
  let rest = passOver(shape, box);
  if (bounds.west < box.west) rest = cut(rest, 0, box.west, 1, isRing);
  if (bounds.east > box.east) rest = cut(rest, 0, box.east, -1, isRing);
  if (bounds.south < box.south) rest = cut(rest, 1, box.south, 1, isRing);
  if (bounds.north > box.north) rest = cut(rest, 1, box.north, -1, isRing);
  return rest;
}

/** Keeps only the ends of stretches that lie wholly beyond one edge of the box: what is inside stays the same. */
function passOver({ points, stretches }: Shape, box: Box): ArrayLike<number> {
  if (!stretches) return points;
  const kept: number[] = [];
  stretches.forEach((bounds, index) => {
    const start = index * stretchLength;
    const end = Math.min(start + stretchLength, points.length);
    if (touches(bounds, box)) for (let i = start; i < end; i++) kept.push(points[i]!);
    else kept.push(points[start]!, points[start + 1]!, points[end - 2]!, points[end - 1]!);
  });
  return kept;
}

/** Keeps what lies beyond the limit on one axis; side is 1 for the greater values, -1 for the smaller. */
function cut(points: ArrayLike<number>, axis: 0 | 1, limit: number, side: 1 | -1, isRing: boolean): number[] {
  const kept: number[] = [];
  const last = points.length - 2;
  if (last < 0) return kept;
  // A ring starts with the edge from its last point to its first.
  let x = points[isRing ? last : 0]!;
  let y = points[isRing ? last + 1 : 1]!;
  let isInside = ((axis === 0 ? x : y) - limit) * side >= 0;
  for (let i = 0; i <= last; i += 2) {
    const nextX = points[i]!;
    const nextY = points[i + 1]!;
    const isNextInside = ((axis === 0 ? nextX : nextY) - limit) * side >= 0;
    if (isInside !== isNextInside) {
      if (axis === 0) kept.push(limit, y + ((nextY - y) * (limit - x)) / (nextX - x));
      else kept.push(x + ((nextX - x) * (limit - y)) / (nextY - y), limit);
    }
    if (isNextInside) kept.push(nextX, nextY);
    x = nextX;
    y = nextY;
    isInside = isNextInside;
  }
  return kept;
}

/** Where a ring crosses a parallel, from west to east. */
export function findCrossings({ points, bounds }: Shape, parallel: number): number[] {
  const crossings: number[] = [];
  if (parallel < bounds.south || parallel > bounds.north) return crossings;
  for (let i = 0; i + 3 < points.length; i += 2) {
    const [x, y, nextX, nextY] = [points[i]!, points[i + 1]!, points[i + 2]!, points[i + 3]!];
    if (y > parallel !== nextY > parallel) crossings.push(x + ((nextX - x) * (parallel - y)) / (nextY - y));
  }
  return crossings.sort((a, b) => a - b);
}
