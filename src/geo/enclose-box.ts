import { AxisOrderMapperCreator, type Position } from './axes';
import { CoordinatesTransformer } from './coordinates-transformer';
import { type CrsBase, type Wgs84Box, wgs84 } from './crs';
import type { Box } from './geometry';

/** Pieces of each side. What an edge bulges between two of them is far less than a pixel of a view of the box. */
const edgeSteps = 32;
/** Pieces of the width and of the height. Where a box is larger than the target can show, its edge is not its limit. */
const innerSteps = 8;

const { transformSync } = new CoordinatesTransformer();
const latLngCrs = wgs84('neu');

/** Nothing for a place that the target cannot show. */
function convert(position: Position, source: CrsBase, target: CrsBase): Position | undefined {
  try {
    const converted = transformSync(source, target, position);
    return Number.isFinite(converted[0]) && Number.isFinite(converted[1]) ? converted : undefined;
  } catch {
    return undefined;
  }
}

const fractions = (steps: number): number[] => Array.from({ length: steps }, (_, step) => step / steps);

/** As fractions of a box's width and height: once around it, and across it. */
const edge = [
  ...fractions(edgeSteps).map((part) => [part, 0] as const),
  ...fractions(edgeSteps).map((part) => [1, part] as const),
  ...fractions(edgeSteps).map((part) => [1 - part, 1] as const),
  ...fractions(edgeSteps).map((part) => [0, 1 - part] as const),
];
const innerParts = fractions(innerSteps).slice(1);
const inside = innerParts.flatMap((x) => innerParts.map((y) => [x, y] as const));

/**
 * The smallest box of the target that holds all of a box of the source. Straight edges bend on the way, so that two
 * corners do not tell it. Each box is in the axis order of its own CRS. Nothing when the target can show none of it.
 */
export function encloseBox(box: Box, source: CrsBase, target: CrsBase): Box | undefined {
  if (source.equalsTo(target)) return box;
  const [minX, minY, maxX, maxY] = box;
  const convertAll = (parts: readonly (readonly [number, number])[]): Position[] =>
    parts
      .map(([x, y]) => convert([minX * (1 - x) + maxX * x, minY * (1 - y) + maxY * y], source, target))
      .filter((position) => position !== undefined);
  const outline = convertAll(edge);
  const positions = [...outline, ...convertAll(inside)];
  if (positions.length === 0) return undefined;
  if (target.getIsGeographic() && !source.getIsGeographic()) {
    positions.push(...findEndsOfTheWorld(box, source, outline, target));
  }
  const [xs, ys] = [positions.map(([x]) => x), positions.map(([, y]) => y)];
  return [Math.min(...xs), Math.min(...ys), Math.max(...xs), Math.max(...ys)];
}

/** The ground for which a CRS is meant, in its own units and axis order. */
export function encloseAreaOf(crs: CrsBase): Box | undefined {
  const { west, south, east, north } = crs.getWgs84BBox();
  // A box across the date line ends west of its beginning.
  return encloseBox([west, south, east < west ? east + 360 : east, north], wgs84('enu'), crs);
}

/** Degrees around the area of a CRS in which its projection is taken to be right, though not exact. */
const surroundings = 30;

/** A projection folds the far side of the earth over its own area: a shape from there would be drawn on the wrong land. */
export function isNearAreaOf(crs: CrsBase, { west, south, east, north }: Wgs84Box): boolean {
  const area = crs.getWgs84BBox();
  const areaEast = area.east < area.west ? area.east + 360 : area.east;
  return (
    south <= area.north + surroundings &&
    north >= area.south - surroundings &&
    [-360, 0, 360].some(
      (turn) => west + turn <= areaEast + surroundings && east + turn >= area.west - surroundings,
    )
  );
}

/** In degrees, a box across the date line has all longitudes, and one around a pole reaches it. */
function findEndsOfTheWorld(box: Box, source: CrsBase, outline: Position[], target: CrsBase): Position[] {
  const places = outline.map(AxisOrderMapperCreator(target.getAxes(), 'enu'));
  const crossing = places.find(([longitude], at) => Math.abs(longitude - places.at(at - 1)![0]) > 180);
  const poles = [-90, 90].filter((latitude) => {
    const [x, y] = convert([latitude, 0], latLngCrs, source) ?? [Number.NaN, Number.NaN];
    return x >= box[0] && y >= box[1] && x <= box[2] && y <= box[3];
  });
  return [...poles, ...(crossing === undefined ? [] : [crossing[1]])]
    .flatMap((latitude): Position[] => [
      [-180, latitude],
      [180, latitude],
    ])
    .map(AxisOrderMapperCreator('enu', target.getAxes()));
}
