import {
  hasMethod,
  InvalidArgument,
  isAbsent,
  isObject,
  isPlainObject,
  type PlainObject,
} from '../../kernel/checks';
import { isUnsafeKey } from '../../kernel/objects';
import { SCHEMA_V01 } from './schema-versions';

/** Documents from before the formats were named are of the first one. */
export const getSchema = (asset: PlainObject): string => (asset.schema as string | undefined) ?? SCHEMA_V01;

/**
 * Joins two asset documents: lists by the `id` of their elements, records member by member. Two plain values must
 * be equal. Neither document is changed.
 */
export function merge(first: PlainObject, second: PlainObject): PlainObject {
  return mergeValues(first, second, '') as PlainObject;
}

function mergeValues(first: unknown, second: unknown, name: string): unknown {
  if (Array.isArray(second)) {
    if (!Array.isArray(first)) throw new Error(`Incompatible asset types: array and ${typeof first}`);
    return mergeLists(first, second, name);
  }
  if (isObject(second)) {
    // A list is no record: merged as one, it would turn into a record of its positions.
    if (!isObject(first) || Array.isArray(first)) {
      throw new Error(
        `Incompatible asset types: object and ${Array.isArray(first) ? 'array' : typeof first}`,
      );
    }
    return mergeRecords(first as PlainObject, second as PlainObject);
  }
  if (first === second) return first;
  throw new InvalidArgument(
    `Cannot merge primitive values "${shown(name, first)}" and "${shown(name, second)}"`,
  );
}

function mergeLists(first: readonly unknown[], second: readonly unknown[], name: string): unknown[] {
  const idsOfFirst = new Set(first.map(idOf));
  const partners = new Map<unknown, unknown>();
  const unpaired: unknown[] = [];
  for (const element of second) {
    const id = idOf(element);
    if (!id || !idsOfFirst.has(id)) unpaired.push(element);
    else if (!partners.has(id)) partners.set(id, element);
  }
  const joined = first.map((element) => {
    const id = idOf(element);
    return partners.has(id) ? mergeValues(element, partners.get(id), name) : element;
  });
  return [...joined, ...unpaired];
}

const idOf = (element: unknown): unknown => (isObject(element) ? (element as PlainObject).id : undefined);

function mergeRecords(first: PlainObject, second: PlainObject): PlainObject {
  const merged: PlainObject = {};
  for (const key of new Set([...Object.keys(first), ...Object.keys(second)])) {
    if (isUnsafeKey(key)) continue;
    if (key === 'id' && first.id !== second.id) {
      throw new Error('Both merged objects should have the same id property');
    }
    const isShared = Object.hasOwn(first, key) && Object.hasOwn(second, key);
    if (isShared && key !== 'schema') merged[key] = mergeValues(first[key], second[key], key);
    else merged[key] = Object.hasOwn(first, key) ? first[key] : second[key];
  }
  return merged;
}

const isSecret = (name: string): boolean => /pass|secret|token|credential|key|appcode|appid/i.test(name);
const shown = (name: string, value: unknown): unknown => (isSecret(name) ? '***' : value);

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
