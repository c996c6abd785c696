import {
  checkIfIsArray,
  checkIfIsFunction,
  checkIfIsObject,
  checkIfIsObjectWithMethods,
  checkThat,
  hasMethod,
  isAbsent,
} from './checks';
import type { ActiveModelHandleLike, EntrySetEvents, EntrySetHandleLike, KeyExtractor } from './contracts';
import { EventSourceMixin } from './events';
import type { Lifetime } from './lifetime';
import { getLogger, logFailure } from './logging';
import { createDeferred } from './promises';

export type ActiveModelEvents<M> = { 'model-changed': M; 'model-unset': M };

const activeModelLogger = getLogger('ActiveModelHandle');

/** Holds one current value. Early readers wait for the first one; a change resolves when its handlers are done. */
export class ActiveModelHandle<M>
  extends EventSourceMixin<ActiveModelEvents<M>>
  implements ActiveModelHandleLike<M>
{
  private model: M | undefined;
  private readonly firstLoad = createDeferred();

  constructor() {
    super('ActiveModelHandle');
  }

  readonly loadModel = async (model: M): Promise<M | undefined> => {
    activeModelLogger.debug('loadModel [START]');
    this.model = model;
    this.firstLoad.resolve();
    activeModelLogger.debug('loadModel [STOP]');
    await this._emit('model-changed', model);
    return this.model;
  };

  /** Answers the removed model. False, 0 and "" count as none here and stay. */
  readonly unsetModel = async (): Promise<M | undefined> => {
    const removed = this.model;
    if (!removed) return undefined;
    this.model = undefined;
    await this._emit('model-unset', removed);
    return removed;
  };

  readonly getModel = async (): Promise<M | undefined> => {
    await this.firstLoad.promise;
    return this.model;
  };

  readonly hasModel = async (): Promise<boolean> => !isAbsent(this.model);
}

const entrySetLogger = getLogger('EntrySetHandle');

/**
 * Holds entries by key and announces exactly those that came or went. Keys may be asynchronous; once they are
 * known, a change is made in one step.
 */
export class EntrySetHandle<E> extends EventSourceMixin<EntrySetEvents<E>> implements EntrySetHandleLike<E> {
  private entries = new Map<string, E>();

  constructor(private readonly keyExtractor: KeyExtractor<E>) {
    super('EntrySetHandle');
    checkIfIsObject('keyExtractor', keyExtractor);
    checkThat(hasMethod(keyExtractor, 'extractKey'), 'keyExtractor must have a method extractKey');
  }

  /** Replaces the whole set. An entry whose key stays is replaced without an event. */
  readonly loadModel = async (entries: readonly E[]): Promise<unknown> => {
    const next = await this.byKey(entries);
    const former = this.entries;
    this.entries = next;
    this.emitAny('entries-added', without(next, former)).catch(
      logFailure(entrySetLogger, 'A handler of "entries-added"'),
    );
    return this.emitAny('entries-removed', without(former, next));
  };

  readonly add = async (entries: readonly E[]): Promise<unknown> => {
    const added = without(await this.byKey(entries), this.entries);
    for (const [key, entry] of added) this.entries.set(key, entry);
    return this.emitAny('entries-added', added);
  };

  readonly remove = async (entries: readonly E[]): Promise<unknown> => {
    const given = await this.byKey(entries);
    const removed = new Map([...this.entries].filter(([key]) => given.has(key)));
    for (const key of removed.keys()) this.entries.delete(key);
    return this.emitAny('entries-removed', removed);
  };

  readonly clear = async (): Promise<unknown> => {
    const removed = this.entries;
    this.entries = new Map();
    return this.emitAny('entries-removed', removed);
  };

  readonly getModel = async (): Promise<E[]> => [...this.entries.values()];

  readonly isEmpty = async (): Promise<boolean> => this.entries.size === 0;

  private async byKey(entries: readonly E[]): Promise<Map<string, E>> {
    checkIfIsArray('entries', entries);
    const keys = await Promise.all(entries.map((entry) => this.keyExtractor.extractKey(entry)));
    return new Map(keys.map((key, index) => [key, entries[index]!]));
  }

  private async emitAny(event: keyof EntrySetEvents<E>, entries: ReadonlyMap<string, E>): Promise<unknown> {
    return entries.size === 0 ? undefined : this._emit(event, [...entries.values()]);
  }
}

/** The entries whose keys the others lack. */
const without = <E>(entries: ReadonlyMap<string, E>, others: ReadonlyMap<string, E>): Map<string, E> =>
  new Map([...entries].filter(([key]) => !others.has(key)));

/**
 * Shows an entry set through a predicate. Only what `getModel` answers is filtered: changes go to the whole set,
 * and every event of it is passed on as it is, until the lifetime ends.
 */
export class FilteringEntrySetHandle<E>
  extends EventSourceMixin<EntrySetEvents<E>>
  implements EntrySetHandleLike<E>
{
  constructor(
    private readonly entrySetHandle: EntrySetHandleLike<E>,
    private readonly predicate: (entry: E) => boolean,
    lifetime: Lifetime,
  ) {
    super('FilteringEntrySetHandle');
    checkIfIsObjectWithMethods('entrySetHandle', entrySetHandle, [
      'on',
      'off',
      'getModel',
      'loadModel',
      'clear',
      'add',
      'remove',
      'isEmpty',
    ]);
    checkIfIsFunction('predicate', predicate);
    for (const event of ['entries-added', 'entries-removed'] as const) {
      lifetime.on(entrySetHandle, event, (_event, entries) => this._emit(event, entries));
    }
  }

  readonly getModel = async (): Promise<E[]> =>
    (await this.entrySetHandle.getModel()).filter((entry) => this.predicate(entry));

  readonly loadModel = (entries: readonly E[]): Promise<unknown> => this.entrySetHandle.loadModel(entries);
  readonly add = (entries: readonly E[]): Promise<unknown> => this.entrySetHandle.add(entries);
  readonly remove = (entries: readonly E[]): Promise<unknown> => this.entrySetHandle.remove(entries);
  readonly clear = (): Promise<unknown> => this.entrySetHandle.clear();
  readonly isEmpty = (): Promise<boolean> => this.entrySetHandle.isEmpty();
}
