/*
 * Lets tests write legends as nested lists of names and read them back in the same form. Outlines
 * become assets, the shared model manager turns those into models, and outlinesOf turns the
 * members of an edited legend into outlines again for comparison. The remaining helpers wire the
 * builders and the legend handle together as a test needs them.
 */
import { createModelFactories } from '../model/categories';
import { PlainAssetModelManager } from '../model/document/model-manager';
import { isLegendGroup, type LegendMember, type LegendModelBase } from '../model/legends/legends';
import { ActiveLegendHandle } from './active-legend';
import {
  LegendEntryGroupModelBuilder,
  type LegendEntryGroupModelBuilderFactory,
  LegendModelBuilder,
} from './legend-builders';
import { LegendEntryModelBuilder } from './legend-entry-builder';

/** A layer by its name, which is its id too, or a group: its name followed by its members. */
export type Outline = string | readonly Outline[];

export const modelManager = new PlainAssetModelManager();
// The geometry factory rejects whatever it is asked for; the assets made from outlines hold no
// geometry.
modelManager.config = () =>
  createModelFactories({ asyncGeometryFactory: { create: () => Promise.reject() } });

/**
 * For example, ['G', 'a', 'b'] becomes a group with id and name 'G' and the entries 'a' and 'b'.
 * Each layer gets a dataset without sources.
 */
const toAsset = (outline: Outline): object => {
  if (typeof outline === 'string')
    return { id: outline, name: outline, dataset: { id: outline, sources: [] } };
  const [name, ...members] = outline;
  return { id: name, name: name || undefined, entries: members.map(toAsset) };
};

export const legendOf = (...outlines: Outline[]): Promise<LegendModelBase> =>
  modelManager.getModel('legend', {
    id: 'legend',
    name: 'Legend',
    entries: outlines.map(toAsset),
  });

export const memberOf = (outline: Outline): Promise<LegendMember> =>
  modelManager.getModel('legendEntry', toAsset(outline));

/**
 * Calls outlinesOf for a group, which calls this again for each member, so any depth is covered.
 * Promise.all keeps the members in their order.
 */
export async function outlineOf(member: LegendMember): Promise<Outline> {
  const name = (await member.getName()) ?? '';
  return isLegendGroup(member) ? [name, ...(await outlinesOf(await member.getLegendEntries()))] : name;
}

export const outlinesOf = (members: readonly LegendMember[]): Promise<Outline[]> =>
  Promise.all(members.map(outlineOf));

const createGroupBuilder: LegendEntryGroupModelBuilderFactory = (group) =>
  new LegendEntryGroupModelBuilder(group);

export const createLegendBuilder = (legend: LegendModelBase): LegendModelBuilder =>
  new LegendModelBuilder(legend, createGroupBuilder);

/**
 * A test can put in its own legend builder factory. The type of the style factory is taken from
 * the fourth constructor parameter of ActiveLegendHandle and so follows it.
 */
export const createLegendHandle = (
  legendBuilderFactory = createLegendBuilder,
  styleFactory?: ConstructorParameters<typeof ActiveLegendHandle>[3],
): ActiveLegendHandle =>
  new ActiveLegendHandle(
    legendBuilderFactory,
    (entry) => new LegendEntryModelBuilder(entry),
    createGroupBuilder,
    styleFactory,
  );
