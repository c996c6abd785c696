import type { Pending } from './promises';

/** Work runs one at a time, in the order given, whether the earlier work failed or not. */
export class SerialQueue {
  private end: Promise<unknown> = Promise.resolve();

  run<R>(work: () => Pending<R>): Promise<R> {
    const result = this.end.then(work);
    this.end = result.catch(() => {});
    return result;
  }
}

/** The same for each key: other keys don't wait. */
export class KeyedQueue {
  private readonly ends = new Map<string, Promise<void>>();

  run<R>(key: string, work: () => Pending<R>): Promise<R> {
    const result = (this.ends.get(key) ?? Promise.resolve()).then(work);
    const leave = (): void => {
      if (this.ends.get(key) === end) this.ends.delete(key);
    };
    const end = result.then(leave, leave);
    this.ends.set(key, end);
    return result;
  }
}
