import { describe, expect, it } from 'vitest';
import * as checks from './checks';

class Model {
  isCreatePermitted() {}
}
const { checkIfIsNonEmptyString, checkIfIsFiniteNumber } = checks;
const methods = ['isCreatePermitted', 'isDeletePermitted'];

type Check = (...args: never[]) => void;

describe('argument checks', () => {
  it.each<[Check, unknown[], string]>([
    [checks.checkIfIsNotNull, ['', 1], 'parameterName must not be empty'],
    [checks.checkIfIsNotNull, [undefined, 1], 'parameterName must be provided'],
    [checks.checkIfIsNonEmptyString, ['id', null], 'id must be provided'],
    [checks.checkIfIsNonEmptyString, ['id', 5], 'id must be a string'],
    [checks.checkIfIsNonEmptyString, ['id', ''], 'id must be a non-empty string'],
    [checks.checkIfIsObject, ['o', 'text'], 'o must be an object'],
    [checks.checkIfIsPlainObject, ['o', []], 'o must be a plain object'],
    [checks.checkIfIsPlainObject, ['o', new Model()], 'o must be a plain object'],
    [checks.checkIfIsPlainObject, ['o', new Date()], 'o must be a plain object'],
    [
      checks.checkIfIsObjectWithMethods,
      ['crud', new Model(), methods],
      'crud must have isDeletePermitted method',
    ],
    [
      checks.checkIfIsObjectWithMethods,
      ['crud', null, 'create'],
      'methods must be an array of string values',
    ],
    [checks.checkIfFactoryIsValid, ['factory', {}], 'factory must have create method'],
    [checks.checkIfIsActiveModelHandle, ['handle', { hasModel() {} }], 'handle must have loadModel method'],
    [checks.checkIfIsDomElement, ['e', document.createTextNode('')], 'e must be a DOM element'],
    [checks.checkIfIsFiniteNumber, ['n', '5'], 'n must be a finite number'],
    [checks.checkIfIsFiniteNumber, ['n', Number.NaN], 'n must be a finite number'],
    [checks.checkIfIsArrayWithLength, ['a', [1], 2], 'a must be an array with length of 2'],
    [checks.checkIfHasPrototype, ['Model', () => {}], 'Model must have prototype'],
    [checks.checkIfIsValidDate, ['d', new Date('never')], 'd must be a valid Date object'],
    [checks.checkIfIsArrayOf, ['ids', ['a', 5], checkIfIsNonEmptyString], 'ids[1] must be a string'],
    [
      checks.checkIfIsDictionaryOf,
      ['names', { a: '' }, checkIfIsNonEmptyString],
      'names.a must be a non-empty string',
    ],
    [
      checks.checkIfObjectHasPropertiesThat,
      ['options', {}, { limit: checkIfIsFiniteNumber }],
      'options.limit must be provided',
    ],
  ])('refuse by %o: %j', (check, args, rule) => {
    expect(() => check(...(args as never[]))).toThrow(new Error(`InvalidArgument: ${rule}`));
  });

  it('accept what they are for', () => {
    checks.checkIfIsNonEmptyString('id', ' ');
    checks.checkIfIsObject('list', []);
    checks.checkIfIsObject('callable', () => {});
    checks.checkIfIsPlainObject('record', Object.create(null));
    checks.checkIfHasPrototype('class', Model);
    checks.checkIfIsObjectWithMethods('model', new Model(), ['isCreatePermitted']);
  });
});
