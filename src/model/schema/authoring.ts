/**
 * Helpers that write JSON Schema draft 4 as plain data. Each schema also carries, for the compiler alone, the type of
 * the values that it admits, so that the form of a record is written once.
 */
declare const admits: unique symbol;

/**
 * The keywords that our schemas use, all of which `createCheck` reads. A schema with `$ref`, `oneOf` or `anyOf` says
 * nothing beside it.
 */
export interface Schema<T = unknown> {
  readonly [admits]?: T;
  readonly $ref?: string;
  readonly oneOf?: readonly Schema[];
  readonly anyOf?: readonly Schema[];
  readonly type?: 'string' | 'number' | 'integer' | 'boolean' | 'array' | 'object';
  readonly enum?: readonly unknown[];
  readonly minLength?: number;
  readonly maxLength?: number;
  readonly pattern?: string;
  readonly minimum?: number;
  readonly exclusiveMinimum?: boolean;
  readonly maximum?: number;
  readonly items?: Schema;
  readonly minItems?: number;
  readonly maxItems?: number;
  readonly properties?: Members;
  readonly required?: readonly string[];
  readonly additionalProperties?: Schema | false;
  readonly definitions?: Members;
}

/** The type of the values that a schema admits: `ValueOf<typeof cameraPosition>`. */
export type ValueOf<S> = S extends Schema<infer T> ? T : never;

type Members = Readonly<Record<string, Schema>>;
type Flat<T> = { [K in keyof T]: T[K] };
type RecordOf<R extends Members, O extends Members> = Flat<
  { [K in keyof R]: ValueOf<R[K]> } & { [K in keyof O]?: ValueOf<O[K]> }
>;

export const text: Schema<string> = { type: 'string' };
export const nonEmptyText: Schema<string> = { type: 'string', minLength: 1 };
export const number: Schema<number> = { type: 'number' };
export const positiveNumber: Schema<number> = { type: 'number', minimum: 0, exclusiveMinimum: true };
export const integer: Schema<number> = { type: 'integer' };
export const boolean: Schema<boolean> = { type: 'boolean' };
export const anyRecord: Schema<Record<string, unknown>> = { type: 'object' };

export const between = (minimum: number, maximum: number): Schema<number> => ({
  type: 'number',
  minimum,
  maximum,
});

export const choice = <const T extends string>(...values: T[]): Schema<T> => ({ enum: values });

export const listOf = <T>(items: Schema<T>): Schema<T[]> => ({ type: 'array', items });
export const nonEmptyListOf = <T>(items: Schema<T>): Schema<T[]> => ({ type: 'array', minItems: 1, items });
export const pairOf = <T>(items: Schema<T>): Schema<[T, T]> => ({
  type: 'array',
  minItems: 2,
  maxItems: 2,
  items,
});

const recordOf = <T>(required: Members, optional: Members = {}): Schema<T> => ({
  type: 'object',
  properties: { ...required, ...optional },
  // The draft refuses an empty list here.
  ...(Object.keys(required).length > 0 && { required: Object.keys(required) }),
});

/** A record with these members and no others. */
export const closed = <R extends Members, O extends Members = Record<never, Schema>>(
  required: R,
  optional?: O,
): Schema<RecordOf<R, O>> => ({ ...recordOf(required, optional), additionalProperties: false });

/** A record that may hold further members, of which nothing is said. */
export const open = <R extends Members, O extends Members = Record<never, Schema>>(
  required: R,
  optional?: O,
): Schema<RecordOf<R, O> & Record<string, unknown>> => recordOf(required, optional);

/** A record of any member names whose values all fit the schema. */
export const mapOf = <T>(additionalProperties: Schema<T>): Schema<Record<string, T>> => ({
  type: 'object',
  additionalProperties,
});

/** The value fits exactly one of the schemas. */
export const oneOf = <S extends Schema[]>(...schemas: S): Schema<ValueOf<S[number]>> => ({ oneOf: schemas });
/** The value fits at least one of the schemas. */
export const anyOf = <S extends Schema[]>(...schemas: S): Schema<ValueOf<S[number]>> => ({ anyOf: schemas });

/** A reference to a definition by name, for definitions that hold themselves. */
export const refTo = <T>(name: string): Schema<T> => ({ $ref: `#/definitions/${name}` });

/** References to definitions, each under the name of its constant: `...refs({ wmsLayer, qaptLayer })`. */
export const refs = <D extends Members>(definitions: D): Schema<ValueOf<D[keyof D]>>[] =>
  Object.keys(definitions).map((name) => refTo(name));

/** A reference to one definition: `ref({ crsCode })`. */
export const ref = <T>(definition: Readonly<Record<string, Schema<T>>>): Schema<T> =>
  refTo(Object.keys(definition)[0] as string);

/** The id of a record that stands elsewhere in the document, or the record itself. */
export const idOr = <T>(schema: Schema<T>): Schema<string | T> => oneOf(text, schema);
