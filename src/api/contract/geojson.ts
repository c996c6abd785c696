/** East first, then north, and perhaps a height. */
export type GeoJsonPosition = number[];

export type GeoJsonGeometry =
  | { type: 'Point'; coordinates: GeoJsonPosition }
  | { type: 'MultiPoint' | 'LineString'; coordinates: GeoJsonPosition[] }
  | { type: 'MultiLineString' | 'Polygon'; coordinates: GeoJsonPosition[][] }
  | { type: 'MultiPolygon'; coordinates: GeoJsonPosition[][][] }
  | { type: 'GeometryCollection'; geometries: GeoJsonGeometry[] };

export interface GeoJsonFeature {
  type: 'Feature';
  id?: string | number | null;
  properties: Record<string, unknown>;
  geometry: GeoJsonGeometry | null;
}

export type GeoJson =
  GeoJsonGeometry | GeoJsonFeature | { type: 'FeatureCollection'; features: GeoJsonFeature[] };

/** A feature as a script receives it: its own copy, in the display CRS, with the east first whatever that CRS is. */
export interface ApiFeature extends GeoJsonFeature {
  id: string | null;
}
