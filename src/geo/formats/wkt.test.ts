/*
 * Covers well-known text both ways, and the plain records that carry it. The first tables feed
 * `readWkt` with spellings it must accept and texts it must refuse; the rest follows records
 * through the translator, down to the fields they lose and the warning for a text that can't be
 * read.
 */
import { describe, expect, test, vi } from 'vitest';
import { mapCrs } from '../crs.fixture';
import { EmptyGeometry, type LineString } from '../geometry';
import { PlainWithWktGeometryToInternalTranslator } from './plain-records';
import { readWkt, writeWkt } from './wkt';

describe('readWkt', () => {
  // The rows cover lower case, a suffix joined to the name or apart from it, signs and exponents,
  // and empty parts, which vanish from the result. Of `M` the third number is dropped, of `ZM`
  // only the fourth.
  test.each([
    [
      'multipoint((1 2),(3 4))',
      [
        [1, 2],
        [3, 4],
      ],
    ],
    ['PointZ(1 2 3)', [1, 2, 3]],
    ['POINT M (1 2 3)', [1, 2]],
    ['POINT ZM (1 2 3 4)', [1, 2, 3]],
    [
      'LINESTRING(1e-3 -2.5, .5 +4)',
      [
        [0.001, -2.5],
        [0.5, 4],
      ],
    ],
    ['POLYGON Z EMPTY', []],
    ['MULTIPOINT (EMPTY, (1 2))', [[1, 2]]],
    [
      'MULTILINESTRING ((1 2, 3 4), EMPTY)',
      [
        [
          [1, 2],
          [3, 4],
        ],
      ],
    ],
    ['MULTIPOLYGON (EMPTY, (EMPTY))', []],
  ])('reads %s', (text, coordinates) => {
    // Only the coordinates are compared; the type isn't.
    expect(readWkt(text)).toMatchObject({ coordinates });
  });

  // In order: no token at all, an unknown name, too few numbers, a word for a number, a missing
  // parenthesis, a token left over, and a list without parentheses.
  test.each([
    '',
    'CIRCLE (1 2)',
    'POINT (1)',
    'POINT (1 x)',
    'POINT (1 2',
    'POINT (1 2) x',
    'LINESTRING 1 2, 3 4',
  ])('answers nothing for %j', (text) => {
    expect(readWkt(text)).toBeUndefined();
  });
});

// The one position with a height makes the whole line `Z`, so `4 5` is written as `4 5 0`.
test('an empty geometry is written as such, and mixed heights are completed', () => {
  expect(writeWkt({ type: 'Polygon', coordinates: [] })).toBe('POLYGON EMPTY');
  expect(
    writeWkt({
      type: 'LineString',
      coordinates: [
        [1, 2, 3],
        [4, 5],
      ],
    }),
  ).toBe('LINESTRING Z (1 2 3, 4 5 0)');
});

describe('a plain record', () => {
  const crs = mapCrs('EPSG:4326', 'enu');
  const options = { geometryFieldName: 'geom', fidName: 'id' };
  // Reads a single record and gives its only feature.
  const read = (record: Record<string, unknown>) =>
    PlainWithWktGeometryToInternalTranslator([record], crs, options)[0]!;

  test('becomes a feature and loses its geometry field', () => {
    const record = { id: 7, name: 'Ring', geom: 'LINESTRING (1 2, 3 4)' };
    const feature = read(record);
    expect([feature.getId(), feature.getProperties()]).toEqual(['7', { id: 7, name: 'Ring' }]);
    expect((feature.getGeometry() as LineString).getCoords()).toEqual([
      [1, 2],
      [3, 4],
    ]);
    // The object passed in is the one that changes, not a copy.
    expect(record).not.toHaveProperty('geom');
  });

  // The collection counts as empty because its only member is dropped on reading. Each call gets a
  // fresh record, since reading deletes the field.
  test.each([null, 'POINT EMPTY', 'GEOMETRYCOLLECTION (POINT EMPTY)'])('may have no place: %j', (geom) => {
    expect(read({ geom }).getGeometry()).toBe(EmptyGeometry);
    expect(read({ geom }).getId()).toBeNull();
  });

  test('loses only its place with an unreadable geometry', () => {
    // Keeps the expected warning off the console and records its arguments for the last check.
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
    const records = [
      { id: 1, geom: 'POINT (1 2)' },
      { id: 2, geom: 'somewhere' },
    ];
    const features = PlainWithWktGeometryToInternalTranslator(records, crs, options);
    // The bad record still becomes a feature in its place in the list, with its other properties,
    // and the good one before it is untouched.
    expect(features.map((feature) => [feature.getGeometry().getType(), feature.getProperties()])).toEqual([
      ['Point', { id: 1 }],
      ['Empty', { id: 2 }],
    ]);
    expect(warn.mock.lastCall?.[1]).toContain('number 2: InvalidArgument: Unsupported geometry type');
  });

  test('needs the name of its geometry field', () => {
    expect(() => PlainWithWktGeometryToInternalTranslator([{}], crs)).toThrow(
      'geometryFieldName must be provided',
    );
    // The same call without options passes here, because an empty list returns before they are
    // checked.
    expect(PlainWithWktGeometryToInternalTranslator([], crs)).toEqual([]);
  });
});
