/*
 * Makes a copy of a single legend entry in which some settings differ. The constructor reads the
 * source entry once and holds what it got in one record; the setters overwrite fields of that
 * record, and getModel hands the whole of it to a new LegendEntryModel. No setter touches the
 * source entry. Callers get the class wrapped by TransactionDecorator, which is told which methods
 * change state.
 */
import { hasMethod } from '../kernel/checks';
import { keepPending, type Pending } from '../kernel/promises';
import { TransactionDecorator } from '../kernel/transactions';
import type { LegendEntryStyleModelBase, PictogramStyleModel } from '../model/legends/entry-styles';
import type {
  HeightBoundsModel,
  LegendEntryModelBase,
  ScaleBoundsEntriesModel,
} from '../model/legends/legends';
import type { DatasetModelBase } from '../model/sources/composed-sources';
import { LegendEntryModel } from './legend-models';

/** What every entry offers; groups and other things cannot be copied as one. */
const entryGetters = ['getDataset', 'isVisible', 'isLocatable', 'getHeightBounds', 'getScaleBoundsEntries'];

/**
 * The writable fields are the ones that have a setter. The dataset, both bounds and the original
 * id are readonly and pass from the source entry to the copy as they are.
 */
interface EntryValues {
  readonly dataset: Promise<DatasetModelBase>;
  visible: Pending<boolean>;
  opacity: Pending<number>;
  style: Pending<LegendEntryStyleModelBase>;
  name: Pending<string | undefined>;
  readonly heightBounds: Promise<HeightBoundsModel>;
  readonly scaleBoundsEntries: Promise<ScaleBoundsEntriesModel>;
  pictogramStyle: Pending<PictogramStyleModel>;
  locatable: Pending<boolean>;
  readonly originalId: string | undefined;
}

class PlainLegendEntryModelBuilder {
  readonly #values: EntryValues;

  constructor(entry: LegendEntryModelBase) {
    // This test runs before the first getter is called, so an object that lacks one of the listed
    // getters fails here with one message and not halfway through the reads below.
    if (!entryGetters.every((getter) => hasMethod(entry, getter))) {
      throw new Error('InvalidArgument: Invalid LegendEntryModel object is provided');
    }
    this.#values = {
      dataset: keepPending(entry.getDataset()),
      visible: keepPending(entry.isVisible()),
      opacity: keepPending(entry.getOpacity()),
      style: keepPending(entry.getStyle()),
      name: keepPending(entry.getName()),
      heightBounds: keepPending(entry.getHeightBounds()),
      scaleBoundsEntries: keepPending(entry.getScaleBoundsEntries()),
      pictogramStyle: keepPending(entry.getPictogramStyle()),
      locatable: keepPending(entry.isLocatable()),
      // A copy of a copy still names the configured entry.
      originalId: entry.getOriginalId() ?? entry.getId(),
    };
  }

  /**
   * Nothing is awaited, so pending values enter the copy as promises. The arguments are positional
   * and must keep the order of the property list of LegendEntryModel, whose checks also go by
   * place.
   */
  getModel(): LegendEntryModelBase {
    const values = this.#values;
    return new LegendEntryModel(
      values.dataset,
      values.visible,
      values.opacity,
      values.style,
      values.name,
      values.originalId,
      values.heightBounds,
      values.scaleBoundsEntries,
      values.pictogramStyle,
      values.locatable,
    );
  }

  /**
   * Like the other setters apart from setOpacity, this stores the value unchecked and hands it
   * back. A bare value of the wrong kind is refused only when getModel builds the
   * LegendEntryModel.
   */
  setVisibility(value: Pending<boolean>) {
    this.#values.visible = value;
    return value;
  }

  setLotabality(value: Pending<boolean>) {
    this.#values.locatable = value;
    return value;
  }

  setName(value: Pending<string | undefined>) {
    this.#values.name = value;
    return value;
  }

  setStyle(value: Pending<LegendEntryStyleModelBase>) {
    this.#values.style = value;
    return value;
  }

  setPictogramStyle(value: Pending<PictogramStyleModel>) {
    this.#values.pictogramStyle = value;
    return value;
  }

  /**
   * A promise cannot be clamped, so the value is awaited first and the former opacity stays until
   * then. 1.7 becomes 1 and -0.2 becomes 0; something that is not a number is kept as it is, for
   * LegendEntryModel to refuse.
   */
  async setOpacity(pendingValue: Pending<number>) {
    const value = await pendingValue;
    this.#values.opacity = typeof value === 'number' ? Math.min(Math.max(value, 0), 1) : value;
    return this.#values.opacity;
  }
}

/**
 * One list serves both options below, so a new setter has to be added here to be transacted and to
 * count as mutating. getModel is transacted too, but only reads.
 */
const entrySetters = [
  'setVisibility',
  'setLotabality',
  'setName',
  'setStyle',
  'setPictogramStyle',
  'setOpacity',
] as const;

/** Copies one entry with other settings. */
export const LegendEntryModelBuilder = TransactionDecorator(
  PlainLegendEntryModelBuilder,
  'LegendEntryModelBuilder',
  { transacted: [...entrySetters, 'getModel'], mutating: entrySetters },
);
export type LegendEntryModelBuilder = InstanceType<typeof LegendEntryModelBuilder>;
