import { concat, from, NEVER } from 'rxjs';
import { expect, test, vi } from 'vitest';
import type { Recordset } from '../../data';
import { Lifetime } from '../../kernel/lifetime';
import type { Query } from '../contract/legend';
import type { ApiRooms } from '../inputs';
import { answerOf, expectRefusal } from '../refusals.fixture';
import { createQueriesApi } from './queries';

/**
 * By default a source neither delivers nor completes, which suits tests that do not read data.
 */
function openQueries(getRecords: Recordset['getRecords'] = () => NEVER) {
  const lifetime = new Lifetime();
  // Just 'towns' can be loaded; another id makes add fail after its arguments have passed the
  // check.
  const getModel = async (_category: string, id: string) =>
    id === 'towns' ? {} : Promise.reject(new Error('none'));
  const rooms = {
    models: { modelManager: { getModel }, crsManager: { getCRS: vi.fn() } },
    data: { recordsetManager: { getRecordset: async () => ({ getRecords }) } },
    lifetime,
  } as unknown as ApiRooms;
  // Features pass through unconverted, so plain numbers can play their part.
  const queries = createQueriesApi(rooms, async (features) => features as never);
  const add = async (queryName?: string, featureSourceDescriptionId = 'towns') =>
    (await answerOf<{ query: Query }>(queries.add, { featureSourceDescriptionId, filter: {}, queryName }))
      .query;
  return { queries, add, lifetime };
}

test.each<['add' | 'find' | 'remove' | 'getData', unknown, string]>([
  ['add', [], 'config is mandatory. It has to be an object'],
  ['add', {}, 'featureSourceDescriptionId is mandatory. It has to be a string'],
  [
    'add',
    { featureSourceDescriptionId: 'towns', filter: 'id' },
    'filter is mandatory. It has to be an object',
  ],
  ['find', null, 'config has to be an object'],
  ['find', { id: 1, name: 1 }, 'id must be a string'],
  ['find', { id: null, name: 1 }, 'name must be a string'],
  ['remove', 1, 'id is mandatory. It has to be a string'],
  ['getData', undefined, 'config is mandatory. It has to be an object'],
  ['getData', { maxFeatures: 0 }, 'maxFeatures must be a positive number'],
])('%s refuses %j', async (name, config, rule) => {
  const { queries, add } = openQueries();
  // Lays a query's methods over those of the API, so one table can name getData next to add, find
  // and remove.
  await expectRefusal({ ...queries, ...(await add()) }[name], [config], `InvalidArgument: ${rule}`);
});

test('queries are numbered, found within the call, and removed', async () => {
  const { queries, add } = openQueries();
  // The second call fails but has already used number 2, which is why the ids below are 1, 3 and
  // 4.
  await Promise.all([add('a'), add('failed', 'nowhere'), add('a'), add()]);
  const find = (config: object) => {
    let found: Query[] = [];
    // The callback must have run by the time find returns; otherwise found would still be empty on
    // the next line.
    queries.find(config, (answer) => (found = answer.queries));
    return found.map((query) => query.getId().replace('apiQueryEntry', '')).join();
  };
  const third = 'apiQueryEntry3';
  // Id and name must both match, so the third query with name 'b' finds nothing. An empty name
  // lifts the id as well and gives all three.
  const searches = [{}, { name: 'a' }, { id: third }, { id: third, name: 'b' }, { id: third, name: '' }];
  expect(searches.map(find)).toEqual(['1,3,4', '1,3', '3', '', '1,3,4']);
  queries.remove(third, vi.fn());
  expect(find({})).toBe('1,4');
  await expectRefusal(
    queries.remove,
    [third],
    'Error while removing query: Cannot find a query with provided id',
  );
  queries.removeAll(vi.fn());
  expect(find({})).toBe('');
});

test('a read stops at its limit, or with its map', async () => {
  const { add, lifetime } = openQueries(() => concat(from([1, 2, 3] as never[]), NEVER));
  const { getData } = await add();
  // A null limit means no limit. As the source never completes, this read stays open until the map
  // ends.
  const endless = answerOf(getData, { maxFeatures: null });
  expect((await answerOf(getData, { maxFeatures: 2 })).features).toEqual([1, 2]);
  lifetime.end();
  expect((await endless).message).toBe('InvalidState: The map has been closed');
});

test('a source that fails beside others fails the read', async () => {
  // The source reports a failure and still delivers a record and completes. The record must not
  // reach the script as if it were the full result.
  const { add } = openQueries((onFailure) => {
    onFailure!({ description: { type: 'query' }, error: new Error('silent') });
    return from([1] as never[]);
  });
  await expectRefusal((await add()).getData, [{}], 'Error while getting query data : silent');
});
