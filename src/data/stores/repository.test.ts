/*
 * Exercises the feature repository in two settings: over a hand-made store whose calls are
 * counted, and through the provider of a data context, where extensions supply the client or the
 * store. The first tests fix how a commit gathers its calls by kind, that commits take turns,
 * which events are heard when one kind fails, and what a commit handler replaces. Those of the
 * provider cover the sharing of a repository by moniker, the filters that reach the client, and
 * the descriptions for which no repository is made.
 */
import { lastValueFrom, toArray } from 'rxjs';
import { describe, expect, test, vi } from 'vitest';
import { createDeferred, nextTask } from '../../kernel/promises';
import { monikerOf } from '../../model/sources/source-kit';
import { FeatureChunk } from '../changes/feature-chunk';
import { createDataContext, featureOf, idsOf } from '../data.fixture';
import { described } from '../recordsets/patterns';
import { FeatureRepository } from './repository';
import type { ChunkAndFilter, ChunkPair, FilterModel } from './store';

const pair = (id: string): ChunkPair => ({ id, featureChunk: new FeatureChunk(null, { name: id }) });
/**
 * The remote id is the local one in upper case, so 'c' is answered as 'C' and an expectation can
 * tell the store's answer from what was sent.
 */
const answerTo = async (pairs: readonly ChunkPair[]) =>
  pairs.map(({ id }) => ({ localId: id, remoteId: id.toUpperCase() }));

function createRepository() {
  const store = {
    getFeatures: async () => [featureOf('a'), featureOf('b')],
    insertFeatures: vi.fn(answerTo),
    updateFeatures: vi.fn(answerTo),
    deleteFeatures: vi.fn(async (ids: readonly string[]) => ids),
  };
  const repository = new FeatureRepository(store);
  // Keeps the last answer by event name. An event that was not announced leaves no key, which is
  // how a test sees that a failed write stayed silent.
  const heard: Record<string, unknown> = {};
  for (const event of ['features-inserted', 'features-updated', 'features-deleted'] as const) {
    repository.on(event, (_event, answer) => Object.assign(heard, { [event]: answer }));
  }
  return { store, repository, heard };
}

test('one commit makes one call for each kind, with all that was asked for without waiting', async () => {
  const { store, repository, heard } = createRepository();
  const { modifier, transaction } = await repository.openTransaction();
  const ids = Array.from({ length: 20 }, (_, n) => `new${n}`);
  // None of these calls is awaited: `commit` itself waits until they are journalled. Their kinds
  // are interleaved on purpose, while the order within a kind must survive: 'b', 'a', then new0 to
  // new19 make one insert of 22 items.
  modifier.insertFeatures([pair('b'), pair('a')]);
  modifier.deleteFeature('z');
  for (const id of ids) modifier.insertFeature(pair(id));
  modifier.updateFeature(pair('c'));
  modifier.deleteFeatures(['y']);
  const answer = await transaction.commit();

  const inserts = ['b', 'a', ...ids].map(pair);
  // `expect.anything()` stands for the callback through which a store reports new ids early.
  // Inserts and updates get one; deletes, checked next, get the ids alone.
  expect(store.insertFeatures).toHaveBeenCalledExactlyOnceWith(inserts, expect.anything());
  expect(store.deleteFeatures).toHaveBeenCalledExactlyOnceWith(['z', 'y']);
  const [insert, update] = [await answerTo(inserts), [{ localId: 'c', remoteId: 'C' }]];
  expect(answer).toEqual({ insert, update, delete: ['z', 'y'] });
  expect(heard).toEqual({
    'features-inserted': insert,
    'features-updated': update,
    'features-deleted': ['z', 'y'],
  });
  // A late call must reject instead of being lost in a journal that is not read again. The count
  // at the end shows that 'late' did not reach the store.
  await expect(modifier.updateFeature(pair('late'))).rejects.toThrow('has been committed');
  await expect(transaction.commit()).rejects.toThrow('had already been released');
  expect(store.updateFeatures).toHaveBeenCalledOnce();
});

test('an update that fails beside a slow insert fails the commit, and only the insert is told', async () => {
  const { store, repository, heard } = createRepository();
  // The insert ends a task later than the update fails. If the commit rejected at the first
  // failure, the insert's event would still be missing from `heard` when it is checked.
  store.insertFeatures.mockImplementation((pairs) => nextTask().then(() => answerTo(pairs)));
  store.updateFeatures.mockRejectedValueOnce(new Error('refused'));
  const { modifier, transaction } = await repository.openTransaction();
  modifier.updateFeature(pair('b'));
  modifier.insertFeature(pair('a'));
  await expect(transaction.commit()).rejects.toThrow('refused');
  expect(Object.keys(heard)).toEqual(['features-inserted']);
  // The refusal was set for one call only, so this also shows that a failed commit does not block
  // those queued after it.
  expect(await repository.updateFeature(pair('b'))).toEqual({ localId: 'b', remoteId: 'B' });
});

test('commits reach the store in turn', async () => {
  const { store, repository } = createRepository();
  const slow = createDeferred<never[]>();
  store.updateFeatures.mockReturnValueOnce(slow.promise);
  const writes = [repository.updateFeature(pair('older')), repository.updateFeature(pair('newer'))];
  // Gives both commits time to reach the store. Only the older may have done so, because its
  // answer is still pending.
  await nextTask();
  expect(store.updateFeatures).toHaveBeenCalledExactlyOnceWith([pair('older')], expect.anything());
  slow.resolve([]);
  await Promise.all(writes);
  expect(store.updateFeatures).toHaveBeenLastCalledWith([pair('newer')], expect.anything());
});

test('no item calls no store, a listener that fails costs no write, and a handler takes the place of the store', async () => {
  const { store, repository } = createRepository();
  // With no item of a kind the store is not called, and the answer for that kind is undefined
  // rather than an empty list.
  expect(await repository.insertFeatures([])).toBeUndefined();
  repository.on('features-deleted', () => Promise.reject(new Error('a faulty listener')));
  expect(await repository.deleteFeature('a')).toBe('a');
  // The handler's answer is used in place of the store's. A single insert is journalled under the
  // plural method, so `insert` becomes ['insertFeatures'], and `insertFeature` answers its first
  // element.
  repository.setOnTransactionCommitHandler((journal) => ({ insert: journal.map(({ method }) => method) }));
  expect(await repository.insertFeature(pair('a'))).toBe('insertFeatures');
  expect(store.insertFeatures).not.toHaveBeenCalled();
});

describe('the provider', () => {
  const roads = {
    id: 'roads',
    type: 'wfsFeatureType',
    service: { id: 'land', type: 'wfsService', url: 'https://maps.example/wfs' },
    typeName: { namespace: 'urn:land', localName: 'roads' },
    geometryFieldName: 'shape',
    geometryType: 'Point',
    primaryKeyFieldName: 'code',
  };

  test('makes one repository for a moniker, over the client that an extension names', async () => {
    const client = {
      getFeatures: async () => ({ results: [featureOf('1'), featureOf('2')], final: true }),
      // Not in ascending order, so that the pairing by position shows: 'a' gets '8' and 'b' gets
      // '7'.
      insertFeatures: async () => ({ results: ['8', '7'], final: true }),
      updateFeatures: vi.fn(async (_pairs: readonly ChunkAndFilter[]) => ({ final: true })),
      deleteFeatures: vi.fn(async (_filter: FilterModel) => ({ final: true })),
    };
    const { data, describe, show } = createDataContext(
      { featureSourceDescriptions: [roads] },
      {
        extendedFeatureStoreClientFactoryPatterns: [
          { pattern: described(['wfsFeatureType']), creator: () => client },
        ],
      },
    );
    await show('roads');
    const moniker = await monikerOf(await describe('roads'));
    // Both are asked for before either is ready, so the second request must share the repository
    // still being made.
    const [repository, again] = await Promise.all(
      [1, 2].map(() => data.featureRepositoryProvider.getByMoniker(moniker)),
    );
    expect(again).toBe(repository);
    expect(idsOf(await lastValueFrom(repository!.getFeatures().pipe(toArray())))).toEqual(['1', '2']);
    expect(await repository!.insertFeatures([pair('a'), pair('b')])).toEqual([
      { localId: 'a', remoteId: '8' },
      { localId: 'b', remoteId: '7' },
    ]);

    // The comparison expected for one id, against the primary key field that `roads` names.
    // `toMatchObject` lets the filter have further members.
    const withKey = (value: string) => ({
      operator: 'propertyIsEqualTo',
      operands: [{ value: 'code' }, { value }],
    });
    await repository!.updateFeature(pair('7'));
    expect(await client.updateFeatures.mock.lastCall![0][0]!.filter.toAsset()).toMatchObject(withKey('7'));
    await repository!.deleteFeature('7');
    await repository!.deleteFeatures(['1', '2']);
    await expect(repository!.deleteFeatures(['1', ''])).rejects.toThrow('id must be a non-empty string');
    // The list holds two calls only, so the delete with an empty id was refused as a whole and '1'
    // was not sent. One id gives a bare comparison; two are joined by 'or'.
    expect(
      await Promise.all(client.deleteFeatures.mock.calls.map(([filter]) => filter.toAsset())),
    ).toMatchObject([withKey('7'), { operator: 'or', operands: [withKey('1'), withKey('2')] }]);
  });

  test('asks the stores of an extension first, and tries again when one could not be made', async () => {
    const { store } = createRepository();
    const creator = vi.fn(() => store);
    // Only the first store lacks the required methods. The second request succeeds because the
    // creator is called again: a failed repository is not kept for its moniker.
    creator.mockImplementationOnce(() => ({}) as never);
    const { data, describe, show } = createDataContext(
      { featureSourceDescriptions: [roads] },
      { extendedFeatureStoreFactoryPatterns: [{ pattern: described(['wfsFeatureType']), creator }] },
    );
    await show('roads');
    const moniker = await monikerOf(await describe('roads'));
    const { getByMoniker } = data.featureRepositoryProvider;
    await expect(getByMoniker(moniker)).rejects.toThrow('featureStore must have getFeatures method');
    await (await getByMoniker(moniker)).deleteFeature('1');
    expect(store.deleteFeatures).toHaveBeenCalledOnce();
  });

  test('makes none of a description that was only introduced', async () => {
    const { data, describe, show } = createDataContext();
    await show();
    const description = await describe(roads);
    const moniker = await monikerOf(description);
    // Introducing makes the description known under its moniker without declaring it in the
    // context's data, and the provider looks among declared ones only.
    data.featureSourceDescriptionProvider.introduce(moniker, description);
    await expect(data.featureRepositoryProvider.getByMoniker(moniker)).rejects.toThrow(
      'There is no feature source description',
    );
  });
});
