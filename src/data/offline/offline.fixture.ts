/*
 * Supplies what the offline tests share: a platform whose SQLite runs in a worker over browser
 * files, a real GeoPackage to install on it, and builders of table descriptions, queries and box
 * filters. `installLayers` has to finish before a table is read, since it puts the file where the
 * descriptions from `tableOf` expect it.
 */
import { PrivateFiles } from '../../device/browser/file-system';
import layers from '../../device/browser/fixtures/layers.gpkg?url';
import { createSqlite } from '../../device/browser/sqlite';
import { PlatformPathProvider } from '../../device/paths';
import type { Platform } from '../../device/platform';
import type { Box } from '../../geo';
import type { PlainObject } from '../../kernel/checks';
import type { FilterAsset } from '../../model/filters/filter-tree';
import type { DescriptionAsset } from '../../services';
import { bboxFilterOf } from '../../services/filters/filter-geometries';
import type { Database } from './database';
import { DbManager } from './db-managers';

const base = 'https://device.example/files/';
const files = new PrivateFiles(base);
export const file = 'offline/layers.gpkg';
export const platform = {
  platformPathProvider: new PlatformPathProvider({ platform: 'Android' }, { externalDataDirectory: base }),
  sqlitePlugin: createSqlite(
    files,
    () => new Worker(new URL('../../device/browser/sqlite-worker.ts', import.meta.url), { type: 'module' }),
  ),
} as Platform;

/** Puts a fresh copy of a real GeoPackage on the device, and opens it. */
export async function installLayers(): Promise<Database> {
  await files.save(base + file, (await fetch(layers)).body!);
  return new DbManager(platform).openDatabase(file);
}

/**
 * A name that ends in '3857', such as 'parcels_3857', gets that CRS, and others get EPSG:4326.
 * `more` is spread last and replaces whole members.
 */
export const tableOf = (tableName: string, more: PlainObject = {}) => ({
  id: tableName,
  type: 'dbFeatureType',
  tableName,
  geometryColumnName: 'geom',
  geometryType: 'Point' as const,
  primaryKeyFieldName: 'fid',
  service: {
    id: 'package',
    type: 'db',
    dbType: 'gpkg',
    connectionString: file,
    serviceMetadata: {
      id: 'contents',
      type: 'gpkgServiceMetadata',
      contents: [
        { name: tableName, supportedCrses: [tableName.endsWith('3857') ? 'EPSG:3857' : 'EPSG:4326'] },
      ],
    },
  },
  ...more,
});
export const query = (source: PlainObject, filter: object) => ({
  type: 'query',
  source: source as DescriptionAsset,
  filter: filter as FilterAsset,
});
/**
 * The corners follow the axis order of `crsCode`, so north comes first unless another one is
 * given.
 */
export const box = (corners: Box, crsCode = 'EPSG:4326') => bboxFilterOf({ box: corners, crsCode });
