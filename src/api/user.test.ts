/*
 * Checks against stubs that reading the name doesn't sign out, that logout answers through the
 * callback, and that a failed logout reaches the errback.
 */
import { expect, test, vi } from 'vitest';
import { createUserApi } from './user';

test('scripts learn who is signed in, and sign out', async () => {
  const signOutController = { signOut: vi.fn(async () => {}) };
  const user = createUserApi({
    userInfoModelHandle: { getModel: async () => ({ getUsername: () => 'anna' }) },
    signOutController,
  });
  const callback = vi.fn();
  const errback = vi.fn();
  await user.getCurrent(callback);
  expect(callback).toHaveBeenLastCalledWith({ username: 'anna', success: true });
  expect(signOutController.signOut).not.toHaveBeenCalled();
  await user.logout(callback, errback);
  // Counts both answers, that of getCurrent and that of the first logout.
  expect(callback).toHaveBeenCalledTimes(2);
  // Fails the next signOut only, so the single call of errback belongs to the second logout.
  signOutController.signOut.mockRejectedValueOnce(new Error('no way out'));
  await user.logout(callback, errback);
  expect(errback).toHaveBeenCalledExactlyOnceWith({
    message: 'Error while signing out: Error: no way out',
    success: false,
  });
});
