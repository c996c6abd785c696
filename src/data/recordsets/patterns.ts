import { isObject, isPlainObject, type PlainObject } from '../../kernel/checks';
import { matchesPartially, type Pattern } from '../../kernel/factories';

/** The pattern of descriptions by their types, from the outside in, and by the type of the innermost one's service. */
export function described(types: readonly string[], serviceType?: string): Pattern {
  const levelOf = ([type, ...inner]: readonly string[]): PlainObject => {
    if (inner.length > 0) return { type, source: levelOf(inner) };
    return serviceType === undefined ? { type } : { type, service: { type: serviceType } };
  };
  return [levelOf(types)];
}

export function fsdSatisfyAnyPattern(fsd: PlainObject, patterns: PlainObject | Pattern): boolean {
  if (!isPlainObject(fsd))
    throw new Error('Invalid fsd object is provided. It should not be null or undefined');
  if (!isObject(patterns)) {
    throw new Error('Invalid patterns object is provided. It should not be null or undefined');
  }
  return [patterns].flat().some((pattern) => matchesPartially(pattern, fsd));
}
