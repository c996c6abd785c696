/*
 * Describes the attributes of places, parcels and hydrants: their types, titles, limits, automatic
 * values and editing permissions. The parcel and hydrant descriptions each serve both a WFS source
 * and a stored table in sources.ts, so an edit here reaches both. Places and parcels are
 * constants, while hydrants come from a function, because their file, road and parcel lookups need
 * the base address; each call builds a new record. Limits on one attribute work side by side: H12
 * fits the regex of ref but not its minLength of 4, whereas H001 meets all three limits.
 */
import type { Sample } from './document';

/**
 * Narrows the union of source descriptions to the members with the given type, so the metadata
 * below is checked against the form that the schema gives to that kind of source. A type name that
 * the union lacks yields never, and a constant typed through it no longer compiles.
 */
type Source<Type> = Extract<Sample['featureSourceDescriptions'][number], { type: Type }>;
/**
 * A source may leave its metadata out, as the roads do, so NonNullable strips the undefined from
 * the optional member. The stored tables take values of this type too, so it has to stay
 * assignable to the dbFeatureType form.
 */
type FeatureTypeMetadata = NonNullable<Source<'wfsFeatureType'>['featureTypeMetadata']>;
type ReadOnlyMetadata = NonNullable<Source<'wmsLayer'>['featureTypeMetadata']>;

/**
 * Used by the WMS layer "places", hence the type taken from wmsLayer. The two values of a boolean
 * are free to choose: "no" and "yes" here, 0 and 1 for the hydrants' works.
 */
export const placeMetadata: ReadOnlyMetadata = {
  attributesMetadata: {
    name: { type: 'text', title: 'Name', index: 1 },
    country: { type: 'text', title: 'Country', index: 2 },
    population: { type: 'number', title: 'Inhabitants', index: 3, numberOfDecimalPlaces: 0 },
    capital: { type: 'boolean', title: 'Capital', index: 4, falseValue: 'no', trueValue: 'yes' },
  },
};

/**
 * Attributes may change but the shape may not, and code and area_m2 stay read-only besides, which
 * leaves owner, checked and note to edit. Renaming code or owner needs care: code is the primary
 * key of the WFS source, and the hydrants' parcel attribute looks up both by name. The tests
 * compare record ids, not attribute names.
 */
export const parcelMetadata: FeatureTypeMetadata = {
  crudPermissions: { isAttributeUpdatePermitted: true, isGeometryUpdatePermitted: false },
  attributesMetadata: {
    code: { type: 'text', title: 'Code', index: 1, isReadOnly: true },
    owner: { type: 'text', title: 'Owner', index: 2 },
    area_m2: { type: 'number', title: 'Area (m²)', index: 3, isReadOnly: true, numberOfDecimalPlaces: 1 },
    checked: { type: 'date', title: 'Checked', index: 4, autoFill: { type: 'date' } },
    note: { type: 'text', title: 'Note', index: 5 },
  },
};

/** What an inspector sees and fills in at a hydrant: one attribute of every kind and each sort of limit. */
export const hydrantMetadata = (base: string): FeatureTypeMetadata => ({
  crudPermissions: { isCreatePermitted: true, isUpdatePermitted: true, isDeletePermitted: false },
  attributesMetadata: {
    ref: {
      type: 'text',
      title: 'Number',
      index: 1,
      isRequired: true,
      constraints: [
        { type: 'regex', regex: '^H[0-9]+$', errorMessage: 'A number looks like H001' },
        { type: 'minLength', minLength: 4 },
        { type: 'maxLength', maxLength: 6 },
      ],
    },
    kind: {
      type: 'enumeration',
      title: 'Kind',
      index: 2,
      enumerationItems: [
        { attributeValue: 'pillar', title: 'Pillar' },
        { attributeValue: 'underground', title: 'Underground' },
      ],
    },
    pressure: {
      type: 'number',
      title: 'Pressure (bar)',
      index: 3,
      numberOfDecimalPlaces: 1,
      constraints: [
        { type: 'minValue', minValue: 0 },
        { type: 'maxValue', maxValue: 16, errorMessage: 'No hydrant stands more than 16 bar' },
      ],
    },
    works: { type: 'boolean', title: 'In working order', index: 4, falseValue: 0, trueValue: 1 },
    seen: {
      type: 'datetime',
      title: 'Last seen',
      index: 5,
      autoFill: { type: 'datetime' },
      constraints: [
        { type: 'minDateTime', minDateTime: '2000-01-01T00:00:00' },
        { type: 'maxDateTime', maxDateTime: '2099-12-31T23:59:59' },
      ],
    },
    nextCheck: {
      type: 'date',
      title: 'Next check',
      index: 6,
      format: 'YYYY-MM-DD',
      constraints: [
        { type: 'minDate', minDate: '2000-01-01' },
        { type: 'maxDate', maxDate: '2099-12-31' },
      ],
    },
    quietHour: {
      type: 'time',
      title: 'Best hour for a flow test',
      index: 7,
      constraints: [
        { type: 'minTime', minTime: '06:00:00' },
        { type: 'maxTime', maxTime: '22:00:00' },
      ],
    },
    inspector: {
      type: 'text',
      title: 'Inspector',
      index: 8,
      isReadOnly: true,
      autoFill: { type: 'login' },
    },
    road: {
      type: 'textAutocomplete',
      title: 'Road',
      index: 9,
      source: `${base}/wfs`,
      displayPropertyName: 'name',
      radius: 500,
    },
    parcel: {
      type: 'dynamicEnumeration',
      title: 'Parcel',
      index: 10,
      source: `${base}/wfs`,
      displayPropertyId: 'code',
      displayPropertyName: 'owner',
      radius: 100,
      dynamicEnumerationItems: [],
    },
    photo: { type: 'photo', title: 'Photo', index: 11, serviceUrl: `${base}/files` },
    video: { type: 'video', title: 'Flow test', index: 12, serviceUrl: `${base}/files` },
    sound: { type: 'audio', title: 'Spoken note', index: 13, serviceUrl: `${base}/files` },
    signature: { type: 'signature', title: 'Signature', index: 14, serviceUrl: `${base}/files` },
    report: {
      type: 'attachment',
      title: 'Report',
      index: 15,
      serviceUrl: `${base}/files`,
      contentType: 'application/pdf',
    },
  },
});
