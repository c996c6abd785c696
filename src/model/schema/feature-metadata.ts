/*
 * Describes how the attributes of a feature type may be shown, filled in and constrained, and
 * which edits are permitted. Attribute and constraint records each carry a type, by which the
 * check picks the kind that was meant before it looks at the other members. Constraints are
 * bundled by the attribute kind that admits them, the attribute kinds form one union, and the map
 * over that union is shared by the editable and the read-only feature type.
 */
import {
  anyOf,
  anyRecord,
  boolean,
  choice,
  closed,
  integer,
  listOf,
  mapOf,
  number,
  oneOf,
  open,
  ref,
  refs,
  text,
} from './authoring';

export const geometryType = choice(
  'Point',
  'LineString',
  'Polygon',
  'MultiPoint',
  'MultiLineString',
  'MultiPolygon',
);

/**
 * Spread as an optional member into the regex, length and value constraints. The date and time
 * constraints do not take it, so an errorMessage there is an unknown member.
 */
const message = { errorMessage: text };

export const constraintTypeRegex = closed({ type: choice('regex'), regex: text }, message);
export const constraintTypeMinLength = closed({ type: choice('minLength'), minLength: integer }, message);
export const constraintTypeMaxLength = closed({ type: choice('maxLength'), maxLength: integer }, message);
/**
 * The limit must be a whole number, even for an attribute with decimal places: 2 passes and 0.5 is
 * refused.
 */
export const constraintTypeMinValue = closed({ type: choice('minValue'), minValue: integer }, message);
export const constraintTypeMaxValue = closed({ type: choice('maxValue'), maxValue: integer }, message);
/**
 * The limits of dates and times are texts, and nothing here compares a minimum with its maximum.
 */
export const constraintTypeMinDate = closed({ type: choice('minDate'), minDate: text });
export const constraintTypeMaxDate = closed({ type: choice('maxDate'), maxDate: text });
export const constraintTypeMinDateTime = closed({ type: choice('minDateTime'), minDateTime: text });
export const constraintTypeMaxDateTime = closed({ type: choice('maxDateTime'), maxDateTime: text });
export const constraintTypeMinTime = closed({ type: choice('minTime'), minTime: text });
export const constraintTypeMaxTime = closed({ type: choice('maxTime'), maxTime: text });

/**
 * Open, with both members optional: further members are admitted, and an empty record fits.
 */
export const autoFillType = open(
  {},
  { type: choice('static', 'login', 'date', 'datetime'), value: anyRecord },
);

/**
 * Optional members that the attribute kinds share. The index is a number of any kind, so 1.5
 * passes as well as 1.
 */
const common = { index: number, isReadOnly: boolean, isRequired: boolean };
const autoFill = ref({ autoFillType });
/**
 * Values are texts: the number 1 has to be written as "1".
 */
const item = closed({ attributeValue: text, title: text });

/**
 * Each constraint must carry its own type, so none can fit two kinds, and anyOf admits the same
 * records here as oneOf does in the kinds below.
 */
export const attributeTextMetadata = closed(
  { type: choice('text'), title: text },
  {
    ...common,
    autoFill,
    constraints: listOf(
      anyOf(...refs({ constraintTypeRegex, constraintTypeMinLength, constraintTypeMaxLength })),
    ),
  },
);

/**
 * Takes no autoFill; one that is given counts as an unknown member.
 */
export const attributeNumberMetadata = closed(
  { type: choice('number'), title: text },
  {
    ...common,
    numberOfDecimalPlaces: integer,
    constraints: listOf(oneOf(...refs({ constraintTypeMinValue, constraintTypeMaxValue }))),
  },
);

/**
 * A constraint of another attribute kind, such as minDateTime, matches neither type in this list
 * and is told as being of no kind that may stand here.
 */
export const attributeDateMetadata = closed(
  { type: choice('date'), title: text },
  {
    ...common,
    autoFill,
    format: text,
    constraints: listOf(oneOf(...refs({ constraintTypeMinDate, constraintTypeMaxDate }))),
  },
);

export const attributeDateTimeMetadata = closed(
  { type: choice('datetime'), title: text },
  {
    ...common,
    autoFill,
    format: text,
    constraints: listOf(oneOf(...refs({ constraintTypeMinDateTime, constraintTypeMaxDateTime }))),
  },
);

/**
 * Has neither autoFill nor format, unlike the date and datetime kinds.
 */
export const attributeTimeMetadata = closed(
  { type: choice('time'), title: text },
  { ...common, constraints: listOf(oneOf(...refs({ constraintTypeMinTime, constraintTypeMaxTime }))) },
);

/** The stored values that stand for false and for true. */
const flagValue = oneOf(text, number);
/**
 * Both stored values must be named, for instance "N" and "Y", or 0 and 1. A JSON true or false is
 * refused, being neither text nor number.
 */
export const attributeBooleanMetadata = closed(
  { type: choice('boolean'), title: text, falseValue: flagValue, trueValue: flagValue },
  common,
);

export const attributeEnumerationMetadata = closed(
  { type: choice('enumeration'), title: text, enumerationItems: listOf(item) },
  { ...common, autoFill },
);

/**
 * The list of items is required even where a source is named.
 */
export const attributeDynamicEnumerationMetadata = closed(
  { type: choice('dynamicEnumeration'), title: text, dynamicEnumerationItems: listOf(item) },
  { ...common, source: text, displayPropertyId: text, displayPropertyName: text, radius: number },
);

export const attributeTextAutocompleteMetadata = closed(
  { type: choice('textAutocomplete'), title: text },
  { ...common, source: text, displayPropertyName: text, radius: number },
);

/**
 * Shared by the kinds whose content lies behind a serviceUrl. That address is required in each of
 * them, while these members are optional.
 */
const media = { ...common, contentType: text, version: text };
export const attributePhotoMetadata = closed({ type: choice('photo'), title: text, serviceUrl: text }, media);
export const attributeVideoMetadata = closed({ type: choice('video'), title: text, serviceUrl: text }, media);
export const attributeAudioMetadata = closed({ type: choice('audio'), title: text, serviceUrl: text }, media);
export const attributeSignatureMetadata = closed(
  { type: choice('signature'), title: text, serviceUrl: text },
  media,
);
export const attributeAttachmentMetadata = closed(
  { type: choice('attachment'), title: text, serviceUrl: text },
  media,
);

/**
 * A known type narrows the union to one kind: a record with nothing but the type "photo" is told
 * that title and serviceUrl are missing. Without a type all kinds are tried, and the one with the
 * fewest faults is told. A new kind needs a type of its own and an entry here.
 */
const attribute = anyOf(
  ...refs({
    attributeTextMetadata,
    attributeNumberMetadata,
    attributeDateMetadata,
    attributeDateTimeMetadata,
    attributeTimeMetadata,
    attributeBooleanMetadata,
    attributeEnumerationMetadata,
    attributeDynamicEnumerationMetadata,
    attributeTextAutocompleteMetadata,
    attributePhotoMetadata,
    attributeVideoMetadata,
    attributeAudioMetadata,
    attributeSignatureMetadata,
    attributeAttachmentMetadata,
  }),
);

/** One member for each attribute, under the name of the feature's property. */
export const attributesMetadata = mapOf(attribute);

/**
 * The permissions record must be present, but each flag in it may be left out, so an empty one
 * passes.
 */
export const featureTypeMetadata = closed({
  crudPermissions: closed(
    {},
    {
      isCreatePermitted: boolean,
      isUpdatePermitted: boolean,
      isAttributeUpdatePermitted: boolean,
      isGeometryUpdatePermitted: boolean,
      isDeletePermitted: boolean,
    },
  ),
  attributesMetadata: ref({ attributesMetadata }),
});

/**
 * Closed without crudPermissions, so a record that carries them does not fit.
 */
export const readonlyFeatureTypeMetadata = closed({ attributesMetadata: ref({ attributesMetadata }) });
