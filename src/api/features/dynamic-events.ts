/*
 * Lets a script attach handlers to the gestures on one feature class, at most one for each event
 * type. `register` and `unregister` take the same path: an operation checks the arguments, applies
 * the change to each handler in the config and then runs the script's callback. Both work on one
 * table of registrations. When an event comes, its feature is turned into GeoJSON before the
 * handler sees it, and the handler's answer goes back to the dispatcher.
 */
import { checkThat, isAbsent, isFunction, isPlainObject } from '../../kernel/checks';
import { errorText } from '../../kernel/errors';
import { getLogger } from '../../kernel/logging';
import type { FeatureEvent } from '../../map';
import type {
  DynamicFeatureEventsApi,
  FeatureEventHandler,
  FeatureEventType,
  FeatureHandlersConfig,
} from '../contract/events';
import type { GeoJsonOutput } from '../geojson-output';
import type { ApiRooms } from '../inputs';
import { createMember } from '../members';
import { callbackRule, createOperations, nullable, unchecked } from '../operations';
import { checkFormOfFeatureClassId } from './feature-class-id';

type Change = (featureClassId: string, type: FeatureEventType, handler: FeatureEventHandler) => void;
type BareCallback = (() => unknown) | null | undefined;

const logger = getLogger('DynamicFeatureEvents');
const logStack = (failure: unknown) => logger.debug((failure as Error | undefined)?.stack);

/**
 * Entries that are no functions are passed over in silence, `featureClassId` among them; `{ tap:
 * f, hold: 5 }` yields only `tap`. The cast does not check that a key is a known event type.
 */
const handlersOf = (config: FeatureHandlersConfig) =>
  Object.entries(config).filter(([, value]) => isFunction(value)) as [
    FeatureEventType,
    FeatureEventHandler,
  ][];

function checkCall(config: FeatureHandlersConfig, callback: BareCallback): void {
  // Checked here because the operation leaves its own callback unchecked and sees this one as a
  // mere argument.
  nullable(callbackRule)(callback);
  checkThat(
    isPlainObject(config) && !isAbsent(config.featureClassId),
    'config has to be an object with featureClassId and a handler for at least one event type',
  );
  checkFormOfFeatureClassId(config.featureClassId);
  checkThat(
    handlersOf(config).length > 0,
    'config has to be an object with a handler for at least one event type',
  );
}

export function createDynamicFeatureEventsApi(
  { gestures, lifetime }: Pick<ApiRooms, 'gestures' | 'lifetime'>,
  toGeoJson: GeoJsonOutput,
): DynamicFeatureEventsApi {
  const operation = createOperations('DynamicFeatureEvents', lifetime, {
    delivery: 'atOnce',
    errback: nullable('errback has to be a function'),
    callback: unchecked,
  });
  // The handler is kept so that `unregister` can compare it, and `stop` ends the listening.
  const registrations = new Map<string, { handler: FeatureEventHandler; stop(): void }>();
  // JSON keeps the two parts apart whatever characters the id contains, so two different pairs
  // cannot share a key.
  const keyOf = (featureClassId: string, type: string) => JSON.stringify([featureClassId, type]);

  /** Answers what the handler does, by which it may claim the event. One that fails claims nothing. */
  async function tell(handler: FeatureEventHandler, { feature }: FeatureEvent): Promise<unknown> {
    try {
      const [geoJson] = await toGeoJson([feature]);
      // The map may have been closed during the conversion. The `await` is needed: without it, a
      // rejected promise of the handler would leave this function without passing the `catch`.
      return lifetime.hasEnded ? undefined : await handler(geoJson!);
    } catch (failure) {
      logger.error(`Event handler execution has failed: ${errorText(failure)}`);
      return logStack(failure);
    }
  }

  const register: Change = (featureClassId, type, handler) => {
    const key = keyOf(featureClassId, type);
    checkThat(!registrations.has(key), 'Handler for the event type has already been registered');
    const dispatcher = gestures.eventDispatcherManager.getDispatcherForGroup(featureClassId);
    registrations.set(key, {
      handler,
      stop: lifetime.hear(dispatcher, type, (event) => tell(handler, event)),
    });
  };

  // Both checks come before any removal, so a refused call leaves the registration working. The
  // handler must be the very same function; an equal copy is refused.
  const unregister: Change = (featureClassId, type, handler) => {
    const key = keyOf(featureClassId, type);
    const registration = registrations.get(key);
    checkThat(registration !== undefined, 'There is no registered handler for the specified event type');
    checkThat(
      registration.handler === handler,
      'The handler is different that the one provided during registration',
    );
    // Frees the key, after which the type can be registered again.
    registrations.delete(key);
    registration.stop();
  };

  /** Here the callback is part of the work: it gets no answer, and its failure reaches the errback. */
  function forEachHandler(change: Change): DynamicFeatureEventsApi['register'] {
    const perform = operation({
      takes: 2,
      check: checkCall,
      run(config: FeatureHandlersConfig, callback: BareCallback) {
        for (const [type, handler] of handlersOf(config)) change(config.featureClassId, type, handler);
        // Runs after all changes have been made. Its promise is returned so that a rejection, too,
        // counts as a failure of the operation.
        return callback?.();
      },
      failure(failure) {
        logStack(failure);
        return errorText(failure);
      },
    });
    // The script's callback travels as an argument for `run`, and null takes the place of the
    // operation's own. An absent errback becomes a function that does nothing.
    return (config, callback, errback) => perform(config, callback, null, errback ?? (() => {}));
  }

  return createMember('DynamicFeatureEvents', {
    register: forEachHandler(register),
    unregister: forEachHandler(unregister),
  });
}
