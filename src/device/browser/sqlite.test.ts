/*
 * Runs the SQLite plugin against real workers and real files in the browser's private storage.
 * Each test gets a fresh copy of a GeoPackage, opens it through the plugin's callbacks, wrapped
 * here as promises, and looks at rows, at the file after reopening, or at the error. Several tests
 * reach into the list of started workers to kill one, hold back its messages or make it seem to
 * fail.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { IdGen } from '../../kernel/ids';
import type { SqliteDatabase, SqlResultSet, SqlValue } from '../bridge';
import { File } from '../files';
import { PrivateFiles } from './file-system';
import layers from './fixtures/layers.gpkg?url';
import tiles from './fixtures/tiles.gpkg?url';
import { createSqlite } from './sqlite';
import workerAddress from './sqlite-worker?worker&url';

const base = 'https://device.example/files/';
const files = new PrivateFiles(base);
/** Another for each test: a busy worker holds its file beyond its end. */
let path: string;

/**
 * In the order of their start, so a test finds the worker of its first database at index 0.
 */
let workers: Worker[] = [];
const startWorker = () => {
  const worker = new Worker(new URL('./sqlite-worker.ts', import.meta.url), { type: 'module' });
  workers.push(worker);
  return worker;
};
/**
 * Each call makes a separate plugin with workers of its own, which is how a test plays a second
 * tab or a later visit.
 */
const sqlite = () => createSqlite(files, startWorker);

const promise = <T = void>(call: (success: (value: T) => void, failure: (reason: unknown) => void) => void) =>
  new Promise<T>(call);

async function open(plugin = sqlite(), databasePath = path): Promise<SqliteDatabase> {
  const database = plugin.openDatabase({ path: databasePath, bgType: 1 });
  await promise((success, failure) => database.open(success, failure));
  return database;
}

const run = (database: SqliteDatabase, statement: string, ...values: SqlValue[]) =>
  promise<SqlResultSet>((success, failure) => database.executeSql(statement, values, success, failure));

async function rowsOf(database: SqliteDatabase, statement: string, ...values: SqlValue[]) {
  const { rows } = await run(database, statement, ...values);
  return Array.from({ length: rows.length }, (_row, index) => rows.item(index));
}

/**
 * "change" may alter the bytes in place before they are saved, for a variant of a fixture without
 * another file.
 */
const install = async (address: string, target: string, change = (_bytes: Uint8Array) => {}) => {
  const bytes = new Uint8Array(await (await fetch(address)).arrayBuffer());
  change(bytes);
  await files.save(target, new Blob([bytes]).stream());
};

beforeEach(() => {
  path = `${base}data/${IdGen()}/layers.gpkg`;
  return install(layers, path);
});
afterEach(() => {
  for (const worker of workers) worker.terminate();
  workers = [];
});

test('reads features and their bounds from a GeoPackage', async () => {
  const database = await open();
  expect(database.dbpath).toBe(path);
  // The road spans 18.5 to 18.6 and 54.35 to 54.36, so it lies within 18.4 to 18.61 and 54.3 to
  // 54.4.
  const inBox = 'ST_MinX(geom) > ? AND ST_MaxX(geom) < ? AND ST_MinY(geom) > ? AND ST_MaxY(geom) < ?';
  const statement = `SELECT fid, name, ST_AsText(geom) AS wkt FROM roads WHERE ${inBox}`;
  expect(await rowsOf(database, statement, 18.4, 18.61, 54.3, 54.4)).toEqual([
    { fid: 1, name: 'Quay road', wkt: 'LINESTRING (18.5 54.35, 18.57 54.36, 18.6 54.35)' },
  ]);
  await expect(run(database, 'SELECT * FROM lost')).rejects.toThrow('no such table: lost');
});

test('writes features as the file itself, with its indexes', async () => {
  const plugin = sqlite();
  const database = await open(plugin);
  const insert = 'INSERT INTO hydrants (geom, ref) VALUES (ST_GeomFromText(?), ?)';
  // The quote, bracket and dashes would break the statement if the value were pasted into it and
  // not bound.
  const { insertId, rowsAffected } = await run(database, insert, 'POINT (18.7 54.5)', "H'); --");
  expect(rowsAffected).toBe(1);
  await run(database, 'UPDATE roads SET geom = ST_GeomFromText(?) WHERE fid = ?', 'LINESTRING (1 2, 3 4)', 1);
  // The next open starts another worker, which can't have the file until this one has let go.
  await promise((success, failure) => plugin.closeDatabase(path, success, failure));

  const later = await open();
  expect(
    await rowsOf(later, 'SELECT ref, ST_AsText(geom) AS wkt FROM hydrants WHERE fid = ?', insertId!),
  ).toEqual([{ ref: "H'); --", wkt: 'POINT (18.7 54.5)' }]);
  // An R-tree keeps 32-bit floats and rounds a minimum down, so 18.7 may be stored as slightly
  // less. The limit of 18.69 leaves room for that.
  expect(await rowsOf(later, 'SELECT id FROM rtree_hydrants_geom WHERE minx > 18.69')).toEqual([
    { id: insertId },
  ]);
  expect(await rowsOf(later, 'SELECT maxy FROM rtree_roads_geom WHERE id = 1')).toEqual([{ maxy: 4 }]);
});

test.each([
  ['INSERT INTO "Hydrants" (fid, geom) VALUES (99, ST_GeomFromText(?))', 'hydrants', 'E6100000'],
  [
    'UPDATE main.parcels_3857 SET fid = 99, geom = ST_GeomFromText(?) WHERE fid = 1',
    'parcels_3857',
    '110F0000',
  ],
])('names the reference system of its column in a geometry: %s', async (statement, table, system) => {
  const database = await open();
  await run(database, statement, 'POINT (1 2)');
  // Bytes 5 to 8 of a GeoPackage geometry hold its reference system, here with the lowest byte
  // first: E6100000 is 0x10E6, or 4326, and 110F0000 is 0x0F11, or 3857.
  const header = `SELECT hex(substr(geom, 5, 4)) AS system FROM ${table} WHERE fid = 99`;
  expect(await rowsOf(database, header)).toEqual([{ system }]);
});

test('writes no geometry into a file that stores them in another form, but its attributes', async () => {
  const database = await open();
  await run(database, 'CREATE TABLE geometry_columns (f_table_name); CREATE TABLE wells (geom, name)');
  await run(database, "INSERT INTO wells VALUES (x'01', 'old')");
  await expect(run(database, 'UPDATE wells SET geom = ST_GeomFromText(?)', 'POINT (1 2)')).rejects.toThrow(
    'only to GeoPackages',
  );
  // The same table still takes a change that writes no geometry, and the old byte in "geom" stays
  // as it was.
  await run(database, "UPDATE wells SET name = 'new'");
  expect(await rowsOf(database, 'SELECT hex(geom) AS geom, name FROM wells')).toEqual([
    { geom: '01', name: 'new' },
  ]);
});

test('knows the time, for which defaults and triggers ask', async () => {
  const [row] = await rowsOf(await open(), "SELECT unixepoch('now') AS seconds");
  // Ten minutes of tolerance: the check is for a real clock in the right unit and epoch, not for
  // precision.
  expect(Math.abs(Number(row!.seconds) - Date.now() / 1000)).toBeLessThan(600);
});

test('delivers pictures as Base64 text, also from a file with a shared journal', async () => {
  const tilesPath = `${base}data/tiles.gpkg`;
  // Bytes 18 and 19 of an SQLite header are the write and read versions; 2 in both marks a file
  // with a write-ahead log. The end index, 20, is not included.
  await install(tiles, tilesPath, (bytes) => bytes.fill(2, 18, 20));
  const [tile] = await rowsOf(await open(sqlite(), tilesPath), 'SELECT tile_data FROM base LIMIT 1');
  // A PNG starts with one byte that is no ASCII, followed by these three letters.
  expect(atob(tile!.tile_data as string).slice(1, 4)).toBe('PNG');
});

test('undoes what a closed page left half written', async () => {
  const database = await open();
  const [before] = await rowsOf(database, 'SELECT note FROM parcels');
  // With this cache, SQLite writes to the file long before the commit.
  for (const statement of [
    'PRAGMA cache_size = 1',
    'BEGIN',
    'UPDATE parcels SET note = hex(randomblob(50000))',
    'UPDATE hydrants SET ref = hex(randomblob(5000))',
  ]) {
    await run(database, statement);
  }
  // Proves that the transaction has left a journal to roll back; without one the test would pass
  // for nothing.
  expect((await files.fileAt(`${path}-journal`)).size).toBeGreaterThan(0);
  // Ends the worker with no commit and no close, so that only the next opening can undo the
  // changes.
  workers[0]!.terminate();

  const reopened = await open();
  expect((await rowsOf(reopened, 'SELECT note FROM parcels'))[0]).toEqual(before);
  expect(await rowsOf(reopened, 'PRAGMA integrity_check')).toEqual([{ integrity_check: 'ok' }]);
});

test('fails for files that are missing or no databases, and then still opens good ones', async () => {
  const plugin = sqlite();
  const badPath = `${base}data/bad.gpkg`;
  // 1200 bytes, long enough to hold a whole SQLite header of 100 bytes, but with the wrong text in
  // it.
  await files.save(badPath, new Blob(['no database '.repeat(100)]).stream());
  // Only the journals are created on opening; a missing database file is an error and doesn't
  // become an empty database.
  await expect(open(plugin, `${base}data/missing.gpkg`)).rejects.toThrow('File not found');
  await expect(open(plugin, badPath)).rejects.toThrow('not a database');
  await open(plugin);
});

test('says so while another tab holds a database, and opens it once that has let go', async () => {
  const [first, second] = [sqlite(), sqlite()];
  await open(first);
  // The worker tries again 20 times, 100 ms apart, so this failure takes about two seconds.
  await expect(open(second)).rejects.toThrow('The database is open in another tab or window');
  await expect(new File(files.plugin).delete(path)).rejects.toThrow('The file is in use');
  await promise((success, failure) => first.closeDatabase(path, success, failure));
  await open(second);
});

test('an endless query holds up no other file, and a worker that has failed is replaced', async () => {
  const plugin = sqlite();
  const otherPath = `${base}data/other.gpkg`;
  await install(tiles, otherPath);
  // Opened one after the other, so the worker of "other" is surely the second in the list.
  const [busy, other] = [await open(plugin), await open(plugin, otherPath)];
  // The recursion has no limit and UNION ALL drops no repeated rows, so this never answers and
  // must not be awaited.
  void run(busy, 'WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i FROM n) SELECT count(*) FROM n');
  expect(await rowsOf(other, 'SELECT 1 AS one')).toEqual([{ one: 1 }]);

  const lost = run(other, 'SELECT 2');
  // The worker itself is well; the event only makes the plugin believe that it failed while a
  // statement was under way.
  workers[1]!.dispatchEvent(new ErrorEvent('error', { message: 'out of memory' }));
  await expect(lost).rejects.toThrow('The database worker failed: out of memory');
  expect(await rowsOf(other, 'SELECT min(zoom_level) AS level FROM base')).toEqual([{ level: 11 }]);
});

test('a closing ends a read that takes too long, and the file opens again', async () => {
  const plugin = sqlite();
  const endless =
    'SELECT count(*) FROM (WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i FROM n) SELECT i FROM n)';
  // The catch is attached at once, as the read fails while the test is still waiting for the
  // closing.
  const read = run(await open(plugin), endless).catch((error) => error.message);
  await promise((success, failure) => plugin.closeDatabase(path, success, failure));
  expect(await read).toBe('The database is not open');
  expect(await rowsOf(await open(plugin), 'SELECT 1 AS one')).toEqual([{ one: 1 }]);
});

test('a closing waits for a write, also behind a slow read', async () => {
  const plugin = sqlite();
  const database = await open(plugin);
  // The statements reach the worker only when the time for reads is long over.
  const held = vi.spyOn(workers[0]!, 'postMessage').mockImplementation(() => {});
  const statements = [run(database, 'SELECT 1'), run(database, 'UPDATE roads SET lanes = 9')];
  // Only these two are faked, so that a minute can pass at once while the requests are still held
  // back.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const closing = promise((success, failure) => plugin.closeDatabase(path, success, failure));
  await vi.advanceTimersByTimeAsync(60_000);
  vi.useRealTimers();
  // Called from the prototype, since the worker's own method is still the mock. The requests go
  // out in their first order, the read before the write.
  for (const [request] of held.mock.calls) Worker.prototype.postMessage.call(workers[0]!, request);
  await Promise.all([...statements, closing]);
  // The minimum is 9 only if the update reached every road that has a number of lanes.
  expect(await rowsOf(await open(), 'SELECT min(lanes) AS lanes FROM roads')).toEqual([{ lanes: 9 }]);
});

test('takes WebKit’s word for a held file as well', async () => {
  const script = `
    FileSystemFileHandle.prototype.createSyncAccessHandle = async () => {
      throw new DOMException('', 'InvalidStateError');
    };`;
  const addressOf = (text: string) => URL.createObjectURL(new Blob([text], { type: 'text/javascript' }));
  // Imports run in their order, so the method is replaced before the worker's own code starts. The
  // addresses must be absolute, because a script from a blob has no base for relative ones.
  const imports = [addressOf(script), new URL(workerAddress, location.href)].map(
    (each) => `import '${each}';`,
  );
  const worker = new Worker(addressOf(imports.join('')), { type: 'module' });
  workers.push(worker);
  await expect(open(createSqlite(files, () => worker))).rejects.toThrow('open in another tab');
});
