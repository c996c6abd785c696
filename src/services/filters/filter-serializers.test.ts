/*
 * Checks the exact XML that both serializers write for a box and for the beginning of a text, and
 * which filters they refuse.
 */
import { expect, test } from 'vitest';
import type { FilterAsset } from '../../model/filters/filter-tree';
import { bboxFilterOf } from './filter-geometries';
import { wfs110FilterSerializer, wfs200FilterSerializer } from './filter-serializers';

const serializers = { '1.1.0': wfs110FilterSerializer, '2.0.0': wfs200FilterSerializer };
/**
 * The upper-case operator replaces the one from `bboxFilterOf` and shows that case does not matter
 * when the writer is chosen.
 */
const box = { ...bboxFilterOf({ box: [10, 50, 11, 51], crsCode: 'EPSG:4326' }), operator: 'BBOX' };
/**
 * The literal stands first, though the XML must name the property first: operands are found by
 * operator. The "&" shows that text is escaped.
 */
const like = {
  operator: 'propertyIsLike',
  operands: [
    { operator: 'literal', value: 'A&B' },
    { operator: 'valueReference', value: 'name' },
  ],
};
/**
 * In the written attribute this is a single backslash.
 */
const signs = 'wildCard="*" singleChar="?" escapeChar="\\"';

test.each([
  [
    '1.1.0',
    box,
    '<ogc:Filter xmlns:ogc="…/ogc"><ogc:BBOX><ogc:PropertyName>geom</ogc:PropertyName><Envelope xmlns="…/gml" srsName="EPSG:4326"><lowerCorner>10 50</lowerCorner><upperCorner>11 51</upperCorner></Envelope></ogc:BBOX></ogc:Filter>',
  ],
  [
    '2.0.0',
    box,
    '<fes:Filter xmlns:fes="…/fes/2.0"><fes:BBOX><fes:ValueReference>geom</fes:ValueReference><gml:Envelope xmlns:gml="…/gml" srsName="EPSG:4326"><gml:lowerCorner>10 50</gml:lowerCorner><gml:upperCorner>11 51</gml:upperCorner></gml:Envelope></fes:BBOX></fes:Filter>',
  ],
  [
    '1.1.0',
    like,
    `<Filter xmlns="…/ogc"><PropertyIsLike ${signs}><PropertyName>name</PropertyName><Literal>A&amp;B*</Literal></PropertyIsLike></Filter>`,
  ],
  [
    '2.0.0',
    like,
    `<fes:Filter xmlns:fes="…/fes/2.0"><fes:PropertyIsLike ${signs}><fes:ValueReference>name</fes:ValueReference><fes:Literal>A&amp;B*</fes:Literal></fes:PropertyIsLike></fes:Filter>`,
  ],
] as const)('version %s writes %j', (version, filter, xml) => {
  const written = serializers[version].serialize(filter as FilterAsset, 'geom');
  // The common start of the namespaces is shortened to keep the expected texts readable; the rest
  // must match to the character.
  expect(written.replaceAll('http://www.opengis.net', '…')).toBe(xml);
});

// Null and undefined fail with different messages. An operator that `encodeFilter` would accept is
// still unsupported here, and a known operator without operands fails on the missing values.
test.each([
  [null, 'ArgumentNull: filter is null.'],
  [undefined, 'InvalidArgument: Invalid filter provided.'],
  [{ ...like, operator: 'propertyIsEqualTo' }, 'Unsupported filter type provided'],
  [{ ...like, operands: [] }, 'InvalidArgument'],
])('%j is refused', (filter, reason) => {
  expect(() => wfs200FilterSerializer.serialize(filter as FilterAsset)).toThrow(reason);
});
