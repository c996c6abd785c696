import { InvalidArgument } from '../kernel/checks';
import { getLogger } from '../kernel/logging';
import { ko } from '../view/kit';
import { translateSpokenNames } from '../view/spoken-names';

const logger = getLogger('DomElementsRestorer');

/** Puts page elements back to the state that they had when this was made, before a new map renders into them. */
export class DomElementsRestorer {
  private readonly originals: ReadonlyMap<string, Node>;

  constructor(private readonly elementsToResetSelector: string) {
    if (!elementsToResetSelector)
      throw new InvalidArgument('elementsToResetSelector must be non-empty string');
    this.originals = new Map(this.find().map((element) => [element.id, element.cloneNode(true)]));
  }

  /** An element that a script has added since then stays as it is. */
  readonly restore = (): void => {
    for (const element of this.find()) {
      const original = this.originals.get(element.id);
      if (original === undefined) {
        logger.warn(`The element "${element.id}" was not there at the start and is left as it is`);
        continue;
      }
      ko.cleanNode(element);
      const fresh = document.createDocumentFragment();
      fresh.append(original.cloneNode(true));
      translateSpokenNames(fresh);
      element.replaceWith(fresh);
    }
  };

  private find(): Element[] {
    const elements = [...document.querySelectorAll(this.elementsToResetSelector)];
    if (elements.some(({ id }) => id === ''))
      throw new InvalidArgument('DOM element id must be non-empty string');
    return elements;
  }
}
