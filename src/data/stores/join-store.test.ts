import { expect, it } from 'vitest';
import type { Properties } from '../../geo';
import { type Chunk, FeatureChunk } from '../changes/feature-chunk';
import type { FeatureSetChangeHandle } from '../changes/feature-set-change-handle';
import { createDataContext, featureOf, pointAt } from '../data.fixture';
import type { FilterAddressedStoreClient } from './store';

const typeOf = (localName: string) => ({
  type: 'wfsFeatureType',
  typeName: { namespace: 'urn:world', localName },
  geometryFieldName: 'shape',
  geometryType: 'Point',
  primaryKeyFieldName: 'id',
  service: { id: 'service', type: 'wfsService' },
});

/** Its left join attribute has no alias; the right one is called the same. */
const join = {
  id: 'join',
  type: 'join',
  leftSource: { source: typeOf('towns'), joinAttribute: 'land', aliases: { name: 'town', note: 'note' } },
  rightSource: {
    source: typeOf('lands'),
    joinAttribute: 'code',
    aliases: { name: 'country', remark: 'note', code: 'land' },
  },
};

/** The join's change handle knows the given features. What reaches the services is listed. */
async function withJoin(known: Record<string, Properties> = {}) {
  const writes: unknown[] = [];
  const clientOf = (type: string): Partial<FilterAddressedStoreClient> => {
    // Sees attributes under the names of the source, so town or country set to refused makes the
    // left or right side fail. It throws before listing, which leaves only accepted writes in the
    // list.
    const note = (id: string, chunk: Chunk) => {
      if (chunk.getProperties()?.name === 'refused') throw new Error('refused');
      writes.push([id, { ...chunk.getProperties(), ...(chunk.getGeometry() && { shape: true }) }]);
    };
    return {
      async insertFeatures([chunk]) {
        note(`new ${type}`, chunk!);
        // Each new row gets the type and a 9 as its id, so a feature inserted on both sides
        // becomes towns9__lands9.
        return { results: [`${type}9`], final: true };
      },
      async updateFeatures([pair]) {
        // The second operand of the filter holds the id of the row, which makes an update of row 1
        // read as towns 1.
        note(`${type} ${Object((await pair!.filter.toAsset()).operands[1]).value}`, pair!.featureChunk);
        return { final: true };
      },
    };
  };
  const { data, describe, show } = createDataContext(
    { featureSourceDescriptions: [join] },
    {
      extendedFeatureStoreClientFactoryPatterns: [
        { creator: ({ typeName }) => clientOf(typeName.localName) as never },
      ],
    },
  );
  await show('join');
  const model = await describe('join');
  const handle = await data.changeHandleTransitorySetManager.getItem(model);
  // Known features are the base that join values and attributes of a chunk are later compared
  // with.
  handle.addBaseFeatures(Object.entries(known).map(([id, properties]) => featureOf(id, properties)));
  const repository = await data.featureRepositoryProvider.getByMoniker(await model.getMoniker!());
  // Collects the ids announced for parts that were written although the call as a whole failed.
  const givenIds: string[] = [];
  repository.on('ids-given-before-failure', (_event, pairs) =>
    givenIds.push(...pairs.map(({ localId, remoteId }) => `${localId} is ${remoteId}`)),
  );
  return { writes, givenIds, repository, handle };
}

// The right side is linked by the join value of the feature. When that is empty or absent, the id
// just given to the left row, towns9, takes its place, so the left side has to be inserted first.
it.each([
  [{ land: 48 }, 48],
  [{ land: '' }, 'towns9'],
  [{}, 'towns9'],
])('inserts both sides of a feature with %j, linked by %s', async (own, code) => {
  const { repository, writes } = await withJoin();
  // Both sides have an alias called note, so its value is written twice, as note and as remark.
  const featureChunk = new FeatureChunk(pointAt(1), { town: 'Hel', country: 'Poland', note: 'both', ...own });
  expect(await repository.insertFeature({ id: 'local', featureChunk })).toEqual({
    localId: 'local',
    remoteId: 'towns9__lands9',
  });
  expect(writes).toEqual([
    ['new towns', { name: 'Hel', note: 'both', shape: true, ...own }],
    ['new lands', { name: 'Poland', remark: 'both', code }],
  ]);
});

const country = new FeatureChunk(null, { country: 'P' });
// Each row has the id, the known properties, the chunk, the expected writes and, if it changes,
// the new id. A geometry goes to the left side only. The number 48 and the text 48 count as the
// same join value, and a country that repeats the known one may accompany a new value. In the
// escaped id, %5F stands for the underscore of a_. A missing partner is inserted with the known
// join value or, failing that, the left id 1.
it.each<[string, Properties, Chunk, unknown[], string?]>([
  ['1__2', { land: 'pl' }, new FeatureChunk(pointAt(1)), [['towns 1', { shape: true }]]],
  ['1__2', { land: 48 }, country, [['lands 2', { name: 'P' }]]],
  ['1__2', { land: 48 }, new FeatureChunk(null, { land: 49 }), [['towns 1', { land: 49 }]]],
  [
    '1__2',
    { land: 48 },
    new FeatureChunk(null, { land: '48', country: 'P' }),
    [
      ['towns 1', { land: '48' }],
      ['lands 2', { name: 'P' }],
    ],
  ],
  [
    '1__2',
    { land: 'pl', country: 'P' },
    new FeatureChunk(null, { land: 'de', country: 'P' }),
    [
      ['towns 1', { land: 'de' }],
      ['lands 2', { name: 'P' }],
    ],
  ],
  ['1__2', { land: null }, country, [['lands 2', { name: 'P' }]]],
  [
    '__a%5F__b',
    {},
    new FeatureChunk(null, { note: 'n' }),
    [
      ['towns a_', { note: 'n' }],
      ['lands b', { remark: 'n' }],
    ],
  ],
  ['1__@rightIdStub', { land: 'pl' }, new FeatureChunk(null, { town: 'T' }), [['towns 1', { name: 'T' }]]],
  ['1__@rightIdStub', { land: 'pl' }, country, [['new lands', { name: 'P', code: 'pl' }]], '1__lands9'],
  ['1__@rightIdStub', {}, country, [['new lands', { name: 'P', code: '1' }]], '1__lands9'],
])(
  'updates the sides of %s with %j that a chunk changes: case %#',
  async (id, known, featureChunk, expected, remoteId = id) => {
    // The properties are known under the same id that is updated, so the join value before the
    // write can be looked up.
    const { repository, writes } = await withJoin({ [id]: known });
    expect(await repository.updateFeature({ id, featureChunk })).toEqual({ localId: id, remoteId });
    expect(writes).toEqual(expected);
  },
);

const pair = (id: string, properties: Properties) => ({
  id,
  featureChunk: new FeatureChunk(null, properties),
});

it('makes a missing partner once, also when a call updates its feature twice', async () => {
  const id = '1__@rightIdStub';
  const { repository, writes } = await withJoin({ [id]: { land: 'pl' } });
  const pairs = await repository.updateFeatures([
    pair(id, { country: 'older' }),
    pair(id, { country: 'newer' }),
  ]);
  // Both results carry the id of the partner that the first pair created; the second pair then
  // updates lands9 instead of inserting another row.
  expect(pairs!.map(({ remoteId }) => remoteId)).toEqual(['1__lands9', '1__lands9']);
  expect(writes).toEqual([
    ['new lands', { name: 'older', code: 'pl' }],
    ['lands lands9', { name: 'newer' }],
  ]);
});

it('tells the ids of the sides that were made before a failure', async () => {
  const id = '1__@rightIdStub';
  const { repository, givenIds } = await withJoin({ [id]: {} });
  // The first fails on its right side after the left was written, the second on its left side
  // before anything was, and the third succeeds.
  const inserts = [
    pair('half', { country: 'refused' }),
    pair('none', { town: 'refused' }),
    pair('whole', {}),
  ];
  await expect(repository.insertFeatures(inserts)).rejects.toThrow('refused');
  // The missing partner is created before the left side refuses, so its id has to be announced
  // too.
  await expect(repository.updateFeature(pair(id, { town: 'refused', country: 'P' }))).rejects.toThrow(
    'refused',
  );
  // Sorted, because the test doesn't fix the order of the announcements. No id is told for none,
  // which has no written side.
  expect(givenIds.toSorted()).toEqual([
    `${id} is 1__lands9`,
    'half is towns9__@rightIdStub',
    'whole is towns9__lands9',
  ]);
});

it('gives no partner a join value that is only pending, and a new one the last that is written', async () => {
  const [id, partnerless] = ['1__2', '3__@rightIdStub'];
  const { repository, handle, writes } = await withJoin({ [id]: { land: 'pl' }, [partnerless]: {} });
  // This value is only pending in the handle. The stored one is still pl, so partner 2 is still
  // the right one for the write that follows.
  handle.updateFeature(id, new FeatureChunk(null, { land: 'de' }));
  await repository.updateFeature(pair(id, { country: 'P' }));
  // The first pair creates the partner, yet with the code de from the second pair, the last join
  // value this call writes. Otherwise the new row would be linked by a value that is replaced at
  // once.
  await repository.updateFeatures([
    pair(partnerless, { country: 'G' }),
    pair(partnerless, { land: 'de', country: 'Germany' }),
  ]);
  expect(writes).toEqual([
    ['lands 2', { name: 'P' }],
    ['new lands', { name: 'G', code: 'de' }],
    ['towns 3', { land: 'de' }],
    ['lands lands9', { name: 'Germany' }],
  ]);
});

it('writes no attributes to the old partner of a feature that has a new join value', async () => {
  const { repository, handle, writes } = await withJoin({ '1__2': { land: 48, country: 'Poland' } });
  const write = (id: string, properties: Properties) => repository.updateFeature(pair(id, properties));
  const expectRefusal = (id: string, properties: Properties) =>
    expect(write(id, properties)).rejects.toThrow('read again');
  const changes = handle as FeatureSetChangeHandle;

  // The refused write changes no stored join value, so partner 2 can still be written next.
  await expect(write('1__2', { land: 49, town: 'refused' })).rejects.toThrow('refused');
  await write('1__2', { country: 'P' });
  changes.updateFeature('1__2', new FeatureChunk(null, { land: 49 }));
  await write('1__2', { land: 49 });
  // The id still names partner 2 while the stored value is now 49, so a changed country would land
  // in the wrong row.
  await expectRefusal('1__2', { country: 'Germany' });
  // Persisting the revision makes 49 the known value but leaves the id as it was, so the refusal
  // must outlast it.
  changes.persistRevision(changes.getCurrentRevision(), [], []);
  await expectRefusal('1__2', { country: 'Germany' });
  await expectRefusal('1__2', { land: 49, country: 'Germany' });
  // Poland is what the handle knows already, so nothing about the old partner would change, and
  // the write passes.
  await write('1__2', { land: 49, country: 'Poland' });

  // Read again, it has its new partner's id. With the old value back, the old id is right once more.
  changes.addBaseFeature(featureOf('1__3', { land: 49, country: 'Germany' }));
  await write('1__3', { country: 'G' });
  // Written under the new id, this makes 1__3 the outdated one and 1__2 valid again, as the next
  // two writes show.
  await write('1__3', { land: '48' });
  await expectRefusal('1__3', { country: 'Poland' });
  await write('1__2', { country: 'PL' });
  await write('1__2', { land: 50 });
  // The value returns to 48 in the same chunk, the one partner 2 belongs to, so its attributes may
  // come along.
  await write('1__2', { land: '48', country: 'Polska' });
  expect(writes).toEqual([
    ['lands 2', { name: 'P' }],
    ['towns 1', { land: 49 }],
    ['towns 1', { land: 49 }],
    ['lands 2', { name: 'Poland' }],
    ['lands 3', { name: 'G' }],
    ['towns 1', { land: '48' }],
    ['lands 2', { name: 'PL' }],
    ['towns 1', { land: 50 }],
    ['towns 1', { land: '48' }],
    ['lands 2', { name: 'Polska' }],
  ]);
});

it('writes nothing that it cannot place or link, and no right side after a left one that failed', async () => {
  const { repository, writes } = await withJoin();
  // The first pair could be written by itself. The unknown attribute in the second must be found
  // before any write begins.
  await expect(
    repository.updateFeatures([pair('1__2', { town: 'T' }), pair('3__4', { size: 1 })]),
  ).rejects.toThrow('no alias of the join names the attribute size');
  // The pairs of one feature are judged together: neither would be refused alone, but side by side
  // they change the partner and write to it.
  await expect(
    repository.updateFeatures([pair('1__2', { land: 'de' }), pair('1__2', { country: 'Germany' })]),
  ).rejects.toThrow('together with attributes of its partner');
  await expect(repository.updateFeature(pair('1', { town: 'T' }))).rejects.toThrow('not the id of a joined');
  // A new partner needs the known join value of its feature, and this handle knows no features.
  await expect(repository.updateFeature(pair('1__@rightIdStub', { country: 'P' }))).rejects.toThrow(
    'not in base feature set',
  );
  // The left side is refused, and the empty list below shows that the right one was not inserted
  // after it.
  await expect(repository.insertFeature(pair('local', { town: 'refused', country: 'P' }))).rejects.toThrow(
    'refused',
  );
  await expect(repository.deleteFeature('1__2')).rejects.toThrow('NotImplemented');
  expect(writes).toEqual([]);
});
