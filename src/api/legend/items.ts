/*
 * Wraps one entry of the legend as the object that a script holds. Getters answer at once from a
 * remembered snapshot, `known`. Changes wait in a queue that belongs to the item, and an edit that
 * yields a new entry replaces the snapshot, so the next change starts from that entry. Setters for
 * name, visibility and opacity log their failures, while `setPriority` also hands its promise to
 * the script.
 */
import { checkThat, isAbsent } from '../../kernel/checks';
import { getLogger, logFailure } from '../../kernel/logging';
import type { Pending } from '../../kernel/promises';
import { SerialQueue } from '../../kernel/queues';
import { isLegendGroup, type LegendEntryModelBase, type LegendMember } from '../../model/legends/legends';
import type { LegendModifier } from '../../workspace/legend-builders';
import { findMember } from '../../workspace/legend-places';
import type { LegendItem, LegendPriority } from '../contract/legend';
import type { ApiRooms } from '../inputs';
import { checkMapIsOpen, createOperations, later, textAfter, unchecked } from '../operations';

export type LegendRooms = Pick<ApiRooms, 'models' | 'workspace' | 'lifetime'>;

const logger = getLogger('LegendItem');

/** Where each entry was last found or put. All items of an entry see it. */
export const priorities = new WeakMap<LegendMember, LegendPriority>();

function notImplemented(): never {
  throw new Error('Not yet implemented');
}

/** The place is made sure of before the entry leaves its own, so a failure changes nothing. */
async function move(modifier: LegendModifier, entry: LegendMember, placement: LegendPriority): Promise<void> {
  const members = await (await modifier.getModel()).getLegendEntries();
  const place = await findMember(members, entry);
  // An absent placement is valid and is handed on unchanged. A number or a string has to prove
  // itself below, and a value of another type is refused.
  let target = placement;
  let isPlace = isAbsent(placement);
  if (typeof placement === 'number') {
    const others = members.filter((member) => member !== place?.member);
    // The entry itself is left out of the count, because it is taken out before it is inserted
    // again. With four members, the entry among them, 9 becomes 3 and -2 becomes 0.
    target = Math.min(Math.max(placement, 0), others.length);
    // Tested after the clamping, so Infinity is valid and means the end, while NaN is refused, and
    // so is 1.5 among three others.
    isPlace = Number.isInteger(target);
  } else if (typeof placement === 'string') {
    const neighbour = await findMember(members, placement);
    // An entry cannot be placed by reference to itself.
    isPlace = neighbour !== undefined && neighbour.member !== place?.member;
  }
  if (place === undefined || !isPlace) throw new Error('Invalid value provided for placement');
  await modifier.removeLegendEntry(place.member);
  await modifier.insertLegendEntry(place.member, target);
}

export async function createLegendItem(
  { workspace, lifetime }: LegendRooms,
  member: LegendMember,
): Promise<LegendItem> {
  if (isLegendGroup(member)) throw new Error('A group of the legend cannot be a legend item');
  const { activeLegendHandleMain: legend, nameProvider } = workspace;
  const operation = createOperations('LegendItem', lifetime, {
    ...later,
    errback: unchecked,
    callback: unchecked,
  });

  // Answers a complete snapshot, so getters do not see a half-made change. The name comes in as a
  // pending value, which leaves it to the caller whether a service is asked for it.
  async function read(entry: LegendEntryModelBase, pendingName: Pending<string | undefined>) {
    const [name, opacity, isVisible] = await Promise.all([
      pendingName,
      entry.getOpacity(),
      entry.isVisible(),
    ]);
    return { entry, name, opacity, isVisible };
  }

  let known = await read(member, nameProvider.getName(member));
  let isRemoved = false;
  const changes = new SerialQueue();

  const unlessRemoved =
    <Args extends unknown[], Answer>(call: (...args: Args) => Answer) =>
    (...args: Args): Answer => {
      if (isRemoved) throw new Error('this legend entry has been removed');
      return call(...args);
    };

  // Both conditions are tested when the turn comes, not only at the call: while a change waits,
  // the map may be closed or an earlier `remove` may finish.
  const inTurn = (change: () => Promise<void>): Promise<void> =>
    changes.run(() => {
      checkMapIsOpen(lifetime);
      return unlessRemoved(change)();
    });

  /** `edit` answers the entry that has taken this one's place, if any. */
  const setter = <Value>(what: string, edit: (value: Value) => Promise<LegendEntryModelBase> | undefined) =>
    unlessRemoved((value: Value): void => {
      // `edit` runs within the turn and so finds `known` as the previous change left it. After
      // `setName` and `setOpacity` in a row, the opacity is set on the renamed entry.
      inTurn(async () => {
        const copy = await edit(value);
        if (copy === undefined) return;
        // A name that a service gave is not asked for again: the next change would wait for that service.
        const isRenamed = (await copy.getName()) !== (await known.entry.getName());
        known = await read(copy, isRenamed ? nameProvider.getName(copy) : known.name);
      }).catch(logFailure(logger, `Setting the ${what} of a legend item`));
    });

  async function place(placement: LegendPriority): Promise<void> {
    const { modifier, transaction } = await legend.openTransaction({ holder: 'a move by a script' });
    try {
      await move(modifier, known.entry, placement);
      // Reached only when the move has succeeded, so a refused placement leaves the old priority.
      priorities.set(known.entry, placement);
    } finally {
      // Done after a failure too, so that the transaction does not stay open.
      await transaction.commit();
    }
  }

  // Getters read `known` when they are called: right after a setter they still answer the old
  // value, until that change has had its turn. `setIsVisible` compares with `known` because the
  // legend is only asked to toggle, which would turn an equal value into its opposite.
  const item = {
    getId: unlessRemoved(() => known.entry.getId()),
    getName: unlessRemoved(() => known.name),
    getIsVisible: unlessRemoved(() => known.isVisible),
    getOpacity: unlessRemoved(() => known.opacity),
    getPriority: unlessRemoved(() => priorities.get(known.entry)),

    setName: setter('name', (name: string) => legend.renameLegendEntry(known.entry, name)),
    setIsVisible: setter('visibility', (isVisible: boolean) =>
      Boolean(isVisible) === known.isVisible ? undefined : legend.toggleLegendEntryVisibility(known.entry),
    ),
    setOpacity: setter('opacity', (opacity: number) => {
      // Thrown within the turn, so the script gets no exception and the failure is logged.
      checkThat(!Number.isNaN(opacity), 'opacity is not a Number');
      return legend.setLegendEntryOpacity(known.entry, opacity);
    }),
    setPriority: unlessRemoved((placement?: LegendPriority) => {
      const moved = inTurn(() => place(placement));
      // Few scripts look at the promise.
      moved.catch(logFailure(logger, 'Moving a legend item'));
      // The promise itself, not the one with the logging attached, so a script that waits for it
      // still sees the failure.
      return moved;
    }),

    remove: unlessRemoved(
      operation({
        takes: 0,
        run: () =>
          inTurn(async () => {
            await legend.removeLegendEntry(known.entry);
            // Set only after the legend has let the entry go: a failed removal leaves the item
            // usable, and changes queued behind a successful one are refused.
            isRemoved = true;
          }),
        failure: textAfter('Error while removing legend item: '),
      }),
    ),
  };

  // The second names share the functions of the first. These work on the variables above and not
  // on `this`, so a script may pass them around on their own.
  return {
    ...item,
    get_id: item.getId,
    get_name: item.getName,
    set_name: item.setName,
    get_isVisible: item.getIsVisible,
    set_isVisible: item.setIsVisible,
    get_opacity: item.getOpacity,
    set_opacity: item.setOpacity,
    get_priority: item.getPriority,
    set_priority: item.setPriority,
    fitLayer: notImplemented,
    get_isLocatable: notImplemented,
    set_isLocatable: notImplemented,
  };
}
