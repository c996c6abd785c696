/*
 * Turns the features found under a point of the map into the body of an answer, as XML, GeoJSON or
 * GML. One table maps each media type to its writer, and both the published list of types and the
 * choice of writer come from it, so a new format needs an entry there and nothing else. The
 * features arrive grouped by layer and are written in the order given.
 */
import type { Feature, Layer } from './map/layers';
import { type Answer, escapeXml } from './service';

interface Found {
  readonly layer: Layer;
  readonly features: readonly Feature[];
}

/**
 * The order of the keys counts: text/xml has to stay first to remain the default.
 */
const formats: Readonly<Record<string, (found: readonly Found[]) => string>> = {
  'text/xml': toXml,
  'application/json': toGeoJson,
  'application/vnd.ogc.gml': toGml,
};

/** The first is answered when none is asked for. */
export const infoFormats: readonly string[] = Object.keys(formats);

/**
 * The format has to be one of infoFormats; any other has no writer, and the call would throw.
 */
export const formatFeatures = (format: string, found: readonly Found[]): Answer => ({
  type: `${format}; charset=UTF-8`,
  body: formats[format]!(found),
});

const declaration = '<?xml version="1.0" encoding="UTF-8"?>';

function toXml(found: readonly Found[]): string {
  const members = found.flatMap(({ layer, features }) =>
    features.map(({ properties }) => {
      const attributes = Object.entries(properties).map(
        ([name, value]) => `<Attribute Name="${escapeXml(name)}">${escapeXml(String(value))}</Attribute>`,
      );
      return `<featureMember>\n<Layer Name="${layer.name}">\n${attributes.join('\n')}\n</Layer>\n</featureMember>`;
    }),
  );
  return [declaration, '<FeatureCollection>', ...members, '</FeatureCollection>'].join('\n');
}

function toGeoJson(found: readonly Found[]): string {
  const features = found.flatMap(({ features }) =>
    features.map(({ properties, point }) => ({
      type: 'Feature',
      properties,
      geometry: point ? { type: 'Point', coordinates: point } : null,
    })),
  );
  return JSON.stringify({ type: 'FeatureCollection', features });
}

function toGml(found: readonly Found[]): string {
  // A layer without hits leaves no element, so finding nothing gives an empty msGMLOutput.
  const layers = found
    .filter(({ features }) => features.length > 0)
    .map(({ layer: { name, title }, features }) => {
      const members = features.map(({ properties, point }) => {
        // Six decimals joined by a comma: [21.01178, 52.22977] becomes 21.011780,52.229770. It
        // serves as both corners of the box, since a point has no extent.
        const corner = point?.map((degrees) => degrees.toFixed(6)).join();
        const bounds = corner
          ? `\t\t\t<gml:boundedBy>
\t\t\t\t<gml:Box srsName="EPSG:4326">
\t\t\t\t\t<gml:coordinates>${corner} ${corner}</gml:coordinates>
\t\t\t\t</gml:Box>
\t\t\t</gml:boundedBy>\n`
          : '';
        const values = Object.entries(properties).map(
          ([key, value]) => `\t\t\t<${key}>${escapeXml(String(value))}</${key}>\n`,
        );
        return `\t\t<${name}_feature>\n${bounds}${values.join('')}\t\t</${name}_feature>\n`;
      });
      return `\t<${name}_layer>\n\t<gml:name>${escapeXml(title)}</gml:name>\n${members.join('')}\t</${name}_layer>\n`;
    });
  return `${declaration}

<msGMLOutput
\t xmlns:gml="http://www.opengis.net/gml"
\t xmlns:xlink="http://www.w3.org/1999/xlink"
\t xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance">
${layers.join('')}</msGMLOutput>
`;
}
