/*
 * Supplies two coordinate system records and turns them into ready map systems for tests. The
 * records have the shape of configuration assets, so a test can also feed them to a store and let
 * the CRS manager find them by itself.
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

export function mapCrs(base: string, fixedAxes?: CrsDefinition['fixedAxes']): MapSpaceCRS {
  // The base must match a record's code exactly. Aliases are not resolved here, and an unlisted
  // code leaves crsInfo undefined.
  const crsInfo = crsAssets.find(({ code }) => code === base);
  // Without fixedAxes no order is forced on the system; passing 'enu' asks for the same record
  // with its axes in that order.
  return crsFactory.create({
    definition: { type: 'mapCrs', version: '1.0.0', crsInfo },
    crsCodeDef: { base, fixedAxes },
  }) as MapSpaceCRS;
}
