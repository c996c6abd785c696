/*
 * Adds defaults to observables and insertion and removal by index to observable arrays, and
 * declares both to the kit's types. The functions only take effect once they are registered with
 * the kit.
 */
import type * as ko from 'knockout';
import { isAbsent } from '../kernel/checks';

declare module 'knockout' {
  interface ExtendersOptions<T> {
    defaultValue: T;
  }
  interface ObservableArrayFunctions<T> {
    insertAt(index: number, item: T): void;
    removeAt(index: number): void;
  }
}

export interface ObservableWithDefault<T> extends ko.Observable<T> {
  readonly defaultValue: T;
  useDefaultValue(): void;
}

export function defaultValueExtender<T>(target: ko.Observable<T>, defaultValue: T): ObservableWithDefault<T> {
  // `peek` reads without making a surrounding computed depend on the target. Held values such as
  // 0, false or an empty text stay.
  if (isAbsent(target.peek()) && !isAbsent(defaultValue)) target(defaultValue);
  return Object.assign(target, { defaultValue, useDefaultValue: () => target(defaultValue) });
}

export const listOperations = {
  insertAt<T>(this: ko.ObservableArray<T>, index: number, item: T): void {
    this.splice(index, 0, item);
  },
  removeAt<T>(this: ko.ObservableArray<T>, index: number): void {
    this.splice(index, 1);
  },
};
