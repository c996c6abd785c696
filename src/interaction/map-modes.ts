/*
 * Sets up the map's modes and connects them to what they switch on. The handles hold the active
 * mode of each level and are the shared state: `createModes` fills them and returns them with
 * their controllers, and `connectModes` takes that result and sets managers on the application's
 * handle and the map's. The creation is asynchronous and has to be finished before the wiring,
 * which is synchronous and bound to the given lifetime.
 */
import type { Observable } from 'rxjs';
import { ActiveModelHandle } from '../kernel/handles';
import type { Lifetime } from '../kernel/lifetime';
import { pageElement } from '../view/page-element';
import { DomElementsModeController } from './mode-controllers';
import { ModeStreamOrchestrator } from './mode-streams';
import {
  type Activatable,
  ApplicationModeController,
  type Mode,
  ModeControllerManager,
  type ModeControllerMap,
  SubmodeController,
} from './modes';

export interface ModeInputs {
  readonly modelManager: { getModelByAlias(category: 'mode', alias: string): Promise<Mode> };
}

export type Modes = Awaited<ReturnType<typeof createModes>>;

/**
 * The levels of the map's modes, each in the mode that it starts with. The application's is the configuration's; when
 * there is no such mode, this fails.
 */
export async function createModes({ modelManager }: ModeInputs) {
  const activeApplicationModeHandle = new ActiveModelHandle<Mode>();
  const activeMapSubmodeHandle = new ActiveModelHandle<Mode>();
  const activeFeatureInfoSubmodeHandle = new ActiveModelHandle<Mode>();
  const mapModeController = new SubmodeController(activeMapSubmodeHandle);
  const featureInfoModeController = new SubmodeController(activeFeatureInfoSubmodeHandle);

  // Awaited before the lower levels are touched: if the configured mode cannot be had, the call
  // rejects here and no controllers are handed out.
  await activeApplicationModeHandle.loadModel(await modelManager.getModelByAlias('mode', 'activeMode'));
  await mapModeController.setMode('featureInfo');
  await mapModeController.activate();
  await featureInfoModeController.setMode('none');
  await featureInfoModeController.activate();

  return {
    activeApplicationModeHandle,
    activeMapSubmodeHandle,
    activeFeatureInfoSubmodeHandle,
    applicationModeController: new ApplicationModeController(activeApplicationModeHandle),
    mapModeController,
    featureInfoModeController,
  };
}

export interface ModeWiringInputs {
  readonly modes: Modes;
  readonly sideBar: {
    readonly sideBarModeController: Activatable;
    readonly sideBarCloseStream: Observable<unknown>;
  };
  readonly backButtonEventStream: Observable<unknown>;
  /** An edition's own modes, and what it adds to the built-in ones. */
  readonly extendedApplicationModeControllerMap?: ModeControllerMap;
  /**
   * Keyed by the name of the mode, like the built-in maps. A name that is already there gets more
   * controllers, and a new one gets its own list.
   */
  readonly extendedMapSubmodeControllerManagerProperties?: ModeControllerMap;
  readonly lifetime: Lifetime;
}

/**
 * Passed one by one to pageElement by a bare map call, which also hands over the index as a second
 * argument.
 */
const mapButtons = ['legendButton', 'position-floating-action-button', 'searchButton', 'sideBarButton'];

/** Says what each mode switches on and what leads to it. */
export function connectModes({
  modes: { activeApplicationModeHandle, activeMapSubmodeHandle, mapModeController },
  sideBar: { sideBarModeController, sideBarCloseStream },
  backButtonEventStream,
  extendedApplicationModeControllerMap = {},
  extendedMapSubmodeControllerManagerProperties = {},
  lifetime,
}: ModeWiringInputs): void {
  // The controller of the map's sub-modes is itself one of the controllers of this mode, which
  // ties the lower level to the upper one.
  const applicationModes: ModeControllerMap = {
    map: [mapModeController, new DomElementsModeController(mapButtons.map(pageElement))],
  };
  // There is no entry for featureInfo here; its controllers can come in through the extension, in
  // the shape of a control's mapSubmodes.
  const mapSubmodes: ModeControllerMap = {
    sideBar: [sideBarModeController],
  };

  // The page shows the map at first, whatever the configured mode is called.
  new ModeControllerManager(
    activeApplicationModeHandle,
    joinControllers(applicationModes, extendedApplicationModeControllerMap),
    'map',
    lifetime,
  );
  // The name given here is the sub-mode that createModes has already set, so the two have to be
  // changed together.
  new ModeControllerManager(
    activeMapSubmodeHandle,
    joinControllers(mapSubmodes, extendedMapSubmodeControllerManagerProperties),
    'featureInfo',
    lifetime,
  );
  // Closing the side bar and pressing the back button both lead back to featureInfo.
  ModeStreamOrchestrator(
    mapModeController,
    'featureInfo',
    [sideBarCloseStream, backButtonEventStream],
    lifetime,
  );
}

/**
 * Adds to a mode's controllers instead of replacing them, built-in ones first. A map of sideBar:
 * [a] with an extension of sideBar: [b] and featureInfo: [c] gives sideBar: [a, b] and
 * featureInfo: [c]. The later spread wins for a shared name, so the built-in list is copied into
 * it; neither argument is changed.
 */
const joinControllers = (map: ModeControllerMap, extension: ModeControllerMap): ModeControllerMap => ({
  ...map,
  ...Object.fromEntries(
    Object.entries(extension).map(([modeName, controllers]) => [
      modeName,
      [...(map[modeName] ?? []), ...controllers],
    ]),
  ),
});
