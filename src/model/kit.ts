import { hasMethod, InvalidArgument, isAbsent, isPlainObject, type PlainObject } from '../kernel/checks';
import type { FactoryPattern } from '../kernel/factories';
import { IdGen } from '../kernel/ids';
import { toAsset } from './document/asset-utils';
import type { Category, ModelOf } from './document/model-manager';
import type { RecordOf, Serialisable, WrittenRecord } from './records';

export type { Serialisable };

/**
 * The kit that makes the document's models. A kind is a row: its type text, its argument checks and its members in
 * the order of its record. From the row come the abstract base, the class over a record, their typed getters, the
 * way back to a record and the entry of the category's factory.
 */

/** What references are resolved through. */
export interface ModelSource {
  getModel<C extends string>(category: C, reference: unknown): Promise<ModelOf<C>>;
  /** Only where there is a document. */
  getConfiguredModels?<C extends string>(category: C): Promise<ModelOf<C>[]>;
}

interface Reading {
  /** The stored value under the member's key. */
  readonly value: unknown;
  readonly asset: PlainObject;
  readonly modelManager: ModelSource;
  readonly type: string;
}
type Read<T> = (reading: Reading) => T | Promise<T>;

/** What a model answers from: its record, or the values that code gave. */
type Answers = (key: string, member: Members[string]) => unknown;

interface MemberOptions {
  readonly getter?: string;
  readonly isSync?: boolean;
  readonly isHidden?: boolean;
  readonly isKept?: boolean;
  /** The answer is at hand and holds no models. */
  readonly isPlain?: boolean;
  /** What the abstract base answers, where it does not leave the getter to its classes. */
  readonly answerOfBase?: (type: string) => unknown;
}

/** One member of a record: how its getter reads it, what the getter is called and whether the record keeps it. */
export class Member<T, G extends string = '', S extends boolean = false, H extends boolean = false> {
  declare readonly value: T;
  declare readonly isHidden: H;
  declare readonly answer: S extends true ? T : Promise<T>;
  declare readonly getter: G;

  constructor(
    readonly read: Read<T>,
    readonly options: MemberOptions = {},
  ) {}

  /** The getter's name, where it is not "get" and the member's. */
  as<N extends string>(getter: N): Member<T, N, S, H> {
    return this.with({ getter });
  }
  /** The getter answers at once, not as a promise. */
  sync(): Member<T, G, true, H> {
    return this.with({ isSync: true });
  }
  /** The model keeps the getter's first answer, also a failed one. */
  kept(): Member<T, G, S, H> {
    return this.with({ isKept: true });
  }
  /** The getter exists, but its answer is not written into the record. */
  hidden(): Member<T, G, S, true> {
    return this.with({ isHidden: true });
  }
  /** Of the category's models the document's format admits only these here. */
  of<N extends T>(): Member<N, G, S, H> {
    return this.with({});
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
  return new Member(({ value }) => (isAbsent(value) ? defaultValue : (value as T)), { isPlain: true });
}

export const id = field<string>().sync();

const typeOfKind = { isPlain: true, answerOfBase: (type: string) => type };
/** The kind's own type text, whatever the record says. */
export const type = new Member<string>((reading) => reading.type, typeOfKind);
/** The type text that the record holds; the base answers the kind's. */
export const storedType = new Member<string>(({ value }) => value as string, typeOfKind);

/** The same answer for every model of the kind, its abstract base included. */
export const constant = <T>(value: T): Member<T> =>
  new Member(() => value, { isPlain: true, answerOfBase: () => value });

/** An answer that is worked out from the whole record. */
export const derived = <T>(read: Read<T>): Member<T> => new Member(read);

/** The model that the record refers to by id or holds inline; an absent one fails as the model manager says. */
export const requiredReference = <C extends Category>(category: C): Member<ModelOf<C>> =>
  new Member(({ value, modelManager }) => modelManager.getModel(category, value));

/** The same, but null when the record holds none. */
export const reference = <C extends Category>(category: C): Member<ModelOf<C> | null> =>
  new Member(({ value, modelManager }) => (isAbsent(value) ? null : modelManager.getModel(category, value)));

/** The same where an empty text holds none either. */
export const nonEmptyReference = <C extends Category>(category: C): Member<ModelOf<C> | null> =>
  new Member(({ value, modelManager }) => (value ? modelManager.getModel(category, value) : null));

/** The same where an absent record counts as an empty one, which gives a model with all defaults. */
export const referenceOrEmpty = <C extends Category>(category: C): Member<ModelOf<C>> =>
  new Member(({ value, modelManager }) => modelManager.getModel(category, value ?? {}));

const getModels = <C extends Category>(
  { modelManager }: Reading,
  category: C,
  entries: readonly unknown[],
): Promise<ModelOf<C>[]> => Promise.all(entries.map((entry) => modelManager.getModel(category, entry)));

/** The models of a stored list, in order; an absent list is an empty one. */
export const references = <C extends Category>(category: C): Member<ModelOf<C>[]> =>
  new Member((reading) => getModels(reading, category, Array.isArray(reading.value) ? reading.value : []));

/** The same where the list is required. */
export const requiredReferences = <C extends Category>(category: C): Member<ModelOf<C>[]> =>
  new Member((reading) => {
    if (!Array.isArray(reading.value)) throw new InvalidArgument(`a list for "${category}" must be provided`);
    return getModels(reading, category, reading.value);
  });

/** The models of a stored record of references, under the same keys; an absent record fails. */
export const requiredReferenceRecord = <C extends Category>(
  category: C,
): Member<Record<string, ModelOf<C>>> =>
  new Member(async (reading) => {
    const entries = Object.entries(reading.value as object);
    const models = await getModels(
      reading,
      category,
      entries.map(([, entry]) => entry),
    );
    return Object.fromEntries(entries.map(([key], index) => [key, models[index]!]));
  });

/** The same where an absent record counts as an empty one. */
export const referenceRecord = <C extends Category>(category: C): Member<Record<string, ModelOf<C>>> => {
  const { read } = requiredReferenceRecord(category);
  return new Member((reading) => read({ ...reading, value: reading.value ?? {} }));
};

// biome-ignore lint/suspicious/noExplicitAny: any member, whatever it answers.
export type Members = Readonly<Record<string, Member<any, any, any, any>>>;

type GetterName<K extends string, G extends string> = G extends '' ? `get${Capitalize<K>}` : G;

export type Getters<M extends Members> = {
  [K in keyof M & string as GetterName<K, M[K]['getter']>]: () => M[K]['answer'];
};

/**
 * Operations beside the getters; each is given the model first, then the caller's arguments. One that handles models
 * of its own category states what it answers, or the compiler finds the kind's type in a circle.
 */
export type KindOperations<M extends Members> = Readonly<
  Record<string, (model: Model<M>, ...args: never[]) => unknown>
>;

type Offered<O> = {
  // biome-ignore lint/suspicious/noExplicitAny: the model is the kit's to pass.
  [N in keyof O]: O[N] extends (model: any, ...args: infer A) => infer R ? (...args: A) => R : never;
};

export type Model<M extends Members, O = unknown, R = PlainObject> = Getters<M> &
  Serialisable<R> &
  Offered<O>;

export type ArgumentCheck = (asset: unknown, modelManager: unknown) => void;

export type Form = 'shared' | 'fixed';

export interface KindOptions<T extends string = string, F extends Form = Form> {
  /** The `type` by which the category's factory finds the kind. */
  readonly type?: T;
  readonly checks: ArgumentCheck;
  /** Shared forms leave members without value out; fixed forms hold null for them. */
  readonly form?: F;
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

export interface Kind<M extends Members, O = unknown, R = PlainObject> {
  readonly type: string | undefined;
  readonly members: M;
  /** Abstract: its getters fail, its type, its operations and `toAsset` stand. */
  readonly ModelBase: new () => Model<M, O, R>;
  readonly ModelAssetBased: new (asset: unknown, modelManager?: unknown) => Model<M, O, R>;
  /** What all classes of the kind that answer derive from. */
  readonly AnsweringModel: new (
    answers: Answers,
  ) => Model<M, O, R>;
  readonly create: (asset: unknown, modelManager?: unknown) => Model<M, O, R>;
  /** Whether the model is of this kind, be it read from a record or built of values. */
  readonly is: (model: unknown) => model is Model<M, O, R>;
  /** The model as one of this kind; any other fails. */
  readonly expect: (model: unknown) => Model<M, O, R>;
}

/** The kind that a row describes. */
export type KindOf<M extends Members, O, T extends string, F extends Form> = Kind<
  M,
  O,
  WrittenRecord<M, T, F>
>;

interface AnyKind {
  readonly ModelBase: new () => object;
}
export type KindModel<K extends AnyKind> = InstanceType<K['ModelBase']>;
/** What `toAsset` of the kind's models answers; of several kinds, the union that `type` tells apart. */
export type KindRecord<K extends AnyKind> = RecordOf<KindModel<K>>;

/** The factory entries of kinds that are told apart by the `type` of their records. */
export const byType = <M>(
  kinds: readonly { readonly type: string | undefined; readonly create: (asset: unknown) => M }[],
): FactoryPattern<M>[] => kinds.map(({ type, create }) => ({ pattern: [{ type }], creator: create }));

/** The one entry of a category that gives this kind for any record. */
export const anyRecord = <M>({ create }: { readonly create: (asset: unknown) => M }): FactoryPattern<M>[] => [
  { creator: create },
];

const getterName = (key: string, { options }: Members[string]): string =>
  options.getter ?? `get${key.charAt(0).toUpperCase()}${key.slice(1)}`;

const define = (target: object, name: string, value: unknown): void => {
  Object.defineProperty(target, name, { value, configurable: true, writable: true });
};

/** Callers get promises. Records are written from the answers themselves, most of which are at hand. */
type Getter = ((this: object) => unknown) & { readonly ask?: (model: object) => unknown };

/** Makes a kind. Its classes are called `name` + "ModelBase" and `name` + "ModelAssetBased". */
export function recordKind<
  const M extends Members,
  O extends KindOperations<M> = Record<never, never>,
  T extends string = string,
  F extends Form = 'shared',
>(name: string, options: KindOptions<T, F>, members: M, operations?: O): KindOf<M, O, T, F> {
  const { type = '', checks, keepsForm, notImplemented = 'NotImplemented', prepare } = options;
  const write = writer(members, options);

  class Base {}
  for (const [key, member] of Object.entries(members)) {
    const { answerOfBase } = member.options;
    define(Base.prototype, getterName(key, member), () => {
      if (answerOfBase === undefined) throw new Error(notImplemented);
      return Promise.resolve(answerOfBase(type));
    });
  }
  for (const [operation, run] of Object.entries(operations ?? {})) {
    define(Base.prototype, operation, function (this: Model<M>, ...args: never[]) {
      return run(this, ...args);
    });
  }
  const serialise = keepsForm === true ? kept(write) : write;
  define(Base.prototype, 'toAsset', function (this: object) {
    return serialise(this);
  });

  class Answering extends Base {
    readonly #answers: Answers;

    constructor(answers: Answers) {
      super();
      this.#answers = answers;
    }

    static {
      for (const [key, member] of Object.entries(members)) {
        const { isSync, isPlain, isKept } = member.options;
        const read = (model: Answering): unknown => model.#answers(key, member);
        const promise = async (model: Answering): Promise<unknown> => read(model);
        const first = isKept ? kept(promise) : promise;
        const answer = isSync ? read : isKept ? freshLists(first) : promise;
        const getter = function (this: Answering): unknown {
          return answer(this);
        };
        getter.ask = isPlain ? read : first;
        define(Answering.prototype, getterName(key, member), getter);
      }
    }
  }

  class AssetBased extends Answering {
    readonly #asset: PlainObject;

    constructor(given: unknown, modelManager: unknown) {
      checks(given, modelManager);
      const asset = prepare?.(given as PlainObject) ?? (given as PlainObject);
      super((key, { read }) =>
        read({ value: asset[key], asset, modelManager: modelManager as ModelSource, type }),
      );
      this.#asset = asset;
    }

    static {
      if (keepsForm === 'byAsset') {
        const forms = new WeakMap<PlainObject, Promise<PlainObject>>();
        define(AssetBased.prototype, 'toAsset', function (this: AssetBased) {
          const form = forms.get(this.#asset) ?? write(this);
          forms.set(this.#asset, form);
          return form;
        });
      }
    }
  }

  nameClass(Base, options.baseName ?? `${name}ModelBase`);
  nameClass(AssetBased, options.assetBasedName ?? `${name}ModelAssetBased`);
  return {
    type: options.type,
    members,
    ModelBase: Base as never,
    AnsweringModel: Answering as never,
    ModelAssetBased: AssetBased as never,
    create: (asset, modelManager) => new AssetBased(asset, modelManager) as never,
    is: (model): model is never => model instanceof Base,
    expect: (model) => {
      if (model instanceof Base) return model as never;
      throw new InvalidArgument(`Expected a model of the kind ${name}`);
    },
  };
}

/** Classes keep their names when the build shortens the code's own. */
const nameClass = (target: object, name: string): void => {
  Object.defineProperty(target, 'name', { value: name });
};

/** Callers may change the list that they get; the models in it stay the same. */
const freshLists =
  <M>(getter: (model: M) => unknown) =>
  async (model: M): Promise<unknown> => {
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

/** Writes a model as the record of what its getters answer. */
function writer(
  members: Members,
  { form, finishForm }: KindOptions,
): (model: object) => Promise<PlainObject> {
  const written = Object.entries(members)
    .filter(([, { options }]) => !options.isHidden)
    .map(([key, member]) => ({ key, name: getterName(key, member), isPlain: member.options.isPlain }));
  return async (model) => {
    const answers = written.map(({ key, name, isPlain }) => {
      const getter = (model as Record<string, Getter>)[name]!;
      const answer = getter.ask === undefined ? getter.call(model) : getter.ask(model);
      return [key, form === 'fixed' && !isPlain ? writeModels(answer) : answer];
    });
    const record = await (form === 'fixed' ? writeFixed : toAsset)(Object.fromEntries(answers));
    return finishForm?.(record) ?? record;
  };
}

async function writeFixed(answers: PlainObject): Promise<PlainObject> {
  const values = await Promise.all(Object.values(answers));
  return Object.fromEntries(Object.keys(answers).map((key, index) => [key, values[index] ?? null]));
}

/** Models are written as their records, wherever they stand; everything else stays as it is. */
async function writeModels(pending: unknown): Promise<unknown> {
  const value = await pending;
  if (hasMethod(value, 'toAsset')) return value.toAsset();
  if (Array.isArray(value)) return Promise.all(value.map(writeModels));
  if (!isPlainObject(value)) return value;
  const written = await Promise.all(Object.values(value).map(writeModels));
  return Object.fromEntries(Object.keys(value).map((key, index) => [key, written[index]]));
}

type Given<M extends Members, K extends keyof M> = M[K]['value'] | Promise<M[K]['value']>;

interface ValueModelOptions<M extends Members, K extends keyof M> {
  /** What arguments become that are not given. */
  readonly defaults?: { readonly [N in K]?: () => Given<M, N> };
  readonly checks?: (...values: unknown[]) => void;
}

/**
 * A class of the same kind for models that code builds from values: one argument for each named member, in order,
 * and a fresh id. Members that are not named answer nothing.
 */
export function valueModel<M extends Members, O, R, const A extends readonly (keyof M & string)[]>(
  name: string,
  kind: Kind<M, O, R>,
  argumentNames: A,
  { defaults = {}, checks }: ValueModelOptions<M, A[number]> = {},
): new (
  ...values: { [I in keyof A]?: Given<M, A[I]> | null | undefined }
) => Model<M, O, R> {
  const { AnsweringModel, type = '' } = kind;

  class ValueBased extends (AnsweringModel as new (answers: Answers) => object) {
    constructor(...given: unknown[]) {
      const values = argumentNames.map((argument: A[number], index) => {
        const makeDefault = isAbsent(given[index]) ? defaults[argument] : undefined;
        return makeDefault === undefined ? given[index] : makeDefault();
      });
      checks?.(...values);
      const ownId = IdGen();
      super((key, { options: { answerOfBase } }) => {
        if (key === 'id') return ownId;
        return answerOfBase === undefined ? values[argumentNames.indexOf(key)] : answerOfBase(type);
      });
    }
  }
  nameClass(ValueBased, name);
  return ValueBased as never;
}
