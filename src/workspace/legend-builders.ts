import {
  checkIfIsFunction,
  checkIfIsNotNull,
  checkIfIsObject,
  checkIfIsObjectWithMethods,
  hasMethod,
  isAbsent,
  isObject,
} from '../kernel/checks';
import { keepPending, type Pending } from '../kernel/promises';
import { type Modifier, TransactionDecorator } from '../kernel/transactions';
import {
  flattenLegendEntries,
  isLegendGroup,
  type LegendEntryGroupModelBase,
  type LegendMember,
  type LegendModelBase,
} from '../model/legends/legends';
import { LegendEntryGroupModel, LegendModel } from './legend-models';
import { findMember, type LegendPlace, noteCopy } from './legend-places';

/**
 * The builders that edit legends by copying: a change copies the groups around it and leaves every other member as
 * it is, so that a legend which was handed out never changes.
 */

/** Names a member by its id or by itself, or a place in a list by its index. */
export type LegendPlacement = string | number | LegendMember;

const refuse = (rule: string): never => {
  throw new Error(rule);
};
const refusePlacement = (): never => refuse('Invalid value provided for placement');

const withInserted = <T>(list: readonly T[], index: number, member: T): T[] => [
  ...list.slice(0, index),
  member,
  ...list.slice(index),
];
const without = <T>(list: readonly T[], index: number): T[] => list.filter((_member, at) => at !== index);

/** Copies one group with other members. */
export class LegendEntryGroupModelBuilder {
  private readonly name: Promise<string | undefined>;
  private readonly isExpanded: Promise<boolean>;
  private members: Pending<readonly LegendMember[]>;

  constructor(model: LegendEntryGroupModelBase) {
    checkIfIsObject('model', model);
    for (const name of ['getLegendEntries', 'getName', 'isExpanded'] as const) {
      checkIfIsFunction(name, model[name]);
    }
    this.name = keepPending(model.getName());
    this.isExpanded = keepPending(model.isExpanded());
    this.members = keepPending(model.getLegendEntries());
  }

  async getModel(): Promise<LegendEntryGroupModel> {
    const [name, members, isExpanded] = await Promise.all([this.name, this.members, this.isExpanded]);
    return new LegendEntryGroupModel(name ?? '', members, isExpanded);
  }

  async insertLegendEntry(entry: LegendMember, placement?: LegendPlacement | null, after?: boolean) {
    checkIfIsNotNull('legendEntry', entry);
    const members = await this.members;
    const index = isAbsent(placement)
      ? members.length
      : indexIn(members, placement) + (after === true ? 1 : 0);
    this.members = withInserted(members, index, entry);
  }

  async removeLegendEntry(entry: LegendPlacement) {
    checkIfIsNotNull('legendEntry', entry);
    const members = await this.members;
    this.members = without(members, indexIn(members, entry));
  }

  async replaceLegendEntry(oldEntry: LegendMember, newEntry: LegendMember) {
    await this.insertLegendEntry(newEntry, oldEntry);
    await this.removeLegendEntry(oldEntry);
  }
}

function indexIn(members: readonly LegendMember[], placement: LegendPlacement): number {
  if (typeof placement === 'number') return placement;
  if (typeof placement !== 'string') {
    if (!isObject(placement)) return refusePlacement();
    if (!hasMethod(placement, 'getId')) return refuse("Legend entry doesn't have getId method");
    const index = members.indexOf(placement);
    if (index !== -1) return index;
  }
  const id = typeof placement === 'string' ? placement : placement.getId();
  const index = members.findIndex((member) => member.getId() === id);
  return index === -1 ? refuse('Invalid value provided for legendEntry') : index;
}

export type LegendEntryGroupModelBuilderFactory = (
  model: LegendEntryGroupModelBase,
) => LegendEntryGroupModelBuilder;

interface MemberChange {
  readonly action: 'insert' | 'remove';
  readonly args: {
    readonly legendEntry: LegendMember;
    /** Absent when the entry was appended to the legend. */
    readonly position?: number;
  };
}

/**
 * What one change did. Its position counts the legend's layers, groups opened; those of its group actions, which tell
 * the same change, count the top-level members.
 */
export interface LegendAction extends MemberChange {
  readonly groupActions?: readonly MemberChange[];
}

const change = (
  action: MemberChange['action'],
  legendEntry: LegendMember,
  position: number,
): MemberChange => ({ action, args: { legendEntry, position } });

const countLayers = async (members: readonly LegendMember[]): Promise<number> =>
  (await flattenLegendEntries(members)).length;

class PlainLegendModelBuilder {
  readonly #name: Promise<string | undefined>;
  readonly #createGroupBuilder: LegendEntryGroupModelBuilderFactory;
  #members: Pending<readonly LegendMember[]>;
  /** The copy that left the legend when a former one was named: it is the copy that comes back. */
  readonly #removedFor = new WeakMap<LegendMember, LegendMember>();

  constructor(
    model: LegendModelBase,
    legendEntryGroupModelBuilderFactory: LegendEntryGroupModelBuilderFactory,
  ) {
    checkIfIsObjectWithMethods('LegendModel', model, ['getLegendEntries', 'getName']);
    checkIfIsFunction('LegendEntryGroupModelBuilderFactory', legendEntryGroupModelBuilderFactory);
    this.#name = keepPending(model.getName());
    this.#members = keepPending(model.getLegendEntries());
    this.#createGroupBuilder = legendEntryGroupModelBuilderFactory;
  }

  async getModel(): Promise<LegendModelBase> {
    return new LegendModel(this.#name, [...(await this.#members)]);
  }

  /** Puts the entry ahead of the placement, or behind it. Without a placement it becomes the last of the legend. */
  async insertLegendEntry(
    pendingEntry: Pending<LegendMember>,
    pendingPlacement?: Pending<LegendPlacement | null | undefined>,
    after?: boolean,
  ): Promise<LegendAction> {
    const [members, given, placement] = await Promise.all([this.#members, pendingEntry, pendingPlacement]);
    if (!isObject(given)) return refuse('legendEntry is undefined or not an object');
    const entry = await this.#asRemoved(given);
    if (isAbsent(placement)) {
      this.#members = [...members, entry];
      return { action: 'insert', args: { legendEntry: entry } };
    }
    // The only place without a member that an entry can take is the end.
    if (placement === members.length && after !== true) {
      return this.#insertAt(members, members.length, entry, await countLayers(members));
    }
    const { member: neighbour, groups, index, position } = await placeOf(members, placement);
    const ahead = after === true ? position + (await countLayers([neighbour])) : position;
    if (groups.length === 0) {
      return this.#insertAt(members, after === true ? index + 1 : index, entry, ahead);
    }
    const groupActions = await this.#changeGroup(members, groups, (builder) =>
      builder.insertLegendEntry(entry, neighbour, after),
    );
    return { ...change('insert', entry, ahead), groupActions };
  }

  /** The same among the top-level members, always behind the placement. */
  async insertLegendEntryAfter(
    entry: Pending<LegendMember>,
    pendingPlacement?: Pending<LegendPlacement | null | undefined>,
  ): Promise<LegendAction> {
    const [members, placement] = await Promise.all([this.#members, pendingPlacement]);
    if (!isAbsent(placement) && (await placeOf(members, placement)).groups.length > 0) refusePlacement();
    return this.insertLegendEntry(entry, placement, true);
  }

  async removeLegendEntry(pendingEntry: Pending<LegendPlacement>): Promise<LegendAction> {
    const [members, wanted] = await Promise.all([this.#members, pendingEntry]);
    const { member: entry, groups, index, position } = await placeOf(members, wanted);
    if (typeof wanted === 'object') this.#removedFor.set(wanted, entry);
    if (groups.length === 0) {
      this.#members = without(members, index);
      return { ...change('remove', entry, position), groupActions: [change('remove', entry, index)] };
    }
    const groupActions = await this.#changeGroup(members, groups, (builder) =>
      builder.removeLegendEntry(entry),
    );
    return { ...change('remove', entry, position), groupActions };
  }

  /** A member that is moved, on its own or into a new group, keeps the edits that its holder does not know of. */
  async #asRemoved(given: LegendMember): Promise<LegendMember> {
    const removed = this.#removedFor.get(given);
    if (removed !== undefined || !isLegendGroup(given)) return removed ?? given;
    let builder: LegendEntryGroupModelBuilder | undefined;
    for (const member of await given.getLegendEntries()) {
      const current = await this.#asRemoved(member);
      if (current === member) continue;
      builder ??= this.#createGroupBuilder(given);
      await builder.replaceLegendEntry(member, current);
    }
    return builder === undefined ? given : noteCopy(given, await builder.getModel());
  }

  #insertAt(
    members: readonly LegendMember[],
    index: number,
    entry: LegendMember,
    position: number,
  ): LegendAction {
    this.#members = withInserted(members, index, entry);
    return { ...change('insert', entry, position), groupActions: [change('insert', entry, index)] };
  }

  /** Changes the innermost group; a copy of the top-level one takes its place. */
  async #changeGroup(
    members: readonly LegendMember[],
    groups: LegendPlace['groups'],
    edit: (builder: LegendEntryGroupModelBuilder) => Promise<void>,
  ): Promise<MemberChange[]> {
    const group = groups[0]!;
    const copy = await this.#copyGroups(groups, edit);
    const index = members.indexOf(group);
    this.#members = members.map((member) => (member === group ? copy : member));
    return [change('remove', group, index), change('insert', copy, index)];
  }

  async #copyGroups(
    [group, ...inner]: LegendPlace['groups'],
    edit: (builder: LegendEntryGroupModelBuilder) => Promise<void>,
  ): Promise<LegendEntryGroupModelBase> {
    const builder = this.#createGroupBuilder(group!);
    if (inner.length === 0) await edit(builder);
    else await builder.replaceLegendEntry(inner[0]!, await this.#copyGroups(inner, edit));
    return noteCopy(group!, await builder.getModel());
  }
}

/** Where the placement's member stands; a placement that names none is refused. */
async function placeOf(members: readonly LegendMember[], placement: LegendPlacement): Promise<LegendPlace> {
  if (typeof placement === 'number') {
    const member = members[placement];
    if (member === undefined) return refusePlacement();
    const position = await countLayers(members.slice(0, placement));
    return { member, groups: [], siblings: members, index: placement, position };
  }
  if (typeof placement !== 'string' && !hasMethod(placement, 'getId')) return refusePlacement();
  return (await findMember(members, placement)) ?? refusePlacement();
}

const legendEdits = ['insertLegendEntry', 'insertLegendEntryAfter', 'removeLegendEntry'] as const;

/** Holds the members of one legend and edits them at any depth. */
export const LegendModelBuilder = TransactionDecorator(PlainLegendModelBuilder, 'LegendModelBuilder', {
  transacted: [...legendEdits, 'getModel'],
  mutating: legendEdits,
});
export type LegendModelBuilder = InstanceType<typeof LegendModelBuilder>;
export type LegendModifier = Modifier<PlainLegendModelBuilder>;
