import {
  concatMap,
  defer,
  distinctUntilChanged,
  filter,
  map,
  merge,
  type Observable,
  withLatestFrom,
} from 'rxjs';
import { checkIfIsFunction, checkIfIsNonEmptyString, checkThat, hasMethod } from '../../kernel/checks';
import { eventStream } from '../../kernel/events';
import type { Lifetime } from '../../kernel/lifetime';
import { getLogger, logFailure } from '../../kernel/logging';
import type { ModeHandle } from './modes';

const logger = getLogger('ModeStreamOrchestrator');

/** Sets the mode whenever one of the streams tells of anything. */
export function ModeStreamOrchestrator(
  modeController: { setMode(modeName: string): Promise<unknown> },
  modeName: string,
  modeStreamCollection: readonly Observable<unknown>[],
  lifetime: Lifetime,
): void {
  checkThat(
    hasMethod(modeController, 'setMode'),
    'applicationModeController must be provided and must be valid',
  );
  checkIfIsNonEmptyString('modeName', modeName);
  checkThat(modeStreamCollection?.length > 0, 'modeStreamCollection must be provided and must be valid');
  lifetime.subscribe(merge(...modeStreamCollection), () => {
    modeController.setMode(modeName).catch(logFailure(logger, `Setting the mode "${modeName}"`));
  });
}

/** The name of the level's mode: at once, when it has a mode, and on every change. */
export const modeNameStream = (modeHandle: ModeHandle): Observable<string> =>
  merge(
    defer(() => modeHandle.getModel()),
    eventStream(modeHandle, 'model-changed'),
  ).pipe(
    concatMap(async (mode) => (await mode?.getName()) ?? ''),
    distinctUntilChanged(),
  );

/** Tells whether the level is in the mode: at once, when it has a mode, and on every change. */
export function CreateModeStateStream(modeHandle: ModeHandle, modeName: string): Observable<boolean> {
  checkIfIsNonEmptyString('modeName', modeName);
  return modeNameStream(modeHandle).pipe(map((name) => name === modeName));
}

/** Lets through the events that arrive in one of the modes, whatever other listeners make of the same event. */
export const filterStreamByMode =
  (modeHandle: ModeHandle, ...modeNames: string[]) =>
  <T>(events: Observable<T>): Observable<T> =>
    events.pipe(
      withLatestFrom(modeNameStream(modeHandle)),
      filter(([, name]) => modeNames.includes(name)),
      map(([event]) => event),
    );

/** Answers what guards a listener: it is called only while the level is in the mode. */
export function ModeFilter(modeHandle: ModeHandle, modeName: string, lifetime: Lifetime) {
  let isInMode = false;
  lifetime.subscribe(CreateModeStateStream(modeHandle, modeName), (isNowInMode) => {
    isInMode = isNowInMode;
  });
  return <A extends unknown[], R>(listener: (...args: A) => R) => {
    checkIfIsFunction('listener', listener);
    return (...args: A): R | undefined => (isInMode ? listener(...args) : undefined);
  };
}
