/*
 * Defines what one map application's parts are and which of them are shared beyond the controls.
 * `shareParts` takes some from the rooms and lifts others out of the finished controls, so it can
 * run only after those exist. The measuring code is the exception: it is imported when
 * `measurementCore` is first called.
 */
import type { ControlInputs } from '../interaction/control';
import { onFirstUse } from '../kernel/first-use';
import type { Search } from '../search';
import type { StartParts } from '../startup';
import type { Controls } from './controls';

/** The rooms of one map application. */
export interface Rooms extends ControlInputs {
  readonly shell: StartParts;
  readonly search: Search;
}

/** What the controls, an edition and the customization API have in common, made once for each map application. */
export const shareParts = (
  { gestures, positionProvider, temporaryLayers, lifetime }: Rooms,
  controls: Controls,
) => ({
  gestures,
  positionProvider,
  temporaryLayers,
  featureInfoEventDispatcher: controls.featureInfo.featureInfoEventDispatcher,
  sideBarGroup: controls.sideBar.sideBarGroup,
  editing: controls.geometryEditing.editing,
  featureSelectionController: controls.selection.featureSelectionController,
  drawingMapEventDispatcher: controls.drawing.drawingMapEventDispatcher,
  drawingScenarioBuilderFactory: controls.drawing.drawingScenarioBuilderFactory,
  createGeometryMessageHandle: controls.drawing.createGeometryMessageHandle,
  locateMeDrawingDomElementsModeController: controls.drawing.locateMeDrawingDomElementsModeController,
  measurementCore: onFirstUse(lifetime, async () =>
    (await import('../interaction/measuring')).createMeasurementCore(),
  ),
});

/**
 * Derived from the function, so a part added there is known at once to editions and the API, and a
 * removed one shows up as a type error.
 */
export type SharedParts = ReturnType<typeof shareParts>;
