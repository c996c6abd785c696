import type { Feature } from '../../geo';
import type { Translator } from '../../kernel/contracts';
import type { Lifetime } from '../../kernel/lifetime';
import type { FeatureMetadata } from '../../map';
import { ko } from '../../view/kit';
import { WebgisBindingPlugin } from '../../view/templates';
import { FeatureAndMetadataCollectionModel, FeatureAndMetadataModel } from '../picked-features';
import type { TemplateManager } from '../templates/template-manager';
import type { SearchableItem } from './searchable-item';

export interface SearchHit {
  readonly feature: Feature;
  readonly metadata: FeatureMetadata;
}

/** How the search stands in one source. */
export interface SourceProgress {
  /** Its place among the searchables. */
  readonly index: number;
  readonly name: string;
  readonly state: 'running' | 'slow' | 'done' | 'failed';
}

export interface SearchBarEvents {
  'go-back': undefined;
  'control-closed': undefined;
  /** The user has stopped typing, and the text is not blank. */
  'text-settled': string;
  /** The text on the screen is no longer the one that was searched. */
  'text-cleared': undefined;
  'clear-all': undefined;
  'selection-changed': FeatureAndMetadataCollectionModel;
}

export interface SearchBarViewModelInputs {
  readonly templateManager: Pick<TemplateManager, 'getTemplateForType'>;
  readonly i18n: Translator;
  readonly isOnline: () => boolean;
  readonly lifetime: Lifetime;
}

/** Milliseconds for which the text must stay as it is before it is searched. */
const settlingTime = 500;
/** Rows are made as the user scrolls towards them: each is written anew with every key. */
const rowsAtOnce = 40;

export class SearchBarViewModel extends WebgisBindingPlugin<SearchBarEvents> {
  readonly currentTemplate = ko.observable<'inactive' | 'results' | 'selected'>('inactive');
  readonly searchables = ko.observableArray<SearchableItem>();
  /** In the order of their arrival. */
  readonly searchResults = ko.observableArray<SearchHit>();
  readonly searchValue = ko.observable('');
  readonly selectedFeature = ko.observable<SearchHit | null>(null);
  /** Empty while nothing is searched. */
  readonly progress = ko.observableArray<SourceProgress>();
  readonly searchPlaceholderMessage: string;

  private readonly rowCount = ko.observable(rowsAtOnce);
  readonly rows = ko.pureComputed(() => this.searchResults().slice(0, this.rowCount()));
  readonly isSearchRunning = ko.pureComputed(() => this.namesOf('running', 'slow') !== '');

  /** What a user must know beside the hits; each is empty while there is nothing to say. */
  readonly slowMessage = ko.pureComputed(() => this.naming('Still searching in:', this.namesOf('slow')));
  readonly failureMessage = ko.pureComputed(() =>
    this.naming(
      this.inputs.isOnline() ? 'Could not search in:' : 'No network. Could not search in:',
      this.namesOf('failed'),
    ),
  );
  readonly emptyMessage = ko.pureComputed(() => {
    if (this.searchables().length === 0) return this.text('This map has nothing to search in.');
    if (!this.searchables().some((item) => item.enabled())) return this.text('Switch on a source to search.');
    const isComplete = this.progress().length > 0 && this.progress().every(({ state }) => state === 'done');
    return isComplete && this.searchResults().length === 0 ? this.text('Nothing found.') : '';
  });

  /** The last text that was handed on; none when any text counts as new. */
  private settledText: string | undefined = '';
  private cancelSettling = (): void => {};
  private hasMadeSelection = false;

  constructor(private readonly inputs: SearchBarViewModelInputs) {
    super();
    this.searchPlaceholderMessage = this.text('Search...');
    this.searchValue.subscribe((text) => {
      this.cancelSettling();
      this.cancelSettling = inputs.lifetime.timeout(this.settle, settlingTime);
      // Typing leads back to the list; hits that arrive do not.
      if (text !== '' && this.currentTemplate() === 'selected') this.changeView();
    });
  }

  readonly show = (): void => void this.currentTemplate('results');

  readonly hide = (): void => {
    this.clearAllSearch();
    this.currentTemplate('inactive');
  };

  /** One step back. From the list, that is the mode's affair, which then hides the bar. */
  readonly changeView = (): void => {
    if (this.currentTemplate() === 'results') this.onShowMapClicked();
    if (this.currentTemplate() !== 'selected') return;
    this.selectedFeature(null);
    this.currentTemplate('results');
  };

  readonly goBack = (): void => void this.announce('go-back', undefined);
  readonly onShowMapClicked = (): void => void this.announce('control-closed', undefined);

  /** Searches at once, also for the same text again. */
  readonly searchNow = (): void => {
    this.settledText = undefined;
    this.settle();
  };

  /** The key that puts the keyboard away must not take the hits from under the finger. */
  readonly submit = (): void => (this.failureMessage() === '' ? this.settle() : this.searchNow());

  readonly stateOf = (item: SearchableItem): SourceProgress['state'] | undefined =>
    this.progress().find(({ index }) => this.searchables()[index] === item)?.state;

  readonly addSearchResult = (hit: SearchHit): void => void this.searchResults.push(hit);

  readonly clearSearchResults = (): void => {
    this.searchResults([]);
    this.progress([]);
    this.rowCount(rowsAtOnce);
  };

  /** The map and the panel follow when the empty text has settled. */
  readonly clearSearch = (): void => {
    this.clearSearchResults();
    this.selectedFeature(null);
    this.searchValue('');
    this.settledText = undefined;
    this.announce('text-cleared', undefined);
  };

  /** The filter is gone already, so nothing is left to settle. */
  readonly onFilterCleared = (): void => {
    this.clearSearch();
    this.cancelSettling();
    this.settledText = '';
  };

  readonly selectFeature = (hit: SearchHit): void => {
    this.currentTemplate('selected');
    this.selectedFeature(hit);
    this.hasMadeSelection = true;
    const pair = new FeatureAndMetadataModel(hit.feature, hit.metadata);
    this.announce('selection-changed', new FeatureAndMetadataCollectionModel([pair]));
  };

  readonly fillElement = ({ feature }: SearchHit): string =>
    this.inputs.templateManager.getTemplateForType('resultlist', feature, this.searchValue());

  readonly onListScrolled = (_data: unknown, { target }: Event): void => {
    const { scrollTop, clientHeight, scrollHeight } = target as Element;
    if (scrollTop + 3 * clientHeight > scrollHeight) this.rowCount(this.rows().length + rowsAtOnce);
  };

  readonly text = (key: string, group = 'SearchBar'): string =>
    this.inputs.i18n.getTranslation(`Bootstrap.${group}`, key);

  private readonly settle = (): void => {
    this.cancelSettling();
    const text = this.searchValue();
    if (text === this.settledText) return;
    this.settledText = text;
    if (text.trim() === '') this.clearAllSearch();
    else this.announce('text-settled', text);
  };

  /** A panel that the bar has not opened is not the bar's to close. */
  private clearAllSearch(): void {
    if (this.hasMadeSelection) this.announce('selection-changed', new FeatureAndMetadataCollectionModel([]));
    this.hasMadeSelection = false;
    this.onFilterCleared();
    this.announce('clear-all', undefined);
  }

  private namesOf(...states: SourceProgress['state'][]): string {
    return this.progress()
      .filter(({ state }) => states.includes(state))
      .map(({ name }) => name)
      .join(', ');
  }

  private naming(key: string, names: string): string {
    return names === '' ? '' : `${this.text(key)} ${names}`;
  }
}
