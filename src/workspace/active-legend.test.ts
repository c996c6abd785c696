/*
 * These tests drive a legend handle through loads, edits and transactions, and compare the legend
 * it then answers with an outline, a nested list of names in which a group's own name comes first.
 * Members are mostly taken once and used again after they have been edited, since the handle must
 * find the present copy from a former entry. Several tests leave promises unawaited on purpose, so
 * that the order in which edits, reads and transactions are asked for is itself under test. The
 * last suite applies the announced actions to plain lists and checks that they stay equal to the
 * handle's own.
 */
import { describe, expect, it, vi } from 'vitest';
import { LegendEntryStyle } from '../model/legends/entry-styles';
import {
  flattenLegendEntries,
  isLegendGroup,
  type LegendEntryModelBase,
  type LegendMember,
} from '../model/legends/legends';
import type { LegendEvents } from './active-legend';
import {
  createLegendBuilder,
  createLegendHandle,
  legendOf,
  memberOf,
  modelManager,
  type Outline,
  outlinesOf,
} from './legend.fixture';
import type { LegendModifier } from './legend-builders';
import { LegendEntryGroupModel } from './legend-models';

type Handle = ReturnType<typeof createLegendHandle>;
/**
 * The held members are read before the rename, so an edit works with objects that the legend has
 * since replaced.
 */
type Edit = (modifier: LegendModifier, held: Record<'entry' | 'group', LegendMember>) => Promise<unknown>;
type Actions = LegendEvents['legendModified']['actions'];

async function loaded(...outlines: Outline[]) {
  const handle = createLegendHandle();
  handle.loadModel(await legendOf(...outlines));
  // The spy hears edits only; a load announces legendChanged and adds no call here.
  const onModified = vi.fn<(event: string, payload: LegendEvents['legendModified']) => void>();
  handle.on('legendModified', onModified);
  return { handle, onModified };
}

/**
 * An outline shows names, not ids: a moved copy has a new id but still appears as A, while a
 * renamed one appears as B2.
 */
const outlineOfHandle = async (handle: Handle): Promise<Outline[]> =>
  outlinesOf(await handle.getLegendEntries());

/** A layer of the legend by its id. */
const layer = async (handle: Handle, id: string): Promise<LegendEntryModelBase> =>
  (await handle.getFlattenedLegendEntries()).find((entry) => entry.getId() === id)!;

const visibleLayers = async (handle: Handle): Promise<boolean[]> =>
  Promise.all((await handle.getFlattenedLegendEntries()).map((entry) => entry.isVisible()));

describe('the active legend', () => {
  it('lets early readers wait, and keeps its legend when a load is refused', async () => {
    const handle = createLegendHandle();
    // Asked for before any legend exists, so this promise stays pending until the first load;
    // awaiting it here would block the test.
    const early = handle.getModel();
    const legend = await legendOf('A');
    handle.loadModel(legend);
    // A read answers a new legend around the same entries, so its id differs from that of the
    // loaded one.
    expect((await early).getId()).not.toBe(legend.getId());
    // The check for an absent model comes before the current builder is touched, which is why A is
    // still there afterwards.
    expect(() => handle.loadModel(null as never)).toThrow('Expected model to be deinfed');
    expect(await outlineOfHandle(handle)).toEqual(['A']);
  });

  it('hears nothing more of a transaction on a legend that was replaced', async () => {
    const { handle, onModified } = await loaded('A');
    const { modifier, transaction } = await handle.openTransaction();
    // Loading B takes the commit handler off the builder of A. The open transaction can still
    // remove and commit, but silently, so the single call counted below comes from inserting C.
    handle.loadModel(await legendOf('B'));
    await modifier.removeLegendEntry('A');
    await transaction.commit();
    await handle.insertLegendEntry(await memberOf('C'));
    expect(await outlineOfHandle(handle)).toEqual(['B', 'C']);
    expect(onModified).toHaveBeenCalledOnce();
  });

  it('replaces an edited entry by a copy that names the configured one', async () => {
    const { handle, onModified } = await loaded('A', 'B');
    const entry = await layer(handle, 'B');
    // An opacity above the range ends at its upper bound: 1.7 becomes 1.
    const dimmed = await handle.setLegendEntryOpacity(entry, 1.7);
    // The rename starts from the copy, not from B, yet the original id of the second copy is still
    // B.
    const renamed = await handle.renameLegendEntry(dimmed, 'B2');
    expect(await dimmed.getOpacity()).toBe(1);
    expect([dimmed.getOriginalId(), renamed.getOriginalId()]).toEqual(['B', 'B']);
    expect((await handle.getLegendEntries())[1]).toBe(renamed);
    expect(await outlineOfHandle(handle)).toEqual(['A', 'B2']);
    expect(onModified).toHaveBeenCalledTimes(2);
    // The first call belongs to the opacity edit. Its copy goes in at index 1, in front of B,
    // which pushes B to index 2, where it is then removed. Each position therefore counts in the
    // list as it stands at that step.
    const [inserted, removed] = onModified.mock.calls[0]![1].actions;
    expect(inserted).toMatchObject({ method: 'insertLegendEntry', result: { args: { position: 1 } } });
    expect(inserted?.result.args.legendEntry).toBe(dimmed);
    expect(removed).toMatchObject({ method: 'removeLegendEntry', result: { args: { position: 2 } } });
    expect(removed?.result.args.legendEntry).toBe(entry);
  });

  it('takes a later edit of a layer to its copy, not to another layer of its id', async () => {
    const { handle } = await loaded('A', 'A');
    const second = (await handle.getFlattenedLegendEntries())[1]!;
    await handle.setLegendEntryOpacity(second, 0.5);
    // The held object is out of date after the opacity edit, and both layers have the id A. A
    // search by id alone would hide the first layer and give false, true.
    await handle.setLegendEntryVisibility(second, false);
    expect(await visibleLayers(handle)).toEqual([true, false]);
  });

  it('takes edits of one layer that are asked for at once, also in a group without a name', async () => {
    const { handle } = await loaded('A', ['', 'B']);
    const entry = await layer(handle, 'B');
    // Each edit is a transaction of its own, so the second waits for the first and then builds on
    // its copy. If it started from the held entry, one of the two changes would be lost.
    await Promise.all([handle.toggleLegendEntryVisibility(entry), handle.setLegendEntryOpacity(entry, 0.5)]);
    expect(await visibleLayers(handle)).toEqual([true, false]);
    // Who still shows the layer as visible asks for a hidden one, not for whatever it is not.
    const hidden = await handle.toggleLegendEntryVisibility(entry);
    expect(await visibleLayers(handle)).toEqual([true, false]);
    // The returned copy says hidden, so its opposite is visible. The opacity of 0.5 has been
    // carried through each copy since.
    const shown = await handle.toggleLegendEntryVisibility(hidden);
    expect(await visibleLayers(handle)).toEqual([true, true]);
    expect(await shown.getOpacity()).toBe(0.5);
    // Removal also follows the former entry to its newest copy, several edits later. The group
    // stays in the legend when its last layer goes.
    await handle.removeLegendEntry(entry);
    expect(await outlineOfHandle(handle)).toEqual(['A', ['']]);
  });

  it.each<[what: string, edit: Edit, outline: Outline[]]>([
    ['removes', (modifier, { entry }) => modifier.removeLegendEntry(entry), ['A', ['G']]],
    ['removes the group around', (modifier, { group }) => modifier.removeLegendEntry(group), ['A']],
    [
      'inserts beside',
      async (modifier, { entry }) => modifier.insertLegendEntry(await memberOf('N'), entry, true),
      ['A', ['G', 'B2', 'N']],
    ],
    [
      'moves',
      (modifier, { entry }) =>
        Promise.all([modifier.removeLegendEntry(entry), modifier.insertLegendEntry(entry, 0)]),
      ['B2', 'A', ['G']],
    ],
    [
      'groups',
      async (modifier, { entry }) => {
        await modifier.removeLegendEntry(entry);
        // The new group is built around the held entry, yet the outline expects B2 in it: members
        // inside an inserted group are brought up to date as well.
        await modifier.insertLegendEntry(new LegendEntryGroupModel('H', [entry], true));
      },
      ['A', ['G'], ['H', 'B2']],
    ],
  ])('in a transaction, %s an entry that was edited since it was taken', async (_what, edit, outline) => {
    const { handle } = await loaded('A', ['G', 'B']);
    const held = { entry: await layer(handle, 'B'), group: (await handle.getLegendEntries())[1]! };
    // Not awaited, so the rename takes the lock first and the transaction opens behind it. By the
    // time the edit runs, B has already been replaced by B2.
    const renamed = handle.renameLegendEntry(held.entry, 'B2');
    const { modifier, transaction } = await handle.openTransaction();
    await edit(modifier, held);
    await Promise.all([renamed, transaction.commit()]);
    expect(await outlineOfHandle(handle)).toEqual(outline);
  });

  it('reads behind edits, but past a transaction that its caller holds open', async () => {
    const { handle } = await loaded('A', 'B');
    const renamed = handle.renameLegendEntry(await layer(handle, 'A'), 'A2');
    const opening = handle.openTransaction();
    // This read is asked for while the transaction is still opening. It gets the legend as it was
    // when the transaction began, with the rename but without the removal of B.
    const early = outlineOfHandle(handle);
    const { modifier, transaction } = await opening;
    await modifier.removeLegendEntry('B');
    // This edit waits for the open transaction. Awaiting it here would stall the test, because the
    // commit that frees it comes later.
    const inserted = handle.insertLegendEntry(await memberOf('C'));
    expect([await early, await outlineOfHandle(handle)]).toEqual([
      ['A2', 'B'],
      ['A2', 'B'],
    ]);
    // The read below follows at once, without awaiting the commit, and must still show both the
    // removal of B and the insert that was waiting.
    const committed = transaction.commit();
    expect(await outlineOfHandle(handle)).toEqual(['A2', 'C']);
    await Promise.all([renamed, inserted, committed]);
  });

  it('stays whole and editable after a failed edit', async () => {
    const { handle, onModified } = await loaded('A', ['G', 'B']);
    const entry = await layer(handle, 'B');
    await expect(handle.setLegendEntryOpacity(entry, 'half' as never)).rejects.toThrow(
      'opacity is not a Number',
    );
    // Z was created outside the legend, so the search for its place fails before anything is
    // changed.
    const other = (await memberOf('Z')) as LegendEntryModelBase;
    await expect(handle.renameLegendEntry(other, 'X')).rejects.toThrow('Invalid value provided');
    await expect(handle.updateLegendEntryStyle(entry, {})).rejects.toThrow('is not a factory function');
    // The failures come before the first insert or removal, so the journals are empty, and an
    // empty journal is not announced.
    expect(onModified).not.toHaveBeenCalled();
    // A failed edit still ends its transaction; if one had kept the lock, this toggle would not
    // get its turn.
    await handle.toggleLegendEntryVisibility(entry);
    expect(await outlineOfHandle(handle)).toEqual(['A', ['G', 'B']]);
  });

  // Positions are held within the list: 9 becomes 2 and -1 becomes 0. Inside G, K to 2 goes behind
  // M, since it moves forward, and M to 0 goes in front of K, since it moves back. L to 1 is
  // already in place and is merely replaced by its copy.
  it.each<[name: string, position: number, outline: Outline[]]>([
    ['A', 2, [['G', 'K', 'L', 'M'], 'B', 'A']],
    ['B', 0, ['B', 'A', ['G', 'K', 'L', 'M']]],
    ['A', 9, [['G', 'K', 'L', 'M'], 'B', 'A']],
    ['G', 0, [['G', 'K', 'L', 'M'], 'A', 'B']],
    ['K', 2, ['A', ['G', 'L', 'M', 'K'], 'B']],
    ['M', -1, ['A', ['G', 'M', 'K', 'L'], 'B']],
    ['L', 1, ['A', ['G', 'K', 'L', 'M'], 'B']],
  ])('moves %s to %i in its own list', async (name, position, outline) => {
    const { handle } = await loaded('A', ['G', 'K', 'L', 'M'], 'B');
    // Groups appear only in the first part and inner layers only in the second; top-level layers
    // are in both, and the first match is taken.
    const members = [...(await handle.getLegendEntries()), ...(await handle.getFlattenedLegendEntries())];
    const member = members.find((candidate) => candidate.getId() === name)!;
    const moved = await handle.setLegendEntryPosition(member, position);
    expect(moved.getId()).not.toBe(name);
    expect(await outlineOfHandle(handle)).toEqual(outline);
  });

  // The member goes back beside a neighbour. L at index 1 returns behind K; A and K at index 0
  // have nothing before them, so they return in front of the sibling at index 1, which is G or L.
  it.each<[name: string, position: number]>([
    ['A', 1],
    ['K', 1],
    ['L', 0],
  ])('puts %s back when it cannot be inserted at %i', async (name, position) => {
    const handle = createLegendHandle((legend) => {
      const builder = createLegendBuilder(legend);
      // Taken before the property is overwritten, so that the wrapper calls the real method and
      // not itself.
      const { openTransaction } = builder;
      builder.openTransaction = async (options) => {
        const opened = await openTransaction(options);
        const { insertLegendEntry } = opened.modifier;
        opened.modifier.insertLegendEntry = async () => {
          // Only the first insert fails. The real method is put back before the throw, because the
          // handle needs it to return the member it has already removed.
          opened.modifier.insertLegendEntry = insertLegendEntry;
          throw new Error('No place');
        };
        return opened;
      };
      return builder;
    });
    handle.loadModel(await legendOf('A', ['G', 'K', 'L']));
    await expect(handle.setLegendEntryPosition(await layer(handle, name), position)).rejects.toThrow(
      'No place',
    );
    expect(await outlineOfHandle(handle)).toEqual(['A', ['G', 'K', 'L']]);
  });

  it('merges style changes into the style of the entry', async () => {
    const createStyle = (style: object) => new LegendEntryStyle.ModelAssetBased(style, modelManager);
    const handle = createLegendHandle(createLegendBuilder, createStyle);
    handle.loadModel(await legendOf());
    const style = { id: 's', display: 'layer', image: { id: 'i', format: 'image/jpeg', singleTile: true } };
    const asset = { id: 'A', dataset: { sources: [] }, style };
    const entry = (await modelManager.getModel('legendEntry', asset)) as LegendEntryModelBase;
    await handle.insertLegendEntry(entry);
    // The image is merged key by key: singleTile changes while its id and format stay. Replacing
    // the whole image would lose both.
    const edited = await handle.updateLegendEntryStyle(entry, {
      display: 'pins',
      image: { singleTile: false },
    });
    expect(await (await edited.getStyle()).toAsset()).toMatchObject({
      id: 's',
      display: 'pins',
      image: { id: 'i', format: 'image/jpeg', singleTile: false },
    });
  });
});

describe('the journal of the active legend', () => {
  const idsOf = (members: readonly LegendMember[]) => members.map((member) => member.getId());

  /** Replays what the changes say about plain lists: of the layers, and of the top-level members. */
  async function replay(actions: Actions, layers: LegendMember[], topLevel: LegendMember[]): Promise<void> {
    const apply = (
      action: string,
      list: LegendMember[],
      members: readonly LegendMember[],
      position?: number,
    ) => {
      // An insert without a position goes to the end. A removal must find exactly the expected ids
      // at its position, so a wrong index fails here and not only in the final comparison.
      if (action === 'insert') list.splice(position ?? list.length, 0, ...members);
      else expect(idsOf(list.splice(position!, members.length))).toEqual(idsOf(members));
    };
    for (const { result } of actions) {
      // Without groupActions one action describes both lists, so its position must be right in
      // each. With them, the top-level list follows those steps, while the layers follow the
      // action itself.
      const { action, args, groupActions = [result] } = result;
      apply(action, layers, await flattenLegendEntries([args.legendEntry]), args.position);
      for (const step of groupActions) {
        apply(step.action, topLevel, [step.args.legendEntry], step.args.position);
      }
    }
  }

  // Lists a group directly before its members, at any depth: G1 with B, G2 holding C, and D gives
  // G1, B, G2, C, D. One level of flattening is enough, because the inner calls already return
  // flat lists.
  async function withInner(members: readonly LegendMember[]): Promise<LegendMember[]> {
    const opened = members.map(async (member) =>
      isLegendGroup(member) ? [member, ...(await withInner(await member.getLegendEntries()))] : [member],
    );
    return (await Promise.all(opened)).flat();
  }

  /** Random numbers below a limit, the same in every run. */
  function createRandom(seed: number) {
    let state = seed;
    return (limit: number): number => {
      // The multiplication keeps the low 32 bits and the shift makes the state unsigned, so the
      // quotient is at least 0 and below 1. Seed 1 first gives 1015568748, about 0.236, which is 1
      // for a limit of 5.
      state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
      return Math.floor((state / 2 ** 32) * limit);
    };
  }

  it.each([1, 2, 3])('gives the new legend when it is replayed on the old one (seed %i)', async (seed) => {
    const random = createRandom(seed);
    const { handle } = await loaded('A', ['G1', 'B', ['G2', 'C'], 'D'], 'E');
    // Both lists are read from the handle once. After that only the replay changes them, so they
    // show what the journal alone yields.
    const layers: LegendMember[] = await handle.getFlattenedLegendEntries();
    const topLevel = await handle.getLegendEntries();

    const insert = async (step: number, neighbour: LegendMember | undefined): Promise<void> => {
      const isGroup = random(4) === 0;
      // A group brings another group inside it, so one insert adds a single top-level member but
      // two layers, K and L.
      const entry = await memberOf(isGroup ? [`G${step}`, `K${step}`, [`H${step}`, `L${step}`]] : `N${step}`);
      // The four choices are no placement, an index up to and including the end, a member, and a
      // member's id. With no neighbour the last two amount to no placement.
      const placement = [undefined, random(topLevel.length + 1), neighbour, neighbour?.getId()][random(4)];
      const { modifier, transaction } = await handle.openTransaction();
      await modifier.insertLegendEntry(entry, placement, typeof placement !== 'number' && random(2) === 0);
      await transaction.commit();
    };
    const edit = async (step: number): Promise<unknown> => {
      const members = await withInner(topLevel);
      const member = members[random(members.length)];
      const kind = random(5);
      // An emptied legend has no member to pick, so it is filled again by an insert.
      if (member === undefined || kind < 2) return insert(step, member);
      if (kind === 2) return handle.removeLegendEntry(random(4) === 0 ? random(topLevel.length) : member);
      if (kind === 3 && !isLegendGroup(member)) return handle.toggleLegendEntryVisibility(member);
      // Groups that drew kind 3 also end up here. The position may lie beyond a short list, which
      // the handle limits to the last index.
      return handle.setLegendEntryPosition(member, random(5));
    };

    for (let step = 0; step < 150; step++) {
      // The listener is set before the edit starts, or the event could be missed. It also demands
      // that each step announces something: a silent edit would leave the test waiting.
      const modified = new Promise<Actions>((resolve) => {
        handle.once('legendModified', (_event, { actions }) => resolve(actions));
      });
      await edit(step);
      await replay(await modified, layers, topLevel);
      expect(idsOf(layers)).toEqual(idsOf(await handle.getFlattenedLegendEntries()));
      expect(idsOf(topLevel)).toEqual(idsOf(await handle.getLegendEntries()));
    }
  });
});
