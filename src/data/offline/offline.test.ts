/*
 * Tests reading and writing offline tables against a real SQLite database. `beforeAll` adds tables
 * to the installed package: the same shapes without an index, with one and under an awkward name,
 * then loosely typed values and views on them. Reads go through the recordset manager by way of
 * `read`, while the group on statements asks the query provider for SQL and runs or explains it.
 * The tests share one database, so rows that a test adds to a common table have to be gone when it
 * ends.
 */
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { EmptyGeometry, type Point } from '../../geo';
import { GeoJsonToPlainWithWktTranslator, InternalToGeoJson } from '../../geo/formats';
import hydrants from '../../geo/formats/fixtures/hydrants.geojson?raw';
import parcels from '../../geo/formats/fixtures/parcels.geojson?raw';
import roads from '../../geo/formats/fixtures/roads.geojson?raw';
import type { PlainObject } from '../../kernel/checks';
import type { QueryOptions } from '../../services';
import { createDataContext, idsOf, readAll } from '../data.fixture';
import { createOffline } from './compose';
import { type Database, quoteIdentifier } from './database';
import { DbManager } from './db-managers';
import { box, file, installLayers, platform, query, tableOf } from './offline.fixture';

/**
 * Put between double quotes without escaping, this name would end at `odd` and the rest would drop
 * the roads table, which later tests read.
 */
const hostile = 'odd"; DROP TABLE roads; --';
/** Around the box from 10.1, 50.1 to 20.1, 52.1, whose edges an index can't hold exactly. */
const shapes = {
  inside: 'POINT (15 51)',
  'just inside': 'POINT (10.1000000001 51)',
  crossing: 'LINESTRING (0 51, 30 51.5)',
  'half inside': 'LINESTRING (15 51, 30 60)',
  enclosing: 'POLYGON ((0 40, 30 40, 30 60, 0 60, 0 40))',
  'on the edge': 'POINT (10.1 51)',
  touching: 'LINESTRING (15 52.1, 16 60)',
  outside: 'POINT (25 51)',
  'inside with its axes swapped': 'POINT (51 15)',
  empty: 'POINT EMPTY',
  none: null,
};
let database: Database;

beforeAll(async () => {
  database = await installLayers();
  const run = database.executeSql;
  for (const name of ['plain', 'indexed', hostile]) {
    const table = quoteIdentifier(name);
    // The column `minx` has the name of a bound in the index and holds 99, east of the test box. A
    // condition that confused the two would lose the rows it should find. The quote in `si"ze`
    // needs doubling wherever the name is written.
    await run(
      `CREATE TABLE ${table} (fid INTEGER PRIMARY KEY, geom, name TEXT, "si""ze" INTEGER, minx, ref TEXT)`,
    );
    // The fids count from 1 and the sizes from 0 in the order of `shapes`: 'crossing' has fid 3
    // and size 2, 'empty' has 10 and 9. Expectations below rely on this, so a new shape belongs at
    // the end.
    for (const [size, [label, text]] of Object.entries(shapes).entries()) {
      await run(`INSERT INTO ${table} VALUES (NULL, ST_GeomFromText(?), ?, ?, 99, NULL)`, [
        text,
        label,
        size,
      ]);
    }
    // Gets fid 12 and no size, so comparisons on the size pass it over.
    await run(`INSERT INTO ${table} (geom, name) VALUES (x'4750000100000000ff', 'broken')`);
  }
  // These names start with a letter outside ASCII, whose case SQLite's own LIKE doesn't fold.
  await run(`INSERT INTO "indexed" (name) VALUES ('Łódź [x]'), ('Łomża')`);
  // An R-tree keeps its bounds as 32-bit floats and rounds them outwards. It can offer a row that
  // lies just outside a box, so an exact test has to follow.
  await run('CREATE VIRTUAL TABLE rtree_indexed_geom USING rtree(id, minx, maxx, miny, maxy)');
  await run(`INSERT INTO rtree_indexed_geom SELECT fid, ST_MinX(geom), ST_MaxX(geom), ST_MinY(geom), ST_MaxY(geom)
    FROM "indexed" WHERE NOT ST_IsEmpty(geom)`);
  // Numbers and texts side by side, in columns that make neither of the other.
  await run(`CREATE TABLE loose (fid INTEGER PRIMARY KEY, geom, name TEXT, value);
    INSERT INTO loose (name, value) VALUES ('seven', 7), ('text', '7'), ('padded', '007'), ('half', -0.5),
      ('huge', 9007199254740993), ('nearly', 9007199254740992), ('date', '2026-05-01'), ('bytes', x'37'), ('none', NULL);
    CREATE VIEW united AS SELECT fid + 1000 AS fid, geom, name, "si""ze" AS value FROM plain WHERE 0
      UNION SELECT fid + 1000, geom, name, value FROM loose;
    CREATE VIEW renamed AS SELECT fid AS id, geom, name FROM plain`);
  // The test of symbols finds id 7 here and misses id 8.
  await run("CREATE TABLE icons (id INTEGER, symbol_data TEXT); INSERT INTO icons VALUES (7, 'iVBOR')");
}, 60_000);
afterAll(() => new DbManager(platform).closeDatabase(file));

const view = box([50.1, 10.1, 52.1, 20.1]);
const compare = (operator: string, name: string, value: unknown) => ({
  operator: `propertyIs${operator}`,
  operands: [
    { operator: 'valueReference', value: name },
    { operator: 'literal', value },
  ],
});
const all = (operator: 'and' | 'or', ...operands: object[]) => ({ operator, operands });

/**
 * Builds a new data context for each call, on the platform that all of them share. `code` sets the
 * CRS of the delivered features, not that of the filter.
 */
async function read(description: PlainObject, options: QueryOptions = {}, code = 'WGS:84') {
  const { data, models, describe } = createDataContext({}, { platform });
  const crs = await models.crsManager.getCRS(code);
  return readAll(
    await data.recordsetManager.getRecordset(describe(description), { format: 'internal', crs, ...options }),
  );
}
/**
 * Keeps the order in which the features were read, and expectations compare it as well.
 */
const namesIn = async (table: PlainObject, filter: object) =>
  (await read(query(table, filter))).map((feature) => feature.getProperties().name);

describe.each(['plain', 'indexed', hostile])('the table %s', (name) => {
  // Both boxes cover the same area, written in the axis order of their own CRS.
  it.each([
    ['north first', view],
    ['east first', box([10.1, 50.1, 20.1, 52.1], 'CRS:84')],
  ])('answers what meets a box that stands %s', async (_order, filter) => {
    // Shapes that share only the border with the box, 'on the edge' and 'touching', don't count as
    // meeting it. The point 'just inside' is too close to the edge for the index to tell them
    // apart. POINT (51 15) would turn up only if the axes were mixed up.
    const expected = ['inside', 'just inside', 'crossing', 'half inside', 'enclosing'];
    expect(await namesIn(tableOf(name), filter)).toEqual(expected);
  });
});

// The first table has a readable geometry but no column `gid`. The other two have the key, but
// their only geometry can't be read.
it.each([
  ['a key that it lacks', "ST_GeomFromText('POINT (15 51)')", 'gid', 'has no column gid'],
  ['plain well-known binary', `x'0101000000${'00'.repeat(16)}'`, 'fid', 'no geometry of the table'],
  ['surfaces with curves', "x'4750000100000000010c00000000000000'", 'fid', 'no geometry of the table'],
])(
  'a table with %s fails its layer with that reason, and is still searched',
  async (name, geometry, key, reason) => {
    await database.executeSql(`CREATE TABLE "${name}" (fid INTEGER PRIMARY KEY, geom, name TEXT)`);
    const table = tableOf(name, { primaryKeyFieldName: key });
    // The NULL in row 1 is no evidence either way. The check needs a stored geometry, as in row 2,
    // before it calls a table unreadable.
    await database.executeSql(`INSERT INTO "${name}" VALUES (1, NULL, 'other'), (2, ${geometry}, 'well')`);
    // A box asks for a view and so brings on the checks. The comparison by name in the next step
    // doesn't, and finds its row in the same table.
    await expect(namesIn(table, view)).rejects.toThrow(reason);
    expect(await namesIn(table, compare('Like', 'name', 'we'))).toEqual(['well']);
  },
);

it('a table without geometries is an empty layer', async () => {
  // With nothing but NULL there is no geometry that failed to be read, so the answer is an empty
  // list and not an error.
  await database.executeSql(
    'CREATE TABLE fresh (fid INTEGER PRIMARY KEY, geom); INSERT INTO fresh VALUES (1, NULL)',
  );
  expect(await namesIn(tableOf('fresh'), view)).toEqual([]);
});

describe('filters', () => {
  // The bounds are texts on purpose of comparison with a number column: as text '10' sorts before
  // '9' and the range would be empty, as numbers it holds 9 and 10, both ends included.
  const between = {
    operator: 'propertyIsBetween',
    operands: [
      { operator: 'valueReference', value: 'si"ze' },
      { operator: 'lowerBoundary', value: '9' },
      { operator: 'upperBoundary', value: '10' },
    ],
  };

  // `Like` matches from the start of a value and ignores case: 'Ins' finds 'inside' but not 'just
  // inside', which takes '%inside'. In a pattern `_` stands for one character and `%` for a run of
  // them, so 'ł_%a' finds 'Łomża', while `*` and `[` are plain characters. The value with quotes
  // and OR is compared as a whole and equals no name. Excluding fid 2 removes 'just inside'. An
  // `intersects` without operands finds nothing inside an `and`, though it is refused when it
  // stands alone.
  it.each<[object, string[]]>([
    [compare('EqualTo', 'NAME', 'outside'), ['outside']],
    [compare('EqualTo', 'name', "x' OR '1' = '1"), []],
    [compare('Like', 'name', 'Ins'), ['inside', 'inside with its axes swapped']],
    [compare('Like', 'name', 'łÓDź ['), ['Łódź [x]']],
    [compare('Like', 'name', 'ł_%a'), ['Łomża']],
    [compare('Like', 'name', 'ł*'), []],
    [compare('LessThan', 'si"ze', '1'), ['inside']],
    [compare('LessThanOrEqualTo', 'si"ze', '1'), ['inside', 'just inside']],
    [compare('GreaterThan', 'si"ze', '9'), ['none']],
    [compare('GreaterThanOrEqualTo', 'si"ze', '9'), ['empty', 'none']],
    [between, ['empty', 'none']],
    [
      {
        ...between,
        operands: [between.operands[0], ...['9', 10].map((value) => ({ operator: 'literal', value }))],
      },
      ['empty', 'none'],
    ],
    [
      all('and', view, compare('Like', 'name', '%inside'), compare('NotEqualTo', 'fid', '2')),
      ['inside', 'half inside'],
    ],
    [
      all('and', view, all('or', compare('Like', 'name', 'cr'), compare('Like', 'name', 'out'))),
      ['crossing'],
    ],
    [all('or', compare('Like', 'name', 'cr'), compare('Like', 'name', 'out')), ['crossing', 'outside']],
    [all('and', view, { operator: 'intersects', operands: [] }), []],
    [
      box([1_600_000, 6_000_000, 1_700_000, 6_622_000], 'EPSG:3857'),
      ['inside', 'crossing', 'half inside', 'enclosing'],
    ],
  ])('%j finds %j', async (filter, expected) => {
    expect(await namesIn(tableOf('indexed'), filter)).toEqual(expected);
  });

  // A literal meets numbers as a number and texts as a text. So '007' finds the number 7 and the
  // text '007', but not the text '7', and '7.0' differs from the text '7' though not from the
  // number. Under 5 come -0.5 and the texts that sort before '5'. Bytes sort after all texts, and
  // NULL matches nothing, not even `NotEqualTo`. 'huge' is one more than 2 to the power of 53,
  // which a double can't hold, so finding it without 'nearly' needs whole-number precision.
  it.each<[object, string[]]>([
    [compare('EqualTo', 'value', '7'), ['seven', 'text']],
    [compare('EqualTo', 'value', '007'), ['seven', 'padded']],
    [compare('EqualTo', 'value', '9007199254740993'), ['huge']],
    [compare('EqualTo', 'value', '7 m'), []],
    [compare('NotEqualTo', 'value', '7.0'), ['text', 'padded', 'half', 'huge', 'nearly', 'date', 'bytes']],
    [compare('LessThan', 'value', '5'), ['padded', 'half', 'date']],
    [compare('GreaterThan', 'value', '7'), ['huge', 'nearly', 'bytes']],
    [
      {
        operator: 'propertyIsBetween',
        operands: [
          { operator: 'valueReference', value: 'value' },
          { operator: 'lowerBoundary', value: '-1' },
          { operator: 'upperBoundary', value: '7' },
        ],
      },
      ['seven', 'text', 'padded', 'half', 'date'],
    ],
  ])('%j compares numbers as numbers in columns without a type: %j', async (filter, expected) => {
    expect(await namesIn(tableOf('loose'), filter)).toEqual(expected);
    // The view `united` shows the same rows under other fids. Its UNION promises no order, hence
    // the sorting on both sides.
    expect((await namesIn(tableOf('united'), filter)).toSorted()).toEqual(expected.toSorted());
  });

  // The table 'lost' has a CRS in its description but isn't in the database. For 'road' it is the
  // other way: the service contents still name 'roads', so the search for a CRS fails. An empty
  // text counts as no literal.
  it.each<[PlainObject, object, string]>([
    [tableOf('plain'), compare('EqualTo', 'nmae', 'nmae'), 'the table plain has no column nmae'],
    [tableOf('plain'), compare('EqualTo', 'name" OR 1 --', 'x'), 'has no column'],
    [tableOf('plain', { geometryColumnName: 'shape' }), view, 'has no column shape'],
    [tableOf('lost'), view, 'the database has no table lost'],
    [
      tableOf('plain'),
      compare('EqualTo', 'fid', ''),
      'literal and valueReference operators has to be defined',
    ],
    [tableOf('plain'), { operator: 'intersects', operands: [] }, 'Filter type is not supported'],
    [{ ...tableOf('roads'), tableName: 'road' }, view, 'No crs for the table road found'],
  ])('case %# is refused', async (table, filter, text) => {
    await expect(namesIn(table, filter)).rejects.toThrow(text);
  });

  it('joins the filters of all inner queries, and finds a row by its key through them', async () => {
    // The key and the geometry column are spelled in other letters than in the table, and both
    // must still be found.
    const inner = query(tableOf('plain', { primaryKeyFieldName: 'FID', geometryColumnName: 'Geom' }), view);
    const byKey = (id: string) => read(query(inner, compare('EqualTo', 'primaryKeyFieldName', id)));
    // Row 3, 'crossing', meets the box. Row 8, 'outside', exists, but the filter of the inner
    // query holds it back even when it is asked for by key.
    expect([idsOf(await byKey('3')), idsOf(await byKey('8'))]).toEqual([['3'], []]);
    expect(await read(inner, { maxFeatures: 2 })).toHaveLength(2);
    // The box leaves five rows, the pattern three of them, and the key drops 'just inside'. The
    // filter passed to `namesIn` adds one more level on top.
    const nested = query(query(inner, compare('Like', 'name', '%inside')), compare('NotEqualTo', 'fid', '2'));
    expect(await namesIn(nested, compare('Like', 'name', 'half'))).toEqual(['half inside']);
    expect(await namesIn(nested, view)).toEqual(['inside', 'half inside']);
  });
});

describe('rows as features', () => {
  // `parcels_3857` is held to the same source as `parcels`, so its coordinates have to come back
  // from metres to degrees.
  it.each([
    ['hydrants', hydrants],
    ['roads', roads],
    ['parcels', parcels],
    ['parcels_3857', parcels],
  ])('%s are what the file was made from', async (name, source) => {
    // Seven decimals of a degree are about a centimetre. Without rounding, the noise of a
    // projection there and back would fail the comparison.
    const rounded = (value: unknown) =>
      JSON.parse(JSON.stringify(value), (_key, member) =>
        typeof member === 'number' ? +member.toFixed(7) : member,
      );
    const features = InternalToGeoJson(await read(query(tableOf(name), compare('GreaterThan', 'fid', '0'))));
    // `seen` is taken out of the expected properties, and `toMatchObject` lets the features that
    // were read still have it. The id is a text, while the same number stays a number under `fid`.
    const expected = JSON.parse(source).features.map(
      ({ id, geometry, properties: { seen, ...properties } }: PlainObject & { properties: PlainObject }) => ({
        id: `${id}`,
        geometry,
        properties: { fid: id, ...properties },
      }),
    );
    expect(rounded(features)).toMatchObject(rounded(expected));
  });

  it('delivers them in the CRS that is asked for; a place that is missing or unreadable costs only itself', async () => {
    const filter = all('or', ...['none', 'broken', 'inside'].map((name) => compare('EqualTo', 'name', name)));
    // Rows come by fid, so 'inside' with 1 is ahead of 'none' with 11 and 'broken' with 12,
    // whatever the order in the filter.
    const [inside, ...placeless] = await read(query(tableOf('plain'), filter), {}, 'EPSG:4326');
    // Stored as POINT (15 51), east first. EPSG:4326 puts north first, so the pair is turned
    // round.
    expect((inside!.getGeometry() as Point).getCoords()).toEqual([51, 15]);
    expect(placeless.map((feature) => feature.getGeometry())).toEqual([EmptyGeometry, EmptyGeometry]);
    expect(inside?.getProperties()).not.toHaveProperty('geom');
  });
});

describe('statements', () => {
  const offline = () => createOffline({ ...createDataContext(), platform });

  it('read a box through the index and the rows by their keys', async () => {
    const { sql, params } = await offline().queryProvider.getQuery(query(tableOf('roads'), view), 'select');
    const plan = (await database.select(`EXPLAIN QUERY PLAN ${sql}`, params))
      .map(({ detail }) => detail)
      .join('\n');
    // The letters after the colon name the bounds that were handed to the index. With none there,
    // SQLite would walk the whole index.
    expect(plan).toMatch(/rtree_roads_geom VIRTUAL TABLE INDEX 2:\w+/);
    expect(plan).not.toMatch(/SCAN roads/);
  });

  it('find the row of a view by its key, through the index of the table behind it', async () => {
    const byKey = (table: PlainObject, id: string) =>
      query(table, compare('EqualTo', 'primaryKeyFieldName', id));
    // The key 1003 is computed in the view, as 3 + 1000, and belongs to the row 'padded' of
    // `loose`.
    expect(idsOf(await read(byKey(tableOf('united'), '1003')))).toEqual(['1003']);
    const renamed = tableOf('renamed', { primaryKeyFieldName: 'id' });
    const { sql, params } = await offline().queryProvider.getQuery(byKey(renamed, '3'), 'select');
    const plan = await database.select(`EXPLAIN QUERY PLAN ${sql}`, params);
    // The plan must be this single step. A condition that wrapped the key in an expression would
    // keep SQLite from using the primary key and make it scan the table.
    expect(plan).toMatchObject([{ detail: expect.stringContaining('USING INTEGER PRIMARY KEY') }]);
  });

  it('take no text from a document’s value that looks like a part of one', async () => {
    // Has the two members of an `SqlStatement` where the box should have a number. Having that
    // shape must not be enough for its text to get into the statement.
    const forged = { sql: '0 OR 1 --', params: [] } as never;
    const filter = box([forged, 10, 52, 20]);
    const { sql } = await offline().queryProvider.getQuery(query(tableOf('roads'), filter), 'select');
    expect(sql).not.toContain('OR 1');
  });

  it('write, read and remove a row under the aliases of a projection', async () => {
    const { getQuery } = offline().queryProvider;
    // `name` is known as `title` from here on. A null or missing alias leaves a column its own
    // name, so `geom` and `ref` stay as they are.
    const aliases = [
      { name: 'name', alias: 'title' },
      { name: 'geom', alias: null as never },
      { name: 'ref' },
    ];
    // The remote id is kept in the column `ref`, which is where the rows below show it.
    const source = tableOf(hostile, { remoteId: 'ref' });
    const projection = {
      type: 'schemaProjection',
      source,
      projectionRule: { includeFields: 'allAliased', aliases },
    };
    const run = async (...args: Parameters<typeof getQuery>) => {
      const { sql, params } = await getQuery(...args);
      return database.executeSql(sql, params);
    };
    const rows = async () => {
      const { sql, params } = await getQuery(query(projection, compare('Like', 'TITLE', 'new')), 'select');
      return database.select(sql, params);
    };
    // No column or alias is called `colour`, and the insert has to succeed without it. The quote
    // in the title checks that values travel as parameters.
    const [record] = GeoJsonToPlainWithWktTranslator([
      { geometry: { type: 'Point', coordinates: [1, 2] }, properties: { title: "new'); --", colour: 'red' } },
    ]);
    // The id 'local_1' isn't stored, and `ref` stays NULL, as the rows show. The 'R' of the next
    // insert is.
    const { insertId } = await run(projection, 'insert', { ...record, remoteId: 'local_1' });
    await run(projection, 'insert', { title: 'new too', remoteId: 'R' });
    // Finds its row by the remote id alone and sets only the geometry, so the title stays.
    await run(projection, 'update', { remoteId: 'R', geometry: 'POINT (3 4)' });
    expect(await rows()).toEqual([
      { title: "new'); --", geom: 'POINT (1 2)', ref: null },
      { title: 'new too', geom: 'POINT (3 4)', ref: 'R' },
    ]);

    // Ids alone say which row is meant but give nothing to set.
    await expect(run(source, 'update', { localId: 1, remoteId: 'R' })).rejects.toThrow('has attributes');
    // This description names no column for remote ids, so 'R' can't address a row.
    await expect(run(tableOf(hostile), 'delete', { remoteId: 'R' })).rejects.toThrow(
      'primaryKeyFieldName or remoteId',
    );
    // When both ids are given, `localId` decides: the first row goes although its `ref` is NULL,
    // and the row with 'R' stays.
    await run(source, 'delete', { localId: insertId, remoteId: 'R' });
    expect(await rows()).toMatchObject([{ ref: 'R' }]);
    // Removes the last added row, which leaves the table as the other tests expect it.
    await run(source, 'delete', { remoteId: 'R' });
    expect(await rows()).toEqual([]);
  });

  it('find the symbols of a package', async () => {
    const { getImage } = offline().gpkgImageProvider;
    expect(await getImage(`gpkg://${file}/icons/7`)).toBe('data:image/png;base64,iVBOR');
    expect(await getImage(`gpkg/${file}/icons/8`)).toBeUndefined();
    await expect(getImage('gpkg:icons/7')).rejects.toThrow('path has to be a non-empty string');
    // The path is resolved within the data directory, and one that climbs out with `..` is refused
    // instead of opened.
    await expect(getImage(`gpkg://../${file}/icons/7`)).rejects.toThrow('a file in the data directory');
  });
});
