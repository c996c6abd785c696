import { expect, it } from 'vitest';
import { SCHEMA_V10 } from '../document/schema-versions';
import { modelsOf } from '../models.fixture';
import { monikerOf } from './source-kit';

const typeOf = (id: string, project: string, localName = 'trees') => ({
  id,
  type: 'wfsFeatureType',
  typeName: { namespace: 'urn:maps', localName },
  service: { id, type: 'wfsService', url: `https://maps.example/wfs?map=${project}` },
});

it('keeps types of one name apart by their services, whichever is asked for first', async () => {
  const featureSourceDescriptions = [
    { id: 'broken', type: 'wfsFeatureType' },
    typeOf('first', 'north'),
    typeOf('second', 'south'),
    typeOf('again', 'north'),
    typeOf('alone', 'south', 'roads'),
  ];
  const { modelManager } = modelsOf({ schema: SCHEMA_V10, featureSourceDescriptions });
  const modelOf = (reference: string | object) =>
    modelManager.getModel('featureSourceDescription', reference);
  const query = { type: 'query', source: await (await modelOf('second')).toAsset() };
  const monikers = [];
  for (const reference of [typeOf('script', 'west'), 'second', query, 'first', 'again', 'alone'])
    monikers.push((await monikerOf(await modelOf(reference))).replace('{urn:maps}', ''));
  expect(monikers).toEqual(['trees#3', 'trees#2', 'trees#2', 'trees', 'trees', 'roads']);
});

it('tells storages, which have no address, by their storage ids', async () => {
  const { modelManager } = modelsOf({});
  const monikers = [];
  for (const [id, storageId] of Object.entries({ a: 'north', b: 'south', c: 'north' })) {
    const type = { ...typeOf(id, ''), service: { id, type: 'kvsService', storageId } };
    monikers.push(await monikerOf(await modelManager.getModel('featureSourceDescription', type)));
  }
  expect(monikers).toEqual(['{urn:maps}trees', '{urn:maps}trees#2', '{urn:maps}trees']);
});
