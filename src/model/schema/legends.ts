/*
 * Describes legends as trees whose entries are either single datasets with their display settings
 * or groups that hold further entries.
 */
import {
  anyOf,
  between,
  boolean,
  closed,
  listOf,
  nonEmptyListOf,
  number,
  open,
  ref,
  refTo,
  type Schema,
  text,
  type ValueOf,
} from './authoring';
import { style } from './styles';

export interface LegendEntryGroup {
  id: string;
  name?: string;
  entries: (ValueOf<typeof entry> | LegendEntryGroup)[];
}

/**
 * Nothing compares the two, so a lower bound above the upper one passes.
 */
const bounds = { lowerBound: number, upperBound: number };

export const entry = closed(
  { id: text, dataset: text },
  {
    name: text,
    visible: boolean,
    opacity: between(0, 1),
    style: ref({ style }),
    heightBounds: open({}, { id: text, ...bounds }),
    scaleBoundsEntries: open({}, { id: text, entries: nonEmptyListOf(open({}, bounds)) }),
  },
);

/**
 * The group is named by text because it is declared below and holds this list itself.
 */
const entries = listOf(anyOf(ref({ entry }), refTo<LegendEntryGroup>('legendEntryGroup')));

export const legendEntryGroup: Schema<LegendEntryGroup> = closed({ id: text, entries }, { name: text });

export const legend = closed({ id: text, name: text, entries });
