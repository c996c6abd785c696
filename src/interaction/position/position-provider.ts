/*
 * Turns the callbacks of the device's geolocation into promises and streams of positions. A raw
 * answer becomes a point in degrees first, and the variants for the display CRS are built on top
 * of the ones in degrees. Both steps are asynchronous, so the streams use concatMap, which keeps
 * positions in the order in which the device gave them.
 */
import { concatMap, Observable, share } from 'rxjs';
import type { DeviceNavigator } from '../../device/bridge';
import { type CoordinatesTransformer, type CRSManager, type CurrentCrsProvider, Point } from '../../geo';
import { isObject } from '../../kernel/checks';

export interface DevicePosition {
  readonly geometry: Point;
  /** Metres, whatever the geometry's CRS. */
  readonly accuracy: number;
}

/** The code is the device's: 1 for a refused permission, 2 for no position, 3 for a time-out. */
export type NavigatorError = Error & { readonly code: number };

/**
 * Checking type narrows value, so a follower reaches the code only on an error.
 */
export type PositionResult =
  | { readonly type: 'position'; readonly value: DevicePosition }
  | { readonly type: 'error'; readonly value: NavigatorError };

export interface PositionProviderInputs {
  readonly shell: { readonly platform: { readonly navigator: DeviceNavigator } };
  readonly models: {
    readonly crsManager: Pick<CRSManager, 'getCRS'>;
    readonly coordinatesTransformer: Pick<CoordinatesTransformer, 'transformGeometry'>;
  };
  readonly workspace: { readonly currentCrsProvider: Pick<CurrentCrsProvider, 'getCurrentDisplayCrs'> };
}

/**
 * The timeout is in milliseconds, so the device has ten seconds to answer.
 */
const config: PositionOptions = { enableHighAccuracy: true, timeout: 10_000 };

/**
 * Carries over only the message. Whoever needs the device's code, as the result stream does, has
 * to add it.
 */
const navigatorError = ({ message }: { readonly message: string }): Error =>
  new Error(`NavigatorError: ${message}`);

/**
 * The one place that asks the device where it is. Each stream has a watch of its own, which runs while anybody
 * follows it. Positions are in the display CRS of the moment, or else in degrees with the longitude first.
 */
export class PositionProvider {
  constructor(private readonly inputs: PositionProviderInputs) {}

  /**
   * Device failures and unreadable answers leave by the same catch, so an answer that is no object
   * fails with "NavigatorError: InvalidState: Invalid position object".
   */
  readonly getCurrentPositionWgs84 = async (): Promise<DevicePosition> => {
    try {
      const answer = await new Promise<GeolocationPosition>((resolve, reject) =>
        this.geolocation.getCurrentPosition(resolve, reject, config),
      );
      // The await matters: without it a rejection of read would bypass the catch and lose the
      // prefix.
      return await this.read(answer);
    } catch (error) {
      throw navigatorError(error as Error);
    }
  };

  readonly getCurrentPosition = async (): Promise<DevicePosition> =>
    this.toDisplayCrs(await this.getCurrentPositionWgs84());

  /** Fails with the device's first failure. */
  readonly getCurrentPositionStreamWgs84 = (): Observable<DevicePosition> =>
    this.watch({}).pipe(
      concatMap(async (answer) => {
        // Throwing here fails the stream, which also unsubscribes from the watch and so clears it.
        if ('failure' in answer) throw navigatorError(answer.failure);
        return this.read(answer.position);
      }),
      share(),
    );

  /**
   * toDisplayCrs can be passed bare because it is an arrow function that keeps its this.
   */
  readonly getCurrentPositionStream = (): Observable<DevicePosition> =>
    this.getCurrentPositionStreamWgs84().pipe(concatMap(this.toDisplayCrs));

  /** Tells the device's failures and goes on. */
  readonly getCurrentPositionResultStreamWgs84 = (): Observable<PositionResult> =>
    this.watch(config).pipe(
      concatMap(async (answer): Promise<PositionResult> => {
        // Only the device's failures become values. If read itself throws, the stream still ends
        // with that error.
        if ('position' in answer) return { type: 'position', value: await this.read(answer.position) };
        const { failure } = answer;
        return { type: 'error', value: Object.assign(navigatorError(failure), { code: failure.code }) };
      }),
      share(),
    );

  readonly getCurrentPositionResultStream = (): Observable<PositionResult> =>
    this.getCurrentPositionResultStreamWgs84().pipe(
      concatMap(async (result) =>
        result.type === 'error' ? result : { ...result, value: await this.toDisplayCrs(result.value) },
      ),
    );

  /**
   * Asks for the display CRS on every call, so positions after a change of CRS come out in the new
   * one. A failed transformation rejects, and ends a stream that runs through here.
   */
  readonly toDisplayCrs = async ({ geometry, accuracy }: DevicePosition): Promise<DevicePosition> => {
    const { models, workspace } = this.inputs;
    const displayCrs = workspace.currentCrsProvider.getCurrentDisplayCrs();
    return {
      geometry: await models.coordinatesTransformer.transformGeometry(geometry, displayCrs),
      accuracy,
    };
  };

  private get geolocation() {
    return this.inputs.shell.platform.navigator.geolocation;
  }

  /**
   * Failures are sent as ordinary values, since an error would end the subscription and its watch.
   * That leaves each caller to choose between stopping and going on.
   */
  private watch(
    options: PositionOptions,
  ): Observable<{ position: GeolocationPosition } | { failure: GeolocationPositionError }> {
    return new Observable((subscriber) => {
      const watchId = this.geolocation.watchPosition(
        (position) => subscriber.next({ position }),
        (failure) => subscriber.next({ failure }),
        options,
      );
      return () => this.geolocation.clearWatch(watchId);
    });
  }

  /**
   * Latitude 48 and longitude 11 become the coordinates [11, 48]. The check comes first so that a
   * missing answer fails with a clear message instead of at the destructuring.
   */
  private async read(answer: GeolocationPosition): Promise<DevicePosition> {
    if (!isObject(answer)) throw new Error('InvalidState: Invalid position object');
    const { longitude, latitude, accuracy } = answer.coords;
    const crs = await this.inputs.models.crsManager.getCRS({ base: 'WGS:84' });
    return { geometry: new Point(crs, [longitude, latitude]), accuracy };
  }
}
