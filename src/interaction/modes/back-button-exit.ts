/*
 * Lets the back button leave the app in two steps. The states of two mode levels are combined, and
 * only presses made while both are at rest reach the subscriber. Its one piece of state is the
 * lifetime of the warning on screen: without one a press warns, with one it exits. Ending that
 * lifetime hides the dialog and clears the state, whether the timer or a press ends it.
 */
import { combineLatest, filter, type Observable, withLatestFrom } from 'rxjs';
import type { Translator } from '../../kernel/contracts';
import type { Lifetime } from '../../kernel/lifetime';
import type { DialogController } from '../../view/dialogs';
import type { Modes } from './map-modes';
import { CreateModeStateStream } from './mode-streams';

export interface BackButtonExitInputs {
  readonly modes: Modes;
  readonly shell: {
    readonly platform: { readonly appExitHandler: () => unknown };
    readonly i18nAppControlsTranslator: Translator;
    readonly dialogController: Pick<DialogController, 'showAlert' | 'hideAlertById'>;
  };
  readonly backButtonEventStream: Observable<unknown>;
  readonly lifetime: Lifetime;
}

const warningId = 'exit-app-warning-dialog';
const warningTime = 3000;

/** When nothing is open that the back button could close, a first press warns and a second one leaves the app. */
export function createBackButtonExit({
  modes: { activeFeatureInfoSubmodeHandle, activeMapSubmodeHandle },
  shell: { platform, i18nAppControlsTranslator, dialogController },
  backButtonEventStream,
  lifetime,
}: BackButtonExitInputs): void {
  // Has no value until both levels have told their mode; withLatestFrom drops the presses that
  // come before that.
  const isNothingOpen = combineLatest([
    CreateModeStateStream(activeMapSubmodeHandle, 'featureInfo'),
    CreateModeStateStream(activeFeatureInfoSubmodeHandle, 'none'),
  ]);
  // The modes as they were before this press, which may itself be closing something.
  const exitPresses = backButtonEventStream.pipe(
    withLatestFrom(isNothingOpen),
    filter(([, states]) => states.every(Boolean)),
  );

  let warning: Lifetime | undefined;
  const warn = () => {
    dialogController.showAlert(
      i18nAppControlsTranslator.getTranslation('ExitApp', 'Press back button again to quit the application'),
      i18nAppControlsTranslator.getTranslation('Common', 'Warning'),
      warningId,
      'warning',
      false,
    );
    warning = lifetime.child();
    warning.add(() => {
      warning = undefined;
      dialogController.hideAlertById(warningId);
    });
    warning.timeout(() => warning?.end(), warningTime);
  };
  lifetime.subscribe(exitPresses, () => {
    if (warning === undefined) {
      warn();
    } else {
      // Ended before the exit handler runs, so the dialog is gone and the state is clear. Should
      // the app stay open, the next press warns again.
      warning.end();
      platform.appExitHandler();
    }
  });
}
