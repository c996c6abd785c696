/*
 * Supplies sample CRS records and a builder that sends them through the real factory, so that
 * tests get genuine MapSpaceCRS values without a manager or providers. The two geographic and
 * Mercator records are written out in full, and the projected ones are derived from the second.
 */
import { type CrsAsset, type CrsDefinition, crsFactory, type MapSpaceCRS } from './crs';

/** The records of a configuration document's list "crses" that tests share. */
export const crsAssets: readonly CrsAsset[] = [
  {
    id: 'epsg_4326',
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
    id: 'epsg_3857',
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
    unit: { name: 'metre', fromMetersRatio: 1 },
  },
];

/**
 * Takes the metre unit, the east-first axes and isGeographic: false from the EPSG:3857 record, so
 * that record must stay second in its list.
 */
const projected = (code: string, box: CrsAsset['wGS84BBox'], proj4Config: string): CrsAsset => ({
  ...crsAssets[1]!,
  id: code,
  name: code,
  code,
  wGS84BBox: box,
  proj4Config: `${proj4Config} +ellps=GRS80 +units=m +no_defs`,
});

/** Systems in which meridians and parallels are bent. All have the east first. */
export const projectedCrsAssets: readonly CrsAsset[] = [
  projected('EPSG:32633', { west: 12, south: 0, east: 18, north: 84 }, '+proj=utm +zone=33'),
  projected(
    'EPSG:3035',
    { west: -35.58, south: 24.6, east: 44.83, north: 84.73 },
    '+proj=laea +lat_0=52 +lon_0=10 +x_0=4321000 +y_0=3210000',
  ),
  projected(
    'EPSG:2180',
    { west: 14.14, south: 49, east: 24.15, north: 55.93 },
    '+proj=tmerc +lat_0=0 +lon_0=19 +k=0.9993 +x_0=500000 +y_0=-5300000',
  ),
];

/**
 * The base must be one of the five codes in the two lists. Without fixedAxes the record's first
 * axis decides: 'neu' for EPSG:4326, 'enu' for EPSG:3857. Each call builds a new value, equal to
 * earlier ones by equalsTo but not identical.
 */
export function mapCrs(base: string, fixedAxes?: CrsDefinition['fixedAxes']): MapSpaceCRS {
  const crsInfo = [...crsAssets, ...projectedCrsAssets].find(({ code }) => code === base);
  return crsFactory.create({
    definition: { type: 'mapCrs', version: '1.0.0', crsInfo },
    crsCodeDef: { base, fixedAxes },
  }) as MapSpaceCRS;
}
