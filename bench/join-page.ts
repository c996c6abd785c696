/*
 * Measures what joining two feature types costs on top of reading them. A fake client answers the
 * requests from texts made beforehand: one with 5,000 towns, and the districts in portions of 100.
 * A first join, which isn't timed, records the questions it asks and proves that the towns find
 * partners. `compare` then sets the bare repetition of those questions against the complete join.
 */
import { lastValueFrom, toArray } from 'rxjs';
import { WfsJoinRecordsetCreator } from '../src/data/recordsets/join-recordset';
import type { Recordset, RecordsetFactory } from '../src/data/recordsets/recordset';
import { RemoteRecordsetCreator } from '../src/data/recordsets/remote-recordset';
import type { HttpRequest } from '../src/kernel/http';
import { SCHEMA_V10 } from '../src/model/document/schema-versions';
import { modelsOf } from '../src/model/models.fixture';
import { crses } from '../src/model/sample/maps';
import { createServices, type DescriptionAsset, type QueryOptions } from '../src/services';
import { compare, type Measurement } from './geo-page';

const towns = 5000;
const namespace = 'https://maps.example/land';
const format = 'text/xml; subtype=gml/3.1.1';

function answerOf(type: string, first: number, count: number, districts: number): string {
  // The district follows from the id: with 100 districts, town 250 belongs to D50. Districts have
  // ids below their number, so each gets a value of its own. The points lie between 50, 15 and 51,
  // 16, within the box of the query below.
  const members = Array.from({ length: count }, (_, index) => first + index).map(
    (id) => `<gml:featureMember><land:${type} gml:id="${type}.${id}">
      <land:shape><gml:Point srsName="EPSG:4326"><gml:pos>${50 + id / towns} ${15 + id / towns}</gml:pos></gml:Point></land:shape>
      <land:id>${id}</land:id><land:name>Place ${id}</land:name><land:district>D${id % districts}</land:district>
      <land:population>${id * 7}</land:population><land:surveyed>2024-05-01</land:surveyed>
    </land:${type}></gml:featureMember>`,
  );
  return `<wfs:FeatureCollection xmlns:land="${namespace}" xmlns:gml="http://www.opengis.net/gml" xmlns:wfs="http://www.opengis.net/wfs">${members.join('')}</wfs:FeatureCollection>`;
}

const readAll = (recordset: Recordset) => lastValueFrom(recordset.getRecords().pipe(toArray()));

/** From a service whose answers are there at once. */
async function measureWith(districts: number): Promise<Measurement> {
  const left = answerOf('towns', 0, towns, districts);
  // One answer for 100 districts, fifty for 5,000.
  const rights = Array.from({ length: districts / 100 }, (_, n) =>
    answerOf('districts', n * 100, 100, districts),
  );
  const client = async (request: string | HttpRequest) => {
    // Tells the questions apart by the first district named in the body: none means the towns,
    // D300 the fourth portion, `rights[3]`. So the join has to ask in blocks of 100 that begin at
    // a multiple of 100; with another block size the lookup would find the wrong portion or
    // nothing.
    const firstAsked = /Literal>D(\d+)</.exec(String((request as HttpRequest).entity))?.[1];
    return firstAsked === undefined ? left : rights[Number(firstAsked) / 100];
  };
  const models = modelsOf({ schema: SCHEMA_V10, clientConfiguration: { useProxy: false }, crses });
  const { wfsClient, filterConverter } = createServices({
    models,
    // A request that strays to the backend fails at once, so it can't slip into the times
    // unnoticed.
    backendRestClient: () => Promise.reject(new Error('There is no backend')),
    extendedConnectionClientMatchers: [{ matcher: { matchesUrl: () => true }, client }],
  });
  // Offers just a POST endpoint, as the client above looks for the districts in the request's
  // body.
  const serviceMetadata = {
    type: 'wfsServiceMetadata',
    version: '1.1.0',
    operationsMetadata: { getFeature: { endpoints: { post: 'https://maps.example/wfs' } } },
    featureTypes: ['towns', 'districts'].map((localName) => ({
      name: { localName, namespace },
      defaultCrs: 'EPSG:4326',
      outputFormats: [format],
    })),
  };
  // Both types have a `name`. The aliases turn it into `townsName` and `districtsName`, and the
  // check below looks for the latter.
  const sideOf = (localName: string) => ({
    joinAttribute: 'district',
    aliases: { name: `${localName}Name` },
    source: {
      type: 'wfsFeatureType',
      typeName: { localName, namespace },
      geometryFieldName: 'shape',
      geometryType: 'Point',
      primaryKeyFieldName: 'id',
      service: { type: 'wfsService', id: 'land', serviceMetadata },
    },
  });
  const description = await models.modelManager.getModel('featureSourceDescription', {
    type: 'query',
    filter: filterConverter.createBBOXFilter([49, 14, 52, 17], 'EPSG:4326'),
    source: { type: 'join', leftSource: sideOf('towns'), rightSource: sideOf('districts') },
  });
  const asset = await description.toAsset();
  const crs = await models.crsManager.getCRS('EPSG:4326');
  const options = { format: 'internal', crs, omitGeometryTransformation: true };

  const wfs = RemoteRecordsetCreator(wfsClient);
  const factory: RecordsetFactory = { create: wfs };
  // Takes the creator as a parameter, so that the same join can run with a recording one first and
  // with the plain one under the clock.
  const joinOver = (creator: typeof wfs) =>
    WfsJoinRecordsetCreator(creator, filterConverter)(asset, factory, options);
  const reads: [DescriptionAsset, QueryOptions | undefined][] = [];
  const joined = await readAll(
    await joinOver((query, _factory, given) => {
      // Notes the question with its options and passes it on unchanged, so the join still gets
      // real answers.
      reads.push([query, given]);
      return wfs(query, factory, given);
    }),
  );
  // A town without a partner has no such property. If the answers didn't fit the questions, the
  // ratio would be that of a join with little to do.
  const withPartner = joined.filter((feature) => 'districtsName' in feature.getProperties());
  if (withPartner.length !== towns) throw new Error(`${withPartner.length} features have found a partner`);
  // Both sides read the same answers. The plain one does so in parallel and drops the results, so
  // what the ratio exceeds 1 by is the price of joining.
  return compare(
    () => Promise.all(reads.map(async ([query, given]) => readAll(await wfs(query, factory, given)))),
    async () => readAll(await joinOver(wfs)),
  );
}

/**
 * In the first case 50 towns share a district, in the second each town has its own. The two run in
 * turn, each with its own services.
 */
const measure = async (): Promise<Record<string, Measurement>> => ({
  '100 partners': await measureWith(100),
  '5,000 partners': await measureWith(towns),
});

(globalThis as { measureJoin?: typeof measure }).measureJoin = measure;
