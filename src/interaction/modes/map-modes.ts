import type { Observable } from 'rxjs';
import { ActiveModelHandle } from '../../kernel/handles';
import type { Lifetime } from '../../kernel/lifetime';
import { ModeStreamOrchestrator } from './mode-streams';
import {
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
  const activeSelectionSubmodeHandle = new ActiveModelHandle<Mode>();
  const mapModeController = new SubmodeController(activeMapSubmodeHandle);
  const featureInfoModeController = new SubmodeController(activeFeatureInfoSubmodeHandle);
  const selectionModeController = new SubmodeController(activeSelectionSubmodeHandle);

  await activeApplicationModeHandle.loadModel(await modelManager.getModelByAlias('mode', 'activeMode'));
  await mapModeController.setMode('featureInfo');
  await mapModeController.activate();
  await featureInfoModeController.setMode('none');
  await featureInfoModeController.activate();
  await selectionModeController.setMode('point');

  return {
    activeApplicationModeHandle,
    activeMapSubmodeHandle,
    activeFeatureInfoSubmodeHandle,
    activeSelectionSubmodeHandle,
    applicationModeController: new ApplicationModeController(activeApplicationModeHandle),
    mapModeController,
    featureInfoModeController,
    /** "point" or "polygon"; on only in the application mode "selection". */
    selectionModeController,
  };
}

type Level = 'application' | 'mapSubmodes' | 'featureInfoSubmodes' | 'selectionSubmodes';

/** For each level, what its modes switch on. */
export interface ControlModes extends Partial<Readonly<Record<Level, ModeControllerMap>>> {
  /** For each level, the streams that lead to its modes. */
  readonly triggers?: { readonly [L in Level]?: Readonly<Record<string, readonly Observable<unknown>[]>> };
}

export interface ModeWiringInputs {
  readonly modes: Modes;
  /** Where several name one mode, it switches on what all of them list, in this order. */
  readonly controls: readonly ControlModes[];
  readonly backButtonEventStream: Observable<unknown>;
  readonly lifetime: Lifetime;
}

/** Lets each level follow what the controls bring. */
export function connectModes({ modes, controls, backButtonEventStream, lifetime }: ModeWiringInputs): void {
  const bareMap: ControlModes = {
    application: { map: [modes.mapModeController], selection: [modes.selectionModeController] },
    triggers: { mapSubmodes: { featureInfo: [backButtonEventStream] } },
  };
  const all = [bareMap, ...controls];
  const levels = [
    // The page shows the map at first, whatever the configured mode is called.
    ['application', modes.activeApplicationModeHandle, modes.applicationModeController, 'map'],
    ['mapSubmodes', modes.activeMapSubmodeHandle, modes.mapModeController, 'featureInfo'],
    ['featureInfoSubmodes', modes.activeFeatureInfoSubmodeHandle, modes.featureInfoModeController, 'none'],
    ['selectionSubmodes', modes.activeSelectionSubmodeHandle, modes.selectionModeController, ''],
  ] as const;
  for (const [level, handle, modeController, firstMode] of levels) {
    const controllers = joinByMode(all.map((control) => control[level]));
    if (controllers.size > 0) {
      new ModeControllerManager(handle, Object.fromEntries(controllers), firstMode, lifetime);
    }
    for (const [modeName, streams] of joinByMode(all.map(({ triggers }) => triggers?.[level]))) {
      ModeStreamOrchestrator(modeController, modeName, streams, lifetime);
    }
  }
}

function joinByMode<T>(
  tables: readonly (Readonly<Record<string, readonly T[]>> | undefined)[],
): Map<string, T[]> {
  const joined = new Map<string, T[]>();
  for (const [modeName, items] of tables.flatMap((table) => Object.entries(table ?? {}))) {
    joined.set(modeName, [...(joined.get(modeName) ?? []), ...items]);
  }
  return joined;
}
