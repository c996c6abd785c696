export {
  ActiveCameraPositionHandle,
  allowedDisplayCrsMode,
  allowedFitMethods,
  type CameraChange,
  type CameraEvents,
} from './active-camera';
export type { ActiveLegendHandle, LegendEvents } from './active-legend';
export type { ActiveWorkspaceHandle } from './active-workspace';
export type { AttributionModel, AttributionsProvider } from './attributions';
export { createWorkspace, type Workspace, type WorkspaceInputs } from './compose';
export type { LegendAction, LegendModifier, LegendPlacement } from './legend-builders';
export { LegendEntryModel } from './legend-models';
export type { MapCompositionChangeController, MapCompositionEvents } from './map-composition-change';
export type { NameProvider } from './names';
export type { WebGISApplication } from './web-gis-application';
