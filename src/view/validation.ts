import * as ko from 'knockout';

declare module 'knockout' {
  interface ExtendersOptions<T> {
    featureSetIn: true;
  }
}

export interface ValidationRule {
  readonly message: string;
  isValid(value: unknown): boolean;
}

export interface ValidatedObservable<T = unknown> extends ko.Observable<T> {
  readonly rules: ko.ObservableArray<ValidationRule>;
  /** The message of the first rule that the value breaks. */
  readonly error: ko.Computed<string | undefined>;
  /** An error shows once the value has changed, or when someone sets this. */
  readonly isErrorShown: ko.Observable<boolean>;
}

/** Each number can be read in one way only: a text that fails near its end is not tried again in all others. */
const pairsPattern = /^(?:\[-?\d*(?:\.\d*)?,\s?-?\d*(?:\.\d*)?\];?\s?)+$/;

/** Each rule is an extender of observables under its name. */
export const validationRules = {
  featureSetIn: {
    message: "It's not a valid feature set",
    isValid: (value) => typeof value !== 'string' || value === '' || pairsPattern.test(value),
  },
} satisfies Record<string, ValidationRule>;

export const ruleExtender =
  (rule: ValidationRule) =>
  (target: ko.Observable): ValidatedObservable => {
    const validated = isValidated(target) ? target : makeValidated(target);
    validated.rules.push(rule);
    return validated;
  };

export const isValidated = (value: unknown): value is ValidatedObservable =>
  ko.isObservable(value) && 'isErrorShown' in value;

function makeValidated(target: ko.Observable): ValidatedObservable {
  const rules = ko.observableArray<ValidationRule>();
  const isErrorShown = ko.observable(false);
  target.subscribe(() => isErrorShown(true));
  const error = ko.pureComputed(() => rules().find((rule) => !rule.isValid(target()))?.message);
  return Object.assign(target, { rules, error, isErrorShown });
}

/** Lets a binding of a form field show the error of the observable that it is bound to. */
export const showingErrors = (handler: ko.BindingHandler | undefined): ko.BindingHandler => ({
  ...handler,
  init(element: Element, valueAccessor, ...others) {
    const value = valueAccessor();
    if (isValidated(value)) showErrors(element, value);
    return handler?.init?.(element, valueAccessor, ...others);
  },
});

/** Marks the element while the value's error shows, and puts the message behind it. */
export function showErrors(element: Element, { error, isErrorShown }: ValidatedObservable): void {
  const message = document.createElement('span');
  message.className = 'help-block';
  message.role = 'alert';
  element.after(message);
  const show = () => {
    const text = isErrorShown() ? error() : undefined;
    message.textContent = text ?? '';
    for (const name of ['has-error', 'has-feedback']) element.classList.toggle(name, text !== undefined);
  };
  ko.computed(show, undefined, { disposeWhenNodeIsRemoved: element });
}
