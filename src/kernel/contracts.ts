/** What rooms hand to each other without knowing the classes behind it. */

export type EventHandler<E extends string = string, P = unknown> = (event: E, payload: P) => unknown;

/** An event source as its listeners see it. */
export interface Listenable<Events extends object> {
  on<E extends keyof Events & string>(event: E, handler: EventHandler<E, Events[E]>): void;
  off<E extends keyof Events & string>(event: E, handler: EventHandler<E, Events[E]>): void;
  /** Never set: it tells the compiler the events, which it cannot read from the operations. */
  readonly _events?: Events;
}

/** An event dispatcher as its listeners see it. One that answers something truthy claims the event. */
export interface Claimable<Events extends object> {
  addEventListener<E extends keyof Events & string>(type: E, listener: (value: Events[E]) => unknown): void;
  removeEventListener<E extends keyof Events & string>(
    type: E,
    listener: (value: Events[E]) => unknown,
  ): void;
  readonly _events?: Events;
}

export interface ActiveModelHandleLike<M> {
  loadModel(model: M): Promise<M | undefined>;
  unsetModel(): Promise<M | undefined>;
  getModel(): Promise<M | undefined>;
  hasModel(): Promise<boolean>;
}

export type EntrySetEvents<E> = { 'entries-added': E[]; 'entries-removed': E[] };

export interface EntrySetHandleLike<E> extends Listenable<EntrySetEvents<E>> {
  loadModel(entries: readonly E[]): Promise<unknown>;
  add(entries: readonly E[]): Promise<unknown>;
  remove(entries: readonly E[]): Promise<unknown>;
  clear(): Promise<unknown>;
  getModel(): Promise<E[]>;
  isEmpty(): Promise<boolean>;
}

export interface KeyExtractor<E, K = string> {
  extractKey(entry: E): K | Promise<K>;
}

export interface Translator {
  getTranslation(group: string, key: string): string;
}
