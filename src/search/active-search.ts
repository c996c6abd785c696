import { checkThat, isObject } from '../kernel/checks';
import { AnnouncingSource } from '../kernel/events';
import type { LockOptions } from '../kernel/locks';
import { logFailure } from '../kernel/logging';
import type { Pending } from '../kernel/promises';
import type { Journal } from '../kernel/transactions';
import { type SearchableModelBase, SearchModel } from '../model/application/searches';
import type { DatasetModelBase } from '../model/sources/composed-sources';
import { SearchableModelBuilder, type SearchablePlace, SearchModelBuilder } from './builders';

export interface SearchEvents {
  /** A search was loaded. Its builder is a live view of it. */
  searchChanged: { readonly model: SearchModelBuilder };
  /** After every change; none while nothing is searched. */
  searchResultChanged: { readonly resultDataset: DatasetModelBase | null };
  searchablesChanged: { readonly searchables: readonly SearchableModelBase[] };
  /** Comes before the change itself. */
  searchFilterCleared: undefined;
}

const checkSearchable = (searchable: unknown): void =>
  checkThat(isObject(searchable), 'Expected searchable to be object');

/** Holds the current search: the one way to change it, and to hear of its changes. Each change is one transaction. */
export class ActiveSearchHandle extends AnnouncingSource<SearchEvents> {
  private builder: SearchModelBuilder | undefined;

  constructor() {
    super('ActiveSearchHandle');
  }

  readonly loadModel = (model: SearchModel): Promise<unknown> => {
    checkThat(isObject(model), 'Expected model to be defined');
    const builder = new SearchModelBuilder(model);
    // Transactions that are still open on the former search end without a word.
    this.builder?.setOnTransactionCommitHandler(null);
    builder.setOnTransactionCommitHandler((journal) => this.announceChanges(builder, journal));
    this.builder = builder;
    return this._emit('searchChanged', { model: builder });
  };

  readonly hasModel = (): boolean => this.builder !== undefined;

  readonly openTransaction = async (options?: LockOptions) => this.loaded().openTransaction(options);

  readonly getModel = async (): Promise<SearchModel> => this.loaded().getModel();

  readonly getSearchables = async (): Promise<SearchableModelBase[]> => this.loaded().getSearchables();

  /** A blank text changes nothing. Any other is searched with its blanks. */
  readonly setAnyTextFilter = async (pending: Pending<string>) => {
    // A text takes its turn at the call, so that a clear that follows it comes after it.
    const text = typeof pending === 'string' ? pending : await pending;
    checkThat(typeof text === 'string', 'Expected filter to be string');
    return text.trim() === '' ? undefined : this.loaded().setAnyTextFilter(text);
  };

  readonly clearFilter = async (isSilent = false): Promise<void> => {
    if (this.builder === undefined) return;
    const cleared = this.builder.clearFilter();
    if (isSilent !== true) this.announce('searchFilterCleared', undefined);
    await cleared;
  };

  /** Without a search, it becomes the only searchable of a new one. */
  readonly insertSearchable = (
    searchable: SearchableModelBase,
    place?: SearchablePlace,
  ): Promise<unknown> => {
    checkSearchable(searchable);
    return (
      this.builder?.insertSearchable(searchable, place) ??
      this.loadModel(new SearchModel([searchable], null, null))
    );
  };

  readonly removeSearchable = (searchable: SearchableModelBase): Promise<unknown> => {
    checkSearchable(searchable);
    return (async () => this.loaded().removeSearchable(searchable))();
  };

  /** Answers the copy that takes its place. */
  readonly enableSearchable = (searchable: SearchableModelBase): Promise<SearchableModelBase> => {
    checkSearchable(searchable);
    return this.replaceByCopy(searchable, true);
  };

  readonly disableSearchable = (searchable: SearchableModelBase): Promise<SearchableModelBase> => {
    checkSearchable(searchable);
    return this.replaceByCopy(searchable, false);
  };

  private loaded(): SearchModelBuilder {
    if (this.builder === undefined) throw new Error('no search model loaded');
    return this.builder;
  }

  private async replaceByCopy(searchable: SearchableModelBase, isEnabled: boolean) {
    const { modifier, transaction } = await this.openTransaction({ holder: 'switching a searchable' });
    try {
      const copier = new SearchableModelBuilder(searchable);
      await copier.setIsEnabled(isEnabled);
      const copy = await copier.getModel();
      await modifier.insertSearchable(copy, searchable, true);
      await modifier.removeSearchable(searchable);
      return copy;
    } finally {
      transaction.commit().catch(logFailure(this.logger, 'A handler of "searchablesChanged"'));
    }
  }

  /** Whoever changed the searchables waits for those who listen to that. Nobody waits for the results. */
  private announceChanges(builder: SearchModelBuilder, journal: Journal): Promise<unknown> | undefined {
    if (journal.length === 0) return undefined;
    const result = builder.getResultDataset().then((resultDataset) => ({ resultDataset }));
    this._emit('searchResultChanged', result).catch(
      logFailure(this.logger, 'A handler of "searchResultChanged"'),
    );
    if (!journal.some(({ method }) => ['insertSearchable', 'removeSearchable'].includes(method))) {
      return undefined;
    }
    const searchables = builder.getSearchables().then((searchables) => ({ searchables }));
    return this._emit('searchablesChanged', searchables);
  }
}
