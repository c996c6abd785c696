/*
 * Sends join descriptions through the recordset manager with a mocked WFS client, then compares
 * the joined features and the filters and options of each recorded read. The small builders at the
 * top nest queries whose filters carry the level's name, so an expected filter shows which levels
 * it came from. The read helper relies on the left read being the first call. A separate table at
 * the end checks the joined ids on their own, in both directions.
 */
import { describe, expect, it, vi } from 'vitest';
import type { Feature } from '../../geo';
import { mapCrs } from '../../geo/crs.fixture';
import type { PlainObject } from '../../kernel/checks';
import type { FilterAsset } from '../../model/filters/filter-tree';
import type { QueryClient, QueryOptions } from '../../services';
import { createDataContext, featureOf, idsOf, readAll } from '../data.fixture';
import { joinWfsIdParser } from './join';

const typeOf = (localName: string, serviceType = 'wfsService') => ({
  type: 'wfsFeatureType',
  typeName: { localName },
  service: { type: serviceType, id: 'service', storageId: 'store' },
});
const equals = (name: string, value: string): FilterAsset => ({
  operator: 'propertyIsEqualTo',
  operands: [
    { operator: 'valueReference', value: name },
    { operator: 'literal', value },
  ],
});
/**
 * A plain string stands for the filter that query() gives a level of that name, so all('view',
 * 'left') expects the filters of these two levels under one 'and'.
 */
const all = (...names: (string | FilterAsset)[]): FilterAsset => ({
  operator: 'and',
  operands: names.map((name) => (typeof name === 'string' ? equals(name, '1') : name)),
});
const query = (source: PlainObject, name = 'view') => ({ type: 'query', source, filter: equals(name, '1') });
/**
 * Both sides have a 'name' attribute, and the aliases keep them apart as 'town' and 'country' in
 * the joined feature.
 */
const joinOf = (left: PlainObject = typeOf('towns'), right: PlainObject = typeOf('lands')) => ({
  type: 'join',
  leftSource: { source: left, joinAttribute: 'land', aliases: { name: 'town' } },
  rightSource: { source: right, joinAttribute: 'code', aliases: { name: 'country' } },
});

/** The right type answers all its records to every request. */
async function read(
  description: PlainObject,
  towns: Feature[],
  lands: Feature[] | Error,
  options: QueryOptions = {},
) {
  // The type name picks the answer: 'towns' gets the left features, anything else the right ones.
  // An Error given as lands is thrown only when the right side is really read.
  const wfsClient = vi.fn<QueryClient>(({ source }) => async () => {
    const results = source?.typeName?.localName === 'towns' ? towns : lands;
    if (results instanceof Error) throw results;
    return { results, final: true };
  });
  const { data, services, describe } = createDataContext({}, { replacedServices: { wfsClient } });
  const features = await readAll(await data.recordsetManager.getRecordset(describe(description), options));
  // The recorded queries pass through prepareQuery first, so the tests compare the filter it makes
  // of nested queries, not the nesting itself.
  const reads = wfsClient.mock.calls.map(async ([asked, given]) => ({
    filter: (await services.prepareQuery(asked, mapCrs('EPSG:3857'))).filter,
    ...given,
  }));
  // Right reads are built from the values of the left answer, so the left one is always recorded
  // first. Without any call, left is undefined.
  const [left, ...rights] = await Promise.all(reads);
  return { features, left, rights };
}

describe('a join', () => {
  it('lays each left feature over its first partner, whether the values are numbers or texts', async () => {
    const { features, rights } = await read(
      query(joinOf()),
      [
        featureOf('1', { name: 'Gdańsk', land: 48, size: 1 }),
        featureOf('2', { name: 'Sopot', land: '48' }),
        featureOf('3', { name: 'Atlantis', land: '' }),
        featureOf('4', { name: 'Ys', land: null }),
      ],
      [
        featureOf('none', { name: 'Nowhere', code: '' }),
        featureOf('pl', { name: 'Poland', code: 48, size: 2 }),
        featureOf('late', { name: 'Rival', code: '48' }),
      ],
    );
    // 48 and '48' meet under one key. The empty text and null give no key, so Atlantis does not
    // match Nowhere although both hold ''. Rival shares the key 48 but comes after Poland and is
    // ignored.
    expect(idsOf(features)).toEqual(['1__pl', '2__pl', '3__@rightIdStub', '4__@rightIdStub']);
    expect(features.map((feature) => feature.getProperties())).toEqual([
      { town: 'Gdańsk', land: 48, size: 1, country: 'Poland', code: 48 },
      { town: 'Sopot', land: '48', size: 2, country: 'Poland', code: 48 },
      { town: 'Atlantis', land: '' },
      { town: 'Ys', land: null },
    ]);
    // Two towns share the only usable value, so there is one read, and its single comparison is
    // not wrapped in an 'or'.
    expect(rights.map(({ filter }) => filter)).toEqual([equals('code', '48')]);
  });

  it('asks for a hundred values at a time, in reads that neither end nor cut each other', async () => {
    // n % 250 repeats each value twice, so 500 towns name 250 values. The 0 among them counts as a
    // value.
    const towns = Array.from({ length: 500 }, (_, n) => featureOf(`${n}`, { land: n % 250 }));
    const { left, rights } = await read(query(joinOf()), towns, [], {
      clientId: 'layer',
      wfs: { maxFeatures: 500 },
    });
    expect(rights.map(({ filter }) => filter.operands.length)).toEqual([100, 100, 50]);
    // One left read and three right ones need four different client ids, or they would supersede
    // each other.
    expect(new Set([left!, ...rights].map(({ clientId }) => clientId)).size).toBe(4);
    // The limit belongs to the left read alone; on the right it could drop partners.
    expect([left!.wfs, rights[0]!.wfs]).toEqual([{ maxFeatures: 500 }, undefined]);
  });

  it('asks nothing of the right side without values, and fails with it', async () => {
    const lost = new Error('lost');
    // The right side would throw if asked. No towns, and then one town without a land, pass
    // because neither yields a value to ask for.
    expect((await read(query(joinOf()), [], lost)).features).toEqual([]);
    expect((await read(query(joinOf()), [featureOf('1')], lost)).features).toHaveLength(1);
    await expect(read(query(joinOf()), [featureOf('1', { land: 'a' })], lost)).rejects.toThrow('lost');
  });

  const projection = (source: PlainObject) => ({ type: 'schemaProjection', source, projectionRule: {} });
  const ofQuery = joinOf(query(typeOf('towns'), 'left'));
  const ofQueries = joinOf(query(query(query(typeOf('towns'), 'c'), 'b'), 'a'));
  // Queries lying directly on one another below the outermost arrive folded into one filter, hence
  // the nested all('a', all('b', 'c')). The outermost query stays separate, and a query behind a
  // join or a projection starts a new operand. A projection adds no filter.
  it.each([
    [query(ofQuery), all('view', 'left')],
    [query(query(joinOf(), 'layer')), all('view', 'layer')],
    [query(query(ofQuery, 'layer')), all('view', 'layer', 'left')],
    [query(projection(ofQuery)), all('view', 'left')],
    [query(query(projection(joinOf()), 'layer')), all('view', 'layer')],
    [query(ofQueries), all('view', all('a', all('b', 'c')))],
    [
      query(query(query(ofQueries, 'inner'), 'layer')),
      all('view', all('layer', 'inner'), all('a', all('b', 'c'))),
    ],
  ])('reads its left side under all filters on the way: case %#', async (description, filter) => {
    expect((await read(description, [], [])).left?.filter).toEqual(filter);
  });

  it('reads its right side under the filters of all queries there', async () => {
    const lands = query(query(query(typeOf('lands'), 'c'), 'b'), 'a');
    const { rights } = await read(query(joinOf(typeOf('towns'), lands)), [featureOf('1', { land: 48 })], []);
    // The comparison with the join values comes first, followed by the folded filter of the right
    // side's own queries.
    expect(rights[0]?.filter).toEqual(all(equals('code', '48'), all('a', all('b', 'c'))));
  });

  it('fails for two local tables, as it does for a right one', async () => {
    const table = { type: 'dbFeatureType', service: { type: 'db' } };
    const { rightSource, ...join } = joinOf(table);
    // The right table lies under two queries, while the table of patterns knows at most one, so
    // this case also depends on inner queries being folded before matching.
    const tables = { ...join, rightSource: { ...rightSource, source: query(query(table)) } };
    const { data, describe } = createDataContext();
    for (const view of [query(tables), query(query(tables))]) {
      const recordset = data.recordsetManager.getRecordset(describe(view), { crs: mapCrs('EPSG:3857') });
      // Chaining readAll to the promise catches a failure in creating the recordset as well as one
      // in reading it.
      await expect(recordset.then(readAll)).rejects.toThrow('must be over a wfsFeatureType');
    }
  });

  it('is empty when its left side is of no WFS', async () => {
    // A join over another service type matches no row but the last, which gives the empty
    // recordset, so the client is never called.
    expect((await read(query(joinOf(typeOf('towns', 'kvsService'))), [], [])).left).toBeUndefined();
  });
});

it.each([
  ['12', '7', '12__7'],
  ['_a_b%5F', '_c_', '_a_b%5F___c_'],
  ['a__b', 'c', '__a%5F%5Fb__c'],
  ['a_', '@rightIdStub', '__a%5F__@rightIdStub'],
  ['%5F', 'b__c', '__%255F__b%5F%5Fc'],
])('the ids %s and %s are joined as %s, and split again', (leftSourceId, rightSourceId, id) => {
  expect(joinWfsIdParser.create(leftSourceId, rightSourceId)).toBe(id);
  expect(joinWfsIdParser.parse(id)).toEqual({ leftSourceId, rightSourceId });
});
