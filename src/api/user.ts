/*
 * Builds two callback-style operations for scripts: one answers the signed-in user's name, the
 * other signs the user out. Both hand their work to one executor, along with the script's
 * callbacks and a function that words a failure, and both read the name afresh through the same
 * helper.
 */
import type { ActiveModelHandleLike } from '../kernel/contracts';
import { getLogger } from '../kernel/logging';
import { CallbackExecutor, type ScriptFunction } from './callbacks';

export interface UserApiInputs {
  readonly userInfoModelHandle: Pick<
    ActiveModelHandleLike<{ getUsername(): string | undefined }>,
    'getModel'
  >;
  readonly signOutController: { signOut(): Promise<unknown> };
}

/** The signed-in user's name, and signing out. */
export function createUserApi({ userInfoModelHandle, signOutController }: UserApiInputs) {
  const { perform } = new CallbackExecutor(getLogger('User'));
  const readUsername = async () => (await userInfoModelHandle.getModel())!.getUsername();
  return {
    getCurrent: (callback: ScriptFunction, errback?: ScriptFunction) =>
      perform(
        callback,
        errback,
        async () => ({ username: await readUsername() }),
        (failure) => `Error while getting current user name: ${failure}`,
      ),

    /** Answers the name of the user who was signed out. */
    logout: (callback: ScriptFunction, errback?: ScriptFunction) =>
      perform(
        callback,
        errback,
        async () => {
          // Must come before signOut, because the answer needs the name of the user who is
          // leaving. A failure here also keeps signOut from being called.
          const username = await readUsername();
          await signOutController.signOut();
          return { username };
        },
        (failure) => `Error while signing out: ${failure}`,
      ),
  };
}
