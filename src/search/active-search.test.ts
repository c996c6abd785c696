/*
 * Follows the active search from outside, through the events it announces and the datasets it
 * builds for a text. The tests load searchables into a fresh context, call the handle, and compare
 * what it returns or announces with short strings such as "a: AnyText~x". Listening starts only
 * after the first search is loaded, and reading the record empties it, so the order of calls
 * within a test matters. The last test connects the same handle to a legend and looks at the
 * entries there.
 */
import { afterEach, describe, expect, it, vi } from 'vitest';
import type { PlainObject } from '../kernel/checks';
import { nextTask } from '../kernel/promises';
import { SearchableModel } from '../model/application/searches';
import type { FilterAsset } from '../model/filters/filter-tree';
import type { DatasetModelBase } from '../model/sources/composed-sources';
import { operandOf } from './filters';
import { SimpleSearchController } from './result-entry';
import { captureLog, createSearchContext } from './search.fixture';

afterEach(() => vi.restoreAllMocks());

const store = (id: string) => ({ id, type: 'inMemoryStore', name: id });
/**
 * The dataset shares the id of its searchable, and its only source does too unless others are
 * given. Passing undefined for the sources keeps that default. What is in "more" is spread last
 * and so wins over the fields before it.
 */
const over = (id: string, sources: unknown[] = [store(id)], more: PlainObject = {}) => ({
  id,
  name: id,
  dataset: { id, sources },
  ...more,
});
const inProperties = (...anyTextProperties: string[]) => ({ anyTextSupport: false, anyTextProperties });

/**
 * An "or" is flattened operand by operand, so a text x in p and q reads "p~x|q~x". Whatever is not
 * an "or" is read as one comparison of a property with a literal.
 */
const describeFilter = (filter: FilterAsset): string =>
  filter.operator === 'or'
    ? filter.operands.map(describeFilter).join('|')
    : `${operandOf(filter, 'valueReference')}~${operandOf(filter, 'literal')}`;

/** Each query as "source: filter". */
async function queriesOf(dataset: DatasetModelBase | null | undefined): Promise<string[] | null> {
  // No dataset stays null, which the expectations use for "nothing is searched".
  if (!dataset) return null;
  // The result holds a single source at its top: a bare query when there is one, or a merge around
  // several. Both end up as a list here.
  const [only] = (await dataset.toAsset()).sources;
  const queries = only!.type === 'merge' ? only!.sources! : [only!];
  return queries.map(({ source, filter }) => `${source!.id}: ${describeFilter(filter as FilterAsset)}`);
}

async function open(...references: (PlainObject | string)[]) {
  const context = createSearchContext();
  const { modelManager } = context.models;
  const handle = context.search.activeSearchHandleMain;
  const read = (reference: PlainObject | string) => modelManager.getModel('searchable', reference);
  if (references.length > 0)
    await handle.loadModel(await modelManager.getModel('search', references.map(read)));

  const events: unknown[] = [];
  // The record gets its entry only once the queries are read, so a result can land after events
  // that were announced later.
  handle.on('searchResultChanged', async (_event, { resultDataset }) => {
    events.push(await queriesOf(resultDataset));
  });
  for (const event of ['searchChanged', 'searchablesChanged', 'searchFilterCleared'] as const) {
    handle.on(event, (name) => events.push(name));
  }
  return {
    ...context,
    handle,
    read,
    names: async () => Promise.all((await handle.getSearchables()).map((each) => each.getName())),
    /** What was announced since the last call. */
    announced: () => nextTask().then(() => events.splice(0)),
  };
}

describe('a text', () => {
  const three = ['a1', 'a2', 'a3'].map(store);
  // The columns are the name, the searchables and the expected queries. The text is " x", so the
  // blank has to show up in each filter. In the row with three sources and two properties, a1 gets
  // p, a2 gets q and a3 gets both joined by "or".
  it.each<[string, (PlainObject | string)[], string[] | null]>([
    ['one source, with its blanks', [over('a')], ['a: AnyText~ x']],
    [
      'those that are switched on, in their order',
      [over('b'), over('c', undefined, { enabled: false }), over('a', undefined, inProperties('p', 'q'))],
      ['b: AnyText~ x', 'a: p~ x|q~ x'],
    ],
    ['further sources, by the only filter', [over('a', three)], three.map(({ id }) => `${id}: AnyText~ x`)],
    [
      'further sources, by any filter',
      [over('a', three, inProperties('p', 'q'))],
      ['a1: p~ x', 'a2: q~ x', 'a3: p~ x|q~ x'],
    ],
    [
      'a dataset once, as its last searchable says',
      [over('a'), over('b'), over('a', undefined, inProperties('p'))],
      ['a: p~ x', 'b: AnyText~ x'],
    ],
    [
      'each dataset that has no id',
      ['a', 'b'].map((id) => ({ id, dataset: { sources: [store(id)] } })),
      ['a: AnyText~ x', 'b: AnyText~ x'],
    ],
    ['nothing without a source', [over('a', [])], null],
    ['nothing when all are off', [over('a', undefined, { enabled: false })], null],
  ])('searches %s', async (_name, searchables, queries) => {
    const { handle, announced } = await open(...searchables);
    expect(await queriesOf(await handle.setAnyTextFilter(' x'))).toEqual(queries);
    // One text makes one announcement, and it carries the same queries as the dataset that was
    // returned. Null is announced as well when there is nothing to search.
    expect(await announced()).toEqual([queries]);
  });

  it.each<[string, PlainObject | string]>([
    ['is not in the document', 'missing'],
    ['has no dataset', { id: 'b', dataset: 'missing' }],
    ['has a source without its service', over('b', [{ type: 'searchBackendDataset', service: 'missing' }])],
    ['names no properties', over('b', undefined, { anyTextSupport: false })],
  ])('passes a searchable that %s', async (_name, broken) => {
    // Capturing begins before the search is loaded, so the warning is caught whether it comes at
    // loading or at searching.
    const log = captureLog();
    // The broken searchable stands first, which shows that the one after it is still reached.
    const { handle } = await open(broken, over('a'));
    expect(await queriesOf(await handle.setAnyTextFilter('x'))).toEqual(['a: AnyText~x']);
    expect(log()).toContain('is left out');
  });

  it('changes nothing when it is blank, and is cleared after a warning', async () => {
    const { handle, announced } = await open(over('a'));
    // A blank text returns before the builder is touched, so no transaction runs and nothing is
    // announced.
    await handle.setAnyTextFilter('  ');
    await expect(handle.setAnyTextFilter(1 as never)).rejects.toThrow('Expected filter to be string');
    expect(await announced()).toEqual([]);

    // Neither call waits for the other. A plain string reaches the builder without an await before
    // it, so the clear comes second in line, yet its event goes out before the change is done.
    await Promise.all([handle.setAnyTextFilter('x'), handle.clearFilter()]);
    const events = await announced();
    // Only the ends are fixed: the cleared event comes first and the empty result last. What the
    // text itself announces in between is left open.
    expect([events[0], events.at(-1)]).toEqual(['searchFilterCleared', null]);
    expect(await (await handle.getModel()).toAsset()).toMatchObject({ filter: null, resultDataset: null });
    // Being silent drops only "searchFilterCleared"; the change of the result is still announced.
    await handle.clearFilter(true);
    expect(await announced()).toEqual([null]);
  });
});

describe('the searchables', () => {
  it('are switched in one change each, and the search goes on with its text', async () => {
    const { handle, names, announced } = await open(over('a'), over('b', undefined, inProperties('p')));
    const [a, b] = await handle.getSearchables();
    await handle.setAnyTextFilter('x');
    await announced();

    await handle.disableSearchable(a!);
    expect(await announced()).toEqual(['searchablesChanged', ['b: p~x']]);
    // Switching replaces the searchable by a copy, so from here on b is no longer part of the
    // search and only the copy can be switched.
    const copy = await handle.disableSearchable(b!);
    expect(await announced()).toEqual(expect.arrayContaining(['searchablesChanged', null]));
    // The copy is inserted at the place of the given searchable before that one is removed. As b
    // is gone, its place is not found and the insertion fails.
    await expect(handle.enableSearchable(b!)).rejects.toThrow('Invalid value provided for placement');
    // The transaction is closed after the failure too, but with an empty journal, for which
    // nothing is announced.
    expect(await announced()).toEqual([]);
    await handle.enableSearchable(copy);
    // The text x was never set again: it outlasts the moment when all searchables were off. Only b
    // is searched, since a is still off.
    expect(await announced()).toEqual(['searchablesChanged', ['b: p~x']]);
    // Searchables that are off remain listed, and the copies keep the positions of their
    // originals.
    expect(await names()).toEqual(['a', 'b']);
  });

  // Without a place the new one goes last. A number is an index, an id means "before that one",
  // and -1 counts from the end, which lands before b.
  it.each([
    [undefined, ['a', 'b', 'new']],
    [1, ['a', 'new', 'b']],
    ['a', ['new', 'a', 'b']],
    [-1, ['a', 'new', 'b']],
  ])('take a new one at %s, and give it up again', async (place, expected) => {
    const { handle, read, names } = await open(over('a'), over('b'));
    const searchable = await read(over('new'));
    await handle.insertSearchable(searchable, place);
    expect(await names()).toEqual(expected);
    await handle.removeSearchable(searchable);
    expect(await names()).toEqual(['a', 'b']);
  });

  it('stay as they are after a change that fails', async () => {
    const { handle, read, names, announced } = await open(over('a'));
    const other = await read(over('b'));
    await expect(handle.insertSearchable(other, 'nobody')).rejects.toThrow('provided for placement');
    await expect(handle.removeSearchable(other)).rejects.toThrow('provided for searchable');
    // This searchable has null as its dataset. It is turned down by a rejected promise, not by an
    // error thrown at the call.
    await expect(handle.insertSearchable(new SearchableModel('c', null, '', true, null))).rejects.toThrow(
      'Dataset must be defined',
    );
    expect([await names(), await announced()]).toEqual([['a'], []]);
  });

  it('begin a search where there is none, also two at once', async () => {
    const { handle, read, names, announced } = await open();
    await expect(handle.getSearchables()).rejects.toThrow('no search model loaded');
    // Clearing without a search does nothing, whereas reading the searchables is refused.
    await handle.clearFilter();
    const both = [await read(over('a')), await read(over('b'))];
    // The first call finds no search and makes one, which is in place before the call returns. The
    // second therefore joins it; if the new search were set only after an await, the second would
    // replace the first.
    await Promise.all(both.map((searchable) => handle.insertSearchable(searchable)));
    expect([await names(), (await announced())[0]]).toEqual([['a', 'b'], 'searchChanged']);
  });
});

it('keeps one entry of results at the end of the legend', async () => {
  const { handle, workspace, show, lifetime } = await open(over('a'));
  const legend = workspace.activeLegendHandleMain;
  // This layer takes the first position of the legend, so that the helper below can skip one entry
  // and treat the rest as results.
  await show(store('layer'));
  SimpleSearchController(handle, legend, lifetime);
  const entries = () => nextTask().then(legend.getFlattenedLegendEntries);
  const results = async () =>
    Promise.all((await entries()).slice(1).map(async (entry) => queriesOf(await entry.getDataset())));

  // Two texts at once must leave one entry, with the later text.
  await Promise.all([handle.setAnyTextFilter('x'), handle.setAnyTextFilter('xy')]);
  expect(await results()).toEqual([['a: AnyText~xy']]);
  // A hidden entry must not lead to a second one when the next text comes.
  await legend.setLegendEntryVisibility((await entries())[1]!, false);
  await handle.setAnyTextFilter('z');
  expect(await results()).toEqual([['a: AnyText~z']]);
  await show(store('another'));
  await handle.setAnyTextFilter('y');
  expect(await results()).toEqual([['a: AnyText~y']]);
  await handle.clearFilter();
  // Clearing takes the entry of results away instead of leaving an empty one; what remains is the
  // shown layer.
  expect(await entries()).toHaveLength(1);
});
