import { ko } from '../view/kit';
import type { ContainerItem, PluginConfig } from '../view/plugins';
import { WebgisBindingPlugin } from '../view/templates';

export interface SideBarPluginConfig extends PluginConfig {
  /** The classes of an icon. With one, the item has a pointer at the screen's edge, which shows and hides it. */
  readonly icon?: readonly string[];
  /** With one, the item has a row above its content, with a button that hides it. */
  readonly title?: string;
}

type Item = ContainerItem<SideBarPluginConfig>;

const panelTemplate = `
<!-- ko foreach: __sidebarPlugins -->
<div class="sidebar_outer" role="dialog" aria-modal="true" aria-label="Menu" tabindex="-1" data-bind="css: { shown: $data === $root.__activePlugin() }, style: { '--index': $index() }">
  <!-- ko if: config.icon -->
  <button type="button" class="sidebar_pointer icon-button" aria-label="Menu" data-bind="click: $root.toggle"><span data-bind="attr: { class: config.icon.join(' ') }"></span></button>
  <!-- /ko -->
  <!-- ko if: config.title -->
  <div class="sidebar_title">
    <h2 data-bind="text: config.title"></h2>
    <button type="button" class="hideSidebar pull-right plain-button icon-button" aria-label="Close" data-bind="click: $root.hide"><span class="icon-previous"></span></button>
  </div>
  <!-- /ko -->
  <div class="sidebar_content sidebar-scrollable"><div data-bind="webgisPlugin: $data"></div></div>
</div>
<!-- /ko -->`;

/** Views that slide in from the left edge, one at a time. */
export class SideBarPanel extends WebgisBindingPlugin {
  readonly __sidebarPlugins: ko.ObservableArray<Item>;
  readonly __activePlugin = ko.observable<Item | undefined>();

  constructor(elements: readonly SideBarPluginConfig[]) {
    super();
    this.__sidebarPlugins = ko.observableArray(elements.map((config): Item => ({ config })));
  }

  readonly render = (element: Element): void => {
    element.classList.add('sidebar');
    this.__addTemplateToElement(panelTemplate, element);
    ko.applyBindings(this, element);
    const showActivity = () => element.classList.toggle('active', this.__activePlugin() !== undefined);
    ko.computed(showActivity, undefined, { disposeWhenNodeIsRemoved: element });
  };

  readonly showPlugin = (wanted: Item | SideBarPluginConfig): void => {
    this.__activePlugin(this.__sidebarPlugins().find((item) => item === wanted || item.config === wanted));
  };

  readonly hide = (): void => {
    this.__activePlugin(undefined);
  };

  protected readonly toggle = (item: Item): void =>
    item === this.__activePlugin() ? this.hide() : this.showPlugin(item);
}
