import { checkThat, isAbsent, isFunction } from '../kernel/checks';
import { errorText } from '../kernel/errors';
import type { Lifetime } from '../kernel/lifetime';
import { getLogger, type Logger } from '../kernel/logging';
import { isPromise, type Pending } from '../kernel/promises';
import { CallbackExecutor, fireCallback } from './callbacks';
import type { Callback, Errback } from './contract/answers';

/** Throws what is wrong with a script's callback or errback. */
export type FunctionCheck = (given: unknown) => void;

export const mandatory =
  (rule: string): FunctionCheck =>
  (given) =>
    checkThat(isFunction(given), rule);

/** It may be left out, but not be null. */
export const omissible =
  (rule: string): FunctionCheck =>
  (given) =>
    checkThat(given === undefined || isFunction(given), rule);

export const nullable =
  (rule: string): FunctionCheck =>
  (given) =>
    checkThat(isAbsent(given) || isFunction(given), rule);

export const unchecked: FunctionCheck = () => {};

export const errbackRule = 'errback must be a function';
export const callbackRule = 'callback function is mandatory. This function works only asynchronously';

/** How an operation treats the two functions that a script passes last. */
export interface Convention {
  /** "atOnce" is within the call, unless the work has to wait; "later" is always in a later turn. */
  readonly delivery: 'atOnce' | 'later';
  /** Checked first, and a wrong one is only logged. With "none", refusals are thrown and failures logged. */
  readonly errback: FunctionCheck | 'none';
  readonly callback: FunctionCheck;
  /** Whether the operation's own arguments are checked before the callback. */
  readonly isCallbackCheckedLast?: boolean;
}

export const atOnce: Convention = {
  delivery: 'atOnce',
  errback: omissible(errbackRule),
  callback: mandatory(callbackRule),
};

export const later: Convention = {
  delivery: 'later',
  errback: nullable(errbackRule),
  callback: nullable('callback must be a function'),
};

/** One operation. What it says of the convention stands in place of its member's. */
export interface Row<Args extends unknown[], Results> extends Partial<Convention> {
  /** How many arguments stand before the callback. */
  readonly takes: NoInfer<Args>['length'];
  /** The checks in their order: the first that throws is told as it is. Arguments may be anything until it has run. */
  readonly check?: NoInfer<(...args: Args) => void>;
  /** A last check, whose refusal is thrown to the caller whatever the convention. */
  readonly checkByThrowing?: NoInfer<(...args: Args) => unknown>;
  /** The work, begun within the call. It answers a fresh record of results, or nothing. */
  readonly run: (...args: Args) => Pending<Results>;
  /** Words a failure of the work; without it, the failure's message is told. */
  readonly failure?: (failure: unknown, args: NoInfer<Args>) => string;
}

export type Operation<Args extends unknown[], Results> = (
  ...args: [
    ...Args,
    callback?: Callback<Results extends object ? Results : object> | null,
    errback?: Errback | null,
  ]
) => void;

/** A failure whose message is complete. The details stand beside it in the errback's record. */
export class ApiFailure extends Error {
  constructor(
    message: string,
    readonly details: object = {},
  ) {
    super(message);
  }
}

/** For refusals that do not begin with "InvalidArgument: ", as those of `checkThat` do. */
export function refuseUnless(holds: boolean, message: string): asserts holds {
  if (!holds) throw new ApiFailure(message);
}

/** An API that a script has kept from a former configuration changes nothing. */
export const checkMapIsOpen = (lifetime: Lifetime): void =>
  refuseUnless(!lifetime.hasEnded, 'InvalidState: The map has been closed');

export const textForm = (failure: unknown): string =>
  failure instanceof Error ? `Error: ${failure.message}` : errorText(failure);

export const textAfter = (words: string) => (failure: unknown) => words + textForm(failure);
export const messageAfter = (words: string) => (failure: unknown) => words + errorText(failure);

interface Delivery {
  succeed(callback: unknown, results: object): unknown;
  fail(errback: unknown, details: object, message: string): unknown;
}

function createDeliveries(logger: Logger): Record<Convention['delivery'], Delivery> {
  const { fireSuccessCallback, fireErrorCallback } = new CallbackExecutor(logger);
  return {
    atOnce: {
      succeed: (callback, results) => isAbsent(callback) || fireSuccessCallback(callback, results),
      fail: (errback, details, message) => fireErrorCallback(errback ?? undefined, details, message),
    },
    later: {
      succeed: fireCallback.success,
      fail: (errback, details, message) => fireCallback.fail(errback, details, message, logger),
    },
  };
}

/** Answers what turns the rows of one member into its operations. They log under that name. */
export function createOperations(loggerName: string, lifetime: Lifetime, convention: Convention) {
  const logger = getLogger(loggerName);
  const deliveries = createDeliveries(logger);

  return <Args extends unknown[], Results>(row: Row<Args, Results>): Operation<Args, Results> => {
    const rules = { ...convention, ...row };
    const { succeed, fail } = deliveries[rules.delivery];
    const tell = (errback: unknown, failure: unknown, word = errorText) =>
      failure instanceof ApiFailure
        ? fail(errback, failure.details, failure.message)
        : fail(errback, {}, word(failure));

    function checkCall(args: Args, callback: unknown): void {
      if (!rules.isCallbackCheckedLast) rules.callback(callback);
      row.check?.(...args);
      if (rules.isCallbackCheckedLast) rules.callback(callback);
    }

    /** Answers whether the call is in order. If it is not, that has been told or is thrown. */
    function admits(args: Args, callback: unknown, errback: unknown): boolean {
      if (rules.errback === 'none') {
        checkCall(args, callback);
        return true;
      }
      let receiver: unknown;
      try {
        rules.errback(errback);
        receiver = errback;
        checkCall(args, callback);
        return true;
      } catch (refusal) {
        tell(receiver, refusal);
        return false;
      }
    }

    function work(args: Args): Pending<Results> {
      checkMapIsOpen(lifetime);
      const results = row.run(...args);
      // What was found on a map that has gone meanwhile would mislead a script on the new one.
      return isPromise(results) ? results.finally(() => checkMapIsOpen(lifetime)) : results;
    }

    return (...given) => {
      const args = Array.from({ length: row.takes }, (_, index) => given[index]) as Args;
      const callback = given[row.takes];
      const errback = rules.errback === 'none' ? undefined : given[row.takes + 1];
      if (!admits(args, callback, errback)) return;
      row.checkByThrowing?.(...args);

      const onResults = (results: Results) => void succeed(callback, results ?? {});
      const onFailure = (failure: unknown) =>
        void tell(errback, failure, (failure) => row.failure?.(failure, args) ?? errorText(failure));
      let results: Pending<Results>;
      try {
        results = work(args);
      } catch (failure) {
        return onFailure(failure);
      }
      if (!isPromise(results)) return onResults(results);
      // An unchecked callback shows only now that it is no function.
      results.then(onResults, onFailure).catch((refusal) => tell(undefined, refusal));
    };
  };
}
