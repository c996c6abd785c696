/*
 * Exercises the mode levels wired together. Before each test, createModes makes fresh levels, and
 * connectModes joins them to a page of four buttons, a pretended side bar and two subjects. The
 * tests set modes or fire a subject, then read the side bar's flag, the buttons' display style or
 * a log. Reactions to a subject arrive asynchronously, so the tests wait before they look.
 */
import { Subject } from 'rxjs';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { Lifetime } from '../../kernel/lifetime';
import { createBackButtonExit } from './back-button-exit';
import { connectModes, createModes, type Modes } from './map-modes';
import { DomElementsModeController } from './mode-controllers';
import { ModeModel } from './modes';

const buttons = ['legendButton', 'position-floating-action-button', 'searchButton', 'sideBarButton'];
const modelManager = { getModelByAlias: async () => new ModeModel('map') };

let lifetime: Lifetime;
let modes: Modes;
let backButton: Subject<void>;
let sideBarClose: Subject<void>;
let isSideBarShown: boolean;

beforeEach(async () => {
  // The buttons must exist before connectModes is called, because the controller receives its list
  // of elements once, there.
  document.body.innerHTML = buttons.map((id) => `<button id="${id}"></button>`).join('');
  lifetime = new Lifetime();
  backButton = new Subject();
  sideBarClose = new Subject();
  isSideBarShown = false;
  modes = await createModes({ modelManager });
  const setShown = (isShown: boolean) => () => {
    isSideBarShown = isShown;
  };
  connectModes({
    modes,
    controls: [
      {
        application: { map: [new DomElementsModeController([...document.querySelectorAll('button')])] },
        mapSubmodes: { sideBar: [{ activate: setShown(true), deactivate: setShown(false) }] },
        triggers: { mapSubmodes: { featureInfo: [sideBarClose] } },
      },
    ],
    backButtonEventStream: backButton,
    lifetime,
  });
});

afterEach(() => {
  lifetime.end();
  document.body.replaceChildren();
  // The last test fakes the timers; left faked, they would stall a later test that waits for a
  // real timeout.
  vi.useRealTimers();
});

const shownButtons = () => buttons.filter((id) => document.getElementById(id)?.style.display !== 'none');

it('opens the side bar in its mode and closes it on every way out', async () => {
  // The back button leads to "featureInfo" by a trigger that connectModes adds itself, the other
  // subject by the trigger in the controls above.
  for (const way of [backButton, sideBarClose]) {
    await modes.mapModeController.setMode('sideBar');
    expect(isSideBarShown).toBe(true);
    way.next();
    await vi.waitFor(() => expect(isSideBarShown).toBe(false));
  }
  await modes.mapModeController.setMode('sideBar');
  lifetime.end();
  backButton.next();
  // Gives a reaction that should not come the time to show itself before the flag is read.
  await new Promise((resolve) => setTimeout(resolve));
  expect(isSideBarShown).toBe(true);
});

it('takes the map buttons and what is open away with the map, and brings them back', async () => {
  await modes.mapModeController.setMode('sideBar');
  await modes.applicationModeController.setMode('legend');
  // No control lists "legend", so entering it only switches off what belongs to "map". The map's
  // submode level is part of that and remembers "sideBar", which brings the bar back later.
  expect([isSideBarShown, shownButtons()]).toEqual([false, []]);
  await modes.applicationModeController.setMode('map');
  expect([isSideBarShown, shownButtons()]).toEqual([true, buttons]);
});

it('fails when the configured start mode does not exist', async () => {
  const getModelByAlias = () => Promise.reject(new Error('Asset with provided id was not found (x).'));
  await expect(createModes({ modelManager: { getModelByAlias } })).rejects.toThrow('was not found');
});

it('leaves the app on a second press of the back button, when nothing is open', async () => {
  const log: string[] = [];
  createBackButtonExit({
    modes,
    backButtonEventStream: backButton,
    shell: {
      platform: { appExitHandler: () => log.push('exit') },
      i18nAppControlsTranslator: { getTranslation: (_group, key) => key },
      dialogController: { showAlert: () => log.push('warn'), hideAlertById: () => log.push('hide') },
    },
    lifetime,
  });
  // Each number is the time that passes after one press. The log starts empty on each call, but a
  // warning still open carries over to the next.
  const press = async (...delays: number[]) => {
    log.length = 0;
    for (const delay of delays) {
      backButton.next();
      await vi.advanceTimersByTimeAsync(delay);
    }
    return log.join(' ');
  };
  vi.useFakeTimers();
  // Lets the mode streams deliver their first names; a press before that would be dropped.
  await vi.advanceTimersByTimeAsync(0);
  expect(await press(2000, 0)).toBe('warn hide exit');
  // The timer of the first warning went with it.
  expect(await press(2999)).toBe('warn');
  // The warning from the call before is 2999 ms old and still open, so the first press exits. The
  // second one warns anew, and its dialog goes after 3000 of the 3500 ms.
  expect(await press(3500, 3500)).toBe('hide exit warn hide');

  await modes.mapModeController.setMode('sideBar');
  // The press is judged by the modes before it, so it closes the side bar and does not warn as
  // well.
  expect(await press(10)).toBe('');
  expect(isSideBarShown).toBe(false);
  expect(await press(0)).toBe('warn');
});
