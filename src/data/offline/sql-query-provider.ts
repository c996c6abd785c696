import type { CRSManager } from '../../geo';
import {
  checkIfIsNonEmptyString,
  checkIfIsObject,
  checkThat,
  isAbsent,
  type PlainObject,
} from '../../kernel/checks';
import { ownMember } from '../../kernel/objects';
import type { DescriptionAsset } from '../../services';
import { described, fsdSatisfyAnyPattern } from '../recordsets/patterns';
import { conditionOf, equality, identifier, joined, type SqlStatement, sql } from './sql-conditions';
import {
  type DbRecordsetSchemaProvider,
  findLevel,
  QuerySchema,
  type TableDescription,
  tableOf,
} from './tables';

export type OperationType = 'select' | 'insert' | 'update' | 'delete';

/** A feature as a table takes it: its attributes, `geometry` as well-known text, and the ids that address it. */
export type PlainRecord = Readonly<PlainObject>;

const supportedShapes = [['query', 'schemaProjection'], ['schemaProjection'], ['query'], []].flatMap(
  (around) => described([...around, 'dbFeatureType'], 'db'),
);

/** Writes every statement on the rows of a feature table. Values are bound; names must be the table's own. */
export class SqlQueryProvider {
  constructor(
    private readonly recordsetSchemaProvider: Pick<DbRecordsetSchemaProvider, 'getRecordsetSchema'>,
    private readonly crsManager: Pick<CRSManager, 'getCRS'>,
  ) {}

  /** The filter of a select must be prepared: joined with a nested one, and its boxes in the table's CRS. */
  readonly getQuery = async (
    fsd: DescriptionAsset,
    operationType: OperationType,
    record: PlainRecord = {},
  ): Promise<SqlStatement> => {
    checkIfIsObject('fsd', fsd);
    checkIfIsNonEmptyString('operationType', operationType);
    checkIfIsObject('record', record);
    checkThat(fsdSatisfyAnyPattern(fsd, supportedShapes), 'fsd does not satisfy supported patterns');
    checkThat(
      operationType === 'select' || Object.hasOwn(writers, operationType),
      'operation type is not supported',
    );
    const table = tableOf(fsd);
    const schema = await this.getQuerySchema(fsd);
    if (operationType !== 'select') return writers[operationType]({ table, schema, record });

    const filter = findLevel(fsd, 'query')?.filter;
    checkIfIsObject('filter', filter);
    const { primaryKeyFieldName } = table;
    const condition = await conditionOf(filter, { schema, primaryKeyFieldName, crsManager: this.crsManager });
    return sql`SELECT ${columnList(schema)} FROM ${identifier(schema.getName())} WHERE ${condition}`;
  };

  readonly getQuerySchema = async (fsd: DescriptionAsset): Promise<QuerySchema> => {
    const table = tableOf(fsd);
    return new QuerySchema(
      await this.recordsetSchemaProvider.getRecordsetSchema(table),
      table.geometryColumnName,
      findLevel(fsd, 'schemaProjection')?.projectionRule ?? {},
    );
  };
}

function columnList(schema: QuerySchema): SqlStatement {
  const columns = schema.queryFieldProperties.map(({ name, type, alias }) => {
    const column = identifier(schema.getName(), name);
    return sql`${type === 'geometry' ? sql`ST_AsText(${column})` : column} AS ${identifier(alias)}`;
  });
  return joined(columns, ', ');
}

interface Writing {
  readonly table: TableDescription;
  readonly schema: QuerySchema;
  readonly record: PlainRecord;
}

const writers = {
  insert(writing: Writing): SqlStatement {
    const assignments = assignmentsOf(writing, { isInsert: true });
    const list = (part: 'column' | 'value') =>
      joined(
        assignments.map((one) => one[part]),
        ', ',
      );
    return sql`INSERT INTO ${identifier(writing.table.tableName)} (${list('column')}) VALUES (${list('value')})`;
  },
  update(writing: Writing): SqlStatement {
    const keys = Object.keys(writing.record);
    checkThat(
      keys.length > 1 && keys.some((key) => key !== 'localId' && key !== 'remoteId'),
      'record has to be provided and has attributes',
    );
    const changes = assignmentsOf(writing, { isInsert: false }).map(
      ({ column, value }) => sql`${column} = ${value}`,
    );
    return sql`UPDATE ${identifier(writing.table.tableName)} SET ${joined(changes, ', ')} WHERE ${rowCondition(writing)}`;
  },
  delete(writing: Writing): SqlStatement {
    checkThat(Boolean(writing.table.primaryKeyFieldName), 'primaryKeyFieldName has to be provided');
    return sql`DELETE FROM ${identifier(writing.table.tableName)} WHERE ${rowCondition(writing)}`;
  },
};

/** A column's own type makes a number of the text again. */
const asText = (value: unknown): string | null => (isAbsent(value) ? null : String(value));

const truthValues: Readonly<Record<string, string>> = { true: '1', false: '0' };

/** As SQLite's `hex` writes them. None of a text that is no Base64. */
function bytesAsHex(base64: string): string | null {
  try {
    return atob(base64)
      .replace(/./gs, (byte) => byte.charCodeAt(0).toString(16).padStart(2, '0'))
      .toUpperCase();
  } catch {
    return null;
  }
}

function attributeValue(
  schema: QuerySchema,
  column: string,
  given: unknown,
  isInsert: boolean,
): SqlStatement {
  const text = asText(given);
  if (!isInsert && text !== null && schema.isBinary(column)) {
    // Bytes are read as Base64 text. When that comes back as it was, they must stay bytes.
    const stored = identifier(column);
    return sql`CASE WHEN typeof(${stored}) = 'blob' AND hex(${stored}) = ${bytesAsHex(text)} THEN ${stored} ELSE ${text} END`;
  }
  // Other tools read the text "true" as false.
  const truth = text !== null && schema.isBoolean(column) ? ownMember(truthValues, text) : undefined;
  return sql`${(truth as string | undefined) ?? text}`;
}

/**
 * The value for each column. What the record has and the table hasn't is left out. So is an attribute in the
 * geometry's column: a row whose geometry can't be read has a null there, which would erase it.
 */
function assignmentsOf({ table, schema, record }: Writing, { isInsert }: { isInsert: boolean }) {
  const assignments = new Map<string, SqlStatement>();
  for (const [key, given] of Object.entries(record)) {
    if (key === 'geometry') {
      if (!isAbsent(given)) assignments.set(schema.geometryColumn, sql`ST_GeomFromText(${asText(given)})`);
    } else if (isInsert && key === 'remoteId' && table.remoteId && isRemoteId(given)) {
      assignments.set(schema.column(table.remoteId), sql`${asText(given)}`);
    } else if (isInsert || key !== 'localId') {
      for (const column of schema.attributeColumns(key)) {
        assignments.set(column, attributeValue(schema, column, given, isInsert));
      }
    }
  }
  return [...assignments].map(([column, value]) => ({ column: identifier(column), value }));
}

/** An id with "local_" in it is a stand-in for one that no remote source has given yet. */
const isRemoteId = (id: unknown): boolean => !isAbsent(id) && !String(id).includes('local_');

function rowCondition({ table, schema, record: { localId, remoteId } }: Writing): SqlStatement {
  const [name, id] =
    !isAbsent(localId) && table.primaryKeyFieldName
      ? [table.primaryKeyFieldName, localId]
      : [table.remoteId, remoteId];
  checkThat(Boolean(name) && !isAbsent(id), 'primaryKeyFieldName or remoteId has to be provided');
  return equality(schema, name!, asText(id));
}
