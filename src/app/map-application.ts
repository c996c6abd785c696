/*
 * Builds one map application out of a configuration document, in an order that follows from what
 * each part takes: models first, then services, search, workspace and data, then the start mode
 * and the map. The finished parts are gathered in one object, which the controls, the edition and
 * the customization API all work with. The controls wait until the caller or the API asks for
 * them. Only then are the modes and gestures connected, because both need the complete list of
 * controls, the edition's included.
 */
import { fromEvent } from 'rxjs';
import { Version } from '../api/version';
import { createData } from '../data';
import type { Control } from '../interaction/control';
import { createTemporaryLayers } from '../interaction/drawing/temporary-layers';
import { createBackButton } from '../interaction/modes/back-button';
import { connectModes, createModes } from '../interaction/modes/map-modes';
import { PositionProvider } from '../interaction/position/position-provider';
import type { PlainObject } from '../kernel/checks';
import { onFirstUse } from '../kernel/first-use';
import type { Lifetime } from '../kernel/lifetime';
import { getLogger } from '../kernel/logging';
import { createMapGestures, MapModeDetector, SwitchingMapAdapter } from '../map';
import { createMapAdapter, map2dTranslators } from '../map/leaflet';
import { createModels } from '../model/models';
import { createSearch } from '../search';
import { createServices, type Services } from '../services';
import { type ApplicationContext, logStep, type StartParts } from '../startup';
import { pageElement } from '../view/page-element';
import { createWorkspace } from '../workspace';
import { createControls, prepareControls } from './controls';
import type { Edition } from './edition';
import { connectGestures } from './map-events';
import { type Rooms, type SharedParts, shareParts } from './parts';
import type { ScriptLoader } from './script-loader';

const logger = getLogger('mapApplication');

/** The first tile needs none of this, but a load waits for the scripts that do. */
export const loadApi = () => import('../api/modules');

/**
 * Builds the map application of one configuration load, from the document's models up to what the user touches. It
 * opens its workspace when it is run. Everything that listens ends with the lifetime.
 */
export async function createMapApplication(
  document: PlainObject,
  shell: StartParts,
  lifetime: Lifetime,
  edition: Edition,
  scripts: ScriptLoader,
): Promise<ApplicationContext<Version>> {
  const { platform } = shell;

  // `services` is assigned further down, so the backend callback may only run after that. A call
  // made earlier, such as during the validation below, would throw a ReferenceError.
  const models = createModels({
    assetsProvider: [() => document, () => shell.developmentConfiguration],
    // Coordinate systems may come from the backend, which is found through the document's own models.
    backendClient: (code) => services.backendConnectionManager.getCrsRecord(code),
    ...edition.models,
  });
  // Awaited before anything else is built: if this step rejects, the load ends here with no
  // workspace opened.
  await logStep(logger, 'Reading the configuration', () => models.modelManager.validateConfig());

  // Services and data need each other. The arrow function for "gpkg" breaks the circle, since it
  // looks up `data` when an image is asked for and not while the services are created.
  const services: Services = createServices({
    models,
    backendRestClient: shell.jsonRestClient,
    qaptDataContractNamespace: shell.developmentConfiguration.qaptDataContractNamespace,
    extendedFormatTranslatorRepositoryPatterns: map2dTranslators,
    // Symbols may lie in the databases on the device, which the data room opens.
    extendedImageProviderMap: {
      gpkg: { getImage: (reference) => data.gpkgImageProvider.getImage(reference) },
    },
  });
  // Comes ahead of the workspace and the data, which take its search handle and its recordset
  // patterns.
  const search = createSearch({ models, services });
  const workspace = createWorkspace({
    models,
    services,
    activeSearchHandleMain: search.activeSearchHandleMain,
  });
  const data = createData({
    models,
    services,
    workspace,
    shell,
    lifetime,
    extendedRecordsetFactoryPatterns: search.recordsetFactoryPatterns,
  });
  const modes = await logStep(logger, 'Loading the start mode', () => createModes(models));

  // The map adapter and `connectGestures` must get this same object: the one is built with it, the
  // other puts the listeners on it. With two objects, the listeners would sit where no gesture of
  // the map arrives.
  const gestures = createMapGestures();
  const network = platform.networkConnectionStatusEmitter;
  const container = pageElement('map');
  // The adapter is handed over as a function, so it is not built on this line but when the
  // switching adapter calls for it.
  const map = new SwitchingMapAdapter(models.modelManager, new MapModeDetector(platform.platformProvider), {
    '2D': () =>
      createMapAdapter({ models, services, workspace, data, gestures, network, container, lifetime }),
  });
  // Both calls are awaited in this order, so the position provider and the temporary layers below
  // are created after the map has given its context.
  await logStep(logger, 'Building the map', async () => {
    await map.initMapAdapter();
    await map.getContext();
  });

  // The parameter `document` hides the page's own document here, hence `globalThis`. The
  // configuration is a plain object and sends no events.
  const { backButtonEventStream, claimBackButton } = createBackButton(
    fromEvent(globalThis.document, 'backbutton'),
  );
  const rooms: Rooms = {
    shell,
    models,
    services,
    workspace,
    data,
    search,
    map,
    modes,
    gestures,
    positionProvider: new PositionProvider({ shell, models, workspace }),
    temporaryLayers: createTemporaryLayers({ data, map, lifetime }),
    backButtonEventStream,
    claimBackButton,
    lifetime,
  };
  // Builds nothing yet. The API modules and the caller get this same function, so that both end up
  // with one set of controls.
  const addControls = onFirstUse(lifetime, () => connectControls(rooms, edition, scripts));
  // The controls are asked for only after the API's code has arrived. If that import fails, this
  // path builds none.
  const loadApiModules = async () => (await loadApi()).createApiModules(rooms, await addControls());
  const version = new Version({ appInfo: { version: '16.1.0' }, loadApiModules, lifetime });
  return { webgisApplication: workspace.webgisApplication, addControls, jzt: { version }, offline: data };
}

/** The controls and what the edition adds to them. They find the workspace open, and its first tiles on their way. */
async function connectControls(rooms: Rooms, edition: Edition, scripts: ScriptLoader): Promise<SharedParts> {
  const { shell, modes, gestures, backButtonEventStream, lifetime } = rooms;
  // The shared parts are picked out of the finished controls, so this has to be complete before
  // `shareParts` runs.
  const controls = await createControls(rooms, shell.startSideBarPlugins);
  const shared = shareParts(rooms, controls);

  // An edition without `extend`, or one whose `extend` gives nothing, counts as an empty set of
  // extensions. All the lookups below then fall back to their empty defaults.
  const extensions = await logStep(
    logger,
    'Adding the edition',
    async () => edition.extend?.(rooms, shared) ?? {},
  );
  for (const row of extensions.extendedSideBarPlugins ?? []) shared.sideBarGroup.add(row);
  // The edition's mode controllers travel as one more control. It has no pointer listeners, and
  // `connectGestures` leaves such gaps out.
  const all: Control[] = [
    ...Object.values(controls),
    {
      application: extensions.extendedApplicationModeControllerMap ?? {},
      mapSubmodes: extensions.extendedMapSubmodeControllerManagerProperties ?? {},
    },
  ];
  // All three calls take the same complete list. A control added to it afterwards would miss its
  // gestures.
  connectModes({ modes, controls: all, backButtonEventStream, lifetime });
  connectGestures({ gestures, controls: all, modes, extensions, lifetime });
  prepareControls(all, scripts, lifetime);
  return shared;
}
