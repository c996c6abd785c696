import { EventDispatcher } from '../src/kernel/events';
import { Lifetime } from '../src/kernel/lifetime';
import { createMapAdapter } from '../src/map/leaflet';
import { createModels } from '../src/model/models';
import type { ConfigurationDocument } from '../src/model/schema';
import { createServices } from '../src/services';
import { createWorkspace } from '../src/workspace/compose';

const noSearch = { create: () => ({}) };

/** Opens the starting workspace of a configuration on a map, with nothing else around it. */
export async function openMap(document: ConfigurationDocument, container: HTMLElement) {
  const lifetime = new Lifetime();
  const models = createModels({
    assetsProvider: [() => document],
    extendedModelMangerConfigProperties: { search: noSearch, searchable: noSearch },
  });
  const services = createServices({
    models,
    backendRestClient: () => Promise.reject(new Error('There is no backend')),
  });
  const workspace = createWorkspace({ models, services, activeSearchHandleMain: { loadModel: () => {} } });
  const eventDispatcher = new EventDispatcher();
  const inputs = { ...models, ...services, ...workspace, container, eventDispatcher, lifetime };
  const { mapadapter, widget } = await createMapAdapter(inputs);
  workspace.webgisApplication.run();
  await workspace.webgisApplication.getReadyPromise();
  return { ...models, ...workspace, mapadapter, widget, eventDispatcher, lifetime };
}

export type OpenMap = Awaited<ReturnType<typeof openMap>>;

declare global {
  /** Puts the configuration's map into the page, in place of the last one. */
  var showMap: (document: ConfigurationDocument) => Promise<void>;
  var shownMap: OpenMap;
}

globalThis.showMap = async (configuration) => {
  globalThis.shownMap?.lifetime.end();
  globalThis.shownMap = await openMap(configuration, document.getElementById('map')!);
};
