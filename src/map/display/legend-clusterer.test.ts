/*
 * Groups legend entries into clusters and checks which of them share one, what each cluster tells
 * of its service, and what survives a change of the legend. Entries are real models made from
 * short sketches, while a mock detector answers for the services. A test sets the detector's
 * answers first, then runs the clusterer through its successive lists and as a rule judges the
 * last one.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { mapCrs } from '../../geo/crs.fixture';
import type { PlainObject } from '../../kernel/checks';
import { createDeferred } from '../../kernel/promises';
import type { LegendEntryModelBase } from '../../model/legends/legends';
import { modelsOf } from '../../model/models.fixture';
import { type LayerSketch, legendEntryAsset } from '../map.fixture';
import { ClusterPropertiesFactory } from './cluster-properties';
import type { CrsAwareCluster } from './clusters';
import { LegendClusterer } from './legend-clusterer';

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
// Also undoes the spies on `console.error` that single tests set, so their silence does not
// spread.
afterEach(() => vi.restoreAllMocks());

const { modelManager } = modelsOf({});
const getEntry = (sketch: LayerSketch) =>
  modelManager.getModel('legendEntry', legendEntryAsset(sketch)) as Promise<LegendEntryModelBase>;
const getEntries = (...sketches: LayerSketch[]) => Promise.all(sketches.map(getEntry));

/**
 * Each call makes a new detector and a new clusterer, so answers and counts of one test don't
 * reach another. Unless a test changes it, the detector reports no error and supports every
 * coordinate system.
 */
function createClusterer(crsCode = 'EPSG:3857') {
  const detector = {
    getServiceMetadata: vi.fn(async (): Promise<PlainObject> => ({})),
    verifyIfLayerSupportsCrs: vi.fn(async (_service: unknown, _fsd: PlainObject): Promise<boolean> => true),
  };
  const clusterPropertiesFactory = new ClusterPropertiesFactory();
  // One detector serves for all services, so its mocks count the questions of a whole run.
  const capabilitiesDetectorFactory = { create: () => detector };
  const inputs = { modelManager, clusterPropertiesFactory, capabilitiesDetectorFactory };
  return { detector, clusterer: new LegendClusterer(mapCrs(crsCode), inputs) };
}

async function group(
  clusterer: LegendClusterer,
  ...args: Parameters<LegendClusterer['calculateClusters']>
): Promise<CrsAwareCluster[]> {
  let clusters: CrsAwareCluster[] = [];
  // The loop assigns each list to the outer variable and needs no body: the last list is left over
  // when the generator ends.
  for await (clusters of clusterer.calculateClusters(...args));
  return clusters;
}

/**
 * Ids are joined without a separator, so 'ab' is one cluster of a and b, while 'a', 'b' are two
 * clusters.
 */
const idsOf = (clusters: readonly CrsAwareCluster[]) =>
  clusters.map((cluster) => cluster.getLegendEntryIds().join(''));

it.each<[a: Partial<LayerSketch>, b: Partial<LayerSketch>, together: boolean]>([
  [{}, {}, true],
  [{ opacity: 0.5 }, { opacity: 0.505 }, true],
  [{ opacity: 0.5 }, { opacity: 0.51 }, false],
  [{}, { visible: false }, false],
  [{ heightBounds: { upperBound: 5 } }, { heightBounds: { upperBound: 5 } }, true],
  [{ heightBounds: { upperBound: 5 } }, {}, false],
  [{}, { scaleBoundsEntries: { entries: [{ lowerBound: 1 }] } }, false],
  [
    { scaleBoundsEntries: { entries: [{ lowerBound: 1, upperBound: 2 }] } },
    { scaleBoundsEntries: { entries: [{ lowerBound: 1 }] } },
    false,
  ],
  [{}, { style: { display: 'pins' } }, false],
  [{ service: 'wms-1' }, { service: 'wms-2' }, false],
  ...['osm', 'here', 'simpleImageFile', 'wfs'].map((service): [LayerSketch, LayerSketch, boolean] => [
    { id: 'a', service },
    { id: 'b', service },
    false,
  ]),
])('entries that follow each other share a layer or not: %o and %o', async (a, b, together) => {
  // The sketch is spread last, so an id of its own wins over the one given here.
  const entries = await getEntries({ id: 'a', ...a }, { id: 'b', ...b });
  const clusters = await group(createClusterer().clusterer, entries);
  expect(idsOf(clusters)).toEqual(together ? ['ab'] : ['a', 'b']);
});

it('does not take services without an id for one', async () => {
  const assets = ['a', 'b'].map((id) => {
    const asset = legendEntryAsset({ id, service: `wms-${id}` });
    // The id must go before the model is made from the record.
    delete (asset.dataset as { sources: { service: PlainObject }[] }).sources[0]!.service.id;
    return asset;
  });
  const entries = await Promise.all(assets.map((asset) => modelManager.getModel('legendEntry', asset)));
  const { clusterer, detector } = createClusterer();
  // Only the first question gets this answer; later ones fall back to a service without error. If
  // two missing ids counted as the same service, both clusters would be in error.
  detector.getServiceMetadata.mockResolvedValueOnce({ error: 'down' });
  const clusters = await group(clusterer, entries as LegendEntryModelBase[]);
  expect(clusters.map(({ error }) => error)).toEqual([true, false]);
});

it.each([{ format: 'image/jpeg' }, { transparent: false }])(
  'gives a layer with %j a picture of its own',
  async (image) => {
    const entries = await getEntries(
      { id: 'a' },
      { id: 'b', style: { image } },
      { id: 'c', style: { image } },
    );
    // b and c have the same image settings and follow each other, so they join, while a differs
    // from both.
    expect(idsOf(await group(createClusterer().clusterer, entries))).toEqual(['a', 'bc']);
  },
);

it('shows the others when a layer cannot be read', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  // Without a source the properties of b cannot be found, and reading them fails.
  const entries = await getEntries({ id: 'a' }, { id: 'b', dataset: { sources: [] } }, { id: 'c' });
  const clusters = await group(createClusterer().clusterer, entries);
  // The unreadable entry keeps its place as a cluster of its own, which also parts a from c,
  // although these two are alike.
  expect(idsOf(clusters)).toEqual(['a', 'b', 'c']);
  expect(clusters.map(({ fault }) => fault)).toEqual([undefined, expect.any(String), undefined]);
  expect(log).toHaveBeenCalledWith(expect.anything(), 'The layer b cannot be read', expect.anything());
});

it('keeps two services apart that share an id, and says so', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  const [first, second] = ['a', 'b'].map((id) => legendEntryAsset({ id }));
  const { service } = (second!.dataset as { sources: { service: PlainObject }[] }).sources[0]!;
  // Now the two records differ in more than nothing while their ids still agree, which is the case
  // that gets logged.
  service.url = 'https://elsewhere.example';
  const entries = await Promise.all(
    [first!, second!].map((asset) => modelManager.getModel('legendEntry', asset)),
  );
  const { clusterer, detector } = createClusterer();
  detector.getServiceMetadata.mockResolvedValueOnce({ error: 'down' });
  const clusters = await group(clusterer, entries as LegendEntryModelBase[]);
  // The failure of the first service is not passed on to the second, so an answer is not shared by
  // id alone.
  expect(clusters.map(({ error }) => error)).toEqual([true, false]);
  expect(log.mock.lastCall).toContain('SystemException: services are different but have the same ID');
});

describe('a changed legend', () => {
  it('keeps every cluster whose entries still stand together', async () => {
    const { clusterer } = createClusterer();
    const [a, b, c, d, e, x] = await getEntries(
      { id: 'a' },
      { id: 'b' },
      { id: 'c', opacity: 0.5 },
      { id: 'd' },
      { id: 'e' },
      { id: 'x' },
    );
    // d and e have the settings of a and b, but c stands between them, and only neighbours are
    // joined.
    const former = await group(clusterer, [a!, b!, c!, d!, e!]);
    expect(idsOf(former)).toEqual(['ab', 'c', 'de']);
    // x comes between two clusters, and d leaves its own.
    const changed = await group(clusterer, [a!, b!, x!, c!, e!], former);
    expect(idsOf(changed)).toEqual(['ab', 'x', 'c', 'e']);
    // The same object is expected, not merely an equal one. x has the settings of a and b too, yet
    // it does not join them, since their former cluster is kept as it was.
    expect(changed[0]).toBe(former[0]);
    expect(changed[2]).toBe(former[1]);
    // Within a cluster, a new entry joins it.
    expect(idsOf(await group(clusterer, [a!, x!, b!], former))).toEqual(['axb']);
  });
});

describe('a layer in a coordinate system', () => {
  // The service fails whenever it is asked, and only the layer named 'lost' is not supported. The
  // number of questions is returned with the facts, to show when an answer was used again.
  const factsOf = async (crsCode: string, ...sketches: LayerSketch[]) => {
    const { detector, clusterer } = createClusterer(crsCode);
    detector.verifyIfLayerSupportsCrs.mockImplementation(async (_service, fsd) => fsd.layerName !== 'lost');
    detector.getServiceMetadata.mockRejectedValue(new Error('out of order'));
    const clusters = await group(clusterer, await getEntries(...sketches));
    const facts = clusters.map(({ supportsCrs, error }) => [supportsCrs, error]);
    return { facts, questions: detector.getServiceMetadata.mock.calls.length };
  };

  it('is supported or not layer by layer, and fails with its service, which is asked once', async () => {
    const { facts, questions } = await factsOf(
      'EPSG:4326',
      { id: 'found' },
      { id: 'lost' },
      { id: 'other', opacity: 0.5 },
    );
    // 'found' and 'lost' differ only in their support, and that is enough to part them; 'other' is
    // parted by its opacity. The error is the same for all three, as it belongs to their common
    // service.
    expect(facts).toEqual([
      [true, true],
      [false, true],
      [true, true],
    ]);
    expect(questions).toBe(1);
  });

  // The detector would support this layer and report a failure. A false for the coordinate system,
  // or an error that is false, therefore cannot come from it.
  it.each<[service: string, crsCode: string, supportsCrs: boolean]>([
    ['osm', 'EPSG:3857', true],
    ['osm', 'EPSG:4326', false],
    ['bingMaps', 'EPSG:4326', false],
    ['herePlaces', 'EPSG:4326', true],
  ])('of the service %s in %s needs no question', async (service, crsCode, supportsCrs) => {
    const { facts, questions } = await factsOf(crsCode, { id: 'a', service });
    expect(facts).toEqual([[supportsCrs, false]]);
    expect(questions).toBe(0);
  });
});

it('does not keep the layers of others waiting for a slow service', async () => {
  const { detector, clusterer } = createClusterer();
  const slow = createDeferred<PlainObject>();
  // The OSM layer needs no question, so this open promise goes to the slow service.
  detector.getServiceMetadata.mockReturnValueOnce(slow.promise);
  const entries = await getEntries({ id: 'slow', service: 'wms-slow' }, { id: 'base', service: 'osm' });
  const lists: string[][] = [];
  for await (const clusters of clusterer.calculateClusters(entries)) {
    lists.push(idsOf(clusters));
    // The slow service answers only after a list with a cluster has come. A clusterer that waited
    // for it before showing the base layer would hang here.
    if (clusters.length > 0) slow.resolve({});
  }
  // The late layer is put in its legend position, ahead of the one that was shown first.
  expect(lists).toEqual([[], ['base'], ['slow', 'base']]);
});

it('leaves out new layers that are off, but not the known ones', async () => {
  const { clusterer } = createClusterer();
  const off = { visible: false };
  const [a, b, base] = await getEntries(
    { id: 'a', ...off },
    { id: 'b', ...off },
    { id: 'base', service: 'osm' },
  );
  // Without the last argument, layers that are off are included, which is how a becomes known.
  const known = await group(clusterer, [a!, base!]);
  expect(idsOf(known)).toEqual(['a', 'base']);
  // a and b are both off, but only a is in the former list, so only b is left out.
  expect(idsOf(await group(clusterer, [a!, base!, b!], known, false))).toEqual(['a', 'base']);
});
