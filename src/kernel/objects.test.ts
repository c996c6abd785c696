/*
 * Pins down where the object helpers copy, where they share and where they stop. Cloning and
 * merging are judged by identity as well as equality, since a shared member would also pass as
 * equal. The searches run over small trees and chains, with predicates that match or never do.
 */
import { describe, expect, it } from 'vitest';
import { cloneObject, findFirstFsdModelByPredicate, findFsds, objectsMerger } from './objects';

describe('cloneObject', () => {
  it('copies records, lists, dates and instances deeply, and takes anything else as it is', () => {
    class Model {
      static made = 0;
      readonly tags = ['a'];
      constructor() {
        Model.made++;
      }
    }
    const original = {
      at: new Date(5),
      model: new Model(),
      file: new Blob(['x']),
      element: document.createElement('p'),
      run: () => 1,
    };
    const copy = cloneObject(original);
    expect(copy).toEqual(original);
    expect(copy.at).not.toBe(original.at);
    expect(copy.model).toBeInstanceOf(Model);
    expect(copy.model.tags).not.toBe(original.model.tags);
    // The copy is built with Object.create on the same prototype, so the count stays at the 1 from
    // the original.
    expect(Model.made).toBe(1);
    for (const key of ['file', 'element', 'run'] as const) expect(copy[key]).toBe(original[key]);
    expect(cloneObject(original, true).model).toBe(original.model);
  });

  it('leaves the prototype of the copy alone', () => {
    // JSON.parse makes __proto__ an own member, which an object literal would not. Assigning it to
    // the copy would set the prototype and make isAdmin readable through it.
    const copy = cloneObject(JSON.parse('{"a": {"__proto__": {"isAdmin": true}}}'));
    expect(copy.a.isAdmin).toBeUndefined();
  });
});

it('merges records deeply, lists by position, and keeps instances', () => {
  class Factory {
    create = () => 1;
  }
  const [old, extension] = [new Factory(), new Factory()];
  const first = { legend: old, style: { fill: { color: 'red', width: 1 } }, list: [{ a: 1 }, 2], kept: 1 };
  const second = {
    legend: extension,
    style: { fill: { width: 2 } },
    list: [{ b: 2 }],
    kept: undefined,
    toString: 5,
  };
  // Only the style is cloned, as structuredClone throws on functions such as create.
  const before = structuredClone(first.style);
  // At position 0 the records join to { a: 1, b: 2 }; the second list has no position 1, so 2
  // stays, just as undefined leaves kept at 1.
  const merged = objectsMerger(first, second);
  expect(merged).toEqual({
    legend: extension,
    style: { fill: { color: 'red', width: 2 } },
    list: [{ a: 1, b: 2 }, 2],
    kept: 1,
    toString: 5,
  });
  expect(merged.legend).toBe(extension);
  expect(first.style).toEqual(before);
});

describe('the search through feature sources', () => {
  const [left, right] = [
    { type: 'wfsFeatureType', id: 'left' },
    { type: 'wfsFeatureType', id: 'right' },
  ];
  const isFeatureType = ({ type }: { type?: unknown }) => type === 'wfsFeatureType';

  it('finds the records of a tree, and only the left side of a join', () => {
    const query = { type: 'query', source: { type: 'join', leftSource: left, rightSource: right } };
    expect(findFsds(query, isFeatureType)).toEqual([left]);
    // The left record is found twice, directly and through the query's join: matches are not
    // deduplicated.
    expect(findFsds({ type: 'merge', sources: [left, query, right] }, isFeatureType)).toEqual([
      left,
      left,
      right,
    ]);
    expect(findFsds(query, () => true)).toEqual([query]);
  });

  it('follows models to the first match, or to none', async () => {
    const source = { type: 'wfsFeatureType' };
    const query = { type: 'query', getSource: async () => source };
    // The predicate's promise has to be awaited: taken as it is, it would be truthy and match the
    // query itself.
    expect(await findFirstFsdModelByPredicate<object>(query, async (model) => isFeatureType(model))).toBe(
      source,
    );
    expect(await findFirstFsdModelByPredicate<object>(query, () => false)).toBeNull();
    const broken = { getSource: async () => undefined };
    await expect(findFirstFsdModelByPredicate<object>(broken, () => false)).rejects.toThrow(
      'InvalidArgument fsdModel must be an object',
    );
  });
});
