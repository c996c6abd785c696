import { Factory } from '../../kernel/factories';
import type { Models } from '../../model/models';
import type { ChangeHandleManager } from '../changes/change-handles';
import { MergeRecordsetCreator } from './merge-recordset';
import { described } from './patterns';
import { PendingChangesRecordsetCreator } from './pending-changes-recordset';
import type { RecordsetFactory } from './recordset';
import { emptyRecordset, type RecordsetPattern } from './recordset-manager';

interface RecordsetTableInputs {
  readonly models: Pick<Models, 'modelManager'>;
  readonly changeHandleTransitorySetManager: ChangeHandleManager;
  readonly extendedRecordsetFactoryPatterns: readonly RecordsetPattern[];
}

/** Which recordset reads which description. The first row that matches wins; what none can read is empty. */
export function createRecordsetFactory({
  models,
  changeHandleTransitorySetManager,
  extendedRecordsetFactoryPatterns,
}: RecordsetTableInputs): RecordsetFactory {
  const pendingChanges = PendingChangesRecordsetCreator(
    changeHandleTransitorySetManager,
    models.modelManager,
    'inMemoryStore',
  );
  return new Factory([
    ...extendedRecordsetFactoryPatterns,
    { pattern: described(['query', 'inMemoryStore']), creator: pendingChanges },
    { pattern: described(['merge']), creator: MergeRecordsetCreator },
    { creator: () => emptyRecordset },
  ]);
}
