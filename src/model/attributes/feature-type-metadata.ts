/*
 * Models the permissions and attribute descriptions of a feature type. Each attribute definition
 * is read by itself, and one that fails is replaced by a read-only text so that the rest stay
 * usable. Read-only metadata answers with permissions that are all false, while read-write
 * metadata takes them from its record; both share one interface, so callers need not tell them
 * apart.
 */
import {
  checkIfIsObjectWithMethods,
  InvalidArgument,
  isAbsent,
  isObject,
  isPlainObject,
  type PlainObject,
} from '../../kernel/checks';
import { getLogger } from '../../kernel/logging';
import { objectProvided, presentThenObject } from '../argument-checks';
import {
  derived,
  field,
  id,
  type KindModel,
  type KindRecord,
  kept,
  type ModelSource,
  recordKind,
  referenceOrEmpty,
  type Serialisable,
  type,
  valueModel,
} from '../kit';
import type { AttributeMetadataModel, AttributeRecord } from './attributes';

/** What may be done to the features of a source, and what its attributes are. */

const flags = [
  'isCreatePermitted',
  'isGeometryUpdatePermitted',
  'isAttributeUpdatePermitted',
  'isDeletePermitted',
] as const;
type Flags = Record<(typeof flags)[number], () => Promise<boolean | undefined>>;

/** `isUpdatePermitted` stands in for whichever of the two update flags is absent. */
const updateFlag = derived(({ value, asset }) => (value ?? asset.isUpdatePermitted) as boolean | undefined);

/**
 * With { isUpdatePermitted: true, isGeometryUpdatePermitted: false } attributes may be updated but
 * geometry may not, because an explicit false is not absent. Creating and deleting have no such
 * fallback.
 */
export const CrudPermissions = recordKind(
  'CrudPermissions',
  { type: 'crudPermissions', checks: presentThenObject },
  {
    id,
    type,
    isCreatePermitted: field<boolean>().as('isCreatePermitted'),
    isAttributeUpdatePermitted: updateFlag.as('isAttributeUpdatePermitted'),
    isGeometryUpdatePermitted: updateFlag.as('isGeometryUpdatePermitted'),
    isDeletePermitted: field<boolean>().as('isDeletePermitted'),
  },
  {
    equals: async (model: Flags, crudPermissions: Flags): Promise<boolean> => {
      // Since the method is async, a wrong argument shows up as a rejected promise.
      checkIfIsObjectWithMethods('crudPermissions', crudPermissions, flags);
      // The flags are awaited and compared strictly, so an undefined flag on one side does not
      // equal false on the other.
      const equal = await Promise.all(
        flags.map(async (flag) => (await model[flag]()) === (await crudPermissions[flag]())),
      );
      return equal.every(Boolean);
    },
  },
);
export type CrudPermissionsModelBase = KindModel<typeof CrudPermissions>;

/**
 * This is the order of the constructor's arguments, with attributes before geometry; the flags
 * list above has these two the other way round. All four are booleans, so the compiler would not
 * catch a swap.
 */
const permissionArguments = [
  'isCreatePermitted',
  'isAttributeUpdatePermitted',
  'isGeometryUpdatePermitted',
  'isDeletePermitted',
] as const;

/**
 * Every argument must be given as a real boolean. A promise of one is refused, unlike in models
 * that take pending values.
 */
export const CrudPermissionsModel = valueModel('CrudPermissionsModel', CrudPermissions, permissionArguments, {
  checks: (...values) => {
    permissionArguments.forEach((name, index) => {
      if (isAbsent(values[index])) throw new InvalidArgument(`${name} must be provided`);
      if (typeof values[index] !== 'boolean') throw new InvalidArgument(`${name} must be a boolean`);
    });
  },
});

const logger = getLogger('FeatureTypeMetadata');

/** The attributes of a stored record that the log has named: a description is read again and again. */
const toldFaultsOf = kept((_metadata: PlainObject) => new Set<string>());

/** A definition that can't be read costs only itself: its attribute stands as a read-only text. */
async function readAttribute(
  name: string,
  definition: unknown,
  modelManager: ModelSource,
  toldFaults: Set<string>,
): Promise<AttributeMetadataModel> {
  // Both awaits must stay inside the try block, otherwise a rejection would skip the fallback and
  // reach the caller.
  try {
    const attribute = await modelManager.getModel('attributeMetadata', definition);
    // Constraints and items fail only when they are asked for.
    await attribute.toAsset();
    return attribute;
  } catch (error) {
    // Warns once for each attribute name of a record; later reads still get the fallback, but
    // silently.
    if (!toldFaults.has(name)) logger.warn(`The attribute "${name}" is shown as a read-only text`, error);
    toldFaults.add(name);
    // A definition that is not a plain record offers nothing to salvage, so the title becomes the
    // attribute's name and the index stays undefined.
    const { title, index }: PlainObject = isPlainObject(definition) ? definition : {};
    // A broken definition { title: 'Height', index: 3 } becomes a text that keeps that title and
    // index. Its constraints and other members are dropped.
    const text = { type: 'text', title: title ?? name, index, isReadOnly: true };
    // This lies outside the try block, so a failure to build the fallback itself does reject.
    return modelManager.getModel('attributeMetadata', text);
  }
}

const attributesMetadata = derived(
  async ({ value, asset, modelManager }): Promise<Record<string, AttributeMetadataModel>> => {
    // Fetched by the record, so that repeated reads share one set of names.
    const toldFaults = toldFaultsOf(asset);
    // The attributes are read side by side, yet the result keeps the order of the record, since
    // Promise.all preserves positions. A missing value gives an empty record.
    const attributes = Object.entries(value ?? {}).map(
      async ([name, definition]) =>
        [name, await readAttribute(name, definition, modelManager, toldFaults)] as const,
    );
    return Object.fromEntries(await Promise.all(attributes));
  },
);

/** Only what may be written to has permissions of its own. */
export type FeatureTypeMetadataRecord = {
  readonly id?: string;
  readonly attributesMetadata: Record<string, AttributeRecord>;
  readonly crudPermissions?: KindRecord<typeof CrudPermissions>;
};

export interface FeatureTypeMetadataModel extends Serialisable<FeatureTypeMetadataRecord> {
  getId(): string | undefined;
  getAttributesMetadata(): Promise<Record<string, AttributeMetadataModel>>;
  /**
   * Present on both kinds of metadata, although the record's crudPermissions is optional.
   */
  getCrudPermissions(): Promise<CrudPermissionsModelBase>;
}

/**
 * The permissions come from a method, not from a member, so nothing in the record can grant any.
 */
export const ReadOnlyFeatureTypeMetadata = recordKind(
  'ReadOnlyFeatureTypeMetadata',
  { checks: objectProvided },
  { id, attributesMetadata },
  {
    getCrudPermissions: kept(
      async (_model: object): Promise<CrudPermissionsModelBase> =>
        new CrudPermissionsModel(false, false, false, false),
    ),
  },
);

export const ReadOnlyFeatureTypeMetadataModel = valueModel(
  'ReadOnlyFeatureTypeMetadataModel',
  ReadOnlyFeatureTypeMetadata,
  ['attributesMetadata'],
  {
    // Only the container is tested here, not the attributes in it.
    checks: (attributes) => {
      if (!isObject(attributes)) throw new InvalidArgument('attributeMetadata must be an object');
    },
  },
);

/**
 * Differs from the read-only kind in that crudPermissions is a member, looked up under the
 * category 'crudPermission'.
 */
export const ReadWriteFeatureTypeMetadata = recordKind(
  'ReadWriteFeatureTypeMetadata',
  { checks: objectProvided },
  { id, crudPermissions: referenceOrEmpty('crudPermission'), attributesMetadata },
);

/** The qualified name of a feature type. */
export const TypeName = recordKind(
  'TypeName',
  { checks: objectProvided },
  { id, localName: field<string>(), namespace: field<string>() },
);
export type TypeNameModel = KindModel<typeof TypeName>;
