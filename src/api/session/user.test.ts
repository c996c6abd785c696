/*
 * Runs both user operations against stubs: reading the name must not sign out, and signing out
 * answers the name or a failure message.
 */
import { expect, test, vi } from 'vitest';
import { createUserApi } from './user';

test('scripts learn who is signed in, and sign out', async () => {
  const signOutController = { signOut: vi.fn(async () => {}) };
  const user = createUserApi({
    userInfoModelHandle: { getModel: async () => ({ getUsername: () => 'anna' }) },
    signOutController,
  });
  // Passes resolve as both callback and errback, so a failure arrives as a value to compare
  // instead of a rejection.
  const ask = (operation: typeof user.logout) =>
    new Promise<unknown>((resolve) => operation(resolve, resolve));
  expect(await ask(user.getCurrent)).toEqual({ username: 'anna', success: true });
  expect(signOutController.signOut).not.toHaveBeenCalled();
  expect(await ask(user.logout)).toEqual({ username: 'anna', success: true });
  expect(signOutController.signOut).toHaveBeenCalledOnce();
  // Fails the next call only.
  signOutController.signOut.mockRejectedValueOnce(new Error('no way out'));
  expect(await ask(user.logout)).toEqual({
    message: 'Error while signing out: Error: no way out',
    success: false,
  });
});
