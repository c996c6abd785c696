import { isLegendGroup, type LegendEntryGroupModelBase, type LegendMember } from '../model/legends/legends';

/** Where a member stands in a legend. */
export interface LegendPlace {
  readonly member: LegendMember;
  /** The groups around the member, the top-level one first; none around a top-level member. */
  readonly groups: readonly LegendEntryGroupModelBase[];
  /** The list that holds the member. */
  readonly siblings: readonly LegendMember[];
  readonly index: number;
  /** How many layers of the whole legend stand ahead of the member. */
  readonly position: number;
}

/** The first member that matches, each group before its own members. */
async function findPlace(
  members: readonly LegendMember[],
  matches: (member: LegendMember) => boolean,
): Promise<LegendPlace | undefined> {
  let position = 0;
  const search = async (
    siblings: readonly LegendMember[],
    groups: readonly LegendEntryGroupModelBase[],
  ): Promise<LegendPlace | undefined> => {
    for (const [index, member] of siblings.entries()) {
      if (matches(member)) return { member, groups, siblings, index, position };
      if (isLegendGroup(member)) {
        const place = await search(await member.getLegendEntries(), [...groups, member]);
        if (place !== undefined) return place;
      } else {
        position++;
      }
    }
    return undefined;
  };
  return search(members, []);
}

/** For each copy that an edit made, the member that its line of copies began with. */
const origins = new WeakMap<LegendMember, LegendMember>();
const originOf = (member: LegendMember): LegendMember => origins.get(member) ?? member;

/** From now on whoever holds the member finds the copy in its place. */
export function noteCopy<M extends LegendMember>(member: LegendMember, copy: M): M {
  origins.set(copy, originOf(member));
  return copy;
}

/** Finds a member itself, else the copy that took its place, and only then one of its id: two may share that. */
export async function findMember(
  members: readonly LegendMember[],
  wanted: string | LegendMember,
): Promise<LegendPlace | undefined> {
  if (typeof wanted === 'string') return findPlace(members, (member) => member.getId() === wanted);
  const [id, origin] = [wanted.getId(), originOf(wanted)];
  return (
    (await findPlace(members, (member) => member === wanted)) ??
    (await findPlace(members, (member) => originOf(member) === origin)) ??
    (id === undefined ? undefined : findMember(members, id))
  );
}
