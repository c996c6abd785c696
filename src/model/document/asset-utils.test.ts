/*
 * Pins down how two asset documents are joined and how a model's fields become a plain record. The
 * merge cases check which side wins and that the inputs stay unchanged; the `toAsset` case mixes
 * plain values, promises and models at several depths.
 */
import { describe, expect, it } from 'vitest';
import { merge, toAsset } from './asset-utils';

describe('merge', () => {
  it('joins two documents by the ids of their elements', () => {
    const first = {
      schema: 'v1',
      appName: 'Fields',
      modes: [{ id: 'map', title: 'Map' }, { id: 'search' }, { name: 'no id' }],
      order: [1, 2],
    };
    // `map` is in both lists and is joined in its old place, while `legend` goes behind the first
    // list. Records without an id never pair, so `no id` appears twice. `order` holds numbers, not
    // records, so `[1, 2]` stands whole.
    const second = {
      schema: 'v2',
      appName: 'Fields',
      modes: [{ id: 'legend' }, { id: 'map', submodes: { start: 'info' } }, { name: 'no id' }],
      order: [2, 3],
      defaultStyle: { stroke: {} },
    };
    const before = structuredClone([first, second]);
    expect(merge(first, second)).toEqual({
      schema: 'v1',
      appName: 'Fields',
      modes: [
        { id: 'map', title: 'Map', submodes: { start: 'info' } },
        { id: 'search' },
        { name: 'no id' },
        { id: 'legend' },
        { name: 'no id' },
      ],
      order: [1, 2],
      defaultStyle: { stroke: {} },
    });
    expect([first, second]).toEqual(before);
  });

  // The second document fills no gaps inside a plain object: radius 3 gains neither `id` nor
  // `fill`. `false` also stands, because only null and undefined give way.
  it.each([
    [{ activeMode: 'survey' }, { activeMode: 'map' }],
    [{ defaultStyle: { radius: 3 } }, { defaultStyle: { id: 'default', radius: 15, fill: {} } }],
    [{ defaultStyle: 'own-style' }, { defaultStyle: { id: 'default' } }],
    [{ modes: [{ id: 'map', name: 'survey' }] }, { modes: [{ id: 'map', name: 'map' }] }],
    [{ isEulaSkipped: false }, { isEulaSkipped: true }],
  ])('keeps the setting %j whole against %j', (first, second) => {
    expect(merge(first, second)).toEqual(first);
  });

  it('keeps the prototype out of reach of a document', () => {
    // `JSON.parse` makes `__proto__` an ordinary own key; in an object literal it would set the
    // prototype and the merge would not meet it.
    const merged = merge({}, JSON.parse('{"a": 1, "__proto__": {"isAdmin": true}}'));
    expect(merged).toEqual({ a: 1 });
    expect(merged.isAdmin).toBeUndefined();
  });
});

describe('toAsset', () => {
  it('writes referenced models in place and leaves empty fields out', async () => {
    const service = { toAsset: async () => ({ id: 's1' }) };
    const asset = await toAsset({
      id: 'd1',
      title: null,
      opacity: Promise.resolve(0),
      taken: new Date(5),
      service: Promise.resolve(service),
      style: { icon: undefined, service },
      sources: [service, Promise.resolve(service), null, { icon: null }],
    });
    // Null fields disappear, but a list keeps its null element and the plain record `{ icon: null
    // }` as they are: in lists only elements with a `toAsset` method are rewritten.
    expect(asset).toEqual({
      id: 'd1',
      opacity: 0,
      taken: new Date(5),
      service: { id: 's1' },
      style: { service: { id: 's1' } },
      sources: [{ id: 's1' }, { id: 's1' }, null, { icon: null }],
    });
    await expect(toAsset({ service: Promise.reject(new Error('gone')) })).rejects.toThrow('gone');
  });
});
