/*
 * Answers WMS requests for capabilities, maps and feature information. The version is settled
 * first, because it decides the names of parameters, the axis order of the box and the form of
 * error reports. Maps and feature information share the readers of view and layers, which check
 * their input and throw an OgcError at the first fault. The entry point turns such errors into a
 * report and lets other errors through to its caller.
 */
import { flatten, type Layer, rootLayer } from './map/layers';
import type { View } from './map/painting';
import { drawPicture, pictureFormats } from './map/pictures';
import { systems } from './map/planes';
import { OgcError, Parameters } from './ogc';
import { type Answer, escapeXml, type Service } from './service';
import { describeService, largestSide, type WmsVersion } from './wms-capabilities';
import { formatFeatures, infoFormats } from './wms-feature-info';

const mostTurns = 20;
/**
 * A Map keeps the last of equal keys, so names have to be unique across the whole tree for each
 * layer to be reachable.
 */
const layersByName = new Map(flatten(rootLayer).map((layer) => [layer.name, layer]));

/** The maps as a web map service, versions 1.1.1 and 1.3.0. */
export const answerWms: Service = async ({ query, address }) => {
  const parameters = new Parameters(query);
  const asked = parameters.find('VERSION') || '1.3.0';
  // Compared as text, which settles on a version spoken here: 1.1.0 is answered as 1.1.1, and
  // 1.4.0 as 1.3.0.
  const version: WmsVersion = asked < '1.3.0' ? '1.1.1' : '1.3.0';
  try {
    const request = parameters.require('REQUEST').toLowerCase();
    if (request === 'getcapabilities') return describeService(version, `${address}/wms?`);
    // The await is needed for the catch below to see errors; a bare promise would leave the try
    // block before it is rejected.
    if (request === 'getmap') return await drawMap(parameters, version);
    if (request === 'getfeatureinfo') return describeFeatures(parameters, version);
    throw new OgcError('OperationNotSupported', `There is no request ${request}`);
  } catch (error) {
    if (error instanceof OgcError) return report(error, version);
    throw error;
  }
};

async function drawMap(parameters: Parameters, version: WmsVersion): Promise<Answer> {
  const view = readView(parameters, version);
  const layers = readLayers(parameters.require('LAYERS'));
  if (parameters.list('STYLES').some((style) => style !== 'default')) {
    throw new OgcError('StyleNotDefined', 'The layers have no style but default');
  }
  const type = parameters.require('FORMAT');
  const format = pictureFormats.get(type);
  if (!format) throw new OgcError('InvalidFormat', `There are no pictures in the format ${type}`);
  // Transparency is granted for png alone; other formats get a background even when TRANSPARENT is
  // TRUE.
  const isTransparent = format === 'png' && parameters.find('TRANSPARENT').toUpperCase() === 'TRUE';
  // Six hexadecimal digits after 0x are taken over, so 0xF7F4EA gives #F7F4EA. A missing or
  // malformed colour is not an error but gives white.
  const [, colour = 'ffffff'] = /^0x([\da-f]{6})$/i.exec(parameters.find('BGCOLOR')) ?? [];
  const background = isTransparent ? undefined : `#${colour}`;
  return { type, body: await drawPicture({ view, layers, format, background }) };
}

function describeFeatures(parameters: Parameters, version: WmsVersion): Answer {
  const view = readView(parameters, version);
  // What lies on top comes first.
  const layers = readLayers(parameters.require('QUERY_LAYERS')).flatMap((layer) =>
    flatten(layer).toReversed(),
  );
  const [x, y] = (version === '1.3.0' ? ['I', 'J'] : ['X', 'Y']).map((name) =>
    Number(parameters.require(name)),
  );
  // Written as a negation so that NaN is refused too, since each comparison with it is false. At a
  // width of 1000, 0 is inside and 1000 is not.
  if (!(x! >= 0 && x! < view.width && y! >= 0 && y! < view.height)) {
    throw new OgcError('InvalidPoint', 'The point lies outside the picture');
  }
  // Layers that cannot be searched are passed over in silence as long as one of those asked for
  // can.
  const queryable = layers.filter(({ find }) => find);
  if (queryable.length === 0) throw new OgcError('LayerNotQueryable', 'The layers know of no features');
  const format = parameters.find('INFO_FORMAT') || infoFormats[0]!;
  if (!infoFormats.includes(format)) {
    throw new OgcError('InvalidFormat', `There are no answers in the format ${format}`);
  }
  // A count that is missing, 0 or not a number becomes 1. It limits each layer by itself, so two
  // layers may give two features.
  const most = Number(parameters.find('FEATURE_COUNT')) || 1;
  const found = queryable.map((layer) => ({ layer, features: layer.find!(view, x!, y!).slice(0, most) }));
  return formatFeatures(format, found);
}

function readLayers(names: string): Layer[] {
  // The order asked for is kept, and one unknown name refuses the whole request.
  return names.split(',').map((name) => {
    const layer = layersByName.get(name);
    if (!layer) throw new OgcError('LayerNotDefined', `There is no layer ${name}`);
    return layer;
  });
}

function readView(parameters: Parameters, version: WmsVersion): View {
  const [systemName, systemFault] = version === '1.3.0' ? ['CRS', 'InvalidCRS'] : ['SRS', 'InvalidSRS'];
  const code = parameters.require(systemName!);
  const system = systems.get(code.toUpperCase());
  if (!system) throw new OgcError(systemFault, `There are no maps in ${code}`);

  const numbers = parameters.require('BBOX').split(',').map(Number);
  // Version 1.3.0 keeps the axis order of the reference system, 1.1.1 always writes east before north.
  const isNorthFirst = version === '1.3.0' && system.isNorthFirst;
  // Puts a north-first box in the order west, south, east, north: 48.8,2.3,48.9,2.4 becomes 2.3,
  // 48.8, 2.4, 48.9.
  const [west, south, east, north] = isNorthFirst ? [1, 0, 3, 2].map((index) => numbers[index]!) : numbers;
  // Too few numbers leave some sides undefined above, so the count has to be checked before the
  // sides are used. A box of no width or height is refused as well.
  if (numbers.length !== 4 || !numbers.every(Number.isFinite) || west! >= east! || south! >= north!) {
    throw new OgcError(undefined, 'BBOX needs the lower corner and a greater upper one');
  }
  // A plane without a period does not repeat, so Infinity lifts the limit for it.
  if (east! - west! > mostTurns * (system.plane.period ?? Infinity)) {
    throw new OgcError(undefined, `BBOX goes at most ${mostTurns} times around the world`);
  }
  const [width, height] = ['WIDTH', 'HEIGHT'].map((name) => Number(parameters.require(name)));
  // Whole numbers only, and bounded above, so that a request cannot ask for a picture of any size.
  if (![width, height].every((side) => Number.isInteger(side) && side! > 0 && side! <= largestSide)) {
    throw new OgcError(undefined, `WIDTH and HEIGHT go from 1 to ${largestSide}`);
  }
  const box = { west: west!, south: south!, east: east!, north: north! };
  return { plane: system.plane, box, width: width!, height: height! };
}

/** As real servers do, with status 200. */
function report({ code, message }: OgcError, version: WmsVersion): Answer {
  // Faults without a code, such as a bad BBOX, leave out the attribute. The message may repeat
  // text from the request and therefore has to be escaped.
  const exception = `<ServiceException${code ? ` code="${code}"` : ''}>\n${escapeXml(message)}\n</ServiceException>`;
  const declaration = `<?xml version='1.0' encoding="UTF-8" standalone="no" ?>`;
  // Each version has its own media type and its own way to name the schema: a DTD here, namespaces
  // below.
  if (version === '1.1.1') {
    return {
      type: 'application/vnd.ogc.se_xml; charset=UTF-8',
      body: `${declaration}
<!DOCTYPE ServiceExceptionReport SYSTEM "http://schemas.opengis.net/wms/1.1.1/exception_1_1_1.dtd">
<ServiceExceptionReport version="1.1.1">
${exception}
</ServiceExceptionReport>`,
    };
  }
  return {
    type: 'text/xml; charset=UTF-8',
    body: `${declaration}
<ServiceExceptionReport version="1.3.0" xmlns="http://www.opengis.net/ogc" xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance" xsi:schemaLocation="http://www.opengis.net/ogc http://schemas.opengis.net/wms/1.3.0/exceptions_1_3_0.xsd">
${exception}
</ServiceExceptionReport>`,
  };
}
