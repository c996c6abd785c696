/*
 * Checks the XML that filters and geometries are written as. The first block runs one table of
 * filters against two filter versions, which differ in prefix, namespace, property element and
 * envelope. Further tests parse the output to look at the nesting of long "or" filters and at the
 * ids of GML 3.2, and the last block calls the geometry writer directly. Most expectations are
 * exact strings, so the order of attributes and namespace declarations counts as well.
 */
import { describe, expect, test } from 'vitest';
import { parseXml } from '../../kernel/xml';
import type { FilterAsset, GeometryRecord } from '../../model/filters/filter-tree';
import { encodeFilter } from './filter-encoding';
import { bboxFilterOf } from './filter-geometries';
import { createGmlWriter } from './gml-writing';

/**
 * Operands follow the order of the object's keys. A key can occur only once, so a filter with two
 * literals, such as configuredRange, has to be written out in full.
 */
const node = (operator: string, leaves: Record<string, unknown>) =>
  ({
    operator,
    operands: Object.entries(leaves).map(([kind, value]) => ({ operator: kind, value })),
  }) as FilterAsset;
/**
 * The literal stands ahead of the reference on purpose: the XML always has the property first, so
 * operands must be found by their operator and not by their place.
 */
const comparing = (operator: string, literal: unknown = 'x') =>
  node(operator, { literal, valueReference: 'name' });
const box = bboxFilterOf({ box: [10, 50, 11, 51.5], crsCode: 'EPSG:4326' });
const gml = 'http://www.opengis.net/gml';
const writeGmlGeometry = createGmlWriter().writeGeometry;
/** As documents write it. */
const configuredRange: FilterAsset = {
  operator: 'propertyIsBetween',
  operands: [
    { operator: 'valueReference', value: 'n' },
    { operator: 'literal', value: '1' },
    { operator: 'literal', value: '9' },
  ],
};

describe.each([
  {
    fesVersion: '1.1.0',
    p: 'ogc',
    declared: 'xmlns:ogc="http://www.opengis.net/ogc"',
    property: 'ogc:PropertyName',
    envelope: `<Envelope xmlns="${gml}" srsName="EPSG:4326"><lowerCorner>10 50</lowerCorner><upperCorner>11 51.5</upperCorner></Envelope>`,
  },
  {
    fesVersion: '2.0.0',
    p: 'fes',
    declared: 'xmlns:fes="http://www.opengis.net/fes/2.0"',
    property: 'fes:ValueReference',
    envelope: `<gml:Envelope xmlns:gml="${gml}" srsName="EPSG:4326"><gml:lowerCorner>10 50</gml:lowerCorner><gml:upperCorner>11 51.5</gml:upperCorner></gml:Envelope>`,
  },
])('a filter of version $fesVersion', ({ fesVersion, p, declared, property, envelope }) => {
  // A predicate repeats the namespace declaration even inside Filter or And, so it is part of each
  // expected piece; the property and literal elements do without it.
  const of = (name: string, content: string, more = '') =>
    `<${p}:${name} ${declared}${more}>${content}</${p}:${name}>`;
  const named = (name: string) => `<${property}>${name}</${property}>`;
  const literal = (text: string) => `<${p}:Literal>${text}</${p}:Literal>`;
  const equal = of('PropertyIsEqualTo', named('name') + literal('x'));
  // Two forms must give this same text: boundaries named by their operators, in whatever order,
  // and two plain literals, of which the first is the lower.
  const range = of(
    'PropertyIsBetween',
    `${named('n')}<${p}:LowerBoundary>${literal('1')}</${p}:LowerBoundary><${p}:UpperBoundary>${literal('9')}</${p}:UpperBoundary>`,
  );
  const point = { type: 'Point', coordinates: [7.5, 51.25], crsCode: 'EPSG:4326' } as const;

  // A "like" literal gets a closing * and so matches beginnings. Its valid escapes stay, while a
  // backslash that escapes nothing is doubled; left single at the end, it would turn the added *
  // into a plain character. A literal of blanks becomes empty, 0 is written as a value, and an
  // "and" or "or" with one operand gives way to that operand.
  test.each<[FilterAsset, string]>([
    ...['EqualTo', 'NotEqualTo', 'LessThan', 'LessThanOrEqualTo', 'GreaterThan', 'GreaterThanOrEqualTo'].map(
      (name): [FilterAsset, string] => [
        comparing(`propertyIs${name}`),
        of(`PropertyIs${name}`, named('name') + literal('x')),
      ],
    ),
    [
      node('propertyIsLike', { valueReference: 'a<b', literal: `A&B<C>"'\`` }),
      of(
        'PropertyIsLike',
        named('a&lt;b') + literal('A&amp;B&lt;C&gt;&quot;&#39;&#96;*'),
        ' wildCard="*" singleChar="?" escapeChar="\\"',
      ),
    ],
    [
      comparing('propertyIsLike', 'a?\\*\\\\b\\c\\'),
      of(
        'PropertyIsLike',
        named('name') + literal('a?\\*\\\\b\\\\c\\\\*'),
        ' wildCard="*" singleChar="?" escapeChar="\\"',
      ),
    ],
    [comparing('propertyIsEqualTo', '  '), of('PropertyIsEqualTo', named('name') + literal(''))],
    [comparing('propertyIsEqualTo', 0), of('PropertyIsEqualTo', named('name') + literal('0'))],
    [node('propertyIsBetween', { upperBoundary: 9, valueReference: 'n', lowerBoundary: '1' }), range],
    [configuredRange, range],
    [box, of('BBOX', named('shape') + envelope)],
    [node('intersects', { literal: point }), of('Intersects', named('shape') + writeGmlGeometry(point))],
    [
      { operator: 'and', operands: [box, { operator: 'or', operands: [comparing('propertyIsEqualTo')] }] },
      of('And', of('BBOX', named('shape') + envelope) + equal),
    ],
    [
      { operator: 'or', operands: [{ operator: 'and', operands: [box] }] },
      of('BBOX', named('shape') + envelope),
    ],
  ])('is written: $0.operator', (filter, xml) => {
    // The intersects filter names no property, so the name shape has to come from
    // geometryFieldName.
    expect(encodeFilter(filter, { fesVersion, geometryFieldName: 'shape' })).toBe(of('Filter', xml));
  });

  test('declares further namespaces ahead of its own, and refuses a prefix that is no name', () => {
    const encode = (namespaces: Record<string, string>) =>
      encodeFilter(comparing('propertyIsEqualTo'), { fesVersion, namespaces });
    // The quotes in a namespace are escaped, since it stands inside an attribute. The predicate
    // within declares only its own prefix again.
    expect(encode({ a: 'urn:a', b: 'urn:"b"' })).toBe(
      `<${p}:Filter xmlns:a="urn:a" xmlns:b="urn:&quot;b&quot;" ${declared}>${equal}</${p}:Filter>`,
    );
    // A prefix becomes part of an attribute name, where nothing can be escaped, so anything but a
    // name is refused.
    expect(() => encode({ 'a="" b': 'urn:a' })).toThrow('InvalidArgument: the prefix');
  });
});

// The first half is the smaller one when the count is odd: 33 gives 16 and 17, 16 gives 8 and 8,
// 17 gives 8 and 9, and 9 gives 4 and 5. Groups of eight or fewer are not divided.
test.each([
  [8, '(8)'],
  [9, '((4)(5))'],
  [33, '(((8)(8))((8)((4)(5))))'],
])('an "or" of %d stands in halves down to eight, in the same order: %s', (count, nested) => {
  const literals = Array.from({ length: count }, (_, index) => `${index}`);
  const operands = literals.map((literal) => comparing('propertyIsEqualTo', literal));
  const root = parseXml(encodeFilter({ operator: 'or', operands }, { fesVersion: '1.1.0' }))!;
  // It is enough to look at the first child, as a group holds either further Or elements or
  // comparisons. A group of comparisons is shown by their number.
  const shapeOf = ({ children }: Element): string =>
    `(${children[0]!.localName === 'Or' ? Array.from(children, shapeOf).join('') : children.length})`;
  expect(shapeOf(root.firstElementChild!)).toBe(nested);
  // Elements are found in document order, so this also shows that none was lost, repeated or moved
  // by the halving.
  const written = Array.from(root.getElementsByTagName('ogc:Literal'), ({ textContent }) => textContent);
  expect(written).toEqual(literals);
});

// NaN counts as a missing literal. One literal is not enough for a range, so its lower boundary is
// reported. Operators are matched by exact case, and constructor must not be taken for a known one
// merely because objects inherit a member of that name.
test.each([
  [comparing('propertyIsEqualTo', Number.NaN), 'InvalidArgument: Expected operands to have operator literal'],
  [comparing('propertyIsBetween'), 'InvalidArgument: Expected operands to have operator lowerBoundary'],
  [comparing('PropertyIsEqualTo'), 'No match was made'],
  [comparing('constructor'), 'No match was made'],
  [node('intersects', {}), 'InvalidArgument: Expected operands to have operator literal'],
])('%j cannot be written', (filter, reason) => {
  expect(() => encodeFilter(filter, { fesVersion: '2.0.0', geometryFieldName: 'shape' })).toThrow(reason);
});

test('in GML 3.2 all geometries of a filter have ids of their own, and the names of that version', () => {
  // The line is closed and has four positions, so it can serve both as a line and as the ring of a
  // polygon.
  const line = [
    [0, 0],
    [9, 0],
    [0, 9],
    [0, 0],
  ];
  const touching = (type: string, coordinates: unknown) =>
    node('intersects', { literal: { type, coordinates, crsCode: 'EPSG:3857' } });
  const operands = [box, touching('MultiLineString', [line]), touching('MultiPolygon', [[line]])];
  const encoding = { fesVersion: '2.0.0', gmlVersion: '3.2', geometryFieldName: 'shape' } as const;
  const filter = parseXml(encodeFilter({ operator: 'or', operands }, encoding))!;
  // Elements without an id yield null, which the filter drops, leaving the bare name without a #
  // sign.
  const written = Array.from(filter.getElementsByTagNameNS(`${gml}/3.2`, '*'), (each) =>
    [each.localName, each.getAttributeNS(`${gml}/3.2`, 'id')].filter(Boolean).join('#'),
  );
  // The ids count on from one geometry to the next, since an id may occur only once in an XML
  // document. The envelope, the ring and the position lists take none.
  expect(written.join(' ')).toBe(
    'Envelope lowerCorner upperCorner MultiCurve#g1 curveMember LineString#g2 posList ' +
      'MultiSurface#g3 surfaceMember Polygon#g4 exterior LinearRing posList',
  );
});

describe('a geometry', () => {
  // The text is shortened for comparison. The first replace acts once, so a namespace or srsName
  // repeated on an inner element would remain and fail the test. The code a&b shows that the
  // attribute is escaped.
  const write = (type: string, coordinates: string) =>
    writeGmlGeometry({ type, coordinates: JSON.parse(coordinates), crsCode: 'a&b' } as GeometryRecord)
      .replace(` xmlns:gml="${gml}" srsName="a&amp;b"`, '…')
      .replaceAll('gml:', '');
  const rings = '[[[0,0],[9,0],[0,9],[0,0]],[[1,1],[2,1],[1,2],[1,1]]]';
  // The parameter may bring an attribute along, as in posList srsDimension="2", so the closing tag
  // is written out separately.
  const boundaries = (list: string) =>
    `<exterior><LinearRing><${list}>0 0 9 0 0 9 0 0</posList></LinearRing></exterior><interior><LinearRing><${list}>1 1 2 1 1 2 1 1</posList></LinearRing></interior>`;

  // The dimension stands on single geometries, and on the positions too when there are three
  // values. Within a MultiPolygon it stands on the position lists instead of the Polygon. An empty
  // MultiPoint has no position to take a dimension from, and -0 is written as 0.
  test.each([
    ['Point', '[1e-7,-0,10]', '<Point… srsDimension="3"><pos srsDimension="3">1e-7 0 10</pos></Point>'],
    ['LineString', '[[0,0],[1,1]]', '<LineString… srsDimension="2"><posList>0 0 1 1</posList></LineString>'],
    [
      'LineString',
      '[[0,0,5],[1,1,6]]',
      '<LineString… srsDimension="3"><posList srsDimension="3">0 0 5 1 1 6</posList></LineString>',
    ],
    ['Polygon', rings, `<Polygon… srsDimension="2">${boundaries('posList')}</Polygon>`],
    ['MultiPoint', '[]', '<MultiPoint…></MultiPoint>'],
    [
      'MultiPoint',
      '[[1,2]]',
      '<MultiPoint…><pointMember><Point srsDimension="2"><pos>1 2</pos></Point></pointMember></MultiPoint>',
    ],
    [
      'MultiLineString',
      '[[[0,0],[1,1]]]',
      '<MultiLineString…><lineStringMember><LineString srsDimension="2"><posList>0 0 1 1</posList></LineString></lineStringMember></MultiLineString>',
    ],
    [
      'MultiPolygon',
      `[${rings}]`,
      `<MultiPolygon…><polygonMember><Polygon>${boundaries('posList srsDimension="2"')}</Polygon></polygonMember></MultiPolygon>`,
    ],
  ])('is written: %s %s', (type, coordinates, xml) => {
    expect(write(type, coordinates)).toBe(xml);
  });

  // Positions are written as one flat run of numbers, so mixed lengths would be misread: 3 + 2 + 3
  // = 8 values could pass for four positions of two. The rule holds across rings too, where each
  // ring may be consistent in itself. Unlike an empty MultiPoint, an empty Polygon or line is
  // refused.
  test.each([
    ['GeometryCollection', '[]', 'No match was made'],
    ['Polygon', '[]', 'InvalidArgument'],
    ['MultiLineString', '[[]]', 'InvalidArgument'],
    ['LineString', '[[0,0,5],[1,1],[2,2,5]]', 'the same number of values'],
    ['Polygon', '[[[0,0,5],[9,0,5],[0,0,5]],[[1,1],[2,1],[1,1]]]', 'the same number'],
    ['Point', 'null', 'InvalidArgument: Expected coordinates type to be an object'],
  ])('is refused: %s %s', (type, coordinates, reason) => {
    expect(() => write(type, coordinates)).toThrow(reason);
  });
});
