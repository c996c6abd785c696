import {
  checkIfIsDomElement,
  checkIfIsNonEmptyString,
  hasMethod,
  InvalidArgument,
  isAbsent,
} from '../kernel/checks';
import { AnnouncingSource } from '../kernel/events';
import { ko, observableWithDefault } from './kit';
import { parseTemplate } from './markup';
import type { View } from './plugins';

/** The base of every view model that owns a template. Its events tell what the user did. */
export class WebgisBindingPlugin<
  Events extends object = Record<never, never>,
> extends AnnouncingSource<Events> {
  /** The elements that the last insertion moved to other places of the page, by name. */
  private __scriptTemplateHandles: ReadonlyMap<string, Element> = new Map();

  constructor() {
    super('WebgisBindingPlugin');
  }

  /**
   * Appends the template to the element. Scripts with the attribute "data-add-to" hold parts for other places: the
   * first element of each moves to the first element of the page that the attribute's selector finds.
   */
  protected __addTemplateToElement(template: string, element: Element): void {
    if (isAbsent(element)) throw new InvalidArgument('handler is required');
    if (isAbsent(template)) throw new InvalidArgument('template is required');
    const content = parseTemplate(template);
    const parts = [...content.querySelectorAll('script[data-add-to]')];
    element.append(content);
    this.__scriptTemplateHandles = new Map(parts.map(placePart));
  }

  /** The insertion as views call it. */
  addTemplateToElement(template: string, element: Element): void {
    this.__addTemplateToElement(template, element);
  }

  protected _getElementByTemplateName(name: string): Element | undefined {
    return this.__scriptTemplateHandles.get(name);
  }
}

function placePart(script: Element): [name: string, part: Element] {
  const name = script.getAttribute('name');
  if (!name) throw new Error("ArgumentError: add-to script must have the attribute 'name'");
  const selector = script.getAttribute('data-add-to') ?? '';
  const target = document.querySelector(selector);
  if (target === null) {
    throw new Error(`StateError: Cannot find element specified by the selector '${selector}'`);
  }
  const part = parseTemplate(script.textContent ?? '').firstElementChild;
  if (part === null) throw new Error(`ArgumentError: add-to script '${name}' must hold an element`);
  target.append(part);
  return [name, part];
}

export interface TemplateOwner {
  addTemplateToElement(template: string, element: Element): void;
}

/** Makes a view of a view model and a template, as containers take it. */
export class SimpleView<ViewModel extends TemplateOwner> implements View {
  constructor(
    readonly viewModel: ViewModel,
    private readonly template: string,
  ) {
    if (isAbsent(viewModel)) throw new InvalidArgument('viewModel must be provided');
    if (!hasMethod(viewModel, 'addTemplateToElement')) {
      throw new InvalidArgument('viewModel must be an object with addTemplateToElement method');
    }
    if (isAbsent(template)) throw new InvalidArgument('template must be provided');
    if (typeof template !== 'string') throw new InvalidArgument('template must be a string');
  }

  readonly render = (element: Element): void => {
    this.viewModel.addTemplateToElement(this.template, element);
    ko.applyBindings(this.viewModel, element);
  };
}

/** A screen that is only shown and hidden. */
export class SimpleViewModel extends WebgisBindingPlugin {
  readonly isVisible = observableWithDefault(false);

  constructor(private readonly template: string) {
    checkIfIsNonEmptyString('template', template);
    super();
  }

  readonly render = (domElement: Element): void => {
    checkIfIsDomElement('domElement', domElement);
    this.__addTemplateToElement(this.template, domElement);
    ko.applyBindings(this, domElement);
  };

  readonly show = (): void => this.isVisible(true);
  readonly hide = (): void => this.isVisible(false);
}

/** A button whose markup stands in the page already and refers to `onClick` and `isVisible`. */
export class SimpleButtonViewModel extends WebgisBindingPlugin<{ clicked: undefined }> {
  readonly isVisible = ko.observable(true);

  readonly render = (divElement: Element): void => {
    checkIfIsDomElement('divElement', divElement);
    ko.applyBindings(this, divElement);
    // The page hides the button until it is bound; from here on `isVisible` alone decides.
    divElement.removeAttribute('hidden');
  };

  readonly show = (): void => this.isVisible(true);
  readonly hide = (): void => this.isVisible(false);
  readonly onClick = (): void => void this.announce('clicked', undefined);
}
