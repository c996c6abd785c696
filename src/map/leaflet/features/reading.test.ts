/*
 * Tests how a feature layer on a Leaflet map reads its features, draws them and reports its state.
 * A test opens a map, adds a layer and moves the view; nextRead hands over a pending read, and
 * answer replies to it with features or an error. The results are checked in the ids, the shapes,
 * the painted colours and the list of things told. The order of these steps matters, since a read
 * carries the box of the view it was asked for.
 */
import type L from 'leaflet';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { FeatureChunk, type FeatureSetChangeHandle } from '../../../data';
import { Feature, Point } from '../../../geo';
import { mapCrs } from '../../../geo/crs.fixture';
import { Turns } from '../../../kernel/turns';
import type { Map2DFeatureLayer } from './feature-layer';
import { openMap, pointOf } from './layers.fixture';

// The spies sit on shared objects such as Turns.prototype and console, so without this they would
// last into the next test.
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

// Features are matched by id. Of the two copies of b in one answer the later, copy 2, is kept, but
// copy 3 in the next answer does not replace it. So a goes, c comes and b stays as it was.
it('changes only the difference, and reads only when the view leaves what was read', async () => {
  const map = await openMap();
  const towns = await map.addLayer('towns');
  await towns.answer([pointOf('a'), pointOf('b', { copy: 1 }), pointOf('b', { copy: 2 })]);
  const [, shapeOfB] = map.getShapes();
  map.pan(10);
  await towns.answer([pointOf('b', { copy: 3 }), pointOf('c')]);
  const features = await map.featuresProvider.filterFeaturesByPredicate(towns.moniker);
  expect(features.map((each) => [each.getId(), each.getProperties().copy])).toEqual([
    ['b', 2],
    ['c', undefined],
  ]);
  expect(map.getShapes()).toEqual([shapeOfB, expect.anything()]);

  const loading = vi.fn();
  // Listens only from here, so the reads before are not counted. The zoom must start none; the two
  // calls expected at the end come from the reload and the pan after it.
  towns.shown.layer.on('loading', loading);
  map.widget.getMap().zoomIn(1, { animate: false });
  expect(loading).not.toHaveBeenCalled();
  // A reload keeps only the smaller view, so the larger one no longer counts as read.
  map.mapadapter.reload();
  await towns.answer([]);
  map.pan(10);
  expect(loading).toHaveBeenCalledTimes(2);
});

describe('a read that takes many turns', () => {
  const places = Array.from({ length: 250 }, (_, n) => [52, 18 + n / 100]);
  const points = places.map((place, n) => pointOf(`p${n}`, {}, place));

  /** A layer with one old feature, whose every step waits for a frame and then calls the function. */
  async function openSlowLayer(betweenTurns: (map: Awaited<ReturnType<typeof openMap>>) => unknown) {
    const map = await openMap();
    const towns = await map.addLayer('towns');
    await towns.answer([pointOf('old', {}, [53, 19])]);
    await map.expectColor([53, 19], '#0000ff');
    // Kept before the spy takes its place, since the replacement still calls it. The old feature
    // has been read by then, at full speed.
    const { next } = Turns.prototype;
    // The read is told that its turn is over whenever it asks, so it pauses however fast the
    // machine is.
    vi.spyOn(Turns.prototype, 'isOver').mockReturnValue(true);
    vi.spyOn(Turns.prototype, 'next').mockImplementation(async function (this: Turns) {
      await new Promise(requestAnimationFrame);
      await betweenTurns(map);
      return next.call(this);
    });
    map.mapadapter.reload();
    return { map, towns };
  }

  it('is painted as a whole', async () => {
    // Sets drop repeats: a single entry in seen means that no turn showed a mixture, while several
    // counts prove that shapes were changing meanwhile, out of sight.
    const seen = new Set<string>();
    const counts = new Set<number>();
    const { map, towns } = await openSlowLayer(({ colorAt, getShapes }) => {
      seen.add(`old: ${colorAt([53, 19])}, new: ${colorAt(places[0]!)}`);
      counts.add(getShapes().length);
    });
    await towns.answer(points);
    expect(counts.size).toBeGreaterThan(3);
    expect([...seen]).toEqual(['old: #0000ff, new: undefined']);
    await map.expectColor([53, 19], undefined);
    for (const place of [places[0]!, places.at(-1)!]) await map.expectColor(place, '#0000ff');
  });

  it('stops when it is superseded, and leaves nothing behind the next one', async () => {
    const error = vi.spyOn(console, 'error');
    const added = vi.fn();
    // The old feature makes one shape, so a second means that the new answer is partly in, and the
    // reload supersedes it there.
    const { map, towns } = await openSlowLayer(({ getShapes, mapadapter }) => {
      if (getShapes().length > 1) mapadapter.reload();
    });
    map.widget.getMap().on('layeradd', added);
    const superseded = towns.answer(points, await map.nextRead());
    await towns.answer([points[1]!, points[249]!]);
    await superseded;
    expect(await towns.getIds()).toEqual(['p1', 'p249']);
    // Fewer than 125 additions for 250 points show that the first read stopped early and was not
    // merely cleared away afterwards.
    expect(added.mock.calls.length).toBeLessThan(points.length / 2);
    await map.expectColor(places[249]!, '#0000ff');
    await map.expectColor(places[15]!, undefined);
    expect(error).not.toHaveBeenCalled();
  });
});

// The edges of a projected view bend, so its northernmost place need not be a corner. The middle
// of the upper edge is therefore tested too.
it('asks for the whole edge of a projected view', async () => {
  const map = await openMap('EPSG:3035');
  await map.addLayer('towns');
  const [south, west, north, east] = (await map.nextRead()).box as [number, number, number, number];
  for (const pixel of [
    [0, 0],
    [400, 0],
    [0, 400],
    [400, 400],
    [200, 0],
  ] as const) {
    const { lat, lng } = map.widget.getMap().containerPointToLatLng([...pixel]);
    // The smallest distance to a side of the box turns negative outside it: half a degree too far
    // north gives -0.5. A thousandth of a degree is allowed for rounding.
    expect(Math.min(lat - south, north - lat, lng - west, east - lng)).toBeGreaterThan(-0.001);
  }
  expect(north - south).toBeLessThan(20);
});

it('draws features that come in other coordinate systems at their places', async () => {
  const map = await openMap();
  const towns = await map.addLayer('towns');
  // The first point has its easting in front: 500,000 m lies on the central meridian of that
  // system, 19 degrees east. The second has its east axis first, so [20, 53] means latitude 53,
  // longitude 20.
  await towns.answer([
    new Feature(new Point(mapCrs('EPSG:2180'), [500_000, 459_309]), {}, 'grid'),
    new Feature(new Point(mapCrs('EPSG:4326', 'enu'), [20, 53]), {}, 'east first'),
  ]);
  await map.expectColor([52, 19], '#0000ff');
  await map.expectColor([53, 20], '#0000ff');
});

it('ends a read when the next one begins, and when the layer leaves', async () => {
  const map = await openMap();
  const towns = await map.addLayer('towns');
  const first = await map.nextRead();
  first.subscriber.next(pointOf('early'));
  // Far enough to end the running read, unlike the short pans of the next test, which let it run
  // on.
  map.pan(300);
  await towns.answer([pointOf('late')]);
  expect(first.subscriber.closed).toBe(true);
  expect(await towns.getIds()).toEqual(['late']);
  expect(towns.told).toEqual(['recovery', 'load']);

  map.pan(10);
  const last = await map.nextRead();
  await map.mapadapter.removeLayer(towns.shown);
  expect(last.subscriber.closed).toBe(true);
  expect(map.getShapes()).toEqual([]);
});

it('lets a read run on while its box covers most of the view, and then asks once for the latest view', async () => {
  const map = await openMap();
  const towns = await map.addLayer('towns');
  // Five pans of 20 make 100, which still leaves most of the view in this read's box, so its
  // answer is shown.
  const slow = await map.nextRead();
  for (let fix = 0; fix < 5; fix++) map.pan(20);
  await towns.answer([pointOf('a')], slow);
  expect(await towns.getIds()).toEqual(['a']);
  const latest = await map.nextRead();
  expect(latest.box[1]).toBeCloseTo(map.widget.getBounds().west);
  await towns.answer([pointOf('b')], latest);
  // No read is left over, so the five moves led to one further read and not to five.
  expect([await towns.getIds(), map.reads]).toEqual([['b'], []]);
});

it('is emptied by a failed read, says so, and reads again when the network is back', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const map = await openMap();
  const towns = await map.addLayer('towns');
  await towns.answer([pointOf('a')]);
  map.pan(10);
  // This message counts as a read that was overtaken, so the feature stays, whereas the error
  // below empties the layer.
  await towns.answer(new Error('InterruptedException: superseded'));
  expect(await towns.getIds()).toEqual(['a']);
  map.pan(10);
  await towns.answer(new Error('No network'));
  expect(map.getShapes()).toEqual([]);
  expect(towns.told.slice(-2)).toEqual(['failure', 'load']);
  expect(warn.mock.calls.flat()).toContain(`A layer ${towns.moniker} cannot be redrawn: No network`);
  map.comeOnline();
  await towns.answer([pointOf('a')]);
  expect(await towns.getIds()).toEqual(['a']);
  expect(towns.told.slice(-2)).toEqual(['recovery', 'load']);
});

it('shows stored edits in each layer of the source, and no read that began before undoes them', async () => {
  const map = await openMap();
  const leaving = await map.addLayer('towns');
  await leaving.answer([]);
  const towns = await map.addLayer('towns');
  const [gone, moved, renamed] = ['gone', 'moved', 'renamed'].map((id) => pointOf(id)) as [
    Feature,
    Feature,
    Feature,
  ];
  await towns.answer([gone, moved, renamed]);
  await map.mapadapter.removeLayer(leaving.shown);
  map.pan(10);
  // Begins before the edits are stored and is answered after them, with the features as they were.
  const staleRead = await map.nextRead();

  const handle = towns.changeHandle as FeatureSetChangeHandle;
  handle.addBaseFeatures([gone, moved, renamed]);
  const created = handle.createFeature(pointOf('x'));
  handle.deleteFeature('gone');
  handle.updateFeatures(['moved', 'renamed'], new FeatureChunk(pointOf('x', {}, [53, 20]).getGeometry()));
  await map.expectColor([52, 19], '#0000ff');
  expect(await towns.getIds()).toEqual(['gone', 'moved', 'renamed']);

  const pairs = (...ids: [string, string][]) => ids.map(([localId, remoteId]) => ({ localId, remoteId }));
  // The pairs lead from local to remote ids: the created feature becomes new, moved keeps its id
  // and renamed becomes other. The deleted one has no pair.
  handle.persistRevision(
    handle.getCurrentRevision(),
    pairs([created.getId()!, 'new']),
    pairs(['moved', 'moved'], ['renamed', 'other']),
  );
  await expect.poll(towns.getIds).toEqual(['moved', 'new', 'other']);
  await towns.answer([gone, moved, renamed], staleRead);
  expect(await towns.getIds()).toEqual(['moved', 'new', 'other']);
  // The updated features lie at latitude 53 and the created one at 52. The stale answer has not
  // moved them back.
  expect(map.getShapes().map((shape) => (shape as L.CircleMarker).getLatLng().lat)).toEqual([53, 52, 53]);
});

it('shows each change of a temporary layer at once, also on a map that is built anew', async () => {
  const map = await openMap();
  const { changeHandle, getIds, shown } = await map.addLayer({
    id: 'memory',
    type: 'inMemoryStore',
    name: 'drawing',
  });
  const id = changeHandle.createFeature(pointOf('x')).getId()!;
  await map.expectColor([52, 19], '#0000ff');
  await map.workspace.activeCameraPositionHandleMain.setDisplayCRS('EPSG:2180');
  // The widget's map is replaced by a new one, so getMap is called afresh on each try.
  await expect.poll(() => map.widget.getMap().options.crs!.code).toBe('EPSG:2180');
  await map.expectColor([52, 19], '#0000ff');

  changeHandle.updateFeature(id, new FeatureChunk(pointOf('x', {}, [52.3, 19.3]).getGeometry()));
  await map.expectColor([52.3, 19.3], '#0000ff');
  const loaded = new Promise((resolve) => shown.layer.once('load', resolve));
  map.mapadapter.reload();
  await loaded;
  expect(map.getShapes()).toHaveLength(1);
  changeHandle.deleteFeature(id);
  await expect.poll(getIds).toEqual([]);
  await map.expectColor([52.3, 19.3], undefined);
});

it('tries a failed read again after a pause that grows', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const map = await openMap();
  const towns = await map.addLayer('towns');
  // The spy records the calls and lets them through. Running the recorded function by hand saves
  // waiting 5 and 10 seconds.
  const timeout = vi.spyOn(map.lifetime, 'timeout');
  for (const expected of [5000, 10_000]) {
    await towns.answer(new Error('Busy'));
    const [retry, pause] = timeout.mock.lastCall!;
    expect(pause).toBe(expected);
    retry();
  }
  await towns.answer([pointOf('a')]);
  expect(await towns.getIds()).toEqual(['a']);
});

describe('a silent service', () => {
  /** The layer shows "a", and has asked again. */
  async function askInVain() {
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    const map = await openMap();
    const towns = await map.addLayer('towns');
    await towns.answer([pointOf('a')]);
    towns.told.length = 0;
    // Animation frames and promises stay real. The switch comes before the pan, so the silence of
    // the second read is measured on the fake clock.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] });
    map.pan(10);
    return { map, towns, read: await map.nextRead() };
  }

  // The silence is counted across reads: 20 seconds before the pan and 10 after it make 30,
  // although the second read is only 10 seconds old.
  it('is told to the legend, also while the map keeps moving, and its late answer still counts', async () => {
    const { map, towns } = await askInVain();
    await vi.advanceTimersByTimeAsync(20_000);
    map.pan(300);
    const read = await map.nextRead();
    expect(towns.told).toEqual([]);
    await vi.advanceTimersByTimeAsync(10_000);
    expect([towns.told, await towns.getIds()]).toEqual([['failure'], ['a']]);
    await towns.answer([pointOf('b')], read);
    await vi.advanceTimersByTimeAsync(600_000);
    expect([towns.told, await towns.getIds()]).toEqual([['failure', 'recovery', 'load'], ['b']]);
  });

  it('is asked for the latest view once it is told, if the map has moved meanwhile', async () => {
    const { map, read } = await askInVain();
    map.pan(10);
    await vi.advanceTimersByTimeAsync(30_000);
    expect((await map.nextRead()).box[1]).toBeCloseTo(map.widget.getBounds().west);
    expect(read.subscriber.closed).toBe(true);
  });

  type OpenMap = Awaited<ReturnType<typeof openMap>>;
  // Each case starts after 30 seconds of silence and names one event that must close the silent
  // read and ask again. The last needs only 280 further seconds.
  it.each<[string, (map: OpenMap) => unknown]>([
    ['when the network is back', (map) => map.comeOnline()],
    ['on a move within the view', (map) => map.widget.getMap().zoomIn(1, { animate: false })],
    ['by itself in the end', () => vi.advanceTimersByTimeAsync(280_000)],
  ])('is asked anew %s', async (_name, act) => {
    const { map, towns, read } = await askInVain();
    await vi.advanceTimersByTimeAsync(30_000);
    await act(map);
    await towns.answer([pointOf('b')]);
    expect([read.subscriber.closed, await towns.getIds()]).toEqual([true, ['b']]);
  });
});

it('tells its view and its ids, and deletes in the order asked for', async () => {
  const map = await openMap();
  const towns = await map.addLayer('towns');
  const layer = towns.shown.layer as Map2DFeatureLayer;
  const read = await map.nextRead();
  const box = await layer.getBoundingBox();
  expect([box.getCoords(), box.getCRS().getAxes()]).toEqual([read.box, 'neu']);
  // Deleted while the read is still open, so the deletion has to hold against the answer that
  // brings b.
  await layer.deleteFeatures([pointOf('b'), pointOf('unknown')]);
  await towns.answer([pointOf('a'), pointOf('b')], read);
  expect(await layer.getAllFeatures()).toEqual(['a']);
  // Started without waiting for one another, yet they must take effect in the order of the calls,
  // so only d remains.
  await Promise.all([
    layer.insertFeatures([pointOf('c')]),
    layer.deleteAllFeatures(),
    layer.insertFeatures([pointOf('d')]),
  ]);
  expect([await layer.getAllFeatures(), map.getShapes().length]).toEqual([['d'], 1]);
});
