import { hasMethod } from './checks';

/** A value, or the promise of one. */
export type Pending<T> = T | Promise<T>;

export const isPromise = (value: unknown): value is Promise<unknown> => hasMethod(value, 'then');

/** Keeps a promise that may never be asked for: whoever asks hears of its failure, the page does not. */
export function keepPending<T>(promise: Promise<T>): Promise<T> {
  promise.catch(() => {});
  return promise;
}

/** Like `Promise.all`, but tells of the first failure only when all the others have ended too. */
export async function allEnded<const T extends readonly unknown[]>(promises: T) {
  const all = keepPending(Promise.all(promises));
  await Promise.allSettled(promises);
  return all;
}

export interface Deferred<T> {
  readonly promise: Promise<T>;
  readonly resolve: (value: T | PromiseLike<T>) => void;
  readonly reject: (reason: unknown) => void;
}

/** A promise that somebody else settles. */
export function createDeferred<T = void>(): Deferred<T> {
  let resolve!: Deferred<T>['resolve'];
  let reject!: Deferred<T>['reject'];
  const promise = new Promise<T>((onResolve, onReject) => {
    resolve = onResolve;
    reject = onReject;
  });
  return { promise, resolve, reject };
}

/** Lets other work go first. A message does it: browsers stretch timers that follow each other to 4 ms. */
export const nextTask = (): Promise<void> =>
  new Promise((resolve) => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => {
      port1.close();
      resolve();
    };
    port2.postMessage(null);
  });

/** Waits for a promise, but no longer than that many milliseconds. A failure within that time is passed on. */
export async function waitAtMost(milliseconds: number, promise: Promise<unknown>): Promise<void> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const timeout = new Promise((resolve) => {
    timer = setTimeout(resolve, milliseconds);
  });
  try {
    await Promise.race([promise, timeout]);
  } finally {
    clearTimeout(timer);
  }
}
