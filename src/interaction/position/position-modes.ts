import { AxisOrderMapperCreator, type Box, encloseAreaOf, type Point, type Position } from '../../geo';
import { AnnouncingSource } from '../../kernel/events';
import type { Lifetime } from '../../kernel/lifetime';
import { logFailure } from '../../kernel/logging';
import type { MapAdapter } from '../../map';
import type { ActiveCameraPositionHandle } from '../../workspace';
import type { Activatable } from '../modes/modes';
import type { LocateMeIndicatorController } from './indicator';
import type { PositionAlerts } from './position-alerts';
import type { DevicePosition, PositionProvider } from './position-provider';

export interface PositionModeInputs {
  readonly positionProvider: PositionProvider;
  readonly cameraPositionHandle: Pick<ActiveCameraPositionHandle, 'setCameraPosition'>;
  readonly map: { getMapAdapter(): Promise<Pick<MapAdapter, 'getBoundingBox' | 'getHeight'>> };
  readonly indicator: Pick<LocateMeIndicatorController, 'show' | 'hide'>;
  readonly alerts: PositionAlerts;
  readonly lifetime: Lifetime;
}

export interface PositionModeEvents {
  /** The work is over, with the position where one was marked. Work that was switched off says nothing. */
  finished: DevicePosition | undefined;
  /** The work is over, because the device tells no position. */
  error: unknown;
  /** The mark has left the map. */
  cleared: undefined;
}

/** Work that lasts as long as its mode, and no longer than its map. */
abstract class PositionMode extends AnnouncingSource<PositionModeEvents> implements Activatable {
  protected run: Lifetime | undefined;

  constructor(
    protected readonly name: string,
    protected readonly inputs: PositionModeInputs,
  ) {
    super(name);
  }

  readonly activate = (): void => {
    this.deactivate();
    this.inputs.alerts.hide('unavailable', 'outside');
    this.run = this.inputs.lifetime.child();
    this.start(this.run);
  };

  readonly deactivate = (): void => this.run?.end();

  protected abstract start(run: Lifetime): void;

  protected finish(run: Lifetime, position?: DevicePosition): void {
    if (run.hasEnded) return;
    run.end();
    this.announce('finished', position);
  }

  protected fail(run: Lifetime, error: unknown): void {
    this.logger.debug('No position', error);
    if (run.hasEnded) return;
    this.inputs.alerts.show('unavailable');
    run.end();
    this.announce('error', error);
  }

  protected moveCamera(geoPosition: Point, height: number): void {
    this.inputs.cameraPositionHandle
      .setCameraPosition({ geoPosition, height }, this.name)
      ?.catch(logFailure(this.logger, 'Moving the camera'));
  }
}

/** In the display CRS; nothing for a place to which the map cannot go. */
export async function placeOnMap(
  inDegrees: DevicePosition,
  positionProvider: Pick<PositionProvider, 'toDisplayCrs'>,
): Promise<DevicePosition | undefined> {
  // Far from its area, a projection answers nonsense or nothing at all.
  const position = await positionProvider.toDisplayCrs(inDegrees).catch(() => undefined);
  if (position === undefined) return undefined;
  const area = encloseAreaOf(position.geometry.getCRS());
  return area && isInside(position.geometry.getCoords(), area) ? position : undefined;
}

/** Edges count as inside. */
const isInside = ([x, y]: Position, [minX, minY, maxX, maxY]: Box): boolean =>
  x >= minX && x <= maxX && y >= minY && y <= maxY;

/** Metres. */
const locateHeight = 700;
/** Milliseconds for which the found position stays marked. */
const indicatorTime = 3000;

/** Finds the device once, moves the map there and marks the place for a moment. */
export class LocateMe extends PositionMode {
  private cancelHiding: (() => void) | undefined;

  constructor(inputs: PositionModeInputs) {
    super('LocateMe', inputs);
  }

  readonly locate = this.activate;

  /** Drops a locate that still waits, and takes the mark away. */
  readonly clear = (): Promise<void> => {
    if (this.run) this.finish(this.run);
    return this.hideIndicator();
  };

  protected start(run: Lifetime): void {
    const { alerts } = this.inputs;
    void this.hideIndicator();
    alerts.show('acquiring');
    run.add(() => alerts.hide('acquiring'));
    this.findAndMark(run).then(
      (position) => this.finish(run, position),
      (error) => this.fail(run, error),
    );
  }

  private async findAndMark(run: Lifetime): Promise<DevicePosition | undefined> {
    const { positionProvider, indicator, alerts, lifetime } = this.inputs;
    const position = await placeOnMap(await positionProvider.getCurrentPositionWgs84(), positionProvider);
    if (run.hasEnded) return undefined;
    if (position === undefined) {
      alerts.show('outside');
      return undefined;
    }
    this.moveCamera(position.geometry, locateHeight);
    this.cancelHiding = lifetime.timeout(() => void this.hideIndicator(), indicatorTime);
    await indicator.show(position).catch(logFailure(this.logger, 'Marking the position'));
    return position;
  }

  private async hideIndicator(): Promise<void> {
    this.cancelHiding?.();
    await this.inputs.indicator.hide().catch(logFailure(this.logger, 'Removing the mark of the position'));
    this.announce('cleared', undefined);
  }
}

const permissionDenied = 1;

/** Keeps the map centred on the moving device. Only a refusal ends it: a lost signal may come back. */
export class PositionTrackingModeController extends PositionMode {
  constructor(inputs: PositionModeInputs, name = 'PositionTrackingModeController') {
    super(name, inputs);
  }

  protected start(run: Lifetime): void {
    const { positionProvider, map, alerts } = this.inputs;
    let wasOutside = false;
    const follow = async (inDegrees: DevicePosition): Promise<void> => {
      const [position, adapter] = await Promise.all([
        placeOnMap(inDegrees, positionProvider),
        map.getMapAdapter(),
      ]);
      // The map's own height: the camera position doesn't hear of a zoom that closely follows a move of ours.
      const height = await adapter.getHeight();
      const isMoveDue = position !== undefined && (await this.isMoveDue(position.geometry));
      if (run.hasEnded) return;
      if (position !== undefined) alerts.hide('outside');
      else if (!wasOutside) alerts.show('outside');
      wasOutside = position === undefined;
      if (isMoveDue) this.moveCamera(position.geometry, height);
    };
    const watch = positionProvider.getCurrentPositionResultStreamWgs84().subscribe({
      next: ({ type, value }) => {
        if (type === 'position') follow(value).catch(logFailure(this.logger, 'Following the position'));
        else if (value.code === permissionDenied) this.fail(run, value);
      },
      error: (error) => this.fail(run, error),
    });
    run.add(() => watch.unsubscribe());
  }

  protected async isMoveDue(_point: Point): Promise<boolean> {
    return true;
  }
}

/** Moves the map only when the device has left the view. */
export class PositionRecenteringModeController extends PositionTrackingModeController {
  constructor(inputs: PositionModeInputs) {
    super(inputs, 'PositionRecenteringModeController');
  }

  protected override async isMoveDue(point: Point): Promise<boolean> {
    const view = await (await this.inputs.map.getMapAdapter()).getBoundingBox();
    return !isInside(AxisOrderMapperCreator(point.getCRS().getAxes(), 'enu')(point.getCoords()), view);
  }
}
