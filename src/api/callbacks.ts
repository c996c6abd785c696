import {
  checkIfIsFunction,
  checkIfIsObject,
  checkIfIsObjectWithMethods,
  checkIfIsString,
  isAbsent,
  isFunction,
} from '../kernel/checks';
import { errorText } from '../kernel/errors';
import { getLogger, type Logger } from '../kernel/logging';
import { isPromise } from '../kernel/promises';

/** What a script's callback or errback receives: the operation's results, or what failed. */
export interface ApiCallbackResponse {
  success?: boolean;
  message?: string;
  [result: string]: unknown;
}

/** A script's function. It comes from outside, so it is checked before it is called. */
export type ScriptFunction = ((response: ApiCallbackResponse) => unknown) | null | undefined;

/** Answers a script at once, and survives what the script's functions throw. */
export class CallbackExecutor {
  constructor(private readonly logger: Pick<Logger, 'error' | 'debug'>) {
    checkIfIsObjectWithMethods('logger', logger, ['error', 'debug']);
  }

  readonly fireSuccessCallback = (callback: ScriptFunction, response: ApiCallbackResponse): unknown => {
    checkIfIsFunction('callback', callback);
    checkIfIsObject('response', response);
    response.success = true;
    return this.call(callback, response, 'A callback');
  };

  /** Without an errback the failure is only logged. */
  readonly fireErrorCallback = (
    errback: ScriptFunction,
    response: ApiCallbackResponse,
    message: string,
  ): unknown => {
    const receiver =
      errback === undefined
        ? () => this.logger.error(`Firing [ERROR] (errback not defined): ${message}`)
        : errback;
    checkIfIsFunction('errback', receiver);
    checkIfIsObject('response', response);
    checkIfIsString('message', message);
    response.message = message;
    response.success = false;
    return this.call(receiver, response, 'An errback');
  };

  /**
   * Runs an operation as every script may expect it: a wrong errback is only logged, a wrong callback goes to the
   * errback. The operation throws what is wrong with its own arguments, which is told as it is; when its promise fails,
   * `describeFailure` words the failure. An operation that answers no promise calls back within the call.
   */
  readonly perform = (
    callback: ScriptFunction,
    errback: ScriptFunction,
    operation: () => ApiCallbackResponse | Promise<ApiCallbackResponse>,
    describeFailure: (failure: unknown) => string = errorText,
  ): void => {
    if (errback !== undefined && !isFunction(errback)) {
      this.fireErrorCallback(undefined, {}, 'InvalidArgument: errback must be a function');
      return;
    }
    const fail = (message: string) => this.fireErrorCallback(errback, {}, message);
    if (!isFunction(callback)) {
      const rule = 'callback function is mandatory. This function works only asynchronously';
      fail(`InvalidArgument: ${rule}`);
      return;
    }
    const succeed = (response: ApiCallbackResponse) => this.fireSuccessCallback(callback, response);
    let answer: ApiCallbackResponse | Promise<ApiCallbackResponse>;
    try {
      answer = operation();
    } catch (failure) {
      fail(errorText(failure));
      return;
    }
    if (isPromise(answer)) answer.then(succeed, (failure) => fail(describeFailure(failure)));
    else succeed(answer);
  };

  private call(receiver: NonNullable<ScriptFunction>, response: ApiCallbackResponse, name: string): unknown {
    try {
      return receiver(response);
    } catch (error) {
      this.logger.error(`${name} invocation has failed: ${errorText(error)}`);
      this.logger.debug((error as Error | undefined)?.stack);
      return undefined;
    }
  }
}

const rootLogger = getLogger('jzt');

function checkCallable(name: string, value: unknown): void {
  if (!isFunction(value)) throw new Error(`Invalid parameter: ${name} should be a function`);
}

/** Answers a script in a later turn. A missing callback or errback is fine; what either throws is not caught. */
export const fireCallback = {
  success(callback: ScriptFunction, response?: ApiCallbackResponse | null): void {
    if (isAbsent(callback)) {
      rootLogger.debug('Firing [SUCCESS] (callback not defined)');
      return;
    }
    checkCallable('callback', callback);
    rootLogger.debug('Firing [SUCCESS]');
    setTimeout(() => callback(Object.assign(response ?? {}, { success: true })), 0);
  },

  fail(
    errback: ScriptFunction,
    response: ApiCallbackResponse | null | undefined,
    message: string,
    logger?: Logger,
  ): void {
    if (isAbsent(errback)) {
      logger?.error(`Firing [ERROR] (errback not defined): ${message}`);
      return;
    }
    checkCallable('errback', errback);
    logger?.debug(`Firing [ERROR]: ${message}`);
    setTimeout(() => errback(Object.assign(response ?? {}, { message, success: false })), 0);
  },
};

export type FireCallback = typeof fireCallback;
