import type { Feature } from '../../geo';
import { checkThat } from '../../kernel/checks';
import { getLogger } from '../../kernel/logging';
import { isEqual, ownMember } from '../../kernel/objects';
import type { FilterNode } from '../../model/filters/filter-tree';

/** Filters as functions of a feature's own properties. An answer counts by its truthiness. */
export type Evaluator = (feature: Feature) => unknown;

type Operands = readonly Evaluator[];

const logger = getLogger('Predicates');

const logical =
  (quantifier: 'every' | 'some') =>
  (operands: Operands): Evaluator => {
    checkThat(operands.length > 0, 'subpredicates must contain at least one predicate');
    return (feature) => operands[quantifier]((operand) => operand(feature));
  };

/** Without any conversion: 5 is not "5". */
const equality =
  (isWanted: boolean) =>
  ([first, ...others]: Operands): Evaluator => {
    checkThat(first !== undefined && others.length > 0, 'valueEvaluators must contain at least two elements');
    return (feature) => {
      const value = first(feature);
      return others.every((other) => isEqual(value, other(feature)) === isWanted);
    };
  };

const decimal = /^\s*[+-]?(\d+(\.\d*)?|\.\d+)(e[+-]?\d+)?\s*$/i;

/** Services hand numbers over as texts as often as not. */
function toNumber(value: unknown): number {
  if (typeof value === 'number') return value;
  return typeof value === 'string' && decimal.test(value) ? Number(value) : Number.NaN;
}

/** Reads a value only when it differs from the last: that of a literal never does. */
function asNumber(operand: Evaluator): (feature: Feature) => number {
  let lastValue: unknown;
  let number = Number.NaN;
  return (feature) => {
    const value = operand(feature);
    if (value !== lastValue) number = toNumber(value);
    lastValue = value;
    return number;
  };
}

const numeric =
  (name: string, count: 2 | 3, compare: (a: number, b: number, c: number) => boolean) =>
  (operands: Operands): Evaluator => {
    checkThat(
      operands.length === count,
      `valueEvaluators must contain ${count === 2 ? 'two' : 'three'} elements`,
    );
    const [first, second, third] = operands.map(asNumber);
    let hasWarned = false;
    return (feature) => {
      const a = first!(feature);
      const b = second!(feature);
      const c = third?.(feature) ?? 0;
      if (Number.isFinite(a) && Number.isFinite(b) && Number.isFinite(c)) return compare(a, b, c);
      // Once for a rule: a layer may hold thousands of features that lack the value.
      if (!hasWarned) logger.warn(`TypeError: Operator \`${name}\` requires numeric operands`);
      hasWarned = true;
      return false;
    };
  };

const expressions = new Map([
  ['and', logical('every')],
  ['or', logical('some')],
  ['propertyIsEqualTo', equality(true)],
  ['propertyIsNotEqualTo', equality(false)],
  ['propertyIsGreaterThan', numeric('IsGreaterThan', 2, (a, b) => a > b)],
  ['propertyIsGreaterThanOrEqualTo', numeric('IsGreaterThanOrEqualTo', 2, (a, b) => a >= b)],
  ['propertyIsLessThan', numeric('IsLessThan', 2, (a, b) => a < b)],
  ['propertyIsLessThanOrEqualTo', numeric('IsLessThanOrEqualTo', 2, (a, b) => a <= b)],
  ['propertyIsBetween', numeric('IsBetween', 3, (a, b, c) => a >= Math.min(b, c) && a <= Math.max(b, c))],
]);

/** Throws for a filter that only a service can evaluate, and for one whose operands do not fit. */
export function createPredicate(node: FilterNode): Evaluator {
  if (node.operator === 'literal') {
    const { value } = node;
    checkThat(value !== undefined, 'value must be provided');
    return () => value;
  }
  if (node.operator === 'valueReference') {
    const { value: name } = node;
    checkThat(name !== undefined && name !== null, 'propertyName must be provided');
    checkThat(typeof name === 'string', 'propertyName must be a string');
    return (feature) => ownMember(feature.getProperties(), name);
  }
  const create = expressions.get(node.operator);
  if (create === undefined || !('operands' in node)) {
    throw new Error(`No match was made and no wildcard was present. A style cannot use "${node.operator}".`);
  }
  return create(node.operands.map(createPredicate));
}
