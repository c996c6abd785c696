import { hasMethod } from '../kernel/checks';
import { keepPending, type Pending } from '../kernel/promises';
import { TransactionDecorator } from '../kernel/transactions';
import type { LegendEntryStyleModelBase, PictogramStyleModel } from '../model/entry-styles';
import type { LegendEntryModelBase } from '../model/legends';
import { LegendEntryModel } from './legend-models';

/** What every entry offers; groups and other things cannot be copied as one. */
const entryGetters = ['getDataset', 'isVisible', 'isLocatable', 'getHeightBounds', 'getScaleBoundsEntries'];

class PlainLegendEntryModelBuilder {
  readonly #values;

  constructor(entry: LegendEntryModelBase) {
    if (!entryGetters.every((getter) => hasMethod(entry, getter))) {
      throw new Error('InvalidArgument: Invalid LegendEntryModel object is provided');
    }
    this.#values = {
      dataset: keepPending(entry.getDataset()),
      visible: keepPending(entry.isVisible()) as Pending<boolean>,
      opacity: keepPending(entry.getOpacity()) as Pending<number>,
      style: keepPending(entry.getStyle()) as Pending<LegendEntryStyleModelBase>,
      name: keepPending(entry.getName()) as Pending<string | undefined>,
      heightBounds: keepPending(entry.getHeightBounds()),
      scaleBoundsEntries: keepPending(entry.getScaleBoundsEntries()),
      pictogramStyle: keepPending(entry.getPictogramStyle()) as Pending<PictogramStyleModel>,
      locatable: keepPending(entry.isLocatable()) as Pending<boolean>,
      // A copy of a copy still names the configured entry.
      originalId: entry.getOriginalId() ?? entry.getId(),
    };
  }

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

  async setOpacity(pendingValue: Pending<number>) {
    const value = await pendingValue;
    this.#values.opacity = typeof value === 'number' ? Math.min(Math.max(value, 0), 1) : value;
    return this.#values.opacity;
  }
}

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
