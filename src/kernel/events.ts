import { Observable } from 'rxjs';
import { checkThat, hasMethod, isFunction, isPlainObject } from './checks';
import type { Claimable, EventHandler, Listenable } from './contracts';
import { getLogger, type Logger, logFailure } from './logging';
import { isPromise } from './promises';

export type { EventHandler };

interface Registration {
  readonly handler: EventHandler;
  readonly isOnce: boolean;
}

/**
 * The base of everything that announces events. Handlers run after the emitting call has returned, in the
 * order of their registration, and the emission answers all their results.
 */
export class EventSourceMixin<Events extends object = Record<string, unknown>> implements Listenable<Events> {
  declare readonly _events?: Events;
  readonly #handlers = new Map<string, Registration[]>();
  readonly #logger: Logger;

  constructor(name = 'unknown') {
    this.#logger = getLogger(`EventSourceMixin [${name}]`);
  }

  on<E extends keyof Events & string>(event: E, handler: EventHandler<E, Events[E]>): void {
    this.#register(event, handler as EventHandler, false);
  }

  addListener<E extends keyof Events & string>(event: E, handler: EventHandler<E, Events[E]>): void {
    this.#register(event, handler as EventHandler, false);
  }

  once<E extends keyof Events & string>(event: E, handler: EventHandler<E, Events[E]>): void {
    this.#register(event, handler as EventHandler, true);
  }

  off<E extends keyof Events & string>(event: E, handler: EventHandler<E, Events[E]>): void {
    this.#logger.trace(`Unregistering event handler for event '${event}'`);
    this.#keep(event, (registration) => registration.handler !== handler);
  }

  removeListener<E extends keyof Events & string>(event: E, handler: EventHandler<E, Events[E]>): void {
    this.off(event, handler);
  }

  /** For the class's own methods. Fails with the first failure of a handler; the others run all the same. */
  async _emit<E extends keyof Events & string>(
    event: E,
    payload: Events[E] | Promise<Events[E]>,
  ): Promise<unknown[] | undefined> {
    const registrations = this.#handlers.get(event);
    if (registrations === undefined) {
      this.#logger.trace(`No event handlers for event (no handlers) '${event}'`);
      if (isPromise(payload)) await payload;
      return undefined;
    }
    this.#keep(event, ({ isOnce }) => !isOnce);
    const value = await payload;
    return Promise.all(
      registrations.map(async ({ handler }) => {
        this.#logger.trace(`Invoking event handler for event '${event}'`);
        return handler(event, value);
      }),
    );
  }

  #register(event: string, handler: EventHandler, isOnce: boolean): void {
    this.#logger.trace(`Registering event handler for event '${event}'${isOnce ? ' (once)' : ''}`);
    if (!isFunction(handler)) {
      this.#logger.error(`Handler for event ${event} is not a function (${handler})`);
    }
    this.#handlers.set(event, [...(this.#handlers.get(event) ?? []), { handler, isOnce }]);
  }

  /** Lists are replaced, never changed: an emission under way keeps the one that it took. */
  #keep(event: string, isKept: (registration: Registration) => boolean): void {
    const kept = this.#handlers.get(event)?.filter(isKept) ?? [];
    if (kept.length > 0) this.#handlers.set(event, kept);
    else this.#handlers.delete(event);
  }
}

/** What a change answers at once: it is done, whatever its listeners still do. */
export interface ChangeAnswer {
  readonly finished: Promise<void>;
}

/** An event source whose changes wait for no listener and fail with none. */
export class AnnouncingSource<Events extends object> extends EventSourceMixin<Events> {
  protected readonly logger: Logger;

  constructor(name: string) {
    super(name);
    this.logger = getLogger(name);
  }

  protected announce<E extends keyof Events & string>(event: E, payload: Events[E]): ChangeAnswer {
    this._emit(event, payload).catch(logFailure(this.logger, `A handler of "${event}"`));
    return { finished: Promise.resolve() };
  }
}

export type EventListener<T = never> = (value: T) => unknown;

interface ListenerEntry {
  readonly listener: EventListener;
  readonly isDefault: boolean;
}

const isNonEmptyString = (value: unknown): boolean => typeof value === 'string' && value !== '';

/**
 * Routes typed events to listeners. A listener claims an event by answering something truthy; the type's default
 * listener runs only when nobody did. An asynchronous answer counts by what it is fulfilled with.
 */
export class EventDispatcher<Events extends object = Record<string, unknown>> implements Claimable<Events> {
  declare readonly _events?: Events;
  private readonly entries = new Map<string, ListenerEntry[]>();

  readonly addEventListener = <E extends keyof Events & string>(
    type: E,
    listener: EventListener<Events[E]>,
  ): void => {
    const entries = this.entriesFor(type, listener);
    checkThat(!isRegistered(entries, listener), 'The listener has been already registered');
    this.entries.set(type, [...entries, { listener, isDefault: false }]);
  };

  readonly setDefaultEventListener = <E extends keyof Events & string>(
    type: E,
    listener: EventListener<Events[E]>,
  ): void => {
    const entries = this.entriesFor(type, listener);
    checkThat(
      !isRegistered(entries, listener),
      'The provided listener has already been registered for the event',
    );
    checkThat(
      !entries.some(({ isDefault }) => isDefault),
      'Only one default event listener might be registered for an event',
    );
    this.entries.set(type, [...entries, { listener, isDefault: true }]);
  };

  readonly removeEventListener = <E extends keyof Events & string>(
    type: E,
    listener: EventListener<Events[E]>,
  ): void => {
    const entries = this.entriesFor(type, listener);
    checkThat(isRegistered(entries, listener), 'The listener has not been registered for the event type');
    const kept = entries.filter((entry) => entry.listener !== listener);
    if (kept.length > 0) this.entries.set(type, kept);
    else this.entries.delete(type);
  };

  readonly fireEvent = async <E extends keyof Events & string>(
    type: E,
    value: Events[E],
  ): Promise<unknown> => {
    checkThat(isNonEmptyString(type), 'The type must be a string');
    checkThat(value !== undefined, 'The value is mandatory');
    const entries = this.entries.get(type) ?? [];
    const fallback = entries.find(({ isDefault }) => isDefault);
    const results = await Promise.all(
      entries.filter(({ isDefault }) => !isDefault).map(async ({ listener }) => listener(value as never)),
    );
    return results.some(Boolean) ? undefined : fallback?.listener(value as never);
  };

  private entriesFor(type: string, listener: EventListener): readonly ListenerEntry[] {
    checkThat(isNonEmptyString(type), 'The type must be a string');
    checkThat(isFunction(listener), 'The listener must be a function');
    return this.entries.get(type) ?? [];
  }
}

const isRegistered = (entries: readonly ListenerEntry[], listener: EventListener): boolean =>
  entries.some((entry) => entry.listener === listener);

export type ListenerMap<Events extends object> = { readonly [E in keyof Events]?: EventListener<Events[E]> };

/** One dispatcher for each group, with the group's default listeners, or those of "*", installed. */
export class EventDispatcherManager<Events extends object = Record<string, unknown>> {
  private readonly dispatchers = new Map<string, EventDispatcher<Events>>();
  private defaultEntry: ListenerMap<Events> = {};

  constructor(private readonly eventDispatcherFactory: { create(): EventDispatcher<Events> }) {
    checkThat(
      hasMethod(eventDispatcherFactory, 'create'),
      'eventDispatcherFactory must be an object with a create method',
    );
  }

  readonly getDispatcherForGroup = (groupName: string): EventDispatcher<Events> => {
    checkThat(isNonEmptyString(groupName) && groupName !== '*', 'A group name must be a string');
    return this.dispatchers.get(groupName) ?? this.createDispatcher(groupName, this.defaultEntry);
  };

  readonly setDefaultDispatcherMap = (
    defaultDispatchersMap: Readonly<Record<string, ListenerMap<Events>>>,
  ): void => {
    if (this.dispatchers.size > 0) {
      throw new Error(
        'InvalidState: setDefaultDispatcherMap can be invoked at most once and must be invoked before any other interaction with the eventDispatcherManager',
      );
    }
    checkThat(
      isRecordOf(defaultDispatchersMap, (group) => isRecordOf(group, isFunction)) &&
        Object.keys(defaultDispatchersMap).length > 0,
      'defaultDispatchersMap must be a string -> string -> function map',
    );
    const { '*': defaultEntry = {}, ...groups } = defaultDispatchersMap;
    for (const [groupName, listeners] of Object.entries(groups)) this.createDispatcher(groupName, listeners);
    this.defaultEntry = defaultEntry;
  };

  private createDispatcher(groupName: string, listeners: ListenerMap<Events>): EventDispatcher<Events> {
    const dispatcher = this.eventDispatcherFactory.create();
    for (const type of Object.keys(listeners) as (keyof Events & string)[]) {
      dispatcher.setDefaultEventListener(type, listeners[type]!);
    }
    this.dispatchers.set(groupName, dispatcher);
    return dispatcher;
  }
}

const isRecordOf = (value: unknown, holds: (member: unknown) => boolean): boolean =>
  isPlainObject(value) && Object.values(value).every(holds);

/** One listener that calls all the given ones and answers their results, or the first failure among them. */
export function MergeEventListener<T>(
  ...eventListeners: EventListener<T>[]
): (value: T) => Promise<unknown[]> {
  checkThat(
    eventListeners.length > 0 && eventListeners.every(isFunction),
    'eventListeners must be provided and must be valid',
  );
  return (value) => Promise.all(eventListeners.map(async (listener) => listener(value)));
}

/** The payloads of one event as a stream. */
export const eventStream = <Events extends object, E extends keyof Events & string>(
  source: Listenable<Events>,
  event: E,
): Observable<Events[E]> =>
  new Observable((subscriber) => {
    const handler = (_event: E, payload: Events[E]) => subscriber.next(payload);
    source.on(event, handler);
    return () => source.off(event, handler);
  });
