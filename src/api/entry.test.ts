/*
 * Checks how registered callbacks meet loaded configurations, using a real `Version` and
 * `Lifetime` with invented API members. A load is played by handing a version to `__start` and
 * awaiting all the promises that it returns. Since the entry keeps its registrations, a test that
 * loads twice sees the earlier callbacks run again.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { Lifetime } from '../kernel/lifetime';
import type { ApiModules, Jzt } from './contract';
import { type ApiEntry, installApiEntry } from './entry';
import { Version } from './version';

let jzt: ApiEntry;
// A new entry replaces both globals, so no registration leaks from one test into the next.
beforeEach(() => {
  jzt = installApiEntry();
});

const createVersion = (apiModules: object = {}, lifetime = new Lifetime()) =>
  new Version({
    appInfo: { version: '16.1.0' },
    loadApiModules: async () => apiModules as ApiModules,
    lifetime,
  });

/** What a loaded configuration does: every callback has run when it is done. */
const load = (version = createVersion()) => Promise.all(jzt.__start(version));

describe('registering', () => {
  test('reaches scripts under both names, each load again and in order', async () => {
    const calls: [string, Jzt][] = [];
    globalThis.$JZ.ready('v1.0', async (api) => calls.push(['first', api]));
    jzt.ready('v1.0', (api) => calls.push(['second', api]));
    expect(calls).toEqual([]);
    await load();
    await load();
    expect(calls.map(([name]) => name)).toEqual(['first', 'second', 'first', 'second']);
    const [first, second, third] = calls.map(([, api]) => api);
    // Callbacks of one load share a single API object, while the next load brings another.
    expect(first).toBe(second);
    expect(third).not.toBe(first);
    expect(first).toMatchObject({ version: '16.1.0', apiversion: 'v1.0' });
  });

  test('while a map is loaded calls back at once, through the root object, too', async () => {
    await load();
    const callback = vi.fn((api: Jzt) => api.version);
    expect(await jzt.ready('v1.0', callback)).toBe('16.1.0');
    await callback.mock.calls[0]![0].ready('v1.0', callback);
    await load();
    // Two calls come at once, one from each `ready`. Both calls also registered the callback, so
    // the next load adds two more: 1 + 1 + 2 = 4.
    expect(callback).toHaveBeenCalledTimes(4);
  });

  test('between two maps waits for the next', async () => {
    const lifetime = new Lifetime();
    await load(createVersion({}, lifetime));
    lifetime.end();
    const callback = vi.fn();
    // The entry still holds the ended version here, so `ready` does reach it, but the callback
    // must stay silent until the second load.
    await jzt.ready('v1.0', callback);
    await load();
    expect(callback).toHaveBeenCalledOnce();
  });

  test('takes a callback alone, with a warning, and nothing without one', async () => {
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
    const callback = vi.fn();
    jzt.ready(callback);
    expect(warn).toHaveBeenCalledExactlyOnceWith(
      expect.stringContaining('[DEPRECATED] you should call "ready"'),
    );
    warn.mockRestore();
    // The check throws before anything is stored, so the load below has only the first callback to
    // run.
    expect(() => jzt.ready('v1.0')).toThrow('Callback function needs to be specified');
    await load();
    expect(callback).toHaveBeenCalledOnce();
  });
});

describe('a load fails with', () => {
  test('a version that does not exist', () => {
    jzt.ready('v2.0', vi.fn());
    // The error is thrown within the call and is no rejection, hence the arrow function.
    expect(() => load()).toThrow("API in version v2.0 doesn't exist");
    // Every plain object inherits a `toString`, so a careless lookup by name would find something.
    // The failed load has already set the version, which is why `ready` throws at once.
    expect(() => jzt.ready('toString', vi.fn())).toThrow("API in version toString doesn't exist");
  });

  test('a callback that throws and a member that never gets ready', async () => {
    const callback = vi.fn(() => Promise.reject(new Error('from the script')));
    jzt.ready('v1.0', callback);
    await expect(load()).rejects.toThrow('from the script');
    const map = { getReadyPromise: () => Promise.reject(new Error('no map')), __initialize: vi.fn() };
    await expect(load(createVersion({ map }))).rejects.toThrow('no map');
    // The one call is from the first load. In the second, the member's failure comes before any
    // callback.
    expect(callback).toHaveBeenCalledOnce();
  });
});

test('callbacks wait for every member, those in groups included', async () => {
  const order: string[] = [];
  const createMember = (name: string) => ({
    getReadyPromise: async () => order.push(`${name} ready`),
    __initialize: ({ success }: { success: unknown }) => order.push(`${name} with ${typeof success}`),
  });
  // It has no `__initialize`, yet callbacks must wait for its promise too.
  const halfMember = { getReadyPromise: async () => order.push('half ready') };
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  jzt.ready('v1.0', () => order.push('callback'));
  await load(
    createVersion({
      map: createMember('map'),
      ui: { isNamespace: true, icon: createMember('icon') },
      halfMember,
    }),
  );
  expect(order.at(-1)).toBe('callback');
  // Sorted on both sides, because the members may get ready in any order and only the callback's
  // last place is fixed.
  expect(order.toSorted()).toEqual(
    [
      'callback',
      'half ready',
      'icon ready',
      'icon with function',
      'map ready',
      'map with function',
    ].toSorted(),
  );
  expect(warn).toHaveBeenCalledOnce();
  warn.mockRestore();
});
