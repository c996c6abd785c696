/*
 * Checks how pending edits are recorded, reduced to lists and folded into a base set. The first
 * group runs the same cases against both kinds of handle through their common interface. The
 * second follows revisions in FeatureSetChangeHandle, through restoring and persisting. The last
 * goes through a whole data context, where handles are reached by moniker, so descriptions have to
 * be shown in a legend or configured before a handle is asked for.
 */
import { describe, expect, it } from 'vitest';
import type { Geometry, Properties } from '../../geo';
import { BASE_REVISION } from '../../kernel/ids';
import { createDataContext, featureOf, idsOf, pointAt } from '../data.fixture';
import { FeatureReference } from '../feature-reference';
import { FeatureSetChangeAccumulator } from './change-accumulator';
import type { ChangeEvents, ChangeHandle } from './change-handle';
import { FeatureChunk } from './feature-chunk';
import { FeatureSetChangeHandle } from './feature-set-change-handle';

/**
 * Changes properties only: the null geometry leaves the feature where it is. Used for a creation
 * it is invalid, which the failure table relies on.
 */
const set = (properties: Properties) => new FeatureChunk(null, properties);
/**
 * The point lies at east 1 while the base features lie at east 0, so a changed geometry can be
 * told from the base one.
 */
const placed = (properties: Properties = {}) => new FeatureChunk(pointAt(1), properties);
/**
 * Builds new features on each call, so the set inside a handle can later be compared with a fresh
 * copy.
 */
const base = () => [featureOf('a', { name: 'A', size: 1 }), featureOf('b', { name: 'B' })];

/**
 * Turns the three lists into plain values for one toEqual. Geometries are left out, so a case that
 * cares about them has to ask for the reduced feature.
 */
const listsAt = (handle: ChangeHandle, revision = handle.getCurrentRevision()) => ({
  created: handle.getCreatedFeatures(revision).map((feature) => feature.getProperties()),
  updated: handle.getUpdatedFeatureChunks(revision).map((one) => [one.featureId, one.chunk.getProperties()]),
  deleted: handle.getDeletedFeatureIds(revision),
});
const latest = (handle: ChangeHandle, id: string) =>
  handle.getReducedFeature(id, handle.getCurrentRevision());
const nothing = { created: [], updated: [], deleted: [] };

// The table holds factories rather than handles, so each case starts with an empty history.
describe.each([
  ['FeatureSetChangeHandle', () => new FeatureSetChangeHandle(base())],
  ['FeatureSetChangeAccumulator', () => new FeatureSetChangeAccumulator(base())],
])('%s', (_name, create: () => ChangeHandle) => {
  // Listeners run after the calls have returned, so nothing is heard at first and the events have
  // to be polled for. They then come in the order of the changes, and the update carries the whole
  // feature with its untouched name, not just the chunk.
  it('announces each change after it is made', async () => {
    const handle = create();
    const heard: unknown[] = [];
    handle.on('features-created', (_event, features) => heard.push(idsOf(features)));
    handle.on('features-updated', (_event, { features }) => heard.push(features[0]?.getProperties()));
    handle.on('features-deleted', (_event, ids) => heard.push(ids));
    const created = handle.createFeature(placed());
    handle.updateFeature('a', set({ size: 2 }));
    handle.deleteFeature('b');
    expect(heard).toEqual([]);
    await expect.poll(() => heard).toEqual([[created.getId()], { name: 'A', size: 2 }, ['b']]);
  });

  // The second chunk for 'a' has no geometry, so the point of the first one survives while size
  // goes from 2 to 3. Adding a base feature under the known id 'a' replaces nothing: the added one
  // has no properties, yet the name is still 'A'.
  it('keeps the newest geometry and value, and a deletion whatever follows', () => {
    const handle = create();
    handle.updateFeatures(['a', 'b'], placed({ size: 2 }));
    handle.updateFeature('a', set({ size: 3 }));
    handle.addBaseFeature(featureOf('a'));
    expect(latest(handle, 'a')?.getProperties()).toEqual({ name: 'A', size: 3 });
    expect(latest(handle, 'a')?.getGeometry()).toEqual(pointAt(1));

    // An update after the deletion is accepted but does not bring the feature back.
    handle.deleteFeature('b');
    handle.updateFeature('b', set({ name: 'again' }));
    expect(latest(handle, 'b')).toBeNull();
    // Taking features out of the base set takes their pending edits along, so even the deletion of
    // 'b' is no longer listed.
    handle.removeBaseFeatures(['a', 'b']);
    expect(listsAt(handle)).toEqual(nothing);
  });

  // Several rows mix a valid part with an invalid one, such as 'a' with the unknown 'x'. They fail
  // only as a whole, so everything must be checked before the first part is applied.
  it.each<[string, (handle: ChangeHandle) => unknown]>([
    ['Feature is invalid', (handle) => handle.createFeatures([placed(), set({})])],
    ['Feature is invalid', (handle) => handle.updateFeature('a', new FeatureChunk({} as Geometry))],
    ['parameter must be a feature chunk', (handle) => handle.updateFeature('a', {} as FeatureChunk)],
    ['features must be unique in one change set', (handle) => handle.deleteFeatures(['a', 'a'])],
    ['featureId is not in base feature set', (handle) => handle.updateFeatures(['a', 'x'], set({ size: 2 }))],
    ['featureId is not in base feature set', (handle) => handle.removeBaseFeatures(['a', 'x'])],
  ])('changes nothing when it fails with "%s"', (text, change) => {
    const handle = create();
    expect(() => change(handle)).toThrow(text);
    // An unmoved revision shows that nothing was recorded, and the equal base set that no feature
    // of a half-valid creation was left behind.
    expect(handle.getCurrentRevision()).toBe(BASE_REVISION);
    expect(handle.getBaseFeatureSet()).toEqual(base());
  });
});

describe('the history of a change handle', () => {
  // At the latest revision 'a' has its base values again and drops out of the updates. The feature
  // that was created and then deleted is in neither list, which leaves the kept one with n 3 and
  // the deletion of 'b'.
  it('answers the lists of every revision', () => {
    const handle = new FeatureSetChangeHandle(base());
    const [kept, dropped] = idsOf(handle.createFeatures([placed({ n: 1 }), placed({ n: 2 })])) as string[];
    handle.updateFeature('a', set({ name: 'changed', size: null }));
    const first = handle.getCurrentRevision();
    handle.updateFeature(kept!, set({ n: 3 }));
    handle.deleteFeatures([dropped!, 'b']);
    handle.updateFeature('a', set({ name: 'A', size: 1 }));

    expect(listsAt(handle, BASE_REVISION)).toEqual(nothing);
    expect(listsAt(handle, first)).toEqual({
      created: [{ n: 1 }, { n: 2 }],
      updated: [['a', { name: 'changed', size: null }]],
      deleted: [],
    });
    // The list above keeps size as null, since a store has to be told of the removal; the reduced
    // feature lacks it altogether.
    expect(handle.getReducedFeature('a', first)?.getProperties()).toEqual({ name: 'changed' });
    expect(listsAt(handle)).toEqual({ created: [{ n: 3 }], updated: [], deleted: ['b'] });

    // Restoring cuts off the later revisions, so their ids stop being valid.
    const last = handle.getCurrentRevision();
    handle.restoreToRevision(first);
    expect(() => listsAt(handle, last)).toThrow('InvalidArgument: revision is not valid');
    handle.clearBaseFeatureSet();
    expect([handle.getBaseFeatureSet(), handle.getCurrentRevision(), handle.canUndo()]).toEqual([
      [],
      BASE_REVISION,
      false,
    ]);
  });

  // The second update stands for edits made while a store is writing. After persisting, they are
  // the only history left: the created feature now counts as updated under '7', 'a' has become
  // 'a2', and the edit of the deleted 'b' is gone.
  it('lets changes made during a write follow the new ids, and forget what was deleted', async () => {
    const handle = new FeatureSetChangeHandle(base());
    const localId = handle.createFeature(placed({ n: 1 })).getId()!;
    handle.updateFeature('a', set({ size: 2 }));
    handle.deleteFeature('b');
    const written = handle.getCurrentRevision();
    handle.updateFeatures([localId, 'a', 'b'], set({ later: true }));

    const persisted = new Promise<ChangeEvents['features-persisted']>((resolve) =>
      handle.once('features-persisted', (_event, payload) => resolve(payload)),
    );
    // The key name puts the remote id into the properties of created features only, so '7' gains
    // key while 'a2' does not.
    handle.persistRevision(written, [{ localId, remoteId: '7' }], [{ localId: 'a', remoteId: 'a2' }], 'key');
    expect(handle.getBaseFeatureSet().map((feature) => [feature.getId(), feature.getProperties()])).toEqual([
      ['a2', { name: 'A', size: 2 }],
      ['7', { n: 1, key: '7' }],
    ]);
    expect(listsAt(handle).updated).toEqual([
      ['7', { later: true }],
      ['a2', { later: true }],
    ]);
    expect(await persisted).toMatchObject({
      createdFeatures: [{ temporaryId: localId, feature: { id: '7' } }],
      updatedFeatures: [{ temporaryId: 'a', feature: { id: 'a2' } }],
      deletedFeatureIds: ['b'],
      revision: written,
    });
    // The written revision is the new base, so nothing before it can be asked for.
    expect(() => listsAt(handle, BASE_REVISION)).toThrow('revision is not valid');
  });

  // Each function gets the ids of two created features and returns rows of local and remote id. A
  // row passes the checks that come before its own: the duplicates, for example, have the right
  // length and known local ids, but share the remote id '1'. Only the last row gives pairs for
  // updates, since an empty list there means that ids stay.
  it.each<[string, (ids: string[]) => unknown[][], string[][]?]>([
    ['same length', ([one]) => [[one, '1']]],
    [
      'included in created features',
      ([one]) => [
        [one, '1'],
        ['a', '2'],
      ],
    ],
    ['duplicated ids', (ids) => ids.map((id) => [id, '1'])],
    ['non strings', (ids) => ids.map((id, n) => [id, n])],
    ['no pair for the feature a', (ids) => ids.map((id, n) => [id, `${n}`]), [['b', 'b']]],
  ])('persists nothing of pairs that fail with "%s"', (text, inserted, updated = []) => {
    const handle = new FeatureSetChangeHandle(base());
    const ids = idsOf(handle.createFeatures([placed(), placed()])) as string[];
    handle.updateFeature('a', set({ size: 2 }));
    const before = listsAt(handle);
    // The cast lets numbers through as remote ids, which the types would forbid.
    const pairs = (rows: unknown[][]) => rows.map(([localId, remoteId]) => ({ localId, remoteId })) as never;
    const revision = handle.getCurrentRevision();
    expect(() => handle.persistRevision(revision, pairs(inserted(ids)), pairs(updated))).toThrow(text);
    expect(listsAt(handle)).toEqual(before);
  });
});

describe('the change handles of all sources', () => {
  // Id and table name are separate so that two descriptions can share one table, and with it the
  // moniker '{x}' plus table name.
  const table = (id: string, tableName = id) => ({
    id,
    type: 'dbFeatureType',
    tableName,
    service: { id: 'db', type: 'db', dbType: 'gpkg', connectionString: 'x' },
  });
  const over = (source: object, id: string) => ({ id, type: 'query', source, filter: { operator: 'and' } });

  // Both references name a feature 'a' and differ only in the moniker, so a mix-up of sources
  // would show. Towns is known only through the query in the legend, roads only through the
  // configuration.
  it('edits and resets features by reference, each in the handle of its source', async () => {
    const { data, show, describe } = createDataContext({ featureSourceDescriptions: [table('roads')] });
    await show(over(table('towns'), 'large'));
    const all = data.combinedFeatureSetChangeHandle;
    const [town, road] = [new FeatureReference('a', '{x}towns'), new FeatureReference('a', '{x}roads')];
    await Promise.all([all.addBaseFeatures('{x}towns', base()), all.addBaseFeatures('{x}roads', base())]);
    await all.updateFeature(road, set({ name: 'changed' }));
    expect(await all.haveFeaturesPropertiesPendingChanges([town])).toBe(false);
    expect(await all.haveFeaturesPropertiesPendingChanges([town, road])).toBe(true);

    // A query over the roads table leads to the same handle as '{x}roads', so the edits made here
    // are undone by the reset through the combined handle.
    const handle = await data.changeHandleTransitorySetManager.getItem(
      await describe(over(table('roads'), 'q')),
    );
    handle.updateFeature('a', set({ added: 1 }));
    handle.deleteFeature('b');
    await all.resetPropertiesOfAllFeatures('{x}roads');
    expect((await all.getReducedFeatureAtLatestRevision(road))?.getProperties()).toEqual({
      name: 'A',
      size: 1,
    });
    await all.clear('{x}roads');
    expect([await all.hasFeature(road), await all.hasFeature(town)]).toEqual([false, true]);
  });

  it('keeps no history for a store in memory', async () => {
    const { data, show } = createDataContext();
    await show({ id: 'drawing', type: 'inMemoryStore', name: 'drawing' });
    const handle = await data.featureSetChangeHandleProvider.getByMoniker('drawing');
    expect(handle).toBeInstanceOf(FeatureSetChangeAccumulator);
    await expect(data.combinedFeatureSetChangeHandle.clear('drawing')).rejects.toThrow('keeps no history');
  });

  // What the legend shows wins over what is configured, and several queries over one source are no
  // conflict, whereas two plain sources with one moniker are.
  it.each<[string, object[], object[], string]>([
    ['the first of two queries', [over(table('t'), 'one'), over(table('t'), 'two')], [table('t')], 'one'],
    ['the configured one', [table('other')], [table('t')], 't'],
    [
      'past what cannot be read or named',
      [{ id: 'odd', type: 'unheardOf' }, over({ type: 'union', sources: [] }, 'nameless')],
      [{ id: 'broken', type: 'dbFeatureType', service: 'missing' }, table('t')],
      't',
    ],
    ['two shown', [table('t'), table('twin', 't')], [], 'IllegalState: legendHandle must not contain'],
    ['two configured', [], [table('t'), table('twin', 't')], 'InvalidArgument: More than one feature source'],
    ['none', [], [], 'InvalidArgument: There is no feature source description for {x}t moniker'],
  ])('finds by moniker: %s', async (_case, shown, featureSourceDescriptions, expected) => {
    const { data, show } = createDataContext({ featureSourceDescriptions });
    await show(...(shown as never[]));
    const found = data.featureSourceDescriptionProvider.getByMoniker('{x}t');
    // A colon marks the expected text as an error message; the description ids here have none.
    if (expected.includes(':')) await expect(found).rejects.toThrow(expected);
    else expect((await found).getId()).toBe(expected);
  });
});
