/*
 * Checks that ids have the form of a version 4 UUID and differ from one another, whether or not
 * crypto offers more than getRandomValues.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { IdGen } from './ids';

afterEach(() => void vi.unstubAllGlobals());

it('makes fresh UUIDs, also on a page that is not secure', () => {
  // Bound, because the method throws when called on the stub instead of the real crypto object.
  const getRandomValues = crypto.getRandomValues.bind(crypto);
  const secure = IdGen();
  vi.stubGlobal('crypto', { getRandomValues });
  const ids = [secure, IdGen(), IdGen()];
  for (const id of ids)
    expect(id).toMatch(/^[\da-f]{8}-[\da-f]{4}-4[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/);
  expect(new Set(ids).size).toBe(3);
});
