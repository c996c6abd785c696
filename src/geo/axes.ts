import { isAbsent } from '../kernel/checks';

/** The directions of the first coordinate, the second coordinate and the height: "neu" is north, east, up. */
export type AxisOrder = 'enu' | 'neu' | 'esu' | 'seu';

/** Two or three numbers in the axis order of the coordinate system that they belong to. */
export type Position = readonly [first: number, second: number, height?: number];

/** A position whose type tells its axis order, so that one order is never taken for another. */
export type PositionIn<A extends AxisOrder> = Position & { readonly axes?: A };
export type EastNorth = PositionIn<'enu'>;

/** Degrees of WGS 84. Named, not ordered: there is no way to write one with its axes swapped. */
export interface LatLng {
  readonly latitude: number;
  readonly longitude: number;
}

/** The place that a position in degrees means, by the axis order of its coordinate system. */
export function latLngOf(position: Position, axes: AxisOrder): LatLng {
  const [longitude, latitude] = AxisOrderMapperCreator(axes, 'enu')(position);
  return { latitude, longitude };
}

/** The coordinates of a place for a geographic coordinate system with that axis order. */
export const positionOf = ({ latitude, longitude }: LatLng, axes: AxisOrder): Position =>
  AxisOrderMapperCreator('enu', axes)([longitude, latitude]);

const axisOrders: readonly AxisOrder[] = ['enu', 'neu', 'esu', 'seu'];

/**
 * The one place where coordinates change their order: answers the converter from one axis order to another.
 * Equal orders hand back the position itself.
 */
export function AxisOrderMapperCreator<S extends AxisOrder, T extends AxisOrder>(
  source: S,
  target: T,
): (position: PositionIn<S>) => PositionIn<T> {
  if (!axisOrders.includes(source) || !axisOrders.includes(target)) {
    throw new Error("Only 'enu', 'esu', 'neu' and 'seu' coordinates order is supported.");
  }
  if ((source as AxisOrder) === target) return (position: Position) => position;

  const isSwapped = source.startsWith('e') !== target.startsWith('e');
  const isTurned = source.includes('s') !== target.includes('s');
  const isTurnedFirst = isTurned && !target.startsWith('e');
  const isTurnedSecond = isTurned && target.startsWith('e');
  return (position) => {
    const first = isSwapped ? position[1] : position[0];
    const second = isSwapped ? position[0] : position[1];
    const height = position[2];
    // Subtracted, not negated: zero stays a plain zero.
    const x = isTurnedFirst ? 0 - first : first;
    const y = isTurnedSecond ? 0 - second : second;
    return isAbsent(height) ? [x, y] : [x, y, height];
  };
}
