/*
 * Gives scripts the custom configuration through a single operation. It finds the model by its
 * alias and answers a clone of its properties, so that what a script changes stays in its own
 * copy. A configuration that was never set is answered as an empty object, with a warning in the
 * log, rather than as a failure.
 */
import { errorText } from '../../kernel/errors';
import { getLogger } from '../../kernel/logging';
import { cloneObject } from '../../kernel/objects';
import type { ConfigurationApi } from '../contract/session';
import type { ApiRooms } from '../inputs';
import { createMember } from '../members';
import { atOnce, createOperations, textAfter } from '../operations';

const logger = getLogger('Configuration');

/**
 * Goes by the wording: 'InvalidArgument:' at the very start and 'alias' later on the same line.
 * Rewording that error would turn an unset configuration into a failure.
 */
const isMissingAlias = (failure: unknown) => /^InvalidArgument:.*alias/.test(errorText(failure));

export function createConfigurationApi({
  models: { modelManager },
  lifetime,
}: Pick<ApiRooms, 'models' | 'lifetime'>): ConfigurationApi {
  const operation = createOperations('Configuration', lifetime, atOnce);

  return createMember('Configuration', {
    getCustom: operation({
      takes: 0,
      async run() {
        try {
          const custom = await modelManager.getModelByAlias(
            'customConfiguration',
            'applicationApiCustomConfigurationId',
          );
          return { configuration: cloneObject((await custom.getProperties()) ?? {}) };
        } catch (failure) {
          if (!isMissingAlias(failure)) throw failure;
          logger.warn('Error while getting custom configuration. CustomConfigurationId is not set');
          return { configuration: {} };
        }
      },
      failure: textAfter('Error while getting custom configuration: '),
    }),
  });
}
