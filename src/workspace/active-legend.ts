import { isAbsent, isFunction, type PlainObject } from '../kernel/checks';
import { AnnouncingSource, type ChangeAnswer } from '../kernel/events';
import type { LockOptions } from '../kernel/locks';
import { objectsMerger } from '../kernel/objects';
import { createDeferred, keepPending } from '../kernel/promises';
import type { Journal, JournalRecord, Transaction } from '../kernel/transactions';
import type { LegendEntryStyleModelBase } from '../model/legends/entry-styles';
import {
  flattenLegendEntries,
  isLegendGroup,
  type LegendEntryModelBase,
  type LegendMember,
  type LegendModelBase,
} from '../model/legends/legends';
import type {
  LegendAction,
  LegendEntryGroupModelBuilderFactory,
  LegendModelBuilder,
  LegendModifier,
  LegendPlacement,
} from './legend-builders';
import type { LegendEntryModelBuilder } from './legend-entry-builder';
import { LegendModel } from './legend-models';
import { findMember, type LegendPlace, noteCopy } from './legend-places';

export interface LegendEvents {
  /** A legend was loaded. */
  legendChanged: { readonly model: LegendModelBase };
  /** The legend was edited: what each step did, in order. Replayed on the former legend, it gives the new one. */
  legendModified: { readonly actions: readonly (JournalRecord & { readonly result: LegendAction })[] };
}

/** One load's legend: its builder, and what lets reads pass a transaction that only its caller can end. */
class LoadedLegend {
  /** While a caller holds a transaction open: the legend as it was before. */
  private committed: Promise<LegendModelBase> | undefined;
  private readonly readers = new Set<(committed: Promise<LegendModelBase>) => void>();

  constructor(readonly builder: LegendModelBuilder) {}

  read(): Promise<LegendModelBase> {
    return (
      this.committed?.then(copyOf) ??
      new Promise((resolve, reject) => {
        const pass = (committed: Promise<LegendModelBase>): void => resolve(committed.then(copyOf));
        this.readers.add(pass);
        this.builder
          .getModel()
          .then(resolve, reject)
          .finally(() => this.readers.delete(pass));
      })
    );
  }

  async openForCaller(options: LockOptions = {}) {
    let committed: Promise<LegendModelBase> | undefined;
    const ending = (then: (() => unknown) | undefined) => (): void => {
      if (this.committed === committed) this.committed = undefined;
      then?.();
    };
    const opened = await this.builder.openTransaction({
      ...options,
      onRelease: ending(options.onRelease),
      onTimeout: ending(options.onTimeout),
    });
    committed = keepPending(opened.modifier.getModel());
    this.committed = committed;
    for (const pass of this.readers) pass(committed);
    this.readers.clear();
    // The caller gets its modifier only when the legend has been read.
    await Promise.allSettled([committed]);
    return opened;
  }
}

/** Each read answers a legend of its own. */
const copyOf = (legend: LegendModelBase): LegendModelBase =>
  new LegendModel(legend.getName(), legend.getLegendEntries());

/**
 * Holds the legend that the map shows. Each edit is one transaction and one "legendModified"; it replaces the entry
 * that it is given by a copy, which later edits find by the former entry too. While a caller holds a transaction open,
 * reads answer the legend as last committed and the handle's edits wait: the caller edits through its modifier.
 */
export class ActiveLegendHandle extends AnnouncingSource<LegendEvents> {
  private readonly firstLoad = createDeferred();
  private legend: LoadedLegend | undefined;

  constructor(
    private readonly createLegendBuilder: (model: LegendModelBase) => LegendModelBuilder,
    private readonly createEntryBuilder: (entry: LegendEntryModelBase) => LegendEntryModelBuilder,
    private readonly createGroupBuilder: LegendEntryGroupModelBuilderFactory,
    private readonly createStyle?: ((style: PlainObject) => LegendEntryStyleModelBase) | undefined,
  ) {
    super('ActiveLegendHandle');
    const factories = {
      legendModelBuilderFactory: createLegendBuilder,
      legendEntryModelBuilderFactory: createEntryBuilder,
      legendEntryGroupModelBuilderFactory: createGroupBuilder,
    };
    for (const [name, factory] of Object.entries(factories)) {
      if (!isFunction(factory)) throw new Error(`InvalidArgument: ${name} is not a factory function`);
    }
  }

  readonly loadModel = (model: LegendModelBase): ChangeAnswer => {
    if (isAbsent(model)) throw new Error('Expected model to be deinfed');
    const legendBuilder = this.createLegendBuilder(model);
    // Transactions that are still open on the former legend end without a word.
    this.legend?.builder.setOnTransactionCommitHandler(null);
    legendBuilder.setOnTransactionCommitHandler(this.onTransactionCommit);
    this.legend = new LoadedLegend(legendBuilder);
    this.firstLoad.resolve();
    return this.announce('legendChanged', { model });
  };

  readonly openTransaction = async (
    options?: LockOptions,
  ): Promise<{ modifier: LegendModifier; transaction: Transaction }> =>
    (await this.loaded()).openForCaller(options);

  readonly getModel = async (): Promise<LegendModelBase> => (await this.loaded()).read();

  readonly getLegendEntries = async (): Promise<LegendMember[]> => (await this.getModel()).getLegendEntries();

  readonly getFlattenedLegendEntries = async (): Promise<LegendEntryModelBase[]> =>
    flattenLegendEntries(await this.getLegendEntries());

  /** Without a placement the entry becomes the last one, which the map draws on top. */
  readonly insertLegendEntry = async (
    entry: LegendMember,
    placement?: LegendPlacement | null,
  ): Promise<LegendAction> => (await this.loaded()).builder.insertLegendEntry(entry, placement);

  readonly removeLegendEntry = async (entry: LegendPlacement): Promise<LegendAction> =>
    (await this.loaded()).builder.removeLegendEntry(entry);

  readonly replaceLegendEntry = async (
    oldEntry: LegendMember,
    newEntry: LegendMember,
  ): Promise<ChangeAnswer> => {
    await this.edit(async (modifier) => replace(modifier, (await find(oldEntry, modifier)).member, newEntry));
    return { finished: Promise.resolve() };
  };

  readonly setLegendEntryOpacity = (entry: LegendEntryModelBase, opacity: number) =>
    this.editCopy(entry, (builder) => builder.setOpacity(opacity));

  readonly renameLegendEntry = (entry: LegendEntryModelBase, name: string) =>
    this.editCopy(entry, (builder) => builder.setName(name));

  readonly setLegendEntryVisibility = (entry: LegendEntryModelBase, visible: boolean) =>
    this.editCopy(entry, (builder) => builder.setVisibility(visible));

  /** The opposite of what the given entry says, which is what its holder shows, whatever others did since. */
  readonly toggleLegendEntryVisibility = async (entry: LegendEntryModelBase) =>
    this.setLegendEntryVisibility(entry, !(await entry.isVisible()));

  /** The changes are a part of a style's record; they are merged into the entry's own. */
  readonly updateLegendEntryStyle = (entry: LegendEntryModelBase, styleChanges: PlainObject) =>
    this.editCopy(entry, async (builder, current) => {
      if (this.createStyle === undefined) {
        throw new Error('InvalidArgument: legendEntryStyleModelFromAssetFactory is not a factory function');
      }
      const style = await (await current.getStyle()).toAsset();
      return builder.setStyle(this.createStyle(objectsMerger(style, styleChanges)));
    });

  /** Moves a member within the list that holds it; a position beyond either end is that end. */
  readonly setLegendEntryPosition = (entry: LegendMember, position: number): Promise<LegendMember> =>
    this.edit(async (modifier) => {
      const place = await find(entry, modifier);
      const { member, groups, siblings, index } = place;
      const target = Math.min(Math.max(position, 0), siblings.length - 1);
      if (!Number.isInteger(target)) throw new Error('InvalidArgument: position must be an integer');
      const builder = isLegendGroup(member)
        ? this.createGroupBuilder(member)
        : this.createEntryBuilder(member);
      const copy = noteCopy<LegendMember>(member, await builder.getModel());
      // Inside a group a place is named by a neighbour, which nothing is to itself.
      if (groups.length > 0 && target === index) await replace(modifier, member, copy);
      else await move(modifier, place, copy, target);
      return copy;
    });

  private readonly onTransactionCommit = (journal: Journal): ChangeAnswer | undefined =>
    journal.length === 0
      ? undefined
      : this.announce('legendModified', { actions: journal as LegendEvents['legendModified']['actions'] });

  private async loaded(): Promise<LoadedLegend> {
    await this.firstLoad.promise;
    return this.legend!;
  }

  private async edit<T>(change: (modifier: LegendModifier) => Promise<T>): Promise<T> {
    const { builder } = await this.loaded();
    const { modifier, transaction } = await builder.openTransaction({ holder: 'an edit of the legend' });
    try {
      return await change(modifier);
    } finally {
      await transaction.commit();
    }
  }

  private editCopy(
    entry: LegendEntryModelBase,
    change: (builder: LegendEntryModelBuilder, current: LegendEntryModelBase) => Promise<unknown>,
  ): Promise<LegendEntryModelBase> {
    return this.edit(async (modifier) => {
      const current = (await find(entry, modifier)).member as LegendEntryModelBase;
      const builder = this.createEntryBuilder(current);
      await change(builder, current);
      const copy = noteCopy(current, await builder.getModel());
      await replace(modifier, current, copy);
      return copy;
    });
  }
}

async function find(entry: LegendMember, modifier: LegendModifier): Promise<LegendPlace> {
  const place = await findMember(await (await modifier.getModel()).getLegendEntries(), entry);
  if (place === undefined) throw new Error('Invalid value provided for placement');
  return place;
}

async function replace(modifier: LegendModifier, member: LegendMember, other: LegendMember): Promise<void> {
  await modifier.insertLegendEntry(other, member);
  await modifier.removeLegendEntry(member);
}

/** Puts the copy at another index of the member's list. When that fails, the member is back where it was. */
async function move(
  modifier: LegendModifier,
  { member, groups, siblings, index }: LegendPlace,
  copy: LegendMember,
  target: number,
): Promise<void> {
  await modifier.removeLegendEntry(member);
  try {
    if (groups.length === 0) await modifier.insertLegendEntry(copy, target);
    else await modifier.insertLegendEntry(copy, siblings[target], index < target);
  } catch (error) {
    await modifier.insertLegendEntry(member, siblings[index - 1] ?? siblings[1], index > 0);
    throw error;
  }
}
