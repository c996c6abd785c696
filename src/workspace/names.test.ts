/*
 * Checks the names and the credits that are worked out from asset records. Both providers are
 * built once over the models and services of one sample configuration and shared by all tests.
 * Some names are asked of models that the manager makes from that configuration; the other cases
 * use hand-written records, either wrapped in a minimal model or given directly to the
 * attributions provider.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { PlainObject } from '../kernel/checks';
import type { Serialisable } from '../model/kit';
import { modelsOf } from '../model/models.fixture';
import { sampleConfiguration } from '../model/sample';
import { createServices } from '../services';
import { createAttributionsProvider } from './attributions';
import { createNameProvider } from './names';

// The void matters: vitest runs a function returned from beforeEach as a cleanup, and the spy is
// itself a function.
beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));
afterEach(() => vi.restoreAllMocks());

const document = sampleConfiguration('https://maps.example') as unknown as PlainObject;
const models = modelsOf(document);
/**
 * The REST client is a bare mock that returns undefined, so nothing is requested through it.
 */
const services = createServices({ models, backendRestClient: vi.fn() });
const nameProvider = createNameProvider({ ...models, ...services });
const attributionsProvider = createAttributionsProvider(services);

/**
 * The result is meant to be spread into a source record: service('kvsService') gives { service: {
 * type: 'kvsService' } }.
 */
const service = (type: string, more: PlainObject = {}) => ({ service: { type, ...more } });
/**
 * The name provider calls nothing but toAsset on a model, so this is enough to feed it any record
 * without the model manager.
 */
const model = (asset: PlainObject): Serialisable => ({ toAsset: async () => asset });

describe('the display name', () => {
  // The references are either ids from the sample or whole records. In the last row the dataset
  // has an empty source list, so there is nothing to join and the placeholder is the whole name.
  it.each([
    ['dataset', 'all-hydrants', 'Hydrants, hydrants'],
    ['legendEntry', { id: 'e', dataset: 'places' }, 'Places'],
    ['legendEntry', { id: 'e', name: '', dataset: 'places' }, ''],
    ['legendEntry', { id: 'g', name: 'Group', entries: [] }, 'Group'],
    ['legendEntry', { id: 'e', dataset: 'base-map' }, 'Open Street Map'],
    ['legendEntry', { id: 'e', dataset: 'satellite' }, 'Bing Maps'],
    ['legendEntry', { id: 'e', dataset: 'street-map' }, 'normal.day'],
    ['legendEntry', { id: 'e', dataset: 'pillar-hydrants' }, 'Hydrants'],
    ['legendEntry', { id: 'e', dataset: { id: 'd', sources: [] } }, 'NameMissing'],
  ])('of the %s %j is "%s"', async (category, reference, name) => {
    const named = (await models.modelManager.getModel(category, reference)) as Serialisable;
    expect(await nameProvider.getName(named)).toBe(name);
  });

  it('of a stored feature type is its qualified name, and a source without any name is said to miss it', async () => {
    const typeName = { namespace: 'n', localName: 'trees' };
    const stored = { type: 'wfsFeatureType', typeName, ...service('kvsService') };
    // The null layer name counts as no name, and the placeholder takes its place in the joined
    // text without failing the other source.
    const sources = [stored, { type: 'fennicLayer', layerName: null }];
    expect(await nameProvider.getName(model({ sources }))).toBe('{n}trees#KVS, NameMissing');
    // Here the record is itself the source. Its type name lacks the local part, which is an error
    // and not a missing name.
    await expect(nameProvider.getName(model({ ...stored, typeName: { namespace: 'n' } }))).rejects.toThrow(
      'InvalidArgument: asset.typeName.localName must be provided',
    );
  });

  // The group has neither a name nor anything that leads to sources. In the second record the
  // first source could be named 'a', but the other one matches no row and fails the whole name.
  it.each([
    [{ type: 'legendEntryGroup' }],
    [{ dataset: { sources: [{ type: 'fennicLayer', layerName: 'a' }, { type: 'inMemoryStore' }] } }],
  ])('of %j is not to be had', async (asset) => {
    await expect(nameProvider.getName(model(asset))).rejects.toThrow('No match was made');
  });
});

describe('the credits', () => {
  // The parameter is unknown so that null, undefined and an empty text can be tried as well.
  const credited = (text: unknown) => ({ type: 'wmsLayer', ...service('wmsService', { attribution: text }) });
  const here = { type: 'hereLayer', ...service('hereService', { attribution: 'H' }) };
  const text = (value: string) => ({ type: 'stringValueAttribution', value });
  const mark = (isInDarkMode: boolean) => ({ type: 'hereAttribution', isInDarkMode });

  // Repeated credits are expected to stay: the join around a source credited 'A' yields 'A' twice.
  it.each<[what: string, PlainObject, PlainObject[]]>([
    ['an entry', { dataset: { sources: [credited('A'), credited('B')] } }, [text('A'), text('B')]],
    ['an entry drawn as pins', { style: { display: 'pins' }, dataset: { sources: [credited('A')] } }, []],
    ['a service without any', { sources: [credited(null), credited(undefined)] }, []],
    ['a service with a record', { attribution: { type: 'string', value: 'R' } }, [text('R')]],
    ['a dark map', { ...here, layerName: 'reduced.night' }, [text('H'), mark(true)]],
    ['a bright map', here, [text('H'), mark(false)]],
    ['a source of a source', { source: { type: 'join', source: credited('A') } }, [text('A'), text('A')]],
    ['merged sources, whose services are not asked', { sources: [{ sources: [credited('A')] }] }, []],
  ])('of %s', async (_what, asset, credits) => {
    const attributions = await attributionsProvider.getAttributions(asset);
    // toEqual compares the lists place by place, so the order of the credits is tested too.
    expect(await Promise.all(attributions.map((attribution) => attribution.toAsset()))).toEqual(credits);
  });

  it('are refused whole when one of them is empty', async () => {
    const sources = [credited('A'), credited('')];
    await expect(attributionsProvider.getAttributions({ sources })).rejects.toThrow('a non-empty string');
    // This call is wrapped in a function because the error is expected at once, before there is a
    // promise; the empty text above rejects the promise instead.
    expect(() => attributionsProvider.getAttributions({ attribution: 3 })).toThrow('must be a string');
  });
});
