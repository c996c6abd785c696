import geodesic from 'geographiclib-geodesic';
import type { LineString, Polygon, Position } from 'geojson';
import { checkThat, isPlainObject } from '../../kernel/checks';
import type { MeasuredValue } from './units';

/** Lengths and areas on the ellipsoid of WGS 84, of GeoJSON with the longitude first. */

function follow(positions: readonly Position[], path: 'open' | 'closed') {
  const shape = geodesic.Geodesic.WGS84.Polygon(path === 'open');
  for (const [longitude, latitude] of positions) shape.AddPoint(latitude!, longitude!);
  // With a sign: without, a clockwise ring would enclose the rest of the earth.
  return shape.Compute(false, true);
}

export function MeasureLength(line: LineString): MeasuredValue {
  checkThat(isPlainObject(line), 'geoJsonLineString must be provided and must be a plain object');
  checkThat(line.type === 'LineString', "geoJsonLineString.type must be equal 'LineString'");
  checkThat(line.coordinates?.length >= 2, 'geoJsonLineString.coordinates must have at least 2 items');
  return { numberValue: follow(line.coordinates, 'open').perimeter / 1000, unit: 'kilometers' };
}

/** Without its holes. */
export function MeasureArea(polygon: Polygon): MeasuredValue {
  checkThat(isPlainObject(polygon), 'geoJsonPolygon must be a plain object');
  checkThat(polygon.type === 'Polygon', "geoJsonPolygon.type must be equal 'Polygon'");
  checkThat(
    (polygon.coordinates?.[0]?.length ?? 0) >= 3,
    'geoJsonPolygon.coordinates must have exterior ring with at least 3 items',
  );
  const areas = polygon.coordinates.map((ring) => Math.abs(follow(ring, 'closed').area!));
  return { numberValue: areas.reduce((area, hole) => area - hole), unit: 'squareMeters' };
}
