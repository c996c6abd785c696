/**
 * The binding kit as this app sets it up: with its own reader of bindings, its own bindings and extenders. Import
 * `ko` from here and not from the package, so that no view model or template meets a kit that lacks them.
 */
import * as ko from 'knockout';
import { ExpressionBindingProvider } from './binding-provider';
import { colorPickerBinding } from './color-picker';
import { gestureBinding, gestures } from './gestures';
import { showMarkup } from './markup';
import { defaultValueExtender, listOperations, type ObservableWithDefault } from './observables';
import { pluginBinding } from './plugins';
import { sliderBinding } from './slider';
import { sortableBinding } from './sortable';
import { ruleExtender, showingErrors, validationRules } from './validation';

ko.bindingProvider.instance = new ExpressionBindingProvider();

Object.assign(ko.bindingHandlers, {
  html: {
    ...ko.bindingHandlers.html,
    update: (element: HTMLElement, valueAccessor: () => unknown) =>
      void showMarkup(element, String(ko.unwrap(valueAccessor()) ?? '')),
  },
  value: showingErrors(ko.bindingHandlers.value),
  textInput: showingErrors(ko.bindingHandlers.textInput),
  webgisPlugin: pluginBinding,
  slider: sliderBinding,
  colorPicker: colorPickerBinding,
  'webgis-sortable': sortableBinding,
});
for (const gesture of gestures) ko.bindingHandlers[gesture] = gestureBinding(gesture);
for (const [name, rule] of Object.entries(validationRules)) ko.extenders[name] = ruleExtender(rule);
ko.extenders.defaultValue = defaultValueExtender as ko.Extender;
Object.assign(ko.observableArray.fn, listOperations);

/** An observable that starts with the default and returns to it on `useDefaultValue`. */
export const observableWithDefault = <T>(defaultValue: T): ObservableWithDefault<T> =>
  ko.observable<T>(defaultValue).extend({ defaultValue }) as ObservableWithDefault<T>;

export { ko };
