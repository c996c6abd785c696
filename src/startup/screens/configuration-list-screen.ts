/*
 * Lets the user pick one of several configurations. The caller passes the entries to show, the
 * template draws a button for each, and a click leaves the screen as an event; loading the choice
 * is left to whoever listens.
 */
import { observableWithDefault } from '../../view/kit';
import type { ConfigurationListEntryModel } from '../service/configuration-service';
import { errorLineTemplate, logoTemplate, StartUpScreenViewModel } from './screen';

export const configurationListTemplate = `
${logoTemplate}
<h1 tabindex="-1" data-bind="i18nControlsText: ['Bootstrap.Mobile.ConfigurationList', 'Choose configuration']"></h1>
${errorLineTemplate('configuration-list-error')}
<ul class="choice-list" aria-describedby="configuration-list-error"
  data-bind="foreach: configurationEntries, visible: configurationEntries().length, css: { 'has-error': errorOccurs }">
  <li><button type="button" data-bind="text: getName(), click: $parent.selectConfiguration"></button></li>
</ul>
<button type="button" class="way-back" data-bind="click: goBack">
  <span class="icon-arrow-back"></span>
  <span data-bind="i18nControlsText: ['Bootstrap.Mobile.Common', 'Back']"></span>
</button>`;

interface ConfigurationListEvents {
  readonly back: undefined;
  readonly 'select-configuration': ConfigurationListEntryModel;
}

export class ConfigurationListViewModel extends StartUpScreenViewModel<ConfigurationListEvents> {
  /**
   * The empty default hides the list in the template, and the inherited hide returns to it, so no
   * entries of a former user remain.
   */
  readonly configurationEntries = observableWithDefault<readonly ConfigurationListEntryModel[]>([]);

  readonly show = (entries: readonly ConfigurationListEntryModel[]): void => {
    this.configurationEntries(entries);
    this.reveal();
  };

  /**
   * Knockout passes the clicked entry as the first argument. An error from an earlier choice is
   * cleared before listeners hear of the new one, so an error they show stays visible.
   */
  readonly selectConfiguration = (entry: ConfigurationListEntryModel): void => {
    this.errorOccurs(false);
    this.announce('select-configuration', entry);
  };

  readonly goBack = (): void => void this.announce('back', undefined);
}
