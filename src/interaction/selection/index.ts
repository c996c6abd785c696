import type { Control, ControlInputs } from '../control';
import { ModeFilter } from '../modes/mode-streams';
import { FeatureSelectionController, PointSelectionTapEventListener } from './feature-selection';

export type { FeatureSelectionController };

/** Selecting features in the application mode "selection", which scripts and editions enter and leave. */
export async function createSelection({ data, map, modes, lifetime }: ControlInputs) {
  const { featuresProvider } = await map.getContext();
  const featureSelectionController = new FeatureSelectionController(
    data.selectedFeaturesHandle,
    featuresProvider,
  );
  const pointSelectionModeFilter = ModeFilter(modes.activeSelectionSubmodeHandle, 'point', lifetime);
  const control = {
    tap: pointSelectionModeFilter(new PointSelectionTapEventListener(featureSelectionController).perform),
  } satisfies Control;
  return { ...control, featureSelectionController };
}
