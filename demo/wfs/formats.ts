/*
 * Writes one page of found features as the body of an answer, either as GML or as GeoJSON. The map
 * featureFormats leads from the name of a format to its writer, and both writers take the same
 * Found. Each has the geometry of a feature brought onto the plane of the reference system by
 * partsOn, then rounded and ordered by positionsOf. They part ways over the axes: GML follows the
 * reference system, GeoJSON puts the east first.
 */
import type { ReferenceSystem } from '../map/planes';
import type { Shape } from '../map/shapes';
import { escapeXml } from '../service';
import {
  type Feature,
  type FeatureType,
  featureNamespace,
  featurePrefix,
  geometryFieldName,
  type Part,
  partsOn,
  propertiesAt,
} from './feature-types';

export type WfsVersion = '1.1.0' | '2.0.0';

export const wfsNamespaces = {
  '1.1.0': 'http://www.opengis.net/wfs',
  '2.0.0': 'http://www.opengis.net/wfs/2.0',
};
export const declaration = '<?xml version="1.0" encoding="UTF-8"?>';

/** One page of what matched a request. */
export interface Found {
  readonly version: WfsVersion;
  readonly type: FeatureType;
  readonly features: readonly Feature[];
  /**
   * Counted before paging, so it can exceed the length of features, which hold just the page.
   */
  readonly matched: number;
  readonly srsName: string;
  readonly system: ReferenceSystem;
  /** The demo's own. */
  readonly address: string;
}

/** To about a metre in degrees, and a centimetre in metres. */
function positionsOf({ points }: Shape, { plane, isNorthFirst }: ReferenceSystem): number[][] {
  // In degrees 21.0123456 becomes 21.01235; on a plane in metres 500000.126 becomes 500000.13.
  const factor = plane.name === 'degrees' ? 1e5 : 1e2;
  const at = (index: number) => Math.round(points[index]! * factor) / factor;
  // The points are a flat list of east and north by turns, so position i starts at index 2 * i.
  // The list 14, 52 becomes the position 52, 14 where the north comes first.
  return Array.from({ length: points.length / 2 }, (_, i) =>
    isNorthFirst ? [at(2 * i + 1), at(2 * i)] : [at(2 * i), at(2 * i + 1)],
  );
}

function toGml({ version, type, features, matched, srsName, system, address }: Found): string {
  const gml = (name: string, content: string, attributes = '') =>
    `<gml:${name}${attributes}>${content}</gml:${name}>`;
  const own = (name: string, content: string, attributes = '') =>
    `<${featurePrefix}:${name}${attributes}>${content}</${featurePrefix}:${name}>`;
  const list = (name: string, shape: Shape) => gml(name, positionsOf(shape, system).flat().join(' '));
  const line = ([shape]: Part) => gml('curveMember', gml('LineString', list('posList', shape!)));
  // The first ring of a part is its outline, and the rings after it are holes.
  const ring = (shape: Shape, index: number) =>
    gml(index === 0 ? 'exterior' : 'interior', gml('LinearRing', list('posList', shape)));
  const polygon = (rings: Part) => gml('surfaceMember', gml('Polygon', rings.map(ring).join('')));
  const named = ` srsName="${escapeXml(srsName)}"`;
  // A point is taken from the first shape of the first part, so a feature without parts would
  // throw here. The caller has to leave such features out beforehand, as getFeature does.
  const writeGeometry = {
    Point: (parts: readonly Part[]) => gml('Point', list('pos', parts[0]![0]!), named),
    MultiLineString: (parts: readonly Part[]) => gml('MultiCurve', parts.map(line).join(''), named),
    MultiPolygon: (parts: readonly Part[]) => gml('MultiSurface', parts.map(polygon).join(''), named),
  }[type.geometryType];

  const is200 = version === '2.0.0';
  const member = is200 ? 'wfs:member' : 'gml:featureMember';
  const members = features.map((feature) => {
    const properties = propertiesAt(type, feature, address);
    const geometry = own(geometryFieldName, writeGeometry(partsOn(system.plane, type, feature)));
    const values = Object.entries(properties).map(([name, value]) => own(name, escapeXml(String(value))));
    const id = ` gml:id="${type.name}.${properties.id}"`;
    return `<${member}>${own(type.name, geometry + values.join(''), id)}</${member}>\n`;
  });
  // Version 1.1.0 tells just the size of the page; how many features matched in all is not passed
  // on to its clients.
  const counts = is200
    ? `numberMatched="${matched}" numberReturned="${features.length}"`
    : `numberOfFeatures="${features.length}"`;
  return `${declaration}
<wfs:FeatureCollection xmlns:wfs="${wfsNamespaces[version]}" xmlns:gml="http://www.opengis.net/gml" xmlns:${featurePrefix}="${featureNamespace}" ${counts}>
${members.join('')}</wfs:FeatureCollection>
`;
}

/** The east comes first, whatever the reference system is called. */
function toGeoJson({ type, features, matched, srsName, system, address }: Found): string {
  const eastFirst = { ...system, isNorthFirst: false };
  const written = features.map((feature) => {
    const parts = partsOn(system.plane, type, feature).map((part) =>
      part.map((shape) => positionsOf(shape, eastFirst)),
    );
    // All three forms are built for every feature before one is picked, so even lines and polygons
    // need a first part with a shape in it. A line drops the level of parts, as its coordinates
    // are a list of lines, while a polygon keeps it, as its coordinates are a list of lists of
    // rings.
    const coordinates = { Point: parts[0]![0]![0], MultiLineString: parts.flat(), MultiPolygon: parts };
    return {
      type: 'Feature',
      id: `${type.name}.${feature.properties.id}`,
      properties: propertiesAt(type, feature, address),
      geometry: { type: type.geometryType, coordinates: coordinates[type.geometryType] },
    };
  });
  const crs = { type: 'name', properties: { name: srsName } };
  return JSON.stringify({ type: 'FeatureCollection', numberMatched: matched, crs, features: written });
}

/** The first is answered when none is asked for. */
export const featureFormats: ReadonlyMap<string, (found: Found) => string> = new Map([
  ['text/xml; subtype=gml/3.1.1', toGml],
  ['application/json', toGeoJson],
]);
