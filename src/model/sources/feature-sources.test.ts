/*
 * These tests build feature sources from nested plain records and check their monikers, their
 * written form and what they refuse. The helpers at the top matter most: one model manager sends
 * each nested record to the factory of its category, and that factory passes the same manager on,
 * so a whole tree is built from one call. The later tests cover models made in code from values, a
 * vector set lookup and the choice of picture styles.
 */
import { describe, expect, it } from 'vitest';
import type { PlainObject } from '../../kernel/checks';
import { Factory } from '../../kernel/factories';
import { anyRecord, type Serialisable } from '../kit';
import { modelsOf } from '../models.fixture';
import { baseServiceFactoryPatterns } from '../services/services';
import {
  Dataset,
  JoinSource,
  MergeFsdModel,
  ProjectionRulesFsdModel,
  QueryFsdModel,
  SchemaProjectionFsdModel,
} from './composed-sources';
import { featureSourceDescriptionPatterns, queryFsdModelFactory } from './feature-sources';
import { WmsPrefferedStyle } from './raster-sources';
import type { FeatureSourceModel } from './source-kit';
import { VectorSetLayer } from './vector-sources';

/**
 * A minimal model for categories without a factory here. The two name getters are what a feature
 * type needs to form a moniker such as {n}roads from its type name.
 */
const plain = (asset: PlainObject) => ({
  getNamespace: async () => asset.namespace,
  getLocalName: async () => asset.localName,
  toAsset: async () => asset,
});
const sources = new Factory<FeatureSourceModel>(featureSourceDescriptionPatterns);
/**
 * Real factories serve the categories whose models take part in monikers. Join sources are matched
 * by any record, since the test data give them no type.
 */
const factories: Record<string, { create(...args: unknown[]): unknown }> = {
  featureSourceDescription: sources,
  service: new Factory(baseServiceFactoryPatterns),
  joinSource: new Factory(anyRecord(JoinSource)),
};
const modelManager = {
  // The manager passes itself on, which works because its name is looked up only when a model is
  // asked for. For an unknown category the optional call gives undefined, and the plain model
  // steps in.
  getModel: async (category: string, asset: unknown) =>
    factories[category]?.create(asset, modelManager) ?? plain(asset as PlainObject),
};
const build = (asset: PlainObject) => sources.create(asset, modelManager);

/**
 * The address u is what shows up in the monikers below, as in {u}roads.
 */
const wms = { id: 's', type: 'wmsService', url: 'u' };
/**
 * A database has no address, so its connection string takes that place in a moniker.
 */
const db = { id: 'd', type: 'db', connectionString: 'data/roads.gpkg' };
const tiles = { type: 'vectorTileLayer', id: 't', service: wms, layerName: 'roads', cacheVersion: 3 };
/**
 * Two sources that differ in nothing but the local name, so that order and sorting can be seen in
 * the results.
 */
const wfs = (localName: string) => ({
  type: 'wfsFeatureType',
  typeName: { namespace: 'n', localName },
  service: wms,
});

describe('monikers', () => {
  // The layer's entries are added per row, because they make up the last part of its moniker.
  const qapt = { type: 'qaptLayer', service: { id: 'q', type: 'qaptService', url: 'u', application: 'app' } };
  const join = {
    type: 'join',
    leftSource: { source: wfs('a'), joinAttribute: 'x' },
    rightSource: { source: wfs('b'), joinAttribute: 'x' },
  };
  // The first column is the expected moniker and also the title of the test. A query adds nothing
  // to its source's moniker, even when nested twice. An empty featureClassId gives an empty
  // moniker, while an absent one leads to the service and layer name. Merged sources appear sorted
  // although the row lists b first.
  it.each<[string, PlainObject]>([
    ['{n}roads', wfs('roads')],
    ['{n}roads', { type: 'query', source: { type: 'query', source: wfs('roads'), filter: {} }, filter: {} }],
    ['{data/roads.gpkg}roads', { type: 'dbFeatureType', service: db, tableName: 'roads' }],
    ['{data/roads.gpkg}base', { type: 'dbTileLayer', service: db, layerName: 'base' }],
    ['{u}roads', { type: 'wmsLayer', service: wms, layerName: 'roads' }],
    ['{u}roads', tiles],
    ['', { type: 'geoJsonFile', service: wms, layerName: 'x', featureClassId: '' }],
    ['{u}x', { type: 'geoJsonFile', service: wms, layerName: 'x' }],
    ['{m}x', { type: 'geoJsonFile', service: { id: 'm', type: 'geoJsonInMemoryService' }, layerName: 'x' }],
    ['{u}17', { type: 'qaptFeatureClass', service: wms, sourceItemId: 17 }],
    [
      'app;u;1|2;3|4',
      {
        ...qapt,
        legendEntries: [
          { Id: 1, LegendId: 2 },
          { Id: 3, LegendId: 4 },
        ],
      },
    ],
    ['app;u;', { ...qapt, legendEntries: [] }],
    ['u', { type: 'searchBackendDataset', service: wms, backendDatasetId: 'a' }],
    ['custom-search-{s1}', { type: 'customSearchDataset', id: 's1', handler: () => {} }],
    ['join_joinSource_{n}a_joinSource_{n}b', join],
    ['merge-{{n}a}-{{n}b}', { type: 'merge', sources: [wfs('b'), wfs('a')] }],
    ['{n}a', { type: 'merge', sources: [wfs('a')] }],
    ['merge-', { type: 'merge', sources: [] }],
    ['files-{n}a', { type: 'blob', name: 'files', source: wfs('a'), featureTypeMetadata: {} }],
  ])('%s', async (moniker, asset) => {
    // The method is optional in the type. If a kind lacked it, the result would be undefined and
    // the comparison would fail, as it should.
    expect(await build(asset).getMoniker?.()).toBe(moniker);
  });

  it('are missing where a kind has none, and others can see it', () => {
    // A record with just an id and a type is enough here, since the references are not needed
    // until somebody asks for them.
    for (const type of ['wmtsLayer', 'slippyMapLayer', 'union', 'schemaProjection', 'simpleImageFile']) {
      // Looking for the name also covers inherited methods, so a method that merely answers
      // undefined would not pass.
      expect('getMoniker' in build({ id: 'a', type }), type).toBe(false);
    }
  });
});

it('a record holds what it refers to, in its own form', async () => {
  // The service goes in as a record, becomes a model and has to come out as a record again. Both
  // levels write their missing members as null.
  const form = await build({
    id: 'a',
    type: 'slippyMapLayer',
    service: { id: 'o', type: 'osmService' },
  }).toAsset();
  expect(form).toMatchObject({
    id: 'a',
    layerName: null,
    service: { id: 'o', type: 'osmService', url: null },
  });

  // The filter is a stored tree and the source a model; the record must contain the plain form of
  // each.
  const query = new QueryFsdModel(build(wfs('a')), { operator: 'and', operands: [] });
  expect(await query.toAsset()).toMatchObject({
    filter: { operator: 'and' },
    source: { typeName: { localName: 'a' } },
  });
});

it("a platform's file is written without its extent", async () => {
  const file = { type: 'zentroPlatformGeoJsonFile', displayName: 'Wells', isShared: false, isPromoted: true };
  const form = await build({ ...file, service: wms, extent: [1, 2, 3, 4], extentCrs: 'EPSG:4326' }).toAsset();
  expect(form).toMatchObject({ ...file, service: { url: 'u' } });
  // Searching by prefix catches both extent and extentCrs, and would also catch a key that is
  // present without a value.
  expect(Object.keys(form).filter((name) => name.startsWith('extent'))).toEqual([]);
});

it('vector tiles refuse a cache version that is a text', () => {
  // The check happens while the model is built, so a text is refused before anything uses it, even
  // one that reads as a number.
  expect(() => build({ ...tiles, cacheVersion: '3' })).toThrow('asset.cacheVersion must be a finite number');
});

it('a dataset keeps the models of its sources, in order', async () => {
  const dataset = new Dataset.ModelAssetBased({ id: 'd', sources: [wfs('b'), wfs('a')] }, modelManager);
  const first = await dataset.getSources();
  // Datasets keep the given order, b before a, where a merge would sort its monikers.
  expect(await Promise.all(first.map((source) => source.getMoniker?.()))).toEqual(['{n}b', '{n}a']);
  // Identity is compared, not equality: a second call may not build new models.
  expect((await dataset.getSources())[0]).toBe(first[0]);
});

it('models made in code refuse what they cannot use', async () => {
  // A single model is not a list of models, and the type has to be bypassed to try it.
  expect(() => new MergeFsdModel(build(wfs('a')) as never)).toThrow(
    'InvalidArgument: Invalid sources provided.',
  );
  // The empty filter is accepted as an object, which leaves the missing source as the one thing to
  // report.
  expect(() => new QueryFsdModel(null, {} as never)).toThrow('ArgumentNull: source is null');
  // A promised rule is allowed, and the aliases it lacks are written as null.
  const rules: Serialisable = new ProjectionRulesFsdModel(Promise.resolve({ includeFields: 'allAliased' }));
  expect(await rules.toAsset()).toMatchObject({ includeFields: 'allAliased', aliases: null });
  // The type belongs to the kind but is hidden from its written form.
  expect(await rules.toAsset()).not.toHaveProperty('type');
});

it('a projection made in code is written with its rules and its source', async () => {
  // The first argument only selects the model by its type; the ones after it are the source and
  // the filter for the constructor.
  const query = queryFsdModelFactory.create({ type: 'query' }, build(wfs('a')), { operator: 'and' });
  const rules = new ProjectionRulesFsdModel({ aliases: [{ name: 'a', alias: 'b' }] });
  // The record nests three levels, and each has to be written out in full: the rules, the query
  // and the query's own source.
  expect(await new SchemaProjectionFsdModel(query as FeatureSourceModel, rules).toAsset()).toMatchObject({
    projectionRule: { aliases: [{ name: 'a', alias: 'b' }] },
    source: { type: 'query', source: { typeName: { localName: 'a' } } },
  });
});

it("a layer of a vector set takes the set from its service's metadata", async () => {
  // The metadata want all of these addresses, but the test does not depend on them, so each gets
  // the same value.
  const addresses = ['liveUrl', 'tileUrl', 'tileInfoUrl', 'styleSetUrl', 'styleSetSymbolsUrl'];
  // One set has more than an id, which shows whether the whole entry is taken or just its name.
  const serviceMetadata = {
    id: 'm',
    type: 'vectorServiceMetadata',
    styleSets: [],
    vectorSets: [{ id: 'water' }, { id: 'roads', level: 3 }],
    ...Object.fromEntries(addresses.map((name) => [name, 'u'])),
  };
  const service = {
    id: 'v',
    type: 'vectorService',
    namedServiceId: 'n',
    url: 'u',
    subdomains: [],
    serviceMetadata,
  };
  // The layer names its set by id only; the details have to come from the metadata two levels
  // down, through the service.
  const recordOf = (vectorSet: string) =>
    VectorSetLayer.create(
      { id: 'l', layerName: 'l', service, vectorSet },
      modelsOf({}).modelManager,
    ).toAsset();
  // The id has been replaced by the complete entry, level included.
  expect((await recordOf('roads')).vectorSet).toEqual({ id: 'roads', level: 3 });
  // An id that the metadata do not list leaves the key out altogether instead of writing null or
  // the bare id.
  expect(await recordOf('rails')).not.toHaveProperty('vectorSet');
});

it("a picture's known styles come best first, each once", () => {
  // The input tests three things at once: an unknown style is dropped, a repeated one appears
  // once, and the preferred order wins over the given one.
  const styles = ['ShadedReliefImageChain', 'odd', 'TrueColorImageChain', 'TrueColorImageChain'];
  expect(new WmsPrefferedStyle().getPrefferedStyleNames(styles)).toEqual([
    'TrueColorImageChain',
    'ShadedReliefImageChain',
  ]);
});
