/*
 * Runs the composed workspace on sample documents and watches it from outside, through the events
 * of its handles and of the change controller. The first group opens a configuration through the
 * application object, with good and with broken documents. The second gives the workspace handle
 * one workspace while another is still loading. The last takes the change controller alone and
 * overlaps two changes. Where order matters, listeners write into one shared list, which is then
 * compared as a whole.
 */
import { describe, expect, it, vi } from 'vitest';
import { createDeferred, nextTask } from '../kernel/promises';
import type { SearchModel } from '../model/application/searches';
import { modelsOf } from '../model/models.fixture';
import { sampleConfiguration } from '../model/sample';
import type { Sample } from '../model/sample/document';
import { createWorkspace } from './compose';
import { MapCompositionChangeController } from './map-composition-change';

/**
 * The changes replace whole top-level parts of the sample: a list of legends given here is the
 * complete list, not an addition.
 */
function openSample(changes: Partial<Sample>) {
  const document = { ...sampleConfiguration('https://maps.example'), ...changes };
  const models = modelsOf(document);
  const services = {
    capabilitiesDetectorFactory: { create: vi.fn() },
    hereCapabilitiesDetector: { verifyIfLayerIsInDarkMode: vi.fn() },
    wmsQuobeCapabilitiesDetector: {
      // The thumbnail test finds these numbers again in its address, as BBOX=0,0,446,288.
      getLayerFootprint: async () => ({ bbox: { minx: 0, miny: 0, maxx: 446, maxy: 288 } }),
    },
  } as never;
  const events: string[] = [];
  const record = (event: string): number => events.push(event);
  // Records at the moment of the call, whereas the real handles announce their change themselves.
  const activeSearchHandleMain = {
    loadModel: vi.fn((_search: SearchModel) => record('search')),
  };
  // Nothing opens before run is called, so listeners added after this line still hear the first
  // event.
  const workspace = createWorkspace({ models, services, activeSearchHandleMain });
  workspace.activeLegendHandleMain.on('legendChanged', record);
  workspace.activeCameraPositionHandleMain.on('cameraPositionChanged', record);
  workspace.activeWorkspaceHandleMain.on('workspaceChanged', record);
  workspace.mapCompositionChangeController.on('mapCompositionChangeBegin', record);
  workspace.mapCompositionChangeController.on('mapCompositionChangeEnd', record);
  return { ...workspace, models, activeSearchHandleMain, events };
}

describe('a configuration load', () => {
  it('opens the starting workspace in one change of the map', async () => {
    const context = openSample({ startingWorkspaceId: 'harbour' });
    const { webgisApplication, activeLegendHandleMain, activeSearchHandleMain, events } = context;
    // Before run there is no promise to hand out, and the call throws at once instead of
    // rejecting.
    expect(() => webgisApplication.getReadyPromise()).toThrow('No ready promise pending yet.');
    webgisApplication.run();
    const workspaces = await webgisApplication.getWorkspaces();
    expect(workspaces.map((workspace) => workspace.getId())).toEqual(['world', 'harbour']);
    expect(webgisApplication.getAppName()).toBe('Harbour inspection');
    // The legend is asked to load before the search, but the search double records inside the call
    // and so comes first. The workspace is announced last because its handle does so only after
    // the wrapped change has ended.
    expect(events).toEqual([
      'mapCompositionChangeBegin',
      'search',
      'legendChanged',
      'cameraPositionChanged',
      'mapCompositionChangeEnd',
      'workspaceChanged',
    ]);
    expect(await activeLegendHandleMain.getFlattenedLegendEntries()).toHaveLength(14);
    const [search] = activeSearchHandleMain.loadModel.mock.calls[0]!;
    expect((await search.getSearchables()).map((each) => each.getId())).toEqual([
      'hydrants',
      'stored-hydrants',
    ]);
    expect((await context.currentCrsProvider.getCurrentDisplayCrs()).getCode()).toBe('EPSG:3857');
  });

  it('knows the imported picture that heads its legend, and where its thumbnail is', async () => {
    const picture = {
      type: 'wmsQuobeLayer',
      layerName: 'scene',
      service: { type: 'wmsQuobeService', url: 'https://i.example/wms' },
      localFileInfo: { fullName: '/photos/scene.jp2' },
    };
    // The entry has the only dataset in the only legend, so the picture found can be no other.
    const entries = [{ id: 'scene', dataset: { id: 'scene', sources: [picture] } }];
    const { webgisApplication, activeLoadedImagePicker, stowbinHelper } = openSample({
      legends: [{ id: 'world', name: 'World', entries } as never],
    });
    webgisApplication.run();
    await webgisApplication.getReadyPromise();
    expect(await activeLoadedImagePicker.getActiveLoadedImagePath()).toBe('/photos/scene.jp2');
    const dataset = await (await activeLoadedImagePicker.getActiveLoadedImage()).getDataset();
    expect(await stowbinHelper.getThumbnailUrl(dataset)).toMatch(/&LAYERS=scene&.*&BBOX=0,0,446,288$/);
  });

  // The legend itself is found here; it fails when its members are made, which happens before any
  // handle is loaded.
  const broken = { id: 'world', name: 'World', entries: ['no entry'] } as never;
  it.each<[what: string, changes: Partial<Sample>, message: string]>([
    ['legend', { legends: [] }, 'Asset with provided id was not found (world).'],
    ['member of its legend', { legends: [broken] }, 'Unknown asset type: legendEntry'],
    ['camera position', { cameraPositions: [] }, 'Asset with provided id was not found (europe).'],
  ])('fails when the workspace lacks a %s, and leaves nothing half open', async (_what, changes, message) => {
    vi.spyOn(console, 'error').mockImplementation(() => {});
    const { webgisApplication, mapCompositionChangeController, events } = openSample(changes);
    webgisApplication.run();
    await expect(webgisApplication.getReadyPromise()).rejects.toThrow(message);
    // The change is closed although it failed, and no handle has announced anything in between:
    // all loads are prepared before the first one runs.
    expect(events).toEqual(['mapCompositionChangeBegin', 'mapCompositionChangeEnd']);
    expect(mapCompositionChangeController.isChanging()).toBe(false);
  });
});

describe('workspaces that overtake each other', () => {
  it.each([
    ['late', (arrive: () => void) => arrive()],
    ['never', () => {}],
  ])('the one given last is current, whole, when the legend of the first comes %s', async (_when, end) => {
    const { activeWorkspaceHandleMain: handle, activeLegendHandleMain, models, ...context } = openSample({});
    const slow = await models.modelManager.getModel('workspace', 'world');
    const last = await models.modelManager.getModel('workspace', 'harbour');
    const legends = createDeferred<Awaited<ReturnType<typeof slow.getActiveLegends>>>();
    // The real legends are fetched before the method is replaced, since the late case still has to
    // deliver them.
    const slowLegends = await slow.getActiveLegends();
    slow.getActiveLegends = () => legends.promise;
    // Not awaited: it waits for its legends while the next workspace is given.
    const first = handle.setWorkspace(slow);
    await handle.setWorkspace(last);
    // False only if the first change has ended too. The second one releases it on starting,
    // without waiting for the legends.
    expect(context.mapCompositionChangeController.isChanging()).toBe(false);
    end(() => legends.resolve(slowLegends));
    await first;
    // Gives legends that arrive late the time to be loaded, which would show in the checks below.
    await nextTask();
    expect(await handle.getWorkspace()).toBe(last);
    expect(await activeLegendHandleMain.getFlattenedLegendEntries()).toHaveLength(14);
    // One event of each kind: the overtaken workspace reached no handle and was not announced.
    expect(context.events.filter((event) => event.endsWith('Changed'))).toEqual([
      'legendChanged',
      'cameraPositionChanged',
      'workspaceChanged',
    ]);

    // The handle takes the new workspace as current before loading it, so after the failure it
    // must go back to the last one it loaded.
    slow.getActiveLegends = () => Promise.reject(new Error('no legend'));
    await expect(handle.setWorkspace(slow)).rejects.toThrow('no legend');
    expect(await handle.getWorkspace()).toBe(last);
  });
});

describe('a change of the map composition', () => {
  it('lasts until the last of the overlapping ones is closed', async () => {
    const controller = new MapCompositionChangeController();
    const states: [string, boolean][] = [];
    // The cut removes "mapCompositionChange", 20 characters, and leaves "Begin" or "End".
    const record = (event: string): number => states.push([event.slice(20), controller.isChanging()]);
    controller.on('mapCompositionChangeBegin', record);
    controller.on('mapCompositionChangeEnd', record);
    let finish = (): void => {};
    const long = controller.wrap(() => new Promise<void>((resolve) => (finish = resolve)));
    // A batch may also answer with a list of promises. One that rejects makes the wrap reject, but
    // its change is still closed.
    await expect(controller.wrap(() => [Promise.reject(new Error('no legend'))])).rejects.toThrow(
      'no legend',
    );
    finish();
    await long;
    // The failed change ends first, while the long one is open, hence true; at the second end
    // nothing is left open.
    expect(states).toEqual([
      ['Begin', false],
      ['Begin', false],
      ['End', true],
      ['End', false],
    ]);
    expect(() => controller.wrap(5 as never)).toThrow('InvalidArgument: Invalid changesBatch provided');
  });
});
