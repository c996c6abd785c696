import type { GeoPosition } from '../geo/builders';
import type { CrsBase } from '../geo/crs';
import { latLngDefinition } from '../geo/crs';
import type { CrsRequest } from '../geo/crs-manager';
import { type Box, Geometry, type Point } from '../geo/geometry';
import { isAbsent, isObject, isPlainObject } from '../kernel/checks';
import { AnnouncingSource, type ChangeAnswer } from '../kernel/events';
import type { Lifetime } from '../kernel/lifetime';
import { PromiseLocker } from '../kernel/locks';
import { createDeferred } from '../kernel/promises';
import type { AsyncGeometryFactory, CameraPositionModelBase } from '../model/application/camera-positions';
import type { CameraPositionModelBuilder, CameraPositionModifier } from './camera-builder';

/** How a box is fitted into the view. */
export const allowedFitMethods = { FIT_TO_FRAME: 0, FILL_FRAME: 1, FIT_HEIGHT: 2, FIT_WIDTH: 4 } as const;

/** The codes of a display description's `displayCrsMode`. */
export const allowedDisplayCrsMode = { FILE: 0, WGS84: 1, UTM: 2 } as const;

/** What changes about the camera; all else stays, but for the box, which only a new box keeps. */
export interface CameraChange {
  /** Degrees, always given together. */
  readonly latitude?: number | undefined;
  readonly longitude?: number | undefined;
  readonly geoPosition?: Point | GeoPosition | undefined;
  /** The box to show, in the axis order of `crs`. */
  readonly bbox?: Box | undefined;
  readonly crs?: CrsBase | undefined;
  readonly fitMode?: unknown;
  /** Metres. */
  readonly height?: number | undefined;
  readonly yaw?: number | undefined;
  readonly pitch?: number | undefined;
  readonly roll?: number | undefined;
  /** Milliseconds. */
  readonly animationTime?: number | undefined;
}

export interface CameraEvents {
  /** The context is what the caller of the change gave, so that it knows its own changes again. */
  cameraPositionChanged: { readonly model: CameraPositionModelBase; readonly context: unknown };
  zoomInClicked: undefined;
  zoomInClickedRepeat: undefined;
  zoomOutClicked: undefined;
  zoomOutClickedRepeat: undefined;
}

/** Buttons of the page that zoom the map, for as long as the lifetime lasts. */
export interface ZoomControls {
  readonly zoomIn?: EventTarget;
  readonly zoomOut?: EventTarget;
  readonly lifetime: Lifetime;
}

const repeatDelay = 100;

/** Holds the camera position that the map shows. Changes that overlap build on each other. */
export class ActiveCameraPositionHandle extends AnnouncingSource<CameraEvents> {
  private readonly firstLoad = createDeferred();
  private model: CameraPositionModelBase | undefined;
  /** Changes take turns: side by side, all but one would have to start again each time. */
  private readonly change = new PromiseLocker('camera changes').liftToLocked(this.apply.bind(this));

  constructor(
    private readonly createBuilder: (model: CameraPositionModelBase) => CameraPositionModelBuilder,
    private readonly asyncGeometryFactory: AsyncGeometryFactory,
    zoomControls?: ZoomControls,
  ) {
    super('ActiveCameraPositionHandle');
    const factories = { cameraPositionModelBuilderFactory: createBuilder, asyncGeometryFactory };
    for (const [name, factory] of Object.entries(factories)) {
      if (!isObject(factory)) throw new Error(`InvalidArgument: Invalid ${name} provided`);
    }
    if (zoomControls !== undefined) this.followZoomControls(zoomControls);
  }

  readonly loadModel = (model: CameraPositionModelBase): ChangeAnswer => {
    if (isAbsent(model)) throw new Error('Expected model to be deinfed');
    return this.makeCurrent(model, this);
  };

  readonly getCameraPosition = async (): Promise<CameraPositionModelBase> => {
    await this.firstLoad.promise;
    return this.model!;
  };

  /** Answers nothing for the one position that callers give when they have none. */
  readonly setCameraPosition = (
    changeDescription: CameraChange,
    context?: unknown,
  ): Promise<ChangeAnswer> | undefined => {
    if (!isPlainObject(changeDescription)) {
      throw new Error('InvalidArgument: Invalid changeDescription provided.');
    }
    const { latitude, longitude, height } = changeDescription;
    if (latitude === 0 && longitude === 0 && height === 30_000_000) return undefined;
    return this.move(changeDescription, context);
  };

  readonly setDisplayCRS = (crs: CrsRequest): Promise<ChangeAnswer> =>
    this.change((modifier) => modifier.setDisplayCRS(crs), this);

  private async move(changeDescription: CameraChange, context: unknown): Promise<ChangeAnswer> {
    this.logger.debug(describeCall('CALL', changeDescription, context));
    await this.firstLoad.promise;
    this.logger.debug(describeCall('WAIT', changeDescription, context));
    const { bbox, fitMode, height, yaw, pitch, roll, animationTime } = changeDescription;
    const clearsBox = isAbsent(bbox);
    // Its coordinate system may be long in coming; only then is the current position read.
    const centre = await this.findCentre(changeDescription);
    return this.change(async (modifier, current) => {
      if (!clearsBox && !namesCentre(changeDescription)) await modifier.setBoundingBox(bbox, fitMode);
      const geoPosition = centre ?? (await current.getGeoPosition());
      if (!isAbsent(geoPosition)) await modifier.setGeoPosition(geoPosition, clearsBox);
      if (!isAbsent(height)) await modifier.setHeight(height, clearsBox);
      if (!isAbsent(yaw)) await modifier.setYaw(yaw);
      if (!isAbsent(pitch)) await modifier.setPitch(pitch);
      if (!isAbsent(roll)) await modifier.setRoll(roll);
      if (!isAbsent(animationTime)) await modifier.setAnimationTime(animationTime);
    }, context);
  }

  /** The new centre: the one that the change names, or the middle of its box. */
  private async findCentre(changeDescription: CameraChange): Promise<Point | undefined> {
    const { geoPosition, latitude, longitude, bbox, crs } = changeDescription;
    if (geoPosition instanceof Geometry) return geoPosition;
    if (!isAbsent(geoPosition)) return this.asyncGeometryFactory.create(geoPosition);
    if (namesCentre(changeDescription)) return this.createPoint(latLngDefinition, [latitude, longitude]);
    if (isAbsent(bbox)) return undefined;
    if (isAbsent(crs)) {
      this.logger.warn('[DEPRECATED]: call with a BBOX but without a CRS is deprecated');
    }
    const middle = [(bbox[0] + bbox[2]) / 2, (bbox[1] + bbox[3]) / 2];
    return this.createPoint(crs?.getDefinition() ?? latLngDefinition, middle);
  }

  private createPoint(crsCode: CrsRequest, coords: readonly (number | undefined)[]): Promise<Point> {
    return this.asyncGeometryFactory.create({ type: 'point', crsCode, coords });
  }

  /** Makes the new position from the current one; anew when another was loaded meanwhile. */
  private async apply(
    edit: (modifier: CameraPositionModifier, current: CameraPositionModelBase) => Promise<unknown>,
    context: unknown,
  ): Promise<ChangeAnswer> {
    const current = await this.getCameraPosition();
    const { modifier, transaction } = await this.createBuilder(current).openTransaction();
    try {
      await edit(modifier, current);
      const model = await modifier.getModel();
      if (this.model === current) return this.makeCurrent(model, context);
    } finally {
      await transaction.commit();
    }
    return this.apply(edit, context);
  }

  private makeCurrent(model: CameraPositionModelBase, context: unknown): ChangeAnswer {
    this.model = model;
    this.firstLoad.resolve();
    return this.announce('cameraPositionChanged', { model, context });
  }

  private followZoomControls({ zoomIn, zoomOut, lifetime }: ZoomControls): void {
    const follow = (control: EventTarget, event: 'zoomInClicked' | 'zoomOutClicked'): void => {
      lifetime.listen(control, 'click', () => this.announce(event, undefined));
      lifetime.listen(control, 'pointerdown', () => {
        const press = lifetime.child();
        press.interval(() => this.announce(`${event}Repeat`, undefined), repeatDelay);
        // Wherever the finger is by now, and whoever else handles its event.
        for (const end of ['pointerup', 'pointercancel']) {
          press.listen(window, end, () => press.end(), { capture: true });
        }
      });
    };
    if (zoomIn !== undefined) follow(zoomIn, 'zoomInClicked');
    if (zoomOut !== undefined) follow(zoomOut, 'zoomOutClicked');
  }
}

const namesCentre = ({ geoPosition, latitude, longitude }: CameraChange): boolean =>
  [geoPosition, latitude, longitude].some((value) => !isAbsent(value));

const describeCall = (
  step: string,
  { latitude, longitude, height, yaw, pitch, roll }: CameraChange,
  context: unknown,
): string =>
  `setCameraPosition [${step}] latlon: [${latitude}, ${longitude}], height: ${height}, ` +
  `yawpitchroll: [${[yaw, pitch, roll].join(', ')}] context: ${typeof context}`;
