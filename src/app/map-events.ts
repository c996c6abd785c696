import { ModeFilter } from '../interaction/mode-streams';
import type { ModeHandle } from '../interaction/modes';
import {
  EventDispatcher,
  EventDispatcherManager,
  type EventListener,
  MergeEventListener,
} from '../kernel/events';
import type { Lifetime } from '../kernel/lifetime';
import type { Edition } from './edition';

type EventEdition = Pick<
  Edition,
  | 'tapEventListener'
  | 'holdEventListener'
  | 'getMapEventDispatcherExtendedTapListener'
  | 'getMapEventDispatcherExtendedHoldListener'
>;

/**
 * The ways of pointer events. Each layer's features have a group of their own; a tap on the bare map reaches the
 * group "map", but only while taps ask for feature information.
 */
export function createMapEvents(
  edition: EventEdition,
  activeMapSubmodeHandle: ModeHandle,
  lifetime: Lifetime,
) {
  const eventDispatcherManager = new EventDispatcherManager({ create: () => new EventDispatcher() });
  eventDispatcherManager.setDefaultDispatcherMap({
    '*': { tap: edition.tapEventListener, hold: edition.holdEventListener },
  });
  const mapGroup = eventDispatcherManager.getDispatcherForGroup('map');

  const extendedMapEventDispatcher = new EventDispatcher();
  const setDefault = (type: string, ...listeners: (EventListener | undefined)[]) => {
    const given = listeners.filter((listener) => listener !== undefined);
    if (given.length > 0) {
      extendedMapEventDispatcher.setDefaultEventListener(type, MergeEventListener(...given));
    }
  };
  const forwardTap = (event: unknown) => mapGroup.fireEvent('tap', event);
  setDefault(
    'tap',
    ModeFilter(activeMapSubmodeHandle, 'featureInfo', lifetime)(forwardTap),
    edition.getMapEventDispatcherExtendedTapListener(mapGroup),
  );
  setDefault('hold', edition.getMapEventDispatcherExtendedHoldListener(mapGroup));
  return { eventDispatcherManager, extendedMapEventDispatcher };
}
