/*
 * Presents a store that holds a whole feature set as a recordset: reads come as a stream of single
 * features, and writes are told to listeners. The plural writes share one private method, which
 * checks the lists, awaits the store and announces its answer before handing it back. The singular
 * ones wrap their argument in an array and take the same path. A write that the store rejects is
 * therefore not announced, and its caller gets the rejection.
 */
import { defer, mergeAll, type Observable } from 'rxjs';
import type { Feature } from '../../geo';
import { checkThat } from '../../kernel/checks';
import { AnnouncingSource } from '../../kernel/events';
import type { QueryOptions } from '../../services';
import type { Chunk } from '../changes/feature-chunk';
import type { Recordset } from '../recordsets/recordset';
import type { SimpleFeatureStore } from './simple-store';

type WriteEvent = 'features-inserted' | 'features-updated' | 'features-deleted';
type Written = Promise<readonly Feature[]>;

/** Reads the features of a store, and also writes through it. Each write that succeeds is announced. */
export class LiveRemoteRecordset
  extends AnnouncingSource<Record<WriteEvent, readonly Feature[]>>
  implements Recordset
{
  constructor(
    private readonly store: SimpleFeatureStore,
    private readonly options?: QueryOptions,
  ) {
    super('LiveRemoteRecordset');
  }

  /**
   * The store is not asked until someone subscribes, and each subscription reads it again.
   * `mergeAll` then turns the one array of the answer into separate features.
   */
  readonly getRecords = (): Observable<Feature> =>
    defer(() => this.store.getFeatures(undefined, this.options)).pipe(mergeAll());

  readonly insertRecords = (records: readonly Feature[]): Written =>
    this.write('features-inserted', [records], () => this.store.insertFeatures(records));

  /** Of each record, only what the chunk at its position has is written. */
  readonly updateRecords = (records: readonly Feature[], chunks: readonly Chunk[]): Written =>
    this.write('features-updated', [records, chunks], () =>
      this.store.layChunks(records, chunks, this.options?.crs),
    );

  readonly deleteRecords = (records: readonly Feature[]): Written =>
    this.write('features-deleted', [records], () => this.store.deleteFeatures(records));

  readonly insertRecord = (record: Feature): Written => this.insertRecords([record]);
  readonly updateRecord = (record: Feature, chunk: Chunk): Written => this.updateRecords([record], [chunk]);
  readonly deleteRecord = (record: Feature): Written => this.deleteRecords([record]);

  private async write(event: WriteEvent, lists: readonly unknown[], action: () => Written): Written {
    // Before the store is called, so a bad list changes nothing. In an async method the failed
    // check reaches the caller as a rejection.
    checkThat(lists.every(Array.isArray), 'records must be an array');
    const answer = await action();
    this.announce(event, answer);
    return answer;
  }
}
