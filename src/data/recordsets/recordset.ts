import type { Observable } from 'rxjs';
import type { Feature } from '../../geo';
import type { Listenable } from '../../kernel/contracts';
import type { Pending } from '../../kernel/promises';
import type { DescriptionAsset, QueryOptions } from '../../services/requests/query-client';

export interface Recordset {
  /** Nothing is read before the stream is observed, and each observation reads anew. One error ends it. */
  getRecords(): Observable<Feature>;
}

/** Tells that what a source holds has changed. */
export type ChangeEmitter = Listenable<{ change: unknown }>;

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
