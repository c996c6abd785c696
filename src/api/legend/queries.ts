/*
 * Keeps the queries that scripts create and reads features for them. Adding one loads its feature
 * source, joins it with the filter into a dataset and puts the query on a list that lives as long
 * as this API; find, remove and removeAll work on that list alone. A query holds its own dataset,
 * so its getData does not depend on the list. Reading collects the records up to a limit or until
 * the map's lifetime ends, and then converts them to GeoJSON.
 */
import { firstValueFrom, fromEvent, identity, take, takeUntil, toArray } from 'rxjs';
import { SearchRecordsetProvider, type SourceFailure } from '../../data';
import type { Feature } from '../../geo';
import { checkThat, isAbsent, isPlainObject } from '../../kernel/checks';
import { cloneObject } from '../../kernel/objects';
import type { FilterAsset } from '../../model/filters/filter-tree';
import { DatasetModel, type DatasetModelBase, QueryFsdModel } from '../../model/sources/composed-sources';
import type { QueriesApi, Query, QueryConfig } from '../contract/legend';
import type { GeoJsonOutput } from '../geojson-output';
import type { ApiRooms } from '../inputs';
import { createMember } from '../members';
import { atOnce, createOperations, messageAfter } from '../operations';

type QueryRooms = Pick<ApiRooms, 'models' | 'data' | 'lifetime'>;
type DataConfig = Parameters<Query['getData']>[0];
type QuerySearch = Parameters<QueriesApi['find']>[0];

const configRule = 'config is mandatory. It has to be an object';

function checkDataConfig(config: DataConfig): void {
  checkThat(isPlainObject(config), configRule);
  const { maxFeatures } = config;
  // Null and undefined mean no limit. Number.isFinite does not convert, so the text '5' is refused
  // along with NaN and Infinity.
  checkThat(
    isAbsent(maxFeatures) || (Number.isFinite(maxFeatures) && maxFeatures > 0),
    'maxFeatures must be a positive number',
  );
}

function checkQueryConfig(config: QueryConfig): void {
  checkThat(isPlainObject(config), configRule);
  checkThat(
    typeof config.featureSourceDescriptionId === 'string',
    'featureSourceDescriptionId is mandatory. It has to be a string',
  );
  checkThat(isPlainObject(config.filter), 'filter is mandatory. It has to be an object');
}

function checkSearch(config: QuerySearch): void {
  checkThat(isPlainObject(config), 'config has to be an object');
  // A null id counts as missing, and so does a null name below.
  checkThat(typeof (config.id ?? '') === 'string', 'id must be a string');
  checkThat(typeof (config.name ?? '') === 'string', 'name must be a string');
}

/** An empty text makes the whole search one for all. */
const isSought = (query: Query, { id, name }: QuerySearch): boolean =>
  id === '' ||
  name === '' ||
  ((isAbsent(id) || id === query.getId()) && (isAbsent(name) || name === query.getName()));

export function createQueriesApi(
  { models, data, lifetime }: QueryRooms,
  toGeoJson: GeoJsonOutput,
): QueriesApi {
  const operation = createOperations('Queries', lifetime, atOnce);
  const queryOperation = createOperations('Query', lifetime, atOnce);
  // Not the search bar's, which makes ids up: a script gets those of the source, or none.
  const recordsets = new SearchRecordsetProvider(models.crsManager, data.recordsetManager);
  let queries: Query[] = [];
  let count = 0;

  /** All or nothing: a script must not take what a failed source left out for what is not there. */
  async function read(dataset: DatasetModelBase, most: number | undefined): Promise<Feature[]> {
    const recordset = await recordsets.getRecordset(dataset, 'internal', most, 'WGS:84');
    const failures: SourceFailure[] = [];
    // The order of the steps matters. When the map ends, takeUntil completes the stream and
    // toArray still emits what it has, if only an empty array. With takeUntil after toArray the
    // stream could end without a value, and firstValueFrom would reject.
    const features = await firstValueFrom(
      recordset
        .getRecords((failure) => failures.push(failure))
        .pipe(
          most === undefined ? identity : take(most),
          takeUntil(fromEvent(lifetime.signal, 'abort')),
          toArray(),
        ),
    );
    // Looked at after the reading, because a failing source reports through the callback and does
    // not stop the others. The first failure becomes the error of the whole read.
    if (failures.length > 0) throw failures[0]!.error;
    return features;
  }

  // The closures hold the dataset, so a query that was removed from the list can still be read by
  // a script that kept it.
  const createQuery = (id: string, name: string | undefined, dataset: DatasetModelBase): Query => ({
    getId: () => id,
    getName: () => name,
    getDatasetModel: () => dataset,
    getData: queryOperation({
      isCallbackCheckedLast: true,
      takes: 1,
      check: checkDataConfig,
      async run({ maxFeatures }: DataConfig) {
        // Rounds up to whole features: 2.5 becomes 3 and 0.5 becomes 1, so a positive limit lets
        // at least one through.
        const most = isAbsent(maxFeatures) ? undefined : Math.ceil(maxFeatures);
        return { features: await toGeoJson(await read(dataset, most)) };
      },
      failure: messageAfter('Error while getting query data : '),
    }),
  });

  const operations: QueriesApi = {
    add: operation({
      takes: 1,
      check: checkQueryConfig,
      async run(config: QueryConfig) {
        // Numbered before the first wait, so ids follow the order of the calls. A call that fails
        // later has used up its number.
        const id = `apiQueryEntry${++count}`;
        const { featureSourceDescriptionId, filter, queryName } = cloneObject(config);
        const source = await models.modelManager.getModel(
          'featureSourceDescription',
          featureSourceDescriptionId,
        );
        // The dataset shares the id of its query.
        const dataset = new DatasetModel(id, [new QueryFsdModel(source, filter as FilterAsset)]);
        // A null name becomes undefined, so getName has one way of saying that there is none.
        const query = createQuery(id, queryName ?? undefined, dataset);
        // Listed once the source has loaded. Until then find does not see the query, and a failed
        // add leaves nothing behind.
        queries.push(query);
        return { query };
      },
      failure: messageAfter('Error while adding query: '),
    }),

    find: operation({
      takes: 1,
      check: checkSearch,
      // filter makes a new array, so a script that changes the answer does not change the list.
      run: (config: QuerySearch) => ({ queries: queries.filter((query) => isSought(query, config)) }),
      failure: messageAfter('Error while finding query: '),
    }),

    remove: operation({
      takes: 1,
      check: (id) => checkThat(typeof id === 'string', 'id is mandatory. It has to be a string'),
      run(id: string) {
        const others = queries.filter((query) => query.getId() !== id);
        // Equal lengths mean that nothing was dropped, so the id is unknown or already removed.
        if (others.length === queries.length) throw new Error('Cannot find a query with provided id');
        queries = others;
      },
      failure: messageAfter('Error while removing query: '),
    }),

    removeAll: operation({
      takes: 0,
      run() {
        // The counter keeps running, so the ids of removed queries are not given out again.
        queries = [];
      },
    }),
  };
  return createMember('Queries', operations);
}
