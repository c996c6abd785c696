import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import type { MultiLineString, MultiPolygon, Polygon, Position } from 'geojson';
import { feature, mesh } from 'topojson-client';
import type { GeometryCollection, Topology } from 'topojson-specification';
import { once } from './once';
import type { Plane } from './planes';
import { clip, findCrossings, type Shape, toShape } from './shapes';

export interface Country {
  readonly name: string;
  /** Rings in degrees, holes among them. Those across the date line go on beyond 180 degrees. */
  readonly rings: readonly Shape[];
}

/** The world's shapes in the units of a plane. */
export interface World {
  readonly land: readonly Shape[];
  readonly borders: readonly Shape[];
  readonly lakes: readonly Shape[];
  readonly rivers: readonly Shape[];
}

type Atlas = Topology<{ land: GeometryCollection; countries: GeometryCollection<{ name: string }> }>;
type Detail = '50m' | '10m';

const require = createRequire(import.meta.url);

export const readAtlas = once(
  (detail: Detail): Atlas =>
    JSON.parse(readFileSync(require.resolve(`world-atlas/countries-${detail}.json`), 'utf8')),
);

const readInlandWater = once(() => {
  const file = readFileSync(new URL('../fixtures/inland-water.json', import.meta.url), 'utf8');
  const { lakes, rivers } = JSON.parse(file) as { lakes: number[][][]; rivers: number[][] };
  return {
    lakes: lakes.flat().map((steps) => round(sumSteps(steps), true)),
    rivers: rivers.map((steps) => round(sumSteps(steps), false)),
  };
});

export const readCountries = once((detail: Detail): readonly Country[] => {
  const atlas = readAtlas(detail);
  return feature(atlas, atlas.objects.countries).features.map(({ geometry, properties }) => ({
    name: properties.name,
    rings: ringsOf(geometry as Polygon | MultiPolygon).map(toShape),
  }));
});

const worlds = once((plane: Plane) =>
  once((detail: Detail): World => {
    const atlas = readAtlas(detail);
    const land = feature(atlas, atlas.objects.land).features.flatMap(({ geometry }) =>
      ringsOf(geometry as Polygon | MultiPolygon),
    );
    const borders = mesh(atlas, atlas.objects.countries, (one, other) => one !== other) as MultiLineString;
    const { lakes, rivers } = readInlandWater();
    const lay = (shapes: readonly number[][], isRing: boolean) =>
      shapes.flatMap((points) => project(points, plane, isRing));
    return {
      land: lay(land, true),
      borders: lay(borders.coordinates.map(unroll), false),
      lakes: lay(lakes, true),
      rivers: lay(rivers, false),
    };
  }),
);

export const worldOn = (plane: Plane, detail: Detail): World => worlds(plane)(detail);

/** What the plane shows of a line or ring in degrees. */
export function project(points: ArrayLike<number>, plane: Plane, isRing: boolean): Shape[] {
  // Shapes across the date line reach beyond 180 degrees, so only a country's grid cuts east and west.
  const { west, south, east, north } = plane.area;
  const area = plane.period
    ? { west: -Infinity, south, east: Infinity, north }
    : { west, south, east, north };
  const seen = clip(toShape(points), area, isRing);
  if (seen.length === 0) return [];
  const flat = new Float64Array(seen.length);
  for (let i = 0; i < seen.length; i += 2) flat.set(plane.project(seen[i]!, seen[i + 1]!), i);
  return [toShape(flat)];
}

const ringsOf = (geometry: Polygon | MultiPolygon): number[][] =>
  (geometry.type === 'Polygon' ? geometry.coordinates : geometry.coordinates.flat())
    .map(unroll)
    .filter((points) => points.length > 0);

/** No coast is nearer to the pole; some rings go there and back along the date line. */
const lastCoast = -86;

/** Goes on beyond 180 degrees where a line crosses the date line, instead of jumping to the other edge. */
export function unroll(line: readonly Position[]): number[] {
  const points: number[] = [];
  let turn = 0;
  let last = line[0]![0]!;
  for (const [lng, lat] of line as [number, number][]) {
    if (lat < lastCoast) continue;
    if (lng - last > 180) turn -= 360;
    else if (lng - last < -180) turn += 360;
    last = lng;
    points.push(lng + turn, lat);
  }
  // A ring around the pole ends a whole turn away from its start: it closes over the pole.
  if (turn !== 0 && line[0]![0] === last) {
    points.push(points.at(-2)!, -90, points[0]!, -90, points[0]!, points[1]!);
  }
  return points;
}

function sumSteps(steps: readonly number[]): number[] {
  const points: number[] = [];
  let lng = 0;
  let lat = 0;
  for (let i = 0; i < steps.length; i += 2) {
    lng += steps[i]!;
    lat += steps[i + 1]!;
    points.push(lng / 100, lat / 100);
  }
  return points;
}

/** Cuts the corners off a coarse line, twice. */
function round(points: readonly number[], isRing: boolean): number[] {
  let rounded = points as number[];
  for (let time = 0; time < 2; time++) {
    const last = rounded.length - 2;
    const next: number[] = isRing ? [] : rounded.slice(0, 2);
    for (let i = 0; i < last; i += 2) {
      const [x, y, toX, toY] = [rounded[i]!, rounded[i + 1]!, rounded[i + 2]!, rounded[i + 3]!];
      next.push(x + (toX - x) / 4, y + (toY - y) / 4, toX - (toX - x) / 4, toY - (toY - y) / 4);
    }
    next.push(...(isRing ? next.slice(0, 2) : rounded.slice(last)));
    rounded = next;
  }
  return rounded;
}

/** The name of the country around a point in degrees. */
export function findCountry(lng: number, lat: number): string | undefined {
  // Countries across the date line reach beyond 180 degrees on either side.
  const inTurns = [-360, 0, 360].map((turn) => ((((lng + 180) % 360) + 360) % 360) - 180 + turn);
  return readCountries('10m').find(({ rings }) => {
    const crossings = rings.flatMap((ring) => findCrossings(ring, lat));
    return inTurns.some((x) => crossings.filter((crossing) => crossing > x).length % 2 === 1);
  })?.name;
}
