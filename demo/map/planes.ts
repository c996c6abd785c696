import proj4 from 'proj4';

/** Edges in units of a plane, or in degrees. */
export interface Box {
  readonly west: number;
  readonly south: number;
  readonly east: number;
  readonly north: number;
}

/** The world laid flat, east to the right and north up, whatever the axis order of the systems that use it. */
export interface Plane {
  readonly name: string;
  readonly project: (lng: number, lat: number) => [east: number, north: number];
  readonly unproject: (east: number, north: number) => [lng: number, lat: number];
  /** What is drawn of the world, in degrees. */
  readonly area: Box;
  /** Where the map ends on the plane, if it does. */
  readonly sheet?: Box;
  /** The width after which the world repeats; a country's grid has none. */
  readonly period?: number;
  /** Units in a pixel of zoom level 0, where the world is 256 pixels wide. */
  readonly resolution: number;
}

export interface ReferenceSystem {
  readonly plane: Plane;
  /** Its definition names the north coordinate first, and so does WMS 1.3.0. */
  readonly isNorthFirst: boolean;
  /** Where it is meant to be used, in degrees. */
  readonly extent: Box;
}

const radius = 6378137;
const halfWorld = Math.PI * radius;
const toRadians = Math.PI / 180;

export const mercator = {
  name: 'mercator',
  project: (lng: number, lat: number): [number, number] => [
    lng * toRadians * radius,
    Math.log(Math.tan(Math.PI / 4 + (lat * toRadians) / 2)) * radius,
  ],
  unproject: (east: number, north: number): [number, number] => [
    east / radius / toRadians,
    (2 * Math.atan(Math.exp(north / radius)) - Math.PI / 2) / toRadians,
  ],
  area: { west: -180, south: -89, east: 180, north: 89 },
  period: 2 * halfWorld,
  resolution: (2 * halfWorld) / 256,
} satisfies Plane;

const degrees: Plane = {
  name: 'degrees',
  project: (lng, lat) => [lng, lat],
  unproject: (east, north) => [east, north],
  area: { west: -180, south: -90, east: 180, north: 90 },
  sheet: { west: -Infinity, south: -90, east: Infinity, north: 90 },
  period: 360,
  resolution: 360 / 256,
};

function projectedPlane(name: string, definition: string, area: Box, sheet: Box): Plane {
  const { forward, inverse } = proj4('+proj=longlat +datum=WGS84', `${definition} +ellps=GRS80 +units=m`);
  return {
    name,
    project: (lng, lat) => forward([lng, lat]) as [number, number],
    unproject: (east, north) => inverse([east, north]) as [number, number],
    area,
    sheet,
    resolution: (2 * halfWorld) / 256,
  };
}

const middleEurope: Box = { west: -12, south: 36, east: 50, north: 67 };
const europe: Box = { west: -35.58, south: 24.6, east: 44.83, north: 84.73 };

const nationalGrid = projectedPlane(
  'national grid',
  '+proj=tmerc +lat_0=0 +lon_0=19 +k=0.9993 +x_0=500000 +y_0=-5300000',
  middleEurope,
  { west: -900_000, south: -900_000, east: 1_900_000, north: 1_700_000 },
);
const utmZone = projectedPlane('UTM 33N', '+proj=utm +zone=33', middleEurope, {
  west: -600_000,
  south: 4_400_000,
  east: 1_900_000,
  north: 7_000_000,
});
const europeanGrid = projectedPlane(
  'European grid',
  '+proj=laea +lat_0=52 +lon_0=10 +x_0=4321000 +y_0=3210000',
  europe,
  { west: 2_400_000, south: 1_200_000, east: 6_000_000, north: 5_500_000 },
);

const nationalExtent: Box = { west: 14.14, south: 49, east: 24.15, north: 55.03 };
const world: Box = { west: -180, south: -90, east: 180, north: 90 };

/** By code. */
export const systems: ReadonlyMap<string, ReferenceSystem> = new Map([
  ['EPSG:3857', { plane: mercator, isNorthFirst: false, extent: { ...world, south: -85.06, north: 85.06 } }],
  ['EPSG:4326', { plane: degrees, isNorthFirst: true, extent: world }],
  ['CRS:84', { plane: degrees, isNorthFirst: false, extent: world }],
  ['EPSG:2180', { plane: nationalGrid, isNorthFirst: true, extent: nationalExtent }],
  [
    'EPSG:32633',
    { plane: utmZone, isNorthFirst: false, extent: { west: 12, south: 0, east: 18, north: 84 } },
  ],
  ['EPSG:3035', { plane: europeanGrid, isNorthFirst: true, extent: europe }],
]);

/** The smallest upright box around an area of the world. */
export function projectBox({ project }: Plane, { west, south, east, north }: Box): Box {
  const points = Array.from({ length: 17 }, (_, step) => {
    const lng = west + ((east - west) * step) / 16;
    const lat = south + ((north - south) * step) / 16;
    return [project(lng, south), project(lng, north), project(west, lat), project(east, lat)];
  }).flat();
  const easts = points.map(([east]) => east);
  const norths = points.map(([, north]) => north);
  return {
    west: Math.min(...easts),
    south: Math.min(...norths),
    east: Math.max(...easts),
    north: Math.max(...norths),
  };
}
