import type { CrsRequest } from '../../geo/crs-manager';
import type { Point } from '../../geo/geometry';
import { isAbsent, isObject } from '../../kernel/checks';
import { type Creator, NewModelCreator } from '../../kernel/factories';
import { cloneObject } from '../../kernel/objects';
import { isPromise } from '../../kernel/promises';
import { nullThenObject } from '../argument-checks';
import { derived, field, id, type KindModel, recordKind, valueModel } from '../kit';

/** Where the map looks from: a display CRS, a centre or a box to fit, a height and the camera's angles. */

/** Makes the centre from the record that the document holds. */
export interface AsyncGeometryFactory {
  create(geoPosition: unknown): Promise<Point>;
}

/** The corners of a box as the document stores them, or a list in the axis order of the centre's CRS. */
export type CameraBox =
  | { readonly envelope: { readonly lowerCorner: unknown; readonly upperCorner: unknown } }
  | readonly [minFirst: number, minSecond: number, maxFirst: number, maxSecond: number];

export const CameraPosition = recordKind(
  'CameraPosition',
  { checks: nullThenObject('', 'asyncGeometryFactory'), form: 'fixed' },
  {
    id,
    name: field<string>(),
    displayCRS: field<CrsRequest>(),
    // This kind is given the geometry factory in the model manager's place.
    geoPosition: derived<Point>(({ value, modelManager }) =>
      (modelManager as unknown as AsyncGeometryFactory).create(value),
    ).kept(),
    bbox: field<CameraBox>().as('getBoundingBox'),
    height: field<number>(),
    yaw: field<number>(),
    pitch: field<number>(),
    roll: field<number>(),
    animationTime: field(800),
    fitMode: field<unknown>().hidden(),
  },
  {
    getYawPitchRoll: (model: Record<'getYaw' | 'getPitch' | 'getRoll', () => Promise<number | undefined>>) =>
      Promise.all([model.getYaw(), model.getPitch(), model.getRoll()]),
  },
);
export type CameraPositionModelBase = KindModel<typeof CameraPosition>;

export const CameraPositionModelCreator = (
  asyncGeometryFactory: AsyncGeometryFactory,
): Creator<CameraPositionModelBase> => {
  const create = NewModelCreator(CameraPosition.ModelAssetBased);
  return (asset, ...more) => create(asset, asyncGeometryFactory, ...more);
};

const isText = (value: unknown): boolean => typeof value === 'string';
const isNumber = (value: unknown): boolean => typeof value === 'number';

/** What each value may be besides a promise or nothing, in the order in which they are tested. */
export const cameraValueTests: Readonly<Record<string, (value: unknown) => boolean>> = {
  name: isText,
  displayCRS: (value) => isText(value) || isObject(value),
  geoPosition: isObject,
  bbox: isObject,
  height: isNumber,
  yaw: isNumber,
  pitch: isNumber,
  roll: isNumber,
  animationTime: isNumber,
};

const CameraPositionOfValues = valueModel(
  'CameraPositionModel',
  CameraPosition,
  ['name', 'displayCRS', 'geoPosition', 'bbox', 'height', 'yaw', 'pitch', 'roll', 'animationTime', 'fitMode'],
  {
    checks: (...values) => {
      Object.entries(cameraValueTests).forEach(([name, isValid], index) => {
        const value = values[index];
        if (!isAbsent(value) && !isPromise(value) && !isValid(value)) {
          throw new Error(`InvalidArgument: Invalid ${name} provided.`);
        }
      });
    },
  },
);

/** Immutable: callers may change the CRS definition that they get, so each gets a copy. */
export class CameraPositionModel extends CameraPositionOfValues {
  override readonly getDisplayCRS = async (): Promise<CrsRequest | undefined> =>
    cloneObject(await CameraPositionOfValues.prototype.getDisplayCRS.call(this));
}
