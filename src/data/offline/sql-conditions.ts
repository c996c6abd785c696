import type { SqlValue } from '../../device/bridge';
import type { CRSManager } from '../../geo';
import { reorderBox } from '../../geo';
import { checkThat, isObject } from '../../kernel/checks';
import { type BboxFilter, comparedBy, type FilterAsset } from '../../model/filters/filter-tree';
import { quoteIdentifier } from './database';
import type { QuerySchema } from './tables';

/** A statement or a part of one: its text, and the values of its placeholders in their order. */
export class SqlStatement {
  constructor(
    readonly sql: string,
    readonly params: readonly SqlValue[] = [],
  ) {}
}

/** Whatever is put into the text is bound as a value, unless it was made as a part: a document can only look like one. */
export function sql(texts: TemplateStringsArray, ...inserts: (SqlStatement | SqlValue)[]): SqlStatement {
  const parts = inserts.map((insert) =>
    insert instanceof SqlStatement ? insert : new SqlStatement('?', [insert]),
  );
  return new SqlStatement(
    texts.map((text, index) => text + (parts[index]?.sql ?? '')).join(''),
    parts.flatMap(({ params }) => params),
  );
}

export const identifier = (...names: string[]): SqlStatement =>
  new SqlStatement(names.map(quoteIdentifier).join('.'));

export const joined = (parts: readonly SqlStatement[], separator: ', ' | ' AND ' | ' OR '): SqlStatement =>
  new SqlStatement(
    parts.map((part) => part.sql).join(separator),
    parts.flatMap(({ params }) => params),
  );

const globSigns: Record<string, string> = { '%': '*', _: '?', '*': '[*]', '?': '[?]', '[': '[[]' };

/** LIKE knows the two cases of ASCII letters only. So that "łó" finds "Łódź", GLOB is told both of each letter. */
function beginsWith(column: SqlStatement, literal: string): SqlStatement {
  if (!/(?!\p{ASCII})\p{Cased}/u.test(literal)) return sql`${column} LIKE ${`${literal}%`}`;
  const signs = [...literal].map((sign) => {
    const cases = new Set(
      [sign, sign.toLowerCase(), sign.toUpperCase()].filter(({ length }) => length === sign.length),
    );
    return globSigns[sign] ?? (cases.size > 1 ? `[${[...cases].join('')}]` : sign);
  });
  return sql`${column} GLOB ${`${signs.join('')}*`}`;
}

const comparisons = {
  propertyIsNotEqualTo: (column, literal) => sql`${column} != ${literal}`,
  propertyIsLessThan: (column, literal) => sql`${column} < ${literal}`,
  propertyIsLessThanOrEqualTo: (column, literal) => sql`${column} <= ${literal}`,
  propertyIsGreaterThan: (column, literal) => sql`${column} > ${literal}`,
  propertyIsGreaterThanOrEqualTo: (column, literal) => sql`${column} >= ${literal}`,
  propertyIsLike: beginsWith,
} satisfies Record<string, (column: SqlStatement, literal: string) => SqlStatement>;

const operators = [
  'and',
  'or',
  'bbox',
  'propertyIsBetween',
  'propertyIsEqualTo',
  ...Object.keys(comparisons),
];

export interface ConditionContext {
  readonly schema: QuerySchema;
  readonly primaryKeyFieldName: string | undefined;
  readonly crsManager: Pick<CRSManager, 'getCRS'>;
}

/** The condition under which a row passes the filter. */
export function conditionOf(filter: FilterAsset, context: ConditionContext): Promise<SqlStatement> {
  checkThat(operators.includes(filter.operator), 'Filter type is not supported');
  return termOf(filter, context);
}

async function termOf(filter: FilterAsset, context: ConditionContext): Promise<SqlStatement> {
  checkThat(isObject(filter), 'filter has to be provided');
  checkThat(Array.isArray(filter.operands), 'operands has to be an array');
  if (filter.operator === 'bbox') return sql`(${await boxTest(filter, context)})`;
  if (filter.operator !== 'and' && filter.operator !== 'or') return sql`(${attributeTest(filter, context)})`;
  const terms = await Promise.all(filter.operands.map((operand) => termOf(operand, context)));
  if (terms.length === 0) return filter.operator === 'and' ? sql`1` : sql`0`;
  return sql`(${joined(terms, filter.operator === 'and' ? ' AND ' : ' OR ')})`;
}

const isText = (value: unknown): value is string => typeof value === 'string' && value !== '';

function attributeTest(filter: FilterAsset, { schema, primaryKeyFieldName }: ConditionContext): SqlStatement {
  // What a table can't be asked, such as "intersects", holds for no row.
  if (!operators.includes(filter.operator)) return sql`NULL`;
  const {
    valueReference: name,
    literal,
    lowerBoundary: lower,
    upperBoundary: upper,
  } = comparedBy(filter.operands);
  const column = (given: string) =>
    given === 'primaryKeyFieldName' ? (primaryKeyFieldName ?? given) : given;
  if (filter.operator === 'propertyIsBetween') {
    checkThat(
      isText(name) && isText(lower) && isText(upper),
      'lowerBoundary, upperBoundary and valueReference operators has to be defined',
    );
    return comparison(schema, column(name), (stored) => sql`${stored} BETWEEN ${lower} AND ${upper}`);
  }
  checkThat(isText(name) && isText(literal), 'literal and valueReference operators has to be defined');
  if (filter.operator === 'propertyIsEqualTo') return equality(schema, column(name), literal);
  const compare = comparisons[filter.operator as keyof typeof comparisons];
  return comparison(schema, column(name), (stored) => compare(stored, literal));
}

/** Values are bound as texts. SQLite takes them for numbers only beside a column with a type. */
function comparison(
  schema: QuerySchema,
  name: string,
  compare: (stored: SqlStatement) => SqlStatement,
): SqlStatement {
  const column = identifier(schema.column(name));
  if (schema.hasType(name)) return compare(column);
  const asNumber = compare(sql`CAST(${column} AS NUMERIC)`);
  return sql`CASE WHEN typeof(${column}) IN ('integer', 'real') THEN ${asNumber} ELSE ${compare(sql`+${column}`)} END`;
}

export function equality(schema: QuerySchema, name: string, value: string | null): SqlStatement {
  const isEqual = comparison(schema, name, (stored) => sql`${stored} = ${value}`);
  if (schema.hasType(name)) return isEqual;
  // The list finds some rows too many, but through an index.
  return sql`${identifier(schema.column(name))} IN (${value}, CAST(${value} AS NUMERIC)) AND ${isEqual}`;
}

/** Passes every row whose envelope meets the box; to touch its edge is not enough. */
async function boxTest(filter: BboxFilter, { schema, crsManager }: ConditionContext): Promise<SqlStatement> {
  const envelope = filter.operands.find(({ operator }) => operator === 'literal')?.value?.envelope;
  checkThat(isObject(envelope), 'envelope has to be provided');
  const { lowerCorner, upperCorner } = envelope;
  // The box stands in its code's own axis order, the rows east first.
  const axes = (await crsManager.getCRS({ base: lowerCorner.crs })).getAxes();
  const [lower, upper] = [lowerCorner.coordinates, upperCorner.coordinates];
  const [minX, minY, maxX, maxY] = reorderBox([lower[0], lower[1], upper[0], upper[1]], axes, 'enu');

  const table = schema.getName();
  const geometry = identifier(table, schema.geometryColumn);
  const meets = sql`ST_MaxX(${geometry}) > ${minX} AND ST_MinX(${geometry}) < ${maxX} AND ST_MaxY(${geometry}) > ${minY} AND ST_MinY(${geometry}) < ${maxY}`;
  if (schema.spatialIndex === undefined) return meets;

  // An index rounds envelopes outwards. What it has wholly inside is inside; only the rest needs a look at the row.
  const [index, key] = [identifier(schema.spatialIndex.name), identifier(table, schema.spatialIndex.rowKey)];
  const mayMeet = sql`maxx > ${minX} AND minx < ${maxX} AND maxy > ${minY} AND miny < ${maxY}`;
  const isInside = sql`minx > ${minX} AND maxx < ${maxX} AND miny > ${minY} AND maxy < ${maxY}`;
  const rowMeets = sql`SELECT ${meets} FROM ${identifier(table)} WHERE ${key} = ${index}.id`;
  return sql`${key} IN (SELECT id FROM ${index} WHERE ${mayMeet} AND (${isInside} OR (${rowMeets})))`;
}
