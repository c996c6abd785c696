import {
  checkIfIsArray,
  checkIfIsFiniteNumber,
  checkIfIsNonEmptyString,
  checkIfObjectHasPropertiesThat,
  checkThat,
  isAbsent,
  isPlainObject,
} from '../../kernel/checks';
import { getLogger } from '../../kernel/logging';
import type { AttributeRecord } from '../../model/attributes/attributes';
import type { AnyOf } from '../../model/records';
import { formatDate, parseDate, parseIsoDate } from './dates';

/** An attribute's metadata as a record, with the members of whatever kind it is of. */
export type AttributeAsset = AnyOf<AttributeRecord>;

/** Stands between one attribute of one feature and the field that shows it. */
export interface FieldHelper {
  /** What the field shows of a stored value. Where that is a promise, the field is filled later. */
  writeValue(stored: unknown): unknown;
  /** What is stored of a shown value. */
  readValue(displayed: unknown): unknown;
  isEmpty(value: unknown): boolean;
  /** What else the field's template binds to. Asked once for each field. */
  getMetadata(): object;
}

export interface EnumerationItemRecord {
  readonly attributeValue?: unknown;
  readonly title?: unknown;
}

const logger = getLogger('FieldHelper');

const isBlank = (value: unknown): boolean => isAbsent(value) || value === '';

/** Zero and false are values. */
const isEmpty = (value: unknown): boolean =>
  isBlank(value) || ((Array.isArray(value) || isPlainObject(value)) && Object.keys(value).length === 0);

/** Shows a value as it is stored. The other kinds replace what they do otherwise. */
export const TextFieldHelper: FieldHelper = {
  writeValue: (stored) => stored,
  readValue: (displayed) => (isEmpty(displayed) ? null : displayed),
  isEmpty,
  getMetadata: () => ({}),
};

export function BooleanFieldHelper(asset: AttributeAsset): FieldHelper {
  const { trueValue, falseValue } = asset;
  for (const [name, value] of Object.entries({ trueValue, falseValue })) {
    checkThat(
      typeof value === 'string' || typeof value === 'number',
      `attributeMetadataAsset must have ${name} string or number property`,
    );
    checkThat(value !== '', `attributeMetadataAsset string ${name} must not be empty`);
  }
  checkThat(trueValue !== falseValue, 'attributeMetadataAsset must have different trueValue and falseValue');
  return {
    ...TextFieldHelper,
    writeValue(stored) {
      checkThat(
        isAbsent(stored) || typeof stored === typeof trueValue,
        'current value and defined trueValue have different types',
      );
      return stored === trueValue;
    },
    readValue: (displayed) => (displayed === true ? trueValue : falseValue),
    isEmpty: () => false,
  };
}

function titleOf(stored: unknown, items: readonly EnumerationItemRecord[], asset: AttributeAsset): unknown {
  const item = items.find(({ attributeValue }) => attributeValue === stored);
  if (item !== undefined) return item.title;
  logger.warn(
    `Unexpected value of ${asset.title}: ${stored}. Probably feature does not follow the provided attributes metadata`,
  );
  return '';
}

export function EnumerationFieldHelper(asset: AttributeAsset): FieldHelper {
  const items = asset.enumerationItems;
  checkThat(Array.isArray(items), 'attributeMetadataAsset must have enumerationItems array property');
  return {
    ...TextFieldHelper,
    writeValue: (stored) => (isAbsent(stored) ? '' : titleOf(stored, items, asset)),
  };
}

/** Where the items of a dynamic enumeration are found. */
export interface DynamicEnumerationAsset {
  /** The id of a feature source description. */
  readonly source: string;
  /** In hundred-thousandths of a degree of latitude, which are about metres. */
  readonly radius: number;
  readonly displayPropertyId: string;
  readonly displayPropertyName: string;
}

function checkDynamicEnumeration(
  asset: AttributeAsset,
): asserts asset is AttributeAsset & DynamicEnumerationAsset {
  checkIfObjectHasPropertiesThat('attributeMetadataAsset', asset, {
    displayPropertyId: checkIfIsNonEmptyString,
    displayPropertyName: checkIfIsNonEmptyString,
    dynamicEnumerationItems: checkIfIsArray,
    radius: checkIfIsFiniteNumber,
    source: checkIfIsNonEmptyString,
  });
}

export function DynamicEnumerationFieldHelper(
  asset: AttributeAsset,
  findItems: (asset: DynamicEnumerationAsset) => Promise<readonly EnumerationItemRecord[]>,
): FieldHelper {
  checkDynamicEnumeration(asset);
  return {
    ...TextFieldHelper,
    writeValue: async (stored) => (isAbsent(stored) ? '' : titleOf(stored, await findItems(asset), asset)),
  };
}

interface DateKind {
  readonly displayFormat: string;
  /** Reads a stored text that is not in the attribute's own format. */
  parse(text: string): Date | undefined;
  /** The stored form of an attribute without a format. */
  store(date: Date): string;
}

function dateHelper({ format }: AttributeAsset, { displayFormat, parse, store }: DateKind): FieldHelper {
  const parseStored = (stored: unknown): Date | undefined => {
    const text = String(stored);
    // A text that is written exactly as the format says is meant so. A mere likeness counts last.
    const byFormat = format ? parseDate(text, format) : undefined;
    if (byFormat && formatDate(byFormat, format!) === text) return byFormat;
    return parseIsoDate(text) === undefined ? (byFormat ?? parse(text)) : parse(text);
  };
  return {
    ...TextFieldHelper,
    // What is no date is shown as it stands: the reader may well make sense of it.
    writeValue(stored) {
      const date = isBlank(stored) ? undefined : parseStored(stored);
      return date === undefined ? stored : formatDate(date, displayFormat);
    },
    readValue(displayed) {
      const date = isBlank(displayed) ? undefined : parseIsoDate(String(displayed));
      if (date === undefined) return displayed;
      return format ? formatDate(date, format) : store(date);
    },
  };
}

export const dayFormat = 'YYYY-MM-DD';

/** In the order of preference. */
const likelyFormats = [dayFormat, 'MM-DD-YYYY', 'DD-MM-YYYY', 'YYYYMMDD'];

export const DateFieldHelper = (asset: AttributeAsset): FieldHelper =>
  dateHelper(asset, {
    displayFormat: dayFormat,
    parse: (text) => likelyFormats.map((format) => parseDate(text, format)).find(Boolean),
    store: (date) => formatDate(date, dayFormat),
  });

export const DateTimeFieldHelper = (asset: AttributeAsset): FieldHelper =>
  dateHelper(asset, {
    displayFormat: 'YYYY-MM-DD HH:mm:ss',
    parse: parseIsoDate,
    store: (date) => date.toISOString(),
  });
