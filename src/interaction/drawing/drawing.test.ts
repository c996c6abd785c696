/*
 * Plays scripts of drawing steps into real adapters and editors, with a map that merely records
 * its layers and their z-indexes. The first tests look at the features that remain after quick
 * steps and after a clear. The later ones follow the layers: when one appears, who shares it, and
 * what takes it away.
 */
import { from } from 'rxjs';
import { expect, it, vi } from 'vitest';
import { createDataContext, featureOf, pointAt } from '../../data/data.fixture';
import type { CoordsGeometry } from '../../geo';
import type { DisplayedLayer } from '../../map';
import type { LegendEntryModelBase } from '../../model/legends/legends';
import { FeatureSetDrawingAdapterFactory } from './drawing-adapter';
import {
  createTemporaryLayers,
  DrawingLegendEntryModelFactory,
  FeatureSetEditorFactory,
  FeatureSetEditorTransitoryFactory,
} from './temporary-layers';

/**
 * Each call builds its own data context, map record and lifetime, so a test can end its lifetime
 * without touching another test.
 */
function setUp() {
  const { models, data, lifetime } = createDataContext();
  const onMap = new Map<DisplayedLayer, number | undefined>();
  const adapter = {
    // Stands in for the map: a layer is on the map as long as it is a key here, and its value is
    // the z-index it was added with.
    addTemporaryFeatureLayer: async (legendEntryModel: LegendEntryModelBase, zIndex?: number) => {
      const layer = { displayed: true, layer: {}, type: 'temp', legendEntryModel } as const;
      onMap.set(layer, zIndex);
      return layer;
    },
    removeLayer: async (layer: DisplayedLayer) => void onMap.delete(layer),
  };
  const layers = createTemporaryLayers({ data, map: { getMapAdapter: async () => adapter }, lifetime });
  const entries = DrawingLegendEntryModelFactory(models.modelManager, 'defaultStyle');
  /** Each feature of the first layer: its kind, the east of its positions, and its properties. */
  const drawn = async () => {
    // A Map keeps the order of insertion, so this is the layer added first of those still there,
    // even when reading adds another. Its legend entry leads a second editor to the same features.
    const [{ legendEntryModel } = {} as never] = onMap.keys();
    const editor = await new FeatureSetEditorFactory(legendEntryModel!, layers).create();
    return editor.getFeatures().map((feature) => {
      const geometry = feature.getGeometry() as CoordsGeometry;
      const easts = geometry
        .getCoords()
        .flat(3)
        .filter((_value, index) => index % 2 === 0);
      return [geometry.getType(), easts.join(''), feature.getProperties()];
    });
  };
  const adapters = new FeatureSetDrawingAdapterFactory(entries, layers);
  return { layers, entries, adapters, lifetime, drawn, zIndexes: () => [...onMap.values()] };
}

/** Digits are positions. */
const steps = (script: string) =>
  from(
    script
      .split(' ')
      .map((type) => (Number(type) ? { type: 'put', position: pointAt(Number(type)) } : { type })),
  );

// The first point carries tapEvent; the line that replaces it is of another kind and starts with
// empty properties. A polygon repeats its first position, hence "12341". "move" comes without a
// position and fails, yet 2 and 3 still join the line; "end-close" matches no step and does
// nothing. After "close" the next position begins a new shape, and the former one stays.
it.each([
  ['open-polygon 1', [['Point', '1', { tapEvent: true }]]],
  ['open-polygon 1 2', [['LineString', '12', {}]]],
  ['open-polygon 1 2 3 4 close end-close', [['Polygon', '12341', {}]]],
  ['open-line 1 move 2 3 close', [['LineString', '123', {}]]],
  [
    'open-line 1 2 close 3 4',
    [
      ['LineString', '12', {}],
      ['LineString', '34', {}],
    ],
  ],
  [
    'open-point 1 2',
    [
      ['Point', '1', {}],
      ['Point', '2', {}],
    ],
  ],
])('draws "%s", however quickly it comes', async (script, features) => {
  const { adapters, drawn } = setUp();
  const adapter = await adapters.create();
  await adapter.begin(steps(script));
  // begin is done when the stream has ended, while its steps may still wait in the queue, so the
  // result is polled.
  await expect.poll(drawn).toEqual(features);
  await adapter.clear();
  expect(await drawn()).toEqual([]);
});

it('clears what was put just before, too', async () => {
  const { adapters, drawn } = setUp();
  const adapter = await adapters.create();
  // All three calls queue their steps at once, in this order. The clear therefore looks for
  // features after 3 is drawn and before the point is, and just the point remains.
  await Promise.all([
    adapter.begin(steps('open-line 1 2 3')),
    adapter.clear(),
    adapter.begin(steps('open-point 4')),
  ]);
  await expect.poll(drawn).toEqual([['Point', '4', {}]]);
});

it('gives each adapter a layer, until it is disposed or its map application ends', async () => {
  const { adapters, zIndexes, lifetime } = setUp();
  const [first] = await Promise.all([adapters.create(), adapters.create()]);
  expect(zIndexes()).toEqual([9999, 9999]);
  await adapters.dispose(first);
  // The adapter is no longer known by now, so a second dispose does nothing and leaves the other's
  // layer alone.
  await adapters.dispose(first);
  expect(zIndexes()).toEqual([9999]);
  // This layer is begun before the lifetime ends and may be ready after it; it has to go as well,
  // together with the one still open.
  const late = adapters.create();
  lifetime.end();
  await late;
  await vi.waitFor(() => expect(zIndexes()).toEqual([]));
});

it('gives a source an editor whose layer lasts until it is disposed', async () => {
  const { entries, layers, zIndexes } = setUp();
  const entry = entries.create();
  const [source] = await (await entry.getDataset()).getSources();
  const editors = FeatureSetEditorTransitoryFactory(layers);
  const editor = await editors.create(source!, entry, 7);
  expect(zIndexes()).toEqual([7]);
  await editors.dispose?.(editor, source!);
  expect(zIndexes()).toEqual([]);
});

it('shares one layer between the editors of an entry, and answers each edit with its own result', async () => {
  const { entries, layers, zIndexes } = setUp();
  const factory = new FeatureSetEditorFactory(entries.create(), layers);
  const [editor, other] = await Promise.all([factory.create(1000), factory.create(1000)]);
  expect(zIndexes()).toEqual([1000]);
  // The handle throws while the change is made. The edit takes its listener off all the same and
  // rejects, so the inserts below start undisturbed.
  await expect(editor.deleteFeature('unknown')).rejects.toThrow('not in base feature set');
  // Both inserts are under way together, and each must resolve with its own feature: a mix-up
  // would show as a repeated or swapped n.
  const inserted = await Promise.all([1, 2].map((n) => editor.insertFeature(featureOf('', { n }))));
  expect(inserted.flat().map((feature) => feature.getProperties().n)).toEqual([1, 2]);
  expect(other.getFeatures()).toHaveLength(2);
  await factory.dispose();
  expect(zIndexes()).toEqual([]);
  // A disposed factory can be used again, and begins with no features.
  expect((await factory.create(1000)).getFeatures()).toEqual([]);
});
