import { checkThat, isObject } from '../../kernel/checks';
import { IdGen } from '../../kernel/ids';
import { getLogger } from '../../kernel/logging';
import { isPromise, type Pending } from '../../kernel/promises';
import { nullThenObject } from '../argument-checks';
import type { FilterAsset } from '../filters/filter-tree';
import { derived, field, id, type KindModel, recordKind, valueModel } from '../kit';
import type { DatasetModelBase } from '../sources/composed-sources';

/** What can be searched with a free text, and the state of one search. */

const logger = getLogger('SearchModel');

/** A dataset, and the rule by which a text is matched against it. Two members have other names in the document. */
export const Searchable = recordKind(
  'Searchable',
  { checks: nullThenObject(), form: 'fixed' },
  {
    id,
    name: field<string>(),
    searchDataset: derived<DatasetModelBase | null>(({ asset, modelManager }) =>
      modelManager.getModel('dataset', asset.dataset),
    ).kept(),
    originalId: field<string>(),
    isEnabled: derived(({ asset }) => (asset.enabled ?? true) === true).as('isEnabled'),
    resultDataset: derived<DatasetModelBase | null>(() => null),
    /** False: the text is matched against `anyTextProperties`. Otherwise the service knows where to look. */
    anyTextSupport: field<boolean>(),
    anyTextProperties: field<string[]>(),
    /** The property that a hit's row shows. */
    displayPropertyName: field<string>(),
  },
);
export type SearchableModelBase = KindModel<typeof Searchable>;

const isObjectOrNone = (value: unknown): boolean => value === null || isObject(value);

export const SearchableModel = valueModel(
  'SearchableModel',
  Searchable,
  [
    'name',
    'searchDataset',
    'originalId',
    'isEnabled',
    'resultDataset',
    'anyTextSupport',
    'anyTextProperties',
    'displayPropertyName',
  ],
  {
    checks: (_name, searchDataset, _originalId, isEnabled, resultDataset) => {
      checkThat(isObjectOrNone(searchDataset), 'Invalid searchDataset provided.');
      checkThat(
        isEnabled === null || typeof isEnabled === 'boolean' || isPromise(isEnabled),
        'Invalid isEnabled provided.',
      );
      checkThat(isObjectOrNone(resultDataset), 'Invalid resultDataset provided.');
    },
  },
);

/** The filters of each searched dataset, by its id. */
export type FilterMap = Readonly<Record<string, readonly FilterAsset[]>>;

/** Searchables in their order and, while a search is on, its filters and the dataset of what they find. */
export class SearchModel {
  private readonly id = IdGen();
  private readonly searchables: Promise<SearchableModelBase[]>;

  constructor(
    searchables: readonly Pending<SearchableModelBase>[],
    private readonly filter: FilterMap | null,
    private readonly resultDataset: DatasetModelBase | null,
  ) {
    if (searchables === null) throw new Error('ArgumentNull: searchablesList is null');
    checkThat(Array.isArray(searchables), 'Invalid searchablesList provided.');
    checkThat(isObjectOrNone(filter), 'Invalid filter provided.');
    checkThat(isObjectOrNone(resultDataset), 'Invalid resultDataset provided.');
    this.searchables = thoseThatExist(searchables);
  }

  readonly getId = (): string => this.id;
  readonly getSearchables = async (): Promise<SearchableModelBase[]> => [...(await this.searchables)];
  readonly getFilter = async (): Promise<FilterMap | null> => this.filter;
  readonly getResultDataset = async (): Promise<DatasetModelBase | null> => this.resultDataset;

  readonly toAsset = async () => ({
    id: this.id,
    searchables: await this.getSearchables(),
    resultDataset: this.resultDataset,
    filter: this.filter,
  });
}

async function thoseThatExist(searchables: readonly Pending<SearchableModelBase>[]) {
  return (await Promise.allSettled(searchables)).flatMap((outcome) => {
    if (outcome.status === 'fulfilled') return [outcome.value];
    logger.warn('A searchable is left out', outcome.reason);
    return [];
  });
}

/** A workspace gives the list of its searchables. A map composition gives an empty record, which is an empty search. */
export const SearchModelCreator = (asset: unknown): SearchModel =>
  new SearchModel(Array.isArray(asset) ? asset : [], null, null);
