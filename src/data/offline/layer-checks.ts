import { PromiseMemo } from '../../kernel/memoizator';
import type { FilterAsset } from '../../model/filters/filter-tree';
import { kept } from '../../model/kit';
import type { Database } from './database';
import { identifier, sql } from './sql-conditions';
import type { QuerySchema, TableDescription } from './tables';

/** What would leave the layer of a table empty without a word. A search needs neither key nor geometry. */

export const asksForView = (filter: FilterAsset | undefined): boolean =>
  filter?.operator === 'bbox' || (filter?.operator === 'and' && filter.operands.some(asksForView));

export async function checkCanBeDrawn(
  database: Database,
  schema: QuerySchema,
  { primaryKeyFieldName }: TableDescription,
): Promise<void> {
  if (primaryKeyFieldName) schema.column(primaryKeyFieldName);
  const [table, column] = [schema.getName(), schema.geometryColumn];
  const key = identifier(table, column).sql;
  if (await verdictsOn(database).get(key, () => hasOnlyUnreadable(database, table, column))) {
    throw new Error(
      `InvalidState: no geometry of the table ${table} can be read. They are stored in a form or are of a type that this device does not know`,
    );
  }
}

/** A good table tells at its first row; a bad one is read to its end, and that only once. */
const verdictsOn = kept((_database: Database) => new PromiseMemo<string, boolean>());

async function hasOnlyUnreadable(database: Database, table: string, column: string): Promise<boolean> {
  const [rows, geometry] = [identifier(table), identifier(table, column)];
  const statement = sql`SELECT 1 WHERE EXISTS (SELECT 1 FROM ${rows} WHERE ${geometry} IS NOT NULL)
    AND NOT EXISTS (SELECT 1 FROM ${rows} WHERE ST_AsText(${geometry}) IS NOT NULL)`;
  return (await database.select(statement.sql)).length > 0;
}
