/*
 * Makes one record kind for each limit through a small factory that adds id, type and errorMessage
 * to the limit's own member. The kinds only carry their limits and compare nothing. The tuple at
 * the end feeds both the record union and the patterns that pick a kind by its type.
 */
import { presentThenObject } from '../argument-checks';
import {
  byType,
  field,
  id,
  type KindRecord,
  type Members,
  recordKind,
  type Serialisable,
  type,
} from '../kit';

/** What an attribute's values must keep to. The models carry the limits; the panel's fields test them. */

const constraint = <const M extends Members, T extends string>(name: string, typeText: T, limit: M) =>
  recordKind(
    name,
    { type: typeText, checks: presentThenObject },
    { id, type, ...limit, errorMessage: field<string>() },
  );

/**
 * The type text and the limit's member share one name, here and in the kinds below. A record {
 * type: 'maxLength', maxLength: 10 } thus gives a model whose limit is 10.
 */
export const MaxLengthTextConstraint = constraint('MaxLengthTextConstraint', 'maxLength', {
  maxLength: field<number>(),
});
export const MaxValueNumberConstraint = constraint('MaxValueNumberConstraint', 'maxValue', {
  maxValue: field<number>(),
});
/**
 * Date and time limits stay texts as the record has them; nothing here parses them.
 */
export const MaxDateConstraint = constraint('MaxDateConstraint', 'maxDate', { maxDate: field<string>() });
export const MaxDateTimeConstraint = constraint('MaxDateTimeConstraint', 'maxDateTime', {
  maxDateTime: field<string>(),
});
export const MaxTimeConstraint = constraint('MaxTimeConstraint', 'maxTime', { maxTime: field<string>() });
export const MinLengthTextConstraint = constraint('MinLengthTextConstraint', 'minLength', {
  minLength: field<number>(),
});
/**
 * A range takes two constraints, such as minValue 0 and maxValue 100, and neither knows of the
 * other.
 */
export const MinValueNumberConstraint = constraint('MinValueNumberConstraint', 'minValue', {
  minValue: field<number>(),
});
export const MinDateConstraint = constraint('MinDateConstraint', 'minDate', { minDate: field<string>() });
export const MinDateTimeConstraint = constraint('MinDateTimeConstraint', 'minDateTime', {
  minDateTime: field<string>(),
});
export const MinTimeConstraint = constraint('MinTimeConstraint', 'minTime', { minTime: field<string>() });
/**
 * The pattern is kept as text and not compiled here.
 */
export const RegexTextConstraint = constraint('RegexTextConstraint', 'regex', { regex: field<string>() });

/**
 * Only what the kinds have in common. The limit is not part of it, so a caller has to tell the
 * kind by getType before reading one.
 */
export interface ConstraintModel extends Serialisable<ConstraintRecord> {
  getId(): string | undefined;
  getType(): Promise<string>;
  getErrorMessage(): Promise<string | undefined>;
}

/**
 * A kind left out here is not recognised by constraintPatterns.
 */
const constraintKinds = [
  MaxLengthTextConstraint,
  MaxValueNumberConstraint,
  MaxDateConstraint,
  MaxDateTimeConstraint,
  MaxTimeConstraint,
  MinLengthTextConstraint,
  MinValueNumberConstraint,
  MinDateConstraint,
  MinDateTimeConstraint,
  MinTimeConstraint,
  RegexTextConstraint,
] as const;

export type ConstraintRecord = KindRecord<(typeof constraintKinds)[number]>;
export const constraintPatterns = byType<ConstraintModel>(constraintKinds);
