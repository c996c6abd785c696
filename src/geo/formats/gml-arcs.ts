import type { Position } from 'geojson';

type Place = readonly [x: number, y: number, height?: number];

/** Enough to look round on a map. */
const cornersPerTurn = 72;
const fullTurn = 2 * Math.PI;

interface Circle {
  readonly x: number;
  readonly y: number;
  /** Above zero when the positions follow the circle to the left. */
  readonly turn: number;
}

/** The circle through three positions, or nothing when they lie on a straight line. */
function circleOf([x, y]: Place, [x1, y1]: Place, [x2, y2]: Place): Circle | undefined {
  // Measured from the first position: map coordinates are large and bends are small.
  const [ax, ay, bx, by] = [x1 - x, y1 - y, x2 - x, y2 - y];
  const [a, b, turn] = [ax * ax + ay * ay, bx * bx + by * by, ax * by - ay * bx];
  // An arc that ends where it starts is a full circle, with its middle opposite.
  if (b === 0) return { x: x + ax / 2, y: y + ay / 2, turn: 1 };
  if (turn === 0) return undefined;
  return { x: x + (by * a - ay * b) / (2 * turn), y: y + (ax * b - bx * a) / (2 * turn), turn };
}

/** The way from one position on a circle to the next, without the first. Stated positions stay exact: rings must close. */
function follow({ x, y, turn }: Circle, from: Place, to: Place): Place[] {
  const start = Math.atan2(from[1] - y, from[0] - x);
  let sweep = Math.atan2(to[1] - y, to[0] - x) - start;
  if (sweep * turn < 0) sweep += Math.sign(turn) * fullTurn;
  const radius = Math.hypot(from[0] - x, from[1] - y);
  const count = Math.max(Math.round((Math.abs(sweep) / fullTurn) * cornersPerTurn), 1);
  const corners = Array.from({ length: count - 1 }, (_, index): Place => {
    const part = (index + 1) / count;
    const angle = start + sweep * part;
    const [first, second] = [x + radius * Math.cos(angle), y + radius * Math.sin(angle)];
    const [low, high] = [from[2], to[2]];
    return low === undefined || high === undefined
      ? [first, second]
      : [first, second, low + (high - low) * part];
  });
  return [...corners, to];
}

function bend(path: readonly Place[]): Place[] {
  const circle = circleOf(path[0]!, path[1]!, path[2]!);
  const next = path.slice(1);
  return circle === undefined ? next : next.flatMap((to, index) => follow(circle, path[index]!, to));
}

/** The corners of arcs that share their ends, each stated by its start, a position on it and its end. */
export function arcsThrough(positions: Position[]): Position[] {
  const places = positions as unknown as Place[];
  const corners = places.slice(0, 1);
  for (let start = 0; start + 2 < places.length; start += 2) {
    corners.push(...bend(places.slice(start, start + 3)));
  }
  return corners as unknown as Position[];
}

/** The corners of the full circle that three positions state. */
export function circleThrough(positions: Position[]): Position[] {
  const [first, middle, last] = positions as unknown as [Place, Place, Place];
  return [first, ...bend([first, middle, last, first])] as unknown as Position[];
}
