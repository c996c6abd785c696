import { ArrayDimensionException, NotAnArrayException } from './errors';

function requireArray(value: unknown, subject = 'Parameter'): asserts value is unknown[] {
  if (!Array.isArray(value)) throw new NotAnArrayException(`${subject} is not an array`);
}

function requireArrays(a: unknown, b: unknown): void {
  requireArray(a, 'First parameter');
  requireArray(b, 'Second parameter');
}

export function cloneArray<T>(list: readonly T[]): T[] {
  requireArray(list);
  return [...list];
}

export function sumArrays(a: readonly number[], b: readonly number[]): number[] {
  requireArrays(a, b);
  if (a.length !== b.length) throw new ArrayDimensionException('Input arrays are not the same length');
  return a.map((value, index) => value + b[index]!);
}

export function contains<T>(list: readonly T[], value: T): boolean {
  requireArray(list);
  return list.indexOf(value) !== -1;
}

export function compArrays(a: readonly unknown[], b: readonly unknown[]): boolean {
  requireArrays(a, b);
  return a.length === b.length && a.every((value, index) => value === b[index]);
}

/** Removes in place and answers the same list. */
export function removeAll<T>(list: T[], value: T): T[] {
  requireArray(list);
  for (let index = list.length - 1; index >= 0; index--) if (list[index] === value) list.splice(index, 1);
  return list;
}

/** Joins lists and single values, in order, into one new list. */
export const arrayConcatener = <T>(...parts: (T | readonly T[])[]): T[] => parts.flat(1) as T[];
