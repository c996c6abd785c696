/*
 * Tests a screen whose code arrives late, together with the mode wiring around it. setUp puts a
 * deferred promise in place of the code, so a test decides when loading succeeds or fails. Presses
 * come from a subject, and nextTask lets pending promise work run before the outcome is read.
 */
import { NEVER, Subject } from 'rxjs';
import { expect, onTestFinished, test, vi } from 'vitest';
import { Lifetime } from '../../kernel/lifetime';
import { createDeferred, nextTask } from '../../kernel/promises';
import { connectModes, createModes } from './map-modes';
import { ModeModel } from './modes';
import { createScreenControl } from './screen-control';

/**
 * The close and back streams are NEVER, so once the screen's mode is set, only a failed load can
 * lead back to the map.
 */
async function setUp() {
  const lifetime = new Lifetime();
  onTestFinished(() => lifetime.end());
  const code = createDeferred();
  const presses = new Subject<void>();
  const button = document.createElement('button');
  const show = vi.fn();
  const build = vi.fn(() => ({ show, hide() {}, closeStream: NEVER }));
  const load = () => code.promise;
  const control = createScreenControl({ modeName: 'list', button, presses, load, build, lifetime });
  const modes = await createModes({ modelManager: { getModelByAlias: async () => new ModeModel('map') } });
  connectModes({ modes, controls: [control], backButtonEventStream: NEVER, lifetime });
  const modeName = async () => (await modes.activeApplicationModeHandle.getModel())?.getName();
  return { lifetime, code, presses, button, show, build, modes, modeName };
}

test('the map stays while the code is on its way, and impatient presses open the screen once', async () => {
  const { code, presses, show, modeName } = await setUp();
  presses.next();
  // Arrives while the first press still waits for the code, so the control's exhaustMap drops it.
  presses.next();
  await nextTask();
  expect(await modeName()).toBe('map');
  code.resolve();
  await nextTask();
  expect(await modeName()).toBe('list');
  expect(show).toHaveBeenCalledOnce();
});

test('a mode that is set without the button leads back to the map when the code fails', async () => {
  const { code, button, modes, modeName } = await setUp();
  // Kept rather than awaited here, because activating the screen settles only after the code has
  // been rejected below.
  const entered = modes.applicationModeController.setMode('list');
  await nextTask();
  code.reject(new Error('No network'));
  await entered;
  await nextTask();
  expect(await modeName()).toBe('map');
  expect(button.style.display).toBe('');
});

test('code that comes after its map has ended builds nothing into the next one', async () => {
  const { lifetime, code, presses, build } = await setUp();
  presses.next();
  // Must come before the code resolves: the load is then already under way when its lifetime ends.
  lifetime.end();
  code.resolve();
  await nextTask();
  expect(build).not.toHaveBeenCalled();
});
