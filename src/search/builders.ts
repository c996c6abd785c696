/*
 * Edits searchables and searches, and turns a text into the dataset of what it finds. Setting a
 * text prepares each enabled searchable, gives the sources of its dataset their filters and joins
 * the queries in one result dataset. Inserting or removing a searchable drops that result and,
 * unless the change is interim, searches again with the kept text. The exported builders are the
 * plain classes wrapped by TransactionDecorator, which is told their methods by name.
 */
import { checkThat, hasMethod, isAbsent, isObject } from '../kernel/checks';
import { IdGen } from '../kernel/ids';
import { getLogger } from '../kernel/logging';
import { keepPending, type Pending } from '../kernel/promises';
import { TransactionDecorator } from '../kernel/transactions';
import {
  type FilterMap,
  SearchableModel,
  type SearchableModelBase,
  SearchModel,
} from '../model/application/searches';
import type { FilterAsset } from '../model/filters/filter-tree';
import {
  DatasetModel,
  type DatasetModelBase,
  MergeFsdModel,
  QueryFsdModel,
} from '../model/sources/composed-sources';
import { anyOf, matchesOf } from './filters';

/** Searchables and searches never change: builders keep a working copy and make new ones of it. */

const logger = getLogger('SearchModelBuilder');

/**
 * Null gets a message of its own. Without the third argument the value must be an object, and
 * undefined is then reported as invalid.
 */
function checkGiven(name: string, value: unknown, isValid = isObject(value)): void {
  if (value === null) throw new Error(`ArgumentNull: ${name} is null.`);
  checkThat(isValid, `Invalid ${name} provided.`);
}

/**
 * Values are taken as they come, pending or not, and handed on without waiting, so one that cannot
 * be read does not hinder an edit of another.
 */
class PlainSearchableModelBuilder {
  private name: Pending<string | undefined>;
  private searchDataset: Pending<DatasetModelBase | null>;
  private isEnabled: Pending<boolean>;
  private resultDataset: Pending<DatasetModelBase | null>;
  private anyTextSupport: Pending<boolean | undefined>;
  private anyTextProperties: Pending<string[] | undefined>;
  private displayPropertyName: Pending<string | undefined>;
  private readonly originalId: Promise<string | undefined>;

  constructor(searchable: SearchableModelBase) {
    checkGiven('searchableModel', searchable);
    this.name = searchable.getName();
    this.searchDataset = keepPending(searchable.getSearchDataset());
    this.originalId = searchable.getOriginalId();
    this.isEnabled = searchable.isEnabled();
    this.resultDataset = searchable.getResultDataset();
    this.anyTextSupport = searchable.getAnyTextSupport();
    this.anyTextProperties = searchable.getAnyTextProperties();
    this.displayPropertyName = searchable.getDisplayPropertyName();
  }

  setName(name: string): void {
    this.name = checked('name', name, typeof name === 'string');
  }

  setSearchDataset(dataset: DatasetModelBase): void {
    this.searchDataset = checked('searchDataset', dataset, isObject(dataset));
  }

  setIsEnabled(isEnabled: boolean): void {
    this.isEnabled = checked('isEnabled', isEnabled, typeof isEnabled === 'boolean');
  }

  setResultDataset(dataset: DatasetModelBase): void {
    this.resultDataset = checked('resultDataset', dataset, isObject(dataset));
  }

  setAnyTextSupport(isSupported: boolean): void {
    this.anyTextSupport = checked('anyTextSupport', isSupported, typeof isSupported === 'boolean');
  }

  setAnyTextProperties(names: string[]): void {
    this.anyTextProperties = checked('anyTextProperties', names, Array.isArray(names));
  }

  setDisplayPropertyName(name: string): void {
    this.displayPropertyName = checked('displayPropertyName', name, typeof name === 'string');
  }

  getModel(): SearchableModelBase {
    return new SearchableModel(
      this.name,
      this.searchDataset,
      this.originalId,
      this.isEnabled,
      this.resultDataset,
      this.anyTextSupport,
      this.anyTextProperties,
      this.displayPropertyName,
    );
  }
}

/**
 * Hands the value back so that a setter can check and assign in one statement. When the check
 * throws, the assignment does not happen and the former value stays.
 */
function checked<T>(name: string, value: T, isValid: boolean): T {
  checkThat(isValid, `Invalid ${name} provided.`);
  return value;
}

/**
 * The decorator gets these names in both of its lists, so a new setter has to be added here.
 * getModel changes nothing and is listed as transacted only.
 */
const searchableEdits = [
  'setName',
  'setSearchDataset',
  'setIsEnabled',
  'setResultDataset',
  'setAnyTextSupport',
  'setAnyTextProperties',
  'setDisplayPropertyName',
] as const;

export const SearchableModelBuilder = TransactionDecorator(
  PlainSearchableModelBuilder,
  'SearchableModelBuilder',
  { transacted: [...searchableEdits, 'getModel'], mutating: searchableEdits },
);

interface SearchedDataset {
  readonly dataset: DatasetModelBase;
  readonly filters: readonly FilterAsset[];
}

/**
 * Shared by the whole module, so that each result dataset gets an id of its own: sdf[0], then
 * sdf[1].
 */
let resultDatasetCount = 0;

/** A dataset's n-th filter goes with its n-th source. An only source takes them all, so that each listed hit has its pin. */
async function queriesOf({ dataset, filters }: SearchedDataset) {
  const sources = await dataset.getSources();
  // With two sources and the filters [f], source 0 takes f and source 1, which has no partner,
  // takes anyOf([f]). With one source and [f, g] nothing is paired, and it takes anyOf([f, g]).
  const paired = sources.length > 1 ? filters : [];
  return sources.map((source, n) => new QueryFsdModel(source, paired[n] ?? anyOf(filters)));
}

/** The dataset of all that the filters find; none without a source. */
async function createSearchDataset(searched: readonly SearchedDataset[]): Promise<DatasetModelBase | null> {
  const queries = (await Promise.all(searched.map(queriesOf))).flat();
  if (queries.length === 0) return null;
  const source = queries.length === 1 ? queries[0]! : new MergeFsdModel(queries);
  return new DatasetModel(`sdf[${resultDatasetCount++}]`, [source]);
}

/** Nothing for one that is switched off, or that cannot be read: the others are searched all the same. */
async function prepare(searchable: SearchableModelBase, text: string): Promise<SearchedDataset[]> {
  try {
    if (!(await searchable.isEnabled())) return [];
    const dataset = await searchable.getSearchDataset();
    if (dataset === null) throw new Error('Dataset must be defined');
    // The map reads all results as one record, which one broken reference would spoil.
    await dataset.toAsset();
    return [{ dataset, filters: await matchesOf(searchable, text) }];
  } catch (error) {
    logger.warn(`The searchable ${searchable.getId()} is left out`, error);
    return [];
  }
}

/** A searchable itself, its id or its index. */
export type SearchablePlace = SearchableModelBase | string | number;

/**
 * What was done, as insert and remove report it. The position is undefined for a searchable that
 * was put at the end without a place.
 */
export interface SearchAction {
  readonly action: 'insert' | 'remove';
  readonly args: { readonly searchable: SearchableModelBase; readonly position: number | undefined };
}

function indexOf(searchables: readonly SearchableModelBase[], place: SearchablePlace): number | undefined {
  // A number is not checked against the list here. insertSearchable leaves it to splice, which
  // puts anything past the end last; removeSearchable finds no searchable there and throws.
  if (typeof place === 'number') return place;
  if (typeof place !== 'string' && !isObject(place)) {
    throw new Error(`Invalid value provided for placement: ${place}`);
  }
  const index = searchables.findIndex((searchable) => searchable === place || searchable.getId() === place);
  return index < 0 ? undefined : index;
}

class PlainSearchModelBuilder {
  private searchables: Pending<readonly SearchableModelBase[]>;
  private filter: Pending<FilterMap | null>;
  private resultDataset: Pending<DatasetModelBase | null>;
  /**
   * The text last set on this builder. It does not come from the given model, so a new builder
   * starts without one even if the model has a filter.
   */
  private filterText = '';

  constructor(model: SearchModel) {
    checkGiven('searchModel', model);
    this.searchables = model.getSearchables();
    this.filter = model.getFilter();
    this.resultDataset = model.getResultDataset();
  }

  async getSearchables(): Promise<SearchableModelBase[]> {
    // A copy, so that insert and remove can splice it without changing the list that a model
    // holds.
    return [...(await this.searchables)];
  }

  getFilter(): Pending<FilterMap | null> {
    return this.filter;
  }

  getResultDataset(): Pending<DatasetModelBase | null> {
    return this.resultDataset;
  }

  /** @param isInterim a further change follows, which searches again */
  async insertSearchable(
    searchable: SearchableModelBase,
    place?: SearchablePlace | null,
    isInterim = false,
  ): Promise<SearchAction> {
    checkGiven('searchable', searchable);
    // The copy of one that cannot be read is let in: it must be possible to switch it off.
    if (!hasMethod(searchable, 'getSearchDataset') || !(isInterim || (await searchable.getSearchDataset()))) {
      throw new Error('Dataset must be defined');
    }
    const searchables = await this.getSearchables();
    // No place means the end; a place that is not found is an error, raised before anything has
    // changed. In [A, B] the place of B gives 1, and the new searchable goes in before it: [A,
    // new, B].
    const position = isAbsent(place) ? undefined : indexOf(searchables, place);
    if (!isAbsent(place) && position === undefined) throw new Error('Invalid value provided for placement');
    searchables.splice(position ?? searchables.length, 0, searchable);
    await this.#replaceSearchables(searchables, isInterim);
    return { action: 'insert', args: { searchable, position } };
  }

  async removeSearchable(place: SearchablePlace, isInterim = false): Promise<SearchAction> {
    checkGiven('searchable', place, isObject(place) || ['string', 'number'].includes(typeof place));
    const searchables = await this.getSearchables();
    const position = indexOf(searchables, place) ?? -1;
    const searchable = searchables[position];
    if (searchable === undefined) throw new Error('Invalid value provided for searchable');
    searchables.splice(position, 1);
    await this.#replaceSearchables(searchables, isInterim);
    return { action: 'remove', args: { searchable, position } };
  }

  async setAnyTextFilter(text: string): Promise<DatasetModelBase | null> {
    checkGiven('filter', text, typeof text === 'string');
    const prepared = await Promise.all((await this.searchables).map((each) => prepare(each, text)));
    // Of two searchables over one dataset the later one counts, in the place of the earlier one.
    const byId = new Map(prepared.flat().map((searched) => [searched.dataset.getId() ?? IdGen(), searched]));
    // Written only once the dataset has been made, as are the filter and the text below: if making
    // it fails, the former three stay together.
    this.resultDataset = await createSearchDataset([...byId.values()]);
    // Keyed by dataset id, or by a generated one where the dataset has none. Null rather than an
    // empty map says that nothing was searched.
    this.filter =
      byId.size === 0 ? null : Object.fromEntries([...byId].map(([id, { filters }]) => [id, filters]));
    // Kept even if nothing could be searched, so that a searchable inserted later is searched for
    // it.
    this.filterText = text;
    return this.resultDataset;
  }

  clearFilter(): void {
    this.filter = null;
    this.resultDataset = null;
    // An empty text also keeps a later insert or remove from searching again.
    this.filterText = '';
  }

  async getModel(): Promise<SearchModel> {
    return new SearchModel(await this.searchables, await this.filter, await this.resultDataset);
  }

  async #replaceSearchables(searchables: readonly SearchableModelBase[], isInterim: boolean): Promise<void> {
    this.searchables = searchables;
    // The result belongs to the former list. An interim change stops here, with the filter left as
    // it was, so removing with isInterim and then inserting without it searches once instead of
    // twice.
    this.resultDataset = null;
    if (!isInterim && this.filterText !== '') await this.setAnyTextFilter(this.filterText);
  }
}

const searchEdits = ['insertSearchable', 'removeSearchable', 'setAnyTextFilter', 'clearFilter'] as const;

export const SearchModelBuilder = TransactionDecorator(PlainSearchModelBuilder, 'SearchModelBuilder', {
  transacted: [...searchEdits, 'getSearchables', 'getFilter', 'getResultDataset', 'getModel'],
  mutating: searchEdits,
});
export type SearchModelBuilder = InstanceType<typeof SearchModelBuilder>;
