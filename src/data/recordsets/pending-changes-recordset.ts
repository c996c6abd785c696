/*
 * Lays the pending edits of a change handle over the features of a stored source. The creator
 * finds the store inside the description, builds its recordset and fetches the handle; each
 * getRecords call then reads the store to its end and applies deletions, updates and creations in
 * memory.
 */
import { defer, lastValueFrom, mergeAll, type Observable, toArray } from 'rxjs';
import type { Feature } from '../../geo';
import { checkIfIsObject } from '../../kernel/checks';
import { findFsds } from '../../kernel/objects';
import { keepPending } from '../../kernel/promises';
import type { ModelProvider } from '../../model/document/model-manager';
import { idOf } from '../changes/base-set';
import type { ChangeHandle } from '../changes/change-handle';
import type { ChangeHandleManager } from '../changes/change-handles';
import { withChunk } from '../changes/feature-chunk';
import type { Recordset, RecordsetCreator } from './recordset';

/** A source as it has been edited: without what is deleted, with what is updated, and then what is created. */
export class PendingChangesRecordset implements Recordset {
  constructor(
    private readonly recordset: Recordset,
    private readonly changeHandle: ChangeHandle,
  ) {}

  /** Unlike the others, this one reads at the call. */
  readonly getRecords = (): Observable<Feature> => {
    // All subscribers to one returned stream share this read; later edits show only after another
    // call of getRecords.
    const edited = keepPending(this.read());
    return defer(() => edited).pipe(mergeAll());
  };

  private async read(): Promise<Feature[]> {
    const { recordset, changeHandle } = this;
    const stored = await lastValueFrom(recordset.getRecords().pipe(toArray()));
    // Taken after the stored features have arrived, so edits made during that read are included.
    // The three lists below use this one revision and therefore agree with each other.
    const revision = changeHandle.getCurrentRevision();
    const deleted = new Set(changeHandle.getDeletedFeatureIds(revision));
    const chunks = new Map(
      changeHandle.getUpdatedFeatureChunks(revision).map((one) => [one.featureId, one.chunk]),
    );
    // Deletion comes before the update, so a feature that is both deleted and updated stays out.
    // Created features are appended as they are, after the stored ones.
    return stored
      .filter((feature) => !deleted.has(idOf(feature)))
      .map((feature) => {
        const chunk = chunks.get(idOf(feature));
        return chunk === undefined ? feature : withChunk(feature, chunk);
      })
      .concat(changeHandle.getCreatedFeatures(revision));
  }
}

/** Reads the description of the given type that lies inside; a query's filter is not applied. */
export const PendingChangesRecordsetCreator =
  (changeHandles: ChangeHandleManager, modelManager: ModelProvider, type: string): RecordsetCreator =>
  async (description, recordsetFactory) => {
    const [store] = findFsds(description, (level) => level.type === type);
    checkIfIsObject('fsd', store);
    const recordset = await recordsetFactory.create(store, recordsetFactory);
    // The handle belongs to the model of the whole description, not to that of the store found
    // inside it.
    const model = await modelManager.getModel('featureSourceDescription', description);
    return new PendingChangesRecordset(recordset, await changeHandles.getItem(model));
  };
