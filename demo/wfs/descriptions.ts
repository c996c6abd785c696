/*
 * Writes the two XML documents by which a client learns about the feature service: its
 * capabilities and the schema of its feature types. Both are built as text from the same
 * featureTypes, formats and reference systems that the rest of the service uses, so a new type or
 * format appears here without a change. The version decides the namespaces and a few element names
 * in the capabilities.
 */
import { mediaKeys } from '../blobs/towns';
import { systems } from '../map/planes';
import { escapeXml } from '../service';
import {
  type FeatureType,
  featureNamespace,
  featurePrefix,
  featureTypes,
  geometryFieldName,
} from './feature-types';
import { declaration, featureFormats, type WfsVersion, wfsNamespaces } from './formats';

export const serviceTitle = 'The world in features';
export const defaultCrs = 'EPSG:4326';
/**
 * Derived from the known systems, so the capabilities list each one once: the default in its own
 * element and the rest here.
 */
export const otherCrses = [...systems.keys()].filter((code) => code !== defaultCrs);

export const owsNamespaces = {
  '1.1.0': 'http://www.opengis.net/ows',
  '2.0.0': 'http://www.opengis.net/ows/1.1',
};

/**
 * The texts are inserted unescaped, which lets a caller wrap finished markup, as is done for the
 * allowed values. Plain text with "&" or "<" must be escaped before.
 */
const each = (name: string, texts: Iterable<string>): string =>
  Array.from(texts, (text) => `<${name}>${text}</${name}>`).join('');

/** What the service offers, and where. */
export function describeService(version: WfsVersion, address: string): string {
  const is200 = version === '2.0.0';
  // The address stands in an attribute, where a bare "&" or quote would break the document.
  const link = `xlink:href="${escapeXml(address)}"`;
  const formats = each('ows:Value', featureFormats.keys());
  const [get, post] = [`<ows:Get ${link}/>`, `<ows:Post ${link}/>`];
  // An operation is offered by GET unless told otherwise. GetFeature takes both methods, as a long
  // filter may not fit into an address, and Transaction takes POST alone.
  const operation = (name: string, methods = get, more = '') =>
    `    <ows:Operation name="${name}">
      <ows:DCP><ows:HTTP>${methods}</ows:HTTP></ows:DCP>${more}
    </ows:Operation>`;
  // Version 2.0.0 writes DefaultCRS and OtherCRS where 1.1.0 writes DefaultSRS and OtherSRS.
  const crs = is200 ? 'CRS' : 'SRS';
  const types = featureTypes.map(
    ({ name, title }) => `    <FeatureType>
      <Name>${featurePrefix}:${name}</Name>
      <Title>${title}</Title>
      ${each(`Default${crs}`, [defaultCrs])}${each(`Other${crs}`, otherCrses)}
      <OutputFormats>${each('Format', featureFormats.keys())}</OutputFormats>
      <ows:WGS84BoundingBox><ows:LowerCorner>-180 -90</ows:LowerCorner><ows:UpperCorner>180 90</ows:UpperCorner></ows:WGS84BoundingBox>
    </FeatureType>`,
  );
  return `${declaration}
<WFS_Capabilities version="${version}" xmlns="${wfsNamespaces[version]}" xmlns:ows="${owsNamespaces[version]}" xmlns:xlink="http://www.w3.org/1999/xlink" xmlns:${featurePrefix}="${featureNamespace}">
  <ows:ServiceIdentification>
    <ows:Title>${serviceTitle}</ows:Title>
    <ows:ServiceType>WFS</ows:ServiceType>
    <ows:ServiceTypeVersion>${version}</ows:ServiceTypeVersion>
  </ows:ServiceIdentification>
  <ows:OperationsMetadata>
${operation('GetCapabilities')}
${operation('DescribeFeatureType')}
${operation('GetFeature', get + post, `\n      <ows:Parameter name="outputFormat">${is200 ? each('ows:AllowedValues', [formats]) : formats}</ows:Parameter>`)}
${operation('Transaction', post)}
  </ows:OperationsMetadata>
  <FeatureTypeList>
${types.join('\n')}
  </FeatureTypeList>
</WFS_Capabilities>
`;
}

/**
 * Gives the GML property type for a geometry: "MultiPolygon" becomes gml:MultiSurfacePropertyType.
 * A further kind of geometry in FeatureType needs an entry here.
 */
const gmlKinds = { Point: 'Point', MultiLineString: 'MultiCurve', MultiPolygon: 'MultiSurface' };

/** The XML schema of feature types. */
export function describeFeatureTypes(types: readonly FeatureType[]): string {
  const definitions = types.map(({ name, geometryType, attributes, hasMedia }) => {
    // Each row is a name, a type and, if needed, further attributes. The rows stand in a sequence,
    // so their order is part of the schema. Booleans are strings, because features carry words
    // such as "yes" and "no"; numbers are integers, so their values must be whole. Media keys may
    // be missing from a feature, whereas the other elements are required.
    const properties = [
      [geometryFieldName, `gml:${gmlKinds[geometryType]}PropertyType`],
      ['id', 'integer'],
      ...Object.entries(attributes).map(([key, { type }]) => [key, type === 'number' ? 'integer' : 'string']),
      ...(hasMedia ? mediaKeys : []).map((key) => [key, 'string', ' minOccurs="0"']),
    ];
    return `  <element name="${name}" type="${featurePrefix}:${name}Type" substitutionGroup="gml:_Feature"/>
  <complexType name="${name}Type"><complexContent><extension base="gml:AbstractFeatureType"><sequence>
${properties.map(([key, type, more = '']) => `    <element name="${key}" type="${type}"${more}/>`).join('\n')}
  </sequence></extension></complexContent></complexType>`;
  });
  return `${declaration}
<schema xmlns="http://www.w3.org/2001/XMLSchema" xmlns:gml="http://www.opengis.net/gml" xmlns:${featurePrefix}="${featureNamespace}" targetNamespace="${featureNamespace}" elementFormDefault="qualified">
  <import namespace="http://www.opengis.net/gml" schemaLocation="http://schemas.opengis.net/gml/3.1.1/base/gml.xsd"/>
${definitions.join('\n')}
</schema>
`;
}
