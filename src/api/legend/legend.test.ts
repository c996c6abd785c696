/*
 * Runs the legend API against a real legend handle built from short outlines, so that both the
 * answers given to scripts and the resulting order of the legend can be checked. The helper
 * openLegend builds the handle and the API over it, and hands back shortcuts that read results
 * from either side. The tests go from refused arguments and query styles through finding and
 * adding to the items that a search gives out. Many of them start calls without waiting and then
 * await a later one, because the order of the calls is itself under test.
 */
import { describe, expect, test, vi } from 'vitest';
import { Lifetime } from '../../kernel/lifetime';
import type { LegendMember } from '../../model/legends/legends';
import {
  createLegendHandle,
  legendOf,
  modelManager,
  type Outline,
  outlinesOf,
} from '../../workspace/legend.fixture';
import type { LayerConfig, LegendItem } from '../contract/legend';
import { createUtilsApi } from '../map/utils';
import type { ScriptView } from '../map/view';
import { answerOf, expectRefusal } from '../refusals.fixture';
import type { LegendRooms } from './items';
import { describeLayers } from './layers';
import { createLegendApi } from './legend';
import { findStyleFaults } from './style-schema';

/**
 * An outline is a name for a single entry, or an array with a group's name first and its children
 * after it: ['g', 'c'] is group g holding c. The rooms hold no more than these tests need, hence
 * the cast. The handle is returned too, so that a test can spy on it or listen to its events.
 */
async function openLegend(...outlines: Outline[]) {
  const handle = createLegendHandle();
  handle.loadModel(await legendOf(...outlines));
  const lifetime = new Lifetime();
  const nameProvider = { getName: (member: LegendMember) => member.getName() };
  const legend = createLegendApi({
    models: { modelManager },
    workspace: { activeLegendHandleMain: handle, nameProvider },
    lifetime,
  } as unknown as LegendRooms);
  // Unwraps the items of a successful answer. Tests that expect a failure call legend.find
  // directly, because they need the message.
  const find = async (config: object) =>
    (await answerOf<{ legendItems: LegendItem[] }>(legend.find, config)).legendItems;
  // Reads from the handle and not through the API, so a wrong search result cannot hide a wrong
  // legend.
  const outline = async () => outlinesOf(await handle.getLegendEntries());
  return { legend, handle, lifetime, find, outline };
}

const wms = { definitionName: 'WMS', url: 'https://maps.example/wms', id: 'roads' } as const;
/**
 * Leaves out primaryKeyFieldName on purpose: one of the refusals below is about its absence.
 */
const wfs = { ...wms, definitionName: 'WFS', geometryFieldName: 'shape', geometryType: 'Point' } as const;
const extent = { bbox: [0, 0, 1, 1], bboxCrs: 'EPSG:4326' };
/**
 * The two methods that addQuery calls on a query, with a dataset that has no sources.
 */
const query = { getName: () => 'Query', getDatasetModel: () => ({ toAsset: async () => ({ sources: [] }) }) };

describe('what is refused', () => {
  // Gives the argument list for one add call. The members are laid over the base, which already
  // has the id 'roads', so layer({ ids: ['roads'] }) holds both id and ids and breaks the rule
  // that they exclude each other.
  const layer = (members: object, base: object = wms) => [{ ...base, ...members }];
  const korrind = { ...wms, definitionName: 'Korrind' };
  const supported =
    'definitionName. Supported values: WFS, WMS, WMTS, QAPT, OSM, Fennic, Korrind, ZentroPlatformWms';

  // A null counts as a missing value in these rules: with id null and name 5 the complaint is
  // about the name, and id null beside an empty ids array is judged by ids alone. The
  // definitionName 'constructor' is a name that plain objects inherit, so a bare lookup in a table
  // of kinds would find something for it; it has to be refused like an unknown kind.
  test.each<['find' | 'add' | 'addQuery', unknown[], string]>([
    ['find', ['abc'], 'config has to be an object'],
    ['find', [{ id: 5, name: 5 }], 'id has to be a string or an array'],
    ['find', [{ id: null, name: 5 }], 'name has to be a string or an array'],
    ['find', [{ successOnEmpty: 1 }], 'successOnEmpty has to be a boolean'],
    ['add', [null], 'config has to be an object'],
    ['add', layer({ ids: ['roads'] }), 'you can only specify id or ids at the same time'],
    ['add', layer({ name: 'a', names: ['a'] }), 'you can only specify name or names at the same time'],
    [
      'add',
      layer({ names: ['a'] }),
      'you can only specify single name/id or multiple names/ids pair at the same time',
    ],
    ['add', layer({ id: null, ids: [] }), "ids array shouldn't be empty"],
    ['add', [{ ids: ['a'], names: 'a' }], 'names should be an array'],
    ['add', layer({ opacity: 1.5 }), 'opacity should be in [0..1] range'],
    ['add', [{ ids: ['a'], names: [] }], 'number of names and ids should be equal'],
    ['add', [{ id: 'a' }], "service type (definitionName) isn't specified"],
    ['add', layer({ url: null }), "service URL or configuration URL isn't specified"],
    [
      'add',
      [korrind],
      'For Korrind entry configurationUrl or bbox/baseUrl/blob or bbox/baseUrl/minlevel/maxlevel should be specified',
    ],
    [
      'add',
      layer({ configurationUrl: 'a', baseUrl: 'b' }, korrind),
      'only configurationUrl or bbox/baseUrl/blob tuple or bbox/baseUrl/minlevel/maxlevel tuple should be specified',
    ],
    [
      'add',
      layer({ ...extent, baseUrl: 'b', minlevel: 0 }, korrind),
      'all parameters: bbox, baseUrl, minlevel and maxlevel should be specified',
    ],
    [
      'add',
      layer({ definitionName: 'Fennic', baseUrl: 'b', blob: 'c' }),
      'all parameters: bbox, baseUrl, blob should be specified',
    ],
    ['add', layer({ definitionName: 'SimpleImageFile' }), 'bbox cannot be null and should be an array'],
    ['add', layer({ definitionName: 'SimpleImageFile', bbox: [] }), 'bboxCrs cannot be null'],
    [
      'add',
      layer({ definitionName: 'ZentroPlatformWms', ...extent }),
      'supportedCrses cannot be null and should be an array',
    ],
    ['add', layer({ geometryFieldName: null }, wfs), 'geometryFieldName must be defined'],
    ['add', layer({ geometryType: 1 }, wfs), 'geometryType must be defined'],
    ['add', layer({}, wfs), 'primaryKeyFieldName must be defined'],
    ['add', layer({ definitionName: 'KVS', url: null }, wfs), 'kvsId cannot be null and should be a string'],
    ['add', [{ id: 'a', definitionName: 'GeoJsonData' }], supported],
    ['add', layer({ definitionName: 'constructor' }), supported],
    ['addQuery', ['query', {}], 'query has to be an object'],
    ['addQuery', [{}, {}], 'query object is invalid'],
    ['addQuery', [query, undefined], 'config has to be an object'],
    ['addQuery', [query, { style: { image: {} } }], 'style object is invalid'],
    ['addQuery', [query, { vector: {} }], 'style object is invalid'],
  ])('%s of %j', async (name, args, rule) => {
    const { legend, outline } = await openLegend('a');
    await expectRefusal(legend[name], args, `InvalidArgument: ${rule}`);
    // A refused call must leave the legend as it was, not just answer with an error.
    expect(await outline()).toEqual(['a']);
  });
});

/**
 * An attribute-based style with a single rule whose filter holds one literal. The cases below use
 * it to show that the text '5' is accepted as a literal and the number 5 is not.
 */
const ruleFor = (value: unknown) => ({
  primary: {
    entries: [{ filter: { operator: 'and', operands: [{ operator: 'literal', value }] }, style: 'red' }],
  },
});

// The object with just an id fails because it matches the static style and the feature style at
// once, and oneOf accepts a value that matches exactly one of its choices. The icon and the text
// style fail since the schema for queries takes rotationAngle, rotationOrigin and textStyle out of
// the configured styles.
test.each<[unknown, boolean]>([
  [{ fill: { color: '#ff0000' }, stroke: { pattern: '4, 2.5' } }, true],
  ['defaultStyle', true],
  [ruleFor('5'), true],
  [ruleFor(5), false],
  [{ id: 'fits both kinds' }, false],
  [{ icon: { rotationAngle: 5 } }, false],
  [{ selection: { textStyle: { style: {} } } }, false],
])("%j as a query's style: %s", (vector, isValid) => {
  expect(findStyleFaults({ vector }).length === 0).toBe(isValid);
});

describe('finding', () => {
  test('answers in the order of the legend, by id or else by name, and marks the positions', async () => {
    const { find } = await openLegend('a', 'b', ['group', 'c'], 'd');
    // The legend has four positions: a is 0, b is 1, the group is 2 and d is 3. The search names d
    // first, yet b comes first in the answer. The entry c is not found, since it sits inside the
    // group and a search looks at the top level.
    const items = await find({ id: ['d', 'c'], name: 'b' });
    expect(items.map((item) => [item.getId(), item.getPriority()])).toEqual([
      ['b', 1],
      ['d', 3],
    ]);
  });

  test('fails for a group and for nothing, unless nothing will do', async () => {
    const { legend, find } = await openLegend('a', ['group', 'c']);
    // Empty criteria match the group as well, and one member that cannot become an item fails the
    // whole search.
    expect((await answerOf(legend.find, {})).message).toMatch(/^Error while legend item lookup: Error: /);
    // An empty list is a criterion that nothing meets, unlike a missing one, which everything
    // meets. The refusal comes without the lookup prefix that other failures get.
    await expectRefusal(legend.find, [{ id: [] }], 'No legend items was found for given criteria');
    expect(await find({ name: 'c', successOnEmpty: true })).toEqual([]);
  });
});

describe('adding', () => {
  test('takes effect in the order of the calls, and a search sees it', async () => {
    const { legend, find } = await openLegend('a');
    // Not awaited, like the add after it. The search that follows must still see the entries of
    // both calls, in that order.
    legend.addQuery(query as never, { vector: { radius: 5 } } as never);
    const added = answerOf(legend.add, { ...wms, id: null, ids: ['x', 'y'], names: ['X', 'Y'] });
    expect((await find({})).map((item) => item.getName())).toEqual(['a', 'Query', 'X', 'Y']);
    // The query took number 1 when it was added, so the two layers get 2 and 3.
    expect((await added).ids).toEqual(['apiLegendEntry2', 'apiLegendEntry3']);
  });

  test('writes into the record, takes it again as it is then, and leaves its style alone', async () => {
    const { legend, outline } = await openLegend();
    const config: LayerConfig = { ...wms, name: 'Roads', style: { vector: 'red' } };
    await answerOf(legend.add, config);
    // What add writes into the script's own record: the single id and name as arrays, and the
    // image format it settled on.
    const written = { ids: ['roads'], names: ['Roads'], imageFormat: 'image/png' };
    expect(config).toEqual({ ...wms, name: 'Roads', style: { vector: 'red' }, ...written });
    // A copy holds the written ids next to the original id, which breaks the rule against giving
    // both. The very same object is accepted again below, with its new name.
    expect((await answerOf(legend.add, { ...config })).success).toBe(false);
    await answerOf(legend.add, Object.assign(config, { name: 'Again' }));
    // A frozen record cannot be written to, and that must not make the call fail.
    await answerOf(legend.add, Object.freeze({ ...wms, name: 'Frozen' }));
    expect(await outline()).toEqual(['Roads', 'Again', 'Frozen']);
  });

  test('tells a failed insertion', async () => {
    const { legend, handle } = await openLegend();
    // The rejection comes after the checks and the description have passed, so this covers the
    // failure text of the insertion itself.
    vi.spyOn(handle, 'insertLegendEntry').mockRejectedValue(new Error('full'));
    await expectRefusal(legend.add, [{ ...wms }], 'Error while adding legend item: Error: full');
  });

  // Each row holds what is laid over the WMS record, the expected source, and the expected members
  // of the entry. Worth noting: height bounds with just a lower bound are dropped, '{urn:a}b'
  // splits into namespace 'urn:a' and local name 'b' while a bare name gets an empty namespace,
  // and storageId wins over kvsId when both are given.
  test.each<[object, source: object, entry?: object]>([
    [
      { alternativeHostNames: ['a'], attribution: '', transparent: false, heightBounds: { lowerBound: 1 } },
      { type: 'wmsLayer', layerName: 'roads', service: { type: 'wmsService', subdomains: ['a'] } },
      { style: { image: { format: 'image/png', transparent: false } } },
    ],
    [
      { ...wfs, featureClassId: '{urn:a}b', heightBounds: { lowerBound: 0, upperBound: 5 } },
      { typeName: { namespace: 'urn:a', localName: 'b' }, geometryFieldName: 'shape' },
      { heightBounds: { lowerBound: 0, upperBound: 5 } },
    ],
    [{ ...wfs, featureClassId: 'bare' }, { typeName: { namespace: '', localName: 'bare' } }],
    [
      { ...wfs, definitionName: 'KVS', kvsId: 'first', storageId: 'second' },
      { primaryKeyFieldName: 'kvsFeatureId', service: { type: 'kvsService', storageId: 'second' } },
    ],
    [
      { definitionName: 'SimpleImageFile', ...extent },
      { service: { boundingBox: extent.bbox, crs: 'EPSG:4326' } },
    ],
    [
      { definitionName: 'ZentroPlatformWms', ...extent, supportedCrses: ['x'], name: 'N' },
      { displayName: 'N', zentroPlatformId: 'roads', nativeCrses: ['x'], extentCrs: 'EPSG:4326' },
    ],
  ])('%j becomes its entry', (config, source, members = {}) => {
    const [entry] = describeLayers({ ...wms, ...config }, () => 7);
    expect(entry).toMatchObject({ id: 'apiLegendEntry7', dataset: { sources: [source] }, ...members });
    // toMatchObject ignores extra members, so height bounds that should have been dropped need a
    // check of their own.
    expect('heightBounds' in entry!).toBe('heightBounds' in members);
  });
});

describe('an item', () => {
  test('changes in the order of the calls, and is found by its first id', async () => {
    const { find } = await openLegend('a');
    const [item] = (await find({})) as [LegendItem];
    // None of these setters is awaited. The final state shows their order: visible, because true
    // came last, and opacity 0, because -1 came after 1.4 and is held at the lower end of the
    // range. The text 'half' leaves no trace.
    item.setIsVisible(false);
    item.set_isVisible(true);
    item.setOpacity('half' as never);
    item.setName('Renamed');
    item.setOpacity(1.4);
    item.setOpacity(-1);
    // The new name has not been applied yet at this point. Waiting for setPriority on the next
    // line also waits for the changes called before it.
    expect(item.getName()).toBe('a');
    await item.setPriority(0);
    const { dump } = createUtilsApi({} as ScriptView, new Lifetime());
    const state = { name: 'Renamed', isVisible: true, opacity: 0, priority: 0, isLocatable: null };
    // The entry no longer has the id 'a' after the changes, yet the search below finds it by that
    // id, because matching also looks at a member's original id.
    expect(dump(item)).toEqual({ ...state, id: expect.not.stringMatching(/^a$/) });
    expect((await find({ id: 'a' })).map(dump)).toEqual([dump(item)]);
  });

  // The entry b moves within a, b and the group g. Numbers below 0 mean the front, and numbers
  // past the end or no value mean the end. A text is the id of the entry to stand before, even
  // inside a group: 'c' puts b into g. An unknown id, the item's own id, fractions and NaN are
  // rejected.
  test.each<[unknown, Outline[] | 'fails']>([
    [0, ['b', 'a', ['g', 'c']]],
    [-3, ['b', 'a', ['g', 'c']]],
    [99, ['a', ['g', 'c'], 'b']],
    [undefined, ['a', ['g', 'c'], 'b']],
    ['c', ['a', ['g', 'b', 'c']]],
    ['unknown', 'fails'],
    ['b', 'fails'],
    [0.5, 'fails'],
    [Number.NaN, 'fails'],
  ])('placed at %s: %j', async (placement, expected) => {
    const { find, handle, outline } = await openLegend('a', 'b', ['g', 'c']);
    const [item] = await find({ id: 'b' });
    const modified = vi.fn();
    handle.on('legendModified', modified);
    // allSettled turns a rejection into a status, so one test body serves both outcomes.
    const [{ status }] = await Promise.allSettled([item!.setPriority(placement as number)]);
    expect(status).toBe(expected === 'fails' ? 'rejected' : 'fulfilled');
    expect(await outline()).toEqual(expected === 'fails' ? ['a', 'b', ['g', 'c']] : expected);
    // A move is announced once, although the entry leaves one place and enters another. A failed
    // move must not be announced.
    expect(modified).toHaveBeenCalledTimes(expected === 'fails' ? 0 : 1);
    // The item must stay usable after a move, failed or not.
    expect((await answerOf(item!.remove)).success).toBe(true);
  });

  test('is of no use once it is removed; its twin is told that the entry has gone', async () => {
    const { find, outline } = await openLegend('a', 'b');
    // Two searches give two separate items for the same entry, so one can outlive the removal made
    // through the other.
    const [[item], [twin]] = [await find({ id: 'a' }), await find({ id: 'a' })];
    item!.setName('Renamed');
    expect(await answerOf(item!.remove)).toEqual({ success: true });
    expect(await outline()).toEqual(['b']);
    // The methods are passed without their object, so they must work without this.
    expect(item!.getName).toThrow('this legend entry has been removed');
    expect(item!.fitLayer).toThrow('Not yet implemented');
    expect((await answerOf(twin!.remove)).message).toMatch(/^Error while removing legend item: /);
    // The twin still answers with the name it had, as the rename went through the other item.
    expect(twin!.getName()).toBe('a');
  });
});
