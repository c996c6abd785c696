import type { ModeControllerMap } from '../interaction/modes/modes';
import type { FactoryPattern } from '../kernel/factories';
import type { Pending } from '../kernel/promises';
import type { GestureDispatcher, GestureListener } from '../map';
import type { AssetsDescription } from '../model/document/assets-description';
import type { ModelFactories } from '../model/document/model-manager';
import type { View } from '../view/plugins';
import type { Rooms, SharedParts } from './parts';

/** What a deployment adds to the map application without changing it. Whatever it leaves out adds nothing. */
export interface Edition {
  readonly models?: ModelExtensions;
  /** Called by each load of a configuration, with its workspace open. What it makes must end with `rooms.lifetime`. */
  readonly extend?: (rooms: Rooms, shared: SharedParts) => Pending<Extensions>;
}

/** These are needed before there is a map: to read the document. */
export interface ModelExtensions {
  /** Further categories of records, each with the member of the document that lists them. */
  readonly extendedAssetsDescription?: AssetsDescription;
  /** The factory of each further category. One for a built-in category takes its place. */
  readonly extendedModelMangerConfigProperties?: ModelFactories;
  /** Further kinds of service, behind the built-in ones. */
  readonly extendedServiceFactoryPatterns?: readonly FactoryPattern[];
}

/** The lists of modes and the rows follow the built-in ones. */
export interface Extensions {
  readonly extendedApplicationModeControllerMap?: ModeControllerMap;
  readonly extendedMapSubmodeControllerManagerProperties?: ModeControllerMap;
  readonly extendedSideBarPlugins?: readonly View[];
  /** What a tap and a long press mean for features and for the map, given what they mean to the controls. */
  readonly tapEventListener?: (primaryTapEventListener: GestureListener) => GestureListener;
  readonly holdEventListener?: (primaryHoldEventListener: GestureListener) => GestureListener;
  /** Hear the bare map's events whatever the mode; given the dispatcher of the group "map". */
  readonly getMapEventDispatcherExtendedTapListener?: (map: GestureDispatcher) => GestureListener | undefined;
  readonly getMapEventDispatcherExtendedHoldListener?: (
    map: GestureDispatcher,
  ) => GestureListener | undefined;
}
