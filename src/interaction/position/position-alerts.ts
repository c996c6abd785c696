/*
 * Tells the user how the search for a position goes, through alerts with fixed ids. Showing
 * translates the texts of a table entry and hands them to the dialog controller, and hiding needs
 * only the entry's id. Both share the lifetime: its end hides all three alerts and turns later
 * calls of show into no-ops.
 */
import type { Translator } from '../../kernel/contracts';
import type { Lifetime } from '../../kernel/lifetime';
import type { DialogController } from '../../view/dialogs';

export interface PositionAlertInputs {
  readonly shell: {
    readonly dialogController: Pick<DialogController, 'showAlert' | 'hideAlertById'>;
    readonly i18nControlsTranslator: Translator;
  };
  readonly lifetime: Lifetime;
}

interface Alert {
  readonly id: string;
  readonly type: string;
  readonly title: string;
  readonly text: string;
  readonly minVisibilityTime?: number;
}

/**
 * Checked with satisfies instead of an annotation, so the keys stay literal and AlertName accepts
 * just these three.
 */
const alerts = {
  acquiring: {
    id: 'locate-me-info-alert',
    type: 'info',
    title: 'Info',
    text: 'Acquiring location.',
    minVisibilityTime: 1000,
  },
  unavailable: {
    id: 'locate-me-error-alert',
    type: 'danger',
    title: 'Error',
    text: 'Location unavailable, please check your location settings.',
  },
  outside: {
    id: 'locate-me-outside-alert',
    type: 'warning',
    title: 'Warning',
    text: 'Your location is outside the area of this map.',
  },
} satisfies Record<string, Alert>;

type AlertName = keyof typeof alerts;
export type PositionAlerts = ReturnType<typeof createPositionAlerts>;

/** What the user is told about the position. Each shows once at a time, and none outlasts its map. */
export function createPositionAlerts({ shell, lifetime }: PositionAlertInputs) {
  const { dialogController, i18nControlsTranslator: i18n } = shell;
  const hide = (...names: AlertName[]): void => {
    for (const name of names) dialogController.hideAlertById(alerts[name].id);
  };
  const show = (name: AlertName): void => {
    // The hiding at the lifetime's end has already run by now, so an alert shown later would stay.
    if (lifetime.hasEnded) return;
    // Widened to Alert because only one entry has a minVisibilityTime; for the others it is
    // undefined.
    const { id, type, title, text, minVisibilityTime }: Alert = alerts[name];
    const message = i18n.getTranslation('Bootstrap.Mobile.LocateMe', text);
    const caption = i18n.getTranslation('Bootstrap.Mobile.Common', title);
    dialogController.showAlert(message, caption, id, type, true, null, minVisibilityTime);
  };
  lifetime.add(() => hide('acquiring', 'unavailable', 'outside'));
  return { show, hide };
}
