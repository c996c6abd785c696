import { isAbsent, type PlainObject } from '../kernel/checks';
import {
  derived,
  type Kind,
  type KindOperations,
  type KindOptions,
  type Members,
  nonEmptyReference,
  recordKind,
  type Serialisable,
} from './kit';

/**
 * What the models of services share: most kinds still carry the display name that is deprecated. Records write it
 * as `_name` and keep `name` as an alias that warns whoever reads it.
 */

const warnings = {
  creation:
    'Object creation with name property defined. This should never happen. Track down and remove the call.',
  getter:
    'Object get method for property name has been invoked. This should never happen. Track down and remove the call.',
  alias: 'Call for name property. This should never happen. Track down and remove the caller.',
};

/** The name, read past the alias and its warning. */
const readName = (asset: PlainObject): unknown =>
  asset._name ?? Object.getOwnPropertyDescriptor(asset, 'name')?.value;

function warnOfName(asset: PlainObject): PlainObject {
  if (!isAbsent(readName(asset))) console.warn(warnings.creation);
  return asset;
}

function warnOfMissingId(asset: PlainObject): PlainObject {
  if (isAbsent(asset.id)) console.warn(`Asset ${readName(asset)} has no/incorrect id`);
  return asset;
}

/** The record with `name` as a read-only alias that no copy and no list of keys contains. */
const aliasName =
  (target: string, warning = warnings.alias) =>
  (form: PlainObject): PlainObject =>
    Object.defineProperty(form, 'name', {
      configurable: true,
      get: () => {
        console.warn(warning);
        return form[target];
      },
    });

export const _name = derived(({ asset }) => readName(asset) as string | undefined).as('_getName');

const nameOperations = {
  getName: (model: { _getName(): Promise<string | undefined> }): Promise<string | undefined> => {
    console.warn(warnings.getter);
    return model._getName();
  },
};
type NameOperations = typeof nameOperations;

/** A service with a deprecated name: its members hold `_name` where its record does. */
export function namedService<
  const M extends Members & { _name: typeof _name },
  O extends KindOperations<M> = Record<never, never>,
>(name: string, options: KindOptions, members: M, operations?: O): Kind<M, O & NameOperations> {
  const prepare = (asset: PlainObject): PlainObject => warnOfMissingId(warnOfName(asset));
  return recordKind<M, O & NameOperations>(
    name,
    { ...options, prepare, finishForm: aliasName('_name') },
    members,
    { ...nameOperations, ...operations } as unknown as O & NameOperations,
  );
}

/** A service that the platform knows by an id of its own instead of a name. */
export const platformService = <const M extends Members>(
  name: string,
  options: KindOptions,
  members: M,
  aliasWarning?: string,
): Kind<M, Record<never, never>> =>
  recordKind(
    name,
    { ...options, prepare: warnOfName, finishForm: aliasName('namedServiceId', aliasWarning) },
    members,
  );

/** A service without a name. */
export const plainService = <const M extends Members, O extends KindOperations<M> = Record<never, never>>(
  name: string,
  options: KindOptions,
  members: M,
  operations?: O,
): Kind<M, O> => recordKind(name, { ...options, prepare: warnOfMissingId }, members, operations);

export const serviceMetadata = nonEmptyReference<Serialisable>('serviceMetadata');
export const endpointMetadata = nonEmptyReference<Serialisable>('endpointMetadata');
