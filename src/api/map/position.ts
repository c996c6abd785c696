/*
 * Builds the `Position` member: a single reading, and watches that report until they end. A watch
 * subscribes to the provider's stream and leaves behind a function that ends it, kept under the id
 * that the script gets. The same function is tied to the lifetime, so closing the map ends the
 * watches that are still open.
 */
import { defer } from 'rxjs';
import type { DevicePosition } from '../../interaction/position/position-provider';
import { checkThat } from '../../kernel/checks';
import { errorText } from '../../kernel/errors';
import { IdGen } from '../../kernel/ids';
import { getLogger } from '../../kernel/logging';
import { CallbackExecutor } from '../callbacks';
import type { PositionApi } from '../contract/map';
import type { ApiRooms } from '../inputs';
import { createMember } from '../members';
import { atOnce, checkMapIsOpen, createOperations, errbackRule, mandatory, omissible } from '../operations';
import { toMapPoint } from './view';

const toAnswer = ({ geometry }: DevicePosition) => ({ position: toMapPoint(geometry) });

export function createPositionApi({
  positionProvider,
  lifetime,
}: Pick<ApiRooms, 'positionProvider' | 'lifetime'>): PositionApi {
  const operation = createOperations('Position', lifetime, atOnce);
  const { fireSuccessCallback, fireErrorCallback } = new CallbackExecutor(getLogger('Position'));
  /** What ends each watch. One that has failed stays here until it is cleared. */
  const watches = new Map<string, () => void>();
  // `defer` runs this for each subscription, so every new watch tests whether the map is open. A
  // throw in here becomes an error of the stream and reaches the errback, not the caller of
  // `watch`.
  const readings = defer(() => {
    checkMapIsOpen(lifetime);
    return positionProvider.getCurrentPositionStream();
  });

  const operations: PositionApi = {
    getCurrent: operation({
      takes: 0,
      run: async () => toAnswer(await positionProvider.getCurrentPosition()),
    }),

    watch(callback, errback) {
      // A wrong callback or errback throws straight at the caller, before anything is subscribed.
      mandatory('callback function is mandatory')(callback);
      omissible(errbackRule)(errback);
      // On a closed map the errback is called during this line, before the script has its id.
      const subscription = readings.subscribe({
        next: (reading) => fireSuccessCallback(callback, toAnswer(reading)),
        error: (failure) => fireErrorCallback(errback, {}, errorText(failure)),
      });
      const watchId = IdGen();
      watches.set(
        watchId,
        lifetime.add(() => subscription.unsubscribe()),
      );
      return watchId;
    },

    clearWatch(watchId) {
      const end = watches.get(watchId);
      checkThat(end !== undefined, 'watchId must be a string returned by the watch method');
      // An id works once: a second `clearWatch` finds nothing and is refused.
      watches.delete(watchId);
      end();
    },
  };
  return createMember('Position', operations);
}
