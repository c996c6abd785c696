/*
 * Asks for a service address, completes what was typed and announces it inside a user model
 * without a name; the demo is announced without an address. The owner may fill the field with
 * setConfigurationUrl before show, and can tell a failed load through the inherited showError.
 * Hiding empties the field, so an address to be offered again has to be set again.
 */
import type { Translator } from '../../kernel/contracts';
import { observableWithDefault } from '../../view/kit';
import { SimpleUserInfoModel } from '../service/user-info';
import { errorLineTemplate, logoTemplate, StartUpScreenViewModel } from './screen';

/**
 * The clear button needs its type 'button', as a button in a form submits it otherwise. It is
 * visible just while the url is not empty.
 */
export const startScreenTemplate = `
${logoTemplate}
<h1 tabindex="-1" data-bind="text: configurationServerUrlText"></h1>
${errorLineTemplate('start-screen-error')}
<form novalidate data-bind="submit: loadConfigurationFromUrl">
  <div class="labelled-field field-with-button" data-bind="css: { 'has-error': errorOccurs }">
    <input id="configuration-url" type="text" name="url" inputmode="url" enterkeyhint="go"
      autocapitalize="none" autocomplete="off" autocorrect="off" spellcheck="false" aria-describedby="start-screen-error"
      data-bind="textInput: url, hasFocus: hasFocus, attr: { placeholder: inputUrlText, 'aria-invalid': errorOccurs() }" />
    <label for="configuration-url" data-bind="text: inputUrlText"></label>
    <button type="button" class="plain-button icon-button" aria-label="Clear" data-bind="visible: url, click: clear">
      <span class="icon-clear-search"></span>
    </button>
  </div>
  <button type="submit" class="primary-button" data-bind="text: continueButtonText"></button>
</form>
<button type="button" class="plain-button way-on" data-bind="click: loadDemoConfiguration">
  <span data-bind="text: tryButtonText"></span><span class="icon"></span>
</button>`;

interface StartScreenEvents {
  readonly loadDemoConfiguration: undefined;
  /** A user without a name, at the service that was typed in. */
  readonly loadRemoteConfiguration: SimpleUserInfoModel;
}

/** Asks for the address of the configuration service. */
export class StartScreenViewModel extends StartUpScreenViewModel<StartScreenEvents> {
  readonly url = observableWithDefault('');
  readonly hasFocus = observableWithDefault(false);
  readonly configurationServerUrlText: string;
  readonly inputUrlText: string;
  readonly continueButtonText: string;
  readonly tryButtonText: string;

  constructor(i18n: Translator) {
    super();
    const translate = (key: string) => i18n.getTranslation('Bootstrap.Mobile.StartScreen', key);
    this.configurationServerUrlText = translate('Enter Configuration URL');
    this.inputUrlText = translate('Configuration URL');
    this.continueButtonText = translate('Continue');
    this.tryButtonText = translate('Skip and go to demo');
  }

  readonly show = (): void => this.reveal();
  readonly setConfigurationUrl = (address: string): void => this.url(address);

  /**
   * The clear button vanishes as soon as the url is empty, so the focus is put back into the
   * field. An error already shown stays until the next attempt.
   */
  readonly clear = (): void => {
    this.url('');
    this.hasFocus(true);
  };

  readonly loadConfigurationFromUrl = (): void => {
    this.hasFocus(false);
    this.errorOccurs(false);
    const serviceUri = toServiceUri(this.url());
    // The completed address goes into the event and not back into the field, so after a failure
    // the user still sees what was typed.
    this.announce('loadRemoteConfiguration', new SimpleUserInfoModel(undefined, serviceUri));
  };

  readonly loadDemoConfiguration = (): void => {
    this.errorOccurs(false);
    this.announce('loadDemoConfiguration', undefined);
  };
}

/** The service's paths begin with "/", so one at the end goes. A secure page can reach secure services only. */
function toServiceUri(typed: string): string {
  const address = typed.replace(/\/$/, '');
  const scheme = location.protocol === 'https:' ? 'https' : 'http';
  return /^https?:\/\//i.test(address) ? address : `${scheme}://${address}`;
}
