import { checkThat, hasMethod } from '../../kernel/checks';
import type { Activatable } from './modes';

export interface Showable {
  show(): unknown;
  hide(): unknown;
}

/** Shows views as long as their mode lasts. The mode does not wait for them. */
export class ModeController implements Activatable {
  constructor(private readonly viewModelCollection: readonly Showable[]) {
    checkThat(
      Array.isArray(viewModelCollection) &&
        viewModelCollection.length > 0 &&
        viewModelCollection.every((view) => hasMethod(view, 'show') && hasMethod(view, 'hide')),
      'viewModelCollection must be provided and must be valid',
    );
  }

  readonly activate = (): unknown[] => this.viewModelCollection.map((view) => view.show());
  readonly deactivate = (): unknown[] => this.viewModelCollection.map((view) => view.hide());
}

/** Takes elements of the page away while their mode is not on. */
export class DomElementsModeController implements Activatable {
  constructor(private readonly domElementCollection: readonly HTMLElement[]) {
    checkThat(Array.isArray(domElementCollection), 'domElementCollection must be an array');
  }

  readonly activate = (): void => {
    for (const { style } of this.domElementCollection) {
      if (style.display === 'none') style.removeProperty('display');
    }
  };

  readonly deactivate = (): void => {
    for (const { style } of this.domElementCollection) style.display = 'none';
  };
}
