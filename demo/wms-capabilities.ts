/*
 * Writes the capabilities document of the map service for versions 1.1.1 and 1.3.0. One template
 * serves both, and the version decides on the root element, the media type and the way extents are
 * given. The layers are written recursively from the root layer down, each with the same text for
 * its extent. The boxes behind that text are computed once, when the module is loaded.
 */
import { type Layer, rootLayer } from './map/layers';
import { pictureFormats } from './map/pictures';
import { projectBox, systems } from './map/planes';
import { type Answer, escapeXml } from './service';
import { infoFormats } from './wms-feature-info';

export type WmsVersion = '1.1.1' | '1.3.0';

/** The longest side of a picture, in pixels. */
export const largestSide = 4096;

/** What the service offers; the address is the one to which requests are added. */
export function describeService(version: WmsVersion, address: string): Answer {
  // Escaped because the address may contain an ampersand, which would break the attribute.
  const online = `<OnlineResource xmlns:xlink="http://www.w3.org/1999/xlink" xlink:type="simple" xlink:href="${escapeXml(address)}"/>`;
  const operation = (name: string, formats: readonly string[]) => `    <${name}>
${formats.map((format) => `      <Format>${format}</Format>`).join('\n')}
      <DCPType><HTTP><Get>${online}</Get></HTTP></DCPType>
    </${name}>`;
  const is130 = version === '1.3.0';
  const type = is130 ? 'text/xml' : 'application/vnd.ogc.wms_xml';
  const body = `<?xml version='1.0' encoding="UTF-8" standalone="no" ?>
${is130 ? opening130 : opening111}
<Service>
  <Name>${is130 ? 'WMS' : 'OGC:WMS'}</Name>
  <Title>${rootLayer.title}</Title>
  ${online}
${is130 ? `  <MaxWidth>${largestSide}</MaxWidth>\n  <MaxHeight>${largestSide}</MaxHeight>\n` : ''}</Service>
<Capability>
  <Request>
${operation('GetCapabilities', [type])}
${operation('GetMap', [...pictureFormats.keys()])}
${operation('GetFeatureInfo', infoFormats)}
  </Request>
  <Exception>
    <Format>${is130 ? 'XML' : 'application/vnd.ogc.se_xml'}</Format>
  </Exception>
${describeLayer(rootLayer, is130 ? describeExtent130() : describeExtent111())}
</Capability>
</${is130 ? 'WMS_Capabilities' : 'WMT_MS_Capabilities'}>
`;
  return { type: `${type}; charset=UTF-8`, body };
}

/**
 * Both openings leave their root element open; the template in describeService closes it under the
 * matching name, so the two places have to change together.
 */
const opening130 =
  '<WMS_Capabilities version="1.3.0" xmlns="http://www.opengis.net/wms" xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance" xsi:schemaLocation="http://www.opengis.net/wms http://schemas.opengis.net/wms/1.3.0/capabilities_1_3_0.xsd">';
/**
 * The document type leaves the content of VendorSpecificCapabilities to each server, so it is
 * declared here, as empty.
 */
const opening111 = `<!DOCTYPE WMT_MS_Capabilities SYSTEM "http://schemas.opengis.net/wms/1.1.1/WMS_MS_Capabilities.dtd"
 [
 <!ELEMENT VendorSpecificCapabilities EMPTY>
 ]>
<WMT_MS_Capabilities version="1.1.1">`;

/**
 * A layer counts as queryable when it has a find of its own or holds other layers. The extent is
 * handed down unchanged, so each nested layer repeats it in full.
 */
const describeLayer = ({ name, title, layers = [], find }: Layer, extent: string): string => `
<Layer queryable="${find || layers.length > 0 ? 1 : 0}">
  <Name>${name}</Name>
  <Title>${escapeXml(title)}</Title>
${extent}${layers.map((layer) => describeLayer(layer, extent)).join('')}
</Layer>`;

/** All layers show the whole world, in each reference system as far as that goes. */
const extents = [...systems].map(([code, { plane, extent, isNorthFirst }]) => ({
  code,
  isNorthFirst,
  ...projectBox(plane, extent),
}));

/**
 * The schema fixes the order: first the codes, then the geographic box, then the boxes of the
 * systems. In version 1.3.0 minx belongs to the first axis of a system, so where the north comes
 * first it holds the south: a box from -180 to 180 east and -90 to 90 north has a minx of -90 and
 * a miny of -180.
 */
const describeExtent130 = (): string =>
  [
    ...extents.map(({ code }) => `  <CRS>${code}</CRS>`),
    `  <EX_GeographicBoundingBox>
    <westBoundLongitude>-180</westBoundLongitude>
    <eastBoundLongitude>180</eastBoundLongitude>
    <southBoundLatitude>-90</southBoundLatitude>
    <northBoundLatitude>90</northBoundLatitude>
  </EX_GeographicBoundingBox>`,
    ...extents.map(({ code, isNorthFirst, west, south, east, north }) =>
      isNorthFirst
        ? `  <BoundingBox CRS="${code}" minx="${south}" miny="${west}" maxx="${north}" maxy="${east}"/>`
        : `  <BoundingBox CRS="${code}" minx="${west}" miny="${south}" maxx="${east}" maxy="${north}"/>`,
    ),
  ].join('\n');

/**
 * In version 1.1.1 x is the east for every system, so the order of the axes is not consulted and
 * the same box has a minx of -180.
 */
const describeExtent111 = (): string =>
  [
    ...extents.map(({ code }) => `  <SRS>${code}</SRS>`),
    '  <LatLonBoundingBox minx="-180" miny="-90" maxx="180" maxy="90"/>',
    ...extents.map(
      ({ code, west, south, east, north }) =>
        `  <BoundingBox SRS="${code}" minx="${west}" miny="${south}" maxx="${east}" maxy="${north}"/>`,
    ),
  ].join('\n');
