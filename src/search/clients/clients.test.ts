import { afterEach, describe, expect, it, vi } from 'vitest';
import { readAll } from '../../data/data.fixture';
import { BoundingBox, Feature, Point } from '../../geo';
import { mapCrs } from '../../geo/crs.fixture';
import type { PlainObject } from '../../kernel/checks';
import { errorText } from '../../kernel/errors';
import type { FilterAsset } from '../../model/filters/filter-tree';
import { QueryFsdModel } from '../../model/sources/composed-sources';
import { anyOf, likeMatch } from '../filters';
import { captureLog, createSearchContext } from '../search.fixture';
import { HerePlacesSearchClient } from './here-client';

afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

/** Answers the requests in their order: a number is a status, an error the network's. */
function serve(...answers: unknown[]) {
  const requests: PlainObject[] = [];
  vi.stubGlobal('fetch', async (address: string, { method, headers, body }: RequestInit) => {
    requests.push({ address, method, headers, ...(body && { body: JSON.parse(body as string) }) });
    const answer = answers.shift();
    if (answer instanceof Error) throw answer;
    if (typeof answer === 'number') return new Response('', { status: answer });
    return typeof answer === 'string' ? new Response(answer) : Response.json(answer);
  });
  return requests;
}

/** By the way that the app takes: from the document's record through the table of recordsets. */
async function search(source: PlainObject, filter: FilterAsset, crsCode = 'WGS:84', onFailure = () => {}) {
  const { describe, data, models } = createSearchContext();
  const query = new QueryFsdModel(await describe(source), filter);
  const crs = await models.crsManager.getCRS(crsCode);
  const recordset = await data.recordsetManager.getRecordset(query, { crs });
  const features = await readAll({ getRecords: () => recordset.getRecords(onFailure) });
  return features.map((feature) => ({
    at: (feature.getGeometry() as Point).getCoords(),
    ...feature.getProperties(),
  }));
}

const url = 'https://host.example/app';
const anyText = (text: string) => likeMatch('AnyText', text);
const eitherName = anyOf([likeMatch('name', 'a'), likeMatch('alias', 'a')]);
const get = (path: string, headers = {}) => ({ address: url + path, method: 'GET', headers });

const backend = {
  type: 'searchBackendDataset',
  backendDatasetId: 'addresses',
  service: { id: 'service', type: 'searchBackendService', url },
};
const place = (name: string) => ({
  type: 'Feature',
  geometry: { type: 'Point', coordinates: [10, 50] },
  properties: { name },
});
const complexQuery = (body: FilterAsset) => ({
  address: `${url}/search/addresses/complexquery`,
  method: 'POST',
  headers: { 'Content-Type': 'application/json' },
  body,
});

const featureClass = (sourceItemId: number, resultType: string) => ({
  type: 'qaptFeatureClass',
  sourceItemId,
  resultType,
  geometryAttributeName: `Shape${sourceItemId}`,
  service: { id: 'service', type: 'qaptService', url, application: 'city' },
});
const qapt = { type: 'merge', sources: [featureClass(11, 'Kind'), featureClass(12, 'Road')] };
const qaptHit = (attributes: PlainObject) => ({
  Attributes: Object.entries(attributes).map(([Key, Value]) => ({ Key, Value })),
});
const pub = qaptHit({ Name: "O'Brien", Kind: 'Pub', Shape11: { Coordinates: [10, 50] } });
const road = qaptHit({
  Name: null,
  Shape12: { Coordinates: [{ Coordinates: [[7, 47]] }, { Coordinates: [[8, 46]] }] },
});

const catalog = {
  type: 'calveraCatalogDataset',
  service: { id: 'service', type: 'calveraCatalogService', url, username: 'ann', password: 'secret' },
};
const image = {
  name: 'Bay',
  _class: 'catalog.model.ImageDataset',
  footprint: { envelope: [10, 50, 12, 52] },
};

const here = {
  type: 'herePlacesDataset',
  appId: 'id',
  appCode: 'secret+',
  service: { id: 'service', type: 'herePlacesService', url },
};
const inn = {
  title: 'Inn',
  vicinity: 'Munich',
  type: 'place',
  position: [48.1, 11.5],
  bbox: [11, 48, 12, 49],
};

const custom = (handler: unknown) => ({ type: 'customSearchDataset', id: 'own', handler });

describe('a search service', () => {
  it.each<[string, PlainObject, FilterAsset, answers: unknown[], requests: unknown[], hits: unknown[]]>([
    [
      'the backend, page by page',
      backend,
      anyText(' a/b %?#'),
      [
        { token: 't/1' },
        { results: [place('A'), place('B')], final: false },
        { results: [], final: false },
        JSON.stringify({ results: [place('C')], final: true }),
      ],
      [
        get('/search/addresses/freetext/%20a%2Fb%20%25%3F%23', { 'Content-Type': 'text/plain' }),
        ...Array(3).fill(get('/search/token/t%2F1')),
      ],
      ['A', 'B', 'C'].map((name) => ({ at: [10, 50], name })),
    ],
    ...[likeMatch('street', 'main'), anyText('..')].map(
      (filter): [string, PlainObject, FilterAsset, unknown[], unknown[], unknown[]] => [
        'the backend, for what no address can say',
        backend,
        filter,
        [{ token: 7 }, { results: [], final: true }],
        [complexQuery(filter), get('/search/token/7')],
        [],
      ],
    ),
    [
      'two feature classes of a published map',
      qapt,
      likeMatch('Name', "O'Brien%27 %"),
      [[{ Features: [pub] }, { Features: [road] }]],
      [
        {
          address: `${url}/v1.0/Stateless/GetFeatures`,
          method: 'POST',
          headers: { 'Content-Type': 'application/json; charset=utf-8' },
          body: {
            applicationID: 'city',
            sourceItems: [11, 12].map((Id) => ({
              __type: 'GetFeaturesSourceFeatureClass:urn:test',
              Id,
              Analysis: { FirstWhereClause: "Name LIKE '%O''Brien%27 %%'" },
              Options: { Limit: 25, GetTotalFeatureCount: true, CrsId: 'EPSG:4326', Mode: 3, Properties: [] },
            })),
            filters: [],
          },
        },
      ],
      [
        {
          ...{ at: [10, 50], x1: 9.95, y1: 49.95, x2: 10.05, y2: 50.05 },
          ...{
            name: "O'Brien",
            description: "O'Brien",
            type: 'Pub',
            original: pub,
            serviceType: 'QAPTSearch',
          },
        },
        {
          ...{ at: [7.5, 46.5], x1: 7, y1: 46, x2: 8, y2: 47 },
          ...{ name: 'Name', description: 'Name', type: 'Road', original: road, serviceType: 'QAPTSearch' },
        },
      ],
    ],
    [
      'a catalog',
      catalog,
      anyText('fish & chips'),
      [{ results: [{ name: 'Nowhere', _class: 'Image' }, image] }],
      [
        get('/tamsk-calvera/content/catalog/datasets/images.json?q=fish%20%26%20chips&profile=full', {
          Authorization: `Basic ${btoa('ann:secret')}`,
        }),
      ],
      [
        {
          ...{ at: [11, 51], x1: 10, y1: 50, x2: 12, y2: 52, url, serviceType: 'CalveraCatalog' },
          ...{ name: 'Bay', description: 'Bay', type: 'ImageDataset', original: image },
        },
      ],
    ],
    [
      'HERE Places',
      here,
      anyText('fish & chips'),
      [{ results: [{ title: 'Restaurants' }, inn] }],
      [
        get(
          '/places/v1/autosuggest?q=fish%20%26%20chips&size=20&app_id=id&app_code=secret%2B&tf=plain&pretty=true',
          { 'X-Map-Viewport': '-179.999, -90, 180, 90' },
        ),
      ],
      [
        {
          ...{ at: [11.5, 48.1], x1: 11, y1: 48, x2: 12, y2: 49, url, serviceType: 'HerePlaces' },
          ...{ name: 'Munich', description: 'Inn', type: 'place', original: inn },
        },
      ],
    ],
    ['a catalog, without a text', catalog, eitherName, [], [], []],
    ['HERE Places, without a text', here, eitherName, [], [], []],
  ])('is asked in its own words: %s', async (_name, source, filter, answers, expected, hits) => {
    captureLog();
    const requests = serve(...answers);
    expect(await search(source, filter)).toEqual(hits);
    expect(requests).toEqual(expected);
  });

  it.each([
    ['EPSG:4326', [50, 10]],
    ['EPSG:3857', [1_113_195, 6_446_276]],
  ])('answers in %s', async (crsCode, coordinates) => {
    serve({ token: 't' }, { results: [place('A')], final: true });
    const [hit] = await search(backend, anyText('a'), crsCode);
    expect(hit!.at.map((value) => Math.round(value!))).toEqual(coordinates);
  });

  it.each<[{ type: string; service: object }, ending: string, answers: unknown[], paths: string[]]>([
    [featureClass(11, 'Kind'), '/?key=1', [[]], ['/v1.0/Stateless/GetFeatures?key=1']],
    [
      backend,
      '?key=1',
      [{ token: 't' }, { results: [] }],
      ['/search/addresses/freetext/a?key=1', '/search/token/t?key=1'],
    ],
    [
      catalog,
      '?key=a/b',
      [{ results: [] }],
      ['/tamsk-calvera/content/catalog/datasets/images.json?q=a&profile=full&key=a/b'],
    ],
    [
      here,
      '?key=1',
      [{ results: [] }],
      ['/places/v1/autosuggest?q=a&size=20&app_id=id&app_code=secret%2B&tf=plain&pretty=true&key=1'],
    ],
  ])("keeps its path ahead of the address's query: %j", async (source, ending, answers, paths) => {
    const requests = serve(...answers);
    await search({ ...source, service: { ...source.service, url: url + ending } }, anyText('a'));
    expect(requests.map(({ address }) => address)).toEqual(paths.map((path) => url + path));
  });

  it.each([
    [true, 'found'],
    [false, 'InvalidResponse: no last page among 100'],
  ])('of the backend is read for 100 pages with hits, the last one final: %s', async (final, outcome) => {
    const more = { results: [place('A')], final: false };
    const requests = serve(
      { token: 't' },
      { ...more, results: [] },
      ...Array(99).fill(more),
      { ...more, final },
      more,
    );
    const ending = search(backend, anyText('a')).then(() => 'found', errorText);
    expect([await ending, requests.length]).toEqual([expect.stringContaining(outcome), 102]);
  });

  const mixed = { type: 'merge', sources: [featureClass(11, 'Kind'), backend] };
  it.each<[message: string, PlainObject, FilterAsset, answers: unknown[]]>([
    ['InvalidStatus: 500', backend, anyText('a'), [{ token: 't' }, 500]],
    ['the answer has no token', backend, anyText('a'), [{}]],
    ['no list of results', backend, anyText('a'), [{ token: 't' }, { error: 'busy' }]],
    ['no literal operand', backend, eitherName, []],
    ['no backendDatasetId defined', { ...backend, backendDatasetId: undefined }, anyText('a'), []],
    ['InvalidStatus: 403', featureClass(11, 'Kind'), anyText('a'), [403]],
    ['an item has no Features', qapt, anyText('a'), [[{}]]],
    ['a hit has no geometry Shape11', qapt, anyText('a'), [[{ Features: [road] }]]],
    ['Invalid FSD filter object', qapt, eitherName, []],
    ['Object not satisfy the pattern', mixed, anyText('a'), []],
    [
      'no credentials defined',
      { ...catalog, service: { ...catalog.service, password: null } },
      anyText('a'),
      [],
    ],
    ['no appCode defined', { ...here, appCode: undefined }, anyText('a'), []],
    ["doesn't return callable search function", custom(() => 'hits'), anyText('a'), []],
  ])('fails with "%s"', async (message, source, filter, answers) => {
    const requests = serve(...answers);
    await expect(search(source, filter)).rejects.toThrow(message);
    expect(requests).toHaveLength(answers.length);
  });

  const badAddress = new TypeError('Failed to parse URL from https://ann:secret@host:x/?app_code=secret');
  it.each<[line: string, PlainObject, answer: unknown]>([
    ['Error retreiving Calvera Catalog search results: InvalidStatus: 401', catalog, 401],
    ['Error retreiving Calvera Catalog search results: ', catalog, '<html>'],
    ['Error retreiving HERE Places search results: ConnectionError', here, badAddress],
    ['CustomSearchClient: timeout', custom(() => () => Promise.reject('timeout')), undefined],
  ])('finds nothing, tells why, and logs "%s" without a secret', async (line, source, answer) => {
    const log = captureLog();
    serve(answer);
    const onFailure = vi.fn();
    expect(await search(source, anyText('a'), undefined, onFailure)).toEqual([]);
    expect(onFailure).toHaveBeenCalledOnce();
    expect(log()).toContain(line);
    expect(`${log()} ${onFailure.mock.lastCall![0].error}`).not.toContain('secret');
  });

  it('of a script gets the text once, and its features are converted', async () => {
    const results = [new Feature(new Point(mapCrs('EPSG:3857'), [1_113_195, 6_446_276]), { name: 'A' })];
    const pages = [false, true].map((final) => ({ results, final }));
    const handler = vi.fn(() => async () => pages.shift());
    const hit = { at: [expect.closeTo(10), expect.closeTo(50)], name: 'A' };
    expect(await search(custom(handler), anyText('a '))).toEqual([hit, hit]);
    expect(handler.mock.calls).toEqual([['a ']]);
  });

  it('of HERE is told the view, the longitude first', async () => {
    const requests = serve({ results: [] });
    const view = new BoundingBox(mapCrs('EPSG:4326'), [48, 11, 49, 12]);
    const mapViewportHandle = { getModel: async () => view };
    const client = HerePlacesSearchClient({ ...createSearchContext(), mapViewportHandle });
    await client({ type: 'query', source: here, filter: anyText('a') } as never)();
    expect(requests[0]!.headers).toEqual({ 'X-Map-Viewport': '11, 48, 12, 49' });
  });
});
