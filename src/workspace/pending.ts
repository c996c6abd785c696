/** A value, or the promise of one. */
export type Pending<T> = T | Promise<T>;

/** Keeps a promise that may never be asked for: whoever asks hears of its failure, the page does not. */
export function keepPending<T>(promise: Promise<T>): Promise<T> {
  promise.catch(() => {});
  return promise;
}
