/*
 * Builds the attribute kinds out of shared member declarations, so that index, title and the flags
 * mean the same in each of them. Some kinds look their constraints up as references, while the
 * others carry a constant empty list, which lets callers ask any attribute for its constraints.
 * The kinds are then gathered in one tuple, from which both the union of record types and the
 * patterns that choose a kind by its type are made.
 */
import { objectProvided, presentThenObject, providedThenObject } from '../argument-checks';
import {
  byType,
  constant,
  field,
  id,
  type KindRecord,
  recordKind,
  references,
  requiredReferences,
  type Serialisable,
  storedType,
  type,
  valueModel,
} from '../kit';
import type { ConstraintModel } from './constraints';

/** What a feature type says of its attributes: one kind for each way of showing and entering a value. */

const index = field<number>();
const title = field<string>();
/**
 * There is no default, so a record that leaves this out yields undefined, not false. The name
 * given with as makes the getter isReadOnly(), as the common interface expects.
 */
const isReadOnly = field<boolean>().as('isReadOnly');
/**
 * Unlike isReadOnly this falls back to false, which is why the interface can promise a plain
 * boolean.
 */
const isRequired = field(false).as('isRequired');

export interface AutoFill {
  readonly type: 'static' | 'login' | 'date' | 'datetime';
  /**
   * Typed unknown, so whoever fills the field has to narrow it first.
   */
  readonly value?: unknown;
}
const autoFill = field<AutoFill>().as('autoFill');

const constraints = references('constraint').kept();
/**
 * For kinds whose records are not asked for constraints. The list is readonly because one
 * declaration serves many kinds.
 */
const noConstraints = constant<readonly ConstraintModel[]>([]);

export const TextAttributeMetadata = recordKind(
  'TextAttributeMetadata',
  { type: 'text', checks: objectProvided },
  { id, index, type, title, constraints, isReadOnly, autoFill, isRequired },
);

/** A text that no document describes: read-only and optional, unless told otherwise. */
export const TextAttributeMetadataModel = valueModel(
  'TextAttributeMetadataModel',
  TextAttributeMetadata,
  ['title', 'isReadOnly', 'autoFill', 'isRequired', 'constraints', 'index'],
  { defaults: { isReadOnly: () => true, isRequired: () => false, constraints: () => [] } },
);

/**
 * numberOfDecimalPlaces has no default; undefined means that the record sets no number, which is
 * different from 0.
 */
export const NumberAttributeMetadata = recordKind(
  'NumberAttributeMetadata',
  { type: 'number', checks: objectProvided },
  {
    id,
    index,
    type: storedType,
    title,
    constraints,
    isReadOnly,
    numberOfDecimalPlaces: field<number>(),
    isRequired,
  },
);

/**
 * The two values say how true and false are written in the data, for instance 'Y' and 'N' or 1 and
 * 0. Neither has a default.
 */
export const BooleanAttributeMetadata = recordKind(
  'BooleanAttributeMetadata',
  { type: 'boolean', checks: objectProvided },
  {
    id,
    index,
    type: storedType,
    title,
    trueValue: field<string | number>(),
    falseValue: field<string | number>(),
    isReadOnly,
    isRequired,
    constraints: noConstraints.hidden(),
  },
);

/**
 * Shared by the date and datetime kinds, so a change here alters both. The time kind lists its own
 * members because it has neither autoFill nor format.
 */
const dateMembers = {
  id,
  index,
  type,
  title,
  constraints,
  isReadOnly,
  isRequired,
  autoFill,
  format: field<string>(),
};

export const DateAttributeMetadata = recordKind(
  'DateAttributeMetadata',
  { type: 'date', checks: objectProvided },
  dateMembers,
);

export const DateTimeAttributeMetadata = recordKind(
  'DateTimeAttributeMetadata',
  { type: 'datetime', checks: objectProvided },
  dateMembers,
);

export const TimeAttributeMetadata = recordKind(
  'TimeAttributeMetadata',
  { type: 'time', checks: objectProvided },
  { id, index, type, title, constraints, isReadOnly, isRequired },
);

/**
 * Both item kinds have the same members but stay separate kinds, since static and dynamic
 * enumerations refer to their items under different categories.
 */
const itemMembers = { id, attributeValue: field<string>(), title };

export const EnumerationItem = recordKind('EnumerationItem', { checks: objectProvided }, itemMembers);
export const DynamicEnumerationItem = recordKind(
  'DynamicEnumerationItem',
  { checks: objectProvided },
  itemMembers,
);

/**
 * The check differs from that of the text and date kinds: presentThenObject takes any record value
 * that is present, so a plain string gets past it where objectProvided would throw.
 */
export const EnumerationAttributeMetadata = recordKind(
  'EnumerationAttributeMetadata',
  { type: 'enumeration', checks: presentThenObject },
  {
    autoFill,
    id,
    index,
    type,
    title,
    isReadOnly,
    enumerationItems: requiredReferences('enumerationItem').kept(),
    isRequired,
    constraints: noConstraints.hidden(),
  },
);

/**
 * The items are stored under another name than in the static enumeration, but the getter is
 * renamed so that getEnumerationItems works on both kinds. Radius and source are likewise read
 * through getSearchRadius and getSourceId.
 */
export const DynamicEnumerationAttributeMetadata = recordKind(
  'DynamicEnumerationAttributeMetadata',
  { type: 'dynamicEnumeration', checks: presentThenObject },
  {
    displayPropertyId: field<string>(),
    displayPropertyName: field<string>(),
    dynamicEnumerationItems: requiredReferences('dynamicEnumerationItem').kept().as('getEnumerationItems'),
    id,
    index,
    isReadOnly,
    isRequired,
    radius: field<number>().as('getSearchRadius'),
    source: field<string>().as('getSourceId'),
    title,
    type,
    constraints: noConstraints.hidden(),
  },
);

/**
 * Shares the search members of the dynamic enumeration, with the same getter names, but holds no
 * items and no displayPropertyId.
 */
export const TextAutocompleteAttributeMetadata = recordKind(
  'TextAutocompleteAttributeMetadata',
  { type: 'textAutocomplete', checks: objectProvided },
  {
    displayPropertyName: field<string>(),
    id,
    index,
    isReadOnly,
    isRequired,
    radius: field<number>().as('getSearchRadius'),
    source: field<string>().as('getSourceId'),
    title,
    type,
    constraints: noConstraints.hidden(),
  },
);

/**
 * The kinds made here differ in name, type text and content type. A content type passed as a field
 * with a default gives way to the record: a photo record without one yields 'image/jpeg', while
 * one that says 'image/png' keeps it. The version falls back to '0.1' in the same way.
 */
const mediaAttribute = <T extends string>(name: string, typeText: T, contentType = field<string>()) =>
  recordKind(
    name,
    { type: typeText, checks: providedThenObject() },
    {
      constraints: noConstraints,
      contentType,
      id,
      index,
      isReadOnly,
      isRequired,
      serviceUrl: field<string>(),
      title,
      type: storedType,
      version: field('0.1'),
    },
  );

export const PhotoAttributeMetadata = mediaAttribute('PhotoAttributeMetadata', 'photo', field('image/jpeg'));
export const VideoAttributeMetadata = mediaAttribute('VideoAttributeMetadata', 'video', field('video/mp4'));
export const AudioAttributeMetadata = mediaAttribute('AudioAttributeMetadata', 'audio', field('audio/mpeg'));
/** Signatures are always drawn as SVG, whatever the record says. */
export const SignatureAttributeMetadata = mediaAttribute(
  'SignatureAttributeMetadata',
  'signature',
  constant('image/svg+xml'),
);
/**
 * No content type is passed, so the parameter's plain field applies and the getter may yield
 * undefined.
 */
export const AttachmentAttributeMetadata = mediaAttribute('AttachmentAttributeMetadata', 'attachment');

/** What every attribute offers, whatever its kind. */
export interface AttributeMetadataModel extends Serialisable<AttributeRecord> {
  /**
   * The id is available at once; the other getters return promises.
   */
  getId(): string | undefined;
  getIndex(): Promise<number | undefined>;
  getType(): Promise<string>;
  getTitle(): Promise<string | undefined>;
  getConstraints(): Promise<readonly ConstraintModel[]>;
  isReadOnly(): Promise<boolean | undefined>;
  isRequired(): Promise<boolean>;
}

/**
 * A new kind has to be added here, or it is missing from both AttributeRecord and the patterns.
 * The type texts must stay distinct, as the choice is made by them.
 */
const attributeKinds = [
  TextAttributeMetadata,
  NumberAttributeMetadata,
  BooleanAttributeMetadata,
  EnumerationAttributeMetadata,
  DynamicEnumerationAttributeMetadata,
  TextAutocompleteAttributeMetadata,
  PhotoAttributeMetadata,
  VideoAttributeMetadata,
  AudioAttributeMetadata,
  SignatureAttributeMetadata,
  AttachmentAttributeMetadata,
  DateAttributeMetadata,
  DateTimeAttributeMetadata,
  TimeAttributeMetadata,
] as const;

export type AttributeRecord = KindRecord<(typeof attributeKinds)[number]>;
export const attributeMetadataPatterns = byType<AttributeMetadataModel>(attributeKinds);
