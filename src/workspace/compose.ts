/*
 * Builds the parts around one open workspace and connects them by sharing instances. The workspace
 * handle loads legend, camera position and search into the handles it is given here, inside
 * changes of the one composition controller. The CRS provider and the image picker are given those
 * same camera and legend handles, so they work on what the workspace has loaded. The application
 * object sits on top and opens the workspace when run.
 */
import { CurrentCrsProvider } from '../geo/crs-manager';
import type { Models } from '../model/models';
import type { Services } from '../services';
import { ActiveCameraPositionHandle } from './active-camera';
import { ActiveLegendHandle } from './active-legend';
import { ActiveWorkspaceHandle, type SearchHandle } from './active-workspace';
import { createAttributionsProvider } from './attributions';
import { CameraPositionModelBuilder } from './camera-builder';
import {
  LegendEntryGroupModelBuilder,
  type LegendEntryGroupModelBuilderFactory,
  LegendModelBuilder,
} from './legend-builders';
import { LegendEntryModelBuilder } from './legend-entry-builder';
import { MapCompositionChangeController } from './map-composition-change';
import { createNameProvider } from './names';
import { ActiveLoadedImagePicker, StowbinHelper } from './thumbnails';
import { WebGISApplication } from './web-gis-application';

export interface WorkspaceInputs {
  readonly models: Pick<Models, 'assetsRepository' | 'modelManager' | 'crsManager' | 'asyncGeometryFactory'>;
  readonly services: Pick<
    Services,
    'capabilitiesDetectorFactory' | 'hereCapabilitiesDetector' | 'wmsQuobeCapabilitiesDetector'
  >;
  readonly activeSearchHandleMain: SearchHandle;
}

/**
 * What holds the open workspace of one configuration load. It opens when the application object is told to run:
 * whoever follows the handles only after that reads first what they hold.
 */
export function createWorkspace({ models, services, activeSearchHandleMain }: WorkspaceInputs) {
  const { assetsRepository, modelManager, crsManager, asyncGeometryFactory } = models;
  const createGroupBuilder: LegendEntryGroupModelBuilderFactory = (group) =>
    new LegendEntryGroupModelBuilder(group);

  // Takes functions instead of builders, because a builder is made around one given legend, entry
  // or group.
  const activeLegendHandleMain = new ActiveLegendHandle(
    (legend) => new LegendModelBuilder(legend, createGroupBuilder),
    (entry) => new LegendEntryModelBuilder(entry),
    createGroupBuilder,
  );
  const activeCameraPositionHandleMain = new ActiveCameraPositionHandle(
    (model) => new CameraPositionModelBuilder(model),
    asyncGeometryFactory,
  );
  const currentCrsProvider = new CurrentCrsProvider(
    // A position without a display CRS, which the schema forbids, fails at the CRS manager.
    activeCameraPositionHandleMain as ConstructorParameters<typeof CurrentCrsProvider>[0],
    crsManager,
  );
  // The returned controller must be the one that the workspace handle wraps its loads in, or its
  // listeners would miss them.
  const mapCompositionChangeController = new MapCompositionChangeController();
  // The key "main" is matched with the names in the workspace: a workspace that names another
  // handle fails to open. No handles are passed for elevations and models, so one that names an
  // active elevation or model fails as well.
  const activeWorkspaceHandleMain = new ActiveWorkspaceHandle(
    { main: activeLegendHandleMain },
    { main: activeCameraPositionHandleMain },
    { main: activeSearchHandleMain },
    modelManager,
    mapCompositionChangeController,
  );
  const webgisApplication = new WebGISApplication(activeWorkspaceHandleMain, modelManager, assetsRepository);
  // Done before anything is returned, which leaves the caller only run to call.
  webgisApplication.initialize();

  return {
    activeLegendHandleMain,
    activeCameraPositionHandleMain,
    currentCrsProvider,
    mapCompositionChangeController,
    activeWorkspaceHandleMain,
    webgisApplication,
    nameProvider: createNameProvider({
      modelManager,
      capabilitiesDetectorFactory: services.capabilitiesDetectorFactory,
    }),
    attributionsProvider: createAttributionsProvider(services),
    stowbinHelper: new StowbinHelper(services.wmsQuobeCapabilitiesDetector),
    activeLoadedImagePicker: new ActiveLoadedImagePicker(activeLegendHandleMain),
  };
}

/**
 * Follows from what the function returns, so a part added there appears here by itself.
 */
export type Workspace = ReturnType<typeof createWorkspace>;
