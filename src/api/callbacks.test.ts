/*
 * Checks the two ways of answering a script: the executor, which can answer within the call, and
 * `fireCallback`, which answers from a timer. The executor's tests each build one over a logger of
 * spies, so a failure that is logged can be told from one handed to the errback. Answers that come
 * later are awaited by polling; those due within the call are asserted straight after it.
 */
import { describe, expect, test, vi } from 'vitest';
import type { Logger } from '../kernel/logging';
import { CallbackExecutor, fireCallback, type ScriptFunction } from './callbacks';

function createExecutor() {
  const logger = { error: vi.fn(), debug: vi.fn() };
  return { logger, executor: new CallbackExecutor(logger) };
}

describe('an operation', () => {
  const operation = vi.fn(async () => ({ name: 'Anna' }));
  const fail = async () => Promise.reject(new Error('no user'));
  const wordFailure = (failure: unknown) => `Failed: ${failure}`;

  test('answers its record with "success", or its failure', async () => {
    const { executor } = createExecutor();
    const callback = vi.fn();
    const errback = vi.fn();
    executor.perform(callback, errback, operation);
    await vi.waitFor(() => expect(callback).toHaveBeenCalled());
    expect(callback).toHaveBeenCalledExactlyOnceWith({ name: 'Anna', success: true });
    // `wordFailure` puts the error into a template, which turns it into "Error: no user", hence
    // the doubled wording "Failed: Error: no user".
    executor.perform(callback, errback, fail, wordFailure);
    await vi.waitFor(() => expect(errback).toHaveBeenCalled());
    expect(errback).toHaveBeenCalledExactlyOnceWith({ message: 'Failed: Error: no user', success: false });
  });

  test('that needs no waiting answers within the call, and so does one with a bad argument', () => {
    const { executor } = createExecutor();
    const answers: unknown[] = [];
    const collect = (answer: unknown) => answers.push(answer);
    // Throws before there is any promise. The expected message lacks the "Failed: " prefix,
    // although `wordFailure` is passed here too.
    const refuse = () => {
      throw new Error('InvalidArgument: url has to be a string');
    };
    executor.perform(collect, undefined, () => ({ icon: 'pin' }));
    executor.perform(vi.fn(), collect, refuse, wordFailure);
    // Nothing is awaited before this, so an answer put off even to a microtask would fail the
    // test.
    expect(answers).toEqual([
      { icon: 'pin', success: true },
      { message: 'InvalidArgument: url has to be a string', success: false },
    ]);
  });

  const callbackRule =
    'InvalidArgument: callback function is mandatory. This function works only asynchronously';
  // A null errback is refused like the number 5; only undefined counts as left out.
  test.each<[callback: unknown, errback: unknown, message: string]>([
    [vi.fn(), 5, 'InvalidArgument: errback must be a function'],
    [vi.fn(), null, 'InvalidArgument: errback must be a function'],
    [undefined, undefined, callbackRule],
  ])('with callback %s and errback %s is not run but logged', (callback, errback, message) => {
    const { executor, logger } = createExecutor();
    // The spy is shared and keeps its calls from earlier tests, which would break the check that
    // it was not called.
    operation.mockClear();
    executor.perform(callback as ScriptFunction, errback as ScriptFunction, operation);
    expect(operation).not.toHaveBeenCalled();
    expect(logger.error).toHaveBeenCalledExactlyOnceWith(`Firing [ERROR] (errback not defined): ${message}`);
  });

  test('survives a callback that throws, and does not call the errback for it', async () => {
    const { executor, logger } = createExecutor();
    const errback = vi.fn();
    const callback = () => {
      throw new Error('from the script');
    };
    executor.perform(callback, errback, operation);
    // The log entry is the last sign of the failed callback, so the errback is checked only after
    // it.
    await vi.waitFor(() => expect(logger.error).toHaveBeenCalled());
    expect(errback).not.toHaveBeenCalled();
    expect(logger.error).toHaveBeenCalledExactlyOnceWith('A callback invocation has failed: from the script');
  });
});

describe('the later answers', () => {
  test('come after the call has returned', async () => {
    const answers: unknown[] = [];
    const response = { points: [] };
    fireCallback.success((answer) => answers.push(answer), response);
    fireCallback.fail((answer) => answers.push(answer), null, 'bad');
    expect(answers).toEqual([]);
    await vi.waitFor(() => expect(answers).toHaveLength(2));
    expect(answers).toEqual([
      { points: [], success: true },
      { message: 'bad', success: false },
    ]);
    // `success` is written into the caller's own record, not into a copy.
    expect(answers[0]).toBe(response);
  });

  test('need no callback, but a given one must be a function', () => {
    const logger = { error: vi.fn(), debug: vi.fn() } as unknown as Logger;
    fireCallback.success(undefined, {});
    fireCallback.fail(null, {}, 'bad', logger);
    expect(logger.error).toHaveBeenCalledExactlyOnceWith('Firing [ERROR] (errback not defined): bad');
    // The type check runs before the timer is set, so the error reaches the caller.
    expect(() => fireCallback.success('text' as never)).toThrow(
      'Invalid parameter: callback should be a function',
    );
  });
});
