/*
 * Reads expressions and binding members from text and evaluates them against one shared scope. The
 * cases cover precedence, short-circuiting, lookup order, refused syntax and the blocked way to
 * code generation.
 */
import { describe, expect, it } from 'vitest';
import { parseExpression, parseMembers } from './expression';

/**
 * The method lives on the prototype and reads `this`, so a call must pass on the right owner.
 */
class Layer {
  constructor(readonly name: string) {}
  getName() {
    return this.name;
  }
}

/**
 * Both objects have a count; the first one wins, so it reads as 3 and not 99.
 */
const scope = [
  {
    layer: new Layer('Roads'),
    items: ['a', 'b'],
    missing: undefined,
    count: 3,
    add: (a: number, b: number) => a + b,
  },
  { count: 99, outer: 'outside' },
];

describe('parseExpression', () => {
  // '10 - 4 - 3' gives 3 only when grouped from the left; from the right it would be 9.
  it.each<[source: string, value: unknown]>([
    ['count', 3],
    ['outer', 'outside'],
    ['1 + 2 * 3 - 4', 3],
    ['-(1 + 2) + 10 / 4', -0.5],
    ['10 - 4 - 3', 3],
    ["'it\\'s ' + \"\\u00e9\"", "it's é"],
    ['layer.name', 'Roads'],
    ['layer.getName()', 'Roads'],
    ["layer['na' + 'me'].length", 5],
    ['items[count - 2]', 'b'],
    ['add(count, add(1, 1))', 5],
    ["count > 2 && !missing ? 'many' : 'few'", 'many'],
    ["missing ? 1 : count === 3 ? 'three' : 'other'", 'three'],
    ["missing || 'none'", 'none'],
    ['0 ?? 5', 0],
    ['missing?.deep.deeper()', undefined],
    ['missing == null', true],
    [
      "{ 'data-id': count, list: [1, items, { last: true }], }",
      { 'data-id': 3, list: [1, ['a', 'b'], { last: true }] },
    ],
    ['missing && missing.deep', undefined],
  ])('reads %s', (source, value) => {
    expect(parseExpression(source)(scope)).toEqual(value);
  });

  it.each(['', 'a b', 'a.', "'open", '(1', '{ a }', 'a = 1', '1 +', 'a; b'])('refuses "%s"', (source) => {
    // No scope is involved: bad syntax fails on reading, before any evaluation.
    expect(() => parseExpression(source)).toThrow(SyntaxError);
  });

  it('names what is missing', () => {
    expect(() => parseExpression('nowhere.name')(scope)).toThrow('nowhere is not defined');
    expect(() => parseExpression('layer.hide()')(scope)).toThrow('hide is not a function');
  });

  it('gives no way to generate code', () => {
    expect(() => parseExpression("add.constructor('return 1')()")(scope)).toThrow(
      'constructor is not a function',
    );
    // The key is put together at evaluation, so the block has to work on the computed name.
    expect(() => parseExpression("add['constr' + 'uctor']('return 1')")(scope)).toThrow(TypeError);
    // Each object inherits this name, so the lookup finds an owner, but the value read is
    // undefined and cannot be called.
    expect(() => parseExpression("constructor.constructor('return 1')")(scope)).toThrow(TypeError);
  });
});

it('reads the members of a binding, with hyphens in their names', () => {
  const members = parseMembers("text: layer.name, webgis-sortable: { collection: items }, 'css': null,");
  expect(members.map(([key, value]) => [key, value(scope)])).toEqual([
    ['text', 'Roads'],
    ['webgis-sortable', { collection: ['a', 'b'] }],
    ['css', null],
  ]);
  // An empty binding text is valid and has no members, whereas an empty expression is refused.
  expect(parseMembers('')).toEqual([]);
});
