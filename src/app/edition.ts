import type { ModeControllerMap } from '../interaction/modes/modes';
import type { FactoryPattern } from '../kernel/factories';
import type { GestureDispatcher, GestureListener } from '../map';
import type { AssetsDescription } from '../model/document/assets-description';
import type { ModelFactories } from '../model/document/model-manager';
import type { View } from '../view/plugins';

/** What an edition adds to the map application. This one adds nothing. */
export interface Edition {
  readonly extendedApplicationModeControllerMap: ModeControllerMap;
  readonly extendedMapSubmodeControllerManagerProperties: ModeControllerMap;
  readonly extendedSideBarPlugins: readonly View[];
  readonly extendedAssetsDescription: AssetsDescription;
  readonly extendedModelMangerConfigProperties: ModelFactories;
  readonly extendedServiceFactoryPatterns: readonly FactoryPattern[];
  /** What a tap and a long press mean for features and for the map, given what they mean to the controls. */
  readonly tapEventListener: (primaryTapEventListener: GestureListener) => GestureListener;
  readonly holdEventListener: (primaryHoldEventListener: GestureListener) => GestureListener;
  /** Hear the bare map's events whatever the mode; given the dispatcher of the group "map". */
  readonly getMapEventDispatcherExtendedTapListener: (map: GestureDispatcher) => GestureListener | undefined;
  readonly getMapEventDispatcherExtendedHoldListener: (map: GestureDispatcher) => GestureListener | undefined;
}

export const edition: Edition = {
  extendedApplicationModeControllerMap: {},
  extendedMapSubmodeControllerManagerProperties: {},
  extendedSideBarPlugins: [],
  extendedAssetsDescription: {},
  extendedModelMangerConfigProperties: {},
  extendedServiceFactoryPatterns: [],
  tapEventListener: (primary) => primary,
  holdEventListener: (primary) => primary,
  getMapEventDispatcherExtendedTapListener: () => undefined,
  getMapEventDispatcherExtendedHoldListener: () => undefined,
};
