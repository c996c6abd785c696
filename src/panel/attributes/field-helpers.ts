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
import type { Pending } from '../../kernel/promises';
import type { AttributeRecord } from '../../model/attributes/attributes';
import type { AnyOf } from '../../model/records';
import { formatDate, parseDate, parseIsoDate } from './dates';

/** An attribute's metadata as a record, with the members of whatever kind it is of. */
export type AttributeAsset = AnyOf<AttributeRecord>;

/** Stands between one attribute of one feature and the field that shows it. */
export interface FieldHelper {
  /** What the field shows of a stored value. Where that is a promise, the field is filled later. */
  writeValue(stored: unknown): unknown;
  /**
   * What is stored of a shown value, or a promise of it.
   *
   * @param stored what the field was filled from: it decides where one shown value may mean several stored ones
   */
  readValue(displayed: unknown, stored?: unknown): unknown;
  isEmpty(value: unknown): boolean;
  /** What else the field's template binds to. Asked once for each field. */
  getMetadata(): object;
}

export interface EnumerationItemRecord {
  readonly attributeValue?: unknown;
  readonly title?: unknown;
}

type Items = readonly EnumerationItemRecord[];

const logger = getLogger('FieldHelper');

/** Services also answer with lists and records. */
export const textOf = (value: unknown): string =>
  Array.isArray(value) || isPlainObject(value) ? JSON.stringify(value) : String(value ?? '');

/** One service delivers as "1" what another, or the configuration, has as 1. */
const isSameText = (one: unknown, other: unknown): boolean =>
  !isAbsent(one) && !isAbsent(other) && textOf(one) === textOf(other);

const isBlank = (value: unknown): boolean => isAbsent(value) || value === '';

export const isWhiteSpace = (value: unknown): boolean => textOf(value).trim() === '';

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

/** With a point, never a comma: "1,500" is another number in each half of the world. */
export function parseNumber(text: string): number | undefined {
  const isNumber = /^[+-]?(?:\d+(?:\.\d*)?|\.\d+)(?:e[+-]?\d+)?$/i.test(text.trim());
  return isNumber && Number.isFinite(Number(text)) ? Number(text) : undefined;
}

export const NumberFieldHelper: FieldHelper = {
  ...TextFieldHelper,
  readValue(displayed) {
    if (isWhiteSpace(displayed)) return null;
    const text = textOf(displayed).trim();
    // The last digits of a long key would not survive as a number.
    if (/^[+-]?\d+$/.test(text) && !Number.isSafeInteger(Number(text))) return displayed;
    return parseNumber(text) ?? displayed;
  },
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
      if (isSameText(stored, trueValue)) return true;
      checkThat(
        isAbsent(stored) || isSameText(stored, falseValue) || typeof stored === typeof trueValue,
        'current value and defined trueValue have different types',
      );
      return false;
    },
    readValue: (displayed) => (displayed === true ? trueValue : falseValue),
    isEmpty: () => false,
  };
}

function itemOf(stored: unknown, items: Items): EnumerationItemRecord | undefined {
  return items.find(({ attributeValue }) => isSameText(attributeValue, stored));
}

function titleOf(stored: unknown, items: Items, asset: AttributeAsset): unknown {
  const item = itemOf(stored, items);
  if (item !== undefined) return item.title;
  logger.warn(
    `Unexpected value of ${asset.title}: ${textOf(stored)}. Probably feature does not follow the provided attributes metadata`,
  );
  return '';
}

/** Several items may have one title: the stored one goes first. What is no title stays as it is. */
function codeOf(displayed: unknown, stored: unknown, items: Items): unknown {
  if (isEmpty(displayed)) return null;
  if (isSameText(itemOf(stored, items)?.title, displayed)) return stored;
  return items.find(({ title }) => isSameText(title, displayed))?.attributeValue ?? displayed;
}

export interface EnumerationHelper extends FieldHelper {
  /** What an input may offer. */
  getItems(): Pending<Items>;
}

export function EnumerationFieldHelper(asset: AttributeAsset): EnumerationHelper {
  const items = asset.enumerationItems;
  checkThat(Array.isArray(items), 'attributeMetadataAsset must have enumerationItems array property');
  return {
    ...TextFieldHelper,
    writeValue: (stored) => (isAbsent(stored) ? '' : titleOf(stored, items, asset)),
    readValue: (displayed, stored) => codeOf(displayed, stored, items),
    getItems: () => items,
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

/** Its items are looked up once, when a value or an input first needs them. */
export function DynamicEnumerationFieldHelper(
  asset: AttributeAsset,
  findItems: (asset: DynamicEnumerationAsset) => Promise<Items>,
): EnumerationHelper {
  checkDynamicEnumeration(asset);
  let items: Promise<Items> | undefined;
  const getItems = () => (items ??= findItems(asset));
  return {
    ...TextFieldHelper,
    writeValue: async (stored) => (isAbsent(stored) ? '' : titleOf(stored, await getItems(), asset)),
    // Without its items, the field shows and takes codes.
    readValue: async (displayed, stored) =>
      isEmpty(displayed) ? null : codeOf(displayed, stored, await getItems().catch(() => [])),
    getItems,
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
    const text = textOf(stored);
    // A text that is written exactly as the format says is meant so. A mere likeness counts last.
    const byFormat = format ? parseDate(text, format) : undefined;
    if (byFormat && formatDate(byFormat, format!) === text) return byFormat;
    return parseIsoDate(text) === undefined ? (byFormat ?? parse(text)) : parse(text);
  };
  return {
    ...TextFieldHelper,
    // What is no date is shown as it stands: the reader may well make sense of it.
    writeValue(stored) {
      const date = parseStored(stored);
      return date === undefined ? stored : formatDate(date, displayFormat);
    },
    readValue(displayed, stored) {
      if (isWhiteSpace(displayed)) return null;
      const date = parseIsoDate(textOf(displayed), parseStored(stored));
      if (date === undefined) return displayed;
      return format ? formatDate(date, format) : store(date);
    },
  };
}

export const dayFormat = 'YYYY-MM-DD';

/** Nothing where the day may stand first as well as the month, and it matters which. */
function parseLikelyDay(text: string): Date | undefined {
  const [monthFirst, dayFirst] = [parseDate(text, 'MM-DD-YYYY'), parseDate(text, 'DD-MM-YYYY')];
  if (monthFirst && dayFirst && monthFirst.getTime() !== dayFirst.getTime()) return undefined;
  return parseDate(text, dayFormat) ?? monthFirst ?? dayFirst ?? parseDate(text, 'YYYYMMDD');
}

export const DateFieldHelper = (asset: AttributeAsset): FieldHelper =>
  dateHelper(asset, {
    displayFormat: dayFormat,
    parse: parseLikelyDay,
    store: (date) => formatDate(date, dayFormat),
  });

const instants = (displayFormat: string): DateKind => ({
  displayFormat,
  parse: parseIsoDate,
  store: (date) => date.toISOString(),
});

export const DateTimeFieldHelper = (asset: AttributeAsset): FieldHelper =>
  dateHelper(asset, instants('YYYY-MM-DD HH:mm:ss'));

/** Laid over a helper, it shows a date and time as the device's own input for them takes it. */
export const DateTimeWriteValueFieldHelperMixin = (
  asset: AttributeAsset,
): Pick<FieldHelper, 'writeValue'> => ({
  writeValue: dateHelper(asset, instants('YYYY-MM-DDTHH:mm:ss')).writeValue,
});
