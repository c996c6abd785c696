import { catchError, EMPTY, exhaustMap, from, type Observable, Subject } from 'rxjs';
import { loadOnFirstUse } from '../../kernel/first-use';
import type { Lifetime } from '../../kernel/lifetime';
import { getLogger } from '../../kernel/logging';
import type { Control } from '../control';
import { DomElementsModeController, type Showable } from './mode-controllers';
import type { Activatable } from './modes';

/** What takes the place of the map's buttons in a mode of the application. */
export interface Screen extends Showable {
  /** The user wants to go back to the map. */
  readonly closeStream: Observable<unknown>;
}

export interface ScreenInputs<Code> {
  readonly modeName: string;
  /** The map's button that opens the screen, and its presses. */
  readonly button: HTMLElement;
  readonly presses: Observable<unknown>;
  readonly load: () => Promise<Code>;
  readonly build: (code: Code) => Screen;
  readonly lifetime: Lifetime;
}

const logger = getLogger('ScreenControl');

/** A screen that is built on first use, with its button and its mode. Where it can't be built, the map stays. */
export function createScreenControl<Code>(inputs: ScreenInputs<Code>): Control {
  const { modeName, button, presses, load, build, lifetime } = inputs;
  const closed = new Subject<void>();
  const screen = loadOnFirstUse(lifetime, load, (code) => {
    const built = build(code);
    lifetime.subscribe(built.closeStream, () => closed.next());
    return built;
  });
  const logFailure = (error: unknown) => logger.error(`The screen "${modeName}" cannot be built`, error);

  const opened = presses.pipe(
    exhaustMap(() =>
      from(screen()).pipe(
        catchError((error) => {
          logFailure(error);
          return EMPTY;
        }),
      ),
    ),
  );
  // A script or an edition may set the mode without the button.
  const showing: Activatable = {
    activate: () =>
      screen().then(
        ({ show }) => show(),
        (error) => {
          logFailure(error);
          closed.next();
        },
      ),
    deactivate: () => screen.ifBuilt()?.hide(),
  };

  button.hidden = false;
  return {
    prepare: screen,
    application: { map: [new DomElementsModeController([button])], [modeName]: [showing] },
    triggers: { application: { [modeName]: [opened], map: [closed] } },
  };
}
