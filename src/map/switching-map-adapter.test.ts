/*
 * Runs the switching adapter with a stubbed model manager, a real mode detector and creators that
 * return bare contexts. The cases settle which mode is chosen, and that callers who asked before
 * the map was built get the map, its events or the reason for its failure.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import { EventSourceMixin } from '../kernel/events';
import type { MapAdapter, MapAdapterEvents } from './map-adapter';
import { MapModeDetector } from './map-mode-detector';
import { SwitchingMapAdapter } from './switching-map-adapter';

/**
 * The adapter is a real event source, so that handlers can be attached to it and events emitted
 * from it.
 */
const contextOf = (mode: string) => ({
  mode,
  mapadapter: new EventSourceMixin<MapAdapterEvents>() as unknown as MapAdapter,
  featuresProvider: {} as never,
});
const create2D = vi.fn(async () => contextOf('2D'));
const create3D = vi.fn(async () => contextOf('3D'));

interface Setting {
  readonly use3d?: boolean;
  readonly platform?: string;
  readonly has3D?: boolean;
}

function switchingAdapter({ use3d = true, platform = 'android', has3D = true }: Setting) {
  const modelManager = { getModelByAlias: async () => ({ getUse3D: () => use3d }) };
  const detector = new MapModeDetector({ getPlatform: () => platform });
  // Spreading false adds nothing, so without 3D the key is absent altogether.
  const creators = { '2D': create2D, ...(has3D && { '3D': create3D }) };
  return new SwitchingMapAdapter(modelManager, detector, creators);
}

// The fresh spy on console.warn starts each case with a count of zero.
beforeEach(() => {
  vi.restoreAllMocks();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});

// Only the last row warns: 3D is wanted and has a creator, but the detector refuses the platform.
// Without a creator, or with 3D switched off, the detector is not even asked.
it.each<[mode: string, warnings: number, Setting]>([
  ['2D', 0, { has3D: false, platform: 'windows' }],
  ['2D', 0, { use3d: false }],
  ['3D', 0, { platform: 'ios' }],
  ['2D', 1, { platform: 'browser' }],
])('builds the map in %s, with %d warnings, for %o', async (mode, warnings, setting) => {
  const adapter = switchingAdapter(setting);
  // Asked for before the map is built, to show that an early caller is served too.
  const waiting = adapter.getContext();
  await adapter.initMapAdapter();
  expect(await waiting).toMatchObject({ mode });
  expect(await adapter.getMapMode()).toBe(mode);
  expect(console.warn).toHaveBeenCalledTimes(warnings);
});

it('brings listeners that came before the map to its events', async () => {
  const adapter = switchingAdapter({});
  const listener = vi.fn();
  adapter.on('reload', listener);
  await adapter.initMapAdapter();
  const map = await adapter.getMapAdapter();
  await (map as unknown as EventSourceMixin<MapAdapterEvents>)._emit('reload', undefined);
  expect(listener).toHaveBeenCalledOnce();
});

it('tells all who wait for the map why there is none', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  create2D.mockRejectedValueOnce(new Error('no page element'));
  const adapter = switchingAdapter({ use3d: false });
  // The expectation is attached before the build fails and awaited after it. initMapAdapter itself
  // does not reject: it logs the error and passes it to those who wait.
  const waiting = expect(adapter.getMapAdapter()).rejects.toThrow('no page element');
  await adapter.initMapAdapter();
  await waiting;
  expect(console.error).toHaveBeenCalledOnce();
});
