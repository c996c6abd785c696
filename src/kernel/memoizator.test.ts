/*
 * Checks that answers are remembered by the value of the arguments, failures included, while the
 * promise memo forgets a failure; call counts, identity and returned values show what came from
 * memory.
 */
import { expect, it, vi } from 'vitest';
import { Memoizator, PromiseMemo } from './memoizator';

it('answers equal arguments from memory, failures included', async () => {
  const memoizator = new Memoizator();
  const send = vi.fn(async (_url: string, _body: object) => {
    throw new Error('offline');
  });
  const memoised = memoizator.lift({ additionalParams: ['send'] }, send);
  const body: Record<string, unknown> = { a: [1, { b: 2 }], c: 3 };
  const first = memoised('url', body);
  expect(memoised('url', { c: 3, a: [1, { b: 2 }] })).toBe(first);
  await expect(first).rejects.toThrow('offline');
  expect(memoised('url', { c: 3, a: [1, { b: 2 }] })).toBe(first);
  // The stored key is a copy that still holds c: 3, so the changed body matches no entry and send
  // runs again.
  body.c = 4;
  expect(memoised('url', body)).not.toBe(first);
  // Finds the second entry, whose rejection would be reported as unhandled without a handler.
  memoised('url', body).catch(() => {});
  expect(send).toHaveBeenCalledTimes(2);
  expect(memoizator.lift((url: string, _body: object) => url)('url', body)).toBe('url');
});

it('refuses what it cannot lift', () => {
  // Works without an instance because both checks throw before the entries are touched.
  const { lift } = Memoizator.prototype;
  expect(() => lift({ additionalParams: 'a' as never }, () => 1)).toThrow(
    'options.additionalParams should be an array if provided',
  );
  expect(() => lift({}, undefined as never)).toThrow('ArgumentError: ');
});

it('a memo of promises tries again after a failure', async () => {
  const memo = new PromiseMemo<string, string>();
  await expect(memo.get('a', () => Promise.reject(new Error('offline')))).rejects.toThrow('offline');
  expect(await memo.get('a', async () => 'online')).toBe('online');
  expect(await memo.get('a', async () => 'again')).toBe('online');
});
