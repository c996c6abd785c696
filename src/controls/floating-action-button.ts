/*
 * Builds a round main button and the smaller buttons that open above it, as Knockout view models
 * bound to HTML templates. State lives in observables that the templates read, so setting one
 * redraws the button. Taps and holds are only announced as events: the state changes when a caller
 * uses methods such as `expand` or `activate`. Expanding and collapsing pass on to the plugins
 * through their optional `show` and `hide`, which is how the item buttons appear. A toggle item
 * also swaps its class names with its state.
 */
import './floating-action-button.css';
import { checkIfIsArrayOf, checkIfIsDomElement, checkIfIsNonEmptyString } from '../kernel/checks';
import { ko } from '../view/kit';
import type { View } from '../view/plugins';
import { WebgisBindingPlugin } from '../view/templates';

function joinClassNames(name: string, classNames: readonly string[]): string {
  checkIfIsArrayOf(name, classNames, checkIfIsNonEmptyString);
  return classNames.join(' ');
}

/**
 * `'' + isPressed()` matters: Knockout's `attr` binding removes an attribute whose value is
 * `false`, so off must be the text 'false'. Only `undefined` leaves `aria-pressed` out, for a
 * button that is no toggle.
 */
const mainTemplate = `
<div class="button-share-container" data-bind="css: { expanded: !isCollapsed() }">
  <button type="button" id="btn-main" class="buttons map-button" aria-haspopup="true"
    data-bind="class: classNames, press: onHold, singletap: onClick, event: { keydown: onKeyDown },
      attr: { 'aria-label': label, 'aria-expanded': isCollapsed() ? 'false' : 'true', 'aria-pressed': isPressed() === undefined ? null : '' + isPressed() }"><i class="icon"></i></button>
  <div class="button-share-items" data-bind="foreach: plugins">
    <div data-bind="webgisPlugin: $data"></div>
  </div>
</div>`;

export interface FloatingActionButtonEvents {
  /**
   * The state at the moment of the tap, before a listener has reacted: a tap on a closed button
   * says 'collapsed'.
   */
  click: { readonly state: 'collapsed' | 'expanded' };
  hold: undefined;
}

/** A round button with a column of further ones above it. It tells what the user did and changes nothing itself. */
export class FloatingActionButtonViewModel extends WebgisBindingPlugin<FloatingActionButtonEvents> {
  readonly isCollapsed = ko.observable(true);
  readonly isVisible = ko.observable(false);
  readonly classNames = ko.observable('');
  /** What its look says, for those who don't see it. */
  readonly label = ko.observable('');
  readonly isPressed = ko.observable<boolean | undefined>();

  constructor(
    protected readonly plugins: readonly View[],
    classNames: readonly string[],
  ) {
    super();
    // Must follow `super()`, since `setClassNames` is a field and exists only once the base
    // constructor has returned.
    this.setClassNames(classNames);
  }

  /**
   * The template has to be in place before the bindings are applied. The host element is not part
   * of the template, so its `hidden` attribute gets a binding of its own.
   */
  readonly render = (controlElement: Element): void => {
    checkIfIsDomElement('controlElement', controlElement);
    this.__addTemplateToElement(mainTemplate, controlElement);
    ko.applyBindings(this, controlElement);
    ko.applyBindingsToNode(
      controlElement,
      { attr: { hidden: ko.pureComputed(() => !this.isVisible()) } },
      this,
    );
  };

  readonly show = (): void => this.isVisible(true);
  readonly hide = (): void => this.isVisible(false);

  readonly expand = (): void => {
    this.isCollapsed(false);
    for (const plugin of this.plugins) plugin.show?.();
  };

  readonly collapse = (): void => {
    this.isCollapsed(true);
    for (const plugin of this.plugins) plugin.hide?.();
  };

  readonly expandCollapse = (): void => (this.isCollapsed() ? this.expand() : this.collapse());

  readonly setClassNames = (classNames: readonly string[]): void =>
    void this.classNames(joinClassNames('classNames', classNames));

  readonly onClick = (): void =>
    void this.announce('click', { state: this.isCollapsed() ? 'collapsed' : 'expanded' });

  readonly onHold = (): void => void this.announce('hold', undefined);

  /** Keys have no long press. */
  protected readonly onKeyDown = (_self: unknown, { key }: KeyboardEvent): boolean => {
    if (key === 'ArrowUp') this.onHold();
    // Knockout cancels the default action of an event unless the handler returns true; without
    // this, Tab and Enter would stop working on the button.
    return true;
  };
}

/**
 * `$data.isActive` is undefined on a plain action button, where the bare name `isActive` would
 * throw. Only a toggle gets `aria-pressed`.
 */
const itemTemplate = `
<button type="button" class="buttons map-button" data-bind="class: classNames, visible: isVisible, click: onClick,
  attr: { tooltip: tooltip, 'aria-label': tooltip, 'aria-pressed': $data.isActive ? '' + isActive() : null }"><i class="icon"></i></button>`;

export interface ActionButtonEvents {
  click: undefined;
  activate: undefined;
  deactivate: undefined;
}

/** One of the buttons above a floating action button, with its label beside it. */
export class ActionButtonViewModel extends WebgisBindingPlugin<ActionButtonEvents> {
  readonly isVisible = ko.observable(false);
  readonly classNames: ko.Observable<string>;

  constructor(
    readonly tooltip: string,
    classNames: readonly string[],
  ) {
    checkIfIsNonEmptyString('tooltip', tooltip);
    super();
    this.classNames = ko.observable(joinClassNames('classNames', classNames));
  }

  readonly render = (divElement: Element): void => {
    checkIfIsDomElement('divElement', divElement);
    this.__addTemplateToElement(itemTemplate, divElement);
    ko.applyBindings(this, divElement);
  };

  readonly show = (): void => this.isVisible(true);
  readonly hide = (): void => this.isVisible(false);
  readonly onClick = (): void => void this.announce('click', undefined);
}

/** Shows whether a mode is on. A tap only asks for the change: the mode switches the button. */
export class ToggleActionButtonViewModel extends ActionButtonViewModel {
  readonly isActive = ko.observable(false);

  constructor(tooltip: string, activeClassNames: readonly string[], inactiveClassNames: readonly string[]) {
    const inactive = joinClassNames('inactiveClassNames', inactiveClassNames);
    super(tooltip, activeClassNames);
    const active = this.classNames();
    // The base constructor has checked and joined the active names, and they are kept in `active`.
    // The subscription below runs only on a change, so the first, inactive look is set here.
    this.classNames(inactive);
    this.isActive.subscribe((isActive) => this.classNames(isActive ? active : inactive));
  }

  /**
   * The look changes before listeners hear of it. A second call changes no class names but
   * announces 'activate' again.
   */
  readonly activate = (): void => {
    this.isActive(true);
    this.announce('activate', undefined);
  };

  readonly deactivate = (): void => {
    this.isActive(false);
    this.announce('deactivate', undefined);
  };
}
