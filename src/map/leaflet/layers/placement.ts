import L from 'leaflet';
import { type Box, type CrsBase, converterBetween, MapSpaceCRS } from '../../../geo';

/** Where a picture lies. */

export type Corners = readonly [
  topLeft: L.Point,
  topRight: L.Point,
  bottomRight: L.Point,
  bottomLeft: L.Point,
];

/** Of a box on a plane, whose north is up. */
export const cornersOf = ([west, south, east, north]: Box): Corners => [
  L.point(west, north),
  L.point(east, north),
  L.point(east, south),
  L.point(west, south),
];

export const boxOf = ({ min, max }: L.Bounds): Box => [min!.x, min!.y, max!.x, max!.y];

/** The plane of a coordinate system: the same with the east first. */
export function planeOf(crs: CrsBase): MapSpaceCRS {
  if (!(crs instanceof MapSpaceCRS)) throw new Error(`${crs.getCode()} is no coordinate system of a map`);
  return crs.withAxes('enu');
}

/** Takes the corners of boxes from one plane to another. Nothing for a box with a corner that has no place there. */
export function cornerConverter(source: MapSpaceCRS, target: MapSpaceCRS): (box: Box) => Corners | undefined {
  const convert = converterBetween(source, target);
  return (box) => {
    try {
      const corners = cornersOf(box).map(({ x, y }) => L.point(convert([x, y]) as L.PointTuple));
      return corners.every(({ x, y }) => Number.isFinite(x + y))
        ? (corners as unknown as Corners)
        : undefined;
    } catch {
      return undefined;
    }
  };
}

/** Pixels. Any would do: the transform stretches it. A power of two keeps its factors exact. */
const side = 256;

/** The style that lays an image onto four pixels, also where a foreign grid has turned and skewed them. */
export function transformOnto([a, b, c, d]: Corners) {
  // The projective map from the unit square; `g` and `h` are 0 for a parallelogram.
  const skew = a.subtract(b).add(c).subtract(d);
  const [right, bottom] = [b.subtract(c), d.subtract(c)];
  const area = cross(right, bottom);
  const [g, h] = area === 0 ? [0, 0] : [cross(skew, bottom) / area, cross(right, skew) / area];
  const [across, down] = [b.multiplyBy(1 + g).subtract(a), d.multiplyBy(1 + h).subtract(a)];
  const columns = [
    [across.x / side, across.y / side, 0, g / side],
    [down.x / side, down.y / side, 0, h / side],
    [0, 0, 1, 0],
    [a.x, a.y, 0, 1],
  ];
  return { width: `${side}px`, height: `${side}px`, transform: `matrix3d(${columns.join()})` };
}

const cross = (first: L.Point, second: L.Point): number => first.x * second.y - first.y * second.x;
