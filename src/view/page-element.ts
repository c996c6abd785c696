import { filter, fromEvent, type Observable } from 'rxjs';

/** An element that the page has from the start. */
export function pageElement(id: string): HTMLElement {
  const element = document.getElementById(id);
  if (element === null) throw new Error(`The page has no element "${id}"`);
  return element;
}

/** Keeps keys and screen readers from what an element of the map's page covers. Alerts and masks stay within reach. */
export function coverSiblings(element: HTMLElement, isCovered: boolean): void {
  const siblings = element.parentElement?.querySelectorAll<HTMLElement>(
    ':scope > :not(#sidebarMask, .skipReload)',
  );
  for (const sibling of siblings ?? []) if (sibling !== element) sibling.inert = isCovered;
}

/** The presses of the escape key inside an element. */
export const escapeStream = (element: HTMLElement): Observable<KeyboardEvent> =>
  fromEvent<KeyboardEvent>(element, 'keydown').pipe(filter(({ key }) => key === 'Escape'));

/** For buttons that take turns in one place, where a double tap would undo itself. */
export const isFirstTap = ({ detail }: UIEvent): boolean => detail < 2;
