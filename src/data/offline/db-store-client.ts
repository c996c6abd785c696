/*
 * Turns chunks of features into inserts, updates and deletes on one table, with one statement for
 * each record, run between the hooks that the application supplies. Chunks and filters first
 * become plain records. `startAll` then forms the statements, opens the database and returns a
 * promise of an `Outcome` for each record. Inserts use the outcomes to find the keys of the new
 * rows, while updates and deletes fold them into one success or the first failure. Records,
 * statements and outcomes are matched by index alone, so their order must stay the same
 * throughout.
 */
import type { SqlResultSet } from '../../device/bridge';
import { EmptyGeometry, Feature } from '../../geo';
import { GeoJsonToPlainWithWktTranslator, InternalToGeoJson, type WrittenFeature } from '../../geo/formats';
import {
  checkIfIsArrayOf,
  checkIfIsObject,
  checkIfIsObjectWithMethods,
  checkThat,
  isAbsent,
} from '../../kernel/checks';
import { getLogger, logFailure } from '../../kernel/logging';
import { ownMember } from '../../kernel/objects';
import { allEnded } from '../../kernel/promises';
import { KeyedQueue } from '../../kernel/queues';
import { comparedBy, type FilterAsset } from '../../model/filters/filter-tree';
import type { Models } from '../../model/models';
import { monikerOf } from '../../model/sources/source-kit';
import type { DescriptionAsset, ResultPage } from '../../services';
import type { Chunk } from '../changes/feature-chunk';
import type {
  ChunkAndFilter,
  FilterAddressedStoreClient,
  FilterModel,
  NewKeyListener,
} from '../stores/store';
import { attributesToWrite, comparisonsIn, geometryToWrite } from '../stores/written-parts';
import type { Database, Row } from './database';
import type { DatabaseOpener } from './db-managers';
import type { ExecuteQueryHandler, WriteKind } from './query-hooks';
import { equality, identifier, type SqlStatement, sql } from './sql-conditions';
import type { OperationType, PlainRecord, SqlQueryProvider } from './sql-query-provider';
import {
  type DbRecordsetSchemaProvider,
  type DbUtils,
  isSameName,
  openDatabaseOf,
  type TableDescription,
  tableOf,
} from './tables';

export interface DbStoreInputs {
  readonly models: Pick<Models, 'modelManager' | 'coordinatesTransformer'>;
  readonly dbManager: DatabaseOpener;
  readonly queryProvider: SqlQueryProvider;
  readonly recordsetSchemaProvider: DbRecordsetSchemaProvider;
  readonly dbUtils: DbUtils;
  readonly executeQueryHandler: ExecuteQueryHandler;
}

/** What the database answered or, after a failure, the fail hook. */
interface Outcome {
  /**
   * Absent when nothing was written and the fail hook is missing or returned nothing. `succeeded`
   * goes by this member to tell failure from success.
   */
  readonly answer: unknown;
  /**
   * Stays true when a success hook threw after the write; `error` is then set as well.
   */
  readonly isWritten: boolean;
  readonly error?: unknown;
}

const logger = getLogger('DbFeatureStoreClient');

/** In a record these keys mean the geometry and the row's address. */
const reservedKeys = ['geometry', 'localId'];

/** Writes each feature of a table with a statement of its own, between the hooks of the application. */
export class DbFeatureStoreClient implements FilterAddressedStoreClient {
  private readonly table: TableDescription;

  constructor(
    fsd: DescriptionAsset,
    private readonly inputs: DbStoreInputs,
  ) {
    this.table = tableOf(fsd);
    // Yields `beforeInsert`, `afterInsertSuccess` and the same pair for the other two kinds. A
    // handler that lacks one fails here instead of halfway through a write. The fail hooks are
    // optional, so they are not in the list.
    const hooks = ['Insert', 'Update', 'Delete'].flatMap((kind) => [`before${kind}`, `after${kind}Success`]);
    checkIfIsObjectWithMethods('executeQueryHandler', inputs.executeQueryHandler, hooks);
  }

  /** Tables are read through their recordset. */
  getFeatures(): never {
    throw new Error('NotImplemented');
  }

  /** A statement that fails costs only its own feature, which gets no id. */
  async insertFeatures(
    chunks: readonly Chunk[],
    onNewKey?: NewKeyListener,
  ): Promise<ResultPage<string | undefined>> {
    checkIfIsArrayOf('featuresChunks', chunks, (name, chunk) =>
      checkIfIsObjectWithMethods(name, chunk, ['getGeometry', 'getProperties']),
    );
    // A chunk that can't be turned into a record rejects the whole call while nothing is written
    // yet.
    const records = await Promise.all(chunks.map((chunk) => this.recordOf(chunk)));
    // Each key is looked up as soon as its own outcome is there, so `onNewKey` may hear of a later
    // chunk first. The index tells it which chunk is meant.
    const keys = (await this.startAll('Insert', records)).map(async (outcome, index) => {
      const key = await this.keyOfNewRow(await outcome, records[index]!);
      if (key !== undefined) onNewKey?.(index, key);
      return key;
    });
    return { results: await allEnded(keys), final: true };
  }

  async updateFeatures(pairs: readonly ChunkAndFilter[]): Promise<{ final: true }> {
    checkIfIsArrayOf('featuresChunksAndFiltersPairs', pairs, checkIfIsObject);
    // `localId` comes after the spread, so the row is the one that the filter names, whatever the
    // chunk holds.
    const records = pairs.map(async ({ featureChunk, filter }) => ({
      ...(await this.recordOf(featureChunk)),
      localId: this.localIdOf(await filter.toAsset()),
    }));
    return succeeded(await this.startAll('Update', await Promise.all(records)));
  }

  async deleteFeatures(filter: FilterModel): Promise<{ final: true }> {
    checkIfIsObjectWithMethods('filter', filter, ['toAsset']);
    // Each comparison taken from the filter becomes a DELETE of its own. One that isn't an
    // equality on the primary key throws here, before a statement starts.
    const records = comparisonsIn(await filter.toAsset()).map((one) => ({ localId: this.localIdOf(one) }));
    return succeeded(await this.startAll('Delete', records));
  }

  private async recordOf(chunk: Chunk): Promise<PlainRecord> {
    const { table, inputs } = this;
    const attributes = attributesToWrite(chunk, (name) => isSameName(name, table.geometryColumnName));
    // In other letters, an attribute of such a name still finds its column.
    const properties = Object.fromEntries(
      Object.entries(attributes).map(([name, value]) => [
        reservedKeys.includes(name) ? name.toUpperCase() : name,
        value,
      ]),
    );
    // The geometry must be in the table's own CRS before it becomes WKT, because the text carries
    // only bare coordinates.
    const crs = await inputs.dbUtils.getCrsFromFsd(table);
    const given = geometryToWrite(chunk);
    const geometry = given
      ? await inputs.models.coordinatesTransformer.transformGeometry(given, crs)
      : EmptyGeometry;
    return GeoJsonToPlainWithWktTranslator(
      InternalToGeoJson<WrittenFeature>([new Feature(geometry, properties)]),
    )[0]!;
  }

  /**
   * Accepts one form of filter only: with the key `fid`, the comparison fid = '3' gives '3'.
   * Another operator or another column throws.
   */
  private localIdOf({ operator, operands }: FilterAsset): unknown {
    const { valueReference, literal } = comparedBy(operands);
    checkThat(
      operator === 'propertyIsEqualTo' && valueReference === this.table.primaryKeyFieldName,
      'Not supported filter provided',
    );
    return literal;
  }

  /** None runs unless all can be formed, and they start in the order given. */
  private async startAll(kind: WriteKind, records: readonly PlainRecord[]): Promise<Promise<Outcome>[]> {
    const { table } = this;
    const { models, dbManager, queryProvider, executeQueryHandler: hooks } = this.inputs;
    // The hooks are named with a capital, as in `beforeInsert`, while the query provider wants
    // 'insert'.
    const operation = kind.toLowerCase() as OperationType;
    const statements = await Promise.all(
      records.map((record) => queryProvider.getQuery(table, operation, record)),
    );
    // Also awaited before the first hook runs, so a database that can't be opened rejects the call
    // as a whole.
    const [database, moniker] = await Promise.all([
      openDatabaseOf(dbManager, table),
      models.modelManager.getModel('featureSourceDescription', table).then(monikerOf),
    ]);

    const run = async (statement: SqlStatement, index: number): Promise<Outcome> => {
      const about = [moniker, statement, records[index]!] as const;
      // Awaited outside the `try`: a hook that throws here keeps its statement from running and
      // rejects the promise, and the fail hook isn't called.
      await hooks[`before${kind}`](...about);
      // Declared outside the `try` so that the `catch` can tell a failed statement, which leaves
      // it undefined, from a success hook that threw after the write.
      let result: SqlResultSet | undefined;
      try {
        if (kind === 'Update') await this.checkHasNoMeasures(database, records[index]!);
        result = checkWritten(kind, await database.executeSql(statement.sql, statement.params), table);
        // Not awaited, so a slow success hook holds up neither the outcome nor the next update of
        // the row. A rejection is only logged, but a throw before the hook returns lands in the
        // `catch` below.
        Promise.resolve(hooks[`after${kind}Success`](...about, result)).catch(
          logFailure(logger, 'A success hook'),
        );
        return { answer: result, isWritten: true };
      } catch (error) {
        logger.warn(`A statement on the table ${table.tableName} or its hook failed`, error);
        // What this hook returns can stand in for a result. An update or delete then counts as
        // done, and for an insert an `insertId` in it is taken as that of the new row. If the hook
        // itself throws, the promise rejects.
        const answer = await hooks[`after${kind}Fail`]?.(...about, error);
        // A success hook that throws does not undo the write.
        return { answer: result ?? answer, isWritten: result !== undefined, error };
      }
    };
    if (kind !== 'Update') return statements.map(run);
    // Those of one row take turns, or a slow hook would let an older value land last.
    const turns = new KeyedQueue();
    // As text, the ids 3 and '3' share one queue.
    return statements.map((statement, index) =>
      turns.run(String(records[index]!.localId), () => run(statement, index)),
    );
  }

  /** Measures (M) are not read, so a new geometry would erase them. */
  private async checkHasNoMeasures(database: Database, { geometry, localId }: PlainRecord): Promise<void> {
    // An update without a geometry leaves the stored one alone, so there is nothing to look up.
    if (isAbsent(geometry)) return;
    const { tableName, primaryKeyFieldName = '' } = this.table;
    const schema = await this.inputs.queryProvider.getQuerySchema(this.table);
    const isRow = equality(schema, primaryKeyFieldName, String(localId));
    // Matches an M followed by a space or a bracket, as in 'POINT M (1 2 3)' or 'POINT ZM (1 2 3
    // 4)'. The M of 'MULTIPOINT (1 2)' is followed by a U and doesn't count, since GLOB heeds case
    // and the class holds just those two characters.
    const hasMeasures = sql`ST_AsText(${identifier(schema.geometryColumn)}) GLOB '*M[ (]*'`;
    const select = sql`SELECT 1 FROM ${identifier(tableName)} WHERE ${isRow} AND ${hasMeasures}`;
    // A row that doesn't exist passes here and is reported by `checkWritten`, because its update
    // affects no row.
    if ((await database.select(select.sql, select.params)).length > 0) {
      throw new Error(
        `InvalidState: The geometry in the table ${tableName} has measures, which a new one would erase`,
      );
    }
  }

  /** The database tells a row's number, which is its key only where that is the table's integer key. */
  private async keyOfNewRow(
    { answer, isWritten }: Outcome,
    record: PlainRecord,
  ): Promise<string | undefined> {
    const insertId = ownMember(answer, 'insertId') as number | undefined;
    // The row that has the key of a refused one is another feature.
    if (!isWritten && insertId === undefined) return undefined;
    const { table, inputs } = this;
    const { primaryKeyFieldName = '' } = table;
    const { rowKey } = await inputs.recordsetSchemaProvider.getRecordsetSchema(table);
    // Here the row number is the key itself, and no query is needed.
    if (isSameName(primaryKeyFieldName, rowKey)) return insertId?.toString();

    const column = identifier(table.tableName, primaryKeyFieldName);
    // The record may hold the key in more than one spelling. The last one is used.
    const given = Object.entries(record).findLast(([name]) => isSameName(name, primaryKeyFieldName))?.[1];
    const schema = await inputs.queryProvider.getQuerySchema(table);
    // A key that the record brought finds the row. Without one the row number does: an `insertId`
    // of 12 gives rowid = 12. With neither, the comparison with NULL holds for no row.
    const isNew = isAbsent(given)
      ? sql`rowid = ${insertId ?? null}`
      : equality(schema, primaryKeyFieldName, String(given));
    const select = sql`SELECT ${column} AS id FROM ${identifier(table.tableName)} WHERE ${isNew}`;
    const database = await openDatabaseOf(inputs.dbManager, table);
    // A view has no row numbers. Its new row is written all the same.
    const [row] = await database.select(select.sql, select.params).catch((): Row[] => []);
    if (!isAbsent(row?.id) && row.id !== '') return String(row.id);
    logger.warn(`A new row of the table ${table.tableName} has no ${primaryKeyFieldName}`);
    return undefined;
  }
}

/** A row that is gone counts as deleted. After an insert that a table ignored, `insertId` is an earlier row's. */
function checkWritten(kind: WriteKind, result: SqlResultSet, { tableName }: TableDescription): SqlResultSet {
  if (kind !== 'Delete' && result.rowsAffected === 0) {
    throw new Error(`InvalidState: No row of the table ${tableName} was written`);
  }
  return result;
}

async function succeeded(outcomes: readonly Promise<Outcome>[]): Promise<{ final: true }> {
  // Looks at `answer` and not at `error`, so a written row whose success hook threw is no failure.
  // Of several failures, the first in the order of the records is thrown.
  const failure = (await allEnded(outcomes)).find(({ answer }) => isAbsent(answer));
  if (failure) throw failure.error;
  return { final: true };
}
