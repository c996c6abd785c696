/*
 * Checks how a table of patterns chooses what to run for the first argument of a call. The pattern
 * rows go straight to PatternListMatcher; the factories and DefaultKeyExtractor are tried on top
 * of it, as both hand their table to such a matcher and run the entry it finds with the call's
 * arguments. A malformed table is expected to fail when the factory is constructed, a stub without
 * a match when it is passed in.
 */
import { describe, expect, it } from 'vitest';
import {
  AsyncFactory,
  ByMethodKeyExtractor,
  DefaultKeyExtractor,
  Factory,
  NewModelCreator,
  type Pattern,
  PatternListMatcher,
  patternMatcherFactory,
  SingletonModelCreator,
  SkipFirstArgumentNewModelCreator,
} from './factories';

/**
 * `fromClass` sits on the prototype: a bare name asks for an own member and misses it, while
 * "?fromClass" reads 1 through the chain.
 */
const inherited = Object.create({ fromClass: 1 });
const merge = { type: 'merge', title: 'both' };

describe('a pattern', () => {
  // Every piece of a pattern must hold. A bare name asks for the member and not its value, so
  // `entries: null` passes; "?" compares with undefined alone, so null counts as defined.
  it.each<[Pattern, object, boolean]>([
    [['entries'], { entries: null }, true],
    [['fromClass'], inherited, false],
    [['?fromClass'], inherited, true],
    [['?attribution'], { attribution: null }, true],
    [['?attribution'], { attribution: undefined }, false],
    [['-attribution'], { attribution: null }, false],
    [['operator', '-value'], { operator: 'and' }, true],
    [[{ service: { type: 'wms' } }], { type: 'layer', service: { type: 'wms', id: 1 } }, true],
    [[{ service: { type: 'wms' } }], { service: 'wms' }, false],
    [[{ source: {} }], { source: { type: 'x' } }, true],
    [[{ source: {} }], { source: [] }, false],
    [[{ source: {} }], {}, false],
    [[{ sources: [] }], { sources: [1] }, true],
    [[{ sources: [] }], { sources: {} }, false],
    [[{ sources: [{ type: 'merge' }] }], { sources: [{}, merge] }, true],
    [[{ sources: [{ type: 'merge' }] }], { sources: [] }, false],
    // One element may meet several of the pattern, but the list is never shorter than the pattern's.
    [[{ sources: [{ type: 'merge' }, { title: 'both' }] }], { sources: [merge, {}] }, true],
    [[{ sources: [{ type: 'merge' }, { title: 'both' }] }], { sources: [merge] }, false],
  ])('%j on %j: %j', (pattern, stub, holds) => {
    expect(new PatternListMatcher([{ pattern, value: 'match' }]).match(stub)).toBe(holds ? 'match' : null);
  });
});

describe('Factory', () => {
  it('runs the first entry that matches, with all arguments', () => {
    const factory = new Factory([
      { pattern: ['entries'], creator: (...args) => ['group', ...args] },
      { creator: (...args) => ['entry', ...args] },
    ]);
    const group = { entries: [] };
    expect(factory.create(group, 1)).toEqual(['group', group, 1]);
    expect(factory.create({}, 1)).toEqual(['entry', {}, 1]);
    // The shortcut for a lone wildcard does not apply to two entries, so null is refused before
    // the wildcard is reached.
    expect(() => factory.create(null)).toThrow(
      'Provided stub is null, undefined or not an object or array (null)',
    );
  });

  it('accepts any first argument when it has nothing but the default', () => {
    const factory = new Factory([{ creator: (stub) => stub }]);
    expect([factory.create(), factory.create('text')]).toEqual([undefined, 'text']);
  });

  it('fails without a match, also when it answers promises', async () => {
    const factory = new AsyncFactory([{ pattern: ['a'], creator: async () => 'product' }]);
    expect(await factory.create({ a: 1 })).toBe('product');
    expect(factory.matches({})).toBe(false);
    // This throws at once instead of rejecting, because `create` looks for the entry before there
    // is a product to wrap in a promise.
    expect(() => factory.create({})).toThrow('No match was made and no wildcard was present.');
  });

  // Creators are checked before patterns, so `{ pattern: [] }` fails for its missing creator; an
  // empty pattern is itself valid and matches any object.
  it.each<[unknown, string]>([
    [[{ creator: () => 1 }, { creator: () => 2 }], 'Cannot have more wildcards'],
    [[{ pattern: 'a', creator: () => 1 }], 'Wrong pattern'],
    [[{ pattern: [5], creator: () => 1 }], 'It should be string or object but "5" was provided'],
    [[{ pattern: [] }], 'Wrong creator'],
    ['a', 'Expected array of { pattern, type } pairs.'],
  ])('refuses the table %j', (patterns, message) => {
    expect(() => new Factory(patterns as never)).toThrow(message);
  });
});

it('creators construct with the call’s arguments ahead of their own', () => {
  class Model {
    readonly args: unknown[];
    constructor(...args: unknown[]) {
      this.args = args;
    }
  }
  expect(NewModelCreator(Model, 'x')('stub', 'a').args).toEqual(['stub', 'a', 'x']);
  expect(SkipFirstArgumentNewModelCreator(Model, 'x')('stub', 'a').args).toEqual(['a', 'x']);
  const single = SingletonModelCreator(Model, 'x');
  // The first call builds with 'x' alone, so neither 'a' nor 'b' can influence the shared
  // instance.
  expect(single('a')).toBe(single('b'));
  expect(single().args).toEqual(['x']);
  expect(() => NewModelCreator('Model' as never)).toThrow('Expected model type to be a class');
});

describe('key extractors', () => {
  it('take the key by pattern or by method', async () => {
    const byPattern = new DefaultKeyExtractor(patternMatcherFactory as never, [
      { pattern: ['id'], extractor: ({ id }, suffix) => id + suffix },
    ]);
    expect(byPattern.extractKey({ id: 'a' }, '!')).toBe('a!');
    expect(() => byPattern.extractKey({})).toThrow(
      'InvalidArgument: No match was made and no wildcard was present.',
    );
    const byMethod = new ByMethodKeyExtractor('getMoniker');
    expect(await byMethod.extractKey({ getMoniker: async () => '{url}layer' })).toBe('{url}layer');
    // `extractKey` is async here, so the failed check arrives as a rejection, unlike the direct
    // throw of DefaultKeyExtractor above.
    await expect(byMethod.extractKey({})).rejects.toThrow('model must have getMoniker method');
  });
});

it('a call without arguments leaves the preset ones in the first places', () => {
  class Holder {
    constructor(readonly held?: string) {}
  }
  // `create()` spreads an empty list, so 'preset' becomes the first constructor argument;
  // `create(undefined)` would put undefined there and move 'preset' to second place.
  expect(new Factory([{ creator: NewModelCreator(Holder, 'preset') }]).create().held).toBe('preset');
});
