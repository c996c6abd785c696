/*
 * Models the display settings of an application and offers a builder for changing them. The
 * builder copies the four settings out of an existing model through its getters, lets the setters
 * replace them one at a time, and has getModel assemble a new model from what it then holds. A
 * setting may be a promise all along the way, as nothing here awaits one. Callers get the builder
 * wrapped by TransactionDecorator, not the plain class.
 */
import { checkThat, isAbsent, isObject, isPlainObject } from '../../kernel/checks';
import { isPromise, type Pending } from '../../kernel/promises';
import { TransactionDecorator } from '../../kernel/transactions';
import { nullThenObject, objectOnly } from '../argument-checks';
import { derived, field, id, type KindModel, recordKind, valueModel } from '../kit';

/** How coordinates and lengths are presented, the application's modes and its elevations. */

export interface LengthUnit {
  readonly displayName: string;
  readonly factor: number;
  readonly abbreviation: string;
  readonly scale: number[];
}

/**
 * A function rather than a shared constant, so that each fallback is an object of its own with its
 * own scale array.
 */
const metres = (): LengthUnit => ({
  displayName: 'meters',
  factor: 1,
  abbreviation: 'm',
  scale: [5, 10, 20, 50, 100, 200, 500, 1000, 2000, 5000, 10000, 20000, 50000],
});
/**
 * Only null or undefined falls back to metres. A unit that is present is taken whole: one with a
 * factor but no abbreviation is not filled up from the default.
 */
const unit = derived<LengthUnit>(({ value }) => (value as LengthUnit | null | undefined) ?? metres());

export const DisplayDescription = recordKind(
  'DisplayDescription',
  { checks: nullThenObject() },
  {
    id,
    format: field('DMS'),
    displayCrsMode: field('WGS84'),
    horizontalUnit: unit,
    verticalUnit: unit,
  },
);
export type DisplayDescriptionModelBase = KindModel<typeof DisplayDescription>;

/**
 * The order of these names is the order of the constructor's arguments, which getModel relies on.
 */
export const DisplayDescriptionModel = valueModel('DisplayDescriptionModel', DisplayDescription, [
  'format',
  'displayCrsMode',
  'horizontalUnit',
  'verticalUnit',
]);

/**
 * A promise passes at once; what it resolves to is not tested here.
 */
const isText = (value: unknown): boolean => typeof value === 'string' || isPromise(value);
const isRecord = (value: unknown): boolean => isPlainObject(value) || isPromise(value);

class PlainDisplayDescriptionModelBuilder {
  private format: Pending<string>;
  private displayCrsMode: Pending<string>;
  private horizontalUnit: Pending<LengthUnit>;
  private verticalUnit: Pending<LengthUnit>;

  /**
   * An absent model is told apart from a value of the wrong kind, so the absence test has to come
   * first.
   */
  constructor(displayDescriptionModel: DisplayDescriptionModelBase) {
    if (isAbsent(displayDescriptionModel)) throw new Error('ArgumentNull: displayDescriptionModel is null');
    checkThat(isObject(displayDescriptionModel), 'Invalid displayDescriptionModel provided.');
    // The getters' results are stored without waiting, which keeps the constructor synchronous.
    this.format = displayDescriptionModel.getFormat();
    this.displayCrsMode = displayDescriptionModel.getDisplayCrsMode();
    this.horizontalUnit = displayDescriptionModel.getHorizontalUnit();
    this.verticalUnit = displayDescriptionModel.getVerticalUnit();
  }

  setFormat(format: Pending<string>): void {
    // The check comes before the assignment, so a refused value leaves the former setting in
    // place.
    checkThat(isText(format), 'Invalid format provided.');
    this.format = format;
  }

  setDisplayCrsMode(mode: Pending<string>): void {
    checkThat(isText(mode), 'Invalid displayCrs provided.');
    this.displayCrsMode = mode;
  }

  setHorizontalUnit(horizontalUnit: Pending<LengthUnit>): void {
    checkThat(isRecord(horizontalUnit), 'Invalid horizontalUnit provided.');
    this.horizontalUnit = horizontalUnit;
  }

  setVerticalUnit(verticalUnit: Pending<LengthUnit>): void {
    checkThat(isRecord(verticalUnit), 'Invalid verticalUnit provided.');
    this.verticalUnit = verticalUnit;
  }

  getModel(): DisplayDescriptionModelBase {
    // The first two arguments are both texts, so the compiler would not notice if they were
    // swapped. The id of the model the builder started from is not handed on.
    return new DisplayDescriptionModel(
      this.format,
      this.displayCrsMode,
      this.horizontalUnit,
      this.verticalUnit,
    );
  }
}

const setters = ['setFormat', 'setDisplayCrsMode', 'setHorizontalUnit', 'setVerticalUnit'] as const;

/**
 * getModel is transacted but not listed as mutating, since it only reads the fields. A new setter
 * belongs in the setters list, which feeds both options.
 */
export const DisplayDescriptionModelBuilder = TransactionDecorator(
  PlainDisplayDescriptionModelBuilder,
  'DisplayDescriptionModelBuilder',
  { transacted: [...setters, 'getModel'], mutating: setters },
);

/** An application mode as the document names it. */
export const Mode = recordKind('Mode', { checks: objectOnly() }, { id, name: field<string>() });

export const Elevation = recordKind(
  'Elevation',
  { checks: nullThenObject() },
  { id, file: field<unknown>(), sampling: field<unknown>() },
);
