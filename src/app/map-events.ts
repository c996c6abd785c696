/*
 * Connects the map's pointer events with the listeners of the controls and the edition. Events of
 * features go to merged listeners, set as defaults under "*". Events of the bare map pass through
 * mode filters first and are then fired again on the group "map". It reads the controls once, when
 * it is called, so their listeners must be in place by then.
 */
import type { Control } from '../interaction/control';
import type { Modes } from '../interaction/modes/map-modes';
import { ModeFilter } from '../interaction/modes/mode-streams';
import { MergeEventListener } from '../kernel/events';
import type { Lifetime } from '../kernel/lifetime';
import type { GestureListener, MapGestures } from '../map';
import type { Extensions } from './edition';

interface GestureWiringInputs {
  readonly gestures: MapGestures;
  readonly controls: readonly Control[];
  readonly modes: Modes;
  readonly extensions: Extensions;
  readonly lifetime: Lifetime;
}

/**
 * The ways of pointer events. Each layer's features have a group of their own; a tap on the bare map reaches the
 * group "map", but only while taps ask for feature information or draw the polygon of a selection.
 */
export function connectGestures({
  gestures,
  controls,
  modes,
  extensions,
  lifetime,
}: GestureWiringInputs): void {
  const { eventDispatcherManager, extendedMapEventDispatcher } = gestures;
  // An edition's wrapper gets the merged listener of all controls and returns the one that is
  // installed, so it decides whether and when the controls hear the event. Drags have no such
  // wrapper.
  const { tapEventListener = unchanged, holdEventListener = unchanged } = extensions;
  eventDispatcherManager.setDefaultDispatcherMap({
    '*': {
      tap: tapEventListener(allOf(controls.map(({ tap }) => tap))),
      hold: holdEventListener(allOf(controls.map(({ hold }) => hold))),
      drag: allOf(controls.map(({ drag }) => drag)),
      dragend: allOf(controls.map(({ dragend }) => dragend)),
    },
  });
  const mapGroup = eventDispatcherManager.getDispatcherForGroup('map');
  const featureInfoModeFilter = ModeFilter(modes.activeMapSubmodeHandle, 'featureInfo', lifetime);
  const polygonSelectionModeFilter = ModeFilter(modes.activeSelectionSubmodeHandle, 'polygon', lifetime);
  // The forwards pass the event on unchanged.
  const forwardHold: GestureListener = (event) => mapGroup.fireEvent('hold', event);
  const forwardTap: GestureListener = (event) => mapGroup.fireEvent('tap', event);
  extendedMapEventDispatcher.setDefaultEventListener(
    'tap',
    allOf([
      featureInfoModeFilter(forwardTap),
      polygonSelectionModeFilter(forwardTap),
      extensions.getMapEventDispatcherExtendedTapListener?.(mapGroup),
    ]),
  );
  // Unlike taps, holds are not forwarded for feature information, only for the polygon of a
  // selection.
  extendedMapEventDispatcher.setDefaultEventListener(
    'hold',
    allOf([
      polygonSelectionModeFilter(forwardHold),
      extensions.getMapEventDispatcherExtendedHoldListener?.(mapGroup),
    ]),
  );
}

const unchanged = (primary: GestureListener): GestureListener => primary;

/**
 * Turns a list with gaps into one listener that can be called in any case. Of [undefined, f,
 * undefined] only f is merged; a list with nothing but gaps gives a function that does nothing, so
 * an edition's wrapper gets a listener even then.
 */
function allOf(listeners: readonly (GestureListener | undefined)[]): GestureListener {
  const given = listeners.filter((listener) => listener !== undefined);
  return given.length > 0 ? MergeEventListener(...given) : () => undefined;
}
