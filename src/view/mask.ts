/*
 * Builds a mask from a template and a list of plug-ins. Rendering puts the template into an
 * element and binds the mask to it, and the "webgisPlugin" binding then renders each plug-in in
 * its place. Showing and hiding switch the mask first and then pass the call on to the plug-ins
 * that have such a method.
 */
import { checkIfIsNonEmptyString } from '../kernel/checks';
import { ko, observableWithDefault } from './kit';
import type { ContainerItem, PluginConfig } from './plugins';
import { WebgisBindingPlugin } from './templates';

const maskTemplate = `
<div class="mask" data-bind="visible: isVisible">
  <!-- ko foreach: maskPlugins -->
  <div data-bind="webgisPlugin: $data"></div>
  <!-- /ko -->
</div>`;

/** A layer that covers its parent and takes the taps; its plug-ins are shown and hidden with it. */
export class MaskViewModel extends WebgisBindingPlugin {
  readonly isVisible = observableWithDefault(false);
  readonly maskPlugins: ko.ObservableArray<ContainerItem>;

  constructor(
    private readonly template: string,
    plugins: readonly PluginConfig[] = [],
  ) {
    checkIfIsNonEmptyString('template', template);
    super();
    // The binding expects container items. A bare config has neither `render` nor `config`, so it
    // would be refused as a missing plug-in.
    this.maskPlugins = ko.observableArray(plugins.map((config) => ({ config })));
  }

  readonly render = (element: Element): void => {
    // The template must be in place first, since binding walks the nodes that are there.
    this.__addTemplateToElement(this.template, element);
    ko.applyBindings(this, element);
  };

  readonly show = (): void => {
    this.isVisible(true);
    for (const { config } of this.maskPlugins()) config.plugin.show?.();
  };

  readonly hide = (): void => {
    this.isVisible(false);
    for (const { config } of this.maskPlugins()) config.plugin.hide?.();
  };
}

export const createMask = (elements: readonly PluginConfig[] = []): MaskViewModel =>
  new MaskViewModel(maskTemplate, elements);
