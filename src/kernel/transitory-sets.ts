import { checkIfFactoryIsValid, checkIfIsObjectWithMethods, checkThat, isAbsent } from './checks';
import { keepPending, type Pending } from './promises';
import { KeyedQueue, SerialQueue } from './queues';

export interface TransitoryItemFactory<Item, Subject, More extends unknown[] = []> {
  create(subject: Subject, ...more: More): Pending<Item>;
  dispose?(item: Item, subject: Subject, ...more: Partial<More>): unknown;
}

interface SubjectKeyExtractor<Subject, More extends unknown[]> {
  extractKey(subject: Subject, ...more: Partial<More>): unknown;
}

/**
 * Keeps one item for each key, made when it is first asked for. Calls for one key run one at a time, in the order
 * made, so a factory must not ask its own manager for the key in hand. Other keys don't wait.
 */
export class TransitorySetManager<Item, Subject, More extends unknown[] = []> {
  private readonly items = new Map<string, Item>();
  private readonly queue = new KeyedQueue();
  private readonly arrivals = new SerialQueue();

  constructor(
    private readonly transitoryItemFactory: TransitoryItemFactory<Item, Subject, More>,
    private readonly keyExtractor: SubjectKeyExtractor<Subject, More>,
  ) {
    checkIfFactoryIsValid('transitoryItemFactory', transitoryItemFactory);
    if (transitoryItemFactory.dispose !== undefined) {
      checkIfIsObjectWithMethods('transitoryItemFactory', transitoryItemFactory, ['dispose']);
    }
    checkIfIsObjectWithMethods('keyExtractor', keyExtractor, ['extractKey']);
  }

  /** Further arguments count only for the call that makes the item. */
  readonly getItem = (...args: [Subject, ...More]): Promise<Item> =>
    this.inTurn(args as [Subject, ...Partial<More>], async (key) => {
      if (!this.items.has(key)) this.items.set(key, await this.transitoryItemFactory.create(...args));
      return this.items.get(key) as Item;
    });

  /** An item whose disposal fails is kept. */
  readonly disposeItem = (...args: [Subject, ...Partial<More>]): Promise<void> =>
    this.inTurn(args, async (key) => {
      if (!this.items.has(key)) return;
      await this.transitoryItemFactory.dispose?.(this.items.get(key) as Item, ...args);
      this.items.delete(key);
    });

  private async inTurn<R>(args: [Subject, ...Partial<More>], work: (key: string) => Promise<R>): Promise<R> {
    checkThat(args.length > 0, 'args list cannot be empty');
    checkThat(!isAbsent(args[0]), 'args must have the fist argument non-empty');
    // Keys may become known in any order; calls join their key's queue in the order made.
    const queued = this.arrivals.run(async () => {
      const key = String(await this.keyExtractor.extractKey(...args));
      return { done: keepPending(this.queue.run(key, () => work(key))) };
    });
    return (await queued).done;
  }
}
