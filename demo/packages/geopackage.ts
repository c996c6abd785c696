/*
 * Builds SQLite databases in memory and returns them as bytes. writePackage sets up the standard's
 * own tables and two reference systems, then hands the database to a callback, which can fill it
 * through addFeatures and addTiles; changePackage starts from existing bytes instead. Both
 * callbacks run inside a transaction and must finish synchronously, since the bytes are exported
 * right after them.
 */
import initSqlite, { type Database, type SqlValue } from '@sqlite.org/sqlite-wasm';
import { boundsOf, fromWkt } from '../../src/device/browser/geopackage-geometry';
import { crses } from '../../src/model/sample/maps';
import { once } from '../map/once';
import { mercator } from '../map/planes';

/** Writes GeoPackages, with the tables that the standard asks for. Names are the demo's own and stand unquoted. */

const loadSqlite = once(() => initSqlite());

/**
 * Except for gpkg_contents, rows go into these tables by position, so a column added or moved here
 * needs the same change in the rows passed to insert. The fixed default of last_change keeps the
 * time of writing out of the bytes.
 */
const standardTables = `
  PRAGMA application_id = 0x47504B47; PRAGMA user_version = 10300;
  CREATE TABLE gpkg_spatial_ref_sys (srs_name TEXT NOT NULL, srs_id INTEGER PRIMARY KEY, organization TEXT NOT NULL,
    organization_coordsys_id INTEGER NOT NULL, definition TEXT NOT NULL, description TEXT);
  INSERT INTO gpkg_spatial_ref_sys VALUES
    ('Undefined Cartesian', -1, 'NONE', -1, 'undefined', NULL), ('Undefined geographic', 0, 'NONE', 0, 'undefined', NULL);
  CREATE TABLE gpkg_contents (table_name TEXT NOT NULL PRIMARY KEY, data_type TEXT NOT NULL, identifier TEXT UNIQUE,
    description TEXT DEFAULT '', last_change DATETIME NOT NULL DEFAULT '2026-01-01T00:00:00.000Z',
    min_x DOUBLE, min_y DOUBLE, max_x DOUBLE, max_y DOUBLE, srs_id INTEGER);
  CREATE TABLE gpkg_geometry_columns (table_name TEXT NOT NULL PRIMARY KEY, column_name TEXT NOT NULL,
    geometry_type_name TEXT NOT NULL, srs_id INTEGER NOT NULL, z TINYINT NOT NULL, m TINYINT NOT NULL);
  CREATE TABLE gpkg_extensions (table_name TEXT, column_name TEXT, extension_name TEXT NOT NULL,
    definition TEXT NOT NULL, scope TEXT NOT NULL);
  CREATE TABLE gpkg_tile_matrix_set (table_name TEXT NOT NULL PRIMARY KEY, srs_id INTEGER NOT NULL,
    min_x DOUBLE NOT NULL, min_y DOUBLE NOT NULL, max_x DOUBLE NOT NULL, max_y DOUBLE NOT NULL);
  CREATE TABLE gpkg_tile_matrix (table_name TEXT NOT NULL, zoom_level INTEGER NOT NULL, matrix_width INTEGER NOT NULL,
    matrix_height INTEGER NOT NULL, tile_width INTEGER NOT NULL, tile_height INTEGER NOT NULL,
    pixel_x_size DOUBLE NOT NULL, pixel_y_size DOUBLE NOT NULL, PRIMARY KEY (table_name, zoom_level));`;

/** The bytes of a package with what the function puts into it. */
export async function writePackage(fill: (database: Database) => void): Promise<Uint8Array> {
  const { oo1, capi } = await loadSqlite();
  const database = new oo1.DB();
  try {
    database.exec(standardTables);
    const systems = crses.filter(({ code }) => ['EPSG:4326', 'EPSG:3857'].includes(code));
    // 'EPSG:3857' becomes 3857, both as srs_id and as the organization's own number. These are the
    // ids that addFeatures and addTiles refer to.
    const rows = systems.map(({ name, code }) => [
      name,
      +code.slice(5),
      'EPSG',
      +code.slice(5),
      'undefined',
      null,
    ]);
    insert(database, 'gpkg_spatial_ref_sys', rows);
    database.transaction(fill);
    return capi.sqlite3_js_db_export(database);
  } finally {
    database.close();
  }
}

/** The bytes of a copy of a package, with the function's changes. */
export async function changePackage(
  bytes: Uint8Array,
  change: (database: Database) => void,
): Promise<Uint8Array> {
  const { oo1, capi, wasm } = await loadSqlite();
  const database = new oo1.DB();
  try {
    // SQLite takes over the copy and frees it on close, and the memory must be able to grow
    // because changes may add columns and text. The caller's bytes stay as they were, so they can
    // serve for another copy.
    const flags = capi.SQLITE_DESERIALIZE_FREEONCLOSE | capi.SQLITE_DESERIALIZE_RESIZEABLE;
    const copy = wasm.allocFromTypedArray(bytes);
    database.checkRc(capi.sqlite3_deserialize(database, 'main', copy, bytes.length, bytes.length, flags));
    database.transaction(change);
    return capi.sqlite3_js_db_export(database);
  } finally {
    database.close();
  }
}

/**
 * Values go in by position. The first row sets the number of placeholders, three values giving
 * '?,?,?', so rows must not be empty and all must be equally long.
 */
function insert(database: Database, table: string, rows: readonly (readonly SqlValue[])[]): void {
  const statement = database.prepare(`INSERT INTO ${table} VALUES (${rows[0]!.map(() => '?')})`);
  for (const row of rows) statement.bind([...row]).stepReset();
  statement.finalize();
}

function addContents(database: Database, table: string, type: string, srsId: number): void {
  const sql = 'INSERT INTO gpkg_contents (table_name, identifier, data_type, srs_id) VALUES (?1, ?1, ?2, ?3)';
  database.exec({ sql, bind: [table, type, srsId] });
}

export const geometryColumnName = 'geom';

interface FeatureTable {
  readonly name: string;
  readonly geometryType: string;
  /** Names and types, after the key "id" and the geometry. */
  readonly columns: readonly string[];
  /** The geometry as well-known text in degrees, then the columns' values. */
  readonly rows: readonly (readonly [string, ...SqlValue[]])[];
}

/** The index has no triggers: nothing writes to the demo's tables. */
export function addFeatures(database: Database, { name, geometryType, columns, rows }: FeatureTable): void {
  const [type, index] = [geometryType.toUpperCase(), `rtree_${name}_${geometryColumnName}`];
  // The array of columns joins itself with commas in the text; an empty one would leave a stray
  // comma and invalid SQL.
  database.exec(`CREATE TABLE ${name} (id INTEGER PRIMARY KEY AUTOINCREMENT, ${geometryColumnName} ${type}, ${columns});
    CREATE VIRTUAL TABLE ${index} USING rtree(id, minx, maxx, miny, maxy)`);
  addContents(database, name, 'features', 4326);
  insert(database, 'gpkg_geometry_columns', [[name, geometryColumnName, type, 4326, 0, 0]]);
  insert(database, 'gpkg_extensions', [
    [
      name,
      geometryColumnName,
      'gpkg_rtree_index',
      'http://www.geopackage.org/spec/#extension_rtree',
      'write-only',
    ],
  ]);
  const geometries = rows.map(([text]) => fromWkt(text));
  // A GeoPackage geometry keeps its srs_id at byte 4 of its header. The view counts from the start
  // of the buffer, so each geometry must begin where its buffer does.
  for (const geometry of geometries) new DataView(geometry.buffer).setInt32(4, 4326, true);
  insert(
    database,
    name,
    rows.map(([_text, ...values], at) => [at + 1, geometries[at]!, ...values]),
  );
  // The ids repeat those of the table's rows, which is what ties a box to its feature. The bounds
  // must come as min x, max x, min y, max y.
  insert(
    database,
    index,
    geometries.map((geometry, at) => [at + 1, ...boundsOf(geometry)!]),
  );
}

export type StoredTile = readonly [level: number, column: number, row: number, picture: Uint8Array];

/** Tiles of the usual grid of web Mercator. */
export function addTiles(database: Database, name: string, tiles: readonly StoredTile[]): void {
  database.exec(`CREATE TABLE ${name} (id INTEGER PRIMARY KEY AUTOINCREMENT, zoom_level INTEGER NOT NULL,
    tile_column INTEGER NOT NULL, tile_row INTEGER NOT NULL, tile_data BLOB NOT NULL,
    UNIQUE (zoom_level, tile_column, tile_row))`);
  addContents(database, name, 'tiles', 3857);
  const half = mercator.period / 2;
  insert(database, 'gpkg_tile_matrix_set', [[name, 3857, -half, -half, half, half]]);
  // One row for each level, however many tiles it has, and sized for the whole world: level 1 has
  // 2 by 2 tiles and pixels of about 78,271.5 metres, half of those at level 0.
  const matrices = [...new Set(tiles.map(([level]) => level))].map((level) => {
    const pixel = mercator.period / 256 / 2 ** level;
    return [name, level, 2 ** level, 2 ** level, 256, 256, pixel, pixel];
  });
  insert(database, 'gpkg_tile_matrix', matrices);
  // A null id lets SQLite number the row. The same tile twice breaks the UNIQUE rule and throws.
  insert(
    database,
    name,
    tiles.map((tile) => [null, ...tile]),
  );
}
