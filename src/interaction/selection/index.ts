/*
 * Puts together the controls for selecting by tapping and by drawing a polygon. Both ways change
 * the same selection handle, and the active submode decides which of them gets a gesture. Gestures
 * for the polygon are passed on to the drawing, which collects the corners.
 */
import { MergeEventListener } from '../../kernel/events';
import { onFirstUse } from '../../kernel/first-use';
import type { FeatureEvent } from '../../map';
import type { Control, ControlInputs } from '../control';
import type { Drawing } from '../drawing';
import { ModeFilter } from '../modes/mode-streams';
import type { Activatable } from '../modes/modes';
import { FeatureSelectionController, PointSelectionTapEventListener } from './feature-selection';

export type { FeatureSelectionController };

/** Selecting features in the application mode "selection", which scripts and editions enter and leave. */
export async function createSelection(
  { shell, workspace, data: { selectedFeaturesHandle }, map, modes, lifetime }: ControlInputs,
  { drawingScenarioBuilderFactory, drawingMapEventDispatcher }: Drawing,
) {
  const { featuresProvider } = await map.getContext();
  const featureSelectionController = new FeatureSelectionController(selectedFeaturesHandle, featuresProvider);
  // The import sits inside the callback, so the polygon code is loaded when its submode is first
  // activated.
  const polygonSelection = onFirstUse(lifetime, async () => {
    const { PolygonSelectionController } = await import('./polygon-selection');
    return new PolygonSelectionController({
      drawingScenarioBuilderFactory,
      featuresProvider,
      selectedFeaturesHandle,
      currentCrsProvider: workspace.currentCrsProvider,
      i18n: shell.i18nCoreTranslator,
    });
  });
  const polygonSelectionModeController: Activatable = {
    activate: async () => (await polygonSelection()).startSelection(),
    // Asks only for a controller that exists already, so leaving a submode that was never entered
    // does not load the module.
    deactivate: () => polygonSelection.ifBuilt()?.endSelection(),
  };

  const pointSelectionModeFilter = ModeFilter(modes.activeSelectionSubmodeHandle, 'point', lifetime);
  const polygonSelectionModeFilter = ModeFilter(modes.activeSelectionSubmodeHandle, 'polygon', lifetime);
  // The drawing gets the shown position, or the plain one if the event brings no other.
  const toDrawing = (gesture: 'tap' | 'hold') =>
    polygonSelectionModeFilter(({ position, shownPosition = position }: FeatureEvent) =>
      drawingMapEventDispatcher.fireEvent(gesture, { position: shownPosition }),
    );
  const control = {
    selectionSubmodes: { polygon: [polygonSelectionModeController] },
    tap: MergeEventListener(
      pointSelectionModeFilter(new PointSelectionTapEventListener(featureSelectionController).perform),
      toDrawing('tap'),
    ),
    hold: toDrawing('hold'),
  } satisfies Control;
  return { ...control, featureSelectionController };
}
