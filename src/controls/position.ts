/*
 * Builds the floating position button with its menu and connects it to the work of locating,
 * recentering and tracking. Three levels of modes share the task: positionMode runs the work,
 * buttonMode opens and closes the menu, and closedLook holds the look of the closed button. Clicks
 * pass through choose and want to positionMode, whose controllers then set closedLook; the end of
 * a piece of work comes back through want as 'none'. Both closedLook and buttonMode get their
 * first mode before the control is returned.
 */
import './position.css';
import { filter, merge, Subject } from 'rxjs';
import type { Control, ControlInputs } from '../interaction/control';
import {
  DrawingLegendEntryModelFactory,
  FeatureSetEditorFactory,
} from '../interaction/drawing/temporary-layers';
import { DomElementsModeController, ModeController } from '../interaction/modes/mode-controllers';
import { ModeStreamOrchestrator } from '../interaction/modes/mode-streams';
import {
  type Activatable,
  ApplicationModeController,
  type Mode,
  ModeControllerManager,
  type ModeControllerMap,
  SubmodeController,
} from '../interaction/modes/modes';
import { LocateMeIndicatorController } from '../interaction/position/indicator';
import { createPositionAlerts } from '../interaction/position/position-alerts';
import {
  LocateMe,
  PositionRecenteringModeController,
  PositionTrackingModeController,
} from '../interaction/position/position-modes';
import { eventStream } from '../kernel/events';
import { ActiveModelHandle } from '../kernel/handles';
import type { Lifetime } from '../kernel/lifetime';
import { getLogger, logFailure } from '../kernel/logging';
import { escapeStream, pageElement } from '../view/page-element';
import {
  ActionButtonViewModel,
  FloatingActionButtonViewModel,
  ToggleActionButtonViewModel,
} from './floating-action-button';

type Action = 'locateMe' | 'recenter' | 'trackMe';

const logger = getLogger('Position');

/**
 * The position button. A tap repeats what was chosen last, a long press offers all three. Its look follows the
 * position's mode, not the taps, so it is right however a mode ends.
 */
export async function createPosition(inputs: ControlInputs): Promise<Control> {
  const { shell, claimBackButton, lifetime } = inputs;
  const element = pageElement('position-floating-action-button');
  const text = (key: string) => shell.i18nControlsTranslator.getTranslation('Bootstrap.Mobile.LocateMe', key);
  const toggle = (tooltip: string, name: string) =>
    new ToggleActionButtonViewModel(text(tooltip), [toggleClass(name, true)], [toggleClass(name, false)]);
  const items = {
    locateMe: new ActionButtonViewModel(text('Locate'), ['locateme-action-button']),
    recenter: toggle('Recenter', 'recenter'),
    trackMe: toggle('Track', 'trackMe'),
  };
  const button = new FloatingActionButtonViewModel(Object.values(items), []);
  button.render(element);
  button.show();

  // Has no deactivate, since the next look overwrites all three values. Leaving isPressed out
  // clears the pressed state that a toggle's look has set.
  const look = (className: string, label: string, isPressed?: boolean): Activatable[] => [
    {
      activate() {
        button.setClassNames([className]);
        button.label(label);
        button.isPressed(isPressed);
      },
    },
  ];
  const closedLook = createLevel(SubmodeController, lifetime, {
    locateMe: look('locateme-floating-action-button', items.locateMe.tooltip),
    trackMeActive: look(toggleClass('trackMe', true), items.trackMe.tooltip, true),
    trackMeInactive: look(toggleClass('trackMe', false), items.trackMe.tooltip, false),
    recenterActive: look(toggleClass('recenter', true), items.recenter.tooltip, true),
    recenterInactive: look(toggleClass('recenter', false), items.recenter.tooltip, false),
  });
  // Carries the back button's callback into the streams that collapse the menu, which are put
  // together further down.
  const dismissed = new Subject<void>();
  // closedLook is one of the controllers of 'collapse' because its looks belong to the closed
  // button; the open one has a look of its own.
  const buttonMode = createLevel(ApplicationModeController, lifetime, {
    collapse: [
      new DomElementsModeController([pageElement('right-container')]),
      { activate: button.collapse },
      closedLook,
    ],
    expand: [
      { activate: button.expand },
      ...look('reject-floating-action-button', text('Close')),
      claimBackButton(() => dismissed.next()),
    ],
  });

  const work = createPositionModes(inputs);
  // For the two actions that last until they are ended. Deactivating sets the inactive look of the
  // same action, so the button still shows what the next tap will start.
  const following = (action: 'recenter' | 'trackMe'): Activatable[] => [
    work[action],
    items[action],
    {
      activate: () => closedLook.setMode(`${action}Active`),
      deactivate: () => closedLook.setMode(`${action}Inactive`),
    },
  ];
  // Marks the button as busy for as long as the locateMe mode is active.
  const busy: Activatable = {
    activate: () => element.setAttribute('aria-busy', 'true'),
    deactivate: () => element.removeAttribute('aria-busy'),
  };
  const positionMode = createLevel(ApplicationModeController, lifetime, {
    locateMe: [work.locateMe, busy, { activate: () => closedLook.setMode('locateMe') }],
    recenter: following('recenter'),
    trackMe: following('trackMe'),
  });

  // What was asked for last counts, even where the level is still on its way there.
  let wanted: Action | 'none' = 'none';
  // Stays as it is when a mode ends, so that a tap can start the same action again.
  let lastAction: Action = 'locateMe';
  const want = (mode: Action | 'none'): void => {
    // Set before the mode changes, so that an end reported meanwhile is compared with the new
    // wish.
    wanted = mode;
    positionMode.setMode(mode).catch(logFailure(logger, `Setting the mode "${mode}"`));
  };
  const choose = (action: Action): void => {
    lastAction = action;
    // Choosing what is already wanted turns it off: with trackMe on, a tap gives 'none', and the
    // next tap trackMe again. locateMe is exempt, so another tap asks for the position once more.
    want(action === wanted && action !== 'locateMe' ? 'none' : action);
  };
  for (const action of Object.keys(items) as Action[]) {
    lifetime.on(items[action], 'click', () => choose(action));
    for (const end of ['finished', 'error'] as const) {
      // An end counts only for the action still wanted. If recenter has replaced trackMe, a late
      // 'finished' of trackMe must not switch recenter off.
      lifetime.on(work[action], end, () => action === wanted && want('none'));
    }
  }
  lifetime.subscribe(shell.signOutController.signOutStream, () => want('none'));
  // The same click means two things: on the closed button it repeats the last action, on the open
  // one it only closes the menu.
  const taps = (state: string) => eventStream(button, 'click').pipe(filter((tap) => tap.state === state));
  lifetime.subscribe(taps('collapsed'), () => choose(lastAction));

  // Used only to close the menu; the action itself starts from the click listeners above.
  const chosen = merge(...Object.values(items).map((item) => eventStream(item, 'click')));
  ModeStreamOrchestrator(buttonMode, 'expand', [eventStream(button, 'hold')], lifetime);
  ModeStreamOrchestrator(
    buttonMode,
    'collapse',
    [taps('expanded'), chosen, dismissed, escapeStream(element)],
    lifetime,
  );
  // Levels begin without a mode, so the closed look gets one before 'collapse' makes use of it.
  await closedLook.setMode('locateMe');
  await buttonMode.setMode('collapse');

  // Whatever opens after the menu would cover it, and lose a press of the back button to it.
  const closeMenu: Activatable = { deactivate: () => buttonMode.setMode('collapse') };
  // closeMenu acts on deactivation, so the menu closes when the map leaves its featureInfo
  // submode, or when featureInfo leaves 'none'.
  return {
    application: { map: [new ModeController([button])] },
    mapSubmodes: { featureInfo: [closeMenu] },
    featureInfoSubmodes: { none: [closeMenu] },
  };
}

/**
 * For 'trackMe' and true this gives 'active-icon-trackme-toggle-action-button'. The style sheet
 * has to use the name in lower case.
 */
const toggleClass = (name: string, isActive: boolean): string =>
  `${isActive ? 'active' : 'inactive'}-icon-${name.toLowerCase()}-toggle-action-button`;

/** A level of modes that begins without one; answers what sets its mode. */
function createLevel<C>(
  Controller: new (handle: ActiveModelHandle<Mode>) => C,
  lifetime: Lifetime,
  controllers: ModeControllerMap,
): C {
  const handle = new ActiveModelHandle<Mode>();
  // Not kept in a variable: it is linked to the returned controller through the handle they share.
  new ModeControllerManager(handle, controllers, '', lifetime);
  return new Controller(handle);
}

function createPositionModes(inputs: ControlInputs) {
  const { models, workspace, map, positionProvider, temporaryLayers, lifetime } = inputs;
  const indicatorEntry = DrawingLegendEntryModelFactory(
    models.modelManager,
    'positionIndicatorStyle',
  ).create();
  // One set of inputs for all three modes, so they share a single indicator and the same alerts.
  const modeInputs = {
    positionProvider,
    cameraPositionHandle: workspace.activeCameraPositionHandleMain,
    map,
    indicator: new LocateMeIndicatorController(new FeatureSetEditorFactory(indicatorEntry, temporaryLayers)),
    alerts: createPositionAlerts(inputs),
    lifetime,
  };
  return {
    locateMe: new LocateMe(modeInputs),
    recenter: new PositionRecenteringModeController(modeInputs),
    trackMe: new PositionTrackingModeController(modeInputs),
  };
}
