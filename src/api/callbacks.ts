import { checkIfIsFunction, checkIfIsObject, checkIfIsString, isAbsent, isFunction } from '../kernel/checks';
import { errorText } from '../kernel/errors';
import { getLogger, type Logger } from '../kernel/logging';
import { isPromise } from '../kernel/promises';

type ApiLogger = Pick<Logger, 'error' | 'debug'>;

/** Answers a script at once, and survives what its functions throw. Both operations answer what the function does. */
export class CallbackExecutor {
  constructor(private readonly logger: ApiLogger) {}

  readonly fireSuccessCallback = (callback: unknown, response: object): unknown => {
    checkIfIsFunction('callback', callback);
    checkIfIsObject('response', response);
    return this.survive('A callback', () => callback(Object.assign(response, { success: true })));
  };

  /** Without an errback the failure is only logged. */
  readonly fireErrorCallback = (errback: unknown, response: object, message: string): unknown => {
    const receiver = errback === undefined ? () => logUnheard(this.logger, message) : errback;
    checkIfIsFunction('errback', receiver);
    checkIfIsObject('response', response);
    checkIfIsString('message', message);
    return this.survive('An errback', () => receiver(Object.assign(response, { message, success: false })));
  };

  /** A function that throws, or whose promise fails, has answered nothing. */
  private survive(name: string, call: () => unknown): unknown {
    const log = (error: unknown) => {
      this.logger.error(`${name} invocation has failed: ${errorText(error)}`);
      this.logger.debug((error as Error | undefined)?.stack);
    };
    try {
      const answer = call();
      return isPromise(answer) ? answer.then(undefined, log) : answer;
    } catch (error) {
      return log(error);
    }
  }
}

const rootLogger = getLogger('jzt');

const logUnheard = (logger: ApiLogger | undefined, message: string) =>
  logger?.error(`Firing [ERROR] (errback not defined): ${message}`);

/** Answers a script in a later turn. A missing callback or errback is fine; what either throws is not caught. */
export const fireCallback = {
  success(callback: unknown, response?: object | null): void {
    if (isAbsent(callback)) {
      rootLogger.debug('Firing [SUCCESS] (callback not defined)');
      return;
    }
    if (!isFunction(callback)) throw new Error('Invalid parameter: callback should be a function');
    rootLogger.debug('Firing [SUCCESS]');
    setTimeout(() => callback(Object.assign(response ?? {}, { success: true })), 0);
  },

  fail(errback: unknown, response: object | null | undefined, message: string, logger?: ApiLogger): void {
    if (isAbsent(errback)) {
      logUnheard(logger, message);
      return;
    }
    if (!isFunction(errback)) throw new Error('Invalid parameter: errback should be a function');
    logger?.debug(`Firing [ERROR]: ${message}`);
    setTimeout(() => errback(Object.assign(response ?? {}, { message, success: false })), 0);
  },
};

export type FireCallback = typeof fireCallback;
