import type { Observable } from 'rxjs';
import type { Feature } from '../../geo';
import type { Listenable } from '../../kernel/contracts';
import type { Pending } from '../../kernel/promises';
import type { DescriptionAsset, QueryOptions } from '../../services/requests/query-client';

/** A source has failed without failing the stream: others go on, or its client counts that as nothing found. */
export interface SourceFailure {
  readonly description: DescriptionAsset;
  readonly error: unknown;
}
export type SourceFailureListener = (failure: SourceFailure) => void;

export interface Recordset {
  /**
   * Nothing is read before the stream is observed, and each observation reads anew. One error ends it. Where several
   * sources are read, the listener hears of each that fails, and the stream fails only when all have. It also hears
   * of a failure that a client has answered as an empty page.
   */
  getRecords(onSourceFailure?: SourceFailureListener): Observable<Feature>;
}

export interface SourceChange {
  readonly type: 'insert' | 'update' | 'delete';
  readonly items: readonly unknown[];
  readonly context: unknown;
}

/** Tells that what a source holds has changed. */
export type ChangeEmitter = Listenable<{ change: SourceChange }>;

/** Makes the recordset of one kind of description; those of its parts come from the factory. */
export type RecordsetCreator = (
  description: DescriptionAsset,
  recordsetFactory: RecordsetFactory,
  options?: QueryOptions,
  changeEmitters?: readonly ChangeEmitter[],
) => Pending<Recordset>;

export interface RecordsetFactory {
  readonly create: RecordsetCreator;
}
