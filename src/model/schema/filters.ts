/*
 * Describes filters as trees: inner nodes apply an operator to a list of operands, and the leaves
 * are literals or value references.
 */
import {
  choice,
  closed,
  nonEmptyListOf,
  oneOf,
  ref,
  refTo,
  type Schema,
  text,
  type ValueOf,
} from './authoring';

export interface ExpressionOperand {
  id?: string;
  operator: ValueOf<typeof expressionOperator>;
  operands: (ExpressionOperand | ValueOf<typeof terminalOperand>)[];
}

const expressionOperator = choice(
  'and',
  'or',
  'propertyIsEqualTo',
  'propertyIsNotEqualTo',
  'propertyIsGreaterThan',
  'propertyIsGreaterThanOrEqualTo',
  'propertyIsLessThan',
  'propertyIsLessThanOrEqualTo',
  'propertyIsBetween',
);

export const terminalOperand = closed(
  { operator: choice('literal', 'valueReference'), value: text },
  { id: text },
);

/**
 * Refers to itself by name, since the constant is not yet set here. The operators of the two kinds
 * do not overlap, so no operand can fit both and fail oneOf. The number of operands is not tied to
 * the operator.
 */
export const expressionOperand: Schema<ExpressionOperand> = closed(
  {
    operator: expressionOperator,
    operands: nonEmptyListOf(oneOf(refTo<ExpressionOperand>('expressionOperand'), ref({ terminalOperand }))),
  },
  { id: text },
);

/** A filter is an expression at its root. */
export const filter = ref({ expressionOperand });
