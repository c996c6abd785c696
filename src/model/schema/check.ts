import type { PlainObject } from '../../kernel/checks';
import type { Schema } from './authoring';

interface Fault {
  /** The members and indices that lead to the faulty value: "/services/3/url". */
  readonly at: string;
  readonly rule: string;
}

/**
 * Makes a function that tells what is wrong with a JSON value: one text for each fault, none when it fits the schema.
 * Where a record may be of several kinds, only the faults against the kind that was meant are told. No text holds a
 * value, which may be a secret.
 */
export function createCheck(root: Schema): (value: unknown) => string[] {
  const resolve = (schema: Schema): Schema =>
    schema.$ref === undefined ? schema : resolve(root.definitions?.[nameOf(schema.$ref)] as Schema);

  function findFaults(value: unknown, at: string, reference: Schema): Fault[] {
    const schema = resolve(reference);
    if (schema.oneOf ?? schema.anyOf) return findFaultsOfNearest(value, at, schema);
    const rule = findBrokenRule(value, schema);
    if (rule !== undefined) return [{ at, rule }];
    if (Array.isArray(value)) {
      const { items } = schema;
      return items ? value.flatMap((item, index) => findFaults(item, `${at}/${index}`, items)) : [];
    }
    return isRecord(value) ? findFaultsOfMembers(value, at, schema) : [];
  }

  function findFaultsOfMembers(value: PlainObject, at: string, schema: Schema): Fault[] {
    const { properties = {}, required = [], additionalProperties } = schema;
    const missing = required.filter((name) => !Object.hasOwn(value, name));
    return [
      ...missing.map((name) => ({ at: `${at}/${name}`, rule: 'is missing' })),
      ...Object.entries(value).flatMap(([name, member]) => {
        const memberSchema = Object.hasOwn(properties, name) ? properties[name] : additionalProperties;
        const memberAt = `${at}/${name}`;
        if (memberSchema === false) return [{ at: memberAt, rule: 'is no known member' }];
        return memberSchema ? findFaults(member, memberAt, memberSchema) : [];
      }),
    ];
  }

  function findFaultsOfNearest(value: unknown, at: string, { oneOf, anyOf = [] }: Schema): Fault[] {
    const [nearest, next] = (oneOf ?? anyOf)
      .filter((kind) => isMeant(value, resolve(kind)))
      .map((kind) => findFaults(value, at, kind))
      .sort((a, b) => a.length - b.length);
    if (nearest === undefined) return [{ at, rule: 'is of no kind that may stand here' }];
    const fitsTwo = nearest.length === 0 && next?.length === 0;
    return oneOf && fitsTwo ? [{ at, rule: 'fits more than one kind that may stand here' }] : nearest;
  }

  return (value) =>
    findFaults(value, '', root).map(({ at, rule }) => `${at.slice(1) || 'the value'} ${rule}`);
}

const nameOf = ($ref: string): string => $ref.slice('#/definitions/'.length);

const isRecord = (value: unknown): value is PlainObject =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/** Tells kinds of records apart by their `type` before their members are looked at, which saves most of the work. */
function isMeant(value: unknown, { type, properties }: Schema): boolean {
  if (type !== undefined && !isOfType(value, type)) return false;
  const types = properties?.type?.enum;
  return types === undefined || !isRecord(value) || value.type === undefined || types.includes(value.type);
}

function isOfType(value: unknown, type: NonNullable<Schema['type']>): boolean {
  if (type === 'array') return Array.isArray(value);
  if (type === 'object') return isRecord(value);
  return type === 'integer' ? Number.isInteger(value) : typeof value === type;
}

/** The first rule that the value itself breaks, whatever it holds. */
function findBrokenRule(value: unknown, schema: Schema): string | undefined {
  if (schema.type !== undefined && !isOfType(value, schema.type)) return `must be of type ${schema.type}`;
  if (schema.enum?.includes(value) === false) return `must be one of ${schema.enum.join(', ')}`;
  if (typeof value === 'string') {
    const { minLength, maxLength, pattern } = schema;
    if (pattern !== undefined && !new RegExp(pattern).test(value)) return `must match ${pattern}`;
    return findBrokenLimit('must have a length of', value.length, minLength, maxLength);
  }
  if (Array.isArray(value)) {
    return findBrokenLimit('must have a length of', value.length, schema.minItems, schema.maxItems);
  }
  if (typeof value !== 'number') return undefined;
  const { minimum = Number.NEGATIVE_INFINITY, maximum, exclusiveMinimum } = schema;
  if (exclusiveMinimum && value <= minimum) return `must be more than ${minimum}`;
  return findBrokenLimit('must be', value, minimum, maximum);
}

function findBrokenLimit(rule: string, value: number, least = 0, most = Number.POSITIVE_INFINITY) {
  if (value < least) return `${rule} ${least} or more`;
  return value > most ? `${rule} ${most} or less` : undefined;
}
