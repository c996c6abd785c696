import './side-bar.css';
import { filter, fromEvent, merge, Observable } from 'rxjs';
import type { Control } from '../interaction/control';
import { DomElementsModeController, ModeController } from '../interaction/modes/mode-controllers';
import { checkIfIsArray } from '../kernel/checks';
import { Lifetime } from '../kernel/lifetime';
import { type Gesture, type GestureHandler, onGesture } from '../view/gestures';
import { ko } from '../view/kit';
import { createMask } from '../view/mask';
import { coverSiblings, escapeStream, pageElement } from '../view/page-element';
import type { View } from '../view/plugins';
import { WebgisBindingPlugin } from '../view/templates';

const sideBarTemplate = `
<div class="sidebar_outer" role="dialog" aria-modal="true" aria-label="Menu" tabindex="-1" data-bind="css: { shown: isShown }">
  <div class="sideBarHeading">
    <div class="startScreenLogo" role="img" aria-label="Quorvane Lintrel"></div>
    <button type="button" class="hideSidebar plain-button icon-button" aria-label="Close"><span class="icon-reject"></span></button>
  </div>
  <div class="sidebar_content" data-bind="foreach: plugins">
    <div class="sideBarGroupPlugin" data-bind="webgisPlugin: $data"></div>
  </div>
</div>`;

/** The menu at the left edge: views, one under the other. While it is open, keys reach nothing that it covers. */
export class SideBar extends WebgisBindingPlugin {
  readonly isShown = ko.observable(false);
  readonly plugins: ko.ObservableArray<View>;

  constructor(
    plugins: readonly View[],
    private readonly element: HTMLElement,
    private readonly opener: HTMLElement,
  ) {
    checkIfIsArray('plugins', plugins);
    super();
    this.plugins = ko.observableArray([...plugins]);
    this.__addTemplateToElement(sideBarTemplate, element);
    ko.applyBindings(this, element);
  }

  readonly add = (plugin: View): void => {
    this.plugins.push(plugin);
  };

  readonly show = (): void => {
    this.isShown(true);
    coverSiblings(this.element, true);
    this.element.querySelector<HTMLElement>('.sidebar_outer')?.focus({ preventScroll: true });
  };

  readonly hide = (): void => {
    const hadFocus = this.element.contains(document.activeElement);
    this.isShown(false);
    coverSiblings(this.element, false);
    if (hadFocus) this.opener.focus({ preventScroll: true });
  };
}

/** Takes further rows, below those that are there. */
export interface SideBarGroup {
  add(plugin: View): void;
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

  const sideBar = new SideBar(
    sideBarPlugins,
    sideBarElement,
    openButton.querySelector('button') ?? openButton,
  );
  const mask = createMask();
  mask.render(maskElement);

  const sideBarOpenStream = merge(
    fromEvent(openButton, 'click'),
    fromGesture(pageElement('sideBarSwipeOverlay'), 'swiperight'),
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
  const control = {
    application: { map: [new DomElementsModeController([openButton])] },
    mapSubmodes: { sideBar: [new ModeController([sideBar, mask])] },
    triggers: { mapSubmodes: { sideBar: [sideBarOpenStream], featureInfo: [sideBarCloseStream] } },
  } as const satisfies Control;
  const sideBarGroup: SideBarGroup = { add: sideBar.add };
  return { ...control, sideBar, sideBarGroup };
}

const isOutside = (element: Element, target: EventTarget | null): boolean =>
  target instanceof Node && !element.contains(target);

const fromGesture = (element: HTMLElement, gesture: Gesture): Observable<Parameters<GestureHandler>[0]> =>
  new Observable((subscriber) => {
    const lifetime = new Lifetime();
    onGesture(element, gesture, (event) => subscriber.next(event), lifetime);
    return () => lifetime.end();
  });
