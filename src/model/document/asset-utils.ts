import { hasMethod, isAbsent, isObject, isPlainObject, type PlainObject } from '../../kernel/checks';
import { isUnsafeKey, ownMember } from '../../kernel/objects';
import { SCHEMA_V01 } from './schema-versions';

/** Documents from before the formats were named are of the first one. */
export const getSchema = (asset: PlainObject): string => (asset.schema as string | undefined) ?? SCHEMA_V01;

/**
 * Joins two asset documents. Lists of records are joined by the `id` of their elements; of any other member that
 * both have, the first document's counts, whole. Neither document is changed.
 */
export function merge(first: PlainObject, second: PlainObject): PlainObject {
  const merged: PlainObject = {};
  for (const key of new Set([...Object.keys(first), ...Object.keys(second)])) {
    if (isUnsafeKey(key)) continue;
    const [own, other] = [ownMember(first, key), ownMember(second, key)];
    if (isListOfRecords(own) && isListOfRecords(other)) merged[key] = joinLists(own, other);
    else merged[key] = Object.hasOwn(second, key) ? (own ?? other) : own;
  }
  return merged;
}

const isListOfRecords = (value: unknown): value is readonly PlainObject[] =>
  Array.isArray(value) && value.every(isPlainObject);

function joinLists(first: readonly PlainObject[], second: readonly PlainObject[]): PlainObject[] {
  const idsOfFirst = new Set(first.map(({ id }) => id));
  const partners = new Map<unknown, PlainObject>();
  const unpaired: PlainObject[] = [];
  for (const element of second) {
    if (!element.id || !idsOfFirst.has(element.id)) unpaired.push(element);
    else if (!partners.has(element.id)) partners.set(element.id, element);
  }
  const joined = first.map((element) => {
    const partner = partners.get(element.id);
    return partner === undefined ? element : merge(element, partner);
  });
  return [...joined, ...unpaired];
}

/**
 * The plain record of a model's fields, whose values may be promises. Referenced models are written in place as
 * their own records; fields without a value are left out.
 */
export async function toAsset(fieldMap: object): Promise<PlainObject> {
  const fields = Object.entries(fieldMap);
  // Promises only for what needs them: a large legend has a hundred thousand plain values.
  await Promise.all(
    fields
      .filter(([, value]) => isObject(value))
      .map(async (field) => {
        field[1] = await valueToAsset(await field[1]);
      }),
  );
  return Object.fromEntries(fields.filter(([, value]) => !isAbsent(value)));
}

function valueToAsset(value: unknown): unknown {
  if (hasMethod(value, 'toAsset')) return value.toAsset();
  if (Array.isArray(value)) return listToAsset(value);
  return isPlainObject(value) ? toAsset(value) : value;
}

/** One element after the other: hundreds at once would only fill the memory. */
async function listToAsset(list: readonly unknown[]): Promise<unknown[]> {
  const elements = list.some(isObject) ? await Promise.all(list) : [...list];
  for (const [index, element] of elements.entries()) {
    if (hasMethod(element, 'toAsset')) elements[index] = await element.toAsset();
  }
  return elements;
}
