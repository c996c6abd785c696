/*
 * These tests build service models from plain records and check what the models answer and write
 * back. Most cases go through one of two doors: a kind's ModelAssetBased class directly, or the
 * factory, which picks the kind by the record's type. Each model gets the same small model manager
 * for the records it refers to. The console and fetch are replaced per test and put back after it.
 */
import { afterEach, describe, expect, it, vi } from 'vitest';
import type { PlainObject } from '../../kernel/checks';
import { Factory } from '../../kernel/factories';
import {
  baseServiceFactoryPatterns,
  type KorrindService,
  OsmService,
  WmsQuobeService,
  WmsService,
  WmtsService,
} from './services';

/**
 * The referred record comes back from toAsset just as it went in, so a nested record such as
 * serviceMetadata can be compared without a real model for it.
 */
const modelManager = {
  getModel: async (_category: string, asset: unknown) => ({ toAsset: async () => asset }),
};
const factory = new Factory(baseServiceFactoryPatterns);

// Both calls are needed: restoring mocks brings back the spied console methods, but a global
// replaced with stubGlobal stays replaced until it is unstubbed.
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

describe('tile addresses', () => {
  const tiles = '{z}/{x}/{y}';
  // Each row holds the given address, the expected template and the expected subdomains. A plain
  // server address gets the tile path before its query, so osm?key=k/ becomes
  // osm/{z}/{x}/{y}.png?key=k/. An address that already has placeholders keeps their order, and a
  // list such as {p,q} turns into {s} and supplies the subdomains.
  it.each([
    ['https://t.example/osm', `https://t.example/osm/${tiles}.png`, ['a', 'b', 'c']],
    ['https://t.example/osm/', `https://t.example/osm/${tiles}.png`, ['a', 'b', 'c']],
    [`https://{p,q}.t.example/${tiles}.jpg`, `https://{s}.t.example/${tiles}.jpg`, ['p', 'q']],
    [`https://{s}.t.example/${tiles}.png`, `https://{s}.t.example/${tiles}.png`, ['a', 'b', 'c']],
    [`https://t.example/${tiles}.png`, `https://t.example/${tiles}.png`, ['a', 'b', 'c']],
    [`https://{s}.t.example/${tiles}{r}.png`, `https://{s}.t.example/${tiles}{r}.png`, ['a', 'b', 'c']],
    ['https://t.example/{z}/{y}/{x}', 'https://t.example/{z}/{y}/{x}', ['a', 'b', 'c']],
    ['https://t.example/t?x={x}&y={y}&z={z}', 'https://t.example/t?x={x}&y={y}&z={z}', ['a', 'b', 'c']],
    ['https://t.example/osm?key=k/', `https://t.example/osm/${tiles}.png?key=k/`, ['a', 'b', 'c']],
    ['https://t.example/osm/?key=k', `https://t.example/osm/${tiles}.png?key=k`, ['a', 'b', 'c']],
    [undefined, undefined, []],
  ])('of an OpenStreetMap-style server at %s', async (url, template, subdomains) => {
    // The record stores no availability, so the answer must follow from the presence of the
    // address.
    const model = new OsmService.ModelAssetBased({ id: 'o', url }, modelManager);
    expect(await model.getUrl()).toBe(template);
    expect(await model.getSubdomains()).toEqual(subdomains);
    expect(await model.getAvailability()).toBe(url !== undefined);
  });

  // Capabilities are asked from one concrete host, the first of the list. Without a list the host
  // name itself is the only subdomain.
  it.each([
    ['https://{a,b}.w.example/t', 'https://{s}.w.example/t', ['a', 'b'], 'https://a.w.example/t'],
    ['https://w.example/t', 'https://w.example/t', ['w.example'], 'https://w.example/t'],
  ])('of a WMTS at %s', async (url, template, subdomains, capabilities) => {
    const asset = { id: 'w', url };
    const form = await new WmtsService.ModelAssetBased(asset, modelManager).toAsset();
    expect(form).toMatchObject({ url: template, subdomains, capabilitiesUrl: capabilities });
    // The template also lands in the record that was passed in, so the check looks at the given
    // object and not at the written form.
    expect(asset).toMatchObject({ transformedUrl: template });
  });

  // A base address and a complete WMS address must lead to the same result: the old service path
  // is replaced, not extended.
  it.each(['https://i.example/x/', 'https://i.example/x/ogc/wms/old'])(
    'of an image web server at %s',
    async (url) => {
      // The space shows the difference between the two addresses: it stays as it is in the path
      // and becomes %20 in the query.
      const model = new WmsQuobeService.ModelAssetBased({ id: 'i', url, dqnService: 'a b' }, modelManager);
      expect(await model.getUrl()).toBe('https://i.example/x/ogc/wms/a b');
      expect(await model.getCapabilitiesUrl()).toBe(
        'https://i.example/x/discovery.dll?request=getdqninfo&recursive=true&format=json&service=a%20b',
      );
    },
  );
});

/**
 * The document uses hyphenated names and a textual flag, which the model must translate into the
 * names and the boolean that the engine gets.
 */
const published = {
  bbox: [1, 2, 3, 4],
  'base-url': 'tiles',
  minlevel: 0,
  maxlevel: 9,
  'is-heightmap': 'true',
};
// A row without an answer is one where nothing may be fetched. Relative addresses start from the
// document: tiles beside a/b.json gives a/tiles, while /blob starts at the host. The third fennic
// row fails because its document has no blob.
it.each<[string, PlainObject, Response | undefined, unknown]>([
  ['korrind', { minlevel: 0 }, undefined, { baseurl: 'https://s.example/x', minlevel: 0 }],
  ['fennic', { blob: 'b' }, undefined, { baseurl: 'https://s.example/x', blob: 'b' }],
  [
    'korrind',
    { configurationUrl: 'https://c.example/a/b.json' },
    Response.json(published),
    { bbox: [1, 2, 3, 4], baseurl: 'https://c.example/a/tiles', minlevel: 0, maxlevel: 9, isheightmap: true },
  ],
  [
    'fennic',
    { configurationUrl: 'https://c.example/a/b.json' },
    Response.json({ baseurl: 'https://t.example/t', blob: '/blob' }),
    { baseurl: 'https://t.example/t', blob: 'https://c.example/blob' },
  ],
  ['fennic', { configurationUrl: 'https://c.example' }, Response.json(published), undefined],
  [
    'korrind',
    { configurationUrl: 'https://c.example' },
    Response.json(published, { status: 404 }),
    undefined,
  ],
])('the globe engine learns of a %s service with %j', async (kind, more, answer, configuration) => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // The same Response object is handed out on every call and its body can be read only once, so a
  // second download could not succeed unnoticed.
  const server = vi.fn(async () => answer);
  vi.stubGlobal('fetch', server);
  const asset = { id: 's', type: `${kind}Service`, url: 'https://s.example/x', ...more };
  const model = factory.create(asset, modelManager) as InstanceType<typeof KorrindService.ModelAssetBased>;
  expect(await model.getConfiguration()).toEqual(configuration);
  // The second question must be answered from the first result, also when that result is undefined
  // after a failure.
  expect(await model.getConfiguration()).toEqual(configuration);
  expect(server).toHaveBeenCalledTimes(answer ? 1 : 0);
});

it('every kind of service gives a record that gives the same record again', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // The types come from the patterns themselves, so a kind added to the list is tested here
  // without a change.
  const types = baseServiceFactoryPatterns.map(({ pattern = [] }) => (pattern[0] as { type: string }).type);
  for (const type of types) {
    // One record carries what the various kinds insist on, such as namedServiceId, storageId and a
    // subdomains array.
    const asset: PlainObject = {
      id: 's',
      type,
      url: 'https://s.example/x',
      namedServiceId: 'n',
      storageId: 'k',
      dqnService: 'd',
      subdomains: ['a'],
      serviceMetadata: { id: 'm' },
      name: 'N',
      username: 'u',
      password: 'p',
    };
    const form = await factory.create(asset, modelManager).toAsset();
    expect(form, type).toMatchObject({ id: 's', type });
    // The copy has only the enumerable properties, as a record read from storage would.
    const again = factory.create({ ...form }, modelManager);
    expect(await again.toAsset(), type).toEqual(form);
  }
  // An unknown type is an error, since the patterns contain no wildcard to fall back on.
  expect(() => factory.create({ id: 's', type: 'syncService' }, modelManager)).toThrow(
    'No match was made and no wildcard was present.',
  );
});

it('a deprecated name is read and written, and whoever uses it is told, but not whoever holds it', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const form = await new WmsService.ModelAssetBased({ id: 'w', name: 'Water' }, modelManager).toAsset();
  // Spreading copies enumerable properties only, so this shows that the old name is not among
  // them, although reading it from the form still works below.
  expect({ ...form }).not.toHaveProperty('name');
  expect(form).toMatchObject({ _name: 'Water', nonTiled: false, omitCrsDetection: false });

  const again = new WmsService.ModelAssetBased(form, modelManager);
  expect(warn).not.toHaveBeenCalled();
  expect(await again.getName()).toBe('Water');
  expect(Reflect.get(form, 'name')).toBe('Water');
  // One warning comes from getName and one from reading name on the form; building a model from
  // that form added none.
  expect(warn).toHaveBeenCalledTimes(2);
});
