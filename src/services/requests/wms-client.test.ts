/*
 * Runs taps through the WMS client against a prepared answer, and compares the address that was
 * asked or the features that came back. `tap` lays a case's setting over `usual`, builds the
 * description and the options from it, and awaits first the preparation and then the download. A
 * failure in either rejects the same promise. The refusals at the call and the picture query are
 * tested without `tap`.
 */
import { expect, test } from 'vitest';
import { type Box, EmptyGeometry, type Point } from '../../geo';
import { mapCrs } from '../../geo/crs.fixture';
import { bboxFilterOf } from '../filters/filter-geometries';
import { recorded, withServer } from './requests.fixture';
import { createWmsQuery } from './wms-requests';

/**
 * The box stands in the axis order of `inputCrs`, here the north first, so a case that swaps the
 * axes has to swap the box with them.
 */
const usual = {
  version: '1.3.0',
  formats: ['text/html', 'text/xml', 'application/json'],
  inputCrs: mapCrs('EPSG:4326'),
  box: [47, 8, 48, 9] as Box,
  featureInfoFormat: undefined as string | undefined,
  format: 'internal',
  answer: '<FeatureCollection/>' as unknown,
};

async function tap(setting: Partial<typeof usual>) {
  const { version, formats, inputCrs, box, featureInfoFormat, format, answer } = { ...usual, ...setting };
  // The address brings a query of its own, so the pairs of the request have to be joined to it
  // with "&".
  const getFeatureInfo = { endpoints: { get: 'https://maps.example/wms?map=x' }, parameters: { formats } };
  const serviceMetadata = {
    type: 'wmsServiceMetadata',
    version,
    operationsMetadata: { getFeatureInfo },
    rootLayer: { layers: [] },
  };
  const layer = { type: 'wmsLayer', service: { type: 'wmsService', id: 'maps', serviceMetadata } };
  const source = { type: 'query', filter: bboxFilterOf({ box, crsCode: inputCrs.getCode() }), source: layer };
  const { wmsClient, lastRequest } = withServer(answer);
  const wms = { inputCrs, width: 400, height: 300, imageFormat: 'image/png', maxFeatures: 25 };
  // The fraction of 10.6 must be gone from the query, and the second layer name holds characters
  // that would end or change a value if they were sent as they are.
  const download = await wmsClient(
    { type: 'wmsFeature', x: 10.6, y: 20, queryLayers: ['a:b', 'R&D #1+50%'], source },
    { format, wms: { ...wms, featureInfoFormat } },
  );
  // The path is read after the download has run, because nothing is sent before that.
  return { ...(await download()), path: lastRequest().path };
}

/**
 * The colon and the comma stay as they are, while "&", the space, "#", "+" and "%" are encoded.
 */
const layers = 'a:b,R%26D%20%231%2B50%25';

test.each([
  ['1.3.0', 'CRS', '47,8,48,9&I=10&J=20'],
  ['1.1.1', 'SRS', '8,47,9,48&X=10&Y=20'],
])('a tap on a map in degrees is asked about in version %s', async (version, crsKey, place) => {
  // INFO_FORMAT is text/xml although text/html is preferred by default and listed first. STYLES
  // stays in with an empty value, since an empty list is still a value.
  const expected = `https://maps.example/wms?map=x&VERSION=${version}&SERVICE=WMS&REQUEST=getFeatureInfo&${crsKey}=EPSG:4326&HEIGHT=300&WIDTH=400&LAYERS=${layers}&STYLES=&FORMAT=image/png&BBOX=${place}&QUERY_LAYERS=${layers}&INFO_FORMAT=text/xml&FEATURE_COUNT=25`;
  expect(await tap({ version })).toEqual({ path: expected, results: [], final: true });
  // This is the same place with the east first, so the address has to come out the same.
  const eastFirst = await tap({ version, inputCrs: mapCrs('EPSG:4326', 'enu'), box: [8, 47, 9, 48] });
  expect(eastFirst.path).toBe(expected);
  // EPSG:3857 has the east first by its own definition, so neither version turns the box and its
  // numbers go out as given.
  expect((await tap({ version, inputCrs: mapCrs('EPSG:3857') })).path).toContain('BBOX=47,8,48,9');
});

test.each([
  ['text/xml', recorded('wms-1.3.0-info-plain.xml')],
  ['application/json', JSON.parse(recorded('wms-1.3.0-info.json'))],
  ['geojson', JSON.parse(recorded('wms-1.3.0-info.json'))],
])('an answer in %s tells what is there', async (featureInfoFormat, answer) => {
  // One feature is told by all three formats. Its name and note hold letters beyond ASCII, quotes
  // and markup characters, so a slip in decoding or unescaping would show.
  const { results } = await tap({ formats: [...usual.formats, 'geojson'], featureInfoFormat, answer });
  expect(results.map((feature) => feature.getProperties())).toMatchObject([
    { name: 'Łódź', note: `"Łódź" <&> 'größer' – 768.755 €` },
  ]);
});

test.each([
  [undefined, 'EPSG:4326'],
  [{ properties: { name: 'urn:ogc:def:crs:EPSG::3857' } }, 'EPSG:3857'],
])('places of a JSON answer with the CRS %j are in %s, the east first', async (crs, code) => {
  // The point is 8 east and 47 north, the reverse of the order in the box of the view.
  const features = [{ type: 'Feature', properties: {}, geometry: { type: 'Point', coordinates: [8, 47] } }];
  const { results } = await tap({ formats: ['application/json'], answer: { features, crs } });
  const point = results[0]!.getGeometry() as Point;
  // The coordinates stay untouched. It is the CRS of the point that says how to read them, with
  // its axes fixed to the east first.
  expect([point.getCRS().getDefinition(), point.getCoords()]).toEqual([
    { base: code, fixedAxes: 'enu' },
    [8, 47],
  ]);
});

test('features of a JSON answer carry no id, and no place in a CRS that nobody provides', async () => {
  const geometry = { type: 'Point', coordinates: [8, 47] };
  // Both features carry the id 1, so keeping it would make two different things look like one.
  const features = ['oak', 'road'].map((name) => ({
    type: 'Feature',
    id: 1,
    properties: { name },
    geometry,
  }));
  // The unknown CRS costs the features their place, but neither the tap nor their attributes.
  const answer = JSON.stringify({ features, crs: { properties: { name: 'EPSG:999999' } } });
  const { results } = await tap({ formats: ['application/json'], answer });
  expect(results.map((feature) => [feature.getId(), feature.getGeometry(), feature.getProperties()])).toEqual(
    [
      [null, EmptyGeometry, { name: 'oak' }],
      [null, EmptyGeometry, { name: 'road' }],
    ],
  );
});

/**
 * The first two cases fail while the request is prepared and lack this prefix. The next two fail
 * inside the download, which adds it. The expected text need only be a part of the message.
 */
const failed = 'ConnectionError: Cannot retrive features from WMS service. ';
test.each([
  [{ version: '1.0.0' }, 'InvalidArgument: Cannot convert bbox. Invalid wms version provided'],
  [{ formats: null as never }, 'InvalidState: Invalid WMS servicesMetadata retrieved'],
  [{ formats: ['text/html'] }, `${failed}InvalidArgument: Translation from text/html -> internal`],
  [{ format: 'geojson' }, `${failed}InvalidArgument: The only supported output format is "internal"`],
  [{ formats: ['application/json'], answer: recorded('wms-1.3.0-exception.xml') }, 'Invalid layer(s) given'],
])('a tap fails with its reason: $1', async (setting, reason) => {
  await expect(tap(setting)).rejects.toThrow(reason);
});

// These errors are thrown at once and not through a promise, so the calls are wrapped in functions
// and nothing is awaited.
test('a description or options that lack what a tap needs are refused at the call', () => {
  const { wmsClient } = withServer('');
  const filter = bboxFilterOf({ box: usual.box, crsCode: 'EPSG:4326' });
  const source = { type: 'query', filter, source: { type: 'wmsLayer', service: { type: 'wmsService' } } };
  const description = { type: 'wmsFeature', x: 1, y: 1, queryLayers: [], source };
  expect(() => wmsClient({ ...description, x: '1' as never }, {})).toThrow(
    'InvalidArgument: Invalid queryFsd provided',
  );
  // The description passes here, even with an empty list of layers, so it is the empty options
  // that fail.
  expect(() => wmsClient(description, {})).toThrow('InvalidArgument: Invalid options provided');
});

test.each([
  ['1.3.0', '&TRANSPARENT=TRUE&TIME=now'],
  ['1.1.1', '&TRANSPARENT=TRUE&SLD=s&TIME=now'],
])('a picture is asked for with what version %s knows', (version, ending) => {
  const view = {
    layerNames: ['a'],
    bbox: usual.box,
    width: 1,
    height: 1,
    crsCode: 'c',
    styles: [],
    format: 'f',
  };
  const query = createWmsQuery(version, 'getMap', { ...view, time: 'now', sld: 's', transparent: 'TRUE' });
  // BBOX is the last pair that both query types share, so what follows it are the pairs of
  // "getMap" alone. BGCOLOR and SLDBODY were not given and leave no trace.
  expect(query.split('BBOX=47,8,48,9')[1]).toBe(ending);
});
