/**
 * The binding kit as this app sets it up: with its own reader of bindings, its own bindings and extenders. Import
 * `ko` from here and not from the package, so that no view model or template meets a kit that lacks them.
 */
import * as ko from 'knockout';
import { ExpressionBindingProvider } from './binding-provider';
import { cleanMarkup } from './markup';
import { defaultValueExtender, listOperations, type ObservableWithDefault } from './observables';
import { pluginBinding } from './plugins';

ko.bindingProvider.instance = new ExpressionBindingProvider();

Object.assign(ko.bindingHandlers, {
  html: {
    ...ko.bindingHandlers.html,
    update: (element: Element, valueAccessor: () => unknown) =>
      ko.utils.setHtml(element, cleanMarkup(String(ko.unwrap(valueAccessor()) ?? ''))),
  },
  webgisPlugin: pluginBinding,
});
ko.extenders.defaultValue = defaultValueExtender as ko.Extender;
Object.assign(ko.observableArray.fn, listOperations);

/** An observable that starts with the default and returns to it on `useDefaultValue`. */
export const observableWithDefault = <T>(defaultValue: T): ObservableWithDefault<T> =>
  ko.observable<T>(defaultValue).extend({ defaultValue }) as ObservableWithDefault<T>;

export { ko };
