/*
 * Builds the script API that tells the signed-in user's name and signs the user out. Both
 * operations read the user model anew on each call, and each has its own text to put before a
 * failure.
 */
import type { ActiveModelHandleLike } from '../../kernel/contracts';
import { Lifetime } from '../../kernel/lifetime';
import type { UserApi } from '../contract/session';
import { createMember } from '../members';
import { atOnce, createOperations, textAfter } from '../operations';

export interface UserApiInputs {
  readonly userInfoModelHandle: Pick<
    ActiveModelHandleLike<{ getUsername(): string | undefined }>,
    'getModel'
  >;
  readonly signOutController: { signOut(): Promise<unknown> };
}

export function createUserApi({ userInfoModelHandle, signOutController }: UserApiInputs): UserApi {
  // The user outlives every map, so this lifetime never ends.
  const operation = createOperations('User', new Lifetime(), atOnce);
  // Without a model this rejects, and the operation fails; a model without a name answers an
  // undefined username.
  const readUser = async () => ({ username: (await userInfoModelHandle.getModel())!.getUsername() });

  return createMember('User', {
    getCurrent: operation({
      takes: 0,
      run: readUser,
      failure: textAfter('Error while getting current user name: '),
    }),

    logout: operation({
      takes: 0,
      async run() {
        // Read before signing out, since the answer names the user who is leaving. If this fails,
        // signOut isn't called.
        const user = await readUser();
        await signOutController.signOut();
        return user;
      },
      failure: textAfter('Error while signing out: '),
    }),
  });
}
