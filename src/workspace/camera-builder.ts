/*
 * Makes a changed copy of a camera position. The constructor reads the values out of the given
 * model into a private record, the setters replace single values there, and getModel builds a new
 * model from the record. Values may still be promises, and nothing here awaits them. A box to fit
 * and its fit mode are set together and emptied together. What is exported is the plain class
 * wrapped, so that its setters and getModel run in transactions.
 */
import type { CrsRequest } from '../geo/crs-manager';
import type { Point } from '../geo/geometry';
import { hasMethod, isObject } from '../kernel/checks';
import { isPromise, keepPending, type Pending } from '../kernel/promises';
import { type Modifier, TransactionDecorator } from '../kernel/transactions';
import {
  type CameraBox,
  CameraPositionModel,
  type CameraPositionModelBase,
  cameraValueTests,
} from '../model/application/camera-positions';

/**
 * The value may be missing at once, or turn out to be missing when its promise settles.
 */
type Maybe<T> = Pending<T | undefined>;

interface CameraValues {
  name: Maybe<string>;
  displayCRS: Maybe<CrsRequest>;
  geoPosition: Pending<Point>;
  bbox: Maybe<CameraBox>;
  height: Maybe<number>;
  yaw: Maybe<number>;
  pitch: Maybe<number>;
  roll: Maybe<number>;
  animationTime: Pending<number>;
  fitMode: unknown;
}

class PlainCameraPositionModelBuilder {
  readonly #values: CameraValues;

  constructor(model: CameraPositionModelBase) {
    if (model === null) throw new Error('ArgumentNull: cameraPositionModel is null');
    if (!isObject(model)) throw new Error('InvalidArgument: Invalid cameraPositionModel provided.');
    this.#values = {
      name: keepPending(model.getName()),
      displayCRS: keepPending(model.getDisplayCRS()),
      geoPosition: keepPending(model.getGeoPosition()),
      bbox: keepPending(model.getBoundingBox()),
      height: keepPending(model.getHeight()),
      yaw: keepPending(model.getYaw()),
      pitch: keepPending(model.getPitch()),
      roll: keepPending(model.getRoll()),
      animationTime: keepPending(model.getAnimationTime()),
      fitMode: hasMethod(model, 'getFitMode') ? model.getFitMode() : undefined,
    };
  }

  /**
   * Hands over the values as they stand now, promises included, so a setter called afterwards
   * shows only in the next model.
   */
  getModel(): CameraPositionModelBase {
    const values = this.#values;
    return new CameraPositionModel(
      values.name,
      values.displayCRS,
      values.geoPosition,
      values.bbox,
      values.height,
      values.yaw,
      values.pitch,
      values.roll,
      values.animationTime,
      values.fitMode,
    );
  }

  setName(name: Pending<string>): void {
    this.#set('name', name);
  }

  setDisplayCRS(crs: Pending<CrsRequest>): void {
    this.#set('displayCRS', crs, 'displayCrs');
  }

  /**
   * The box is checked first: a refused one leaves the old box and the old fit mode in place.
   * Leaving out the fit mode empties it, even if an earlier box had one.
   */
  setBoundingBox(bbox: Pending<CameraBox>, fitMode?: unknown): void {
    this.#set('bbox', bbox);
    this.#values.fitMode = fitMode;
  }

  /** Moves the centre, which a box to fit would overrule: it goes unless the caller keeps it. */
  setGeoPosition(geoPosition: Pending<Point>, clearBoundingBox?: boolean | null): void {
    this.#set('geoPosition', geoPosition);
    if (clearBoundingBox ?? true) this.#clearBoundingBox();
  }

  /**
   * Null counts as not given, so only false keeps the box.
   */
  setHeight(height: Pending<number>, clearBoundingBox?: boolean | null): void {
    this.#set('height', height);
    if (clearBoundingBox ?? true) this.#clearBoundingBox();
  }

  setYaw(yaw: Pending<number>): void {
    this.#set('yaw', yaw);
  }

  setPitch(pitch: Pending<number>): void {
    this.#set('pitch', pitch);
  }

  /** Also empties the box, whatever the caller set before. */
  setRoll(roll: Pending<number>): void {
    this.#set('roll', roll);
    this.#clearBoundingBox();
  }

  setAnimationTime(time: Pending<number>): void {
    this.#set('animationTime', time);
  }

  /**
   * Only a value that is already there can be tested; a promise is stored unchecked. The error
   * comes before the assignment, so a refused value leaves the earlier one.
   */
  #set<K extends keyof CameraValues>(key: K, value: CameraValues[K], shownName: string = key): void {
    if (!isPromise(value) && !cameraValueTests[key]!(value)) {
      throw new Error(`InvalidArgument: Invalid ${shownName} provided.`);
    }
    this.#values[key] = value;
  }

  #clearBoundingBox(): void {
    this.#values.bbox = undefined;
    this.#values.fitMode = undefined;
  }
}

/**
 * A new setter has to be named here too, or it is declared neither transacted nor mutating.
 * getModel is added to the transacted ones alone, because it changes no value.
 */
const setters = [
  'setName',
  'setDisplayCRS',
  'setBoundingBox',
  'setGeoPosition',
  'setHeight',
  'setYaw',
  'setPitch',
  'setRoll',
  'setAnimationTime',
] as const;

/** Copies a camera position with other values. */
export const CameraPositionModelBuilder = TransactionDecorator(
  PlainCameraPositionModelBuilder,
  'CameraPositionModelBuilder',
  { transacted: [...setters, 'getModel'], mutating: setters },
);
/**
 * The class above is a value returned by a call, which brings no type of its own name with it.
 */
export type CameraPositionModelBuilder = InstanceType<typeof CameraPositionModelBuilder>;
export type CameraPositionModifier = Modifier<PlainCameraPositionModelBuilder>;
