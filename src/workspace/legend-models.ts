/*
 * Defines the value classes from which edited legends are put together, each adding checks, and
 * for entries defaults, to a base class of the legend model. Legends and entries accept promises
 * in place of values, so a builder can pass on what it has not awaited, while groups want finished
 * values. What a promise later yields is not tested by these checks.
 */
import { checkIfIsArray, checkIfIsBoolean, checkIfIsString, isAbsent, isObject } from '../kernel/checks';
import { isPromise } from '../kernel/promises';
import { valueModel } from '../model/kit';
import { LegendEntryPictogramStyleModel, LegendEntryStyleModel } from '../model/legends/entry-styles';
import {
  EmptyHeightBoundsModel,
  EmptyScaleBoundsEntriesModel,
  Legend,
  LegendEntry,
  LegendEntryGroup,
  type LegendMember,
} from '../model/legends/legends';

/** Legends, groups and entries that code makes: the copies that take the place of the configured ones. */

export const LegendModel = valueModel('LegendModel', Legend, ['name', 'entries'], {
  // The legend builder passes the name as a promise, so a legend whose name resolves to undefined
  // gets through, while a bare undefined is refused.
  checks: (name, entries) => {
    if (typeof name !== 'string' && !isPromise(name)) {
      throw new Error('InvalidArgument: name is not a string or promise');
    }
    if (!Array.isArray(entries) && !isPromise(entries)) {
      throw new Error('InvalidArgument: legendEntries is not an array or promise');
    }
  },
});

/**
 * No promise is accepted here, which is why the group builder awaits the name, the members and the
 * expanded flag before it makes its copy.
 */
const GroupOfValues = valueModel('LegendEntryGroupModel', LegendEntryGroup, ['name', 'entries'], {
  checks: (name, entries) => {
    checkIfIsString('name', name);
    checkIfIsArray('legendEntries', entries);
  },
});

export class LegendEntryGroupModel extends GroupOfValues {
  /**
   * The expanded flag is not among the values of the base class, so it is checked and set once
   * super has run. The cast only drops readonly from the type; it does not copy the list.
   */
  constructor(name: string, legendEntries: readonly LegendMember[], expanded: boolean) {
    super(name, legendEntries as LegendMember[]);
    checkIfIsBoolean('expanded', expanded);
    this.setExpanded(expanded);
  }
}

const isBoolean = (value: unknown): boolean => typeof value === 'boolean';

/** What each value may be besides a promise, in the order in which they are tested: its place, name and kind. */
const entryValueTests: readonly [place: number, rule: string, isValid: (value: unknown) => boolean][] = [
  [0, 'dataset is not an Object', isObject],
  [1, 'visible is not a Boolean', isBoolean],
  [2, 'opacity is not a Number', (value) => typeof value === 'number'],
  [3, 'style is not an Object', isObject],
  [8, 'pictogramStyle is not an Object', isObject],
  [4, 'name is not a String', (value) => isAbsent(value) || typeof value === 'string'],
  [9, 'Locatable is not a Boolean', isBoolean],
];

export const LegendEntryModel = valueModel(
  'LegendEntryModel',
  LegendEntry,
  [
    'dataset',
    'visible',
    'opacity',
    'style',
    'name',
    'originalId',
    'heightBounds',
    'scaleBoundsEntries',
    'pictogramStyle',
    'locatable',
  ],
  {
    defaults: {
      // The dataset, the name and the original id have no default.
      visible: () => true,
      opacity: () => 1,
      style: () => new LegendEntryStyleModel(),
      heightBounds: () => EmptyHeightBoundsModel,
      scaleBoundsEntries: () => EmptyScaleBoundsEntriesModel,
      pictogramStyle: () => new LegendEntryPictogramStyleModel(),
      locatable: () => true,
    },
    // The first failing test in table order decides the message: an opacity of '0.5' gives
    // "InvalidArgument: opacity is not a Number or a promise". The places in the table index this
    // argument list, so reordering the properties above means renumbering them.
    checks: (...values) => {
      for (const [place, rule, isValid] of entryValueTests) {
        const value = values[place];
        if (!isPromise(value) && !isValid(value)) throw new Error(`InvalidArgument: ${rule} or a promise`);
      }
    },
  },
);
