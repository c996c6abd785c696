/*
 * Times, inside the browser, how a large answer becomes an XML document, features or painted
 * pixels. `prepare` has to run first: it opens the map and sets up one kind of source, leaving
 * both in module variables that the measurements read. The source itself notes in `arrival` when
 * its answer is there, through a replaced `fetch` or a watched worker, and `toFeatures` and
 * `toPixels` count from that moment. The bench process calls these functions by way of a global
 * object.
 */
import { count, lastValueFrom } from 'rxjs';
import { type OpenMap, openMap } from '../e2e/map-page';
import { writeWkt } from '../src/geo/formats';
import type { LegendEntryModelBase } from '../src/model/legends/legends';
import type { ConfigurationDocument } from '../src/model/schema';
import { FilterConverter } from '../src/services/filters/filter-converter';
import { attributes, geoJsonAnswer, gmlAnswer, parcels } from './geo-page';

/** Milliseconds. */
export interface Way {
  /** From the answer's arrival to the frame that shows all of it. */
  readonly whole: number;
  /** The browser reports no task below 50 ms: that stands for any shorter one. */
  readonly longest: number;
}

const address = 'https://maps.example/wfs';
const container = (): HTMLElement => document.getElementById('map')!;
const pause = (): Promise<void> => new Promise((resolve) => setTimeout(resolve, 300));

let map: OpenMap;
let source: object;
let text: string;
/**
 * On the clock of `performance.now()`. Undefined between a question to a worker and its first
 * message.
 */
let arrival: number | undefined;

/** A feature type of a service whose answer is there at once. */
function serve(format: string, answer: string): object {
  // Encoded before any clock starts, so a request merely hands over finished bytes.
  const bytes = new TextEncoder().encode(answer);
  text = new TextDecoder().decode(bytes);
  // Takes the place of `fetch` for the whole page: whatever address is asked, this answer comes.
  // Therefore `prepare` gets here after the map has been opened.
  globalThis.fetch = async () => {
    // The answer comes in a later task, so what the caller still does in the task of its question
    // falls before `arrival`.
    await new Promise((resolve) => setTimeout(resolve));
    arrival = performance.now();
    // As a stream: a response that is made of the bytes themselves copies them twice, at the page's cost.
    const start = (body: ReadableStreamDefaultController): void => {
      body.enqueue(bytes);
      body.close();
    };
    return new Response(new ReadableStream({ start }), { headers: { 'Content-Type': format } });
  };
  const typeName = { localName: 'parcels', namespace: 'https://maps.example/land' };
  const serviceMetadata = {
    type: 'wfsServiceMetadata',
    version: '1.1.0',
    operationsMetadata: { getFeature: { endpoints: { get: address } } },
    featureTypes: [{ name: typeName, title: 'Parcels', defaultCrs: 'EPSG:4326', outputFormats: [format] }],
  };
  // Both answers write latitude first, the GeoJSON one included, and `providesOutputWithAxes`
  // declares that order.
  return {
    type: 'wfsFeatureType',
    typeName,
    geometryFieldName: 'msGeometry',
    geometryType: 'Polygon',
    primaryKeyFieldName: 'code',
    service: { type: 'wfsService', id: 'land', serviceMetadata, providesOutputWithAxes: 'neu' },
  };
}

/** A table's answer arrives with the first message after the last question. */
class WatchedWorker extends Worker {
  constructor(...given: ConstructorParameters<typeof Worker>) {
    super(...given);
    // Listeners run in the order in which they were added. This one is added in the constructor,
    // before the creator can add its own, so the time is taken before the message is handled.
    this.addEventListener('message', () => {
      arrival ??= performance.now();
    });
  }

  override postMessage(message: unknown): void {
    // Questions at 0 and 40 ms with messages at 30 and 90 ms give 90: the second question discards
    // the 30. Further messages leave the 90 alone because of `??=`.
    arrival = undefined;
    super.postMessage(message);
  }
}

async function fillTable(): Promise<object> {
  // Has to precede the opening of the database: a worker that was made earlier would not set
  // `arrival`.
  globalThis.Worker = WatchedWorker;
  const { platform, data } = map;
  const connectionString = 'parcels.gpkg';
  await platform.file.save(platform.platformPathProvider.getFilePath(connectionString), '');
  const database = await data.dbManager.openDatabase(connectionString);
  const rows = parcels.map((rings, index) => {
    // The parcels hold latitude first, WKT in a GeoPackage takes x first: [50, 15.004] becomes
    // [15.004, 50].
    const coordinates = rings.map((ring) => ring.map(([latitude, longitude]) => [longitude, latitude]));
    // The statement below picks the values by position, 0 for the geometry and 1 to 4 for the
    // attributes, so the order of the keys in `attributes` matters.
    return [writeWkt({ type: 'Polygon', coordinates }), ...Object.values(attributes(index))];
  });
  await database.executeSql(
    'CREATE TABLE parcels (fid INTEGER PRIMARY KEY, geom POLYGON, code TEXT, owner TEXT, area_m2 REAL, checked TEXT)',
  );
  // The rows travel as a single JSON parameter, which `json_each` takes apart again. Its `key` is
  // the index in the array, so `fid` runs from 0 to 9999.
  await database.executeSql(
    `INSERT INTO parcels SELECT key, ST_GeomFromText(value ->> 0), value ->> 1, value ->> 2, value ->> 3, value ->> 4
     FROM json_each(?)`,
    [JSON.stringify(rows)],
  );
  const contents = [{ name: 'parcels', supportedCrses: ['EPSG:4326'] }];
  const serviceMetadata = { id: 'contents', type: 'gpkgServiceMetadata', contents };
  return {
    type: 'dbFeatureType',
    service: { id: 'db', type: 'db', dbType: 'gpkg', connectionString, serviceMetadata },
    tableName: 'parcels',
    geometryColumnName: 'geom',
    primaryKeyFieldName: 'fid',
  };
}

/**
 * Functions, so that just the chosen kind is set up: the setups replace `fetch` or `Worker` for
 * the whole page.
 */
const sources = {
  GML: async () => serve('text/xml; subtype=gml/3.1.1', gmlAnswer()),
  GeoJSON: async () => serve('application/json', geoJsonAnswer()),
  'local table': fillTable,
};

async function prepare(configuration: ConfigurationDocument, kind: keyof typeof sources): Promise<void> {
  map = await openMap(configuration, container());
  // The middle of the parcels, which spread over about one degree from latitude 50 and longitude
  // 15.
  map.widget.getMap().setView([50.5, 15.5], 8, { animate: false });
  source = { id: 'parcels', ...(await sources[kind]()) };
  await pause();
}

function checkCount(features: number): void {
  // Without this, an answer that was lost or cut short would pass for a fast one.
  if (features !== parcels.length) throw new Error(`${features} features have arrived`);
}

function toDocument(): number {
  const start = performance.now();
  // The text is decoded already, so the parser's time holds no decoding, unlike that of
  // `toFeatures`. Needs a kind that goes through `serve`, as a table leaves `text` unset.
  new DOMParser().parseFromString(text, 'text/xml');
  return performance.now() - start;
}

/** As a layer reads them: decoded from the answer's bytes, and each with its id. */
async function toFeatures(): Promise<number> {
  const { modelManager, crsManager, data } = map;
  // The box encloses all parcels, so the count can be compared with their number.
  const filter = new FilterConverter(map).createBBOXFilter([49, 14, 52, 17], 'EPSG:4326');
  const query = await modelManager.getModel('featureSourceDescription', { type: 'query', source, filter });
  const options = { format: 'internal', crs: await crsManager.getCRS('EPSG:4326') };
  const recordset = await data.recordsetManager.getRecordset(query, options);
  checkCount(await lastValueFrom(recordset.getRecords().pipe(count())));
  // Counted from the answer's arrival, which leaves out the building of the query and its request.
  return performance.now() - arrival!;
}

async function toPixels(): Promise<Way> {
  const tasks: PerformanceEntry[] = [];
  new PerformanceObserver((list) => tasks.push(...list.getEntries())).observe({ type: 'longtask' });
  const dataset = { id: 'parcels', sources: [source] };
  const vector = { primary: { fill: { color: '#fc0' } } };
  const entry = await map.modelManager.getModel('legendEntry', { id: 'parcels', dataset, style: { vector } });
  const { layer } = await map.mapadapter.addTemporaryFeatureLayer(entry as LegendEntryModelBase, 1);
  await new Promise((resolve) => layer.once('load', resolve));
  // The canvas is painted after the frame's scripts; reading a pixel waits for that.
  await new Promise(requestAnimationFrame);
  container().querySelector('canvas')!.getContext('2d')!.getImageData(0, 0, 1, 1);
  const [start, end] = [arrival!, performance.now()];
  // The observer gets its entries some time after the tasks have ended. The end has been noted
  // above, so this wait isn't counted.
  await pause();
  // Keeps the tasks that overlap the span. With an arrival at 100 and an end at 400, a task from
  // 80 to 140 counts with its full 60 ms, one that starts at 410 doesn't.
  const own = tasks.filter(({ startTime, duration }) => startTime + duration > start && startTime < end);
  checkCount((await (layer as never as { getAllFeatures(): Promise<string[]> }).getAllFeatures()).length);
  return { whole: end - start, longest: Math.max(50, ...own.map(({ duration }) => duration)) };
}

const functions = { prepare, toDocument, toFeatures, toPixels };
/**
 * Lets the bench process name the functions in callbacks that run in the page. It takes `var`,
 * since `let` and `const` don't become properties of `globalThis`.
 */
declare global {
  var answerMeasurements: typeof functions;
}
globalThis.answerMeasurements = functions;
