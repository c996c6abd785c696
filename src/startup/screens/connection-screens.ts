import { observableWithDefault } from '../../view/kit';
import { SimpleViewModel } from '../../view/templates';
import { CoveringViewModel, logoTemplate } from './screen';

const connectionErrorText = `
<h1 data-bind="i18nAppControlsText: ['ConnectionError', 'Unable to connect']"></h1>
<p data-bind="i18nAppControlsText: ['ConnectionError', 'Connection to the server cannot be established. Please contact your administrator.']"></p>`;

const connectionErrorTemplate = `
${logoTemplate}
<div class="connection-error" role="alert">${connectionErrorText}</div>`;

/** Takes the place of every message where the deployment skips the sign-in; nothing hides it again. */
export const createConnectionErrorViewModel = (): SimpleViewModel =>
  new SimpleViewModel(connectionErrorTemplate);

export const changeConfigurationTemplate = `
${logoTemplate}
<div class="connection-error" role="alert" data-bind="visible: errorOccurs">${connectionErrorText}</div>
<button type="button" class="primary-button" data-bind="visible: isMapButtonVisible, click: hide,
  i18nControlsText: ['Bootstrap.Mobile.Common', 'Back to the map']"></button>
<button type="button" class="way-back" data-bind="visible: errorOccurs, click: goBack">
  <span class="icon-arrow-back"></span>
  <span data-bind="i18nControlsText: ['Bootstrap.Mobile.Common', 'Back']"></span>
</button>`;

/** Lies over the map while another configuration is asked for. */
export class ChangeConfigurationViewModel extends CoveringViewModel<{ back: undefined }> {
  readonly isMapButtonVisible = observableWithDefault(false);

  readonly show = (): void => this.reveal();

  /** Where "Back" leads away from a map that still runs, the map has a button of its own. */
  readonly showError = (isMapButtonVisible: boolean): void => {
    this.errorOccurs(true);
    this.isMapButtonVisible(isMapButtonVisible);
  };

  readonly goBack = (): void => void this.announce('back', undefined);
}

const loaderTemplate = `
<div class="bounceLoader" role="status" aria-label="Loading" data-bind="css: { animate: isVisible }">
  <span class="bounceFirst"></span><span class="bounceSecond"></span><span class="bounceThird"></span>
</div>`;

/** The loading indicator of the full-screen mask. It moves only while it is shown. */
export const createLoader = (): SimpleViewModel => new SimpleViewModel(loaderTemplate);
