/*
 * Defines the records that say how features are drawn, and picks a kind for each record handed in.
 * A feature style holds a primary and a selection style, and both are read as vector styles:
 * static, attribute-based or taken from property values. The last two lead on to a further vector
 * style through `style`, either their own or that of their entries, so styles can nest. The
 * pattern lists at the end choose the creator by the members and type of a record. Module state is
 * limited to one shared record for empty static styles.
 */
import { isFunction, isPlainObject, type PlainObject } from '../../kernel/checks';
import type { Creator, FactoryPattern } from '../../kernel/factories';
import { IdGen } from '../../kernel/ids';
import { cloneObject } from '../../kernel/objects';
import { objectOnly, objectWith } from '../argument-checks';
import {
  field,
  id,
  type KindModel,
  type KindRecord,
  recordKind,
  referenceOrEmpty,
  requiredReference,
  requiredReferences,
  type,
  valueModel,
} from '../kit';

/** How the features of a layer are drawn: one style for all, or styles that follow from each feature. */

/** One of the three kinds of vector style; `getType` tells which. */
export interface VectorStyleModel {
  toAsset(): Promise<VectorStyleRecord>;
  getId(): string | undefined;
  getType(): Promise<string>;
}

const vectorStyle = referenceOrEmpty('vectorStyle').kept();

export const FeatureStyle = recordKind(
  'FeatureStyle',
  { type: 'featureStyle', checks: objectOnly() },
  { id, primary: vectorStyle, selection: vectorStyle, type },
);
export type FeatureStyleModelBase = KindModel<typeof FeatureStyle>;

export const FeatureStyleModel = valueModel('FeatureStyleModel', FeatureStyle, ['primary', 'selection']);

/**
 * Made on first use and then kept for as long as the module is loaded, so empty styles share an id
 * across separate sets of models too.
 */
let emptyStyle: PlainObject | undefined;

/**
 * Composed styles are cached by the ids of their parts, so every static style has one, and all empty ones share
 * theirs.
 */
function withId(asset: PlainObject): PlainObject {
  // The mere presence of the key counts: a record with `id: undefined` is returned as it stands.
  if (Object.hasOwn(asset, 'id')) return asset;
  // The id goes on a copy, so the caller's record stays unchanged. `{ radius: 5 }` becomes `{
  // radius: 5, id: <new> }`, with a different id on each call.
  if (Object.keys(asset).length > 0) return { ...cloneObject(asset), id: IdGen() };
  emptyStyle ??= { id: IdGen() };
  return emptyStyle;
}

/**
 * `withId` supplies the id before the members are read, so `getId` has an answer even for a style
 * written inline without one.
 */
export const StaticVectorStyle = recordKind(
  'StaticVectorStyle',
  { type: 'staticVectorStyle', checks: objectOnly(), prepare: withId },
  {
    id,
    type,
    fill: referenceOrEmpty('vectorFillStyle').kept().as('getFillStyle'),
    icon: referenceOrEmpty('vectorIconStyle').kept().as('getIconStyle'),
    stroke: referenceOrEmpty('vectorStrokeStyle').kept().as('getStrokeStyle'),
    radius: field<number>(),
    textStyle: referenceOrEmpty('vectorTextStyle').kept(),
  },
);

/**
 * A reference is either the record itself or the id of one. Null and numbers are neither, while an
 * empty string still passes.
 */
const isReference = (value: unknown): boolean => isPlainObject(value) || typeof value === 'string';

function checkMember(holds: boolean, member: string): void {
  if (!holds) throw new Error(`InvalidArgument: Asset must have ${member} property`);
}

const requiredStyle = requiredReference('vectorStyle').kept();

/**
 * Both members are checked when the entry is created, so a rule lacking its condition or its style
 * fails there and not when features are drawn.
 */
export const AttributeBasedVectorStyleEntry = recordKind(
  'AttributeBasedVectorStyleEntry',
  {
    type: 'attributeBasedVectorStyleEntry',
    checks: objectWith(({ filter, style }) => {
      checkMember(isReference(filter), 'filter');
      checkMember(isReference(style), 'style');
    }),
  },
  { id, filter: requiredReference('filter').kept(), style: requiredStyle, type },
);

export const AttributeBasedVectorStyle = recordKind(
  'AttributeBasedVectorStyle',
  { type: 'attributeBasedVectorStyle', checks: objectOnly() },
  { id, type, entries: requiredReferences('attributeBasedVectorStyleEntry') },
);

/**
 * Only the kind of value is checked: both names must be strings, but whether the feature has such
 * a property isn't looked at here.
 */
export const IncludePropertyValueStyleEntry = recordKind(
  'IncludePropertyValueStyleEntry',
  {
    type: 'includePropertyValueStyleEntry',
    checks: objectWith(({ styleValueReference, propertyName }) => {
      checkMember(typeof styleValueReference === 'string', 'styleValueReference');
      checkMember(typeof propertyName === 'string', 'propertyName');
    }),
  },
  { id, propertyName: field<string>().sync(), styleValueReference: field<string>().sync(), type },
);

/**
 * `style` is the base that the entries refer to, and is required even when the list of entries is
 * empty.
 */
export const IncludePropertyValueStyle = recordKind(
  'IncludePropertyValueStyle',
  {
    type: 'includePropertyValueStyle',
    checks: objectWith(({ entries, style }) => {
      checkMember(Array.isArray(entries), 'entires');
      checkMember(isReference(style), 'style');
    }),
  },
  {
    id,
    entries: requiredReferences('includePropertyValueStyleEntry'),
    style: requiredStyle,
    type,
  },
);

export type VectorStyleRecord = KindRecord<
  typeof StaticVectorStyle | typeof AttributeBasedVectorStyle | typeof IncludePropertyValueStyle
>;

/** Any record is a vector style. One with entries is attribute-based, whatever type it names but the first. */
export const vectorStylePatterns: FactoryPattern<VectorStyleModel>[] = [
  { pattern: [{ type: 'includePropertyValueStyle' }], creator: IncludePropertyValueStyle.create },
  { pattern: [{ type: 'attributeBasedStyle' }], creator: AttributeBasedVectorStyle.create },
  { pattern: ['entries'], creator: AttributeBasedVectorStyle.create },
  { creator: StaticVectorStyle.create },
];

/** A record that is no feature style is one vector style, which becomes the primary style. */
export function FeatureStyleModelCreator<T>(newModelCreator: Creator<T>): Creator<T> {
  // Checked when the creator is built, which for the list below means while the module loads, and
  // not at the first record.
  if (!isFunction(newModelCreator)) {
    throw new Error('InvalidArgument: newModelCreator must be a function');
  }
  return (asset, ...more) => {
    if (!isPlainObject(asset)) throw new Error('InvalidArgument: asset must be an object');
    // `{ radius: 5 }` becomes `{ primary: { radius: 5 } }`; the selection style is then absent and
    // read as an empty one. Further arguments pass through untouched.
    return newModelCreator({ primary: asset }, ...more);
  };
}

/**
 * Either member alone marks a feature style. The wrapping creator has to come last, since it would
 * put a real feature style inside another one as its primary.
 */
export const featureStylePatterns: FactoryPattern<FeatureStyleModelBase>[] = [
  { pattern: ['primary'], creator: FeatureStyle.create },
  { pattern: ['selection'], creator: FeatureStyle.create },
  { creator: FeatureStyleModelCreator(FeatureStyle.create) },
];
