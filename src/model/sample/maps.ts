/*
 * Sets out what a user can open: workspaces, the views within them and the coordinate systems
 * those views use. A workspace lists legends, camera positions and map compositions by id, and a
 * composition pairs one legend with one camera position. Camera positions refer to coordinate
 * systems by code, not by id. All these links are plain strings to the compiler; sample.test.ts
 * checks that their targets exist.
 */
import type { Sample } from './document';

/**
 * The axis order "enu" puts east first, so [15, 52] means longitude 15, latitude 52, although
 * EPSG:4326 itself puts latitude first.
 */
const geographic = { base: 'EPSG:4326', fixedAxes: 'enu' } as const;
/**
 * Spread last into each camera position, so it overrides a pitch, roll or yaw written above it in
 * the same record.
 */
const level = { pitch: 0, roll: 0, yaw: 0 };

/**
 * Each active id also stands in the matching list of its own workspace. Keep that by hand: the
 * tests only check that the id exists somewhere in the document.
 */
export const workspaces: Sample['workspaces'] = [
  {
    id: 'world',
    name: 'World',
    legends: ['world'],
    cameraPositions: ['europe', 'europe-geographic', 'country-grid'],
    mapCompositions: ['world'],
    activeLegends: { main: 'world' },
    activeCameraPositions: { main: 'europe' },
  },
  {
    id: 'harbour',
    name: 'Harbour inspection',
    legends: ['harbour', 'world'],
    cameraPositions: ['harbour', 'country-grid'],
    mapCompositions: ['harbour', 'world'],
    searchables: ['hydrants', 'stored-hydrants', 'berths', 'addresses', 'aerial-images'],
    activeLegends: { main: 'harbour' },
    activeCameraPositions: { main: 'harbour' },
    activeSearches: { main: ['hydrants', 'stored-hydrants'] },
  },
];

/**
 * Read as zoom/column/row, tile 3/4/2 covers longitudes 0 to 45 and latitudes of about 41 to 66.5,
 * which takes in the "europe" position at 15, 52.
 */
export const mapCompositions = (base: string): Sample['mapCompositions'] => [
  {
    id: 'world',
    name: 'World',
    legend: 'world',
    cameraPosition: 'europe',
    iconUrl: `${base}/tiles/3/4/2.png`,
  },
  { id: 'harbour', name: 'Harbour inspection', legend: 'harbour', cameraPosition: 'harbour' },
];

/**
 * The system of the coordinates need not be the one displayed: "country-grid" is given in degrees
 * and shown in EPSG:2180. "harbour" is given in Web Mercator metres, at about 18.6° east and
 * 54.34° north, and its point is the centre of its bbox: (2_059_000 + 2_083_000) / 2 = 2_071_000.
 */
export const cameraPositions: Sample['cameraPositions'] = [
  {
    id: 'europe',
    name: 'Europe',
    displayCRS: 'EPSG:3857',
    geoPosition: { type: 'point', crsCode: geographic, coords: [15, 52] },
    height: 5_000_000,
    ...level,
  },
  {
    id: 'europe-geographic',
    name: 'Europe in degrees',
    displayCRS: 'EPSG:4326',
    geoPosition: { type: 'point', crsCode: geographic, coords: [15, 52] },
    height: 5_000_000,
    ...level,
  },
  {
    id: 'country-grid',
    name: 'The country in its own grid',
    displayCRS: 'EPSG:2180',
    geoPosition: { type: 'point', crsCode: geographic, coords: [19, 52] },
    height: 1_200_000,
    ...level,
  },
  {
    id: 'harbour',
    name: 'Harbour',
    displayCRS: 'EPSG:3857',
    geoPosition: {
      type: 'point',
      crsCode: { base: 'EPSG:3857', fixedAxes: 'enu' },
      coords: [2_071_000, 7_235_000],
    },
    bbox: {
      envelope: {
        lowerCorner: { type: 'point', crs: 'EPSG:3857', coordinates: [2_059_000, 7_228_000] },
        upperCorner: { type: 'point', crs: 'EPSG:3857', coordinates: [2_083_000, 7_242_000] },
      },
    },
    height: 20_000,
    animationTime: 400,
    ...level,
  },
];

const metre = { name: 'metre', fromMetersRatio: 1 } as const;

/**
 * Axes stand in the order of each system's own definition, with direction 0 for north and 1 for
 * east. Labels can mislead: x points east in EPSG:3857 but north in EPSG:2180. A code used
 * elsewhere in the sample needs its entry here.
 */
export const crses: Sample['crses'] = [
  {
    id: 'degrees',
    name: 'WGS 84',
    code: 'EPSG:4326',
    axes: [
      { direction: 0, label: 'Lat' },
      { direction: 1, label: 'Lon' },
    ],
    wGS84BBox: { north: 90, south: -90, east: 180, west: -180 },
    proj4Config: '+proj=longlat +datum=WGS84 +no_defs',
    isGeographic: true,
    unit: { name: 'DMSH', fromMetersRatio: 0.0174532925199433 },
  },
  {
    id: 'web-mercator',
    name: 'WGS 84 / Pseudo-Mercator',
    code: 'EPSG:3857',
    axes: [
      { direction: 1, label: 'X' },
      { direction: 0, label: 'Y' },
    ],
    wGS84BBox: { north: 85.06, south: -85.06, east: 180, west: -180 },
    proj4Config:
      '+proj=merc +a=6378137 +b=6378137 +lat_ts=0 +lon_0=0 +x_0=0 +y_0=0 +k=1 +units=m +nadgrids=@null +wktext +no_defs',
    isGeographic: false,
    unit: metre,
  },
  {
    id: 'country-grid',
    name: 'ETRF2000-PL / CS92',
    code: 'EPSG:2180',
    axes: [
      { direction: 0, label: 'x' },
      { direction: 1, label: 'y' },
    ],
    wGS84BBox: { north: 55.03, south: 49, east: 24.15, west: 14.14 },
    proj4Config:
      '+proj=tmerc +lat_0=0 +lon_0=19 +k=0.9993 +x_0=500000 +y_0=-5300000 +ellps=GRS80 +towgs84=0,0,0,0,0,0,0 +units=m +no_defs',
    isGeographic: false,
    unit: metre,
  },
];
