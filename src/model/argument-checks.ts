import {
  type Checker,
  checkIfIsObject,
  checkIfIsObjectWithMethods,
  checkIfIsPlainObject,
  checkIfObjectHasPropertiesThat,
  isAbsent,
  isObject,
  isPlainObject,
  type PlainObject,
} from '../kernel/checks';
import type { ArgumentCheck } from './kit';

/** What the constructors of models say of a wrong record or model manager. The texts differ by family. */

type CheckOne = (name: string, value: unknown) => void;

const both =
  (checkOne: CheckOne, assetName = 'asset', managerName = 'modelManager'): ArgumentCheck =>
  (asset, modelManager) => {
    checkOne(assetName, asset);
    checkOne(managerName, modelManager);
  };

/** Tells null from other wrong values; an absent value is a wrong one. Most texts end with a full stop. */
export const nullThenObject = (stop: '.' | '' = '.', managerName?: string): ArgumentCheck =>
  both(
    (name, value) => {
      if (value === null) throw new Error(`ArgumentNull: ${name} is null${stop}`);
      if (!isObject(value)) throw new Error(`InvalidArgument: Invalid ${name} provided${stop}`);
    },
    'asset',
    managerName,
  );

export const objectOnly = (stop: '.' | '' = '', word: 'Invalid' | 'invalid' = 'Invalid'): ArgumentCheck =>
  both((name, value) => {
    if (!isObject(value)) throw new Error(`InvalidArgument: ${word} ${name} provided${stop}`);
  });

export const objectProvided: ArgumentCheck = both((name, value) => {
  if (!isObject(value)) throw new Error(`InvalidArgument: ${name} must be provided`);
});

/** Tells absent values from other wrong ones. */
export const providedThenObject = (assetName?: string, managerName?: string): ArgumentCheck =>
  both(checkIfIsObject, assetName, managerName);

/** Any present record value is taken; the model manager must be an object too. */
export const presentThenObject: ArgumentCheck = (asset, modelManager) => {
  for (const [name, value] of Object.entries({ asset, modelManager })) {
    if (isAbsent(value)) throw new Error(`InvalidArgument: ${name} must be provided`);
  }
  if (!isObject(modelManager)) throw new Error('InvalidArgument: Invalid modelManager provided');
};

/** Bing's kinds have words of their own. */
export const plainRecordGiven = (asset: unknown): void => {
  if (isAbsent(asset)) throw new Error('InvalidArgument: asset has to be provided');
  if (!isPlainObject(asset)) throw new Error('InvalidArgument: asset has to be a plain object');
};

/** A record, then what the kind asks of its members, then the model manager. */
export const objectWith =
  (checkMembers: (asset: PlainObject) => void): ArgumentCheck =>
  (asset, modelManager) => {
    if (!isObject(asset)) throw new Error('InvalidArgument: Invalid asset provided');
    checkMembers(asset as PlainObject);
    if (!isObject(modelManager)) throw new Error('InvalidArgument: Invalid modelManager provided');
  };

/** A plain record whose named members pass their checks, in order, and a model manager that gives models. */
export const recordWith =
  (members: Record<string, Checker> = {}): ArgumentCheck =>
  (asset, modelManager) => {
    plainRecordWith(members)(asset, modelManager);
    checkIfIsObjectWithMethods('modelManager', modelManager, ['getModel']);
  };

/** The same for kinds that take no model manager. */
export const plainRecordWith =
  (members: Record<string, Checker> = {}): ArgumentCheck =>
  (asset) => {
    checkIfIsPlainObject('asset', asset);
    checkIfObjectHasPropertiesThat('asset', asset, members);
  };
