/*
 * Exercises the model kit through small kinds declared once at module level. A stubbed model
 * manager answers any category with a tile model, so references resolve without a document. The
 * tests follow a record from getters to toAsset and back, then look at the abstract base and at a
 * class built from values.
 */
import { describe, expect, it, vi } from 'vitest';
import { checkIfIsNonEmptyString, checkIfIsObject } from '../kernel/checks';
import {
  constant,
  field,
  id,
  type KindModel,
  kept,
  recordKind,
  reference,
  references,
  type,
  valueModel,
} from './kit';

const checks = (asset: unknown) => checkIfIsObject('asset', asset);

/**
 * Types only: this makes 'tile' a category whose models are those of Tile, which the reference
 * members below rely on.
 */
declare module './document/model-manager' {
  interface ModelTypes {
    tile: KindModel<typeof Tile>;
  }
}

const Tile = recordKind('Tile', { checks }, { id, size: field(256) });
const Layer = recordKind(
  'Layer',
  { type: 'layer', checks },
  {
    id,
    type,
    layerName: field<string>(),
    visible: field(true).as('isVisible'),
    hints: constant<string[]>([]).hidden(),
    service: reference('tile'),
    tiles: references('tile').kept(),
  },
  {
    getMoniker: kept(
      async (model: { getLayerName(): Promise<string | undefined> }) => `{${await model.getLayerName()}}`,
    ),
  },
);
/**
 * Here type stands before id, unlike in Layer, so the order of the written keys can be seen to
 * follow the row.
 */
const FixedLayer = recordKind(
  'FixedLayer',
  { type: 'fixed', checks, form: 'fixed' },
  { type, id, layerName: field<string>(), service: reference('tile') },
);

const modelManager = {
  getModel: vi.fn(async (_category: string, asset: unknown) => new Tile.ModelAssetBased(asset)),
};

describe('a kind of record', () => {
  it('reads members with their defaults and resolves references once where they are kept', async () => {
    const layer = new Layer.ModelAssetBased(
      { id: 'a', layerName: 'roads', tiles: [{ id: 't' }] },
      modelManager,
    );
    // No await: id is a sync member, while the other getters answer with promises.
    expect(layer.getId()).toBe('a');
    expect(await layer.isVisible()).toBe(true);
    expect(await layer.getService()).toBeNull();
    expect(await layer.getMoniker()).toBe('{roads}');
    const [tile] = await layer.getTiles();
    expect(await tile?.getSize()).toBe(256);
    // Each call returns a new list, but the tile in it is the same because the member is kept.
    // Without kept() the stub would build another Tile for the second call.
    expect((await layer.getTiles())[0]).toBe(tile);
  });

  it('writes a record that gives the same model again', async () => {
    const asset = { id: 'a', type: 'layer', visible: false, tiles: [{ id: 't', size: 512 }] };
    const form = await new Layer.ModelAssetBased(asset, modelManager).toAsset();
    expect(form).toEqual(asset);
    // toEqual ignores the order of keys, so the order is compared on its own. The keys layerName
    // and service have no value and are left out; hints is hidden.
    expect(Object.keys(form)).toEqual(['id', 'type', 'visible', 'tiles']);
    expect(await new Layer.ModelAssetBased(form, modelManager).toAsset()).toEqual(form);
  });

  it('keeps every key of a fixed form, in its order', async () => {
    const form = await new FixedLayer.ModelAssetBased({ id: 'a' }, modelManager).toAsset();
    expect(Object.entries(form)).toEqual([
      ['type', 'fixed'],
      ['id', 'a'],
      ['layerName', null],
      ['service', null],
    ]);
  });

  it('names its classes and leaves their getters to them', async () => {
    const base = new Layer.ModelBase();
    expect([Layer.ModelBase.name, Layer.ModelAssetBased.name]).toEqual([
      'LayerModelBase',
      'LayerModelAssetBased',
    ]);
    // A base getter throws synchronously, hence the wrapping function; toAsset is async, so the
    // same error arrives as a rejection.
    expect(() => base.getLayerName()).toThrow('NotImplemented');
    expect(await base.getType()).toBe('layer');
    await expect(base.toAsset()).rejects.toThrow('NotImplemented');
  });

  it('offers no other operation than its own', () => {
    expect('getMoniker' in new Tile.ModelAssetBased({})).toBe(false);
    // Answers sit in a private field and getters on the prototype, so a model has no enumerable
    // keys of its own.
    expect(Object.keys(new Layer.ModelAssetBased({}))).toEqual([]);
  });

  it('has models made of values, with an id of their own', async () => {
    const LayerModel = valueModel('LayerModel', Layer, ['layerName', 'service', 'visible'], {
      defaults: { visible: () => false },
      checks: (name) => checkIfIsNonEmptyString('layerName', name),
    });
    const model = new LayerModel('roads', Promise.resolve(null));
    expect(model.getId()).toMatch(/^[0-9a-f-]{36}$/);
    expect(await model.getService()).toBeNull();
    expect(await model.getType()).toBe('layer');
    // The third argument was left out, so the maker in defaults gives false. The true in
    // field(true) plays no part, since models built from values never run a member's reader.
    expect(await model.isVisible()).toBe(false);
  });
});
