/*
 * Merges several sources into one stream and tolerates failures as long as one source holds out.
 * The creator starts building all member recordsets at once, and getRecords subscribes to them
 * together, so features of different members may interleave. A failed member is logged, reported
 * to the listener and replaced by an empty stream; only the failure of the last one left ends the
 * merge with an error.
 */
import { catchError, defer, EMPTY, from, merge, mergeMap, type Observable, throwError } from 'rxjs';
import type { Feature } from '../../geo';
import { getLogger } from '../../kernel/logging';
import { keepPending } from '../../kernel/promises';
import type { DescriptionAsset, QueryOptions } from '../../services';
import { ChangeRelay } from './change-emitters';
import type { ChangeEmitter, Recordset, RecordsetCreator, SourceFailureListener } from './recordset';

interface Member {
  readonly description: DescriptionAsset;
  readonly recordset: Promise<Recordset>;
}

const logger = getLogger('MergeRecordset');

/** Reads all its members at once and passes their features on as they arrive. */
export class MergeRecordset extends ChangeRelay implements Recordset {
  constructor(
    private readonly members: readonly Member[],
    changeEmitters: readonly ChangeEmitter[] = [],
  ) {
    super(changeEmitters);
  }

  readonly getRecords = (onSourceFailure?: SourceFailureListener): Observable<Feature> =>
    defer(() => {
      // Counted anew for each subscription, so failures of an earlier read don't weigh on a later
      // one.
      let sound = this.members.length;
      const read = ({ description, recordset }: Member): Observable<Feature> =>
        from(recordset).pipe(
          mergeMap((member) => member.getRecords(onSourceFailure)),
          catchError((error) => {
            // A merge inside this one has told of its own sources.
            if (description.type !== 'merge') {
              logger.warn(`The source ${nameOf(description)} failed`, error);
              onSourceFailure?.({ description, error });
            }
            // With three members the first two failures end quietly, and the third brings the
            // count to 0 and passes its own error on. Features already emitted stay emitted.
            return --sound > 0 ? EMPTY : throwError(() => error);
          }),
        );
      return merge(...this.members.map(read));
    });
}

const nameOf = ({ id, type, source }: DescriptionAsset): string => (source ? nameOf(source) : (id ?? type));

/** Members that shared a client id would supersede each other. */
const optionsOfMember = (options: QueryOptions | undefined, index: number): QueryOptions | undefined =>
  options?.clientId === undefined ? options : { ...options, clientId: `${options.clientId}/${index}` };

export const MergeRecordsetCreator: RecordsetCreator = (
  { sources = [] },
  factory,
  options,
  changeEmitters,
) => {
  const members = sources.map((description, index) => {
    // The async wrapper makes a creator that throws at once a rejection of this member alone.
    // Members get no change emitters, as these go to the merged recordset.
    const create = async () => factory.create(description, factory, optionsOfMember(options, index), []);
    return { description, recordset: keepPending(create()) };
  });
  return new MergeRecordset(members, changeEmitters);
};
