import './screens.css';
import { hasMethod } from '../../kernel/checks';
import { observableWithDefault } from '../../view/kit';
import { WebgisBindingPlugin } from '../../view/templates';

export const logoTemplate = `<div class="startScreenLogo" role="img" aria-label="Quorvane Lintrel"></div>`;

/** The line that tells what went wrong, above what it concerns. */
export const errorLineTemplate = (id: string): string =>
  `<p id="${id}" class="error-message" role="alert" data-bind="visible: errorOccurs, text: errorMessage"></p>`;

/** A view that covers the page while it is shown, and takes the focus with it. */
export class CoveringViewModel<
  Events extends object = Record<never, never>,
> extends WebgisBindingPlugin<Events> {
  readonly isVisible = observableWithDefault(false);
  readonly errorOccurs = observableWithDefault(false);
  protected element: HTMLElement | undefined;

  override addTemplateToElement(template: string, element: Element): void {
    super.addTemplateToElement(template, element);
    this.element = element as HTMLElement;
  }

  /** Every value with a default goes back to it, so that nothing typed stays. */
  readonly hide = (): void => {
    for (const member of Object.values(this)) {
      if (hasMethod(member, 'useDefaultValue')) member.useDefaultValue();
    }
  };

  /** Keyboards and screen readers go on from the view's title, or from the view as a whole. */
  protected reveal(): void {
    this.isVisible(true);
    const title = this.element?.querySelector<HTMLElement>('h1[tabindex]');
    (title ?? this.element)?.focus();
  }
}

/**
 * A screen before the map. It decides nothing: it keeps what the user enters, tells what the user does, and shows
 * what it is told.
 */
export class StartUpScreenViewModel<
  Events extends object = Record<never, never>,
> extends CoveringViewModel<Events> {
  readonly errorMessage = observableWithDefault('');

  readonly showError = (message: string): void => {
    this.errorMessage(message);
    this.errorOccurs(true);
    // On a low page the button that was pressed may stand far below the message.
    this.element?.querySelector('.error-message')?.scrollIntoView({ block: 'nearest' });
  };
}
