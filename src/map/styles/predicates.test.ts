/*
 * Builds small filter trees, turns each into a function with createPredicate and runs the valid
 * ones on one shared feature. The tables cover answers and refusals, and a separate case counts
 * the warnings. Refusals come while the predicate is built, before it sees a feature.
 */
import { expect, it, vi } from 'vitest';
import { EmptyGeometry, Feature } from '../../geo';
import type { FilterNode } from '../../model/filters/filter-tree';
import { createPredicate } from './predicates';

/** A text that begins with "$" names a property; what is no node is a literal. */
const node = (operator: string, ...operands: unknown[]) =>
  ({
    operator,
    operands: operands.map((each) => {
      // "$five" becomes a reference to the property "five", so a literal text that begins with "$"
      // cannot be written with this helper.
      if (typeof each === 'string' && each.startsWith('$'))
        return { operator: 'valueReference', value: each.slice(1) };
      // The optional chaining lets null and undefined through as literals. node('and', undefined)
      // thus holds a literal without a value, which createPredicate refuses.
      return (each as FilterNode | null)?.operator ? each : { operator: 'literal', value: each };
    }),
  }) as FilterNode;

/**
 * The number 0 is falsy and the text "0" truthy, so 'or' over both holds because of the text
 * alone.
 */
const properties = {
  five: 5,
  ten: '10',
  zero: 0,
  zeroText: '0',
  blank: ' ',
  none: null,
  list: [1, { a: 2 }],
};
const feature = new Feature(EmptyGeometry, properties);

// Some rows guard against loose conversion: Number(' ') and Number(null) are 0 and would pass as
// less than 1, yet both must answer false. ' .5e1 ' reads as 5, and the bounds 9 and 5 work in
// either order.
it.each<[boolean, string, ...unknown[]]>([
  [true, 'propertyIsEqualTo', '$ten', '10'],
  [false, 'propertyIsEqualTo', '$five', '5'],
  [true, 'propertyIsEqualTo', '$list', [1, { a: 2 }]],
  [false, 'propertyIsEqualTo', '$five', 5, 6],
  [false, 'propertyIsEqualTo', '$missing', null],
  [true, 'propertyIsNotEqualTo', '$missing', 'a'],
  [false, 'propertyIsNotEqualTo', '$five', 4, 5],
  [true, 'propertyIsGreaterThan', '$ten', '9'],
  [false, 'propertyIsGreaterThan', '$five', 5],
  [true, 'propertyIsGreaterThanOrEqualTo', '$five', ' .5e1 '],
  [true, 'propertyIsLessThan', '$five', '$ten'],
  [true, 'propertyIsLessThanOrEqualTo', '-5', '$zero'],
  [false, 'propertyIsLessThan', '$missing', 1],
  [false, 'propertyIsLessThan', '$none', 1],
  [false, 'propertyIsLessThan', '$blank', 1],
  [false, 'propertyIsLessThan', '$zero', '0x10'],
  [true, 'propertyIsBetween', '$five', '9', '5'],
  [false, 'propertyIsBetween', '$ten', 1, 9],
  [true, 'or', '$zero', '$zeroText'],
  [false, 'or', '$zero', '$toString'],
  [false, 'and', '$five', node('propertyIsEqualTo', '$five', 4)],
])('answers %s for %s of %j and %j', (answer, operator, ...operands) => {
  expect(createPredicate(node(operator, ...operands))(feature)).toBe(answer);
});

it('warns once, not for each feature, of a value that is no number', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const predicate = createPredicate(node('propertyIsGreaterThan', '$missing', 1));
  [feature, feature].forEach(predicate);
  // The text is the second argument that reaches console.warn, hence the skipped first one.
  expect(warn.mock.calls.map(([, text]) => text)).toEqual([
    'TypeError: Operator `IsGreaterThan` requires numeric operands',
  ]);
  warn.mockRestore();
});

it.each([
  [node('or'), 'subpredicates must contain at least one predicate'],
  [node('propertyIsEqualTo', '$five'), 'must contain at least two elements'],
  [node('propertyIsBetween', '$five', 1), 'must contain three elements'],
  [node('and', undefined), 'value must be provided'],
  [node('and', node('propertyIsLike', '$ten', '1*')), 'No match was made'],
])('refuses %j', (filter, message) => {
  expect(() => createPredicate(filter)).toThrow(message);
});
