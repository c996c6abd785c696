import type { Database, Sqlite3Static } from '@sqlite.org/sqlite-wasm';
import { fromWkt } from './geopackage-geometry';

const hasTable = (database: Database, name: string): boolean =>
  database.selectValue('SELECT 1 FROM sqlite_master WHERE name = ? COLLATE NOCASE', name) !== undefined;

/** By the table's name in small letters. A table of a GeoPackage has one geometry column at most. */
function referenceSystemsOf(database: Database): Map<string, number> {
  const rows = hasTable(database, 'gpkg_geometry_columns')
    ? database.selectArrays('SELECT table_name, srs_id FROM gpkg_geometry_columns')
    : [];
  return new Map(rows.map(([table, srsId]) => [String(table).toLowerCase(), Number(srsId)]));
}

/**
 * Makes the geometries of `ST_GeomFromText`. Each must name the reference system of its column, and statements don't
 * tell that: the shells' function takes no second argument.
 */
export class GeometryWriter {
  private srsId: number | undefined;
  /** SpatiaLite, or plain well-known binary. */
  private isOtherFormat = false;

  readonly fromText = (text: string): Uint8Array => {
    if (this.srsId === undefined && this.isOtherFormat) {
      throw new Error(
        'A browser writes geometries only to GeoPackages; this file stores them in another form',
      );
    }
    return fromWkt(text, this.srsId);
  };

  /** Runs a statement, and learns from SQLite which table it writes to. */
  during<R>(capi: Sqlite3Static['capi'], database: Database, statement: string, run: () => R): R {
    if (!/ST_GeomFromText/i.test(statement)) return run();
    const systems = referenceSystemsOf(database);
    this.isOtherFormat = hasTable(database, 'geometry_columns');
    capi.sqlite3_set_authorizer(
      database,
      (_context, action, table, _column, _schema, trigger) => {
        const writes = action === capi.SQLITE_INSERT || action === capi.SQLITE_UPDATE;
        // Spatial indexes prepare statements on tables of their own meanwhile.
        if (writes && !trigger) this.srsId = systems.get(String(table).toLowerCase()) ?? this.srsId;
        return capi.SQLITE_OK;
      },
      0,
    );
    try {
      return run();
    } finally {
      capi.sqlite3_set_authorizer(database, 0 as never, 0);
      this.srsId = undefined;
    }
  }
}
