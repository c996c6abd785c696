import type { Translator } from '../../kernel/contracts';
import { getLogger } from '../../kernel/logging';
import { ownMember } from '../../kernel/objects';
import type { ConstraintRecord } from '../../model/attributes/constraints';
import type { ValidationRule } from '../../view/validation';
import { parseIsoDate, parseTime } from './dates';
import {
  type AttributeAsset,
  DateFieldHelper,
  DateTimeFieldHelper,
  type FieldHelper,
  isWhiteSpace,
  parseNumber,
  textOf,
} from './field-helpers';

/** Where a text, as a field shows it, stands among its like; nothing when it is none of them. */
type Scale = (text: string) => number | undefined;

/** Makes the test of a constraint from its limit. Fails when that can't be read. */
type TestMaker = (limit: unknown, asset: AttributeAsset) => (text: string) => boolean;

const length: Scale = (text) => [...text].length;
const instant: Scale = (text) => parseIsoDate(text)?.getTime();

/** Limits are written like stored values. */
const limits = {
  number: (limit: unknown) => parseNumber(textOf(limit)),
  date: (limit: unknown, asset: AttributeAsset) => instant(textOf(DateFieldHelper(asset).writeValue(limit))),
  datetime: (limit: unknown, asset: AttributeAsset) =>
    instant(textOf(DateTimeFieldHelper(asset).writeValue(limit))),
  time: (limit: unknown) => parseTime(textOf(limit)),
};

const bounded =
  (holds: (value: number, limit: number) => boolean) =>
  (scale: Scale, readLimit: (limit: unknown, asset: AttributeAsset) => number | undefined): TestMaker =>
  (limit, asset) => {
    const bound = readLimit(limit, asset);
    if (bound === undefined) throw new Error(`"${textOf(limit)}" is no limit`);
    return (text) => holds(scale(text) ?? bound, bound);
  };
const atLeast = bounded((value, limit) => value >= limit);
const atMost = bounded((value, limit) => value <= limit);

/** Classes such as `\p{L}` need Unicode's rules, under which some older patterns can't be read. */
function readPattern(source: string): RegExp {
  try {
    return new RegExp(source, 'u');
  } catch {
    return new RegExp(source);
  }
}

/** Anywhere in the text, unless the pattern says "^" and "$". */
const matching: TestMaker = (regex) => {
  const pattern = readPattern(textOf(regex));
  return (text) => pattern.test(text);
};

/** By the constraint's type, which is also the name of its limit. The texts are keys. */
const constraintKinds: Readonly<Record<ConstraintRecord['type'], readonly [TestMaker, text: string]>> = {
  minLength: [
    atLeast(length, limits.number),
    'Value must have minimum length of <%= minLength %> characters',
  ],
  maxLength: [atMost(length, limits.number), 'Value must have maximum length of <%= maxLength %> characters'],
  minValue: [atLeast(parseNumber, limits.number), 'Value must be greater than or equal to <%= minValue %>'],
  maxValue: [atMost(parseNumber, limits.number), 'Value must be less than or equal to <%= maxValue %>'],
  minDate: [atLeast(instant, limits.date), 'Date must be greater than or equal to <%= minDate %>'],
  maxDate: [atMost(instant, limits.date), 'Date must be less than or equal to <%= maxDate %>'],
  minDateTime: [
    atLeast(instant, limits.datetime),
    'DateTime must be greater than or equal to <%= minDateTime %>',
  ],
  maxDateTime: [
    atMost(instant, limits.datetime),
    'DateTime must be less than or equal to <%= maxDateTime %>',
  ],
  minTime: [atLeast(parseTime, limits.time), 'Time must be greater than or equal to <%= minTime %>'],
  maxTime: [atMost(parseTime, limits.time), 'Time must be less than or equal to <%= maxTime %>'],
  regex: [matching, 'Value does not match pattern <%= regex %>'],
};

/** What must be typed into an attribute of these kinds. */
const forms: Readonly<Record<string, readonly [Scale, text: string]>> = {
  number: [parseNumber, 'Value must be a number, such as 1.5'],
  date: [instant, 'Value must be a date, such as 2024-12-31'],
  datetime: [instant, 'Value must be a date and time, such as 2024-12-31 14:30'],
  time: [parseTime, 'Value must be a time, such as 14:30'],
};

export interface ValidatedField {
  readonly attributeKey: string;
  readonly fieldHelper: FieldHelper;
  isEdited(): boolean;
  isPending(): boolean;
}

const logger = getLogger('InputValidator');

/** The rules for what a field shows. The user is not blamed for a read-only field, nor for a stored value's form. */
export function inputValidator(
  field: ValidatedField,
  asset: AttributeAsset,
  i18nCore: Translator,
): ValidationRule[] {
  if (asset.isReadOnly) return [];
  const translate = (key: string) => i18nCore.getTranslation('Validation', key);
  const isEmpty = (value: unknown) => field.fieldHelper.isEmpty(isWhiteSpace(value) ? '' : value);
  const unlessEmpty = (message: string, test: (text: string) => boolean): ValidationRule => ({
    message,
    isValid: (value) => isEmpty(value) || test(textOf(value)),
  });

  const rules: ValidationRule[] = [];
  if (asset.isRequired) {
    // A code that is being looked up is a value.
    const isValid = (value: unknown) => field.isPending() || !isEmpty(value);
    rules.push({ message: translate('This field is required'), isValid });
  }
  const form = forms[asset.type];
  if (form !== undefined) {
    const [scale, text] = form;
    rules.push(unlessEmpty(translate(text), (typed) => !field.isEdited() || scale(typed) !== undefined));
  }
  for (const constraint of asset.constraints ?? []) {
    const limit = ownMember(constraint, constraint.type);
    try {
      const [makeTest, text] = constraintKinds[constraint.type];
      const message = constraint.errorMessage || translate(text).replace(/<%=.*?%>/g, () => textOf(limit));
      rules.push(unlessEmpty(message, makeTest(limit, asset)));
    } catch (error) {
      logger.warn(`The constraint "${constraint.type}" of "${field.attributeKey}" is not checked`, error);
    }
  }
  return rules;
}
