/*
 * Runs the repository with the real description and transformer against small documents. It covers
 * the path from sources through parsing, migration and merging to the index by id, then the
 * laziness of loading, the order of sources and the checks in the constructor.
 */
import { describe, expect, it, vi } from 'vitest';
import { assetsDescription } from './assets-description';
import { type AssetFactory, AssetsRepository, MultiAssetFactoryProvider } from './assets-repository';
import { assetsTransformer } from './schema-migration';
import { SCHEMA_V01, SCHEMA_V10 } from './schema-versions';

/**
 * Holds the awkward ids on purpose: a record without one, one named like an inherited object
 * method, and `l1` twice.
 */
const configuration = {
  schema: SCHEMA_V10,
  appName: 'Fields',
  startingWorkspaceId: 'w1',
  workspaces: [{ id: 'w1' }, { title: 'no id' }, { id: 'toString' }],
  layersMetadata: [{ id: 'm1' }],
  legends: [{ id: 'l1', title: 'old' }, { id: 'l2' }, { id: 'l1', title: 'new' }],
};
/**
 * JSON text in the older schema, so it has to be parsed and migrated before its modes can be
 * merged with the record above.
 */
const development = JSON.stringify({
  schema: SCHEMA_V01,
  modes: [{ id: 'map' }],
  userConfiguration: { username: 'demo', password: 'secret' },
});

const createRepository = (...factories: (AssetFactory | MultiAssetFactoryProvider)[]) =>
  new AssetsRepository(assetsDescription, factories, assetsTransformer);

describe('AssetsRepository', () => {
  it('merges its documents into one store and indexes every category by id', async () => {
    // Three shapes of answer: a promise of a record, JSON text, and an empty string, which counts
    // as a document without members.
    const repository = createRepository(
      async () => configuration,
      () => development,
      () => '',
    );
    const store = await repository.getRawAsset();
    // The list `workspaces` stays in the store beside its index `workspace`. `filter` is an empty
    // record because every described category gets an index, even with no assets.
    expect(store).toMatchObject({
      startingWorkspaceId: 'w1',
      workspaces: configuration.workspaces,
      workspace: { w1: { id: 'w1' } },
      mode: { map: { id: 'map' } },
      filter: {},
    });
    expect(Object.keys(store.workspace as object)).toEqual(['w1', 'toString']);
    // Both `l1` legends are written to the same key in list order, so the later one remains.
    expect(await repository.getAsset('legend', 'l1')).toEqual({ id: 'l1', title: 'new' });
    expect(await repository.getAsset('wmtsLayerMetadata')).toEqual(
      await repository.getAsset('layerMetadata'),
    );
    expect(await repository.findAssets('legend', async ({ title }) => title === undefined)).toEqual([
      { id: 'l2' },
    ]);
    // The index has no prototype and the lookup accepts own keys only, so an inherited name such
    // as `valueOf` is not taken for an asset.
    await expect(repository.getAsset('workspace', 'valueOf')).rejects.toThrow(
      'Asset with provided id was not found (valueOf).',
    );
  });

  it('keeps the account of the development file out', async () => {
    const repository = createRepository(() => development);
    expect(JSON.stringify(await repository.getRawAsset())).not.toContain('secret');
  });

  it('asks its sources once, on the first real question, and keeps a failure', async () => {
    const source = vi.fn(async () => {
      throw new Error('no network');
    });
    const repository = createRepository(source);
    // The category is checked before anything is loaded, so this question fails without touching
    // the source.
    await expect(repository.getAsset('nothing', 'a')).rejects.toThrow('Unknown asset type: nothing');
    expect(source).not.toHaveBeenCalled();
    await expect(repository.getRawAsset()).rejects.toThrow('no network');
    await expect(repository.getAsset('legend', 'l1')).rejects.toThrow('no network');
    // The rejected promise is kept, so both later questions get the same failure and there is no
    // second attempt.
    expect(source).toHaveBeenCalledOnce();
  });

  it('takes several documents from one source, in the order of the sources', async () => {
    class TwoDocuments extends MultiAssetFactoryProvider {
      override getFactories = async () => [() => configuration, () => development];
    }
    const last = { schema: SCHEMA_V10, modes: [{ id: 'search' }] };
    const repository = createRepository(new TwoDocuments(), () => last);
    // `map` comes from the provider's second document and `search` from the source after it: a
    // provider's documents take its place in the order.
    expect(Object.keys(await repository.getAsset('mode'))).toEqual(['map', 'search']);
  });

  // Sources are counted last, so the first row needs a valid description to reach its message. An
  // empty description passes the check of each descriptor and is caught by the count.
  it.each([
    [
      [assetsDescription, undefined, assetsTransformer],
      'The assetFactory was not provided or was null or empty',
    ],
    [[assetsDescription, [() => ''], {}], 'assetsTransformer is not valid AssetsTransformer'],
    [[{ legend: {} }, [() => ''], assetsTransformer], 'does not contain transportContainerName property'],
    [[{}, [() => ''], assetsTransformer], 'It does not contain any valid descriptor'],
  ])('refuses to be built wrongly (%#)', (args, message) => {
    // `Reflect.construct` takes an untyped argument list, so the wrong arguments compile.
    const build = () => Reflect.construct(AssetsRepository, args);
    expect(build).toThrow(message);
  });
});
