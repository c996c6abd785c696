import { defer, mergeMap } from 'rxjs';
import { onFirstUse } from '../../kernel/first-use';
import { monikerOf } from '../../model/sources/source-kit';
import { described } from '../recordsets/patterns';
import type { RecordsetCreator } from '../recordsets/recordset';
import type { RecordsetPattern } from '../recordsets/recordset-manager';
import type { FeatureRepositoryProvider, RepositoryInputs } from './repository-provider';

/** The rows of the recordset table for sources that are read through what writes them. */
export function createStoreRecordsetPatterns(
  inputs: RepositoryInputs,
  repositories: Pick<FeatureRepositoryProvider, 'getByMoniker'>,
): RecordsetPattern[] {
  const liveCreator = onFirstUse(inputs.lifetime, async () =>
    (await import('./store-table')).LiveRemoteRecordsetCreator(inputs),
  );
  const live: RecordsetCreator = async (...args) => (await liveCreator())(...args);

  /** All that the repository has: neither the query's filter nor the options count. */
  const ofRepository: RecordsetCreator = (description) => ({
    getRecords: () =>
      defer(async () => {
        const model = await inputs.models.modelManager.getModel('featureSourceDescription', description);
        return repositories.getByMoniker(await monikerOf(model));
      }).pipe(mergeMap((repository) => repository.getFeatures())),
  });

  return [
    { pattern: described(['geoJsonFile'], 'geoJsonFileService'), creator: live },
    { pattern: described(['query', 'wfsFeatureType'], 'kvsService'), creator: ofRepository },
  ];
}
