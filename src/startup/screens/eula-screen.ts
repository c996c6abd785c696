/*
 * Shows the end-user agreement and announces the user's answer as an event. The constructor
 * fetches the text once and settles from it whether the screen starts in its error state; the
 * template follows errorOccurs, which swaps the text and the accept button for the message. Button
 * clicks end in acceptEula or rejectEula, which announce without a payload and leave hiding the
 * screen to whoever listens.
 */
import './eula-screen.css';
import { checkIfIsObjectWithMethods } from '../../kernel/checks';
import type { Translator } from '../../kernel/contracts';
import { observableWithDefault } from '../../view/kit';
import { WebgisBindingPlugin } from '../../view/templates';
import type { EulaProvider } from '../eula';

export const eulaTemplate = `
<div id="vantorelLogo" class="vantorel-logo"></div>
<p class="error-message" role="alert" data-bind="visible: errorOccurs, text: errorMessage"></p>
<div id="eulaText" class="eula-text" tabindex="0" data-bind="html: eulaText, hidden: errorOccurs"></div>
<div id="footer" class="eula-footer">
  <div class="eula-choice" data-bind="visible: isRejectButtonVisible">
    <button type="button" class="icon-button" data-bind="click: rejectEula, attr: { 'aria-label': rejectButtonText }">
      <span class="icon-reject"></span>
    </button>
    <span aria-hidden="true" data-bind="text: rejectButtonText"></span>
  </div>
  <div class="eula-choice accept" data-bind="hidden: errorOccurs">
    <span aria-hidden="true" data-bind="text: acceptButtonText"></span>
    <button type="button" class="icon-button primary-button" data-bind="click: acceptEula, attr: { 'aria-label': acceptButtonText }">
      <span class="icon-accept"></span>
    </button>
  </div>
</div>`;

interface EulaEvents {
  readonly 'on-eula-accepted': undefined;
  readonly 'on-eula-rejected': undefined;
}

/** The screen that shows the agreement and tells what the user decides. */
export class EulaViewModel extends WebgisBindingPlugin<EulaEvents> {
  readonly isVisible = observableWithDefault(false);
  readonly errorOccurs = observableWithDefault(false);
  readonly errorMessage: string;
  readonly eulaText: string;
  readonly acceptButtonText: string;
  readonly rejectButtonText: string;
  /** Only an Android app may end itself, so only there is something to reject with. */
  readonly isRejectButtonVisible: boolean;

  /**
   * The argument checks stand before super(), so a wrong i18n or eulaProvider fails before the
   * base class has set anything up.
   */
  constructor(i18n: Translator, eulaProvider: EulaProvider, platformProvider: { getPlatform(): string }) {
    checkIfIsObjectWithMethods('i18n', i18n, ['getTranslation']);
    checkIfIsObjectWithMethods('eulaProvider', eulaProvider, ['getEula']);
    super();
    const { text } = eulaProvider.getEula();
    // For a text that is missing, the translator answers its key.
    this.eulaText = typeof text === 'string' && text !== 'text' ? text : '';
    // An empty text counts as an error: if the provider answers 'text' or undefined, eulaText is
    // '' and there is nothing to accept from the first display on.
    this.errorOccurs(this.eulaText === '');
    this.errorMessage = i18n.getTranslation(
      'Bootstrap.Mobile.Common',
      'The end-user agreement cannot be read. Please start the application again or contact your administrator.',
    );
    this.acceptButtonText = i18n.getTranslation('Bootstrap.Mobile.Common', 'Accept');
    this.rejectButtonText = i18n.getTranslation('Bootstrap.Mobile.Common', 'Reject');
    this.isRejectButtonVisible = platformProvider.getPlatform() === 'android';
  }

  readonly show = (): void => this.isVisible(true);
  /**
   * Changes the visibility alone: errorOccurs keeps its value, so a screen that failed still has
   * its message when it is shown again.
   */
  readonly hide = (): void => this.isVisible(false);

  /** Nobody can accept what cannot be read. */
  readonly showError = (): void => {
    this.errorOccurs(true);
    this.show();
  };

  readonly acceptEula = (): void => void this.announce('on-eula-accepted', undefined);
  readonly rejectEula = (): void => void this.announce('on-eula-rejected', undefined);

  override addTemplateToElement(template: string, element: Element): void {
    super.addTemplateToElement(template, element);
    // The listener sits on the host element, so it also serves links that the html binding puts
    // in. Adding the same function twice to one element registers it once.
    element.addEventListener('click', openInNewWindow);
  }
}

/** Not every shell opens a link's new window by itself, and the agreement must stay where it is. */
function openInNewWindow(event: Event): void {
  // closest() also finds the link when the click hits an element inside it, such as bold text.
  // Links like 'mailto:' or '#part' don't match and keep the browser's own behaviour.
  const link = (event.target as Element).closest('a[href^="http"]');
  if (link === null) return;
  event.preventDefault();
  window.open((link as HTMLAnchorElement).href, '_blank', 'noopener');
}
