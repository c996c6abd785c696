import {
  type Class,
  checkIfIsArray,
  checkIfIsFunction,
  checkIfIsNonEmptyString,
  checkIfIsObjectWithMethods,
  checkThat,
  hasMethod,
  isAbsent,
  isClass,
  isFunction,
  isObject,
  type PlainObject,
} from './checks';

/**
 * What a pattern asks of the first argument of a call: "name" an own member, "-name" no own member,
 * "?name" a defined member, its class's included, or a record that must match partially and deeply.
 */
export type PatternPiece = string | PlainObject;
export type Pattern = readonly PatternPiece[];

export interface MatcherEntry<V> {
  readonly pattern?: Pattern | undefined;
  readonly value: V;
}

// biome-ignore lint/suspicious/noExplicitAny: a table's creators take whatever its callers pass.
export type Creator<P = any> = (...args: any[]) => P;

// biome-ignore lint/suspicious/noExplicitAny: as above.
export interface FactoryPattern<P = any> {
  readonly pattern?: Pattern | undefined;
  readonly creator: Creator<P>;
}

/** Partial, deep match of plain data: {} matches any record, [] any list, in any order. */
export function matchesPartially(expected: unknown, actual: unknown): boolean {
  if (Array.isArray(expected)) {
    return (
      Array.isArray(actual) &&
      actual.length >= expected.length &&
      expected.every((element) => actual.some((candidate) => matchesPartially(element, candidate)))
    );
  }
  if (!isObject(expected)) return expected === actual;
  return isObject(actual) && !Array.isArray(actual) && hasMembers(expected, actual);
}

const hasMembers = (expected: object, actual: object): boolean =>
  Object.entries(expected).every(
    ([key, member]) => key in actual && matchesPartially(member, (actual as PlainObject)[key]),
  );

function pieceHolds(piece: PatternPiece, stub: object): boolean {
  if (typeof piece !== 'string') return hasMembers(piece, stub);
  if (piece.startsWith('-')) return !Object.hasOwn(stub, piece.slice(1));
  if (piece.startsWith('?')) return (stub as PlainObject)[piece.slice(1)] !== undefined;
  return Object.hasOwn(stub, piece);
}

export class PatternListMatcher<V> {
  private readonly acceptsAnything: boolean;

  constructor(private readonly entries: readonly MatcherEntry<V>[]) {
    if (!Array.isArray(entries)) throw new Error('Expected array of {pattern, type} pairs.');
    let hasWildcard = false;
    for (const { pattern } of entries) {
      if (isAbsent(pattern)) {
        if (hasWildcard) throw new Error('Cannot have more wildcards');
        hasWildcard = true;
      } else {
        checkPattern(pattern);
      }
    }
    this.acceptsAnything = hasWildcard && entries.length === 1;
  }

  readonly match = (stub: unknown): V | null => this.find(stub)?.value ?? null;

  /** The matching entry, which tells a value of null from no match. */
  readonly find = (stub: unknown): MatcherEntry<V> | undefined => {
    if (this.acceptsAnything) return this.entries[0];
    if (!isObject(stub) || isFunction(stub)) {
      throw new Error(`Provided stub is null, undefined or not an object or array (${stub ?? null})`);
    }
    return this.entries.find(({ pattern }) => pattern?.every((piece) => pieceHolds(piece, stub)) ?? true);
  };
}

function checkPattern(pattern: unknown): void {
  if (!Array.isArray(pattern)) throw new Error('Wrong pattern');
  for (const piece of pattern) {
    if (typeof piece !== 'string' && !isObject(piece)) {
      throw new Error(`Wrong pattern piece. It should be string or object but "${piece}" was provided`);
    }
  }
}

const noMatch = 'No match was made and no wildcard was present.';

/** For tables that choose by one name: fails like a factory for a name that has no row. */
export function rowOf<T extends object>(table: T, name: string): T[keyof T] {
  if (!Object.hasOwn(table, name)) throw new Error(noMatch);
  return table[name as keyof T];
}

export class FactoryBase<P, R = P> {
  private readonly matcher: PatternListMatcher<Creator<P>>;

  constructor(patterns: readonly FactoryPattern<P>[]) {
    if (!Array.isArray(patterns)) throw new Error('Expected array of { pattern, type } pairs.');
    if (!patterns.every(({ creator }) => isFunction(creator))) throw new Error('Wrong creator');
    this.matcher = new PatternListMatcher(
      patterns.map(({ pattern, creator }) => ({ pattern, value: creator })),
    );
  }

  readonly matches = (stub: unknown): boolean => this.matcher.find(stub) !== undefined;

  /** Runs the creator of the first entry that matches the stub, with all arguments of the call. */
  readonly create = (...args: [stub?: unknown, ...more: unknown[]]): R => {
    const entry = this.matcher.find(args[0]);
    if (entry === undefined) throw new Error(noMatch);
    return this._wrapCreatedInstance(this._createInstance(entry.value, ...args));
  };

  protected _createInstance(creator: Creator<P>, ...args: unknown[]): P {
    return creator(...args);
  }

  protected _wrapCreatedInstance(product: P): R {
    return product as unknown as R;
  }
}

// biome-ignore lint/suspicious/noExplicitAny: most tables mix products; typed ones name theirs.
export class Factory<P = any> extends FactoryBase<P> {}

// biome-ignore lint/suspicious/noExplicitAny: as above.
export class AsyncFactory<P = any> extends FactoryBase<P | Promise<P>, Promise<P>> {
  protected override _wrapCreatedInstance(product: P | Promise<P>): Promise<P> {
    return Promise.resolve(product);
  }
}

type Constructor<T> = new (...args: unknown[]) => T;

function requireClass<T>(type: Class<T>): Constructor<T> {
  if (!isClass(type)) throw new Error('Expected model type to be a class');
  return type as Constructor<T>;
}

/** Constructs the class with the call's arguments followed by the preset ones. */
export function NewModelCreator<T>(type: Class<T>, ...preset: unknown[]): Creator<T> {
  const Model = requireClass(type);
  return (...args) => new Model(...args, ...preset);
}

/** The same without the call's first argument, the stub. */
export function SkipFirstArgumentNewModelCreator<T>(type: Class<T>, ...preset: unknown[]): Creator<T> {
  const Model = requireClass(type);
  return (_stub, ...args) => new Model(...args, ...preset);
}

/** One instance, made by the first call. */
export function SingletonModelCreator<T>(type: Class<T>, ...preset: unknown[]): Creator<T> {
  const Model = requireClass(type);
  let instance: T | undefined;
  return () => {
    instance ??= new Model(...preset);
    return instance;
  };
}

// biome-ignore lint/suspicious/noExplicitAny: extractors take whatever their callers pass.
export type Extractor<K = unknown> = (...args: any[]) => K;

export interface ExtractorEntry<K = unknown> {
  readonly pattern?: Pattern | undefined;
  readonly extractor: Extractor<K>;
}

export const patternMatcherFactory = new Factory<PatternListMatcher<Extractor>>([
  { creator: NewModelCreator(PatternListMatcher as Class<PatternListMatcher<Extractor>>) },
]);

export class DefaultKeyExtractor<K = unknown> {
  private readonly matcher: PatternListMatcher<Extractor<K>>;

  constructor(
    matcherFactory: { create(entries: MatcherEntry<Extractor<K>>[]): PatternListMatcher<Extractor<K>> },
    extractorConfig: readonly ExtractorEntry<K>[],
  ) {
    checkExtractorConfig(extractorConfig);
    checkThat(!isAbsent(matcherFactory), 'patternMatcherFactory must be provided');
    checkThat(hasMethod(matcherFactory, 'create'), 'patternMatcherFactory must have a create method');
    this.matcher = matcherFactory.create(
      extractorConfig.map(({ pattern, extractor }) =>
        pattern === undefined ? { value: extractor } : { pattern, value: extractor },
      ),
    );
  }

  readonly extractKey = (...args: unknown[]): K => {
    const extractor = this.matcher.match(args[0]);
    checkThat(extractor !== null, noMatch);
    return extractor(...args);
  };
}

function checkExtractorConfig(config: unknown): void {
  checkThat(!isAbsent(config), 'extractorConfig must be provided');
  checkThat(Array.isArray(config), 'extractorConfig must be an object');
  config.forEach(({ pattern, extractor }, index) => {
    const name = `extractorConfig[${index}]`;
    checkIfIsFunction(`${name}.extractor`, extractor);
    if (!isAbsent(pattern)) checkIfIsArray(`${name}.pattern`, pattern);
  });
}

/** The key is what the named method of the model answers. */
export class ByMethodKeyExtractor<K = string> {
  constructor(private readonly methodName: string) {
    checkIfIsNonEmptyString('methodName', methodName);
  }

  readonly extractKey = async (model: unknown): Promise<K> => {
    checkIfIsObjectWithMethods('model', model, [this.methodName]);
    return (model as Record<string, () => K | Promise<K>>)[this.methodName]!();
  };
}

export const modelIdKeyExtractor = new DefaultKeyExtractor<string>(patternMatcherFactory as never, [
  { extractor: (model: { getId(): string }) => model.getId() },
]);
export const fsdIdKeyExtractor = new ByMethodKeyExtractor('getId');
export const monikerKeyExtractor = new ByMethodKeyExtractor('getMoniker');
