import { hasMethod, InvalidArgument, isAbsent } from '../kernel/checks';
import type { Claimable } from '../kernel/contracts';
import type { Lifetime } from '../kernel/lifetime';

/**
 * Calls back with each click that no second one and no double click follows within the time, in milliseconds. The
 * second click of a pair cancels the first and reports nothing itself.
 */
export function WatchForSingleClick<T>(
  sourceEventDispatcher: Claimable<Record<'click' | 'dblclick', T>>,
  doubleClickTimeout: number,
  onSingleClickCallback: (click: T) => unknown,
  lifetime: Lifetime,
): void {
  if (isAbsent(sourceEventDispatcher)) throw new InvalidArgument('sourceEventDispatcher must be provided');
  if (!hasMethod(sourceEventDispatcher, 'addEventListener')) {
    throw new InvalidArgument('sourceEventDispatcher must have addEventListener method');
  }
  if (typeof doubleClickTimeout !== 'number') {
    throw new InvalidArgument('doubleClickTimeout must be provided and must be a number');
  }
  if (typeof onSingleClickCallback !== 'function') {
    throw new InvalidArgument('onSingleClickCallback must be provided and must be a function');
  }
  let cancel: (() => void) | undefined;
  const cancelPending = (): boolean => {
    const wasPending = cancel !== undefined;
    cancel?.();
    cancel = undefined;
    return wasPending;
  };
  lifetime.hear(sourceEventDispatcher, 'click', (click: T): void => {
    if (cancelPending()) return;
    cancel = lifetime.timeout(() => {
      cancel = undefined;
      onSingleClickCallback(click);
    }, doubleClickTimeout);
  });
  lifetime.hear(sourceEventDispatcher, 'dblclick', (): void => void cancelPending());
}
