import { checkThat, isAbsent, isFunction, isObject, isPlainObject, type PlainObject } from './checks';

/** Members that would reach the prototype are never copied from a document. */
export const isUnsafeKey = (key: string): boolean => key === '__proto__';

/** False for functions, page elements, files and other objects of the platform: their insides are no members. */
const isMadeOfMembers = (value: object): boolean =>
  /^\[object (Object|Array)\]$/.test(Object.prototype.toString.call(value));

/** A deep copy, or with the flag a shallow one. Instances keep their class without a constructor call. */
export function cloneObject<T>(value: T, isShallow = false): T {
  if (value instanceof Date) return new Date(value.getTime()) as T;
  if (!isObject(value) || !isMadeOfMembers(value)) return value;
  const copy = Array.isArray(value) ? [] : Object.create(Object.getPrototypeOf(value));
  for (const [key, member] of Object.entries(value)) {
    if (!isUnsafeKey(key)) copy[key] = isShallow ? member : cloneObject(member);
  }
  return copy;
}

/**
 * A new record with the second laid over the first, deeply; lists are merged by position. Instances are taken as
 * they are. Unlike asset documents, whose lists are joined by `id`.
 */
export function objectsMerger(first: PlainObject, second: PlainObject): PlainObject {
  const merged: PlainObject = {};
  for (const [key, member] of [...Object.entries(first), ...Object.entries(second)]) {
    if (!isUnsafeKey(key)) merged[key] = mergeValues(ownMember(merged, key), member);
  }
  return merged;
}

function mergeValues(first: unknown, second: unknown): unknown {
  if (second === undefined) return first;
  if (isPlainObject(second)) return objectsMerger(isPlainObject(first) ? first : {}, second);
  if (!Array.isArray(second)) return second;
  const list = Array.isArray(first) ? first : [];
  return Array.from({ length: Math.max(list.length, second.length) }, (_, index) =>
    mergeValues(list[index], second[index]),
  );
}

/** A record without its members that are null or undefined. */
export const givenMembers = (record: object): PlainObject =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => !isAbsent(value)));

/** The record's own member, never one of its prototype. */
export const ownMember = (record: unknown, key: string): unknown =>
  isObject(record) && Object.hasOwn(record, key) ? (record as PlainObject)[key] : undefined;

/** The member that a dotted path reaches from the record. */
export const ownAtPath = (record: unknown, path: string): unknown =>
  path.split('.').reduce(ownMember, record);

/** Equality by value: lists and plain records by their contents, anything else by identity. */
export function isEqual(a: unknown, b: unknown): boolean {
  if (a === b || (Number.isNaN(a) && Number.isNaN(b))) return true;
  if (Array.isArray(a) && Array.isArray(b)) {
    return a.length === b.length && a.every((element, index) => isEqual(element, b[index]));
  }
  if (a instanceof Date && b instanceof Date) return a.getTime() === b.getTime();
  if (!isPlainObject(a) || !isPlainObject(b)) return false;
  const keys = Object.keys(a);
  return (
    keys.length === Object.keys(b).length &&
    keys.every((key) => Object.hasOwn(b, key) && isEqual(a[key], b[key]))
  );
}

type FsdLinks<R> = Partial<Record<'source' | 'sources' | 'leftSource' | 'rightSource', R | R[]>>;

/** Searches a feature source description record; nothing below a match is searched. */
export function findFsds<R extends PlainObject>(
  fsd: R,
  predicate: (fsd: R) => unknown,
  found: R[] = [],
): R[] {
  checkThat(isObject(fsd), 'fsd must be an object');
  checkThat(isFunction(predicate), 'predicate must be a function');
  if (predicate(fsd)) {
    found.push(fsd);
    return found;
  }
  const { source, sources, leftSource, rightSource } = fsd as FsdLinks<R>;
  const below = source ?? sources ?? leftSource ?? rightSource ?? [];
  for (const next of Array.isArray(below) ? below : [below]) findFsds(next, predicate, found);
  return found;
}

type FsdLink = 'getSource' | 'getLeftSource' | 'getRightSource';
export type FsdModel = Partial<Record<FsdLink, () => unknown>>;
const fsdLinks: readonly FsdLink[] = ['getSource', 'getLeftSource', 'getRightSource'];

/** Follows a chain of feature source description models to the first that satisfies the predicate. */
export async function findFirstFsdModelByPredicate<T extends object>(
  fsdModel: T,
  predicate: (model: T) => unknown,
): Promise<T | null> {
  if (!isObject(fsdModel)) throw new Error('InvalidArgument fsdModel must be an object');
  if (!isFunction(predicate)) throw new Error('InvalidArgument predicate must be a function');
  if (await predicate(fsdModel)) return fsdModel;
  const model = fsdModel as FsdModel;
  const link = fsdLinks.find((name) => isFunction(model[name]));
  return link === undefined ? null : findFirstFsdModelByPredicate((await model[link]?.()) as T, predicate);
}
