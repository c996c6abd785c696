import { checkIfIsBoolean, checkIfIsObjectWithMethods, isPlainObject } from '../../kernel/checks';
import type { FactoryPattern } from '../../kernel/factories';
import { IdGen } from '../../kernel/ids';
import { nullThenObject, objectOnly, providedThenObject } from '../argument-checks';
import {
  derived,
  field,
  id,
  type KindModel,
  type KindRecord,
  type Member,
  type Members,
  recordKind,
  referenceOrEmpty,
  references,
  requiredReference,
  requiredReferences,
  type Serialisable,
  type,
  valueModel,
} from '../kit';

/** The layer tree of a map: entries, which are layers, and groups of entries and groups. */

interface Bounds {
  getLowerBound(): Promise<number | null>;
  getUpperBound(): Promise<number | null>;
}

const boundMembers = { lowerBound: field<number | null>(null), upperBound: field<number | null>(null) };

const equalBounds = (checkName: string) => ({
  equals: async (model: Bounds, other: Bounds): Promise<boolean> => {
    checkIfIsObjectWithMethods(checkName, other, ['getLowerBound', 'getUpperBound']);
    const [lower, upper, otherLower, otherUpper] = await Promise.all([
      model.getLowerBound(),
      model.getUpperBound(),
      other.getLowerBound(),
      other.getUpperBound(),
    ]);
    return lower === otherLower && upper === otherUpper;
  },
});

/** The camera heights at which an entry is displayed. */
export const HeightBounds = recordKind(
  'HeightBounds',
  { checks: objectOnly() },
  { id, ...boundMembers },
  equalBounds('heightBoundsModel'),
);
export type HeightBoundsModel = KindModel<typeof HeightBounds>;

const NoHeightBounds = valueModel('EmptyHeightBoundsModel', HeightBounds, ['lowerBound', 'upperBound']);
export const EmptyHeightBoundsModel: HeightBoundsModel = new NoHeightBounds(null, null);

const scaleBoundsChecks = providedThenObject('@__asset', '@__modelManager');

export const ScaleBoundsEntry = recordKind(
  'ScaleBoundsEntry',
  { checks: scaleBoundsChecks },
  { id, ...boundMembers },
  equalBounds('scaleBoundsEntryModel'),
);
export type ScaleBoundsEntryModel = KindModel<typeof ScaleBoundsEntry>;

type ScaleRanges = readonly { readonly lowerBound?: number | null; readonly upperBound?: number | null }[];

/** Lists of scale ranges are equal when each pair is; an absent bound counts as null. */
export function equalScaleRanges(
  a: ScaleRanges | null | undefined,
  b: ScaleRanges | null | undefined,
): boolean {
  if (!a || !b) return !a && !b;
  return (
    a.length === b.length &&
    a.every(
      ({ lowerBound = null, upperBound = null }, index) =>
        lowerBound === (b[index]!.lowerBound ?? null) && upperBound === (b[index]!.upperBound ?? null),
    )
  );
}

/** The scale denominators at which an entry is displayed; null for all. */
export const ScaleBoundsEntries = recordKind(
  'ScaleBoundsEntries',
  { checks: scaleBoundsChecks, form: 'fixed' },
  {
    id,
    entries: derived<ScaleBoundsEntryModel[] | null>(({ value, modelManager }) =>
      Array.isArray(value)
        ? Promise.all(value.map((entry) => modelManager.getModel('scaleBoundsEntry', entry)))
        : null,
    ).kept(),
  },
  {
    equals: async (model: Serialisable, other: Serialisable): Promise<boolean> => {
      checkIfIsObjectWithMethods('ScaleBoundsEntriesModel', other, ['toAsset']);
      const [own, others] = await Promise.all([model.toAsset(), other.toAsset()]);
      return equalScaleRanges(own.entries as ScaleRanges | null, others.entries as ScaleRanges | null);
    },
  },
);
export type ScaleBoundsEntriesModel = KindModel<typeof ScaleBoundsEntries>;

const NoScaleBounds = valueModel('EmptyScaleBoundsEntriesModel', ScaleBoundsEntries, ['entries']);
export const EmptyScaleBoundsEntriesModel: ScaleBoundsEntriesModel = new NoScaleBounds(null);

/** Bounds always stand inline; whatever is no record means that there are none. */
const boundsOr = <M>({ read }: Member<M>, none: M): Member<M> =>
  derived((reading) => (isPlainObject(reading.value) ? read(reading) : none)).kept();

const entryMembers = {
  dataset: requiredReference('dataset').kept(),
  visible: field(true).as('isVisible'),
  opacity: field(1),
  style: referenceOrEmpty('style').kept(),
} satisfies Members;

export const LegendEntry = recordKind(
  'LegendEntry',
  { type: 'legendEntry', checks: objectOnly() },
  {
    id,
    name: field<string>(),
    type,
    ...entryMembers,
    pictogramStyle: referenceOrEmpty('pictogramStyle').kept(),
    originalId: field<string>().sync(),
    heightBounds: boundsOr(requiredReference('heightBounds'), EmptyHeightBoundsModel),
    scaleBoundsEntries: boundsOr(requiredReference('scaleBoundsEntries'), EmptyScaleBoundsEntriesModel),
    locatable: field(true).as('isLocatable'),
  },
);
export type LegendEntryModelBase = KindModel<typeof LegendEntry>;

const statusIds = new WeakMap<LegendEntryModelBase, string>();

/** The id under which the map knows an entry and tells of it: its own, unless it has none or shares it with another. */
export function statusIdOf(entry: LegendEntryModelBase): string {
  if (!statusIds.has(entry)) statusIds.set(entry, entry.getId() ?? IdGen());
  return statusIds.get(entry)!;
}

/** Gives each entry of a legend a status id of its own. Of several with one id, the one that is known by it keeps it. */
export function tellEntriesApart(entries: readonly LegendEntryModelBase[]): void {
  const taken = new Set<string>();
  for (const entry of new Set([...entries.filter((entry) => statusIds.has(entry)), ...entries])) {
    if (taken.has(statusIdOf(entry))) statusIds.set(entry, IdGen());
    taken.add(statusIdOf(entry));
  }
}

export interface LegendEntryGroupModelBase {
  toAsset(): Promise<KindRecord<typeof LegendEntryGroup>>;
  getId(): string | undefined;
  getName(): Promise<string | undefined>;
  getType(): Promise<string>;
  getLegendEntries(): Promise<LegendMember[]>;
  isExpanded(): Promise<boolean>;
}

export type LegendMember = LegendEntryModelBase | LegendEntryGroupModelBase;

/** Groups have members, layers have none. */
export const isLegendGroup = (member: LegendMember): member is LegendEntryGroupModelBase =>
  'getLegendEntries' in member;

/** The layers of a list in order, those of a group in its place. */
export async function flattenLegendEntries(
  members: readonly LegendMember[],
): Promise<LegendEntryModelBase[]> {
  const flattened = await Promise.all(
    members.map(async (member) =>
      isLegendGroup(member) ? flattenLegendEntries(await member.getLegendEntries()) : member,
    ),
  );
  return flattened.flat();
}

const collapsedGroups = new WeakSet<object>();

export const LegendEntryGroup = recordKind(
  'LegendEntryGroup',
  { type: 'legendEntryGroup', checks: providedThenObject() },
  {
    id,
    name: field<string>(),
    type,
    entries: references('legendEntry').kept().as('getLegendEntries'),
  },
  {
    getFlattenedLegendEntries: async (model: { getLegendEntries(): Promise<LegendMember[]> }) =>
      flattenLegendEntries(await model.getLegendEntries()),
    /** Whether the panel shows the group's members; no part of its record. */
    isExpanded: async (model: object): Promise<boolean> => !collapsedGroups.has(model),
    setExpanded: (model: object, value: boolean): boolean => {
      checkIfIsBoolean('value', value);
      if (value) collapsedGroups.delete(model);
      else collapsedGroups.add(model);
      return value;
    },
  },
);

export const Legend = recordKind(
  'Legend',
  { checks: nullThenObject('') },
  {
    id,
    name: field<string>(),
    entries: requiredReferences('legendEntry').kept().as('getLegendEntries'),
  },
);
export type LegendModelBase = KindModel<typeof Legend>;

export const legendEntryPatterns: FactoryPattern<LegendMember>[] = [
  { pattern: ['entries'], creator: LegendEntryGroup.create },
  { creator: LegendEntry.create },
];

/** The file of the device that a locally imported layer comes from. */
export const LocalFileInfo = recordKind(
  'LocalFileInfo',
  { checks: nullThenObject() },
  {
    id,
    file: field<unknown>(),
    fullName: field<string>(),
    creationTime: field<unknown>(),
    extension: field<string>(),
  },
);

/** The legend entry of a locally imported item. Its type text begins with a capital letter. */
export const StowbinEntry = recordKind(
  'StowbinEntry',
  { type: 'LegendEntry', checks: nullThenObject() },
  {
    id,
    type,
    ...entryMembers,
    name: field<string>(),
    itemType: field<string>().sync(),
    thumbnail: field<string>().sync(),
  },
);
