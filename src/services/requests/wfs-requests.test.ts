/*
 * Pins the exact text of GetFeature requests, as address queries and as POST documents, for WFS
 * 1.1.0 and 2.0.0. Whole strings are compared, so a change in the order of keys or attributes
 * fails here too.
 */
import { expect, test } from 'vitest';
import type { FilterAsset } from '../../model/filters/filter-tree';
import { encodeFilter } from '../filters/filter-encoding';
import { bboxFilterOf } from '../filters/filter-geometries';
import { getFeatureDocument, getFeatureQuery } from './wfs-requests';

const box = bboxFilterOf({ box: [10, 50, 11, 51], crsCode: 'EPSG:4326' });
/**
 * The format holds a semicolon, a blank and an equals sign, so that the escaping shows. There is
 * no prefix, namespace or limit, so their keys must be absent.
 */
const bare = { typeName: 'roads', srsName: 'EPSG:4326', outputFormat: 'a; b=c' };
const full = { ...bare, featurePrefix: 't', namespace: 'urn:t', maxFeatures: 25, geometryFieldName: 'shape' };
const named = (value: string): FilterAsset => ({
  operator: 'propertyIsEqualTo',
  operands: [
    { operator: 'valueReference', value: 'name' },
    { operator: 'literal', value },
  ],
});
const middle = 'OUTPUTFORMAT=a%3B%20b%3Dc&SRSName=EPSG%3A4326';

// The binding sign is escaped with its value: "=" becomes %3D for 1.1.0 and "," becomes %2C for
// 2.0.0. encodeURIComponent leaves the parentheses of xmlns(...) as they are.
test.each([
  ['1.1.0', full, `TYPENAME=t%3Aroads&NAMESPACE=xmlns(t%3Durn%3At)&${middle}&maxFeatures=25`],
  ['2.0.0', full, `TYPENAMES=t%3Aroads&NAMESPACES=xmlns(t%2Curn%3At)&${middle}&COUNT=25`],
  ['2.0.0', { ...bare, namespace: 'urn:t' }, `TYPENAMES=roads&NAMESPACES=xmlns(urn%3At)&${middle}`],
  ['1.1.0', bare, `TYPENAME=roads&${middle}`],
])('GET of %s: %#', (version, options, pairs) => {
  expect(getFeatureQuery(version, { ...options, filter: box })).toBe(
    `VERSION=${version}&SERVICE=WFS&REQUEST=GetFeature&${pairs}&BBOX=10%2C50%2C11%2C51%2CEPSG%3A4326`,
  );
});

test('GET carries any filter but a box alone as a document', () => {
  const filter: FilterAsset = { operator: 'and', operands: [box, named('Łódź & #1+')] };
  // URLSearchParams undoes the escaping, so the filter can be compared with the encoder's plain
  // output.
  const query = new URLSearchParams(getFeatureQuery('2.0.0', { ...full, filter }));
  expect(query.get('Filter')).toBe(encodeFilter(filter, { fesVersion: '2.0.0', geometryFieldName: 'shape' }));
  expect(query.has('BBOX')).toBe(false);
});

test.each([
  ['1.1.0', 'http://www.opengis.net/wfs', '1.1.0', 'maxFeatures', 'typeName'],
  ['2.0.0', 'http://www.opengis.net/wfs/2.0', '2.0', 'count', 'typeNames'],
])('POST of %s', (version, namespace, schema, limit, typeName) => {
  const root = `<wfs:GetFeature xmlns:wfs="${namespace}" service="WFS" version="${version}" outputFormat="a; b=c" xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance" xsi:schemaLocation="${namespace} http://schemas.opengis.net/wfs/${schema}/wfs.xsd"`;
  // The literal is given with blanks around it and expected without them, because the finished
  // document is trimmed.
  expect(getFeatureDocument(version, { ...full, filter: named(' Long road ') })).toBe(
    `${root} ${limit}="25"><wfs:Query ${typeName}="t:roads" srsName="EPSG:4326" xmlns:t="urn:t">${encodeFilter(named('Long road'), { fesVersion: version })}</wfs:Query></wfs:GetFeature>`,
  );
  // With a namespace but no prefix, the binding becomes a default xmlns. The markup in the type
  // name must come out escaped.
  expect(getFeatureDocument(version, { ...bare, typeName: '"><x', namespace: 'urn:t' })).toBe(
    `${root}><wfs:Query ${typeName}="&quot;&gt;&lt;x" srsName="EPSG:4326" xmlns="urn:t"></wfs:Query></wfs:GetFeature>`,
  );
});

// A missing filter fails only the GET, as the POST cases above are written without one. An unknown
// version fails in the lookup of its dialect.
test.each([
  [() => getFeatureQuery('1.1.0', bare), 'InvalidArgument: Invalid filter provided.'],
  [() => getFeatureDocument('1.0.0', bare), 'No match was made'],
  [() => getFeatureDocument('2.0.0', { ...full, featurePrefix: 'a b' }), 'InvalidArgument: the prefix'],
])('a request that cannot be written fails: %#', (write, reason) => {
  expect(write).toThrow(reason);
});
