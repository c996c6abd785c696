import { isAbsent, type PlainObject } from '../../kernel/checks';
import { getLogger } from '../../kernel/logging';
import {
  derived,
  type Form,
  type KindOf,
  type KindOperations,
  type KindOptions,
  type Members,
  nonEmptyReference,
  recordKind,
} from '../kit';

/**
 * What the models of services share: most kinds still carry the display name that is deprecated. Records write it
 * as `_name` and keep `name` as an alias that warns whoever reads it.
 */

const logger = getLogger('ServiceModel');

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

/** Every correct service record has a name, so this is no warning: it would bury the real ones. */
function noteName(asset: PlainObject): PlainObject {
  if (!isAbsent(readName(asset))) logger.debug(warnings.creation);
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
  T extends string = string,
  F extends Form = 'shared',
>(name: string, options: KindOptions<T, F>, members: M, operations?: O): KindOf<M, O & NameOperations, T, F> {
  const prepare = (asset: PlainObject): PlainObject => warnOfMissingId(noteName(asset));
  return recordKind<M, O & NameOperations, T, F>(
    name,
    { ...options, prepare, finishForm: aliasName('_name') },
    members,
    { ...nameOperations, ...operations } as unknown as O & NameOperations,
  );
}

/** A service that the platform knows by an id of its own instead of a name. */
export const platformService = <const M extends Members, T extends string>(
  name: string,
  options: KindOptions<T, 'shared'>,
  members: M,
  aliasWarning?: string,
): KindOf<M, Record<never, never>, T, 'shared'> =>
  recordKind(
    name,
    { ...options, prepare: noteName, finishForm: aliasName('namedServiceId', aliasWarning) },
    members,
  );

/** A service without a name. */
export const plainService = <
  const M extends Members,
  O extends KindOperations<M> = Record<never, never>,
  T extends string = string,
  F extends Form = 'shared',
>(
  name: string,
  options: KindOptions<T, F>,
  members: M,
  operations?: O,
): KindOf<M, O, T, F> => recordKind(name, { ...options, prepare: warnOfMissingId }, members, operations);

export const serviceMetadata = nonEmptyReference('serviceMetadata');
export const endpointMetadata = nonEmptyReference('endpointMetadata');
