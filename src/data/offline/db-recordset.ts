/*
 * Turns a query over a database table into features. The client prepares the query in the table's
 * reference system, makes a select from it, runs that on the shared connection and translates the
 * rows, then transforms the features if the caller wants another reference system.
 * RemoteRecordsetCreator wraps the client, which answers everything as one final page. The abort
 * signal is looked at between the steps, so a reading that has been given up ends with an empty
 * result.
 */
import { type Feature, transformFeatures } from '../../geo';
import { checkIfIsObject } from '../../kernel/checks';
import { errorText } from '../../kernel/errors';
import { getLogger } from '../../kernel/logging';
import { turnsUntil } from '../../kernel/turns';
import type { Models } from '../../model/models';
import type { QueryClient, Services } from '../../services';
import type { RecordsetCreator } from '../recordsets/recordset';
import { RemoteRecordsetCreator } from '../recordsets/remote-recordset';
import type { Row } from './database';
import type { DatabaseOpener } from './db-managers';
import { asksForView, checkCanBeDrawn } from './layer-checks';
import { sql } from './sql-conditions';
import type { SqlQueryProvider } from './sql-query-provider';
import { type DbUtils, isSameName, openDatabaseOf, type TableDescription, tableOf } from './tables';

export interface DbRecordsetInputs {
  readonly models: Pick<Models, 'coordinatesTransformer'>;
  readonly services: Pick<Services, 'formatTranslatorRepository' | 'prepareQuery'>;
  readonly dbManager: DatabaseOpener;
  readonly queryProvider: SqlQueryProvider;
  readonly dbUtils: DbUtils;
}

const logger = getLogger('DbRecordset');

/** Reads a table as a client with a single page would: one select for each reading. */
export function DbRecordsetCreator(inputs: DbRecordsetInputs): RecordsetCreator {
  const { models, services, dbManager, queryProvider, dbUtils } = inputs;
  const client: QueryClient = (description, options) => {
    checkIfIsObject('options', options);
    const { format = 'internal', maxFeatures, crs } = options;
    const table = tableOf(description);
    // Fetched once for the client call and used again by each reading it starts.
    const translate = services.formatTranslatorRepository.getTranslatorInTurns<Feature>('plain', format);

    const read = async (signal?: AbortSignal): Promise<Feature[]> => {
      const tableCrs = await dbUtils.getCrsFromFsd(table);
      const query = await services.prepareQuery(description, tableCrs);
      const select = await queryProvider.getQuery(query, 'select');
      // Without maxFeatures, or with 0, the select has no LIMIT.
      const statement = maxFeatures ? sql`${select} LIMIT ${maxFeatures}` : select;
      const database = await openDatabaseOf(dbManager, table);
      // The views that the user has left while the file was on its way need not be read any more.
      if (signal?.aborted) return [];
      // Comes before the select, so a table that fails the check is refused before its rows are
      // read. Filters that don't ask for a view skip it.
      if (asksForView(query.filter))
        await checkCanBeDrawn(database, await queryProvider.getQuerySchema(query), table);
      const rows = await database.select(statement.sql, statement.params);
      // The field names below are taken from the first row, so an empty result has to leave here.
      // The signal does not stop a running select; its rows are dropped afterwards.
      if (rows.length === 0 || signal?.aborted) return [];
      // Translation and transformation share these turns, so one signal covers both.
      const turns = turnsUntil(signal);
      const features = await translate(turns, rows, tableCrs, fieldNamesOf(rows[0]!, table));
      // Without a crs the features stay in the reference system of the table.
      return crs === undefined
        ? features
        : transformFeatures(features, crs, models.coordinatesTransformer, turns);
    };
    return async (signal) => {
      try {
        return { results: await read(signal), final: true };
      } catch (error) {
        // A failure after an abort is not logged, but it is still thrown to the caller.
        if (!signal?.aborted) logger.error(`getRecords error message: ${errorText(error)}`);
        throw error;
      }
    };
  };
  return RemoteRecordsetCreator(client);
}

/** A description may spell its columns in other letters than the table does. */
function fieldNamesOf(row: Row, { primaryKeyFieldName, geometryColumnName }: TableDescription) {
  // The translator needs the keys as the rows have them: a description with FID over a column fid
  // gives fid. A name that the select does not return gives undefined.
  const spelt = (name: string | undefined) => Object.keys(row).find((key) => isSameName(key, name));
  return { fidName: spelt(primaryKeyFieldName), geometryFieldName: spelt(geometryColumnName) };
}
