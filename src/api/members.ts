import { getLogger } from '../kernel/logging';
import type { FireCallback } from './callbacks';

const logger = getLogger('jzt');

/** What the root asks of a member before any script sees it. */
export interface ApiMember {
  getReadyPromise(): Promise<unknown>;
  __initialize(fireCallback: FireCallback): void;
}

/** Operations are own members, not methods of a class, so that scripts can list them and pass them around. */
export function createMember<Operations extends object>(
  title: string,
  operations: Operations,
  ready: Promise<unknown> = Promise.resolve(),
): Operations & ApiMember {
  return {
    ...operations,
    getReadyPromise: () => ready,
    __initialize(fireCallback) {
      logger.debug(`Initializing jzt ${title} API [BEGIN]`);
      logger.debug(`Initializing jzt ${title} API [END]`);
      for (const inner of Object.values(operations)) inner?.__initialize?.(fireCallback);
    },
  };
}
