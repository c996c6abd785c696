/** A database, in a worker of its own: only there does a browser let anybody work on a file directly. */
import initSqlite, { type Database, type Sqlite3Static } from '@sqlite.org/sqlite-wasm';
import { errorText } from '../../kernel/errors';
import { getLogger } from '../../kernel/logging';
import { PromiseMemo } from '../../kernel/memoizator';
import type { SqlValue } from '../bridge';
import { fileHandle, isHeld, isNamed, JOURNALS } from './file-system';
import { GeometryWriter } from './geometry-writer';
import { boundsOf, toWkt } from './geopackage-geometry';
import type { SqliteAnswer, SqliteRequest, SqliteResult } from './sqlite';
import { installFiles, type SyncFile } from './sqlite-files';

const FILES = 'device-files';
/** A page that was just left may hold its files for a moment. */
const ATTEMPTS = 20;
const PAUSE = 100;

const files = new Map<string, SyncFile>();
const databases = new PromiseMemo<string, Database>();

const geometryWriter = new GeometryWriter();

const loading = loadSqlite();

async function loadSqlite(): Promise<Sqlite3Static> {
  // These stores of its own would look for headers that the page's server needn't send.
  const disable = {
    vfs: { kvvfs: true, opfs: true, 'opfs-vfs': true, 'opfs-sahpool': true, 'opfs-wl': true },
  };
  Object.assign(globalThis, { sqlite3ApiConfig: { disable } });
  const sqlite3 = await initSqlite();
  installFiles(sqlite3, FILES, files);
  return sqlite3;
}

/** A worker that takes the place of a failed one opens the file at its first statement. */
function databaseAt(path: string): Promise<Database> {
  return databases.get(path, () => openDatabase(path));
}

const actions = {
  open: async ({ path }: SqliteRequest): Promise<void> => {
    await databaseAt(path);
  },

  close: async ({ path }: SqliteRequest): Promise<void> => {
    (await databaseAt(path)).close();
    closeFiles(path);
  },

  run: async ({ path, statement = '', values = [] }: SqliteRequest): Promise<SqliteResult> => {
    const database = await databaseAt(path);
    const { capi } = await loading;
    const changesBefore = database.changes(true);
    const rows = geometryWriter.during(capi, database, statement, () =>
      database.exec({
        sql: statement,
        ...(values.length > 0 && { bind: [...values] }),
        rowMode: 'object',
        returnValue: 'resultRows',
      }),
    );
    return {
      rows: rows.map((row) =>
        Object.fromEntries(Object.entries(row).map(([name, value]) => [name, plain(value)])),
      ),
      // What the triggers of a view wrote is in the total alone.
      rowsAffected: database.changes(true) === changesBefore ? 0 : Math.max(1, Number(database.changes())),
      ...(/^\s*(insert|replace)\b/i.test(statement) && {
        insertId: Number(database.selectValue('SELECT last_insert_rowid()')),
      }),
    };
  },
};

async function openDatabase(path: string): Promise<Database> {
  const { oo1 } = await loading;
  let database: Database | undefined;
  try {
    for (const suffix of ['', ...JOURNALS]) {
      const handle = await fileHandle((path + suffix).split('/'), { create: suffix !== '' });
      files.set(path + suffix, await openSyncFile(handle));
    }
    database = new oo1.DB({ filename: path, flags: 'w', vfs: FILES });
    // Write-ahead logs need this mode, temporary files have no place here, and the last one reads the file, so
    // that what is no database fails now.
    database.exec('PRAGMA locking_mode = EXCLUSIVE; PRAGMA temp_store = MEMORY; PRAGMA schema_version');
    addSpatialFunctions(database);
    return database;
  } catch (error) {
    database?.close();
    closeFiles(path);
    throw error;
  }
}

function closeFiles(path: string): void {
  for (const suffix of ['', ...JOURNALS]) {
    files.get(path + suffix)?.close();
    files.delete(path + suffix);
  }
}

async function openSyncFile(handle: FileSystemFileHandle, attempts = ATTEMPTS): Promise<SyncFile> {
  try {
    return await (handle as SyncHandle).createSyncAccessHandle();
  } catch (error) {
    // WebKit has a name of its own for a file that is held.
    if (!isHeld(error) && !isNamed(error, 'InvalidStateError')) throw error;
    if (attempts === 0)
      throw new Error('The database is open in another tab or window. Close that one first');
    await new Promise((resolve) => setTimeout(resolve, PAUSE));
    return openSyncFile(handle, attempts - 1);
  }
}

/** The page's own types don't know it, as it exists in workers only. */
interface SyncHandle extends FileSystemFileHandle {
  createSyncAccessHandle(): Promise<SyncFile>;
}

let hasWarned = false;

/** A geometry that can't be read counts as none: its failure would fail the whole statement. */
const orNull =
  <T>(read: (geometry: Uint8Array) => T) =>
  (geometry: Uint8Array): T | null => {
    try {
      return read(geometry);
    } catch (error) {
      if (!hasWarned) getLogger('DeviceBridge').warn('A database holds geometries that can’t be read', error);
      hasWarned = true;
      return null;
    }
  };

function addSpatialFunctions(database: Database): void {
  const add = <T>(name: string, isArgument: (value: unknown) => value is T, compute: (value: T) => unknown) =>
    database.createFunction({
      name,
      arity: 1,
      deterministic: true,
      // The triggers of a GeoPackage's own indexes call them.
      innocuous: true,
      xFunc: (_context, value) => (isArgument(value) ? compute(value) : null) as never,
    });
  const isText = (value: unknown) => typeof value === 'string';
  const isGeometry = (value: unknown) => value instanceof Uint8Array;

  add('ST_GeomFromText', isText, geometryWriter.fromText);
  add('ST_AsText', isGeometry, orNull(toWkt));
  const bounds = orNull(boundsOf);
  add('ST_IsEmpty', isGeometry, (geometry) => (bounds(geometry) ? 0 : 1));
  for (const [index, name] of ['ST_MinX', 'ST_MaxX', 'ST_MinY', 'ST_MaxY'].entries()) {
    add(name, isGeometry, (geometry) => bounds(geometry)?.[index] ?? null);
  }
}

/** Whole numbers beyond the page's precision keep their digits as text. */
function plain(value: unknown): SqlValue {
  if (value instanceof Uint8Array) return base64(value);
  return typeof value === 'bigint' ? value.toString() : (value as SqlValue);
}

function base64(bytes: Uint8Array): string {
  let binary = '';
  for (let start = 0; start < bytes.length; start += 0x8000) {
    binary += String.fromCharCode(...bytes.subarray(start, start + 0x8000));
  }
  return btoa(binary);
}

addEventListener('message', async ({ data: request }: MessageEvent<SqliteRequest>) => {
  const answer = (content: Omit<SqliteAnswer, 'id'>) => postMessage({ id: request.id, ...content });
  try {
    answer({ result: await actions[request.action](request) });
  } catch (error) {
    answer({ error: errorText(error) });
  }
});
