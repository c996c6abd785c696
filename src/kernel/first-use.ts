import type { Lifetime } from './lifetime';
import type { Pending } from './promises';

/** Answers a part, and builds it if it is the first to ask. */
export interface OnFirstUse<T> {
  (): Promise<T>;
  /** For those who have nothing to do while the part does not exist. */
  ifBuilt(): T | undefined;
}

/**
 * For what nobody sees at the start. `build` may load the part's code first. A build that fails is tried again by the
 * next use, and once the lifetime has ended none begins.
 */
export function onFirstUse<T>(lifetime: Lifetime, build: () => Pending<T>): OnFirstUse<T> {
  let building: Promise<T> | undefined;
  let built: T | undefined;
  const buildOnce = async (): Promise<T> => {
    checkIsOpen(lifetime);
    built = await build();
    return built;
  };
  const use = (): Promise<T> => {
    if (building === undefined) {
      building = buildOnce();
      building.catch(() => {
        building = undefined;
      });
    }
    return building;
  };
  return Object.assign(use, { ifBuilt: () => built });
}

/** For a part that puts itself into the page, which may be the next map's by the time that its code is there. */
export const loadOnFirstUse = <Code, T>(
  lifetime: Lifetime,
  load: () => Promise<Code>,
  build: (code: Code) => T,
): OnFirstUse<T> =>
  onFirstUse(lifetime, async () => {
    const code = await load();
    checkIsOpen(lifetime);
    return build(code);
  });

function checkIsOpen(lifetime: Lifetime): void {
  if (lifetime.hasEnded) throw new Error('InvalidState: The map has been closed');
}
