/*
 * Puts the app's map into the test browser's page, without the screens around it. The device
 * platform is started once as the module loads, and each map opened later awaits that same
 * promise. Each opening builds its own models, services, workspace and data under a lifetime of
 * its own, and ending that lifetime is how the map is taken away before the next one. Tests drive
 * it through two globals: they call `showMap`, then read `shownMap`.
 */
import { BlobModel, createData } from '../src/data';
import { createBrowserBridge } from '../src/device/browser/browser-bridge';
import { announceDeviceEvents } from '../src/device/browser/page-events';
import { createPlatform } from '../src/device/platform';
import { EmptyGeometry, geometryFactory } from '../src/geo';
import { I18n } from '../src/kernel/i18n';
import { Lifetime } from '../src/kernel/lifetime';
import { createMapGestures } from '../src/map';
import { createMapAdapter } from '../src/map/leaflet';
import { modelsOf } from '../src/model/models.fixture';
import type { ConfigurationDocument } from '../src/model/schema';
import { createServices } from '../src/services';
import { createRestClients } from '../src/startup/rest-clients';
import { createWorkspace } from '../src/workspace/compose';

const bridge = createBrowserBridge(new URL('bridge.js', location.href).href);
const devicePlatform = createPlatform({ lifetime: new Lifetime(), bridge }).ready;
announceDeviceEvents(document, window);
bridge.splashscreen.hide();

/** Opens the starting workspace of a configuration on a map, with nothing else around it. */
export async function openMap(document: ConfigurationDocument, container: HTMLElement) {
  const lifetime = new Lifetime();
  const models = modelsOf(document);
  const services = createServices({
    models,
    // Rejects rather than staying pending, so whatever asks for the backend fails at once.
    backendRestClient: () => Promise.reject(new Error('There is no backend')),
  });
  const workspace = createWorkspace({ models, services, activeSearchHandleMain: { loadModel: () => {} } });
  const platform = await devicePlatform;
  const data = createData({
    models,
    services,
    workspace,
    shell: { platform, ...createRestClients('test-device'), i18nControlsTranslator: new I18n({}) },
    lifetime,
  });
  const gestures = createMapGestures();
  const network = platform.networkConnectionStatusEmitter;
  const inputs = { models, services, workspace, data, gestures, network, container, lifetime };
  const { mapadapter, widget } = await createMapAdapter(inputs);
  // The map adapter has to exist before the application runs. Callers get the map only after it
  // has reported ready, so a test does not act on one that is half open.
  workspace.webgisApplication.run();
  await workspace.webgisApplication.getReadyPromise();
  return {
    ...models,
    ...workspace,
    mapadapter,
    widget,
    data,
    platform,
    BlobModel,
    geo: { EmptyGeometry, geometryFactory },
    eventDispatcher: gestures.extendedMapEventDispatcher,
    lifetime,
  };
}

export type OpenMap = Awaited<ReturnType<typeof openMap>>;

declare global {
  /** Puts the configuration's map into the page, in place of the last one. */
  var showMap: (document: ConfigurationDocument) => Promise<void>;
  var shownMap: OpenMap;
}

globalThis.showMap = async (configuration) => {
  // The old map goes first, since both use the same container. On the first call there is none.
  globalThis.shownMap?.lifetime.end();
  globalThis.shownMap = await openMap(configuration, document.getElementById('map')!);
};
