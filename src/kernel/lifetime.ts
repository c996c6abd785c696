import type { Observable } from 'rxjs';
import type { Claimable, EventHandler, Listenable } from './contracts';
import { getLogger } from './logging';

const logger = getLogger('Lifetime');

/**
 * Owns what listens and waits: page listeners, timers, streams, watches. Ending it releases all of them, last
 * first, so that nothing of an ended context reacts to anything.
 */
export class Lifetime {
  private readonly controller = new AbortController();
  private readonly releases = new Set<() => unknown>();

  get signal(): AbortSignal {
    return this.controller.signal;
  }

  get hasEnded(): boolean {
    return this.signal.aborted;
  }

  /** Runs the release at the end; answers a function that runs it earlier. Each release runs once. */
  add(release: () => unknown): () => void {
    const once = () => {
      if (this.releases.delete(once)) release();
    };
    this.releases.add(once);
    if (this.hasEnded) once();
    return once;
  }

  /** A lifetime that ends with this one, or earlier. */
  child(): Lifetime {
    const child = new Lifetime();
    const forget = this.add(() => child.end());
    child.add(forget);
    return child;
  }

  listen(
    target: EventTarget,
    type: string,
    // biome-ignore lint/suspicious/noExplicitAny: the page's event classes follow from the type's name.
    listener: (event: any) => void,
    options: AddEventListenerOptions = {},
  ): () => void {
    if (this.hasEnded) return () => {};
    target.addEventListener(type, listener, options);
    return this.add(() => target.removeEventListener(type, listener, options));
  }

  /** Listens to an event source of the kernel. */
  on<Events extends object, E extends keyof Events & string>(
    source: Listenable<Events>,
    event: E,
    handler: EventHandler<E, Events[E]>,
  ): () => void {
    if (this.hasEnded) return () => {};
    source.on(event, handler);
    return this.add(() => source.off(event, handler));
  }

  /** Listens to an event dispatcher. */
  hear<Events extends object, E extends keyof Events & string>(
    dispatcher: Claimable<Events>,
    type: E,
    listener: (value: Events[E]) => unknown,
  ): () => void {
    if (this.hasEnded) return () => {};
    dispatcher.addEventListener(type, listener);
    return this.add(() => dispatcher.removeEventListener(type, listener));
  }

  subscribe<T>(stream: Observable<T>, next: (value: T) => void): () => void {
    if (this.hasEnded) return () => {};
    const subscription = stream.subscribe({ next, error: (error) => logger.error('A stream failed', error) });
    const stop = this.add(() => subscription.unsubscribe());
    subscription.add(stop);
    return stop;
  }

  timeout(action: () => void, delay: number): () => void {
    if (this.hasEnded) return () => {};
    const cancel = this.add(() => clearTimeout(timer));
    const timer = setTimeout(() => {
      cancel();
      action();
    }, delay);
    return cancel;
  }

  interval(action: () => void, delay: number): () => void {
    const timer = setInterval(action, delay);
    return this.add(() => clearInterval(timer));
  }

  end(): void {
    if (this.hasEnded) return;
    this.controller.abort();
    for (const release of [...this.releases].reverse()) {
      try {
        release();
      } catch (error) {
        logger.error('A release failed', error);
      }
    }
  }
}
