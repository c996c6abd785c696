import { getLogger } from '../../kernel/logging';
import { isLegendGroup, type LegendEntryModelBase, type LegendMember } from '../../model/legends/legends';
import type { LegendEvents } from '../../workspace';
import {
  isLayerItem,
  type LayerState,
  type LegendCaption,
  type LegendItem,
  type LegendItemDefault,
  readLayer,
} from './items';

const logger = getLogger('LegendPanel');

/** The top-level members after the edits; nothing when an edit does not fit the list. */
export function patchMembers(
  members: readonly LegendMember[],
  actions: LegendEvents['legendModified']['actions'],
): LegendMember[] | undefined {
  const patched = [...members];
  for (const { action, args } of actions.flatMap(({ result }) => result.groupActions ?? [result])) {
    const { legendEntry, position } = args;
    if (action === 'insert') {
      if (patched.includes(legendEntry) || (position ?? 0) > patched.length) return undefined;
      patched.splice(position ?? patched.length, 0, legendEntry);
    } else if (action === 'remove') {
      const [removed] = patched.splice(position ?? -1, 1);
      if (removed !== legendEntry) return undefined;
    }
  }
  return patched;
}

export type Line = LegendCaption | { readonly layer: LayerState; readonly depth: number };

/** Reads the legend as it is listed: the uppermost layer first, each group's title above its members. */
export class LineReader {
  /** Members never change, so an edit costs only the reading of what it replaced. */
  private readonly known = new WeakMap<LegendMember, { depth: number; lines: Promise<readonly Line[]> }>();

  async read(members: readonly LegendMember[], depth = 0): Promise<Line[]> {
    const lines = members.map((member) => {
      let known = this.known.get(member);
      if (known?.depth !== depth) {
        known = { depth, lines: this.readMember(member, depth) };
        this.known.set(member, known);
      }
      return known.lines;
    });
    return (await Promise.all(lines)).reverse().flat();
  }

  private async readMember(member: LegendMember, depth: number): Promise<Line[]> {
    try {
      if (!isLegendGroup(member)) return [{ layer: await readLayer(member), depth }];
      const name = await member.getName();
      const members = await member.getLegendEntries();
      // A group without a name has nothing to show but its members.
      if (!name) return await this.read(members, depth);
      return [{ legendType: 'group', name, depth }, ...(await this.read(members, depth + 1))];
    } catch (error) {
      logger.warn(`The layer ${member.getId()} cannot be read`, error);
      const name = await member.getName().catch(() => undefined);
      return [{ legendType: 'unreadable', name: name ?? member.getId() ?? '', depth }];
    }
  }
}

/** All copies of an entry name the one that they go back to. */
const originOf = (entry: LegendEntryModelBase): unknown => entry.getOriginalId() ?? entry.getId() ?? entry;

const captionKey = ({ legendType, depth, name }: LegendCaption): string => `${legendType} ${depth} ${name}`;

/** The items for the lines. What had an item keeps it, also when an edit has replaced it by a copy. */
export function matchItems(
  lines: readonly Line[],
  formerItems: readonly LegendItem[],
  createItem: (layer: LayerState) => LegendItemDefault,
): LegendItem[] {
  const layers = indexBy(formerItems.filter(isLayerItem), ({ entry }) => originOf(entry));
  const captions = indexBy(
    formerItems.filter((item) => item.legendType !== 'default'),
    captionKey,
  );
  return lines.map((line) => {
    if (!('layer' in line)) return captions.get(captionKey(line))?.shift() ?? line;
    const { layer, depth } = line;
    const item = layers.get(originOf(layer.entry))?.shift() ?? createItem(layer);
    if (item.entry !== layer.entry) item.takeOver(layer);
    item.depth(depth);
    return item;
  });
}

/** A legend may hold one entry, or one title, several times. */
export function indexBy<T>(items: readonly T[], keyOf: (item: T) => unknown): Map<unknown, T[]> {
  const index = new Map<unknown, T[]>();
  for (const item of items) index.set(keyOf(item), [...(index.get(keyOf(item)) ?? []), item]);
  return index;
}
