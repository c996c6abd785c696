/*
 * Builds the readers of the device's databases and the inputs of the stores that write to them.
 * One CacheDbManager runs through the schema provider, the recordset creator, the image provider
 * and the store inputs, so readers and writers share a connection to each file. The SQL query
 * provider is shared the same way, which gives reading and writing the same view of a table's
 * schema.
 */
import type { Lifetime } from '../../kernel/lifetime';
import type { Models } from '../../model/models';
import type { Services } from '../../services';
import { described } from '../recordsets/patterns';
import type { RecordsetPattern } from '../recordsets/recordset-manager';
import { CacheDbManager, type DatabaseDevice, DbManager } from './db-managers';
import { DbRecordsetCreator } from './db-recordset';
import type { DbStoreInputs } from './db-store-client';
import { GpkgImageProvider } from './package-images';
import { type ExecuteQueryHandler, neutralQueryHandler } from './query-hooks';
import { SqlQueryProvider } from './sql-query-provider';
import { DbRecordsetSchemaProvider, DbUtils } from './tables';

export interface OfflineInputs {
  readonly models: Models;
  readonly services: Services;
  readonly platform: DatabaseDevice;
  readonly lifetime: Lifetime;
  /**
   * When it is left out, neutralQueryHandler takes its place, so the store inputs carry a handler
   * in either case.
   */
  readonly executeQueryHandler?: ExecuteQueryHandler | undefined;
}

/** What reads the databases on the device, and what the stores that write to them are made of. */
export function createOffline({
  models,
  services,
  platform,
  lifetime,
  executeQueryHandler = neutralQueryHandler,
}: OfflineInputs) {
  // Connections are cached per instance. A second manager would open the same file again, and
  // closeAllDatabases on this one would not close it.
  const dbManager = new CacheDbManager(new DbManager(platform), lifetime);
  const dbUtils = new DbUtils(models.crsManager, services.serviceMetadataUtils);
  const recordsetSchemaProvider = new DbRecordsetSchemaProvider(dbManager);
  const queryProvider = new SqlQueryProvider(recordsetSchemaProvider, models.crsManager);
  const creator = DbRecordsetCreator({ models, services, dbManager, queryProvider, dbUtils });
  // The chains run from the outermost description inwards: one or two queries, perhaps a blob
  // source, then the table.
  const recordsetFactoryPatterns: RecordsetPattern[] = [
    { pattern: described(['query', 'dbFeatureType'], 'db'), creator },
    { pattern: described(['query', 'query', 'dbFeatureType'], 'db'), creator },
    { pattern: described(['query', 'blob', 'dbFeatureType'], 'db'), creator },
    { pattern: described(['query', 'query', 'blob', 'dbFeatureType'], 'db'), creator },
  ];
  // Only the stores get executeQueryHandler; the recordset creator above is made without it, so
  // the hooks do not see its reads.
  const dbStoreInputs: DbStoreInputs = {
    models,
    dbManager,
    queryProvider,
    recordsetSchemaProvider,
    dbUtils,
    executeQueryHandler,
  };
  return {
    dbStoreInputs,
    dbManager,
    queryProvider,
    recordsetFactoryPatterns,
    gpkgImageProvider: new GpkgImageProvider(dbManager),
  };
}
