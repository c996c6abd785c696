/*
 * Pins down how an operation made by `createOperations` treats its callback and errback under
 * different conventions. Each test builds a small greeting operation, calls it with good or bad
 * arguments, and then looks at the records the script's functions received or at the lines written
 * to the console, which is silenced and collected anew for each test.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { checkThat } from '../kernel/checks';
import { Lifetime } from '../kernel/lifetime';
import { createDeferred, type Pending } from '../kernel/promises';
import { atOnce, type Convention, createOperations, later, textAfter, unchecked } from './operations';

let logged: string[];
beforeEach(() => {
  logged = [];
  vi.spyOn(console, 'error').mockImplementation((...parts) => logged.push(parts.join(' ')));
});
afterEach(() => vi.restoreAllMocks());

/**
 * The operation reaches its work through the mock `run`, so a test can replace the work after the
 * operation exists and count how often it was begun. The cast at the end lets tests pass arguments
 * of any kind and number.
 */
function createGreeting(convention: Convention, work = (name: string): Pending<object> => ({ name })) {
  const lifetime = new Lifetime();
  const run = vi.fn(work);
  const answers: object[] = [];
  const operation = createOperations('Greeter', lifetime, convention);
  const greet = operation({
    takes: 1,
    check: (name) => checkThat(typeof name === 'string', 'name has to be a string'),
    run: (name: string) => run(name),
    failure: textAfter('Failed: '),
  }) as (...args: unknown[]) => void;
  return { greet, run, lifetime, answers, hear: (answer: object) => answers.push(answer) };
}

const unheard = (message: string) => `[ERROR] Greeter: Firing [ERROR] (errback not defined): ${message}`;
const badName = 'InvalidArgument: name has to be a string';
const noCallback = 'InvalidArgument: callback function is mandatory. This function works only asynchronously';

// The number is how many of the three answers are there when the last call returns: all with
// `atOnce`, none with `later`.
test.each([
  ['within the call', atOnce, 3],
  ['in a later turn', later, 0],
])('results, refusals and failures are told %s', async (_, convention, toldAtOnce) => {
  const { greet, run, answers, hear } = createGreeting(convention);
  greet('Anna', hear, hear);
  greet(5, hear, hear);
  // Anna's work has already run, since even `later` begins it within the call, and the call with 5
  // never gets that far. So this failure meets only Ben. A TypeError is told as "Error: hoarse"
  // because `textForm` puts the same word before any Error.
  run.mockImplementation(() => {
    throw new TypeError('hoarse');
  });
  greet('Ben', hear, hear);
  expect(answers).toHaveLength(toldAtOnce);
  await vi.waitFor(() => expect(answers).toHaveLength(3));
  expect(answers).toEqual([
    { name: 'Anna', success: true },
    { message: badName, success: false },
    { message: 'Failed: Error: hoarse', success: false },
  ]);
});

// Several rows break two rules at once to fix the order of the checks: errback, callback, name, or
// name before callback when that is checked last. With [5, undefined, 5] all three are wrong and
// the errback is named. No row leaves a usable errback, hence the log.
test.each<[string, Convention, args: unknown[], message: string]>([
  ['a number as errback', atOnce, [5, undefined, 5], 'InvalidArgument: errback must be a function'],
  ['null as errback', atOnce, ['Anna', vi.fn(), null], 'InvalidArgument: errback must be a function'],
  ['no callback', atOnce, [5], noCallback],
  ['no callback, which is checked last', { ...atOnce, isCallbackCheckedLast: true }, [5], badName],
  ['a text as callback', later, [5, 'text', null], 'InvalidArgument: callback must be a function'],
  ['null for both', later, [5, null, null], badName],
])('a call with %s is not run but logged', (_, convention, args, message) => {
  const { greet, run } = createGreeting(convention);
  greet(...args);
  expect(run).not.toHaveBeenCalled();
  expect(logged).toEqual([unheard(message)]);
});

// `toBe` asks for the same object, so a delivery that copied the record would fail here.
test.each([atOnce, later])('the callback gets the very record that the work answered', async (convention) => {
  const results = {};
  const { greet } = createGreeting(convention, () => results);
  expect(await new Promise((resolve) => greet('Anna', resolve))).toBe(results);
});

// Under "none" the third argument is ignored, which is why `answers` stays empty. The work rejects
// with a plain text, so no "Error: " stands before "mute".
test('an operation without an errback throws its refusals and logs its failures', async () => {
  const { greet, answers, hear } = createGreeting({ ...later, errback: 'none' }, () =>
    Promise.reject('mute'),
  );
  expect(() => greet(5, hear, hear)).toThrow(badName);
  greet('Anna', hear, hear);
  await vi.waitFor(() => expect(logged).toEqual([unheard('Failed: mute')]));
  expect(answers).toEqual([]);
});

// The first work answers a plain record, so the callback is needed within the call and its refusal
// reaches the caller. The second answers a promise; by then the call has returned, and the refusal
// can only be logged.
test('an unchecked callback that is no function shows when it is needed', async () => {
  const message = 'Invalid parameter: callback should be a function';
  const { greet, run } = createGreeting({ ...later, callback: unchecked });
  expect(() => greet('Anna', 'text')).toThrow(message);
  run.mockResolvedValue({});
  greet('Anna', 'text');
  await vi.waitFor(() => expect(logged).toEqual([unheard(message)]));
});

describe('a callback that fails is logged, and the errback hears nothing of it', () => {
  const raise = () => {
    throw new Error('from the script');
  };
  test.each([raise, async () => raise()])('%#', async (callback) => {
    const { greet, answers, hear } = createGreeting(atOnce);
    greet('Anna', callback, hear);
    await vi.waitFor(() =>
      expect(logged).toEqual(['[ERROR] Greeter: A callback invocation has failed: from the script']),
    );
    expect(answers).toEqual([]);
  });
});

// Ben is refused before `run`, Anna when her promise settles and the map is looked at again.
// Neither message begins with "Failed: ", because an `ApiFailure` is told without the row's
// wording.
test('once the map is closed nothing is begun, and what was under way has no results', async () => {
  const underWay = createDeferred<object>();
  const { greet, run, lifetime, answers, hear } = createGreeting(atOnce, () => underWay.promise);
  greet('Anna', hear, hear);
  lifetime.end();
  greet('Ben', hear, hear);
  underWay.resolve({});
  const closed = { message: 'InvalidState: The map has been closed', success: false };
  await vi.waitFor(() => expect(answers).toEqual([closed, closed]));
  expect(run).toHaveBeenCalledOnce();
});
