/*
 * Checks a single level of modes on a bare handle, from three sides: the manager that switches
 * controllers when the handle's mode changes, the submode controller that sets the mode, and the
 * stream and guard that read it. Handle, lifetime and log are new for each test. The helper for
 * entering a mode loads it into the handle directly, past the submode controller. Awaiting it also
 * awaits the manager's switching, which the checks of the log depend on.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { ActiveModelHandle } from '../../kernel/handles';
import { Lifetime } from '../../kernel/lifetime';
import { CreateModeStateStream, ModeFilter } from './mode-streams';
import { type Mode, ModeControllerManager, ModeModel, SubmodeController } from './modes';

let handle: ActiveModelHandle<Mode>;
let lifetime: Lifetime;
let log: string[];

beforeEach(() => {
  handle = new ActiveModelHandle();
  lifetime = new Lifetime();
  log = [];
});

const enter = (name: string) => handle.loadModel(new ModeModel(name));
const shownName = async () => (await handle.getModel())?.getName();

describe('a level of modes', () => {
  // Logs on both sides of an await, so that two steps running at once would show up interleaved in
  // the log.
  const step = (name: string) => async () => {
    log.push(`${name} begins`);
    await Promise.resolve();
    log.push(`${name} ends`);
  };

  it('switches the former mode off before it switches the new one on, one change at a time', async () => {
    const map = {
      map: [{ deactivate: step('map off') }, { activate: step('never') }],
      legend: [{ activate: step('legend on'), deactivate: step('legend off') }],
    };
    new ModeControllerManager(handle, map, 'map', lifetime);
    await enter('map');
    // The manager is told that it starts in "map", so entering "map" must not call the activation
    // named "never".
    expect(log).toEqual([]);
    // Both changes are requested without waiting in between. "unknown" has no controllers, so it
    // only switches "legend" off: three steps with two entries each make the six counted below.
    await Promise.all([enter('legend'), enter('unknown')]);
    expect(log).toEqual(
      ['map off', 'legend on', 'legend off'].flatMap((name) => [`${name} begins`, `${name} ends`]),
    );
    lifetime.end();
    await enter('legend');
    expect(log).toHaveLength(6);
  });

  it('stays in the former mode when that cannot be switched off', async () => {
    vi.spyOn(console, 'error').mockImplementation(() => {});
    // Only the first call fails; later ones return undefined and count as success.
    const deactivate = vi.fn().mockRejectedValueOnce(new Error('stuck'));
    const activate = vi.fn();
    new ModeControllerManager(handle, { map: [{ deactivate }], legend: [{ activate }] }, 'map', lifetime);
    await enter('legend');
    expect(activate).not.toHaveBeenCalled();
    // Entering the same mode again is a real retry, because the manager still counts itself in
    // "map" after the failure.
    await enter('legend');
    expect(activate).toHaveBeenCalledOnce();
  });

  it('finds back from a mode that came on only in part, and cannot be switched off either', async () => {
    vi.spyOn(console, 'error').mockImplementation(() => {});
    const fail = () => Promise.reject(new Error('broken'));
    // Finishes after a timer, while its neighbour has already failed. The manager has to wait for
    // both, or "bar off" would come before "bar on" and leave the bar showing.
    const slowly = async () => log.push(await new Promise((resolve) => setTimeout(resolve, 0, 'bar on')));
    const map = {
      map: [{ activate: () => log.push('map on'), deactivate: () => log.push('map off') }],
      edit: [
        { activate: fail, deactivate: fail },
        { activate: slowly, deactivate: () => log.push('bar off') },
      ],
    };
    new ModeControllerManager(handle, map, 'map', lifetime);
    await Promise.all(['edit', 'map', 'map'].map(enter));
    // "map" is requested twice but comes on once, since the second request finds the level there
    // already.
    expect(log).toEqual(['map off', 'bar on', 'bar off', 'map on']);
  });
});

describe('a level that belongs to a mode', () => {
  it('only remembers its mode while it is off', async () => {
    const controller = new SubmodeController(handle);
    // Deliberately not awaited, so the mode is set while the activation is still under way.
    const activated = controller.activate();
    await controller.setMode('sideBar');
    await activated;
    expect(await shownName()).toBe('sideBar');
    await controller.deactivate();
    await controller.setMode('settings');
    // While the level is off, the handle holds a mode with an empty name, and "settings" is kept
    // aside until the next activation.
    expect(await shownName()).toBe('');
    await controller.activate();
    expect(await shownName()).toBe('settings');

    const onChange = vi.fn();
    handle.on('model-changed', onChange);
    await controller.setMode('settings');
    expect(onChange).not.toHaveBeenCalled();
  });

  it('goes back to the mode that was set first', async () => {
    const controller = new SubmodeController(handle);
    // There is nothing to go back to before a first mode has been set.
    await expect(controller.resetToInitialState()).rejects.toThrow('IllegalState');
    await controller.setMode('featureInfo');
    await controller.activate();
    await controller.setMode('measure');
    await controller.resetToInitialState();
    expect(await shownName()).toBe('featureInfo');
  });

  it('ends in the mode that was set last', async () => {
    const controller = new SubmodeController(handle);
    await enter('featureInfo');
    // The second call asks for the mode that the handle holds when both are made, yet it must not
    // be skipped, or "sideBar" would win. The method is passed without its object, so it has to
    // work unbound.
    await Promise.all(['sideBar', 'featureInfo'].map(controller.setMode));
    expect(await shownName()).toBe('featureInfo');
  });

  it.each([
    [undefined, 'modeName must be provided and must not be null'],
    [1, 'modeName must be a string'],
    ['', 'modeName must not be empty'],
  ])('refuses %j', async (name, rule) => {
    // Called outside the expectation, so the bad name has to come back as a rejected promise; an
    // error thrown at the call would fail the test.
    const failure = new SubmodeController(handle).setMode(name as string);
    await expect(failure).rejects.toThrow(`InvalidArgument: ${rule}`);
  });
});

it('tells streams and guards when the level enters and leaves a mode', async () => {
  const states: boolean[] = [];
  lifetime.subscribe(CreateModeStateStream(handle, 'featureInfo'), (isOn) => states.push(isOn));
  const guarded = ModeFilter(handle, 'featureInfo', lifetime)((tap: string) => `shown ${tap}`);
  expect(guarded('early')).toBeUndefined();
  await enter('featureInfo');
  // The name reaches the guard asynchronously, so it may still be closed just after the mode is
  // entered.
  await vi.waitFor(() => expect(guarded('tap')).toBe('shown tap'));
  await enter('sideBar');
  await enter('settings');
  // No false comes first, as the level has no mode yet. False comes twice because repeats are
  // dropped by mode name, not by state, and "sideBar" and "settings" are different names.
  await vi.waitFor(() => expect(states).toEqual([true, false, false]));
  expect(guarded('tap')).toBeUndefined();
});
