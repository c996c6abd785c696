import type { ModeControllerMap } from '../interaction/modes';
import type { AssetsDescription } from '../kernel/assets-description';
import type { EventDispatcher, EventListener } from '../kernel/events';
import type { FactoryPattern } from '../kernel/factories';
import type { ModelFactories } from '../kernel/model-manager';
import type { View } from '../view/plugins';

/** What an edition adds to the map application. This one adds nothing. */
export interface Edition {
  readonly extendedApplicationModeControllerMap: ModeControllerMap;
  readonly extendedMapSubmodeControllerManagerProperties: ModeControllerMap;
  readonly extendedSideBarPlugins: readonly View[];
  readonly extendedAssetsDescription: AssetsDescription;
  readonly extendedModelMangerConfigProperties: ModelFactories;
  readonly extendedServiceFactoryPatterns: readonly FactoryPattern[];
  /** What a tap and a long press mean for features and for the map, unless a listener of the group claims them. */
  readonly tapEventListener: EventListener;
  readonly holdEventListener: EventListener;
  /** Hear the bare map's events whatever the mode; given the dispatcher of the group "map". */
  readonly getMapEventDispatcherExtendedTapListener: (map: EventDispatcher) => EventListener | undefined;
  readonly getMapEventDispatcherExtendedHoldListener: (map: EventDispatcher) => EventListener | undefined;
}

export const edition: Edition = {
  extendedApplicationModeControllerMap: {},
  extendedMapSubmodeControllerManagerProperties: {},
  extendedSideBarPlugins: [],
  extendedAssetsDescription: {},
  extendedModelMangerConfigProperties: {},
  extendedServiceFactoryPatterns: [],
  tapEventListener: () => undefined,
  holdEventListener: () => undefined,
  getMapEventDispatcherExtendedTapListener: () => undefined,
  getMapEventDispatcherExtendedHoldListener: () => undefined,
};
