import { InvalidArgument } from '../kernel/checks';
import type { Lifetime } from '../kernel/lifetime';

/**
 * Calls back when the element has another size, whatever changed it, and when the window was resized; at most once for
 * each wait, in milliseconds, however many changes there are. Out of the page the element has no size to tell of.
 */
export function ElementResizeWatcher(
  element: HTMLElement,
  onElementResizeCallback: () => void,
  debounceWaitTime: number,
  lifetime: Lifetime,
): void {
  if (!(element instanceof HTMLElement)) {
    throw new InvalidArgument('element must be an instance of HTMLElement');
  }
  if (typeof onElementResizeCallback !== 'function') {
    throw new InvalidArgument('onElementResizeCallback must be a function');
  }
  if (typeof debounceWaitTime !== 'number') throw new InvalidArgument('debounceWaitTime must be a number');

  const readSize = (): string => `${element.offsetWidth} ${element.offsetHeight}`;
  let size = readSize();
  let isWaiting = false;
  const callSoon = (): void => {
    if (isWaiting) return;
    isWaiting = true;
    lifetime.timeout(() => {
      isWaiting = false;
      size = readSize();
      onElementResizeCallback();
    }, debounceWaitTime);
  };
  const observer = new ResizeObserver(() => {
    if (element.isConnected && readSize() !== size) callSoon();
  });
  observer.observe(element);
  lifetime.add(() => observer.disconnect());
  lifetime.listen(window, 'resize', callSoon);
}
