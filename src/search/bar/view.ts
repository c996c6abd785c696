/*
 * Joins the bar's view model to the running search and to the page. Settled text goes to the
 * active search handle as a filter; the handle's 'searchResultChanged' then starts a run that
 * reads each enabled source by itself and puts hits and progress into the view model, whose
 * bindings display them. A picked hit goes out through selectedFeaturesHandle. render() must come
 * first, since it creates the input and connects the events. Each run has a lifetime of its own,
 * so that a newer run or a cleared text can stop its requests.
 */
import './search-bar.css';
import { errorText } from '../../kernel/errors';
import { LatestRun } from '../../kernel/latest-run';
import type { Lifetime } from '../../kernel/lifetime';
import { getLogger, logFailure } from '../../kernel/logging';
import type { SearchableModelBase } from '../../model/application/searches';
import { ko } from '../../view/kit';
import { isFirstTap } from '../../view/page-element';
import type { ActiveSearchHandle } from '../active-search';
import type { FeatureAndMetadataCollectionModel } from '../picked-features';
import { findHits, type SearchRecordsets } from './hits';
import { SearchableItem } from './searchable-item';
import type { SearchBarViewModel, SourceProgress } from './view-model';

/**
 * One template for all states: an input that was made anew would lose the keyboard. Messages stand below the hits, so
 * that no row moves under a finger when one appears.
 */
const template = `
<div class="searchBarTemplateContainer" role="search" tabindex="-1" data-bind="visible: currentTemplate() !== 'inactive'">
  <form class="searchInputItem" data-bind="submit: submit">
    <button type="button" class="topBarButton topBarLeftButton plain-button icon-button" data-bind="click: goBack, attr: { 'aria-label': text('Back', 'Mobile.Common') }"><span class="icon-arrow-back"></span></button>
    <div class="searchInputItemText field-with-button">
      <input type="search" enterkeyhint="search" autocomplete="off" autocorrect="off" autocapitalize="sentences" spellcheck="false" data-bind="textInput: searchValue, attr: { placeholder: searchPlaceholderMessage, 'aria-label': searchPlaceholderMessage }" />
      <button type="button" class="searchInputItemClearSearchIcon plain-button icon-button" data-bind="click: clearSearch, css: { active: searchValue() !== '' }, attr: { 'aria-label': text('Clear') }"><span class="icon-clear-search"></span></button>
    </div>
    <div class="searchLoaderContainer" data-bind="foreach: [1, 2]">
      <div class="searchLoaderItem" data-bind="css: { animate: $root.isSearchRunning() && $root.currentTemplate() === 'results' }"></div>
    </div>
    <button type="button" class="topBarButton topBarRightButton plain-button icon-button" data-bind="attr: { 'aria-label': text('Map', 'Mobile.Common') }"><span class="icon-map"></span></button>
  </form>
  <div class="searchSheet" data-bind="visible: currentTemplate() === 'results'">
    <div class="searchSourcesList" data-bind="css: { active: searchables().length > 1 || (searchables().length === 1 && !searchables()[0].enabled()) }, foreach: searchables">
      <div class="searchSourceItemContainer" data-bind="css: { inactive: !enabled() }">
        <button type="button" class="searchSourceItem" data-bind="click: switchState, attr: { 'data-state': $root.stateOf($data), id: 'searchable-item-id-' + id, 'aria-pressed': '' + enabled() }"><span class="icon"></span><span data-bind="text: name"></span></button>
      </div>
    </div>
    <ul class="searchResultList" data-bind="css: { active: searchResults().length > 0 }, event: { scroll: onListScrolled }, foreach: rows">
      <li><button type="button" class="x-boundlist-item" data-bind="html: $root.fillElement($data), click: $root.selectFeature"></button></li>
    </ul>
    <div class="searchStatus" role="status">
      <p class="searchFailure" data-bind="visible: failureMessage">
        <span class="icon"></span><span data-bind="text: failureMessage"></span>
        <button type="button" class="icon-button" data-bind="click: searchNow, attr: { 'aria-label': text('Try again') }"><span class="icon searchAgain"></span></button>
      </p>
      <p class="searchSlow" data-bind="visible: slowMessage"><span class="icon"></span><span data-bind="text: slowMessage"></span></p>
      <p class="searchEmpty" data-bind="visible: emptyMessage"><span class="icon"></span><span data-bind="text: emptyMessage"></span></p>
    </div>
  </div>
</div>`;

export interface SearchBarViewInputs {
  readonly viewModel: SearchBarViewModel;
  readonly activeSearchHandle: ActiveSearchHandle;
  readonly selectedFeaturesHandle: { loadModel(picked: FeatureAndMetadataCollectionModel): unknown };
  readonly searchRecordsetProvider: SearchRecordsets;
  readonly lifetime: Lifetime;
}

/**
 * An enabled source that is about to be read. Its index counts the switched-off ones too, as
 * stateOf in the view model looks it up among the searchables.
 */
type Source = Omit<SourceProgress, 'state'> & { readonly searchable: SearchableModelBase };

const logger = getLogger('SearchBarView');
/** Milliseconds after which a source that has not finished is named. */
const patience = 2000;

/**
 * An unnamed source goes by its id. The name must not be empty: the view model tells a running
 * search by the joined names of its sources, so a single nameless one would look like none.
 */
const nameOf = async (searchable: SearchableModelBase): Promise<string> =>
  (await searchable.getName()) || String(searchable.getId());

/** Hands the typed text to the search, lists what each source finds, and hands a picked hit on. */
export class SearchBarView {
  private input: HTMLInputElement | undefined;
  /** The text that the search was last given; none once it is cleared. */
  private filterText: string | undefined;
  /** Its end cancels the requests. */
  private search: Lifetime | undefined;
  /**
   * Tells a listing whether a newer one has begun, as several can be under way at once.
   */
  private readonly listings = new LatestRun();

  constructor(private readonly inputs: SearchBarViewInputs) {}

  readonly render = (element: HTMLElement): void => {
    const { viewModel, activeSearchHandle, selectedFeaturesHandle, lifetime } = this.inputs;
    viewModel.addTemplateToElement(template, element);
    ko.applyBindings(viewModel, element);
    this.input = element.querySelector('input')!;
    this.manageKeyboard(element, this.input);
    lifetime.listen(element.querySelector('.topBarRightButton')!, 'click', (event) =>
      isFirstTap(event as UIEvent) ? viewModel.onShowMapClicked() : this.input?.focus(),
    );

    lifetime.on(viewModel, 'text-settled', (_event, text) => this.setText(text));
    // Without a text, a 'searchResultChanged' that arrives later finds nothing to start. The
    // handle keeps its filter until the empty text has settled and 'clear-all' follows.
    lifetime.on(viewModel, 'text-cleared', () => {
      this.filterText = undefined;
      this.search?.end();
      viewModel.clearSearchResults();
    });
    lifetime.on(viewModel, 'clear-all', () => activeSearchHandle.clearFilter());
    lifetime.on(viewModel, 'selection-changed', (_event, picked) => selectedFeaturesHandle.loadModel(picked));

    // onFilterCleared announces 'text-cleared', which ends the run here, but not 'clear-all';
    // otherwise this and the handler above could call each other in a circle.
    lifetime.on(activeSearchHandle, 'searchFilterCleared', viewModel.onFilterCleared);
    // Switching a source leads here as well, and the same text is then read again from the sources
    // now enabled.
    lifetime.on(activeSearchHandle, 'searchResultChanged', () => this.startSearch());
    for (const event of ['searchChanged', 'searchablesChanged'] as const) {
      lifetime.on(activeSearchHandle, event, this.listSearchables);
    }
    this.listSearchables();
  };

  readonly show = (): void => {
    // The bar must be visible before the focus is set, since a hidden input cannot take it.
    this.inputs.viewModel.show();
    this.input?.focus();
  };

  readonly hide = (): void => this.inputs.viewModel.hide();

  /** What stays of the bar while a hit is picked. */
  readonly getInputRowHeight = (): number => this.input?.form?.offsetHeight ?? 0;

  /** The device's keyboard covers half of the screen: it goes when the user turns to the hits. */
  private manageKeyboard(element: HTMLElement, input: HTMLInputElement): void {
    const { viewModel, lifetime } = this.inputs;
    const list = element.querySelector('.searchResultList')!;
    // The container has tabindex -1, so a script can focus it; that takes the focus from the input
    // without giving it to another field.
    const leaveInput = () => element.querySelector<HTMLElement>('.searchBarTemplateContainer')!.focus();
    // Passive, as leaveInput does not cancel the event: scrolling need not wait for the handler.
    lifetime.listen(list, 'touchmove', leaveInput, { passive: true });
    lifetime.listen(list, 'click', leaveInput);
    lifetime.listen(element, 'submit', leaveInput);
    lifetime.listen(element.querySelector('.searchInputItemClearSearchIcon')!, 'click', () => input.focus());
    // Where the list stood says nothing about the next search.
    viewModel.searchResults.subscribe((hits) => {
      if (hits.length === 0) list.scrollTop = 0;
    });
  }

  private async setText(text: string): Promise<void> {
    const { activeSearchHandle } = this.inputs;
    if (!activeSearchHandle.hasModel()) return;
    // Set before the filter is handed on, because startSearch reads it when the handle reports the
    // new result.
    this.filterText = text;
    await activeSearchHandle.setAnyTextFilter(text);
  }

  /** A switch stays the same element while it is switched, so that it keeps the focus. */
  private readonly listSearchables = (): void => {
    const { viewModel, activeSearchHandle } = this.inputs;
    const isLatest = this.listings.begin();
    const list = async (): Promise<void> => {
      const items = viewModel.searchables();
      // known[n] is the searchable of items[n]. One found there keeps its item and so its button;
      // one not found gives index -1, where items holds nothing, and gets a new item. With items
      // for A and B and the searchables B and C, B's item stays and C's is made.
      const known = await Promise.all(items.map((item) => item.searchable));
      const itemOf = async (searchable: SearchableModelBase) => {
        const [name, isEnabled] = await Promise.all([nameOf(searchable), searchable.isEnabled()]);
        const asset = { id: searchable.getId(), name, isEnabled };
        return items[known.indexOf(searchable)] ?? new SearchableItem(asset, searchable, activeSearchHandle);
      };
      const listed = await Promise.all((await activeSearchHandle.getSearchables()).map(itemOf));
      // An older listing that finishes last is dropped, so it cannot put back a former state.
      if (isLatest()) viewModel.searchables(listed);
    };
    if (activeSearchHandle.hasModel()) list().catch(logFailure(logger, 'Listing the searchables'));
  };

  /** The map's result dataset is not read here: it would not tell which source a hit or a failure is of. */
  private async startSearch(): Promise<void> {
    const { viewModel, activeSearchHandle, lifetime } = this.inputs;
    if (viewModel.isSearchRunning()) logger.debug('Previous search aborted');
    this.search?.end();
    viewModel.clearSearchResults();
    const text = this.filterText;
    if (text === undefined) return;
    const search = lifetime.child();
    // Stored before the first wait, so that a newer run or a cleared text can end this one while
    // its sources are still being collected.
    this.search = search;

    // The index is taken before switched-off sources fall out: with A off and B on, B keeps index
    // 1. A source that is off gives an empty array, which flat() removes below.
    const sources = await Promise.all(
      (await activeSearchHandle.getSearchables()).map(async (searchable, index) =>
        (await searchable.isEnabled()) ? [{ searchable, index, name: await nameOf(searchable) }] : [],
      ),
    );
    if (search.hasEnded) return;
    logger.debug('Search has started');
    for (const source of sources.flat()) this.read(source, text, search);
  }

  private read({ searchable, index, name }: Source, text: string, search: Lifetime): void {
    const { viewModel, searchRecordsetProvider } = this.inputs;
    let progress: SourceProgress = { index, name, state: 'running' };
    viewModel.progress.push(progress);
    const setState = (state: SourceProgress['state']): void => {
      const former = progress;
      progress = { ...former, state };
      // replace looks for the former object itself, so each state is a new object and progress
      // must follow it. If the list has been cleared meanwhile, nothing is found and nothing
      // changes.
      viewModel.progress.replace(former, progress);
      if (!viewModel.isSearchRunning()) logger.debug('Search finished');
    };
    const stopWaiting = search.timeout(() => setState('slow'), patience);
    const reading = findHits(searchable, text, searchRecordsetProvider).subscribe({
      next: viewModel.addSearchResult,
      complete: () => setState('done'),
      // A failure stays with its source: the others go on, and hits already listed remain.
      error: (error) => {
        logger.error(`${name}: ${errorText(error)}`);
        setState('failed');
      },
    });
    // Runs when the reading completes, fails or is unsubscribed, so the timer cannot turn a
    // finished source to 'slow'. If it has finished already, add runs it at once.
    reading.add(stopWaiting);
    search.add(() => reading.unsubscribe());
  }
}
