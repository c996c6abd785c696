/*
 * Compares two ways to turn a service's answer, already in memory, into features: the format
 * translator alone, and a full read through a remote recordset. `measureRead` builds the models,
 * services and source for one format and hands both ways to `compare`. Both work on the same text
 * and coordinate system, so the difference is what the client and the recordset add.
 */
import { RemoteRecordset } from '../src/data/recordsets/remote-recordset';
import type { Feature } from '../src/geo';
import { SCHEMA_V10 } from '../src/model/document/schema-versions';
import { modelsOf } from '../src/model/models.fixture';
import { crses } from '../src/model/sample/maps';
import { createServices } from '../src/services';
import { compare, geoJsonAnswer, gmlAnswer, type Measurement } from './geo-page';

/** A layer's read of its view, from a service whose answer is there at once. */
async function measureRead(format: string, answer: string): Promise<Measurement> {
  const document = { schema: SCHEMA_V10, clientConfiguration: { useProxy: false }, crses };
  const models = modelsOf(document);
  // The matcher accepts any address and its client returns the prepared text, so no network time
  // is measured. A call to the backend would reject.
  const { wfsClient, filterConverter, formatTranslatorRepository } = createServices({
    models,
    backendRestClient: () => Promise.reject(new Error('There is no backend')),
    extendedConnectionClientMatchers: [{ matcher: { matchesUrl: () => true }, client: async () => answer }],
  });
  const typeName = { localName: 'parcels', namespace: 'https://maps.example/land' };
  const serviceMetadata = {
    type: 'wfsServiceMetadata',
    version: '1.1.0',
    operationsMetadata: { getFeature: { endpoints: { get: 'https://maps.example/wfs' } } },
    featureTypes: [{ name: typeName, title: 'Parcels', defaultCrs: 'EPSG:4326', outputFormats: [format] }],
  };
  const source = await models.modelManager.getModel('featureSourceDescription', {
    type: 'wfsFeatureType',
    typeName,
    geometryFieldName: 'msGeometry',
    geometryType: 'Polygon',
    primaryKeyFieldName: 'code',
    service: { type: 'wfsService', id: 'land', serviceMetadata },
  });
  const crs = await models.crsManager.getCRS('EPSG:4326');
  // The box takes part in the request but can't change the answer, which is the same text for any
  // query.
  const filter = filterConverter.createBBOXFilter([49, 14, 52, 17], 'EPSG:4326');
  const query = { type: 'query', filter, source: await source.toAsset() };
  const recordset = new RemoteRecordset(
    query as never,
    await wfsClient(query as never, { format: 'internal', crs, omitGeometryTransformation: true }),
  );
  return compare(
    () => formatTranslatorRepository.getTranslator(format, 'internal')(answer, crs),
    async () => {
      // A new list for each run keeps the check below to that run's features. The expected 10,000
      // has to agree with what the answers contain.
      const features: Feature[] = [];
      await recordset.getRecords().forEach((feature) => void features.push(feature));
      if (features.length !== 10_000) throw new Error(`${features.length} features have arrived`);
    },
  );
}

/**
 * The awaits run one after the other, so GML is finished before GeoJSON starts and neither slows
 * the other down.
 */
const measure = async (): Promise<Record<string, Measurement>> => ({
  GML: await measureRead('text/xml; subtype=gml/3.1.1', gmlAnswer()),
  GeoJSON: await measureRead('application/json', geoJsonAnswer()),
});

(globalThis as { measureWfs?: typeof measure }).measureWfs = measure;
