/*
 * Builds the screen on which the user picks a unit system for measurements, and ties it to the
 * map's sub-modes. createSettings makes the view model, keeps the chosen unit in local storage and
 * returns the side bar row, the mode and the triggers that enter and leave it. The unit travels in
 * a circle: show reads it from storage into an observable, a change of the observable is announced
 * as an event, and the event's listener writes it back. Asking to leave and leaving are separate
 * steps: close announces, hide takes the screen away.
 */
import './bar.css';
import './settings.css';
import { merge, Subject } from 'rxjs';
import type { Control } from '../interaction/control';
import { ModeController } from '../interaction/modes/mode-controllers';
import type { Translator } from '../kernel/contracts';
import { eventStream } from '../kernel/events';
import type { Lifetime } from '../kernel/lifetime';
import { ko } from '../view/kit';
import { coverSiblings, escapeStream, pageElement } from '../view/page-element';
import { WebgisBindingPlugin } from '../view/templates';
import { createSideBarButton } from './side-bar-button';

const settingsTemplate = `
<div class="settings-container" role="dialog" aria-modal="true" aria-labelledby="settings-title" tabindex="-1" data-bind="visible: isVisible">
  <div class="settings-topbar bar">
    <button type="button" class="topbar-button topbar-button-left plain-button" data-bind="click: close, attr: { 'aria-label': text('Common', 'Back') }"><span class="icon-arrow-back"></span></button>
    <h1 id="settings-title" class="topbar-text bar-element" data-bind="text: text('Settings', 'Settings')"></h1>
    <button type="button" class="topbar-button topbar-button-right plain-button" data-bind="click: close, attr: { 'aria-label': text('Common', 'Back to the map') }"><span class="icon-map"></span></button>
  </div>
  <div class="settings-item">
    <label class="settings-item-label" for="measure-system-unit-dropdown" data-bind="text: text('Settings', 'Measurement system unit'), singletap: measureSystemUnitClicked"></label>
    <select id="measure-system-unit-dropdown" class="settings-item-dropdown" data-bind="options: availableMeasurementSystemUnits, value: selectedMeasureUnit"></select>
  </div>
</div>`;

export interface SettingsEvents {
  'measurement-system-unit-changed': string;
  close: undefined;
}

export class SettingsViewModel extends WebgisBindingPlugin<SettingsEvents> {
  readonly isVisible = ko.observable(false);
  readonly selectedMeasureUnit: ko.Observable<string>;

  constructor(
    readonly availableMeasurementSystemUnits: readonly [string, ...string[]],
    private readonly unitProvider: { getCurrentMeasurementSystemUnit(): string | null },
    private readonly i18n: Translator,
    private readonly element: HTMLElement,
  ) {
    super();
    this.selectedMeasureUnit = ko.observable(availableMeasurementSystemUnits[0]);
    this.__addTemplateToElement(settingsTemplate, element);
    ko.applyBindings(this, element);
    // Subscribed last, so that binding the list and its first value announces nothing: otherwise
    // 'metric' could overwrite a stored unit before show has read it.
    this.selectedMeasureUnit.subscribe((unit) => this.announce('measurement-system-unit-changed', unit));
  }

  /** Where nothing usable is stored, the unit that shows is announced, and so stored. */
  readonly show = (): void => {
    const stored = this.unitProvider.getCurrentMeasurementSystemUnit();
    const unit = this.availableMeasurementSystemUnits.find((name) => name === stored);
    // An observable that is given the value it already has notifies no one, so the notification is
    // forced. With nothing stored, find yields undefined and 'metric', the first unit, is
    // announced and stored. With 'imperial' stored, the observable changes and the same unit is
    // written back.
    if (unit === undefined) this.selectedMeasureUnit.valueHasMutated();
    else this.selectedMeasureUnit(unit);
    // Has to precede the focus call below, since an element that is not displayed cannot take the
    // focus.
    this.isVisible(true);
    coverSiblings(this.element, true);
    this.element.querySelector<HTMLElement>('.settings-container')?.focus();
  };

  readonly hide = (): void => {
    this.isVisible(false);
    coverSiblings(this.element, false);
  };

  /**
   * Leaves the screen up: createSettings turns the event into a trigger for featureInfo, as it
   * does with Escape.
   */
  readonly close = (): void => void this.announce('close', undefined);

  /** A web view that cannot open the list still gives it the focus, as for any label. */
  readonly measureSystemUnitClicked = (): void => {
    // showPicker throws where the browser refuses it, for example without a recent tap, and
    // calling it throws too where it does not exist.
    try {
      this.element.querySelector('select')?.showPicker();
    } catch (error) {
      this.logger.debug('The list of units did not open', error);
    }
  };

  /**
   * For example, text('Common', 'Back') asks for 'Back' in 'Bootstrap.Mobile.Common'.
   */
  protected readonly text = (group: string, key: string): string =>
    this.i18n.getTranslation(`Bootstrap.Mobile.${group}`, key);
}

export interface SettingsInputs {
  readonly shell: {
    readonly platform: { readonly localStorage: Pick<Storage, 'getItem' | 'setItem'> };
    readonly i18nControlsTranslator: Translator;
  };
  readonly lifetime: Lifetime;
}

const unitKey = 'measurementSystemUnit';

/** The settings, which are kept on the device: their row in the side bar, their screen and the map's sub-mode. */
export function createSettings({ shell: { platform, i18nControlsTranslator }, lifetime }: SettingsInputs) {
  const element = pageElement('settings-view');
  const settingsViewModel = new SettingsViewModel(
    ['metric', 'imperial', 'US customary'],
    { getCurrentMeasurementSystemUnit: () => platform.localStorage.getItem(unitKey) },
    i18nControlsTranslator,
    element,
  );
  // Must be in place before the first show, which may announce a unit at once.
  lifetime.on(settingsViewModel, 'measurement-system-unit-changed', (_event, unit) =>
    platform.localStorage.setItem(unitKey, unit),
  );

  // A plain Subject replays nothing: a tap before anyone has subscribed is lost.
  const opened = new Subject<void>();
  const settingsButton = createSideBarButton(
    i18nControlsTranslator.getTranslation('Bootstrap.Mobile.SideBar', 'Settings'),
    i18nControlsTranslator.getTranslation('Bootstrap.Mobile.SideBar', 'Tap here to change preferences'),
    { getType: () => 'glyph', getUnicode: () => '\uE91B' },
    () => opened.next(),
  );
  const closed = merge(eventStream(settingsViewModel, 'close'), escapeStream(element));
  return {
    sideBarPlugins: [settingsButton],
    mapSubmodes: { settings: [new ModeController([settingsViewModel])] },
    triggers: { mapSubmodes: { settings: [opened], featureInfo: [closed] } },
  } as const satisfies Control;
}
