/*
 * Checks how a legend builder edits a tree of entries and groups, and which action it reports for
 * each edit. Trees are written as outlines: a text is a member, and a list is a group with its
 * name in front. Each case builds a legend from an outline, edits it through a builder and
 * compares two things, the outline of the resulting model and a summary of the action with names
 * in place of members. Refused edits must leave both the outline and the journals without a
 * change.
 */
import { describe, expect, it } from 'vitest';
import { isLegendGroup, type LegendMember, type LegendModelBase } from '../model/legends/legends';
import { createLegendBuilder, legendOf, memberOf, type Outline, outlinesOf } from './legend.fixture';
import type { LegendAction, LegendPlacement } from './legend-builders';
import type { LegendEntryGroupModel } from './legend-models';

/**
 * Without the groups, the layers are A at 0, B at 1 and K at 2; at the top level, A is at 0 and G1
 * at 1. The expected positions below use both ways of counting.
 */
const nested: Outline[] = ['A', ['G1', 'B', ['G2', 'K']]];

const outlineOfLegend = async (legend: LegendModelBase): Promise<Outline[]> =>
  outlinesOf(await legend.getLegendEntries());

/**
 * Collects the members of all depths in one flat record, so names must differ within the tree: of
 * two equal ones only one is kept.
 */
async function byName(members: readonly LegendMember[]): Promise<Record<string, LegendMember>> {
  const named = members.map(async (member) => ({
    [(await member.getName()) ?? '']: member,
    ...(isLegendGroup(member) && (await byName(await member.getLegendEntries()))),
  }));
  return Object.assign({}, ...(await Promise.all(named)));
}

/** An action with names in place of members. */
async function summaryOf({ action, args, groupActions }: LegendAction): Promise<unknown[]> {
  // The position of the action counts layers through all groups, while those of its group actions
  // count places at the top level. Without group actions the summary has three items, so a row
  // also tells whether there were any.
  const summary = [action, await args.legendEntry.getName(), args.position];
  return groupActions === undefined ? summary : [...summary, await Promise.all(groupActions.map(summaryOf))];
}

/**
 * An edit anywhere inside G1 shows at the top level as the old group taken out and its copy put in
 * at the same place.
 */
const replacedG1 = [
  ['remove', 'G1', 1],
  ['insert', 'G1', 1],
];

describe('a legend builder', () => {
  it('copies the groups around a change and keeps every other member', async () => {
    const legend = await legendOf(...nested);
    const before = await byName(await legend.getLegendEntries());
    // Set before the edit, to see below that the copy of the group takes this state over.
    (before.G1 as LegendEntryGroupModel).setExpanded(false);
    const builder = createLegendBuilder(legend);
    // X goes in front of K. A and B are the layers before it, so its position is 2.
    const action = await builder.insertLegendEntry(memberOf('X'), 'K');
    expect(await summaryOf(action)).toEqual(['insert', 'X', 2, replacedG1]);

    const edited = await builder.getModel();
    expect(await outlineOfLegend(edited)).toEqual(['A', ['G1', 'B', ['G2', 'X', 'K']]]);
    expect(await outlineOfLegend(legend)).toEqual(nested);
    const after = await byName(await edited.getLegendEntries());
    // Compared as objects: members outside the change are the very same ones, not equal copies.
    // Both groups around K are copies under new ids, though their names stay.
    for (const name of ['A', 'B', 'K']) expect(after[name], name).toBe(before[name]);
    for (const name of ['G1', 'G2']) expect(after[name]?.getId(), name).not.toBe(before[name]?.getId());
    expect(await (after.G1 as LegendEntryGroupModel).isExpanded()).toBe(false);
    const [removed, inserted] = action.groupActions ?? [];
    expect(removed?.args.legendEntry).toBe(before.G1);
    expect(inserted?.args.legendEntry).toBe(after.G1);
  });

  type Builder = ReturnType<typeof createLegendBuilder>;
  // The table below is made before any builder exists, so each helper returns a function that
  // waits for one.
  const insert = (placement?: LegendPlacement, after?: boolean) => (builder: Builder) =>
    builder.insertLegendEntry(memberOf('X'), placement, after);
  const insertAfter = (placement?: LegendPlacement) => (builder: Builder) =>
    builder.insertLegendEntryAfter(memberOf('X'), placement);
  const remove = (entry: LegendPlacement) => (builder: Builder) => builder.removeLegendEntry(entry);
  const g1 = ['G1', 'B', ['G2', 'K']];

  // Index 2 is the end of the top level, yet the action says 3, because A, B and K come before X.
  // Plain appending reports no position and no group actions.
  it.each([
    ['appends', insert(), ['insert', 'X', undefined], ['A', g1, 'X']],
    ['appends behind nothing', insertAfter(), ['insert', 'X', undefined], ['A', g1, 'X']],
    ['inserts at an index', insert(1), ['insert', 'X', 1, [['insert', 'X', 1]]], ['A', 'X', g1]],
    ['inserts at the end', insert(2), ['insert', 'X', 3, [['insert', 'X', 2]]], ['A', g1, 'X']],
    ['inserts behind an index', insert(0, true), ['insert', 'X', 1, [['insert', 'X', 1]]], ['A', 'X', g1]],
    ['inserts behind a group', insert('G1', true), ['insert', 'X', 3, [['insert', 'X', 2]]], ['A', g1, 'X']],
    [
      'inserts behind a group in a group',
      insert('G2', true),
      ['insert', 'X', 3, replacedG1],
      ['A', ['G1', 'B', ['G2', 'K'], 'X']],
    ],
    [
      'counts layers behind a group',
      insertAfter('G1'),
      ['insert', 'X', 3, [['insert', 'X', 2]]],
      ['A', g1, 'X'],
    ],
    ['removes the last of a group', remove('K'), ['remove', 'K', 2, replacedG1], ['A', ['G1', 'B', ['G2']]]],
    ['removes a group', remove('G1'), ['remove', 'G1', 1, [['remove', 'G1', 1]]], ['A']],
    ['removes by index', remove(0), ['remove', 'A', 0, [['remove', 'A', 0]]], [g1]],
  ])('%s', async (_what, edit, summary, outline) => {
    const builder = createLegendBuilder(await legendOf(...nested));
    expect(await summaryOf(await edit(builder))).toEqual(summary);
    expect(await outlineOfLegend(await builder.getModel())).toEqual(outline);
  });

  // The top level has two entries: inserting accepts 0 to 2 and removing 0 to 1. Behind index 2
  // would be place 3, which is refused like the index 3 itself. B exists, but inside G1, where
  // insertLegendEntryAfter does not look.
  it.each([
    ['an unknown id', insert('Z')],
    ['an index below the list', insert(-1)],
    ['an index beyond the end', insert(3)],
    ['a place behind the end', insert(2, true)],
    ['a fraction', insert(0.5)],
    ['a record that is no member', insert({} as never)],
    ['a place inside a group for the top level', insertAfter('B')],
    ['the removal of an unknown id', remove('Z')],
    ['the removal of an index beyond the end', remove(2)],
  ])('refuses %s and changes nothing', async (_what, edit) => {
    const builder = createLegendBuilder(await legendOf(...nested));
    const journals: unknown[] = [];
    builder.setOnTransactionCommitHandler((journal) => journals.push(journal));
    await expect(edit(builder)).rejects.toThrow('Invalid value provided for placement');
    expect(await outlineOfLegend(await builder.getModel())).toEqual(nested);
    // Two calls on the builder, the refused edit and getModel, give two journals, both empty.
    expect(journals).toEqual([[], []]);
  });

  // The search by id goes into a group before it goes on to the next entry, so "A" means the one
  // in G1. A member given as an object is matched by itself, which reaches the second one.
  it('finds the first of two members with one id, unless the other is given itself', async () => {
    const legend = await legendOf(['G1', 'A'], 'A');
    const second = (await legend.getLegendEntries())[1]!;
    const builder = createLegendBuilder(legend);
    await builder.removeLegendEntry(second);
    expect(await outlineOfLegend(await builder.getModel())).toEqual([['G1', 'A']]);
    const other = createLegendBuilder(legend);
    await other.removeLegendEntry('A');
    expect(await outlineOfLegend(await other.getModel())).toEqual([['G1'], 'A']);
  });
});
