import { afterEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { createDeferred, nextTask } from '../kernel/promises';
import { createMap, createTextLayer, type LayerSketch, type MapSetting } from './map.fixture';
import type { DisplayStateChange, NoDisplayReason } from './map-adapter';

// Several tests replace the console methods. Left in place, such a spy would swallow the warnings
// of later tests and carry its calls into their counts.
afterEach(() => vi.restoreAllMocks());

/**
 * The one entry of this set on the osm service, which LegendClusterer accepts for EPSG:3857 alone.
 * That is why it has a layer of its own beside the other three, and why it drops out when a test
 * changes to EPSG:4326.
 */
const base: LayerSketch = { id: 'base', service: 'osm' };
const land: LayerSketch = { id: 'land' };
const borders: LayerSketch = { id: 'borders' };
const places: LayerSketch = { id: 'places' };
const world = [base, land, borders, places];

type OpenMap = Awaited<ReturnType<typeof createMap>>;

/**
 * The setting is spread after the entries, so a test that names its own entries replaces the world
 * instead of adding to it. The opening is over on return: a test that must listen to it, or
 * interrupt it, calls createMap and opens the map itself.
 */
async function openMap(setting: Partial<MapSetting> = {}): Promise<OpenMap> {
  const map = await createMap({ entries: world, ...setting });
  await map.open();
  return map;
}

/** Lets everything that is under way come to its end. It counts turns: a busy machine gets little done in a set time. */
async function settle(): Promise<void> {
  // A turn goes through nextTask and then a real setTimeout, so work queued either way moves on.
  // With setTimeout faked and nobody advancing it, this loop would not end; tests that call it
  // therefore leave that timer alone.
  for (let turn = 0; turn < 10; turn++)
    await nextTask().then(() => new Promise((resolve) => setTimeout(resolve)));
}

const reasonOf = async ({ adapter, find }: OpenMap, id: string) => adapter.getNoDisplayReason(await find(id));

describe('a workspace that is opened', () => {
  it('is drawn once, in legend order, entries of one service in one layer', async () => {
    const map = await createMap({ entries: world });
    const changes: DisplayStateChange[] = [];
    // Subscribed before the opening, since the changes of interest are announced during it.
    map.adapter.on('legendentriesdisplaychanged', (_event, change) => changes.push(change));
    await map.open();
    expect(map.widget.prepare).toHaveBeenCalledOnce();
    expect(map.widget.targets).toEqual([
      { center: { latitude: 50, longitude: 15 }, height: 1000, animationTime: 800 },
    ]);
    expect(map.widget.getLayers()).toEqual(['base', 'land+borders+places']);
    expect(changes.at(-1)).toEqual({
      legendEntryIds: ['land', 'borders', 'places'],
      displayed: true,
      noDisplayReason: undefined,
    });
    expect(map.adapter.getLastBroadcastedDisplayStateChange()).toEqual(changes.at(-1));
  });

  it('is drawn once for changes that overlap, where the last of them looks', async () => {
    const map = await createMap({ entries: world });
    // Both the opening and the second camera load fall inside one wrapped change. The targets must
    // be just 5000: a first entry of 1000, the height of a plain opening, would mean that the map
    // was drawn between the two.
    await map.mapCompositionChangeController.wrap(async () => {
      await map.open();
      map.camera.loadModel(await map.getCamera({ height: 5000 }));
    });
    expect(map.widget.targets.map(({ height }) => height)).toEqual([5000]);
  });

  it('keeps the layers of the last one that look the same', async () => {
    const createLayer = vi.fn(createTextLayer);
    const map = await openMap({ layerCreators: [[{}, createLayer]] });
    // Dropping borders leaves base as it was but turns land+borders+places into land+places. That
    // makes three creations: two for the first opening and one for the changed cluster. A fourth
    // would mean that base was made anew instead of handing its layer over.
    await map.open([base, land, places]);
    expect(map.widget.getLayers()).toEqual(['base', 'land+places']);
    expect(createLayer).toHaveBeenCalledTimes(3);
  });

  it('without a camera position leaves the map as it is, and the next one is drawn', async () => {
    const map = await createMap({ entries: world });
    // An empty change completes with no camera loaded, so there is no place to show and the widget
    // must not even be prepared. The opening after it has to work as if nothing had happened.
    await map.mapCompositionChangeController.wrap(() => {});
    expect(map.widget.prepare).not.toHaveBeenCalled();
    await map.open();
    expect(map.widget.getLayers()).toHaveLength(2);
    await map.open([]);
    expect(map.widget.getLayers()).toEqual([]);
  });

  it('fails with its own error, and does not spoil the next one', async () => {
    for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {});
    const map = await createMap({ entries: world });
    // The unknown coordinate system must reject this very call with its own error. The plain
    // opening that follows shows that the failure does not stay behind in a queue or a shared
    // promise.
    await expect(map.open(world, { displayCRS: 'EPSG:9' })).rejects.toThrow('CRSNotFound');
    await map.open();
    expect(map.widget.getLayers()).toHaveLength(2);
  });

  it('is open, and shows what it can, while a service does not answer', async () => {
    const map = await createMap({ entries: [base, { id: 'silent', service: 'wms-silent' }] });
    // A promise that stays pending stands for a service that hangs, which differs from one that
    // fails: there is no error to catch, so nothing but a time limit or a partial answer can get
    // the opening done.
    map.detector.getServiceMetadata.mockReturnValue(new Promise(() => {}));
    vi.useFakeTimers({ toFake: ['setTimeout'] });
    try {
      const opening = map.open();
      await vi.waitFor(() => expect(map.widget.getLayers()).toEqual(['base']));
      // Far beyond the 300 milliseconds of patience in the clusterer, without the test spending
      // that time. If the opening waited for the service itself, the next line would hang.
      await vi.advanceTimersByTimeAsync(5000);
      await opening;
    } finally {
      // Restoring mocks does not bring real timers back, so this is done here even when an
      // expectation above has failed.
      vi.useRealTimers();
    }
    // The grouping from the opening is still waiting for the silent service at this point. An edit
    // must nevertheless be followed, not queued behind it.
    await map.legend.removeLegendEntry('base');
    await vi.waitFor(() => expect(map.widget.getLayers()).toEqual([]));
  });

  it('does not wait for the service of a layer that is off', async () => {
    const map = await createMap({ entries: [base, { id: 'silent', visible: false }] });
    map.detector.getServiceMetadata.mockReturnValue(new Promise(() => {}));
    const opened = vi.fn();
    // Not awaited on purpose: should the opening wait for the hanging service, the expectation on
    // the callback fails with a clear message instead of the whole test running out of time.
    map.open().then(opened);
    await vi.waitFor(() => expect(opened).toHaveBeenCalled());
    expect(map.widget.getLayers()).toEqual(['base']);
  });

  it('shows a map that comes later, too', async () => {
    const { camera, legend, getCamera, ...map } = await openMap();
    const later = await createMap({ entries: world });
    // The models go straight into the legend and camera of the second map, without its own open
    // call. Loading them has to be enough for the map to draw itself.
    later.legend.loadModel(await legend.getModel());
    later.camera.loadModel(await getCamera());
    await settle();
    expect(later.widget.getLayers()).toEqual(map.widget.getLayers());
  });
});

describe('an edit of the legend', () => {
  const group: LayerSketch = { id: 'group', entries: [{ id: 'x', service: 'osm' }, { id: 'y' }] };

  it.each<[what: string, edit: (map: OpenMap) => Promise<unknown>, layers: string[]]>([
    [
      'hides a layer',
      async ({ legend, find }) => legend.setLegendEntryVisibility(await find('borders'), false),
      ['base', 'land', 'places'],
    ],
    [
      'changes the opacity of one',
      async ({ legend, find }) => legend.setLegendEntryOpacity(await find('places'), 0.5),
      ['base', 'land+borders', 'places'],
    ],
    [
      'moves one to the top',
      async ({ legend, find }) => legend.setLegendEntryPosition(await find('base'), 3),
      ['land+borders+places', 'base'],
    ],
    [
      'appends a group',
      async ({ legend, getEntry }) => legend.insertLegendEntry(await getEntry(group)),
      ['base', 'land+borders+places', 'x', 'y'],
    ],
    [
      'puts a group between others',
      async ({ legend, find, getEntry }) =>
        legend.insertLegendEntry(await getEntry(group), await find('land')),
      ['base', 'x', 'y', 'land+borders+places'],
    ],
    [
      'removes a group',
      async ({ legend, getEntry }) => {
        // Put in front of the others and taken out again by the id of the group. Its members x and
        // y must go with it, and the layers of the rest must end as they began.
        await legend.insertLegendEntry(await getEntry(group), 0);
        await legend.removeLegendEntry('group');
      },
      ['base', 'land+borders+places'],
    ],
  ])('%s', async (_what, edit, layers) => {
    const map = await openMap();
    await edit(map);
    await settle();
    // Neighbours are not joined wherever they could be. A hidden borders still stands between land
    // and places, so these stay two layers, whereas an opening without borders gives land+places.
    // An inserted y stays apart from land, because former clusters are kept whole and just the new
    // stretch between them is grouped.
    expect(map.widget.getLayers()).toEqual(layers);
  });

  it('hides a layer for good while it is still being made', async () => {
    // Holds the creator open, so that the edit falls between the start of the layer and its
    // arrival. Without this gate the layer could be finished before the entry is hidden, and the
    // test would prove nothing.
    const slow = createDeferred();
    const createLayer = vi.fn(async (cluster: Parameters<typeof createTextLayer>[0]) => {
      await slow.promise;
      return createTextLayer(cluster);
    });
    const map = await createMap({ entries: [base], layerCreators: [[{}, createLayer]] });
    const opening = map.open();
    await vi.waitFor(() => expect(createLayer).toHaveBeenCalledOnce());
    expect(await reasonOf(map, 'base')).toBe('will-be-displayed-(should-not-occur-after-refresh-completes)');
    // Watched from here on, before the gate opens, so a call could come just from the layer that
    // is late.
    const addLayer = vi.spyOn(map.widget, 'addLayer');
    const hidden = await map.legend.setLegendEntryVisibility(await map.find('base'), false);
    // The edit has to be taken in before the layer arrives. By then its cluster is no longer
    // pending, so the finished layer is to be discarded, not added and taken off again.
    await settle();
    slow.resolve();
    await opening;
    expect(addLayer).not.toHaveBeenCalled();
    await vi.waitFor(() => expect(map.adapter.getNoDisplayReason(hidden)).toBe('cluster-not-visible'));
    // Loading began when the creator was called, but no load event will come for a layer that was
    // dropped. The mark must be cleared by the hiding itself, or the entry would seem to load
    // forever.
    expect(map.adapter.isLegendEntryLoading(hidden)).toBe(false);
  });

  it('tries a layer again that could not be made, wherever the edit was', async () => {
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
    // The single rejection hits base, the first cluster in legend order; later calls reach the
    // real creator.
    const createLayer = vi.fn(createTextLayer).mockRejectedValueOnce(new Error('no tiles today'));
    const map = await createMap({ entries: world, layerCreators: [[{}, createLayer]] });
    const allLoaded = vi.fn();
    map.adapter.on('alllegendentriesloaded', allLoaded);
    await map.open();
    expect(map.widget.getLayers()).toEqual(['land+borders+places']);
    expect(await reasonOf(map, 'base')).toBe('display-failed');
    expect(warn).toHaveBeenCalledWith(expect.anything(), 'no tiles today');
    // A failed layer counts as finished loading. Otherwise one failure would keep back the event
    // for the whole legend.
    expect(allLoaded).toHaveBeenCalled();
    // The edit concerns another entry than the failed one, yet base must come back with it. The
    // cluster of land and borders is new at the same time.
    await map.legend.removeLegendEntry('places');
    await settle();
    expect(map.widget.getLayers()).toEqual(['base', 'land+borders']);
  });
});

describe('a legend entry', () => {
  // Rows with visible false break two rules at once and fix their order: coordinate system,
  // service error and height limits are named before invisibility. Limits are inclusive, so 1000
  // to 1000 holds at height 1000 while 1001 and up does not. In a list of scale ranges one match
  // is enough, but an empty range matches nothing: {} with an upper bound of 999 leaves a scale of
  // 1000 outside, and 999 downwards with 1000 upwards lets it in.
  it.each<[reason: NoDisplayReason | undefined, entry: Partial<LayerSketch>, displayCRS?: string]>([
    [undefined, {}],
    ['cluster-not-visible', { visible: false }],
    ['cluster-does-not-support-crs', { service: 'osm', visible: false }, 'EPSG:4326'],
    ['cluster-service-error', { service: 'wms-broken', visible: false }],
    ['cluster-not-supported-by-map-adapter', { service: 'geoJsonFile' }],
    ['cluster-not-in-height-limits', { heightBounds: { lowerBound: 1001 }, visible: false }],
    [undefined, { heightBounds: { lowerBound: 1000, upperBound: 1000 } }],
    [undefined, { heightBounds: { upperBound: 5000 } }],
    ['cluster-not-in-scale-limits', { scaleBoundsEntries: { entries: [{}, { upperBound: 999 }] } }],
    [undefined, { scaleBoundsEntries: { entries: [{ upperBound: 999 }, { lowerBound: 1000 }] } }],
  ])('is not on the map because of %s: %o', async (reason, entry, displayCRS) => {
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    const map = await createMap({
      entries: [{ id: 'entry', ...entry }, land],
      displayCRS: displayCRS ?? 'EPSG:3857',
      layerCreators: ['osm', 'wms'].map((type) => [{ service: { type: `${type}Service` } }, createTextLayer]),
    });
    // Fails for the one id alone, so land, which every row expects on the map, keeps a working
    // service.
    map.detector.getServiceMetadata.mockImplementation(async (service) => {
      if ((await service.toAsset()).id === 'wms-broken') throw new Error('out of order');
      return {};
    });
    await map.open();
    // Polled, since entries that are switched off are grouped in the background and their reason
    // may come after the opening is done.
    await vi.waitFor(async () => expect(await reasonOf(map, 'entry')).toBe(reason));
    // Searched in the joined text, because the entry may share a layer with land and then does not
    // appear under its own id alone.
    expect(map.widget.getLayers().join().includes('entry')).toBe(reason === undefined);
    expect(map.widget.getLayers().join()).toContain('land');
  });

  it.each<[when: string, bringAbout: (map: OpenMap) => unknown]>([
    ['when the network is back', ({ adapter }) => adapter.retryFailures()],
    ['after a pause', () => vi.advanceTimersByTime(30_000)],
  ])('whose service could not say what it can do comes %s', async (_when, bringAbout) => {
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
    // Just the interval is faked, which is what the row with the pause advances. The timeouts that
    // settle relies on keep running.
    vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
    onTestFinished(() => void vi.useRealTimers());
    const map = await createMap({ entries: world });
    const questions = Object.values(map.detector);
    for (const question of questions) question.mockRejectedValue(new Error('No network'));
    await map.open();
    expect(await reasonOf(map, 'land')).toBe('cluster-service-error');

    // Forgets the warnings of the opening. The first retry still meets a dead network, and it must
    // neither change the reason nor log the same trouble again.
    warn.mockClear();
    await bringAbout(map);
    await settle();
    expect([await reasonOf(map, 'land'), warn.mock.calls]).toEqual(['cluster-service-error', []]);

    // Takes the rejections back, so the second retry is the first one that can succeed. Doing the
    // same step twice separates trying again from getting an answer.
    for (const question of questions) question.mockReset();
    await bringAbout(map);
    await expect.poll(map.widget.getLayers).toEqual(['base', 'land+borders+places']);
    expect(await reasonOf(map, 'land')).toBeUndefined();
  });

  it('is marked while its layer lacks what it shall show, and stays on the map', async () => {
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
    const map = await openMap({ entries: [base, land] });
    const changes: DisplayStateChange[] = [];
    map.adapter.on('legendentriesdisplaychanged', (_event, change) => changes.push(change));
    const listener = map.widget.layers.get('land')!.listener!;
    // Reported twice, as is the recovery below. Two changes and one warning in all show that a
    // repeated report is not announced or logged again. Meanwhile the layer remains on the widget:
    // the entry is marked, not removed.
    for (const _ of [1, 2]) listener.onFailure({ error: new Error('no answer') });
    const entry = await map.find('land');
    expect(map.adapter.getNoDisplayDetail(entry)).toBe('no answer');
    expect(map.adapter.isLegendEntryLoading(entry)).toBe(false);
    expect(map.widget.getLayers()).toEqual(['base', 'land']);
    for (const _ of [1, 2]) listener.onRecovery();
    await settle();
    // The second change may also carry an undefined reason, since toEqual does not tell that from
    // an absent one.
    expect(changes).toEqual([
      { legendEntryIds: ['land'], displayed: false, noDisplayReason: 'load-failed', detail: 'no answer' },
      { legendEntryIds: ['land'], displayed: true },
    ]);
    expect(warn).toHaveBeenCalledOnce();
  });

  it('is asked for alone from then on when a picture that it shared was refused', async () => {
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    const map = await openMap();
    // A refusal of the shared picture does not say which entry caused it, so the three are split
    // up. Opening the workspace again must not join them, or the same refusal would come back.
    map.widget.layers.get('land+borders+places')!.listener!.onFailure({ error: 'no', isRefusal: true });
    const alone = ['base', 'land', 'borders', 'places'];
    await vi.waitFor(() => expect(map.widget.getLayers()).toEqual(alone));
    await map.open();
    await settle();
    expect(map.widget.getLayers()).toEqual(alone);
  });

  it('is shown in its place while the layers before it are still being made', async () => {
    const slow = createDeferred();
    const map = await createMap({
      entries: world,
      layerCreators: [
        [{ service: { type: 'osmService' } }, (cluster) => slow.promise.then(() => createTextLayer(cluster))],
        [{}, createTextLayer],
      ],
    });
    const opening = map.open();
    await vi.waitFor(() => expect(map.widget.getLayers()).toEqual(['land+borders+places']));
    slow.resolve();
    await opening;
    await vi.waitFor(() => expect(map.widget.getLayers()).toEqual(['base', 'land+borders+places']));
  });

  it('is loading from the making of its layer until the layer has loaded', async () => {
    const map = await openMap({ entries: [base, land] });
    const events: unknown[] = [];
    // Subscribed after the opening, so the start of loading is not in the list. The layers are on
    // the widget but have not reported yet. With base and land reporting in turn, the event for
    // all comes once, after the last id has gone.
    for (const event of ['legendentryloading', 'legendentryload', 'alllegendentriesloaded'] as const) {
      map.adapter.on(event, (_event, ids) => events.push([event, ids]));
    }
    const entry = await map.find('base');
    expect(map.adapter.isLegendEntryLoading(entry)).toBe(true);
    for (const { listener } of map.widget.layers.values()) listener!.onLoad();
    await settle();
    expect(map.adapter.isLegendEntryLoading(entry)).toBe(false);
    expect(events).toEqual([
      ['legendentryload', ['base']],
      ['legendentryload', ['land']],
      ['alllegendentriesloaded', undefined],
    ]);
  });
});

describe('the camera', () => {
  it('follows whoever moves it, also to a box', async () => {
    const map = await openMap();
    await map.camera.setCameraPosition({ latitude: 48, longitude: 2, height: 700 }, 'api');
    await settle();
    expect(map.widget.targets.at(-1)).toMatchObject({ center: { latitude: 48, longitude: 2 }, height: 700 });
    const corner = (...coordinates: number[]) => ({ type: 'point', crs: 'EPSG:4326', coordinates });
    // Coordinates in EPSG:4326 put latitude first: the lower corner (10, 20) is south 10 and west
    // 20. Axes read the wrong way round would swap the sides of the expected box.
    const bbox = { envelope: { lowerCorner: corner(10, 20), upperCorner: corner(30, 40) } };
    map.camera.loadModel(await map.getCamera({ bbox, animationTime: 400 }));
    await settle();
    const { box, animationTime } = map.widget.targets.at(-1)!;
    expect(box).toEqual({ south: 10, west: 20, north: 30, east: 40 });
    expect(animationTime).toBe(400);
  });

  it('goes to the last of many places that are asked for at once, and to no other', async () => {
    const { camera, widget } = await openMap();
    // The whole list is compared: 50 comes from the opening and 30 from the last request. A stop
    // at 10 or 20 would show up as a further target.
    await Promise.all([10, 20, 30].map((latitude) => camera.setCameraPosition({ latitude, longitude: 5 })));
    await expect.poll(() => widget.targets.map(({ center }) => center.latitude)).toEqual([50, 30]);
  });

  it('learns of each move by hand once, without an echo', async () => {
    const map = await openMap();
    const contexts: unknown[] = [];
    map.camera.on('cameraPositionChanged', (_event, { context }) => contexts.push(context));
    // The widget gets its new view before it reports the move, as the adapter reads centre and
    // reach in answer to that event.
    map.widget.getCenter = () => ({ latitude: 51, longitude: 16 });
    map.widget.reach = { height: 2000, scale: 1000 };
    map.widget.tell('moved', undefined);
    await settle();
    // The adapter names itself as the context of the change, which tells its own moves from those
    // of others. The single target, left from the opening, shows that the position was not sent
    // back to the widget.
    expect(contexts).toEqual([map.adapter]);
    expect(map.widget.targets).toHaveLength(1);
    const position = await map.camera.getCameraPosition();
    expect((await position.getGeoPosition()).getCoords()).toEqual([51, 16]);
    expect(await position.getHeight()).toBe(2000);
  });

  it('gives a viewport handle the view after its own moves and after those by hand', async () => {
    const views: unknown[] = [];
    const map = await openMap({
      mapViewportHandle: { loadModel: async (view) => views.push(view.getCoords()) },
    });
    await expect.poll(() => views).toHaveLength(1);
    map.widget.getBounds = () => ({ west: 10, south: 45, east: 20, north: 50 });
    map.widget.tell('moved', undefined);
    // The first view belongs to the opening and is skipped. The one after it lists west, south,
    // east and north.
    await expect.poll(() => views.slice(1)).toEqual([[10, 45, 20, 50]]);
  });

  it('shows and hides layers at their limits, without grouping the legend again', async () => {
    const limited = { id: 'near', heightBounds: { upperBound: 2000 } };
    // Alternating opacities keep neighbours from sharing a layer, so 50 entries make 50 layers and
    // the limited one makes 51. The upper bound is inclusive: it is there at 2000 and gone at
    // 2001.
    const others = Array.from({ length: 50 }, (_, index) => ({
      id: `${index}`,
      opacity: index % 2 ? 1 : 0.5,
    }));
    const map = await openMap({ entries: [limited, ...others] });
    const readLegend = vi.spyOn(map.legend, 'getFlattenedLegendEntries');
    const moveTo = async (height: number) => {
      map.widget.reach = { height, scale: 1000 };
      map.widget.tell('moved', undefined);
      await settle();
      return map.widget.getLayers().length;
    };
    expect(await moveTo(2000)).toBe(51);
    expect(await moveTo(2001)).toBe(50);
    expect(await moveTo(2000)).toBe(51);
    // Clusters do not depend on the camera, so crossing a limit must work with those at hand.
    // Reading the legend here would mean regrouping it with each move.
    expect(readLegend).not.toHaveBeenCalled();
  });

  it('brings another map for another coordinate system, with what fits there', async () => {
    const map = await openMap();
    const removed: unknown[] = [];
    map.adapter.on('layerRemoved', (_event, layer) => removed.push(layer));
    await map.camera.setDisplayCRS({ base: 'EPSG:4326', fixedAxes: 'enu' });
    await settle();
    expect(map.widget.prepare).toHaveBeenCalledTimes(2);
    expect(removed).toEqual(['base', 'land+borders+places']);
    expect(map.widget.getLayers()).toEqual(['land+borders+places']);
    expect(map.adapter.getCurrentDisplayCrs()).toEqual({ base: 'EPSG:4326', fixedAxes: 'enu' });
    // A move within the same coordinate system must do with the map that is there, hence still two
    // preparations.
    await map.camera.setCameraPosition({ latitude: 1, longitude: 2 });
    await settle();
    expect(map.widget.prepare).toHaveBeenCalledTimes(2);
  });

  it('makes no layer for the former system when a service answers while the new map moves into place', async () => {
    const creator = vi.fn(createTextLayer);
    const map = await createMap({ entries: [land], layerCreators: [[{}, creator]] });
    // Two gates put the events in the order under test: the service answers after the change of
    // system has begun but before the new map is in place.
    const [answer, arrival] = [createDeferred<boolean>(), createDeferred<void>()];
    // Both systems get this same promise, so one answer releases the grouping for the former and
    // for the new one.
    map.detector.verifyIfLayerSupportsCrs.mockReturnValue(answer.promise);
    await map.open();
    const moveCamera = vi.spyOn(map.widget, 'moveCamera').mockReturnValue(arrival.promise);
    await map.camera.setDisplayCRS('EPSG:4326');
    await vi.waitFor(() => expect(moveCamera).toHaveBeenCalled());
    answer.resolve(true);
    // Time for the outdated grouping to make a layer if it were still followed. The creator must
    // in the end have been called once, with EPSG:4326.
    await settle();
    arrival.resolve();
    await vi.waitFor(() => expect(map.widget.getLayers()).toEqual(['land']));
    expect(creator.mock.calls.map(([cluster]) => cluster.crs.getCode())).toEqual(['EPSG:4326']);
  });

  it('moves nothing any more when the context has ended, which ends all layers', async () => {
    const map = await openMap();
    map.lifetime.end();
    expect(map.widget.getLayers()).toEqual([]);
    // Changes after the end still go through the camera and the legend, but the adapter must no
    // longer listen: no second preparation and no layer that returns.
    await map.camera.setDisplayCRS('EPSG:4326');
    await map.legend.removeLegendEntry('base');
    await settle();
    expect(map.widget.prepare).toHaveBeenCalledOnce();
    expect(map.widget.getLayers()).toEqual([]);
  });
});

describe('the view', () => {
  it('is told in the order of axes that each question names', async () => {
    const { adapter } = await openMap({ displayCRS: 'EPSG:4326' });
    // The same view in two orders: longitude first here, as west 0, south 45, east 90, north 60,
    // and latitude first in the display CRS below. EPSG:4326 is chosen because a swap shows at
    // once in its degrees.
    expect(await adapter.getBoundingBox()).toEqual([0, 45, 90, 60]);
    expect(await adapter.getBoundingBoxInDisplayCrs()).toEqual([45, 0, 60, 90]);
    expect((await adapter.getBoundingBoxGeometry()).getCoords()).toEqual([0, 45, 90, 60]);
    expect((await adapter.getBoundingBoxPolygon()).getCoords()[0]![1]).toEqual([0, 60]);
    expect((await adapter.getCenter()).getCoords()).toEqual([50, 15]);
    const pixel = { x: 100, y: 50 };
    expect(await adapter.getPositionForScreenCoordinates(pixel)).toEqual({ longitude: 10, latitude: 55 });
    const position = await adapter.getPositionForScreenCoordinatesInDisplayCrs(pixel);
    expect(position.getCoords()).toEqual([55, 10]);
    expect(await adapter.getScreenCoordinatesForPosition(position)).toEqual(pixel);
  });

  it('goes on past the date line in the display CRS', async () => {
    const { adapter, widget } = await openMap({ displayCRS: 'EPSG:3857' });
    // EPSG:3857 ends at about 20.04 million metres, so an east of 21 million lies past the date
    // line, at 188.6 degrees. The box must come back unchanged: wrapping it would put the east to
    // the west of the west.
    const view = [19e6, 0, 21e6, 1e6] as const;
    Object.assign(widget, {
      getPlaneBounds: () => view,
      getBounds: () => ({ west: 170.7, south: 0, east: 188.6, north: 8.9 }),
    });
    expect(await adapter.getBoundingBoxInDisplayCrs()).toEqual(view);
  });

  it('cannot be told before there is one', async () => {
    const map = await createMap({ entries: world });
    const answered = vi.fn();
    // Asked before anything is open, the question stays pending instead of failing. Awaiting it
    // here would block the test, so a callback notes the answer.
    map.adapter.getBoundingBoxInDisplayCrs().then(answered);
    await settle();
    expect(answered).not.toHaveBeenCalled();
    await map.open();
    await vi.waitFor(() => expect(answered).toHaveBeenCalled());
  });

  it('is still told in zoom levels, with a warning', async () => {
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
    const { adapter, widget } = await openMap();
    expect(await adapter.getZoomLevels()).toEqual([0, 19]);
    expect(await adapter.setZoomLevels([3, 9])).toEqual([3, 9]);
    expect(widget.setZoomLevels).toHaveBeenCalledWith([3, 9]);
    expect(await adapter.getCurrentZoomLevel()).toBe(5);
    // The text is the second argument of a logged warning. One is expected for each of the three
    // calls, in the order they were made.
    expect(warn.mock.calls.map(([, text]) => text)).toEqual(
      ['getZoomLevels', 'setZoomLevels', 'getCurrentZoomLevel'].map(
        (name) =>
          `[DEPRECATED] Method ${name} is deprecated and WILL BE REMOVED in future version. Don't use it.`,
      ),
    );
  });

  it('tells a tap by its place in the display CRS, the east first', async () => {
    const { widget, eventDispatcher } = await openMap({ displayCRS: 'EPSG:4326' });
    const taps: unknown[] = [];
    // One click of the widget is passed on under three names. Listening to hold as well shows that
    // it is not among them.
    for (const type of ['click', 'tap', 'singleclick', 'hold'] as const) {
      eventDispatcher.addEventListener(type, ({ position, feature }) => {
        taps.push([type, position.getCoords()]);
        expect(feature.getGeometry()).toBe(position);
      });
    }
    widget.tell('pointer', { type: 'click', position: { latitude: 50, longitude: 15 } });
    await vi.waitFor(() => expect(taps).toHaveLength(3));
    // Longitude comes first here although the display CRS puts latitude first, so 50 north and 15
    // east arrive as [15, 50].
    expect(taps).toEqual(['click', 'tap', 'singleclick'].map((type) => [type, [15, 50]]));
  });
});

it('collects what the displayed layers know of a place, in legend order', async () => {
  // Answers with the position it was given, so the result shows that the argument came through.
  // The base layer has no preparator and must be passed over without leaving a gap in the list.
  const prepare = vi.fn((_adapter, position) => Promise.resolve([position, 'answer']));
  const map = await openMap({
    entries: [base, land],
    layerCreators: [
      [{ service: { type: 'osmService' } }, createTextLayer],
      [
        {},
        async () => ({
          displayed: true,
          layer: 'l',
          type: 'wms',
          featureInfoHelperDataPreparator: { prepare },
        }),
      ],
    ],
  });
  expect(await map.adapter.getFeatureInfoHelperDataAtPoint('p' as never, 'f' as never, 'o' as never)).toEqual(
    ['p', 'answer'],
  );
  expect(prepare).toHaveBeenCalledWith(map.adapter, 'p', 'f', 'o');
});

it('ends a vector layer before the same entry gets its next one', async () => {
  const calls: string[] = [];
  // Writes down each call, since what matters is the order of making and ending, not the layers
  // themselves.
  const featureLayers = {
    getItem: async (entry: { getId(): string | undefined }) => {
      calls.push(`get ${entry.getId()}`);
      return entry.getId()!;
    },
    disposeItem: async (entry: { getId(): string | undefined }) => calls.push(`dispose ${entry.getId()}`),
  };
  const map = await openMap({
    entries: [{ id: 'roads', service: 'wfs' }],
    featureLayers,
    layerCreators: [
      [
        {},
        async (cluster) => {
          const [legendEntryModel] = cluster.getLegendEntries();
          const layer = await featureLayers.getItem(legendEntryModel!);
          return { displayed: true, layer, type: 'wfs', legendEntryModel };
        },
      ],
    ],
  });
  await map.camera.setDisplayCRS('EPSG:4326');
  await settle();
  const drawing = await map.adapter.addTemporaryFeatureLayer(await map.getEntry({ id: 'drawing' }), 7);
  expect(map.widget.layers.get('drawing')?.priority).toBe(7);
  await map.adapter.removeLayer(drawing);
  expect(map.widget.getLayers()).toEqual(['roads']);
  // The roads layer is ended before it is fetched for the new system. Both calls name the same
  // entry, so with the order reversed the ending could hit the layer just made. The temporary
  // drawing goes through the same pair of calls and leaves roads alone.
  expect(calls).toEqual(['get roads', 'dispose roads', 'get roads', 'get drawing', 'dispose drawing']);
});
