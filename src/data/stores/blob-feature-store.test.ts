/*
 * Checks that files are uploaded before the features that name them. The pushes to the blob store
 * and the writes of the inner store are noted in one shared list, so their order can be compared.
 */
import { expect, test, vi } from 'vitest';
import type { Properties } from '../../geo';
import type { BlobModel } from '../blobs/blob-model';
import { FeatureChunk } from '../changes/feature-chunk';
import { createDataContext } from '../data.fixture';
import { BlobFeatureStore, BlobFeatureStoreClient } from './blob-feature-store';

const serviceUrl = 'https://files.example';
const reference = (id: string) => JSON.stringify({ id, properties: {}, serviceUrl, version: '0.1' });
const metadataOf = (types: Record<string, string>) => ({
  crudPermissions: {},
  attributesMetadata: Object.fromEntries(
    Object.entries(types).map(([name, type]) => [name, { type, title: name, serviceUrl }]),
  ),
});

function createStore() {
  const { models, services } = createDataContext();
  const order: string[] = [];
  const write = async () => {
    order.push('feature');
    return [];
  };
  const push = vi.fn(async (blob: BlobModel) => {
    // Delays the note by a turn: a store that didn't await the push would list the feature first.
    await Promise.resolve();
    order.push(blob.getId());
  });
  const source = {
    type: 'wfsFeatureType',
    featureTypeMetadata: metadataOf({ photo: 'photo', name: 'text' }),
  };
  // The report attribute is described here and photo on the source, and both must be recognized as
  // files.
  const fsd = {
    type: 'blob',
    name: 'files',
    source,
    featureTypeMetadata: metadataOf({ report: 'attachment' }),
  };
  const store = new BlobFeatureStore(
    { getFeatures: write, insertFeatures: write, updateFeatures: write, deleteFeatures: write },
    new BlobFeatureStoreClient(fsd as never, { models, services, blobStore: { push } }),
  );
  const update = (properties: Properties) =>
    store.updateFeatures([{ id: '1', featureChunk: new FeatureChunk(null, properties) }]);
  return { update, order, push, metadataProvider: services.featureTypeMetadataProvider };
}

// Null and an empty string name no file. In the last row, name is a text attribute and unknown has
// no metadata, so their references are left alone.
test.each<[Properties, string[]]>([
  [{ photo: reference('a'), report: reference('b') }, ['a', 'b', 'feature']],
  [{ photo: null, report: '' }, ['feature']],
  [{ name: reference('a'), unknown: reference('b') }, ['feature']],
])('%j is written as %j', async (properties, expected) => {
  const { update, order } = createStore();
  await update(properties);
  expect(order).toEqual(expected);
});

test('no feature is written without its file, and the next write starts afresh', async () => {
  const { update, order, push, metadataProvider } = createStore();
  const photo = reference('a');
  // Rejects once only, so the last update also shows that a failed lookup isn't kept.
  vi.spyOn(metadataProvider, 'getFeatureTypeMetadataForSource').mockRejectedValueOnce(
    new Error('no metadata'),
  );
  await expect(update({ photo })).rejects.toThrow('no metadata');
  push.mockRejectedValueOnce(new Error('no network'));
  await expect(update({ photo })).rejects.toThrow('no network');
  // The text report.pdf isn't JSON. Values are parsed before the first push, so the valid photo
  // isn't uploaded either.
  await expect(update({ photo, report: 'report.pdf' })).rejects.toThrow(SyntaxError);
  expect(order).toEqual([]);
  await update({ photo });
  expect(order).toEqual(['a', 'feature']);
});
