import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { PlainObject } from '../../kernel/checks';
import { sampleConfiguration } from '../../model/sample';
import type { CapabilitiesDetectorBase, TileMatrixSource } from '../index';
import { createContext, crs } from '../services.fixture';
import { DispatchingCapabilitiesDetector } from './dispatching-detectors';

type TiledDetector = CapabilitiesDetectorBase & TileMatrixSource;

beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));
afterEach(() => vi.restoreAllMocks());

describe('services described by the configuration', () => {
  const context = createContext({
    document: sampleConfiguration('https://maps.example') as unknown as PlainObject,
  });
  const { modelManager, capabilitiesDetectorFactory } = context;

  it.each<[source: string, name: string, crses: string[]]>([
    ['places', 'Places', ['EPSG:3857', 'EPSG:4326', 'EPSG:2180']],
    ['sea-chart', 'Sea chart', ['EPSG:3857']],
    ['harbour-plan', 'Berths', ['EPSG:3857', 'EPSG:4326', 'EPSG:2180']],
    // Feature services are trusted to transform, unless the configuration says otherwise.
    ['hydrants', 'Hydrants', ['EPSG:3857', 'EPSG:4326', 'EPSG:2180', 'EPSG:1']],
    ['stored-hydrants', 'hydrants', ['EPSG:3857', 'EPSG:4326', 'EPSG:2180']],
    ['stored-parcels', 'parcels', ['EPSG:3857', 'EPSG:4326', 'EPSG:2180']],
    ['offline-map', 'base', ['EPSG:3857']],
    ['street-map', 'normal.day', ['EPSG:3857']],
  ])('the source %s is called %s and shown in %j', async (id, name, crses) => {
    const fsdAsset = await (await modelManager.getModel('featureSourceDescription', id)).toAsset();
    const serviceAsset = fsdAsset.service as PlainObject;
    const detector = capabilitiesDetectorFactory.create(serviceAsset);
    const service = await context.getService(serviceAsset);
    expect(await detector.getName(service, fsdAsset)).toBe(name);
    const codes = ['EPSG:3857', 'EPSG:4326', 'EPSG:2180', 'EPSG:1'];
    const answers = await Promise.all(
      codes.map((code) => detector.verifyIfLayerSupportsCrs(service, fsdAsset, crs(code))),
    );
    expect(codes.filter((_code, index) => answers[index])).toEqual(crses);
  });

  it.each([
    ['charts', 'sea-chart', 'EPSG:3857', 'charts-grid'],
    ['charts', 'sea-chart', 'EPSG:2180', undefined],
    // A GeoPackage has one set of tiles for each content.
    ['stored-tiles', 'base', 'EPSG:2180', 'stored-grid'],
  ])('the tiles of %s for %s in %s are those of %s', async (id, layerName, crsCode, setId) => {
    const service = await context.getService(id);
    const detector = capabilitiesDetectorFactory.create(await service.toAsset()) as TiledDetector;
    const answer = await detector.getTileMatrix(service, layerName, crsCode);
    expect(answer).toMatchObject({ crsCode, layerInfo: { name: layerName } });
    expect(answer.tileMatrixInfo?.id).toBe(setId);
  });
});

it.each([
  [{ type: 'vectorService', namedServiceId: 'n', subdomains: [], url: 'u' }, null, 'Tile layer'],
  [{ type: 'zentroPlatformService', namedServiceId: 'n' }, 'roads', 'roads'],
  [{ type: 'geoJsonFileService', name: 'Parcels' }, 'a', 'Parcels (GeoJsonFile)'],
  [{ type: 'geoJsonInMemoryService' }, 'Pins', 'Pins (GeoJson)'],
])('a layer of %j is named without asking the service', async (asset, layerName, name) => {
  const { capabilitiesDetectorFactory, getService } = createContext();
  const detector = capabilitiesDetectorFactory.create(asset);
  expect(await detector.getName(await getService({ id: 's', ...asset }), { layerName })).toBe(name);
});

describe('a WMS', () => {
  const layers = [
    { name: 'rivers', title: 'First', crs: ['EPSG:2180'] },
    { name: 'roads', crs: ['EPSG:4326'], layers: [{ name: 'lanes' }, { name: 'rivers', title: 'Second' }] },
  ];
  const service = {
    id: 'w',
    type: 'wmsService',
    serviceMetadata: {
      type: 'wmsServiceMetadata',
      operationsMetadata: {},
      rootLayer: { crs: ['EPSG:3857'], layers },
    },
  };
  const ask = async (layerName: string, code: string, more: PlainObject = {}) => {
    const { capabilitiesDetectorFactory, getService } = createContext();
    return capabilitiesDetectorFactory
      .create(service)
      .verifyIfLayerSupportsCrs(await getService({ ...service, ...more }), { layerName }, crs(code));
  };

  it.each([
    ['lanes', 'EPSG:3857', true],
    ['lanes', 'EPSG:4326', true],
    ['lanes', 'EPSG:2180', false],
    ['rivers', 'EPSG:4326', false],
    ['unknown', 'EPSG:3857', false],
  ])('shows %s in %s: %s, by its own list and those of its parents', async (layerName, code, isShown) => {
    expect(await ask(layerName, code)).toBe(isShown);
  });

  it('shows anything when the configuration says so, without looking', async () => {
    expect(await ask('unknown', 'EPSG:1', { omitCrsDetection: true, serviceMetadata: null })).toBe(true);
  });
});

it('a feature service that is not trusted is looked up by its only feature type', async () => {
  const typeName = { namespace: 'other', localName: 'roads' };
  const service = {
    type: 'wfsService',
    omitCrsDetection: false,
    serviceMetadata: {
      type: 'wfsServiceMetadata',
      operationsMetadata: {},
      featureTypes: [{ name: { localName: 'roads', namespace: 'n' }, defaultCrs: 'EPSG:4326' }],
    },
  };
  const { capabilitiesDetectorFactory, getService } = createContext();
  const serviceModel = await getService(service);
  const detector = capabilitiesDetectorFactory.create(service);
  const query = { type: 'query', source: { type: 'wfsFeatureType', typeName } };
  expect(await detector.verifyIfLayerSupportsCrs(serviceModel, query, crs('EPSG:4326'))).toBe(true);
  expect(await detector.verifyIfLayerSupportsCrs(serviceModel, query, crs('EPSG:3857'))).toBe(false);
});

describe('a chain of detectors', () => {
  const serviceModel = { getType: async () => 'wfsService' } as never;

  it('ends at the first answer, also at a false one', async () => {
    const answers = [
      () => Promise.reject(new Error('unreachable')),
      () => undefined,
      () => false,
      () => true,
    ];
    const verify = answers.map((answer) => vi.fn(answer));
    const detectors = verify.map((verifyIfLayerSupportsCrs) => ({ verifyIfLayerSupportsCrs }) as never);
    const chain = new DispatchingCapabilitiesDetector(...detectors);
    expect(await chain.verifyIfLayerSupportsCrs(serviceModel, {}, crs('EPSG:1'))).toBe(false);
    expect(verify.map((called) => called.mock.calls.length)).toEqual([1, 1, 1, 0]);
    await expect(chain.getServiceMetadata(serviceModel)).rejects.toThrow(
      'Capabilities detectors did not return data',
    );
  });

  it.each([
    [{ layerName: 'roads' }, 'roads'],
    [{ layerName: null }, '(wfsService)'],
  ])('that cannot name %j calls it %s', async (fsdAsset, name) => {
    expect(await new DispatchingCapabilitiesDetector().getName(serviceModel, fsdAsset)).toBe(name);
  });
});

describe('services that only the backend can describe', () => {
  const wms = { id: 'w', type: 'wmsService', url: 'https://wms.example' };
  const registration = {
    connectionId: 'c1',
    providesAccessControlHeaders: false,
    serviceMetadata: {
      operationsMetadata: {
        getMap: { get: 'https://wms.example/map', formats: ['image/png'] },
        getTile: null,
      },
      rootLayer: {
        name: 'a',
        title: 'Layer A',
        crs: ['EPSG:3857'],
        layers: [{ name: 'b', title: 'Layer B' }],
      },
    },
  };

  it('are registered once, however many layers ask at the same time', async () => {
    const context = createContext({ answers: { 'connection/wms': registration } });
    const detector = context.capabilitiesDetectorFactory.create(wms);
    const service = await context.getService(wms);
    const names = ['a', 'b'].map((layerName) => detector.getName(service, { layerName }));
    expect(await Promise.all(names)).toEqual(['Layer A', 'Layer B']);
    expect(await detector.getEndpointMetadata(service)).toEqual({
      connectionId: 'c1',
      providesAccessControlHeaders: false,
    });
    expect((await detector.getServiceMetadata(service)).operationsMetadata).toEqual({
      getMap: { endpoints: { get: 'https://wms.example/map' }, parameters: { formats: ['image/png'] } },
      getTile: {},
    });
    expect(context.requests).toEqual(['GET connection/setcookie', 'PUT connection/wms']);
    expect(context.backendRestClient.mock.lastCall?.[0]).toMatchObject({
      headers: { 'Content-Type': 'application/json; charset=utf-8' },
      entity: { url: 'https://wms.example', version: '1.1.1', auth: { type: 'none' } },
    });
  });

  const wfsMetadata = { featureTypes: [{ name: { localName: 'roads' }, title: 'Roads' }] };
  const legend = { name: '7', layers: [{ name: '2', title: 'Roads' }] };
  it.each<[string, PlainObject, PlainObject, PlainObject]>([
    ['wfs', { version: '1.1.0' }, wfsMetadata, { typeName: { localName: 'roads' } }],
    [
      'qapt',
      { application: 'Field' },
      { rootLayer: { layers: [legend] } },
      { legendEntries: [{ LegendId: 7, Id: 2 }] },
    ],
  ])('are registered as their kind wants it: %s', async (kind, more, metadata, layer) => {
    const endpoints = { get: 'https://s.example/get' };
    const serviceMetadata = { ...metadata, operationsMetadata: { getFeature: endpoints } };
    const context = createContext({ answers: { [`connection/${kind}`]: { serviceMetadata } } });
    const asset = { id: 's', type: `${kind}Service`, url: 'https://s.example', application: 'Field' };
    const detector = context.capabilitiesDetectorFactory.create(asset);
    const service = await context.getService(asset);
    expect(await detector.getName(service, layer)).toBe('Roads');
    expect((await detector.getServiceMetadata(service)).operationsMetadata).toEqual({
      getFeature: { endpoints },
    });
    expect(context.backendRestClient.mock.lastCall?.[0]).toMatchObject({
      method: 'PUT',
      entity: { url: 'https://s.example', ...more, auth: { type: 'none' } },
    });
  });

  it('are registered anew after a refusal, and told apart by address where they have no id', async () => {
    const answers: Record<string, unknown> = { 'connection/wms': { error: 'no capabilities' } };
    const context = createContext({ answers });
    const detector = context.capabilitiesDetectorFactory.create(wms);
    const ask = async (url: string) =>
      detector.getServiceMetadata(await context.getService({ type: 'wmsService', url }));
    await expect(ask('https://a.example')).rejects.toThrow('Capabilities detectors did not return data');
    answers['connection/wms'] = registration;
    for (const url of ['https://a.example', 'https://b.example', 'https://a.example']) {
      expect(await ask(url)).toMatchObject({ rootLayer: { name: 'a' } });
    }
    expect(context.requests.filter((request) => request.startsWith('PUT'))).toHaveLength(3);
  });

  it('do not wait behind one of which the backend says nothing', async () => {
    const context = createContext({ answers: { 'connection/wms': registration } });
    const detector = context.capabilitiesDetectorFactory.create(wms);
    await context.backendConnectionManager.getBackendUrlPromise();
    context.backendRestClient.mockClear().mockReturnValueOnce(new Promise(() => {}));
    detector.getServiceMetadata(await context.getService({ ...wms, id: 'silent' }));
    await expect.poll(() => context.backendRestClient.mock.calls.length).toBe(1);
    expect(await detector.getName(await context.getService(wms), { layerName: 'a' })).toBe('Layer A');
  });

  it('answer for single layers of a WMTS, whose names stay one part of the path', async () => {
    const wmts = { id: 't', type: 'wmtsService', url: 'https://tiles.example/t' };
    const layer = 'connection/c%2F1/legendItem/a%2Fb%3Fc:d';
    const context = createContext({
      answers: {
        'connection/wmts': { ...registration, connectionId: 'c/1' },
        [layer]: { title: 'Charts' },
        [`${layer}/crsCode/EPSG:3857`]: { tileMatrixSetLinks: [{ tileMatrixSetId: 'grid 1' }] },
        [`${layer}/crsCode/EPSG:4326`]: { tileMatrixSetLinks: [] },
        'connection/c%2F1/tileMatrixSet/grid%201': { supportedCRS: 'EPSG:3857' },
        'connection/c%2F1/canLayerBeDisplayed/a%2Fb%3Fc:d/crsCode/EPSG:3857': { canBeDisplayed: false },
      },
    });
    const layerName = 'a/b?c:d';
    const service = await context.getService(wmts);
    const detector = context.capabilitiesDetectorFactory.create(wmts) as TiledDetector;
    expect(await detector.getName(service, { layerName })).toBe('Charts');
    expect(await detector.verifyIfLayerSupportsCrs(service, { layerName }, crs('EPSG:3857'))).toBe(false);
    const tiles = await detector.getTileMatrix(service, layerName, 'EPSG:3857');
    expect(tiles).toMatchObject({
      tileMatrixInfo: { supportedCRS: 'EPSG:3857' },
      detectedCaps: { connectionId: 'c/1' },
    });
    const { length } = context.requests;
    expect(await detector.getTileMatrix(service, layerName, 'EPSG:3857')).toEqual(tiles);
    expect(context.requests).toHaveLength(length);
    await expect(detector.getTileMatrix(service, layerName, 'EPSG:4326')).rejects.toThrow();
    expect(await detector.getName(service, { layerName: '..' })).toBe('..');
    expect(context.requests).toHaveLength(length + 1);
  });
});
