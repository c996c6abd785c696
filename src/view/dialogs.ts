/*
 * Puts alerts and confirm dialogs into a container by parsing a template and binding a view model
 * to it. Each alert has its own lifetime, a child of the controller's, and ending it is the one
 * way an alert goes: its close button, its timer and the hiding methods all do that. Hiding by id
 * may have to wait for a minimum time, tracked by a flag that all alerts share. Questions pass
 * through a lock and answer with a promise.
 */
import { checkIfIsDomElement, checkIfIsNonEmptyString, isAbsent } from '../kernel/checks';
import { IdGen } from '../kernel/ids';
import type { Lifetime } from '../kernel/lifetime';
import { PromiseLocker } from '../kernel/locks';
import { ko } from './kit';
import { parseTemplate } from './markup';

/**
 * The class attribute is set as a whole, so it must come before the css binding, which adds its
 * class to it. Id and type go through bindings, not into the markup, so quotes in them stay inside
 * the attribute.
 */
const alertTemplate = `
<div class="alert-container">
  <div role="alert" data-bind="attr: { id: id, class: 'alert alert-' + type }, css: { 'alert-dismissible': isDismissible }">
    <!-- ko if: isDismissible -->
    <button type="button" class="close" aria-label="Close" data-bind="click: close">&times;</button>
    <!-- /ko -->
    <!-- ko if: title -->
    <strong><span data-bind="html: title"></span>:</strong>
    <!-- /ko -->
    <span data-bind="html: message"></span>
  </div>
</div>`;

/**
 * Both buttons submit the form, which closes the dialog and leaves the pressed button's value as
 * its return value.
 */
const confirmTemplate = `
<div class="confirm-dialog-container">
  <dialog id="confirm-dialog" class="modal modal-small" closedby="none" aria-labelledby="myModalLabel" aria-describedby="confirm-dialog-message">
    <form method="dialog">
      <!-- ko if: title -->
      <div class="modal-header"><h2 id="myModalLabel" class="modal-title" data-bind="html: title"></h2></div>
      <!-- /ko -->
      <div class="modal-body"><p id="confirm-dialog-message" data-bind="html: message"></p></div>
      <div class="modal-footer">
        <button id="confirm-cancel-button" class="modal-footer-button cancel left" value="cancel" aria-label="Cancel">
          <span class="icon-reject"></span>
        </button>
        <button id="confirm-accept-button" class="modal-footer-button accept right" value="accept" aria-label="Accept">
          <span class="icon-accept"></span>
        </button>
      </div>
    </form>
  </dialog>
</div>`;

/**
 * The last member admits other texts while editors still suggest the three named ones.
 */
export type AlertType = 'info' | 'warning' | 'danger' | (string & {});

const closePollInterval = 100;

/**
 * Shows alerts and asks yes-or-no questions. Messages and titles may carry markup, which is cleaned; a text that
 * comes from a service or an error is escaped by its caller.
 */
export class DialogController {
  /**
   * By alert id. An entry is removed by the clean-up of its own lifetime.
   */
  private readonly displayedAlerts = new Map<string, Lifetime>();
  /** The waits of alerts that shall go once they have been read. */
  private readonly leavings = new Map<string, Lifetime>();
  /**
   * From the latest call that showed an alert, even if that call added none; it limits how long a
   * removal waits.
   */
  private minVisibilityTime: number | null | undefined;
  /** One flag for all alerts: the first minimum that has passed lets every waiting one go. */
  private canClose = true;
  private readonly confirmLock = new PromiseLocker('DialogController');

  constructor(
    private readonly alertTemplateString: string,
    private readonly confirmTemplateString: string,
    private readonly dialogContainer: Element,
    private readonly lifetime: Lifetime,
  ) {
    checkIfIsNonEmptyString('alertTemplateString', alertTemplateString);
    checkIfIsNonEmptyString('confirmTemplateString', confirmTemplateString);
    checkIfIsDomElement('dialogContainer', dialogContainer);
  }

  /** Shows an alert, or keeps the one with the same id on the screen. Times are in milliseconds. */
  readonly showAlert = (
    message: string,
    title?: string | null,
    id?: string | null,
    type?: AlertType | null,
    isDismissible?: boolean | null,
    autoHideDelay?: number | null,
    minVisibilityTime?: number | null,
  ): void => {
    const alertId = id ?? IdGen();
    this.minVisibilityTime = minVisibilityTime;
    // Comes before the check for a shown alert, so that showing it again also calls off its
    // pending removal.
    this.leavings.get(alertId)?.end();
    // The alert on the screen keeps its message, its buttons and its timers.
    if (this.displayedAlerts.has(alertId)) return;

    const alert = this.lifetime.child();
    const element = this.append(this.alertTemplateString, {
      message,
      title,
      id: alertId,
      type: type ?? 'info',
      isDismissible: isDismissible ?? true,
      close: () => alert.end(),
    });
    this.displayedAlerts.set(alertId, alert);
    alert.add(() => {
      this.displayedAlerts.delete(alertId);
      ko.removeNode(element);
    });
    if (minVisibilityTime && minVisibilityTime > 0) {
      this.canClose = false;
      // Runs on the controller's lifetime: if it ended with the alert, closing that alert early
      // would leave the flag down for the others.
      this.lifetime.timeout(() => {
        this.canClose = true;
      }, minVisibilityTime);
    }
    // Doesn't look at the minimum time: with a delay of 300 and a minimum of 1000 the alert goes
    // after 300 ms.
    if (!isAbsent(autoHideDelay)) alert.timeout(() => alert.end(), autoHideDelay);
  };

  /** Removes the alert as soon as it has been visible long enough to be read. */
  readonly hideAlertById = (id: string): void => {
    checkIfIsNonEmptyString('id', id);
    const alert = this.displayedAlerts.get(id);
    if (alert === undefined) return;
    if (this.canClose) {
      alert.end();
      return;
    }
    // A second request keeps the first wait and its limit.
    if (this.leavings.has(id)) return;
    // A child of the alert, so that the polling stops when the alert goes by another way.
    const leaving = alert.child();
    this.leavings.set(id, leaving);
    leaving.add(() => this.leavings.delete(id));
    leaving.interval(() => {
      if (this.canClose) alert.end();
    }, closePollInterval);
    // Later alerts can lower the flag again and again, so the wait has a limit: twice the latest
    // minimum, 2000 ms for 1000.
    leaving.timeout(() => alert.end(), 2 * (this.minVisibilityTime ?? 0));
  };

  readonly hideAllAlerts = (): void => {
    // Each end deletes its entry from the map, so the loop runs over a copy. Minimum times are not
    // observed here.
    for (const alert of [...this.displayedAlerts.values()]) alert.end();
  };

  /** Answers whether the user accepted. A question waits until the one before it is answered. */
  readonly showConfirm = this.confirmLock.liftToLocked(
    (message: string, title?: string | null): Promise<boolean> =>
      new Promise((resolve) => {
        const element = this.append(this.confirmTemplateString, { message, title });
        const dialog = element.querySelector('dialog')!;
        // Escape raises this event; stopping it leaves the two buttons as the ways to answer.
        dialog.addEventListener('cancel', (event) => event.preventDefault());
        dialog.addEventListener('close', () => {
          // Removed before the promise settles, so the ids in the template are free when the next
          // question appears.
          ko.removeNode(element);
          resolve(dialog.returnValue === 'accept');
        });
        dialog.showModal();
      }),
  );

  /**
   * Uses only the template's first element, and returns it so that the caller can remove it with
   * its bindings.
   */
  private append(template: string, viewModel: object): Element {
    const element = parseTemplate(template).firstElementChild!;
    this.dialogContainer.append(element);
    ko.applyBindings(viewModel, element);
    return element;
  }
}

export const createDialogController = (dialogContainer: Element, lifetime: Lifetime): DialogController =>
  new DialogController(alertTemplate, confirmTemplate, dialogContainer, lifetime);
