import type { SqliteDatabase, SqlResultSet, SqlValue } from '../../device/bridge';
import { errorText } from '../../kernel/errors';
import { getLogger } from '../../kernel/logging';

export type Row = Record<string, SqlValue>;

const logger = getLogger('Database');

/** A table's or a column's name as a statement's text holds it. */
export const quoteIdentifier = (name: string): string => `"${name.replaceAll('"', '""')}"`;

/** One open database. Its statements run in the order of the calls. */
export class Database {
  constructor(private readonly handle: SqliteDatabase) {}

  getDatabasePath(): string {
    return this.handle.dbpath;
  }

  /** Whatever comes from data or from the user goes into the values, never into the statement. */
  readonly executeSql = async (
    statement: string,
    values: readonly SqlValue[] = [],
  ): Promise<SqlResultSet> => {
    logger.debug(`executeSql started: ${statement}`);
    try {
      const result = await new Promise<SqlResultSet>((resolve, reject) =>
        this.handle.executeSql(statement, values, resolve, reject),
      );
      logger.debug('executeSql success');
      logger.info(`Executed query: ${statement}`);
      if (result.rows) logger.info(`Number of records returned ${result.rows.length}`);
      return result;
    } catch (reason) {
      logger.error(`executeSql ${errorText(reason)}`);
      throw new Error(errorText(reason), { cause: reason });
    }
  };

  /** The same, for a statement that reads. */
  readonly select = async (statement: string, values?: readonly SqlValue[]): Promise<Row[]> => {
    const { rows } = await this.executeSql(statement, values);
    return Array.from({ length: rows.length }, (_row, index) => rows.item(index));
  };
}
