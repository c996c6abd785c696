/*
 * Runs feature writes against a real database file and reads the results back, by plain SQL or
 * through recordsets. The helper open builds a data context for one table description and hands
 * out its repository; create first makes a fresh table with the columns that a test needs. The
 * tests share one file and one database handle, which has to be open before the first of them
 * runs. They cover keys, geometries, value types, failures inside a batch, views with triggers,
 * and the hooks around statements.
 */
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import { type Box, EmptyGeometry, type Geometry, Point, type Properties } from '../../geo';
import { mapCrs } from '../../geo/crs.fixture';
import type { PlainObject } from '../../kernel/checks';
import { nextTask } from '../../kernel/promises';
import { FeatureChunk } from '../changes/feature-chunk';
import { createDataContext, idsOf, pointAt, readAll } from '../data.fixture';
import type { Database } from './database';
import { DbManager } from './db-managers';
import { box, file, installLayers, platform, query, tableOf } from './offline.fixture';
import { type ExecuteQueryHandler, neutralQueryHandler } from './query-hooks';

/**
 * Not a constant, because the first test closes the file and puts a new handle here for the tests
 * after it.
 */
let database: Database;
beforeAll(async () => {
  database = await installLayers();
}, 60_000);
afterAll(() => new DbManager(platform).closeDatabase(file));

/**
 * The id serves as the local id for an insert and as the row's key for an update or a delete. A
 * null geometry leaves the stored one as it is.
 */
const pair = (id: string, properties: Properties, geometry: Geometry | null = null) => ({
  id,
  featureChunk: new FeatureChunk(geometry, properties),
});

async function open(table: PlainObject, hooks: Partial<ExecuteQueryHandler> = {}) {
  // Hooks that a test does not name stay neutral.
  const executeQueryHandler = { ...neutralQueryHandler, ...hooks };
  const { data, describe, show } = createDataContext(
    { featureSourceDescriptions: [table] },
    { platform, executeQueryHandler },
  );
  await show(table.id as string);
  const repository = await data.featureRepositoryProvider.getByMoniker(
    await (await describe(table)).getMoniker!(),
  );
  // Goes through the recordset manager with a box filter, so it checks the reading side along with
  // what was written.
  const readBox = async (corners: Box) =>
    readAll(await data.recordsetManager.getRecordset(describe(query(table, box(corners))), {}));
  // The spread lets tests take single methods by name. It carries own members only, so repository
  // is there as well for tests that listen to events.
  return { ...repository, repository, readBox };
}

/**
 * The tests share one file, so each table needs a name of its own.
 */
let tableCount = 0;
/** A new table with these columns beside its geometry. */
async function create(columns: string, more: PlainObject = {}, hooks: Partial<ExecuteQueryHandler> = {}) {
  const name = `table${tableCount++}`;
  // The columns bring the closing parenthesis themselves, which lets a case add WITHOUT ROWID
  // after it. The geometry is the first column, so an INSERT without a column list has to start
  // with it.
  await database.executeSql(`CREATE TABLE ${name} (geom, ${columns}`);
  const rows = (list: string) => database.select(`SELECT ${list} FROM ${name}`);
  return { name, rows, ...(await open(tableOf(name, more), hooks)) };
}

it.each([
  ['hydrants', 'ref'],
  ['parcels_3857', 'code'],
])('box queries find what was written to %s, also after reopening', async (name, attribute) => {
  const { insertFeatures, updateFeature, deleteFeatures, readBox } = await open(tableOf(name));
  // The first two are the same place: latitude 10 and longitude 20 in degrees, and about 2,226,390
  // m east and 1,118,890 m north in metres. The third lies far from them, so a box around latitude
  // 10 and longitude 20 must find exactly the first two, whatever system the table uses.
  const places = [new Point(mapCrs('EPSG:4326'), [10, 20]), pointAt(2_226_390, 1_118_890), pointAt(0)];
  const pairs = await insertFeatures(
    places.map((place, at) => pair(`local${at}`, { [attribute]: `${at}` }, place)),
  );
  const [moved, changed, deleted] = pairs!.map(({ remoteId }) => remoteId) as [string, string, string];
  const around: Box = [9.9, 19.9, 10.1, 20.1];
  expect(idsOf(await readBox(around))).toEqual([moved, changed]);

  // Both coordinates are within one degree of zero, so the point leaves the first box and falls
  // into the last one.
  await updateFeature(pair(moved, {}, new Point(mapCrs('EPSG:4326', 'enu'), [0.5, -0.5])));
  // The name in capitals must still reach the column. The quotes, the < and the Polish letters
  // must come back unchanged, and without a geometry the feature stays in its box.
  await updateFeature(pair(changed, { [attribute.toUpperCase()]: `Łódź's "<` }));
  // No row has the key 999, and the call must still succeed.
  await deleteFeatures([deleted, '999']);
  // Closing and opening the file anew shows that the changes are in the file and not only in the
  // connection that made them.
  await new DbManager(platform).closeDatabase(file);
  database = await new DbManager(platform).openDatabase(file);

  const later = await open(tableOf(name));
  expect((await later.readBox(around)).map((feature) => feature.getProperties()[attribute])).toEqual([
    `Łódź's "<`,
  ]);
  // The deleted feature lay in this box too, so finding only the moved one also proves the
  // deletion.
  expect(idsOf(await later.readBox([-1, -1, 1, 1]))).toEqual([moved]);
});

describe('an update', () => {
  it('leaves a geometry that can’t be read, and a column named like the row’s address', async () => {
    // The columns localId and geometry share their names with things a store handles itself; they
    // must still be treated as plain data.
    const { name, rows, updateFeature } = await create('fid INTEGER PRIMARY KEY, name, localId, geometry)');
    await database.executeSql(`INSERT INTO ${name} VALUES (x'47500001FF', 1, 'old', 'mine', NULL)`);
    // Neither a null under the geometry column's name, in either spelling, nor an EmptyGeometry
    // may overwrite the stored bytes.
    await updateFeature(pair('1', { geom: null, GEOM: null, name: 'new' }, EmptyGeometry));
    const read = () => rows('hex(geom) AS geom, name, localId, geometry');
    expect(await read()).toEqual([{ geom: '47500001FF', name: 'new', localId: 'mine', geometry: null }]);
    // The row is still found by its fid 1; the 2 is only a value for the column localId.
    await updateFeature(pair('1', { localId: '2', geometry: 'round' }));
    expect(await read()).toEqual([{ geom: '47500001FF', name: 'new', localId: '2', geometry: 'round' }]);
  });

  it('keeps bytes that come back as they were read', async () => {
    const { name, rows, updateFeature } = await create('fid INTEGER PRIMARY KEY, scan BLOB, other BLOB)');
    await database.executeSql(`INSERT INTO ${name} VALUES (NULL, 1, x'000AFF', x'01')`);
    const [read] = await rows('scan');
    // The value of scan goes back just as the select gave it and must be stored as the same bytes,
    // not as text. A string that is no Base64 stays text, even in a BLOB column.
    await updateFeature(pair('1', { ...read, other: 'not Base64!' }));
    expect(await rows('quote(scan) AS scan, other')).toEqual([{ scan: "X'000AFF'", other: 'not Base64!' }]);
  });

  it.each(['POINT M (1 2 3)', 'LINESTRING ZM (1 2 3 4, 5 6 7 8)'])(
    'leaves a geometry with measures, and is refused: %s',
    async (place) => {
      const { name, rows, updateFeature } = await create('fid INTEGER PRIMARY KEY, name)');
      await database.executeSql(`INSERT INTO ${name} VALUES (ST_GeomFromText(?), 1, 'old')`, [place]);
      // A new geometry would lose the measures, so the update is refused. The next one brings no
      // geometry and goes through, and the final read shows the old place with its measures.
      await expect(updateFeature(pair('1', { name: 'moved' }, pointAt(0)))).rejects.toThrow('has measures');
      await updateFeature(pair('1', { name: 'new' }));
      expect(await rows('ST_AsText(geom) AS place, name')).toEqual([{ place, name: 'new' }]);
    },
  );

  it('fails when its row is gone or refuses, after the other statements of the call', async () => {
    const { rows, insertFeatures, updateFeature, updateFeatures } = await create(
      'fid INTEGER PRIMARY KEY, name NOT NULL)',
    );
    await insertFeatures([pair('a', { name: 'a' }), pair('b', { name: 'b' })]);
    // The rows have the keys 1 and 2, so this statement matches nothing, which counts as a failure
    // and not as a silent success.
    await expect(updateFeature(pair('3', { name: 'c' }))).rejects.toThrow('No row of the table');
    await expect(updateFeature(pair('1', { name: ['list'] }))).rejects.toThrow('the value of name');
    // The first pair breaks NOT NULL, yet the two for row 2 still run, in their order, so it ends
    // as new. The call rejects afterwards and undoes nothing.
    const pairs = [
      pair('1', { name: null }),
      pair('2', { name: 'older' }, pointAt(1)),
      pair('2', { name: 'new' }),
    ];
    await expect(updateFeatures(pairs)).rejects.toThrow('NOT NULL constraint failed');
    expect(await rows('name')).toEqual([{ name: 'a' }, { name: 'new' }]);
  });
});

it('writes truth values as numbers into columns made for them', async () => {
  const { rows, insertFeatures } = await create('fid INTEGER PRIMARY KEY, open BOOLEAN, note TEXT)');
  // The declared column type decides: a BOOLEAN column gets 1 for both true and the text true,
  // while a TEXT column gets the word. Null stays null in both.
  await insertFeatures(
    [true, false, 'true', null].map((value) => pair('local', { open: value, note: value })),
  );
  expect((await rows('open, note')).map(Object.values)).toEqual([
    [1, 'true'],
    [0, 'false'],
    [1, 'true'],
    [null, null],
  ]);
});

// In the first case the duplicate gets no key and the third record still gets 2. In the second,
// SQLite reports success for an ignored row, so the last insert id, still 1, must not be handed
// out. In the third, fid is not the row id: the answer is the column's value, be it the default or
// a given one, and a null gives none. In the last, the integer column turns 007 into 7, so the
// stored value counts, not the given one.
it.each<[string, Properties[], (string | undefined)[]]>([
  ['fid INTEGER PRIMARY KEY, n UNIQUE)', [{ n: 1 }, { n: 1 }, { n: 2 }], ['1', undefined, '2']],
  ['fid INTEGER PRIMARY KEY, n UNIQUE ON CONFLICT IGNORE)', [{ n: 1 }, { n: 1 }], ['1', undefined]],
  [
    "id INTEGER PRIMARY KEY, fid TEXT DEFAULT 'made', n)",
    [{ n: 1 }, { FID: 'given' }, { fid: null }],
    ['made', 'given', undefined],
  ],
  ['fid INT PRIMARY KEY) WITHOUT ROWID', [{ fid: '007' }], ['7']],
])('an insert answers its row’s key, or none: %s', async (columns, records, ids) => {
  const { insertFeatures } = await create(columns);
  const pairs = await insertFeatures(records.map((record) => pair('local', record)));
  expect(pairs!.map(({ remoteId }) => remoteId)).toEqual(ids);
});

it('writes through the triggers of a view, whose key is computed', async () => {
  const { name, rows } = await create('id INTEGER PRIMARY KEY, name)');
  // The view shows id + 1000 as fid, so deleted is 1001 and old is 1002. The triggers subtract
  // 1000 again to reach the table's row.
  await database.executeSql(`INSERT INTO ${name} (name) VALUES ('deleted'), ('old');
    CREATE VIEW shifted AS SELECT id + 1000 AS fid, geom, name FROM ${name};
    CREATE TRIGGER inserting INSTEAD OF INSERT ON shifted BEGIN
      INSERT INTO ${name} (id, name) VALUES (NEW.fid - 1000, NEW.name); END;
    CREATE TRIGGER updating INSTEAD OF UPDATE ON shifted BEGIN
      UPDATE ${name} SET name = NEW.name WHERE id = OLD.fid - 1000; END;
    CREATE TRIGGER deleting INSTEAD OF DELETE ON shifted BEGIN DELETE FROM ${name} WHERE id = OLD.fid - 1000; END`);
  const { insertFeatures, updateFeature, deleteFeatures } = await open(tableOf('shifted'));
  await updateFeature(pair('1002', { name: 'new' }));
  // The table has a row with id 2, but the view has no fid 2, so the update must fail and not
  // reach through to the table.
  await expect(updateFeature(pair('2', { name: 'lost' }))).rejects.toThrow('No row of the table');
  await deleteFeatures(['1001']);
  // The first brings fid 1007 and becomes row 7. The second brings none, so NEW.fid - 1000 is null
  // and the table picks 8 itself; the view's key for it stays unknown, hence undefined.
  const pairs = await insertFeatures([pair('a', { fid: 1007, name: 'keyed' }), pair('b', { name: 'next' })]);
  expect(pairs!.map(({ remoteId }) => remoteId)).toEqual(['1007', undefined]);
  expect(await rows('id, name')).toEqual([
    { id: 2, name: 'new' },
    { id: 7, name: 'keyed' },
    { id: 8, name: 'next' },
  ]);
});

describe('hooks', () => {
  const columns = 'fid INTEGER PRIMARY KEY, name)';

  it('see each statement, and may veto it', async () => {
    // Runs after the row is written, so its error must not make the insert fail.
    const afterInsertSuccess = vi.fn(() => {
      throw new Error('only watching');
    });
    const beforeDelete = vi.fn(async (_moniker, _statement, { localId }) => {
      if (localId === '1') throw new Error('vetoed');
    });
    const { name, rows, insertFeatures, deleteFeatures } = await create(
      columns,
      {},
      { afterInsertSuccess, beforeDelete },
    );
    const pairs = await insertFeatures([pair('a', { name: 'a' }), pair('b', { name: 'b' })]);
    expect(pairs!.map(({ remoteId }) => remoteId)).toEqual(['1', '2']);
    expect(afterInsertSuccess.mock.lastCall).toMatchObject([
      `{${file}}${name}`,
      { params: ['b'] },
      { name: 'b' },
      { insertId: 2 },
    ]);
    // The veto for row 1 rejects the call, but row 2 is deleted all the same.
    await expect(deleteFeatures(['1', '2'])).rejects.toThrow('vetoed');
    expect(await rows('name')).toEqual([{ name: 'a' }]);
  });

  it('that veto one insert leave the ids of the others known', async () => {
    const veto = new Error('vetoed');
    // Only the first call rejects, so a is stopped before it reaches the table and b becomes row
    // 1.
    const beforeInsert = vi.fn().mockRejectedValueOnce(veto);
    const { repository } = await create(columns, {}, { beforeInsert });
    const heard = vi.fn();
    repository.on('features-inserted', heard);
    repository.on('ids-given-before-failure', heard);
    await expect(
      repository.insertFeatures([pair('a', { name: 'a' }), pair('b', { name: 'b' })]),
    ).rejects.toBe(veto);
    // The call fails, so features-inserted must not be heard. The other event has to tell that b
    // now has the id 1, or that link would be lost with the rejection.
    expect(heard.mock.calls).toEqual([['ids-given-before-failure', [{ localId: 'b', remoteId: '1' }]]]);
  });

  it('that are slow let no older value land last', async () => {
    // Only the hook of the first update waits a task. Without a fixed order the newer value would
    // be written first and the older one over it.
    const beforeUpdate = vi.fn().mockImplementationOnce(nextTask);
    const { rows, insertFeature, updateFeatures } = await create(columns, {}, { beforeUpdate });
    await insertFeature(pair('a', { name: 'a' }));
    await updateFeatures([pair('1', { name: 'older' }), pair('1', { name: 'newer' })]);
    expect(await rows('name')).toEqual([{ name: 'newer' }]);
  });

  it('that deal with a refused insert do not give it the id of the row in its way', async () => {
    // The second insert meets the row A1 of the first. Looking the key up by its value would find
    // that row and give b the id of a.
    const { insertFeatures } = await create('fid TEXT UNIQUE)', {}, { afterInsertFail: () => 'queued' });
    const pairs = await insertFeatures([pair('a', { fid: 'A1' }), pair('b', { fid: 'A1' })]);
    expect(pairs!.map(({ remoteId }) => remoteId)).toEqual(['A1', undefined]);
  });

  it('may deal with a failure', async () => {
    // The table is empty, so both updates fail. The first time the hook answers with a value,
    // which settles the failure, and the caller gets its ids. The second time it answers
    // undefined, and the failure goes on to the caller.
    const afterUpdateFail = vi.fn().mockResolvedValueOnce('queued');
    const { updateFeature } = await create(columns, {}, { afterUpdateFail });
    expect(await updateFeature(pair('1', { name: 'a' }))).toEqual({ localId: '1', remoteId: '1' });
    await expect(updateFeature(pair('1', { name: 'a' }))).rejects.toThrow('No row');
  });
});

/**
 * The attribute ref is declared as a photo here, although the table below holds plain values in
 * it.
 */
const media = {
  id: 'media',
  type: 'blob',
  name: 'media',
  featureTypeMetadata: {
    crudPermissions: {},
    attributesMetadata: { ref: { type: 'photo', title: 'Photo' } },
  },
  source: tableOf('hydrants'),
};
/**
 * The box covers all latitudes and longitudes. The query needs an id because open shows the
 * description by it.
 */
const someOf = (source: PlainObject) => ({ id: 'some', ...query(source, box([-90, -180, 90, 180])) });

it.each([
  ['a source with media, of which it uploads nothing', media],
  ['a query over that', someOf(media)],
  ['a query over the table', someOf(tableOf('hydrants'))],
])('writes to and reads a table that the legend shows as %s', async (ref, shown) => {
  // readBox puts one more query around what is shown, so the three cases read through a query over
  // a blob source, two queries over one, and two queries over the table.
  const { updateFeature, readBox } = await open(shown);
  // The case's title is also the value written. The cases share one row, so a value left by an
  // earlier case can't pass for this one's.
  await updateFeature(pair('1', { ref }));
  const features = await readBox([-90, -180, 90, 180]);
  expect(features.find((feature) => feature.getId() === '1')?.getProperties().ref).toBe(ref);
});
