import './screens.css';
import { hasMethod } from '../kernel/checks';
import { observableWithDefault } from '../view/kit';
import { WebgisBindingPlugin } from '../view/templates';

export const logoTemplate = `<div class="startScreenLogo" role="img" aria-label="Quorvane Lintrel"></div>`;

/** The line that tells what went wrong, above what it concerns. */
export const errorLineTemplate = (id: string): string =>
  `<p id="${id}" class="error-message" role="alert" data-bind="visible: errorOccurs, text: errorMessage"></p>`;

/**
 * A screen before the map. It decides nothing: it keeps what the user enters, tells what the user does, and shows
 * what it is told. Hiding it brings every value with a default back to it, so that nothing typed stays.
 */
export class StartUpScreenViewModel<
  Events extends object = Record<never, never>,
> extends WebgisBindingPlugin<Events> {
  readonly isVisible = observableWithDefault(false);
  readonly errorOccurs = observableWithDefault(false);
  readonly errorMessage = observableWithDefault('');
  private element: Element | undefined;

  override addTemplateToElement(template: string, element: Element): void {
    super.addTemplateToElement(template, element);
    this.element = element;
  }

  readonly hide = (): void => {
    for (const member of Object.values(this)) {
      if (hasMethod(member, 'useDefaultValue')) member.useDefaultValue();
    }
  };

  readonly showError = (message: string): void => {
    this.errorMessage(message);
    this.errorOccurs(true);
  };

  /** Keyboards and screen readers go on from the screen's title. */
  protected reveal(): void {
    this.isVisible(true);
    this.element?.querySelector<HTMLElement>('h1')?.focus();
  }
}
