/*
 * Checks that a part is built on demand, shared by those who ask, retried after a failure and
 * refused once its lifetime has ended.
 */
import { expect, it, vi } from 'vitest';
import { onFirstUse } from './first-use';
import { Lifetime } from './lifetime';

it('builds once for all who ask, and again after a failure', async () => {
  const build = vi.fn<() => Promise<object>>().mockRejectedValueOnce(new Error('No code'));
  const part = onFirstUse(
    new Lifetime(),
    build.mockImplementation(async () => ({})),
  );
  expect(build).not.toHaveBeenCalled();
  await expect(part()).rejects.toThrow('No code');
  expect(part.ifBuilt()).toBeUndefined();
  // Neither call waits for the other, so both get the same pending promise; the rejected one was
  // forgotten before.
  const [first, second] = await Promise.all([part(), part()]);
  expect(second).toBe(first);
  expect(part.ifBuilt()).toBe(first);
});

it('builds nothing for a lifetime that has ended', async () => {
  const lifetime = new Lifetime();
  const build = vi.fn();
  const part = onFirstUse(lifetime, build);
  lifetime.end();
  await expect(part()).rejects.toThrow('InvalidState');
  expect(build).not.toHaveBeenCalled();
});
