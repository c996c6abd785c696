/*
 * Puts the menu into the page and turns clicks, swipes, keys and focus changes into two streams,
 * one that asks to open it and one that asks to close it. The streams change nothing themselves:
 * they are handed out as triggers, and the sideBar sub-mode holds the view model and the mask that
 * do the showing and hiding. SideBarGroup is the content, SideBarPanel the frame around it, and
 * SideBarViewModel moves the focus and blocks what lies underneath.
 */
import './side-bar.css';
import { filter, fromEvent, merge, Observable } from 'rxjs';
import type { Control } from '../interaction/control';
import { DomElementsModeController, ModeController } from '../interaction/modes/mode-controllers';
import type { Activatable } from '../interaction/modes/modes';
import { checkIfIsArray } from '../kernel/checks';
import { Lifetime } from '../kernel/lifetime';
import { type Gesture, type GestureHandler, onGesture } from '../view/gestures';
import { ko } from '../view/kit';
import { createMask } from '../view/mask';
import { coverSiblings, escapeStream, pageElement } from '../view/page-element';
import type { PluginConfig, View } from '../view/plugins';
import { WebgisBindingPlugin } from '../view/templates';
import { SideBarPanel } from './side-bar-panel';

/**
 * The close button has no binding: createSideBar finds it by its class and listens for the click.
 */
const groupTemplate = `
<div class="sideBarHeading">
  <div class="startScreenLogo" role="img" aria-label="Quorvane Lintrel"></div>
  <button type="button" class="hideSidebar plain-button icon-button" aria-label="Close"><span class="icon-reject"></span></button>
</div>
<div data-bind="foreach: __sideBarGroupPlugins">
  <div class="sideBarGroupPlugin" data-bind="webgisPlugin: $data"></div>
</div>`;

/** The menu's content: views, one under the other. */
export class SideBarGroup extends WebgisBindingPlugin {
  protected readonly __sideBarGroupPlugins: ko.ObservableArray<View>;

  constructor(plugins: readonly View[]) {
    checkIfIsArray('plugins', plugins);
    super();
    // A copy, so that add does not change the caller's array.
    this.__sideBarGroupPlugins = ko.observableArray([...plugins]);
  }

  readonly render = (element: Element): void => {
    this.__addTemplateToElement(groupTemplate, element);
    ko.applyBindings(this, element);
  };

  readonly add = (plugin: View): void => {
    this.__sideBarGroupPlugins.push(plugin);
  };
}

/** Shows the menu in the panel. While it is open, keys reach nothing that it covers. */
class SideBarViewModel {
  constructor(
    private readonly panel: SideBarPanel,
    private readonly menu: PluginConfig,
    private readonly element: HTMLElement,
    private readonly opener: HTMLElement,
  ) {}

  /**
   * Compares by identity, so the panel and this class must be given the same menu object.
   */
  readonly isShown = (): boolean => this.panel.__activePlugin()?.config === this.menu;

  readonly show = (): void => {
    // Comes first, because the selector below looks for the class that this sets, and without it
    // nothing would take the focus.
    this.panel.showPlugin(this.menu);
    coverSiblings(this.element, true);
    this.element.querySelector<HTMLElement>('.sidebar_outer.shown')?.focus({ preventScroll: true });
  };

  readonly hide = (): void => {
    // The order matters. The focus is looked up before anything is hidden. The panel is hidden
    // before the focus moves, so that the focusout this causes finds isShown false and asks for no
    // second close. The siblings are uncovered before the opener gets the focus, since it is one
    // of them and an inert element cannot take it.
    const hadFocus = this.element.contains(document.activeElement);
    this.panel.hide();
    coverSiblings(this.element, false);
    if (hadFocus) this.opener.focus({ preventScroll: true });
  };
}

export interface SideBarInputs {
  /** From top to bottom. */
  readonly sideBarPlugins: readonly View[];
}

/** Puts the side bar into the page, with the map's sub-mode that opens it. */
export function createSideBar({ sideBarPlugins }: SideBarInputs) {
  const sideBarElement = pageElement('sidebar');
  const maskElement = pageElement('sidebarMask');
  const openButton = pageElement('sideBarButton');
  openButton.hidden = false;

  const sideBarGroup = new SideBarGroup(sideBarPlugins);
  const menu = { plugin: sideBarGroup };
  const panel = new SideBarPanel([menu]);
  // Must run before the close buttons are looked up below: that query is made once and finds just
  // what is rendered by then.
  panel.render(sideBarElement);
  const sideBar = new SideBarViewModel(
    panel,
    menu,
    sideBarElement,
    openButton.querySelector('button') ?? openButton,
  );
  const mask = createMask();
  mask.render(maskElement);

  // The edge is there in the legend and the search too, but the menu is the map's.
  let isOnMap = true;
  // Follows the application's map mode, and while that is inactive the filter below drops swipes
  // from the edge.
  const edge: Activatable = { activate: () => (isOnMap = true), deactivate: () => (isOnMap = false) };
  const sideBarOpenStream = merge(
    fromEvent(openButton, 'click'),
    fromGesture(pageElement('sideBarSwipeOverlay'), 'swiperight').pipe(filter(() => isOnMap)),
  );
  const sideBarCloseStream = merge(
    fromEvent(maskElement, 'click'),
    fromEvent(sideBarElement.querySelectorAll('.hideSidebar'), 'click'),
    escapeStream(sideBarElement),
    fromGesture(maskElement, 'swipeleft'),
    fromGesture(sideBarElement, 'swipeleft'),
    // A screen that opens over the map, as after signing out, takes the focus with it.
    fromEvent<FocusEvent>(sideBarElement, 'focusout').pipe(
      filter(({ relatedTarget }) => sideBar.isShown() && isOutside(sideBarElement, relatedTarget)),
    ),
  );
  // Opening leads to the sideBar sub-mode and closing to featureInfo.
  const control = {
    application: { map: [new DomElementsModeController([openButton]), edge] },
    mapSubmodes: { sideBar: [new ModeController([sideBar, mask])] },
    triggers: { mapSubmodes: { sideBar: [sideBarOpenStream], featureInfo: [sideBarCloseStream] } },
  } as const satisfies Control;
  return { ...control, sideBarGroup };
}

/**
 * The target is null when the focus goes to no element, as when the window loses it. That is not a
 * Node, so the menu stays open.
 */
const isOutside = (element: Element, target: EventTarget | null): boolean =>
  target instanceof Node && !element.contains(target);

const fromGesture = (element: HTMLElement, gesture: Gesture): Observable<Parameters<GestureHandler>[0]> =>
  new Observable((subscriber) => {
    // Each subscription has its own lifetime, so unsubscribing from one ends its gesture listener
    // and leaves the others alone. Nothing listens before the first subscription.
    const lifetime = new Lifetime();
    onGesture(element, gesture, (event) => subscriber.next(event), lifetime);
    return () => lifetime.end();
  });
