import type { CRSManager, CrsBase } from '../../geo';
import {
  checkIfIsNonEmptyString,
  checkIfObjectHasPropertiesThat,
  checkThat,
  isPlainObject,
} from '../../kernel/checks';
import { getLogger } from '../../kernel/logging';
import { PromiseMemo } from '../../kernel/memoizator';
import { findFsds } from '../../kernel/objects';
import type { Sketch } from '../../model/records';
import type { ServiceRecord } from '../../model/services/services';
import type { FieldAlias } from '../../model/sources/composed-sources';
import type { DescriptionAsset, Services, TableRecord } from '../../services';
import { type Database, quoteIdentifier } from './database';
import type { DatabaseOpener } from './db-managers';

/** What is known of a feature table: from its description, from the stored metadata, and from the file itself. */

export interface TableDescription extends DescriptionAsset {
  readonly tableName: string;
  readonly geometryColumnName: string;
  /** The column of the ids that the features have in a remote source. */
  readonly remoteId?: string | undefined;
  readonly service: ServiceRecord;
}

export interface ProjectionRule {
  /** "allAliased" leaves out the columns that the aliases don't list. */
  readonly includeFields?: string | null | undefined;
  readonly aliases?: readonly Sketch<FieldAlias>[] | null | undefined;
}

export const findLevel = (description: DescriptionAsset, type: string): DescriptionAsset | undefined =>
  findFsds(description, (level) => level.type === type)[0];

export function tableOf(description: DescriptionAsset): TableDescription {
  const table = findLevel(description, 'dbFeatureType');
  checkThat(
    isPlainObject(table?.service) && Object.keys(table.service).length > 0,
    'fsd must contains service property',
  );
  return table as TableDescription;
}

export function openDatabaseOf(dbManager: DatabaseOpener, { service }: TableDescription): Promise<Database> {
  checkThat(typeof service.connectionString === 'string', 'connectionString must be provided');
  checkIfIsNonEmptyString('connectionString', service.connectionString);
  return dbManager.openDatabase(service.connectionString);
}

/** To SQLite, the case of a name's ASCII letters means nothing. */
const folded = (name: string): string => name.replace(/[A-Z]/g, (letter) => letter.toLowerCase());
export const isSameName = (a: string, b: string | undefined): boolean => folded(a) === folded(b ?? '');

export class DbUtils {
  constructor(
    private readonly crsManager: Pick<CRSManager, 'getCRS'>,
    private readonly serviceMetadataUtils: Services['serviceMetadataUtils'],
  ) {}

  /** The first that the stored metadata name for the table. Rows stand east first, whatever the code's own order. */
  readonly getCrsFromFsd = async ({ service, tableName }: TableDescription): Promise<CrsBase> => {
    const [contents, tables] = await Promise.all(
      ['contents', 'tables'].map((name) =>
        this.serviceMetadataUtils.getServiceMetadataProperty(service, name),
      ),
    );
    const entries = contents ?? tables;
    checkThat(Array.isArray(entries), 'Not supported serviceMetadata provided');
    const base = (entries as TableRecord[]).find(({ name }) => name === tableName)?.supportedCrses?.[0];
    checkThat(typeof base === 'string', `Invalid service matadata. No crs for the table ${tableName} found`);
    return this.crsManager.getCRS({ base, fixedAxes: 'enu' });
  };
}

/** What a store needs to know of a table to address its rows. */
export class DbLocalFeatureTypeMetadataProvider {
  readonly get = async ({ geometryColumnName, geometryType, primaryKeyFieldName }: TableDescription) => {
    const metadata = { geometryFieldName: geometryColumnName, geometryType, primaryKeyFieldName };
    checkIfObjectHasPropertiesThat('dbFeatureTypeMetadata', metadata, {
      geometryFieldName: checkIfIsNonEmptyString,
      geometryType: checkIfIsNonEmptyString,
      primaryKeyFieldName: checkIfIsNonEmptyString,
    });
    return metadata as Record<keyof typeof metadata, string>;
  };
}

export interface RecordsetSchema {
  readonly name: string;
  /** In the table's order and spelling. */
  readonly columns: readonly string[];
  readonly booleanColumns: readonly string[];
  readonly binaryColumns: readonly string[];
  /** All of a view: the types that it names need not hold. */
  readonly untypedColumns: readonly string[];
  /** The integer key, by which a spatial index names rows. */
  readonly rowKey: string | undefined;
  /** The tables of the spatial indexes that the file has for this table, and perhaps for others. */
  readonly spatialIndexes: readonly string[];
}

export class DbRecordsetSchemaProvider {
  /** A connection has its file to itself, so a table stays as it is for as long as that is open. */
  private readonly schemas = new WeakMap<Database, PromiseMemo<string, RecordsetSchema>>();

  constructor(private readonly dbManager: DatabaseOpener) {}

  readonly getRecordsetSchema = async (table: TableDescription): Promise<RecordsetSchema> => {
    checkThat(Boolean(table.tableName), 'tableName has to be provided');
    const database = await openDatabaseOf(this.dbManager, table);
    if (!this.schemas.has(database)) this.schemas.set(database, new PromiseMemo());
    return this.schemas.get(database)!.get(table.tableName, () => readSchema(database, table.tableName));
  };
}

async function readSchema(database: Database, name: string): Promise<RecordsetSchema> {
  getLogger('DbRecordsetSchemaProvider').debug('getRecordsetSchema started');
  const [columns, indexes, views] = await Promise.all([
    database.select(`PRAGMA table_info(${quoteIdentifier(name)})`),
    database.select("SELECT name FROM sqlite_master WHERE sql LIKE 'CREATE VIRTUAL TABLE % USING rtree%'"),
    database.select("SELECT 1 FROM sqlite_master WHERE type = 'view' AND name = ? COLLATE NOCASE", [name]),
  ]);
  checkThat(columns.length > 0, `the database has no table ${name}`);
  const [key, ...otherKeys] = columns.filter(({ pk }) => pk !== 0);
  const hasRowKey = otherKeys.length === 0 && isSameName('integer', String(key?.type));
  const declaredAs = (pattern: RegExp) =>
    columns.filter(({ type }) => pattern.test(String(type))).map((column) => String(column.name));
  return {
    name,
    columns: columns.map((column) => String(column.name)),
    booleanColumns: declaredAs(/^bool/i),
    binaryColumns: declaredAs(/^blob/i),
    untypedColumns: declaredAs(views.length > 0 ? /^/ : /^$/),
    rowKey: hasRowKey ? String(key?.name) : undefined,
    spatialIndexes: indexes.map((index) => String(index.name)),
  };
}

export interface QueryFieldProperty {
  readonly name: string;
  readonly type: 'geometry' | 'default';
  /** Under which a statement delivers it. */
  readonly alias: string;
}

/** The names that a statement over one table may hold. */
export class QuerySchema {
  readonly geometryColumn: string;
  readonly queryFieldProperties: readonly QueryFieldProperty[];
  readonly spatialIndex: { readonly name: string; readonly rowKey: string } | undefined;

  constructor(
    private readonly schema: RecordsetSchema,
    geometryColumnName: string,
    { includeFields, aliases }: ProjectionRule,
  ) {
    checkThat(Boolean(geometryColumnName), 'geometryColumnName has to be provided');
    this.geometryColumn = this.column(geometryColumnName);
    const field = (name: string, alias: string | undefined): QueryFieldProperty => ({
      name,
      type: name === this.geometryColumn ? 'geometry' : 'default',
      alias: alias ?? name,
    });
    if (includeFields === 'allAliased') {
      if (!aliases)
        throw new Error('Invalid FieldProperties object is provided. It should not be null or undefined');
      this.queryFieldProperties = aliases.map(({ name = '', alias }) => field(this.column(name), alias));
    } else {
      const newestFirst = (aliases ?? []).filter(({ alias }) => alias).reverse();
      this.queryFieldProperties = schema.columns.map((name) =>
        field(name, newestFirst.find((entry) => isSameName(name, entry.name))?.alias),
      );
    }
    const { rowKey, spatialIndexes } = schema;
    const index = spatialIndexes.find((name) =>
      isSameName(name, `rtree_${schema.name}_${this.geometryColumn}`),
    );
    this.spatialIndex = index === undefined || rowKey === undefined ? undefined : { name: index, rowKey };
  }

  getName(): string {
    return this.schema.name;
  }

  /** Where an attribute of that name or alias is written. */
  attributeColumns(key: string): string[] {
    return this.queryFieldProperties
      .filter(
        ({ name, alias, type }) => type !== 'geometry' && (isSameName(name, key) || isSameName(alias, key)),
      )
      .map(({ name }) => name);
  }

  isBoolean(column: string): boolean {
    return this.schema.booleanColumns.includes(column);
  }

  hasType(name: string): boolean {
    return !this.schema.untypedColumns.includes(this.column(name));
  }

  isBinary(column: string): boolean {
    return this.schema.binaryColumns.includes(column);
  }

  /** The column of that name or alias. */
  findColumn(name: string): string | undefined {
    return (
      this.schema.columns.find((column) => isSameName(column, name)) ??
      this.queryFieldProperties?.find(({ alias }) => isSameName(alias, name))?.name
    );
  }

  /** SQLite would take a quoted name that it doesn't know for a text, and compare that. */
  column(name: string): string {
    const column = this.findColumn(name);
    checkThat(column !== undefined, `the table ${this.schema.name} has no column ${name}`);
    return column;
  }
}
