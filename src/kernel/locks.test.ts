/*
 * Checks that a locker grants one lock at a time in the order of asking, and what time-outs,
 * failures and long waits do to those in the queue. Fake timers let waits of up to a minute pass
 * at once, and let the tests stop one millisecond short of a limit.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { PromiseLocker } from './locks';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it('grants locks in the order asked for, each after the release of the one before', async () => {
  const locker = new PromiseLocker('test');
  const granted: string[] = [];
  const ask = async (name: string) => {
    const lock = await locker.acquireLock();
    granted.push(name);
    return lock;
  };
  const [first, second] = [ask('first'), ask('second')];
  const held = await first;
  await vi.advanceTimersByTimeAsync(1000);
  expect(granted).toEqual(['first']);
  held.release();
  // Still only the first: the next holder goes on in a later microtask, not inside release().
  expect(granted).toEqual(['first']);
  // An id reads "own number -> number of the lock before". The number is taken from the id, so the
  // test does not depend on where counting starts.
  const [, number] = /^(\d+) -> none$/.exec(held.lockId) ?? [];
  expect((await second).lockId).toBe(`${Number(number) + 1} -> ${number}`);
  expect(() => held.release()).toThrow('had already been released. This would open a wormhole.');
});

it('fails the waiter behind a lock that times out, and serves the next', async () => {
  const locker = new PromiseLocker('test', 10_000);
  const onTimeout = vi.fn();
  const held = await locker.acquireLock({ onTimeout, onRelease: () => 'released' });
  const second = vi.fn();
  const waiting = locker.liftToLocked(second)();
  const third = locker.liftToLocked(async () => 'third')();
  // The expectation is attached before the clock moves; otherwise the rejection would come while
  // nobody handles it.
  const failure = expect(waiting).rejects.toBe('timeouted');
  await vi.advanceTimersByTimeAsync(9_999);
  expect(onTimeout).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(onTimeout).toHaveBeenCalledOnce();
  await failure;
  expect(await third).toBe('third');
  expect(second).not.toHaveBeenCalled();
  // The late holder may still release after its time-out: this does not throw, and it passes on
  // the result of onRelease.
  expect(held.release()).toBe('released');
});

it('switches the time-out off with 0, and ends it with the release', async () => {
  const locker = new PromiseLocker('test', 100);
  const onTimeout = vi.fn();
  (await locker.acquireLock({ onTimeout })).release();
  // The 0 overrides the locker's 100 ms. Both locks share one onTimeout, so a timer left over from
  // the released lock would show up as well.
  await locker.acquireLock({ timeout: 0, onTimeout });
  await vi.advanceTimersByTimeAsync(1000);
  expect(onTimeout).not.toHaveBeenCalled();
});

it('runs lifted calls one after another, also after a failure', async () => {
  const steps: string[] = [];
  const run = new PromiseLocker().liftToLocked(async (name: string) => {
    steps.push(`${name} starts`);
    await new Promise((resolve) => setTimeout(resolve, 10));
    steps.push(`${name} ends`);
    if (name === 'a') throw new Error('a failed');
    return name;
  });
  const [a, b] = [run('a'), run('b')];
  const failure = expect(a).rejects.toThrow('a failed');
  // Two runs of 10 ms in sequence take exactly 20 ms.
  await vi.advanceTimersByTimeAsync(20);
  await failure;
  expect(await b).toBe('b');
  expect(steps).toEqual(['a starts', 'a ends', 'b starts', 'b ends']);
});

// Unlike a waiter already queued when the lock times out, which is rejected, a caller who comes
// afterwards gets the lock.
it('does not fail who asks after a time-out', async () => {
  const locker = new PromiseLocker('test', 100);
  await locker.acquireLock();
  await vi.advanceTimersByTimeAsync(100);
  expect(await locker.liftToLocked(() => 'served')()).toBe('served');
});

it('says once who holds a lock that others have waited ten seconds for', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const locker = new PromiseLocker('legend');
  const held = await locker.acquireLock({ holder: 'the search' });
  // A minute of holding without anyone waiting gives no warning; the ten seconds count from the
  // first waiter.
  await vi.advanceTimersByTimeAsync(60_000);
  const run = locker.liftToLocked(
    (name: string) => name,
    (name) => `editing ${name}`,
  );
  // Both wait equally long, yet only A, next in line, is named, by the text that the second
  // argument of liftToLocked builds from the call's own arguments.
  const waiting = Promise.all([run('A'), run('B')]);
  await vi.advanceTimersByTimeAsync(9_999);
  expect(warn).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(warn.mock.calls).toEqual([
    ['[WARN] PromiseLocker: legend:', 'editing A has waited 10 seconds. The lock is held by the search'],
  ]);
  held.release();
  expect(await waiting).toEqual(['A', 'B']);
  // No warning timer may outlive the wait it belongs to.
  expect(vi.getTimerCount()).toBe(0);
});
