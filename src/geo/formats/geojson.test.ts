/*
 * Checks how GeoJSON is read into internal objects, how these are written back, and how a feature
 * service's answer is read. A shared table pairs WKT with GeoJSON; it drives the round trips, and
 * later cases take rows from it by index, so moving a row changes what they test. Two CRSs with
 * the same code but different axis orders show whether positions were reordered or merely copied.
 */
import type * as GeoJson from 'geojson';
import { describe, expect, test, vi } from 'vitest';
import { mapCrs } from '../crs.fixture';
import { Feature, FeatureCollection } from '../feature';
import { BoundingBox, EmptyGeometry, GeometryCollection, Point } from '../geometry';
import { GeoJsonToInternal, InternalToGeoJson, WfsGeoJsonResponseToInternalTranslator } from './geojson';
import { readWkt, writeWkt } from './wkt';

/**
 * Written longitude first, a position of this CRS has its first two numbers swapped, while one of
 * `eastNorth` stays as it is.
 */
const northEast = mapCrs('EPSG:4326');
const eastNorth = mapCrs('EPSG:4326', 'enu');

/**
 * Closed, since its last point repeats the first. `ring.slice(1)` runs from [0, 9] to [0, 0] and
 * so serves below as a ring that is not closed.
 */
const ring = [
  [0, 0],
  [0, 9],
  [9, 9],
  [0, 0],
];
const hole = [
  [2, 3],
  [2, 4],
  [3, 4],
  [2, 3],
];
/**
 * Rows 0 and 3 are used by index further down: a point with two numbers and a line whose positions
 * have three.
 */
const shapes: readonly (readonly [wkt: string, geometry: GeoJson.Geometry])[] = [
  ['POINT (18.65 54.35)', { type: 'Point', coordinates: [18.65, 54.35] }],
  ['POINT Z (18.65 54.35 -7)', { type: 'Point', coordinates: [18.65, 54.35, -7] }],
  [
    'MULTIPOINT (1 2, 3 4)',
    {
      type: 'MultiPoint',
      coordinates: [
        [1, 2],
        [3, 4],
      ],
    },
  ],
  [
    'LINESTRING Z (1 2 3, 4 5 6)',
    {
      type: 'LineString',
      coordinates: [
        [1, 2, 3],
        [4, 5, 6],
      ],
    },
  ],
  [
    'MULTILINESTRING ((1 2, 3 4), (5 6, 7 8))',
    {
      type: 'MultiLineString',
      coordinates: [
        [
          [1, 2],
          [3, 4],
        ],
        [
          [5, 6],
          [7, 8],
        ],
      ],
    },
  ],
  ['POLYGON ((0 0, 0 9, 9 9, 0 0), (2 3, 2 4, 3 4, 2 3))', { type: 'Polygon', coordinates: [ring, hole] }],
  [
    'MULTIPOLYGON (((0 0, 0 9, 9 9, 0 0), (2 3, 2 4, 3 4, 2 3)), ((0 0, 0 9, 9 9, 0 0)))',
    { type: 'MultiPolygon', coordinates: [[ring, hole], [ring]] },
  ],
  [
    'GEOMETRYCOLLECTION (POINT (1 2), LINESTRING (1 2, 3 4))',
    {
      type: 'GeometryCollection',
      geometries: [
        { type: 'Point', coordinates: [1, 2] },
        {
          type: 'LineString',
          coordinates: [
            [1, 2],
            [3, 4],
          ],
        },
      ],
    },
  ],
];

test.each(shapes)('%s comes back from its internal form and from its text', (wkt, geometry) => {
  const feature = { type: 'Feature', id: 'a', properties: { wkt }, geometry } as const;
  // The CRS must have east first here. Reading keeps the order of the numbers and writing puts
  // longitude first, so with `northEast` the point 18.65, 54.35 would come back as 54.35, 18.65.
  const [internal] = GeoJsonToInternal(feature, eastNorth);
  // The CRS is named once, on the outermost object; the geometry inside the feature has no `crs`
  // of its own.
  expect(InternalToGeoJson([internal!])).toEqual([
    { ...feature, crs: { type: 'name', properties: { name: 'EPSG:4326' } } },
  ]);
  expect(readWkt(wkt)).toEqual(geometry);
  expect(writeWkt(geometry)).toBe(wkt);
});

describe('InternalToGeoJson', () => {
  test('writes longitude first, in members too, unless it is told not to', () => {
    // Three different numbers show that only the first two change places and that the height stays
    // third.
    const point = new Point(northEast, [54, 18, 7]);
    const collection = new GeometryCollection([point]);
    expect(InternalToGeoJson([point])[0]).toMatchObject({ coordinates: [18, 54, 7] });
    expect(InternalToGeoJson([collection])[0]).toMatchObject({ geometries: [{ coordinates: [18, 54, 7] }] });
    expect(InternalToGeoJson([point], { mapAxes: false })[0]).toMatchObject({ coordinates: [54, 18, 7] });
  });

  test('writes its members in the order in which they are hashed', () => {
    // The second feature has no place, so the collection takes its CRS from the first. It also
    // shows that a missing id and a missing geometry are written as null, not left out.
    const features = [new Feature(new Point(eastNorth, [1, 2]), { b: 1, a: 2 }), new Feature(EmptyGeometry)];
    // Texts are compared because `toEqual` ignores the order of members, and that order is what
    // this test is about.
    expect(JSON.stringify(InternalToGeoJson([new FeatureCollection(features)]))).toBe(
      '[{"features":[{"id":null,"properties":{"b":1,"a":2},"geometry":{"coordinates":[1,2],"type":"Point"},"type":"Feature"},{"id":null,"properties":{},"geometry":null,"type":"Feature"}],"type":"FeatureCollection","crs":{"type":"name","properties":{"name":"EPSG:4326"}}}]',
    );
  });

  test('hands out copies, so that nobody changes a geometry through its GeoJSON', () => {
    const [feature] = GeoJsonToInternal(shapes[3]![1], eastNorth);
    const [written] = InternalToGeoJson<GeoJson.LineString>([feature!]);
    // Changes a number inside a position, the deepest level, so a copy of the outer list alone
    // would not pass.
    written!.coordinates[0]![0] = 99;
    expect(InternalToGeoJson([feature!])[0]).toMatchObject({
      coordinates: [
        [1, 2, 3],
        [4, 5, 6],
      ],
    });
  });

  test('gives customizers both forms', () => {
    const feature = new Feature(EmptyGeometry, {}, 7);
    // The id comes out as '7' because a feature turns its id into text when it is made. The null
    // options stand for the defaults.
    const customizer = (item: Feature, geoJson: GeoJson.Feature) => [item, geoJson.id];
    expect(InternalToGeoJson([feature], null, customizer)).toEqual([[feature, '7']]);
  });

  // The bounding box gets past the check for internal objects, being a geometry, and fails only
  // because GeoJSON has no kind for it.
  test.each([
    [null, 'internalGeoObjectList is a mandatory argument'],
    [{}, 'internalGeoObjectList must be an array'],
    [[{}], 'Specified object is not an internal geometry'],
    [[new BoundingBox(northEast, [1, 2, 3, 4])], 'Cannot serialize internal type BoundingBox to GeoJSON'],
  ])('refuses %o', (list, message) => {
    expect(() => InternalToGeoJson(list as never)).toThrow(message);
  });
});

describe('GeoJsonToInternal', () => {
  // Valid as it stands: a null geometry means a feature without a place. The cases below spoil one
  // member of it at a time.
  const feature = { type: 'Feature', properties: {}, geometry: null };

  test('reads single objects, lists, and members of a collection that do not say what they are', () => {
    // Members of a collection are read as features without a look at their `type`. The same object
    // given on its own would be refused.
    const { type: _type, ...untyped } = feature;
    const [collection] = GeoJsonToInternal(
      { type: 'FeatureCollection', features: [untyped] } as never,
      northEast,
    );
    expect((collection as FeatureCollection).getFeatures()[0]!.getGeometry()).toBe(EmptyGeometry);
    expect(GeoJsonToInternal([], northEast)).toEqual([]);
  });

  // The checks run in a fixed order, and each value has one fault, so its message shows which
  // check found it. A bare null is no argument at all, whereas null in a list is a bad item. A
  // missing geometry is a fault, though a null one is not.
  test.each([
    [null, 'geoJson is undefined'],
    [[null], 'Provided item is not a GeoJsonObject'],
    [{ ...feature, geometry: undefined }, 'A feature must have a geometry property'],
    [{ ...feature, properties: null }, 'A feature properties property must be an object'],
    [{ type: 'FeatureCollection', features: [] }, 'A feature collection must not be empty'],
    [{ type: 'GeometryCollection', geometries: [] }, 'A geometry collection must not be empty'],
    [{ type: 'Circle' }, 'Specified object is not a valid geometry'],
    [{ type: 'Point' }, 'A point must have a coordinates property'],
    [{ type: 'Point', coordinates: ['1', 2] }, 'A point positions must be numbers'],
    [{ type: 'Point', coordinates: [1] }, 'A point must contain at least two positions'],
    [{ type: 'MultiPoint', coordinates: [[1, 2, 3, 4]] }, 'A point cannot contain more than three positions'],
    [{ type: 'LineString', coordinates: [[1, 2]] }, 'A line string must have at least two point coordinates'],
    [
      { type: 'Polygon', coordinates: [ring.slice(1)] },
      'A line ring must have the first and the last point same',
    ],
  ])('refuses %j', (value, message) => {
    expect(() => GeoJsonToInternal(value as never, northEast)).toThrow(`InvalidArgument: ${message}`);
  });
});

describe('a service answer in GeoJSON', () => {
  const translate = WfsGeoJsonResponseToInternalTranslator(GeoJsonToInternal);
  const answer = { features: [{ type: 'Feature', id: 3, properties: {}, geometry: shapes[0]![1] }] };

  test('is read as text or parsed, and customized like any other', () => {
    // The customizer reaches the translator as a further argument after the CRS, and its result
    // replaces the feature that was read.
    const customizer = vi.fn((feature: Feature) => new Feature(feature.getGeometry(), { layer: 'Roads' }));
    expect(translate(JSON.stringify(answer), eastNorth)[0]!.getId()).toBe('3');
    expect(translate(answer, eastNorth, customizer)[0]!.getProperties()).toEqual({ layer: 'Roads' });
    // An answer without features is fine, although a feature collection without any is refused:
    // the features are translated one by one, never as a collection.
    expect(translate({ features: [] }, eastNorth)).toEqual([]);
  });

  test('keeps the other features, and the attributes of a bad one', () => {
    // Silences the warning and records it, so that the test can show that one line tells of all
    // faults.
    const warn = vi
      .spyOn(console, 'warn')
      .mockReset()
      .mockImplementation(() => {});
    // In order: a point without numbers, a multi polygon with one empty polygon, a collection
    // whose sole member is empty, a ring that only goes out and back, a point of nulls, and no
    // geometry. Only the ring and the nulls are faults; the others are empty or missing and lead
    // to no warning.
    const geometries = [
      { type: 'Point', coordinates: [] },
      { type: 'MultiPolygon', coordinates: [[[]], [ring]] },
      { type: 'GeometryCollection', geometries: [{ type: 'LineString', coordinates: [] }] },
      { type: 'Polygon', coordinates: [[ring[0], ring[1], ring[0]]] },
      { type: 'Point', coordinates: [null, null] },
      undefined,
    ];
    // The first feature has null properties, which must be read as none. The others carry their
    // index, by which a feature is recognised even after losing its geometry.
    const features = geometries.map((geometry, id) => ({
      type: 'Feature',
      geometry,
      properties: id === 0 ? null : { id },
    }));
    // The leading null makes the first attempt fail, so the features are repaired and read again.
    // It is dropped before counting, which leaves six.
    const read = translate({ features: [null, ...features] }, eastNorth);
    // The multi polygon stays because only its empty polygon is taken out and the one made of
    // `ring` is left.
    expect(read.map((feature) => feature.getGeometry().getType())).toEqual([
      'Empty',
      'MultiPolygon',
      'Empty',
      'Empty',
      'Empty',
      'Empty',
    ]);
    expect(read[3]!.getProperties()).toEqual({ id: 3 });
    expect(warn.mock.calls).toEqual([[expect.anything(), expect.stringContaining('2 of 6 features')]]);
    // Empty coordinates are no fault, so files may hold them too.
    expect(GeoJsonToInternal(features.slice(1, 3) as never, eastNorth)).toHaveLength(2);
  });

  // Each response fails at a different stage: the XML report before JSON is parsed, the exception
  // list after it, then the empty text and the missing `features`. The last one is translated
  // without complaint, but a bare point gives a geometry, which lacks the methods of a feature.
  test.each([
    [
      '<ServiceExceptionReport><ServiceException>No such layer</ServiceException></ServiceExceptionReport>',
      'No such layer',
    ],
    [{ exceptions: [{ code: 'InvalidParameterValue', text: 'No such type' }] }, 'No such type'],
    ['', 'wfsGeoJsonResponse must be a non-empty string'],
    ['{"message":"down"}', 'wfsGeoJsonResponse.features must be provided'],
    [{ features: [shapes[0]![1]] }, 'geoJsonToInternalTranslator()[0] must have'],
  ])('cannot be %j', (response, message) => {
    expect(() => translate(response, eastNorth)).toThrow(message);
  });
});
