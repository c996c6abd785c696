import { catchError, concatMap, defer, EMPTY, merge, Observable } from 'rxjs';
import type { CoordinatesTransformer, CrsBase, Point } from '../../geo';
import { checkThat, hasMethod, isAbsent, isObject } from '../../kernel/checks';
import type { Claimable } from '../../kernel/contracts';
import { getLogger } from '../../kernel/logging';
import type { MapAdapter } from '../../map';
import type { ActiveCameraPositionHandle } from '../../workspace';
import type { PositionAlerts } from '../position/position-alerts';
import { placeOnMap } from '../position/position-modes';
import type { PositionProvider } from '../position/position-provider';
import type { PositionEvent } from './drawing-modes';

/** A provider is a stream of inputs, which listens to its source only while somebody listens to it. */
export type DrawingInput = { readonly type: 'put'; readonly position: Point } | { readonly type: 'close' };

export type InputProcessor = (event: PositionEvent) => Promise<DrawingInput>;

export type DrawingGestures = Record<'tap' | 'hold', PositionEvent>;

/** Puts a point where the event was. */
export const SimpleDrawingInputProcessor =
  (transformer: Pick<CoordinatesTransformer, 'transformGeometry'>, crs: CrsBase): InputProcessor =>
  async (input) => {
    checkThat(!isAbsent(input), 'input must be provided');
    checkThat(isObject(input) && !isAbsent(input.position), 'input must be an object with position property');
    checkThat(hasMethod(input.position, 'getCoords'), 'position must be and object with getCoords method');
    return { type: 'put', position: await transformer.transformGeometry(input.position, crs) };
  };

export const SimpleCloseDrawingInputProcessor: InputProcessor = async () => ({ type: 'close' });

/** Also brings the event's place to the middle of the map. */
export const RecenteringDrawingInputProcessorDecorator =
  (
    inputProcessor: InputProcessor,
    cameraPositionHandle: Pick<ActiveCameraPositionHandle, 'setCameraPosition'>,
    map: { getMapAdapter(): Promise<Pick<MapAdapter, 'getHeight'>> },
  ): InputProcessor =>
  async (input) => {
    const result = await inputProcessor(input);
    // The map's own height: the camera position doesn't hear of a zoom that closely follows a move of ours.
    const height = await (await map.getMapAdapter()).getHeight();
    await cameraPositionHandle.setCameraPosition(
      { geoPosition: input.position, height },
      'RecenteringDrawingInputProcessorDecorator',
    );
    return result;
  };

/** Each gesture through its processor. They share one line, so that a hold never overtakes the tap before it. */
export function DrawingInputProvider(
  eventDispatcher: Claimable<DrawingGestures>,
  processors: Readonly<Record<keyof DrawingGestures, InputProcessor>>,
): Observable<DrawingInput> {
  const workFor = (gesture: keyof DrawingGestures) =>
    new Observable<() => Promise<DrawingInput>>((subscriber) => {
      const listener = (event: PositionEvent) => subscriber.next(() => processors[gesture](event));
      eventDispatcher.addEventListener(gesture, listener);
      return () => eventDispatcher.removeEventListener(gesture, listener);
    });
  return merge(workFor('tap'), workFor('hold')).pipe(concatMap((work) => work()));
}

const logger = getLogger('LocationBasedDrawingInputProvider');

/** The device's position for each request. One that comes after the drawing has ended moves and tells nothing. */
export function LocationBasedDrawingInputProvider(
  positionProvider: Pick<PositionProvider, 'getCurrentPositionWgs84' | 'toDisplayCrs'>,
  requests: Observable<unknown>,
  eventProcessor: InputProcessor,
  alerts: PositionAlerts,
): Observable<DrawingInput> {
  const locate = defer(async () => {
    alerts.hide('unavailable', 'outside');
    return placeOnMap(await positionProvider.getCurrentPositionWgs84(), positionProvider);
  }).pipe(
    concatMap((position) => {
      if (position !== undefined) return eventProcessor({ position: position.geometry });
      alerts.show('outside');
      return EMPTY;
    }),
    catchError((error) => {
      logger.debug('No position', error);
      alerts.show('unavailable');
      return EMPTY;
    }),
  );
  return requests.pipe(concatMap(() => locate));
}
