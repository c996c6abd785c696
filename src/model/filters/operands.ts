/*
 * Turns stored filter records into a tree of models: leaves that compare with a value and inner
 * nodes that hold further nodes. Argument checks run while a model is constructed, so a malformed
 * node throws at once. The children of an expression are resolved through the model manager only
 * when getOperands is called, so a fault deeper down surfaces there.
 */
import { checkThat, isFunction } from '../../kernel/checks';
import type { FactoryPattern } from '../../kernel/factories';
import { objectWith } from '../argument-checks';
import { field, id, type Member, recordKind, requiredReferences, type Serialisable, type } from '../kit';

/** Filters as models, one for each node of the tree. Any operator is accepted: whoever applies a filter judges it. */

interface Operand extends Serialisable {
  getId(): string | undefined;
  getOperator(): Promise<string | undefined>;
  getType(): Promise<string>;
}

export interface TerminalOperandModel extends Operand {
  getValue(): Promise<unknown>;
}

export interface ExpressionOperandModel extends Operand {
  getOperands(): Promise<OperandModel[]>;
}

export type OperandModel = TerminalOperandModel | ExpressionOperandModel;

const checkOperator = (operator: unknown): void =>
  checkThat(typeof operator === 'string', 'Asset must have operator property');

export const TerminalOperand = recordKind(
  'TerminalOperand',
  {
    type: 'terminalOperand',
    checks: objectWith(({ value, operator }) => {
      // Only undefined is refused here: null, 0, false and an empty text pass this check.
      checkThat(value !== undefined, 'asset must have the value property');
      checkThat(!isFunction(value), 'asset.value cannot be a function');
      checkOperator(operator);
    }),
  },
  { id, operator: field<string>(), value: field<unknown>(), type },
);

/**
 * Not kept, so each getOperands call asks the model manager for the children again.
 */
const operands: Member<OperandModel[]> = requiredReferences('operand');

export const ExpressionOperand = recordKind(
  'ExpressionOperand',
  {
    type: 'expressionOperand',
    checks: objectWith((asset) => {
      checkOperator(asset.operator);
      // An empty list passes and gives an expression whose getOperands resolves to [].
      checkThat(Array.isArray(asset.operands), 'Asset must have operands property');
    }),
  },
  { id, operator: field<string>(), operands, type },
);

export const operandPatterns: readonly FactoryPattern<OperandModel>[] = [
  { pattern: [{ type: 'terminalOperand' }], creator: TerminalOperand.create },
  { pattern: ['operator', 'value'], creator: TerminalOperand.create },
  { pattern: ['operator', 'operands'], creator: ExpressionOperand.create },
  { pattern: [{ type: 'expressionOperand' }], creator: ExpressionOperand.create },
];

/**
 * The root must be an expression: { operator: '=', value: 1 } has no operands list and throws.
 */
export const filterPatterns: readonly FactoryPattern<ExpressionOperandModel>[] = [
  { creator: ExpressionOperand.create },
];
