/*
 * Checks the handles that hold a current value or a keyed set of entries and announce their
 * changes. Handlers write what they receive into arrays, and the cases compare those with what the
 * handle answers afterwards. The filtered view is put on top of a plain set, so changes made
 * through either one show in both.
 */
import { describe, expect, it } from 'vitest';
import { ActiveModelHandle, EntrySetHandle, FilteringEntrySetHandle } from './handles';
import { Lifetime } from './lifetime';

describe('ActiveModelHandle', () => {
  it('lets early readers wait for the first model, and nobody after it', async () => {
    const handle = new ActiveModelHandle<string>();
    // Not awaited yet: this promise stays pending until `loadModel` runs, so awaiting it here
    // would hang the test.
    const early = handle.getModel();
    expect(await handle.hasModel()).toBe(false);
    await handle.loadModel('map');
    expect(await early).toBe('map');
    expect(await handle.unsetModel()).toBe('map');
    // The wait for the first model is over for good, so a reader now gets undefined at once.
    expect(await handle.getModel()).toBeUndefined();
  });

  it('answers a change only after every handler has finished it', async () => {
    const handle = new ActiveModelHandle<string>();
    const steps: string[] = [];
    handle.on('model-changed', async (_event, model) => {
      // The delay lets 'loaded' come first if `loadModel` did not wait for its handlers.
      await new Promise((resolve) => setTimeout(resolve, 5));
      steps.push(`handled ${model}`);
    });
    await handle.loadModel('legend');
    steps.push('loaded');
    expect(steps).toEqual(['handled legend', 'loaded']);
  });

  it('takes false for a model that cannot be unset', async () => {
    const handle = new ActiveModelHandle<boolean>();
    const unset: boolean[] = [];
    handle.on('model-unset', (_event, model) => unset.push(model));
    await handle.loadModel(false);
    // `unsetModel` goes by truthiness and leaves false in place without an event, while `hasModel`
    // asks only whether a value is absent.
    expect(await handle.unsetModel()).toBeUndefined();
    expect(await handle.hasModel()).toBe(true);
    expect(unset).toEqual([]);
  });
});

interface Entry {
  id: string;
  version?: number;
}

function recordedSet() {
  // The id alone is the key, so entries that differ in `version` count as the same one.
  const handle = new EntrySetHandle<Entry>({ extractKey: async ({ id }) => id });
  const events: string[] = [];
  for (const event of ['entries-added', 'entries-removed'] as const) {
    handle.on(event, (_event, entries) => events.push(`${event} ${entries.map(({ id }) => id)}`));
  }
  return { handle, events };
}

describe('EntrySetHandle', () => {
  const [a, b, c] = [{ id: 'a' }, { id: 'b' }, { id: 'c' }];

  it('announces exactly the entries that came or went', async () => {
    const { handle, events } = recordedSet();
    const newer = { id: 'b', version: 2 };
    await handle.loadModel([a, b]);
    // From a,b to b,c: c is announced as added and a as removed, while b is swapped for `newer`
    // silently.
    await handle.loadModel([newer, c]);
    expect(await handle.getModel()).toEqual([newer, c]);
    // b is already there and is skipped, and a goes to the end, which is why the last event reads
    // c,a.
    await handle.add([b, a]);
    await handle.remove([{ id: 'b' }, { id: 'unknown' }]);
    await handle.add([a]);
    await handle.clear();
    await handle.clear();
    expect(events).toEqual([
      'entries-added a,b',
      'entries-added c',
      'entries-removed a',
      'entries-added a',
      'entries-removed b',
      'entries-removed c,a',
    ]);
  });

  it('loses no entry when changes are started together', async () => {
    const { handle } = recordedSet();
    // Each call compares with the set only after its keys are known, so the third finds a present
    // and adds just c.
    await Promise.all([handle.add([a]), handle.add([b]), handle.add([a, c])]);
    expect(await handle.getModel()).toEqual([a, b, c]);
  });

  it('refuses what is no list and keeps its entries', async () => {
    const { handle } = recordedSet();
    await handle.add([a]);
    await expect(handle.loadModel('a' as never)).rejects.toThrow('InvalidArgument: entries must be an array');
    expect(await handle.getModel()).toEqual([a]);
  });

  it('shows a filtered view that still speaks of the whole set, until its lifetime ends', async () => {
    const { handle } = recordedSet();
    const lifetime = new Lifetime();
    const view = new FilteringEntrySetHandle(handle, ({ id }) => id === 'b', lifetime);
    const added: Entry[][] = [];
    view.on('entries-added', (_event, entries) => added.push(entries));
    await view.add([a]);
    // The view's `add` reaches the whole set: a is filtered out of `getModel`, but `isEmpty` still
    // counts it.
    expect([await view.getModel(), await view.isEmpty()]).toEqual([[], false]);
    await handle.add([b]);
    expect(await view.getModel()).toEqual([b]);
    lifetime.end();
    await handle.add([c]);
    expect(added).toEqual([[a], [b]]);
  });
});
