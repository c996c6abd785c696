/*
 * Turns the definition of an automatic value into the value itself: the resolver table is built
 * once around the user model's handle, and the definition's type then picks the entry that
 * answers.
 */
import type { Shell } from '../../interaction/control';
import {
  checkIfIsNonEmptyString,
  checkIfIsNotNull,
  checkIfIsPlainObject,
  checkThat,
} from '../../kernel/checks';
import type { AutoFill } from '../../model/attributes/attributes';
import { formatDate } from './dates';
import { dayFormat } from './field-helpers';

/** By the kind of automatic value: each answers the value, or a promise of it. */
export type AutoFillResolvers = Readonly<Record<string, (autoFillData: AutoFill) => unknown>>;

export const createAutoFillResolvers = (
  userInfoModelHandle: Shell['userInfoModelHandle'],
): AutoFillResolvers => ({
  static({ value }) {
    checkIfIsNotNull('autoFillData.value', value);
    return value;
  },
  // Undefined while there is no user model, which the panel takes as nothing to fill in.
  login: async () => (await userInfoModelHandle.getModel())?.getUsername(),
  date: () => formatDate(new Date(), dayFormat),
  datetime: () => new Date().toISOString(),
});

export async function resolveAutoFill(
  autoFillData: AutoFill,
  resolvers: AutoFillResolvers,
): Promise<unknown> {
  checkIfIsPlainObject('autoFillData', autoFillData);
  checkIfIsNonEmptyString('autoFillData.type', autoFillData.type);
  // Own keys only, so a type such as "toString" is refused instead of reaching an inherited
  // method.
  checkThat(Object.hasOwn(resolvers, autoFillData.type), 'autoFillData has unrecognized type');
  return resolvers[autoFillData.type]!(autoFillData);
}
