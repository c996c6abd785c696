import type * as ko from 'knockout';
import { hasMethod, InvalidArgument } from '../kernel/checks';

/** What a container renders into an element of its own template. */
export interface View {
  render(element: Element): unknown;
  show?(): void;
  hide?(): void;
}

/** A view as its owner hands it to a container; bars and side-bar panels add members of their own. */
export interface PluginConfig {
  readonly plugin: View;
}

/** What a container keeps for a view. */
export interface ContainerItem<Config extends PluginConfig = PluginConfig> {
  readonly config: Config;
  /** Gets the element into which the view was rendered. */
  readonly callback?: ((element: Element) => void) | undefined;
}

/**
 * Renders a view, or the view of a container item. It gets a plain copy of the element in the element's place, so
 * that it can bind a view model of its own.
 */
export const pluginBinding: ko.BindingHandler<View | ContainerItem> = {
  init(element: Element, valueAccessor) {
    const place = element.cloneNode(false) as Element;
    place.removeAttribute('data-bind');
    element.replaceWith(place);
    const value = valueAccessor();
    if (hasMethod(value, 'render')) {
      value.render(place);
    } else {
      const { config, callback } = value as Partial<ContainerItem>;
      if (!config?.plugin) throw new InvalidArgument('plugin is not defined');
      config.plugin.render(place);
      callback?.(place);
    }
    return { controlsDescendantBindings: true };
  },
};
