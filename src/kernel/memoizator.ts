import { isAbsent, isFunction, isObject, isPlainObject } from './checks';
import { isEqual } from './objects';

export interface MemoizatorOptions {
  /** Values put in front of every key, so that functions with equal arguments stay apart. */
  readonly additionalParams?: readonly unknown[] | undefined;
}

type AnyFunction<A extends unknown[], R> = (...args: A) => R;

/** Remembers answers by the value of the arguments. Promises are kept as they are, failed ones too. */
export class Memoizator {
  private readonly entries: { readonly key: readonly unknown[]; readonly answer: unknown }[] = [];

  lift<A extends unknown[], R>(fn: AnyFunction<A, R>): AnyFunction<A, R>;
  lift<A extends unknown[], R>(options: MemoizatorOptions, fn: AnyFunction<A, R>): AnyFunction<A, R>;
  lift<A extends unknown[], R>(
    first: MemoizatorOptions | AnyFunction<A, R>,
    second?: AnyFunction<A, R>,
  ): AnyFunction<A, R> {
    const [options, fn] = second === undefined && isFunction(first) ? [undefined, first] : [first, second];
    if (!isFunction(fn) || (!isAbsent(options) && (!isObject(options) || isFunction(options)))) {
      throw new Error('ArgumentError: ');
    }
    const prefix = (options as MemoizatorOptions | undefined)?.additionalParams ?? [];
    if (!Array.isArray(prefix)) throw new Error('options.additionalParams should be an array if provided');

    return (...args) => {
      const key = [...prefix, ...args];
      const known = this.entries.find((entry) => isEqual(entry.key, key));
      if (known !== undefined) return known.answer as R;
      const answer = (fn as AnyFunction<A, R>)(...args);
      // A copy, so that a caller who changes its argument later does not change the key.
      this.entries.push({ key: structuralCopy(key) as unknown[], answer });
      return answer;
    };
  }
}

function structuralCopy(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(structuralCopy);
  if (!isPlainObject(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, structuralCopy(member)]));
}

/** Keeps one promise for each key; a failed one is forgotten, so that the next call tries again. */
export class PromiseMemo<K, V> {
  private readonly promises = new Map<K, Promise<V>>();

  get(key: K, make: () => Promise<V>): Promise<V> {
    const kept = this.promises.get(key);
    if (kept !== undefined) return kept;
    const promise = make();
    this.promises.set(key, promise);
    promise.catch(() => {
      if (this.promises.get(key) === promise) this.promises.delete(key);
    });
    return promise;
  }

  delete(key: K): void {
    this.promises.delete(key);
  }
}
