/** Argument checks. Each takes the parameter's name first and throws the first rule that the value breaks. */

// biome-ignore lint/suspicious/noExplicitAny: any constructor passes, whatever it takes.
export type Class<T = unknown> = abstract new (...args: any[]) => T;
// biome-ignore lint/complexity/noBannedTypes: any callable passes; callers narrow it by its use.
export type Callable = Function;
export type PlainObject = Record<string, unknown>;
export type Checker = (name: string, value: unknown) => void;

export class InvalidArgument extends Error {
  constructor(rule: string) {
    super(`InvalidArgument: ${rule}`);
  }
}

export const isAbsent = (value: unknown): value is null | undefined => value === undefined || value === null;

export const isFunction = (value: unknown): value is Callable => typeof value === 'function';

/** A record, list, callable, date or instance. */
export const isObject = (value: unknown): value is object =>
  (typeof value === 'object' && value !== null) || isFunction(value);

/** A record that no class made. */
export function isPlainObject(value: unknown): value is PlainObject {
  if (typeof value !== 'object' || value === null) return false;
  const prototype = Object.getPrototypeOf(value);
  return prototype === null || prototype === Object.prototype || Object.getPrototypeOf(prototype) === null;
}

export const hasMethod = <M extends string>(
  value: unknown,
  method: M,
): value is Record<M, (...args: unknown[]) => unknown> =>
  isObject(value) && isFunction((value as PlainObject)[method]);

/** For rules that have a text of their own. */
export function checkThat(holds: boolean, rule: string): asserts holds {
  if (!holds) throw new InvalidArgument(rule);
}

function check(holds: boolean, name: string, rule: string): asserts holds {
  if (!holds) throw new InvalidArgument(`${name} ${rule}`);
}

function checkName(name: unknown): void {
  check(!isAbsent(name), 'parameterName', 'must be provided');
  check(typeof name === 'string', 'parameterName', 'must be a string');
  check(name !== '', 'parameterName', 'must not be empty');
}

export function checkIfIsNotNull<T>(name: string, value: T): asserts value is NonNullable<T> {
  checkName(name);
  check(!isAbsent(value), name, 'must be provided');
}

export function checkIfIsString(name: string, value: unknown): asserts value is string {
  checkIfIsNotNull(name, value);
  check(typeof value === 'string', name, 'must be a string');
}

export function checkIfIsNonEmptyString(name: string, value: unknown): asserts value is string {
  checkIfIsString(name, value);
  check(value !== '', name, 'must be a non-empty string');
}

export function checkIfIsObject(name: string, value: unknown): asserts value is object {
  checkIfIsNotNull(name, value);
  check(isObject(value), name, 'must be an object');
}

export function checkIfIsPlainObject(name: string, value: unknown): asserts value is PlainObject {
  checkIfIsNotNull(name, value);
  check(isPlainObject(value), name, 'must be a plain object');
}

export function checkIfIsObjectWithMethods(name: string, value: unknown, methods: readonly string[]): void {
  checkName(name);
  if (!Array.isArray(methods)) throw new InvalidArgument('methods must be an array of string values');
  checkIfIsObject(name, value);
  for (const method of methods) check(hasMethod(value, method), name, `must have ${method} method`);
}

export function checkIfFactoryIsValid(name: string, value: unknown): void {
  checkIfIsObjectWithMethods(name, value, ['create']);
}

export function checkIfIsActiveModelHandle(name: string, value: unknown): void {
  checkIfIsObjectWithMethods(name, value, ['hasModel', 'loadModel', 'unsetModel', 'getModel']);
}

export function checkIfIsFunction(name: string, value: unknown): asserts value is Callable {
  checkIfIsNotNull(name, value);
  check(isFunction(value), name, 'must be a function');
}

export function checkIfIsDomElement(name: string, value: unknown): asserts value is Element {
  checkIfIsNotNull(name, value);
  check(value instanceof Element, name, 'must be a DOM element');
}

export function checkIfIsFiniteNumber(name: string, value: unknown): asserts value is number {
  checkIfIsNotNull(name, value);
  check(Number.isFinite(value), name, 'must be a finite number');
}

export function checkIfIsBoolean(name: string, value: unknown): asserts value is boolean {
  checkIfIsNotNull(name, value);
  check(typeof value === 'boolean', name, 'must be a boolean value');
}

export function checkIfIsArray(name: string, value: unknown): asserts value is unknown[] {
  checkIfIsNotNull(name, value);
  check(Array.isArray(value), name, 'must be an array');
}

export function checkIfIsArrayWithLength(name: string, value: unknown, length: number): void {
  checkIfIsArray(name, value);
  check(value.length === length, name, `must be an array with length of ${length}`);
}

export function checkIfHasPrototype(name: string, value: unknown): asserts value is Class {
  checkIfIsNotNull(name, value);
  check(isClass(value), name, 'must have prototype');
}

export function checkIfIsValidDate(name: string, value: unknown): asserts value is Date {
  checkIfIsNotNull(name, value);
  check(value instanceof Date, name, 'must be a Date type');
  check(!Number.isNaN(value.getTime()), name, 'must be a valid Date object');
}

export function checkIfIsArrayOf(name: string, value: unknown, checker: Checker): void {
  checkIfIsArray(name, value);
  checkIfIsFunction('checker', checker);
  value.forEach((element, index) => {
    checker(`${name}[${index}]`, element);
  });
}

export function checkIfIsDictionaryOf(name: string, value: unknown, checker: Checker): void {
  checkIfIsPlainObject(name, value);
  checkIfIsFunction('checker', checker);
  for (const [key, member] of Object.entries(value)) checker(`${name}.${key}`, member);
}

export function checkIfObjectHasPropertiesThat(
  name: string,
  value: unknown,
  propertyNameCheckerMap: Record<string, Checker>,
): void {
  checkIfIsPlainObject(name, value);
  checkIfIsPlainObject('propertyNameCheckerMap', propertyNameCheckerMap);
  for (const [key, checker] of Object.entries(propertyNameCheckerMap)) checker(`${name}.${key}`, value[key]);
}

export const isClass = (value: unknown): value is Class =>
  isFunction(value) && isObject((value as { prototype?: unknown }).prototype);
