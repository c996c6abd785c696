import { defer, mergeAll, type Observable } from 'rxjs';
import type { Feature } from '../../geo';
import { checkIfIsObjectWithMethods } from '../../kernel/checks';
import { AnnouncingSource } from '../../kernel/events';
import { allEnded } from '../../kernel/promises';
import { SerialQueue } from '../../kernel/queues';
import {
  type CommitHandler,
  type Journal,
  type Modifier,
  TransactionDecorator,
} from '../../kernel/transactions';
import type { QueryOptions } from '../../services';
import type { LocalRemoteIdPair } from '../changes/change-handle';
import type { ChunksAndIds, FeatureStore, FilterModel, StoreItems } from './store';

/** Does nothing: what counts is that its calls are journalled. */
class Writes<Items extends StoreItems> {
  insertFeature(_item: Items['written']): void {}
  insertFeatures(_items: readonly Items['written'][]): void {}
  updateFeature(_item: Items['written']): void {}
  updateFeatures(_items: readonly Items['written'][]): void {}
  deleteFeature(_item: Items['deleted']): void {}
  deleteFeatures(_items: readonly Items['deleted'][]): void {}
}

const kinds = ['insert', 'update', 'delete'] as const;
type Kind = (typeof kinds)[number];

const writes = kinds.flatMap((kind) => [`${kind}Feature`, `${kind}Features`] as const);
const FeatureRepositorySession = TransactionDecorator(Writes<StoreItems>, 'FeatureRepositorySession', {
  transacted: writes,
  mutating: writes,
});

/** What the store answered; nothing for a kind of which the commit held no item. */
export interface CommitAnswer<Items extends StoreItems = ChunksAndIds> {
  readonly insert: readonly Items['answered'][] | undefined;
  readonly update: readonly Items['answered'][] | undefined;
  readonly delete: readonly Items['deleted'][] | undefined;
}

export interface RepositoryTransaction<Items extends StoreItems = ChunksAndIds> {
  readonly modifier: Modifier<Writes<Items>>;
  readonly transaction: { readonly transactionId: string; commit(): Promise<CommitAnswer<Items>> };
}

interface RepositoryEvents<Items extends StoreItems> {
  'features-inserted': readonly Items['answered'][];
  'features-updated': readonly Items['answered'][];
  'features-deleted': readonly Items['deleted'][];
  /**
   * A write has failed, but these features got their new ids before that. Sent again as they were, they would be
   * stored twice; a joined one may still lack a side, which an update under its new id writes.
   */
  'ids-given-before-failure': readonly LocalRemoteIdPair[];
}

const events = {
  insert: 'features-inserted',
  update: 'features-updated',
  delete: 'features-deleted',
} as const;

/** Reads and writes one feature source. Nothing is rolled back: what its event has told is written. */
export class FeatureRepository<Items extends StoreItems = ChunksAndIds> extends AnnouncingSource<
  RepositoryEvents<Items>
> {
  private readonly session = new FeatureRepositorySession();
  private readonly commits = new SerialQueue();

  constructor(private readonly store: FeatureStore<Items>) {
    super('FeatureRepository');
    checkIfIsObjectWithMethods('featureStore', store, [
      'getFeatures',
      ...kinds.map((kind) => `${kind}Features`),
    ]);
    // In turn, or an older value might reach the store last.
    this.session.setOnTransactionCommitHandler((journal) => this.commits.run(() => this.write(journal)));
  }

  readonly getFeatures = (filter?: FilterModel, options?: QueryOptions): Observable<Feature> =>
    defer(() => this.store.getFeatures(filter, options)).pipe(mergeAll());

  readonly insertFeatures = (items: readonly Items['written'][]) => this.commitAlone('insert', items);
  readonly updateFeatures = (items: readonly Items['written'][]) => this.commitAlone('update', items);
  readonly deleteFeatures = (items: readonly Items['deleted'][]) => this.commitAlone('delete', items);

  readonly insertFeature = async (item: Items['written']) => (await this.insertFeatures([item]))?.[0];
  readonly updateFeature = async (item: Items['written']) => (await this.updateFeatures([item]))?.[0];
  readonly deleteFeature = async (item: Items['deleted']) => (await this.deleteFeatures([item]))?.[0];

  /** For several writes in one commit. No other write begins until it is committed. */
  readonly openTransaction = async (): Promise<RepositoryTransaction<Items>> => {
    const { modifier, transaction } = await this.session.openTransaction();
    let isCommitted = false;
    const unlessLate = (name: (typeof writes)[number]) => async (items: never) => {
      // Nobody would read that journal again.
      if (isCommitted) throw new Error('InvalidState: The transaction has been committed');
      return modifier[name](items);
    };
    const guarded = Object.fromEntries(writes.map((name) => [name, unlessLate(name)]));
    const commit = async () => {
      isCommitted = true;
      await modifier.whenJournalled();
      return transaction.commit() as Promise<CommitAnswer<Items>>;
    };
    return { modifier: { ...modifier, ...guarded }, transaction: { ...transaction, commit } };
  };

  /** Commits then go to the handler, and no longer to the store. */
  readonly setOnTransactionCommitHandler = (handler: CommitHandler): void =>
    this.session.setOnTransactionCommitHandler(handler);

  private async commitAlone<K extends Kind>(
    kind: K,
    items: readonly unknown[],
  ): Promise<CommitAnswer<Items>[K]> {
    const { modifier, transaction } = await this.openTransaction();
    const [, answer] = await allEnded([modifier[`${kind}Features`](items), transaction.commit()]);
    return answer?.[kind];
  }

  private async write(journal: Journal): Promise<CommitAnswer<StoreItems>> {
    const [insert, update, remove] = await allEnded(kinds.map((kind) => this.writeKind(kind, journal)));
    return { insert, update, delete: remove };
  }

  private async writeKind(kind: Kind, journal: Journal): Promise<readonly unknown[] | undefined> {
    const args = journal.filter(({ method }) => method.startsWith(kind)).flatMap((entry) => entry.args);
    const items = (await Promise.all(args)).flat();
    if (items.length === 0) return undefined;
    const given: LocalRemoteIdPair[] = [];
    try {
      const answer = await (kind === 'delete'
        ? this.store.deleteFeatures(items)
        : this.store[`${kind}Features`](items, (pair) => given.push(pair)));
      this.announce(events[kind], answer);
      return answer;
    } catch (error) {
      if (given.length > 0) this.announce('ids-given-before-failure', given);
      throw error;
    }
  }
}
