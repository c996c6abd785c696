import { fromEvent } from 'rxjs';
import { createUserApi } from '../api/user';
import { Version } from '../api/version';
import { createAttributions } from '../controls/attributions';
import { createSideBar } from '../controls/side-bar';
import { createBackButtonExit } from '../interaction/back-button-exit';
import { connectModes, createModes } from '../interaction/map-modes';
import type { PlainObject } from '../kernel/checks';
import type { Lifetime } from '../kernel/lifetime';
import { getLogger } from '../kernel/logging';
import { MapModeDetector, SwitchingMapAdapter } from '../map';
import { createMapAdapter } from '../map/leaflet';
import { createModels } from '../model/models';
import { createServices, type Services } from '../services';
import { type ApplicationContext, logStep, type StartParts } from '../startup';
import { pageElement } from '../view/page-element';
import { createWorkspace } from '../workspace';
import { type Edition, edition } from './edition';
import { createMapEvents } from './map-events';
import { unreadCategories } from './unread-categories';

const logger = getLogger('mapApplication');

/**
 * Builds the map application of one configuration load, from the document's models up to what the user touches. It
 * opens its workspace when it is run. Everything that listens ends with the lifetime.
 */
export async function createMapApplication(
  document: PlainObject,
  startParts: StartParts,
  lifetime: Lifetime,
  extensions: Edition = edition,
): Promise<ApplicationContext<Version>> {
  const { platform, restClient, dialogController, i18nAppControlsTranslator } = startParts;

  // Coordinate systems may come from the backend, which is found through the document's own models.
  let services: Services;
  const models = createModels({
    ...extensions,
    extendedModelMangerConfigProperties: {
      ...unreadCategories,
      ...extensions.extendedModelMangerConfigProperties,
    },
    assetsProvider: [() => document, () => startParts.developmentConfiguration],
    backendClient: (code) => services.backendConnectionManager.getCrsRecord(code),
  });
  const { modelManager } = models;
  await logStep(logger, 'Reading the configuration', () => modelManager.validateConfig());
  services = createServices({ ...extensions, models, backendRestClient: restClient });

  const workspace = createWorkspace({ models, services, activeSearchHandleMain: { loadModel: () => {} } });
  const { activeLegendHandleMain, attributionsProvider, webgisApplication } = workspace;
  const modes = await logStep(logger, 'Loading the start mode', () => createModes({ modelManager }));

  const { extendedMapEventDispatcher } = createMapEvents(extensions, modes.activeMapSubmodeHandle, lifetime);
  const switchingMapAdapter = new SwitchingMapAdapter(
    modelManager,
    new MapModeDetector(platform.platformProvider),
    {
      '2D': () =>
        createMapAdapter({
          ...extensions,
          ...models,
          ...services,
          ...workspace,
          container: pageElement('map'),
          eventDispatcher: extendedMapEventDispatcher,
          lifetime,
        }),
    },
  );
  await logStep(logger, 'Building the map', () => switchingMapAdapter.initMapAdapter());

  createAttributions({
    activeLegendHandle: activeLegendHandleMain,
    attributionsProvider,
    switchingMapAdapter,
    lifetime,
  });
  const sideBar = createSideBar({
    mapModeController: modes.mapModeController,
    sideBarPlugins: [...startParts.startSideBarPlugins, ...extensions.extendedSideBarPlugins],
    lifetime,
  });
  const backButtonEventStream = fromEvent(globalThis.document, 'backbutton');
  connectModes({ ...extensions, modes, sideBar, backButtonEventStream, lifetime });
  createBackButtonExit({
    ...modes,
    backButtonEventStream,
    appExitHandler: platform.appExitHandler,
    i18nAppControlsTranslator,
    dialogController,
    lifetime,
  });

  const apiModules = { user: createUserApi(startParts) };
  const version = new Version({ appInfo: { version: '16.1.0' }, apiModules });
  return { webgisApplication, jzt: { version } };
}
