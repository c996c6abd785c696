import type { Lifetime } from '../../kernel/lifetime';
import type { Models } from '../../model/models';
import type { Services } from '../../services';
import { described } from '../recordsets/patterns';
import type { RecordsetPattern } from '../recordsets/recordset-manager';
import { CacheDbManager, type DatabaseDevice, DbManager } from './db-managers';
import { DbRecordsetCreator } from './db-recordset';
import { GpkgImageProvider } from './package-images';
import { SqlQueryProvider } from './sql-query-provider';
import { DbRecordsetSchemaProvider, DbUtils } from './tables';

export interface OfflineInputs {
  readonly models: Models;
  readonly services: Services;
  readonly platform: DatabaseDevice;
  readonly lifetime: Lifetime;
}

/** What reads the databases on the device. The stores that write to them will stand beside the recordsets. */
export function createOffline({ models, services, platform, lifetime }: OfflineInputs) {
  const dbManager = new CacheDbManager(new DbManager(platform), lifetime);
  const dbUtils = new DbUtils(models.crsManager, services.serviceMetadataUtils);
  const queryProvider = new SqlQueryProvider(new DbRecordsetSchemaProvider(dbManager), models.crsManager);
  const creator = DbRecordsetCreator({ models, services, dbManager, queryProvider, dbUtils });
  const recordsetFactoryPatterns: RecordsetPattern[] = [
    { pattern: described(['query', 'dbFeatureType'], 'db'), creator },
    { pattern: described(['query', 'query', 'dbFeatureType'], 'db'), creator },
    { pattern: described(['query', 'blob', 'dbFeatureType'], 'db'), creator },
  ];
  return {
    dbManager,
    queryProvider,
    recordsetFactoryPatterns,
    gpkgImageProvider: new GpkgImageProvider(dbManager),
  };
}
