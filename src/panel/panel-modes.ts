/*
 * Turns the wishes of the user into layouts of the panel. `createPanelModes` sets up the two mode
 * handles, and `connectLayout` merges back presses with the view model's events, looks each up in
 * `transitions` under the current layout, and sets the layout found. The stream it answers carries
 * closings that come from such wishes; a layout that other code sets doesn't pass through it.
 */
import { filter, map, merge, type Observable, share, withLatestFrom } from 'rxjs';
import { filterStreamByMode, modeNameStream } from '../interaction/modes/mode-streams';
import {
  ApplicationModeController,
  type Mode,
  ModeModel,
  SubmodeController,
} from '../interaction/modes/modes';
import { eventStream } from '../kernel/events';
import { ActiveModelHandle } from '../kernel/handles';
import type { Lifetime } from '../kernel/lifetime';
import { getLogger, logFailure } from '../kernel/logging';
import type { FeaturesPanelViewModel } from './features-panel-view-model';

export type PanelLayout = 'hidden' | 'halfscreen' | 'fullscreen';

/**
 * These are event names of the view model as well as keys of `transitions`, so a new wish needs an
 * entry here and one in each layout that it should change.
 */
const wishes = ['expand', 'collapse', 'close', 'go-back'] as const;
type Wish = (typeof wishes)[number];

/** Where each wish of the user leads. One that a layout doesn't name changes nothing there. */
const transitions: Readonly<Record<PanelLayout, Partial<Record<Wish, PanelLayout>>>> = {
  hidden: {},
  halfscreen: { expand: 'fullscreen', collapse: 'hidden', close: 'hidden', 'go-back': 'hidden' },
  fullscreen: { collapse: 'halfscreen', close: 'hidden', 'go-back': 'halfscreen' },
};

export type PanelModes = Awaited<ReturnType<typeof createPanelModes>>;

/** The panel's two levels: its layout, and which screen of a medium lies over it ("none" at first). */
export async function createPanelModes() {
  const featurePanelModeHandle = new ActiveModelHandle<Mode>();
  const featurePanelSubmodeHandle = new ActiveModelHandle<Mode>();
  const featurePanelSubmodeController = new SubmodeController(featurePanelSubmodeHandle);
  // Both levels get their first mode before the handles are given out, so whoever receives them
  // finds a layout and a submode in place.
  await featurePanelModeHandle.loadModel(new ModeModel('hidden'));
  await featurePanelSubmodeController.setMode('none');
  await featurePanelSubmodeController.activate();
  return {
    featurePanelModeHandle,
    featurePanelModeController: new ApplicationModeController(featurePanelModeHandle),
    featurePanelSubmodeHandle,
    featurePanelSubmodeController,
  };
}

export interface LayoutInputs {
  readonly panelModes: PanelModes;
  readonly viewModel: FeaturesPanelViewModel;
  readonly backButtonEventStream: Observable<unknown>;
  readonly lifetime: Lifetime;
}

const logger = getLogger('FeaturePanelLayout');

/** Lets the layout follow the user. Answers the stream of the user's closings. */
export function connectLayout({
  panelModes: { featurePanelModeHandle, featurePanelModeController, featurePanelSubmodeHandle },
  viewModel,
  backButtonEventStream,
  lifetime,
}: LayoutInputs): Observable<unknown> {
  const backPresses = backButtonEventStream.pipe(filterStreamByMode(featurePanelSubmodeHandle, 'none'));
  // In "fullscreen", "go-back" gives "halfscreen", and a second one gives "hidden"; "expand" finds
  // no entry there and is filtered out. Sharing matters: a second subscriber with a lookup of its
  // own could read the layout that the first has just set.
  const changes = merge(
    backPresses.pipe(map((): Wish => 'go-back')),
    ...wishes.map((wish) => eventStream(viewModel, wish).pipe(map(() => wish))),
  ).pipe(
    withLatestFrom(
      modeNameStream(featurePanelModeHandle),
      (wish, layout) => transitions[layout as PanelLayout][wish],
    ),
    filter((layout) => layout !== undefined),
    share(),
  );
  // This subscription keeps the shared stream running, so wishes take effect even when nobody
  // listens to the closings.
  lifetime.subscribe(changes, (layout) => {
    featurePanelModeController.setMode(layout).catch(logFailure(logger, `Setting the layout "${layout}"`));
  });
  return changes.pipe(filter((layout) => layout === 'hidden'));
}
