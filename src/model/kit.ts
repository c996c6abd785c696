import { toAsset } from '../kernel/asset-utils';
import { isAbsent, isPlainObject, type PlainObject } from '../kernel/checks';
import type { FactoryPattern } from '../kernel/factories';
import { IdGen } from '../kernel/ids';

/**
 * The kit that makes the document's models. A kind is a row: its type text, its argument checks and its members in
 * the order of its record. From the row come the abstract base, the class over a record, their typed getters, the
 * way back to a record and the entry of the category's factory.
 */

/** What references are resolved through. */
interface ModelSource {
  getModel(category: string, reference: unknown): Promise<unknown>;
}

/** Every model of the document can be written back as a record. */
export interface Serialisable {
  toAsset(): Promise<PlainObject>;
}

interface Reading {
  /** The stored value under the member's key. */
  readonly value: unknown;
  readonly asset: PlainObject;
  readonly modelManager: ModelSource;
  readonly type: string;
}
type Read<T> = (reading: Reading) => T | Promise<T>;

interface MemberOptions {
  readonly getter?: string;
  readonly storedAs?: string;
  readonly isSync?: boolean;
  readonly isHidden?: boolean;
  readonly isKept?: boolean;
  readonly isWrittenAsIs?: boolean;
  /** What the abstract base answers, where it does not leave the getter to its classes. */
  readonly answerOfBase?: (type: string) => unknown;
}

/** One member of a record: how its getter reads it, what the getter is called and whether the record keeps it. */
export class Member<T, G extends string = '', S extends boolean = false> {
  declare readonly answer: S extends true ? T : Promise<T>;
  declare readonly getter: G;

  constructor(
    readonly read: Read<T>,
    readonly options: MemberOptions = {},
  ) {}

  /** The getter's name, where it is not "get" and the member's. */
  as<N extends string>(getter: N): Member<T, N, S> {
    return this.with({ getter });
  }
  /** The stored member, where the record is written under another name than it is read from. */
  from(storedAs: string): Member<T, G, S> {
    return this.with({ storedAs });
  }
  /** The getter answers at once, not as a promise. */
  sync(): Member<T, G, true> {
    return this.with({ isSync: true });
  }
  /** The model keeps the getter's first answer, also a failed one. */
  kept(): Member<T, G, S> {
    return this.with({ isKept: true });
  }
  /** The getter exists, but its answer is not written into the record. */
  hidden(): Member<T, G, S> {
    return this.with({ isHidden: true });
  }

  /** A model that the getter answers stands in the record itself, not its own record. */
  writtenAsIs(): Member<T, G, S> {
    return this.with({ isWrittenAsIs: true });
  }

  // biome-ignore lint/suspicious/noExplicitAny: each caller states what its option changes in the type.
  private with(options: MemberOptions): any {
    return new Member(this.read, { ...this.options, ...options });
  }
}

/** The stored value, or the default when it is absent. */
export function field<T>(): Member<T | undefined>;
export function field<T>(defaultValue: T): Member<T>;
export function field<T>(defaultValue?: T): Member<T | undefined> {
  return new Member(({ value }) => (isAbsent(value) ? defaultValue : (value as T)));
}

export const id = field<string>().sync();

const typeOfKind = { answerOfBase: (type: string) => type };
/** The kind's own type text, whatever the record says. */
export const type = new Member<string>((reading) => reading.type, typeOfKind);
/** The type text that the record holds; the base answers the kind's. */
export const storedType = new Member<string>(({ value }) => value as string, typeOfKind);

/** The same answer for every model of the kind, its abstract base included. */
export const constant = <T>(value: T): Member<T> => new Member(() => value, { answerOfBase: () => value });

/** The model that the record refers to by id or holds inline; null when it holds none. */
export const reference = <M>(category: string): Member<M | null> =>
  new Member(({ value, modelManager }) =>
    isAbsent(value) ? null : (modelManager.getModel(category, value) as Promise<M>),
  );

/** The same where an empty text holds none either. */
export const nonEmptyReference = <M>(category: string): Member<M | null> =>
  new Member(({ value, modelManager }) =>
    isAbsent(value) || value === '' ? null : (modelManager.getModel(category, value) as Promise<M>),
  );

/** The same where an absent record counts as an empty one, which gives a model with all defaults. */
export const referenceOrEmpty = <M>(category: string): Member<M> =>
  new Member(({ value, modelManager }) => modelManager.getModel(category, value ?? {}) as Promise<M>);

/** The same where the reference is required: an absent one fails as the model manager says. */
export const requiredReference = <M>(category: string): Member<M> =>
  new Member(({ value, modelManager }) => modelManager.getModel(category, value) as Promise<M>);

const getModels = <M>(
  { modelManager }: Reading,
  category: string,
  entries: readonly unknown[],
): Promise<M[]> => Promise.all(entries.map((entry) => modelManager.getModel(category, entry) as Promise<M>));

/** The models of a stored list, in order; an absent list is an empty one. */
export const references = <M>(category: string): Member<M[]> =>
  new Member((reading) => getModels<M>(reading, category, Array.isArray(reading.value) ? reading.value : []));

/** The same where the list is required: an absent one fails. */
export const requiredReferences = <M>(category: string): Member<M[]> =>
  new Member((reading) => getModels<M>(reading, category, [...(reading.value as unknown[])]));

/** The models of a stored record of references, under the same keys; an absent record fails. */
export const requiredReferenceRecord = <M>(category: string): Member<Record<string, M>> =>
  new Member(async (reading) => {
    const entries = Object.entries(reading.value as object);
    const models = await getModels<M>(
      reading,
      category,
      entries.map(([, entry]) => entry),
    );
    return Object.fromEntries(entries.map(([key], index) => [key, models[index]!]));
  });

/** The same where an absent record counts as an empty one. */
export const referenceRecord = <M>(category: string): Member<Record<string, M>> => {
  const { read } = requiredReferenceRecord<M>(category);
  return new Member((reading) => read({ ...reading, value: reading.value ?? {} }));
};

/** An answer that is worked out from the whole record. */
export const derived = <T>(read: Read<T>): Member<T> => new Member(read);

// biome-ignore lint/suspicious/noExplicitAny: any member, whatever it answers.
export type Members = Readonly<Record<string, Member<any, any, any>>>;

type GetterName<K extends string, M> =
  // biome-ignore lint/suspicious/noExplicitAny: as above.
  M extends Member<any, infer G, any> ? (G extends '' ? `get${Capitalize<K>}` : G) : never;

export type Getters<M extends Members> = {
  [K in keyof M & string as GetterName<K, M[K]>]: () => M[K]['answer'];
};

/** Operations beside the getters; each is given the model first, then the caller's arguments. */
export type KindOperations<M extends Members> = Readonly<
  Record<string, (model: Model<M>, ...args: never[]) => unknown>
>;

type Offered<O> = {
  // biome-ignore lint/suspicious/noExplicitAny: the model is the kit's to pass.
  [N in keyof O]: O[N] extends (model: any, ...args: infer A) => infer R ? (...args: A) => R : never;
};

export type Model<M extends Members, O = unknown> = Getters<M> & Serialisable & Offered<O>;

export type ArgumentCheck = (asset: unknown, modelManager: unknown) => void;

export interface KindOptions {
  /** The `type` by which the category's factory finds the kind. */
  readonly type?: string;
  readonly checks: ArgumentCheck;
  /** Shared forms leave members without value out; fixed forms hold null for them. */
  readonly form?: 'shared' | 'fixed';
  /** Each model keeps its first record; "byAsset" shares it between all models of one stored record. */
  readonly keepsForm?: boolean | 'byAsset';
  /** Where a class is not called after the kind with the usual ending. */
  readonly baseName?: string;
  readonly assetBasedName?: string;
  /** What a getter says that the abstract base leaves to its classes. */
  readonly notImplemented?: string;
  /** Looks at the record after the argument checks, or replaces it. */
  readonly prepare?: (asset: PlainObject) => PlainObject;
  /** Completes the record before it is handed out. */
  readonly finishForm?: (form: PlainObject) => PlainObject;
}

export interface Kind<M extends Members, O = unknown> {
  readonly members: M;
  /** Abstract: its getters fail, its type, its operations and `toAsset` stand. */
  readonly ModelBase: new () => Model<M, O>;
  readonly ModelAssetBased: new (asset: unknown, modelManager?: unknown) => Model<M, O>;
  /** The entry of the category's factory. */
  readonly entry: FactoryPattern<Model<M, O>>;
}

// biome-ignore lint/suspicious/noExplicitAny: any kind.
export type KindModel<K extends Kind<any, any>> = InstanceType<K['ModelBase']>;

const getterName = (key: string, { options }: Members[string]): string =>
  options.getter ?? `get${key.charAt(0).toUpperCase()}${key.slice(1)}`;

type AnyMethod = (this: object, ...args: unknown[]) => unknown;

const define = (target: object, name: string, value: AnyMethod): void => {
  Object.defineProperty(target, name, { value, configurable: true, writable: true });
};

/** Makes a kind. Its classes are called `name` + "ModelBase" and `name` + "ModelAssetBased". */
export function recordKind<const M extends Members, O extends KindOperations<M> = Record<never, never>>(
  name: string,
  options: KindOptions,
  members: M,
  operations?: O,
): Kind<M, O> {
  const { type = '', checks, notImplemented = 'NotImplemented' } = options;

  class Base {}
  for (const [key, member] of Object.entries(members)) {
    const { answerOfBase, isSync } = member.options;
    define(Base.prototype, getterName(key, member), () => {
      if (answerOfBase === undefined) throw new Error(notImplemented);
      const answer = answerOfBase(type);
      return isSync ? answer : Promise.resolve(answer);
    });
  }
  const serialise = serialiser(members, options);
  define(Base.prototype, 'toAsset', function () {
    return serialise(this);
  });
  for (const [operation, run] of Object.entries(operations ?? {})) {
    define(Base.prototype, operation, function (...args) {
      return run(this as never, ...(args as never[]));
    });
  }

  class AssetBased extends Base {
    readonly #asset: PlainObject;
    readonly #modelManager: ModelSource;

    constructor(asset: unknown, modelManager: unknown) {
      super();
      checks(asset, modelManager);
      this.#asset = options.prepare?.(asset as PlainObject) ?? (asset as PlainObject);
      this.#modelManager = modelManager as ModelSource;
    }

    static assetOf(model: AssetBased): PlainObject {
      return model.#asset;
    }

    static read(
      model: AssetBased,
      key: string,
      { read, options: { storedAs = key } }: Members[string],
    ): unknown {
      const asset = model.#asset;
      return read({ value: asset[storedAs], asset, modelManager: model.#modelManager, type });
    }
  }
  for (const [key, member] of Object.entries(members)) {
    const read = (model: object): unknown => AssetBased.read(model as AssetBased, key, member);
    const answer = member.options.isSync ? read : async (model: object) => read(model);
    const getter = member.options.isKept ? freshLists(kept(answer)) : answer;
    define(AssetBased.prototype, getterName(key, member), function () {
      return getter(this);
    });
  }
  if (options.keepsForm === 'byAsset') {
    const forms = new WeakMap<PlainObject, Promise<PlainObject>>();
    define(AssetBased.prototype, 'toAsset', function () {
      const asset = AssetBased.assetOf(this as AssetBased);
      if (!forms.has(asset)) forms.set(asset, serialise(this));
      return forms.get(asset);
    });
  }

  nameClass(Base, options.baseName ?? `${name}ModelBase`);
  nameClass(AssetBased, options.assetBasedName ?? `${name}ModelAssetBased`);
  const creator = (asset: unknown, modelManager: unknown) => new AssetBased(asset, modelManager) as never;
  return {
    members,
    ModelBase: Base as never,
    ModelAssetBased: AssetBased as never,
    entry: options.type === undefined ? { creator } : { pattern: [{ type }], creator },
  };
}

/** The one entry of a category that gives this kind for any record. */
// biome-ignore lint/suspicious/noExplicitAny: any kind.
export const anyRecord = ({ entry: { creator } }: Pick<Kind<any, any>, 'entry'>): FactoryPattern[] => [
  { creator },
];

/** Classes keep their names when the build shortens the code's own. */
const nameClass = (target: object, name: string): void => {
  Object.defineProperty(target, 'name', { value: name });
};

/** Callers may change the list that they get; the models in it stay the same. */
const freshLists =
  (getter: (model: object) => unknown) =>
  async (model: object): Promise<unknown> => {
    const answer = await getter(model);
    return Array.isArray(answer) ? [...answer] : answer;
  };

/** Keeps the first answer for each model, also a failed one. */
export function kept<M extends object, R>(compute: (model: M) => R): (model: M) => R {
  const answers = new WeakMap<M, { readonly answer: R }>();
  return (model) => {
    let known = answers.get(model);
    if (known === undefined) {
      known = { answer: compute(model) };
      answers.set(model, known);
    }
    return known.answer;
  };
}

function serialiser(members: Members, options: KindOptions): (model: object) => Promise<PlainObject> {
  const { form = 'shared', keepsForm = false, finishForm = (record: PlainObject) => record } = options;
  const written = Object.entries(members).filter(([, member]) => !member.options.isHidden);
  const serialise = async (model: object): Promise<PlainObject> => {
    const answers = written.map(async ([key, member]) => {
      const answer = await (model as Record<string, () => unknown>)[getterName(key, member)]!();
      return [key, form === 'shared' || member.options.isWrittenAsIs ? answer : await writeModels(answer)];
    });
    const record = Object.fromEntries(await Promise.all(answers));
    return finishForm(await (form === 'shared' ? toAsset(record) : fillWithNull(record)));
  };
  return keepsForm === true ? kept(serialise) : serialise;
}

const fillWithNull = (record: PlainObject): PlainObject =>
  Object.fromEntries(Object.entries(record).map(([key, value]) => [key, value ?? null]));

const isModel = (value: unknown): value is Serialisable =>
  typeof (value as Serialisable | null | undefined)?.toAsset === 'function';

const isPending = (value: unknown): value is Promise<unknown> => value instanceof Promise;

/** Models are written as their records, everything else stays as it is stored. */
async function writeModels(given: unknown): Promise<unknown> {
  const value = await given;
  if (isModel(value)) return value.toAsset();
  const members = Array.isArray(value) ? value : isPlainObject(value) ? Object.values(value) : [];
  if (!members.some((member) => isModel(member) || isPending(member) || Array.isArray(member))) return value;
  const written = await Promise.all(members.map(writeModels));
  if (Array.isArray(value)) return written;
  return Object.fromEntries(Object.keys(value as object).map((key, index) => [key, written[index]]));
}

type Given<M extends Members, K extends keyof M> =
  M[K] extends Member<infer T, string, boolean> ? T | Promise<T> : never;

/**
 * A class of the same kind for models that code builds from values: one argument for each named member, in order,
 * and a fresh id. Members that are not named answer nothing.
 */
export function valueModel<M extends Members, O, const A extends readonly (keyof M & string)[]>(
  name: string,
  kind: Kind<M, O>,
  argumentNames: A,
  checks: (...values: unknown[]) => void = () => {},
): new (
  ...values: { [I in keyof A]?: Given<M, A[I]> | null | undefined }
) => Model<M, O> {
  class ValueBased extends (kind.ModelBase as new () => object) {
    readonly #values: PlainObject;

    constructor(...values: unknown[]) {
      super();
      checks(...values);
      this.#values = { id: IdGen() };
      argumentNames.forEach((argument, index) => {
        this.#values[argument] = values[index];
      });
    }

    static answer(model: ValueBased, key: string): unknown {
      return model.#values[key];
    }
  }
  for (const [key, member] of Object.entries(kind.members)) {
    if (member.options.answerOfBase !== undefined) continue;
    const answer = (model: object): unknown => ValueBased.answer(model as ValueBased, key);
    define(ValueBased.prototype, getterName(key, member), function () {
      return member.options.isSync ? answer(this) : Promise.resolve(answer(this));
    });
  }
  nameClass(ValueBased, name);
  return ValueBased as never;
}
