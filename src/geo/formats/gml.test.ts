/// <reference types="vite/client" />
import type {
  FeatureCollection as GeoJsonCollection,
  Geometry as GeoJsonGeometry,
  LineString,
} from 'geojson';
import { describe, expect, test, vi } from 'vitest';
import { Turns } from '../../kernel/turns';
import { CoordinatesTransformer } from '../coordinates-transformer';
import { mapCrs } from '../crs.fixture';
import { type Feature, WrappedGeoData } from '../feature';
import { EmptyGeometry } from '../geometry';
import { GeoJsonToInternal, InternalToGeoJson, WfsGeoJsonResponseToInternalTranslator } from './geojson';
import { readGmlInTurns, WfsGml3ToGeoJsonTranslator, WfsGml3ToInternalTranslator } from './gml';
import { writeWkt } from './wkt';

/**
 * Loaded eagerly as raw text, so that fixture can answer at once and the test tables below can use
 * it while they are being built. The keys are the relative paths, which is why fixture puts the
 * folder in front.
 */
const files = import.meta.glob<string>('./fixtures/*', { query: '?raw', import: 'default', eager: true });
const fixture = (name: string): string => files[`./fixtures/${name}`]!;
const northEast = mapCrs('EPSG:4326');
/**
 * The same CRS with its axis order stated. Tests that compare coordinates with the numbers in
 * their GML pass this one, so that the numbers come out in the order in which they were written.
 */
const eastNorth = mapCrs('EPSG:4326', 'enu');
const read = (source: unknown): Feature[] => WfsGml3ToInternalTranslator(source, northEast);
/** Blanks at its end make any answer a large one. */
const readLarge = (source: unknown): Promise<Feature[]> =>
  readGmlInTurns(new Turns(), typeof source === 'string' ? source.padEnd(100_000) : source, northEast);

/** A geometry as its parts, rounded: a server may send a polygon as a multi-polygon of one. */
function partsOf(geometry: GeoJsonGeometry): unknown {
  // Only for geometries with coordinates: a GeometryCollection has none, and rounding would fail
  // on it.
  const { type, coordinates } = geometry as { type: string; coordinates: unknown[] };
  // Goes down through the nested lists to the numbers and keeps six decimals, which hides the
  // small differences that calculation leaves.
  const round = (value: unknown): unknown =>
    Array.isArray(value) ? value.map(round) : Number((value as number).toFixed(6));
  // A single geometry is wrapped as a list of one, so a Polygon with rings R and a MultiPolygon
  // holding just R both become type Polygon with parts [R].
  return {
    type: type.replace('Multi', ''),
    parts: round(type.startsWith('Multi') ? coordinates : [coordinates]),
  };
}

/** A value as a document without types can have it: a text, and nothing for what is missing. */
const asText = (value: unknown): string => String(value ?? '').replace(/Z$/, '');

/**
 * Checks features against the GeoJSON file of a layer, pairing them by their place in the list.
 * The length is compared first, as the loop runs over the features read and would not notice that
 * some are absent.
 */
function expectTruth(features: readonly Feature[], layer: string): void {
  const { features: truth } = JSON.parse(fixture(`${layer}.geojson`)) as GeoJsonCollection;
  expect(features).toHaveLength(truth.length);
  features.forEach((feature, index) => {
    const { geometry, properties } = truth[index]!;
    // Written as GeoJSON first, so that both sides of the comparison have the same form and axis
    // order.
    const [written] = InternalToGeoJson<{ geometry: GeoJsonGeometry }>([feature]);
    expect(partsOf(written!.geometry)).toEqual(partsOf(geometry));
    // The name goes along as the message, to tell which property failed. A null in the truth
    // matches a property that is absent, because asText makes both an empty text.
    for (const [name, value] of Object.entries(properties!)) {
      expect(asText(feature.getProperties()[name]), name).toBe(asText(value));
    }
    // The other direction: a feature may lack names that the truth has, but must not bring names
    // of its own.
    expect(Object.keys(properties!)).toEqual(expect.arrayContaining(Object.keys(feature.getProperties())));
  });
}

describe('recorded answers hold the features of their source', () => {
  // Four file patterns times three layers give twelve cases, and both the direct reader and the
  // one that works in turns must arrive at the same truth.
  test.each(
    ['wfs-1.1.0-%.xml', 'wfs-2.0.0-%.xml', 'file-gml-3.1.1-%.gml', 'file-gml-3.2-%.gml'].flatMap((name) =>
      ['parcels', 'roads', 'hydrants'].map((layer) => [name.replace('%', layer), layer] as const),
    ),
  )('%s', async (name, layer) => {
    expectTruth(read(fixture(name)), layer);
    expectTruth(await readLarge(fixture(name)), layer);
  });

  // These files have their coordinates in EPSG:3857, while the truth is in degrees. They are read
  // in their own CRS and transformed afterwards, so this also covers the way from reader to
  // transformer.
  test.each(['wfs-1.1.0-parcels-3857.xml', 'wfs-2.0.0-parcels-urn-3857.xml'])('%s', async (name) => {
    const mercator = mapCrs('EPSG:3857');
    const features = WfsGml3ToInternalTranslator(fixture(name), mercator);
    const wrapped = new WrappedGeoData(mercator, features, 'internal');
    expectTruth(
      (await new CoordinatesTransformer().transformGeometry(wrapped, northEast)).getValue(),
      'parcels',
    );
  });

  test('wfs-2.0.0-parcels.json', () => {
    const translator = WfsGeoJsonResponseToInternalTranslator(GeoJsonToInternal);
    // GeoJSON has longitude first, whatever the CRS has by itself.
    expectTruth(translator(fixture('wfs-2.0.0-parcels.json'), eastNorth), 'parcels');
  });

  // An empty collection is a proper answer and gives an empty list, unlike the failures below,
  // which throw.
  test('none for an empty collection', () => {
    expect(read(fixture('wfs-1.1.0-empty.xml'))).toEqual([]);
  });
});

describe('an answer that holds no features but a failure', () => {
  // The last value is a part of the expected message. A report is quoted by its text, or by its
  // exceptionCode when it has none; an XML page that is no report is quoted by its content; what
  // the parser cannot read is named as not valid XML.
  test.each([
    ['an exception report', fixture('wfs-1.1.0-exception.xml'), "TYPENAME 'nothing' doesn't exist"],
    ['one of another version', fixture('wfs-2.0.0-exception.xml'), "TYPENAME 'nothing' doesn't exist"],
    ['a map service report', fixture('wms-1.3.0-exception.xml'), 'Invalid layer(s) given'],
    ['a report without text', '<ExceptionReport><Exception exceptionCode="Busy"/></ExceptionReport>', 'Busy'],
    [
      'a report at the end of a truncated answer',
      '<FeatureCollection><truncatedResponse><ExceptionReport><Exception><ExceptionText>Out of time</ExceptionText></Exception></ExceptionReport></truncatedResponse></FeatureCollection>',
      'Out of time',
    ],
    [
      'a page that is XML',
      '<html xmlns="http://www.w3.org/1999/xhtml"><title>Sign in</title></html>',
      'Sign in',
    ],
    ['an answer that broke off', fixture('wfs-1.1.0-roads.xml').slice(0, 2000), 'not valid XML'],
    ['a page', '<!doctype html><title>Sign in</title><p>Welcome', 'not valid XML'],
    ['one without its last tag', fixture('wfs-1.1.0-roads.xml').replace(/<[^<]*$/, ''), 'not valid XML'],
    [
      'one that goes on behind its end',
      `${fixture('wfs-1.1.0-roads.xml')}Warning: out of memory`,
      'not valid XML',
    ],
    ['tags that cross', '<FeatureCollection><member><a></member></a></FeatureCollection>', 'not valid XML'],
    ['an unknown prefix', '<wfs:FeatureCollection/>', 'not valid XML'],
    ['an unknown entity', '<FeatureCollection>&nbsp;</FeatureCollection>', 'not valid XML'],
    ['blanks', ' ', 'not valid XML'],
    ['no text at all', 5, 'InvalidArgument: Invalid source provided'],
  ])('%s', async (_what, source, message) => {
    // The direct reader throws at the call itself, hence the function around it; the other one
    // returns a promise that rejects. Both must give the same message, also for the number 5,
    // which readLarge hands on without padding.
    expect(() => read(source)).toThrow(message);
    await expect(readLarge(source)).rejects.toThrow(message);
  });
});

/** One feature whose geometry is the given GML, in a property of its own. */
const documentOf = (gml: string, more = ''): string =>
  `<wfs:FeatureCollection xmlns:wfs="http://www.opengis.net/wfs" xmlns:gml="http://www.opengis.net/gml" xmlns:a="urn:a"
    xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance"><gml:featureMembers><a:thing><a:shape>${gml}</a:shape>${more}</a:thing></gml:featureMembers></wfs:FeatureCollection>`;
/**
 * The name can be replaced because a segment, a ring and an arc all state their positions in the
 * same posList.
 */
const lineOf = (positions: string, name = 'LineString'): string =>
  `<gml:${name}><gml:posList>${positions}</gml:posList></gml:${name}>`;
const points = '<gml:Point><gml:pos>1 2</gml:pos></gml:Point><gml:Point><gml:pos>3 4</gml:pos></gml:Point>';

describe('a geometry', () => {
  // Each row has GML and the WKT expected from it. In the first, srsDimension decides: without it
  // the six values would be read as the three positions 1 2, 3 4 and 5 6. In the second, each pos
  // has its size by its own number of values.
  test.each([
    [
      'with heights told by the outer element',
      '<gml:LineString srsDimension="3"><gml:posList>1 2 3 4 5 6</gml:posList></gml:LineString>',
      'LINESTRING Z (1 2 3, 4 5 6)',
    ],
    [
      'of single positions',
      '<gml:LineString><gml:pos>1 2 3</gml:pos><gml:pos>4 5 6</gml:pos></gml:LineString>',
      'LINESTRING Z (1 2 3, 4 5 6)',
    ],
    [
      'in the older writing',
      '<gml:LineString><gml:coordinates>1,2 3,4\n5,6</gml:coordinates></gml:LineString>',
      'LINESTRING (1 2, 3 4, 5 6)',
    ],
    [
      'in the older writing with signs of its own',
      '<gml:LineString><gml:coordinates decimal="," cs=" " ts=";">1,5 2;-3 4e1</gml:coordinates></gml:LineString>',
      'LINESTRING (1.5 2, -3 40)',
    ],
    [
      'of segments that share their ends',
      `<gml:Curve><gml:segments>${lineOf('1 2 3 4', 'LineStringSegment')}${lineOf('3 4 5 6', 'LineStringSegment')}</gml:segments></gml:Curve>`,
      'LINESTRING (1 2, 3 4, 5 6)',
    ],
    [
      'of one patch',
      `<gml:Surface><gml:patches><gml:PolygonPatch><gml:exterior>${lineOf('0 0 0 4 4 4 0 0', 'LinearRing')}</gml:exterior></gml:PolygonPatch></gml:patches></gml:Surface>`,
      'POLYGON ((0 0, 0 4, 4 4, 0 0))',
    ],
    [
      'with a ring of curves',
      `<gml:Polygon><gml:exterior><gml:Ring><gml:curveMember>${lineOf('0 0 0 4 4 4')}</gml:curveMember><gml:curveMember>${lineOf('4 4 0 0')}</gml:curveMember></gml:Ring></gml:exterior></gml:Polygon>`,
      'POLYGON ((0 0, 0 4, 4 4, 0 0))',
    ],
    [
      'with all members in one element',
      `<gml:MultiPoint><gml:pointMembers>${points}</gml:pointMembers></gml:MultiPoint>`,
      'MULTIPOINT (1 2, 3 4)',
    ],
    [
      'with an empty member',
      `<gml:MultiCurve><gml:curveMember><gml:LineString/></gml:curveMember><gml:curveMember>${lineOf('1 2 3 4')}</gml:curveMember></gml:MultiCurve>`,
      'MULTILINESTRING ((1 2, 3 4))',
    ],
    [
      'with a member that runs backwards',
      `<gml:CompositeCurve><gml:curveMember>${lineOf('1 2 3 4')}</gml:curveMember><gml:curveMember><gml:OrientableCurve orientation="-"><gml:baseCurve>${lineOf('5 6 3 4')}</gml:baseCurve></gml:OrientableCurve></gml:curveMember></gml:CompositeCurve>`,
      'LINESTRING (1 2, 3 4, 5 6)',
    ],
    [
      'inside a record',
      '<a:Address><a:place><gml:Point><gml:pos>1 2</gml:pos></gml:Point></a:place></a:Address>',
      'POINT (1 2)',
    ],
    [
      'of several kinds',
      `<gml:MultiGeometry><gml:geometryMembers>${points}</gml:geometryMembers><gml:geometryMember>${lineOf('1 2 3 4')}</gml:geometryMember></gml:MultiGeometry>`,
      'GEOMETRYCOLLECTION (POINT (1 2), POINT (3 4), LINESTRING (1 2, 3 4))',
    ],
  ])('%s', (_what, gml, wkt) => {
    const [feature] = WfsGml3ToGeoJsonTranslator(documentOf(gml), eastNorth);
    expect(writeWkt(feature!.geometry!)).toBe(wkt);
  });

  // No geometry, an empty one, an empty ring property, an empty list and an empty pos all end as
  // EmptyGeometry, not as an exception.
  test.each([
    '',
    '<gml:MultiSurface/>',
    '<gml:Polygon><gml:exterior/></gml:Polygon>',
    `<gml:Polygon><gml:exterior>${lineOf('', 'LinearRing')}</gml:exterior></gml:Polygon>`,
    '<gml:Point><gml:pos/></gml:Point>',
  ])('without positions is none: %j', (gml) => {
    // Keeps the expected warning out of the test output and counts it: exactly one for the
    // feature.
    const log = vi.spyOn(console, 'warn').mockImplementation(() => {});
    expect(read(documentOf(gml))[0]!.getGeometry()).toBe(EmptyGeometry);
    expect(log).toHaveBeenCalledOnce();
    log.mockRestore();
  });

  // The counts follow from 72 corners for a full turn. The Arc has two quarter turns of 18 corners
  // each, plus its first position: 37. Two such arcs give 1 + 36 + 36 = 73. In the third row the
  // arc ends where it starts, so it is a full circle with its middle opposite. The Circle returns
  // to its first position by a half turn of 36: 1 + 18 + 18 + 36 = 73.
  test.each([
    ['Arc', '5000002 7 5000001 8 5000000 7', 37],
    ['ArcString', '5000002 7 5000001 8 5000000 7 5000001 6 5000002 7', 73],
    ['ArcString', '5000002 7 5000000 7 5000002 7', 73],
    ['Circle', '5000002 7 5000001 8 5000000 7', 73],
  ])('of the segment %s of %s is round', (name, stated, count) => {
    const gml = `<gml:Curve><gml:segments>${lineOf(stated, name)}</gml:segments></gml:Curve>`;
    const { coordinates } = WfsGml3ToGeoJsonTranslator(documentOf(gml), eastNorth)[0]!.geometry as LineString;
    expect(coordinates).toHaveLength(count);
    // The circle has radius 1 around 5000001 7. With a centre that far from zero, a loss of
    // precision in the calculation would show here.
    for (const [x, y] of coordinates) expect(Math.hypot(x! - 5000001, y! - 7)).toBeCloseTo(1, 6);
    // After 18 corners a quarter turn is done, so x is that of the centre.
    expect(coordinates[18]![0]).toBeCloseTo(5000001, 6);
    // Compared exactly, not nearly: stated positions are passed on as they are and not calculated
    // from the angle.
    expect([coordinates[0], coordinates[36]]).toEqual([
      [5000002, 7],
      [5000000, 7],
    ]);
    // A ring closes only if its last position equals its first to the last digit.
    if (count === 73) expect(coordinates[72]).toEqual(coordinates[0]);
  });

  test('comes longitude first as GeoJSON', () => {
    const source = documentOf('<gml:Point><gml:pos>54 18</gml:pos></gml:Point>');
    // No CRS is passed here, and the pair 54 18 comes out turned round.
    expect(WfsGml3ToGeoJsonTranslator(source)[0]!.geometry).toMatchObject({
      coordinates: [18, 54],
    });
  });
});

test('collections inside members are read, with the number of values that their envelopes tell', () => {
  // The comment splits the list into two text nodes, which must be joined before the numbers are
  // counted.
  const road = (name: string) =>
    `<member><Road xmlns="urn:a"><name>${name}</name><line><LineString xmlns="http://www.opengis.net/gml/3.2"><posList>1 2 3 <!-- the pier --> 4 5 6</posList></LineString></line></Road></member>`;
  // The envelope is the only place that states three values. The six numbers of a road would
  // otherwise make three positions of two.
  const bounds = `<description/><boundedBy><g:Envelope xmlns:g="http://www.opengis.net/gml/3.2" srsDimension="3"/></boundedBy>`;
  // One collection lies inside a member, another is empty, and the outer envelope comes only after
  // both. Road a gets its dimension from the inner envelope and road b from the outer one, in
  // document order.
  const source = `<FeatureCollection xmlns="http://www.opengis.net/wfs/2.0"><member><FeatureCollection>${bounds}${road('a')}</FeatureCollection></member><member><FeatureCollection/></member>${bounds}${road('b')}</FeatureCollection>`;
  expect(WfsGml3ToGeoJsonTranslator(source, eastNorth)).toMatchObject(
    ['a', 'b'].map((name) => ({
      properties: { name },
      geometry: {
        coordinates: [
          [1, 2, 3],
          [4, 5, 6],
        ],
      },
    })),
  );
});

test('values are texts as they stand; missing, repeated and nested ones keep their form', () => {
  // Both spellings of a true xsi:nil, "true" and "1", must give null. The code 007 would lose its
  // zeros if it were turned into a number.
  const more = `<a:code>007</a:code><a:note xsi:nil="true"/><a:size xsi:nil="1"/><a:tag>x</a:tag><a:tag>y</a:tag><gml:name>Quay</gml:name>
    <a:owner><a:Person><a:first>Ann</a:first><a:last>Lee</a:last></a:Person></a:owner>`;
  const [feature] = read(documentOf('<gml:Point><gml:pos>1 2</gml:pos></gml:Point>', more));
  expect(feature!.getProperties()).toEqual({
    code: '007',
    note: null,
    size: null,
    tag: ['x', 'y'],
    name: 'Quay',
    owner: { Person: { first: 'Ann', last: 'Lee' } },
  });
});

// Rows are what precedes the root, the property and its value. Comments vanish, CDATA is taken
// literally and a line end of two characters becomes one. nil counts by its namespace, not its
// prefix, so a:nil leaves an empty text. The long row is made of characters that take two code
// units each, which a reader working in pieces must not tear apart, and its last blank has to
// stay.
test.each([
  ['', '<a:v>A &amp; B<!-- no --> &#x141;<![CDATA[<ó>]]>\r\nd</a:v>', 'A & B Ł<ó>\nd'],
  ['', '<a:v xmlns:i="http://www.w3.org/2001/XMLSchema-instance" i:nil="true"/>', null],
  ['', '<a:v a:nil="true"/>', ''],
  ['', '<a:v>\n<gml:TimeInstant> <gml:timePosition>2026</gml:timePosition> </gml:TimeInstant></a:v>', '2026'],
  ['', `<a:v>${'𝄞 '.repeat(10_000)}</a:v>`, '𝄞 '.repeat(10_000)],
  ['<!DOCTYPE x [<!ENTITY town "Gdynia">]>', '<a:v>&town;</a:v>', 'Gdynia'],
])('a text, a large text and an element have the same values: %#', async (start, property, value) => {
  // The start goes before the root element, the only place where XML allows a DOCTYPE.
  const text = start + documentOf('<gml:Point><gml:pos>1 2</gml:pos></gml:Point>', property);
  const element = new DOMParser().parseFromString(text, 'text/xml').documentElement;
  // Three ways to the same feature: the text read directly, the padded text read in turns, and an
  // element parsed beforehand, which readLarge passes on as it is.
  for (const [feature] of [read(text), await readLarge(text), await readLarge(element)]) {
    expect(feature!.getProperties()).toEqual({ v: value });
  }
});

test('a customizer gets each feature and decides the answer', () => {
  // What the customizer returns takes the place of the feature, so the answer is a list of names.
  const names = WfsGml3ToInternalTranslator(
    fixture('wfs-1.1.0-roads.xml'),
    northEast,
    (feature) => feature.getProperties().name,
  );
  expect(names).toEqual(['Quay road', 'Ring']);
});

describe('among other features', () => {
  // Each shape becomes a feature whose n is its index, which lets a test tell which one an outcome
  // belongs to.
  const collectionOf = (envelope: string, ...shapes: string[]): string =>
    `<FeatureCollection xmlns:gml="http://www.opengis.net/gml"><gml:boundedBy><gml:Envelope ${envelope}/></gml:boundedBy>${shapes
      .map((shape, index) => `<member><thing><n>${index}</n><shape>${shape}</shape></thing></member>`)
      .join('')}</FeatureCollection>`;
  const wktOf = (source: string) =>
    WfsGml3ToGeoJsonTranslator(source, eastNorth).map(({ geometry }) => geometry && writeWkt(geometry));

  // The three envelopes tell 3, 2 and nothing, yet the expected result is the same, as the
  // envelope is only a first guess.
  test.each(['srsDimension="3"', 'srsDimension="2"', ''])(
    'each has its own dimension, whatever the envelope says (%s)',
    (envelope) => {
      // Four values fit only size 2 and nine only size 3. Six fit both, so path lengths decide:
      // the second shape is 0.4 long with size 2 but 71.9 with size 3, more than a hundred times
      // as much. The third is 0.2 long with size 3 and 103.4 with size 2. In the last, count
      // settles it: 6 / 3 = 2.
      const shapes = [
        lineOf('18.1 54.1 18.2 54.2'),
        lineOf('18.1 54.1 18.2 54.2 18.3 54.1'),
        lineOf('18.1 54.1 7 18.2 54.2 9'),
        lineOf('18.1 54.1 7 18.2 54.2 9 18.3 54.1 8'),
        '<gml:LineString><gml:posList count="3">1 2 3 4 5 6</gml:posList></gml:LineString>',
      ];
      expect(wktOf(collectionOf(envelope, ...shapes))).toEqual([
        'LINESTRING (18.1 54.1, 18.2 54.2)',
        'LINESTRING (18.1 54.1, 18.2 54.2, 18.3 54.1)',
        'LINESTRING Z (18.1 54.1 7, 18.2 54.2 9)',
        'LINESTRING Z (18.1 54.1 7, 18.2 54.2 9, 18.3 54.1 8)',
        'LINESTRING (1 2, 3 4, 5 6)',
      ]);
    },
  );

  // The reasons differ: three values for size 2, a value that is not finite, eight values for a
  // stated size of 3, a line of a single position, and a segment given by its centre.
  test.each([
    [lineOf('1 2 3'), '"1 2 3" is no list of coordinates'],
    [lineOf('1 2 Infinity 4'), 'is no list of coordinates'],
    [
      '<gml:LineString srsDimension="3"><gml:posList>1 2 3 4 5 6 7 8</gml:posList></gml:LineString>',
      'is no list of coordinates',
    ],
    [lineOf('1 2'), 'LineString is invalid'],
    [
      `<gml:Curve><gml:segments>${lineOf('1 2 3 4', 'LineStringSegment')}<gml:ArcByCenterPoint><gml:pos>3 5</gml:pos><gml:radius>1</gml:radius></gml:ArcByCenterPoint></gml:segments></gml:Curve>`,
      'ArcByCenterPoint',
    ],
  ])('a bad one loses its place and costs nothing else: %#', async (shape, reason) => {
    // Reset because the rows share console.warn, and calls left from an earlier row would spoil
    // the exact comparison at the end.
    const warn = vi
      .spyOn(console, 'warn')
      .mockReset()
      .mockImplementation(() => {});
    const answer = new WrappedGeoData(
      northEast,
      read(collectionOf('', shape, lineOf('1 2 3 4'))),
      'internal',
    );
    // The transformation is part of the test: an empty geometry must pass through it without a
    // second warning.
    const moved = await new CoordinatesTransformer().transformGeometry(answer, mapCrs('EPSG:3857'));
    expect(
      moved.getValue().map((feature) => [feature.getProperties().n, feature.getGeometry().getType()]),
    ).toEqual([
      ['0', 'Empty'],
      ['1', 'LineString'],
    ]);
    // Comparing the whole list of calls allows exactly one warning for reading and transforming
    // together, with the reason in its second argument.
    expect(warn.mock.calls).toEqual([[expect.anything(), expect.stringContaining(reason)]]);
  });
});
