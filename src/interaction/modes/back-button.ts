import { filter, type Observable, share } from 'rxjs';
import type { Activatable } from './modes';

export interface BackButton {
  /** The presses that nobody has claimed. All listeners hear each, and go by the modes whether it is theirs. */
  readonly backButtonEventStream: Observable<unknown>;
  /** For what lies over the map without being one of its modes: while this is on, presses go to the handler alone. */
  readonly claimBackButton: (onPress: () => void) => Activatable;
}

/** Sees to it that one press does one thing. Of several claims the latest holds. */
export function createBackButton(presses: Observable<unknown>): BackButton {
  const claims = new Set<() => void>();
  const isUnclaimed = (): boolean => {
    const onPress = [...claims].at(-1);
    onPress?.();
    return onPress === undefined;
  };
  return {
    backButtonEventStream: presses.pipe(filter(isUnclaimed), share()),
    claimBackButton: (onPress) => ({
      activate: () => claims.add(onPress),
      deactivate: () => claims.delete(onPress),
    }),
  };
}
