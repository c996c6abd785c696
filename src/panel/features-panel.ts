/*
 * Shows one feature at a time out of a list of pages, and turns the view model's events into work
 * on the edits and the controller. The list and the current reference arrive separately and in
 * either order; setting the reference, or a list change that moves the current page, leads to
 * display(). That reads metadata and edits asynchronously and fills the view model, unless a later
 * call has begun meanwhile. render must have run before focus and scrolling take effect, since
 * both work on an element of the template.
 */
import './features-panel.css';
import type { FeatureReference } from '../data';
import { checkThat } from '../kernel/checks';
import { LatestRun } from '../kernel/latest-run';
import type { Lifetime } from '../kernel/lifetime';
import { nextTask } from '../kernel/promises';
import { ko } from '../view/kit';
import { escapeStream } from '../view/page-element';
import type { View } from '../view/plugins';
import { WebgisBindingPlugin } from '../view/templates';
import type { FeatureAttributesController, FeatureProjection } from './feature-attributes-controller';
import type { FeaturesPanelViewModel } from './features-panel-view-model';
import { PageEdits } from './page-edits';

/**
 * The bindings stand between double quotes in data-bind, so any string inside them needs single
 * quotes.
 */
const button = (label: string, icon: string, bindings: string, classes = '') => `
<button type="button" class="plain-button icon-button ${classes}" aria-label="${label}" data-bind="${bindings}"><span class="${icon}"></span></button>`;

/**
 * One of the two headers shows at a time, chosen by isFullScreenMode. The counter needs at least
 * two pages and adds 1 to the zero-based index, so index 2 of 5 pages reads "3 / 5".
 */
const template = `
<section id="features-panel" class="features-panel-view" data-bind="attr: { 'aria-label': titleText }, css: { 'full-screen': isFullScreenMode, 'half-screen': !isFullScreenMode() }">
  <header id="featuresPanelTopbar" class="features-panel-topbar" data-bind="visible: isFullScreenMode, swipedown: onSwipeDown">
    ${button('Back', 'icon-arrow-back', 'click: onBackButtonClicked, visible: isNavigationBarVisible')}
    <div class="features-panel-titles">
      <h2 data-bind="text: titleText"></h2>
      <p data-bind="text: featureTitle"></p>
    </div>
    ${button('Show the map', 'icon-map', 'click: onMapButtonClicked, visible: isNavigationBarVisible')}
  </header>
  <header class="features-panel-swipebar" data-bind="hidden: isFullScreenMode, swipeup: onSwipeUp, swipedown: onSwipeDown">
    <div class="features-panel-titles"><h2 data-bind="text: featureTitle() || titleText"></h2></div>
    ${button('Expand', 'icon-arrow-up', 'click: onSwipeUp')}
    ${button('Close', 'icon-reject', 'click: onCloseButtonClicked')}
  </header>
  <div class="features-panel-attributes" tabindex="0" data-bind="css: { 'attributes-panel-full': isFullScreenMode, 'attributes-panel-half': !isFullScreenMode() }, swiperight: onPreviousFeatureClicked, swipeleft: onNextFeatureClicked">
    <div data-bind="webgisPlugin: $attributes"></div>
  </div>
  <div class="features-panel-counter-bar" data-bind="visible: isCounterVisible() && featuresCount() > 1">
    <div id="page-selector-container">
      ${button('Previous feature', 'icon-previous', 'click: onPreviousFeatureClicked', 'arrow')}
      <span class="page-selector" aria-live="polite" data-bind="text: currentFeatureIndex() + 1 + ' / ' + featuresCount()"></span>
      ${button('Next feature', 'icon-next', 'click: onNextFeatureClicked', 'arrow')}
    </div>
  </div>
  <div class="features-panel-buttons-bar" data-bind="visible: isAcceptCancelButtonsVisible">
    <button type="button" id="clear-button" class="bottombar-button secondary-button" aria-label="Clear" data-bind="click: onClearButtonClicked"><span class="icon-clear"></span></button>
    <button type="button" id="accept-button" class="bottombar-button primary-button" aria-label="Accept" data-bind="click: onAcceptButtonClicked, attr: { 'aria-busy': isAccepting }"><span class="icon-accept"></span></button>
  </div>
</section>`;

const inputSelector = 'input, textarea, select, [contenteditable]';

export interface FeaturesPanelInputs {
  readonly viewModel: FeaturesPanelViewModel;
  /** Lists the attributes of the view model's current feature. */
  readonly attributesPanel: View;
  readonly featureAttributesController: FeatureAttributesController;
  readonly lifetime: Lifetime;
}

/** Keeps the pages and which of them is open, and passes the user's wishes on to the features. */
export class FeaturesPanel extends WebgisBindingPlugin {
  /**
   * Replaced as a whole by setPages, not changed in place. The position in it is the index that
   * the view model counts with.
   */
  private featureProjections: readonly FeatureProjection[] = [];
  /** It may come before its page does, and outlast it. */
  private currentReference: FeatureReference | undefined;
  private readonly displays = new LatestRun();
  private readonly edits: PageEdits;
  /**
   * Null until render has run; until then leaveField answers false and scrolling does nothing.
   */
  private attributesArea: HTMLElement | null = null;

  constructor(private readonly inputs: FeaturesPanelInputs) {
    super();
    const { viewModel, featureAttributesController: controller, lifetime } = inputs;
    this.edits = new PageEdits(controller);
    // Only asks the controller: currentReference changes in setCurrentFeature, not here. An index
    // without a page does nothing.
    lifetime.on(viewModel, 'select-feature-by-index', (_event, index) => {
      const page = this.featureProjections[index];
      return page && controller.setCurrentFeature(page.getFeatureReference());
    });
    lifetime.on(viewModel, 'properties-changed', (_event, change) =>
      this.edits.record(change, this.featureProjections),
    );
    lifetime.on(viewModel, 'leave-field', () => this.leaveField());
    // The fields were filled by an earlier reading, so the page is read again once the edits are
    // cleared.
    lifetime.on(viewModel, 'clear', () => this.edits.clear().then(() => this.display()));
    lifetime.on(viewModel, 'accept', () => this.accept());
    lifetime.on(viewModel, 'refuse', () => this.scrollToError());
  }

  readonly render = (div: HTMLElement): void => {
    checkThat(div instanceof Element, 'div must be provided');
    this.__addTemplateToElement(template, div);
    this.attributesArea = div.querySelector('.features-panel-attributes');
    const { viewModel, attributesPanel, lifetime } = this.inputs;
    // The first Escape in an input only leaves it, and the next one goes back, because by then the
    // focus is on the attributes area, which is no input.
    lifetime.subscribe(escapeStream(div), () => this.leaveField() || viewModel.onBackButtonClicked());
    viewModel.isVisible.subscribe((isVisible) => div.classList.toggle('active', isVisible));
    // The button that changes the height goes away with its bar, and must not take the focus with it.
    viewModel.isFullScreenMode.subscribe(() => {
      if (div.contains(document.activeElement)) this.attributesArea?.focus({ preventScroll: true });
    });
    // The template's webgisPlugin binding looks up $attributes in the binding context, so it has
    // to be added before the bindings are applied.
    ko.applyBindings(viewModel, div, (context: object) =>
      Object.assign(context, { $attributes: attributesPanel }),
    );
  };

  /**
   * A reference without a page is kept: display finds index -1 and stops, and the addFeature that
   * brings the page moves the index from -1 and shows it.
   */
  readonly setCurrentFeature = (featureReference: FeatureReference): Promise<void> => {
    this.currentReference = featureReference;
    return this.display();
  };

  readonly addFeature = (featureProjection: FeatureProjection): Promise<void> =>
    this.setPages([...this.featureProjections, featureProjection]);

  readonly removeFeature = (featureProjection: FeatureProjection): Promise<void> =>
    this.removeFeatures([featureProjection]);

  /**
   * Pages are matched by the id of their reference, so another projection of the same feature
   * removes them too. The whole batch goes through setPages once, for one display at most.
   */
  readonly removeFeatures = (featureProjections: readonly FeatureProjection[]): Promise<void> => {
    const removed = new Set(featureProjections.map((page) => page.getFeatureReference().getId()));
    return this.setPages(
      this.featureProjections.filter((page) => !removed.has(page.getFeatureReference().getId())),
    );
  };

  /**
   * It is -1 when no page has the current reference, and display relies on the list giving
   * undefined there.
   */
  private get currentIndex(): number {
    return this.featureProjections.findIndex((page) =>
      page.getFeatureReference().equals(this.currentReference),
    );
  }

  private async setPages(pages: readonly FeatureProjection[]): Promise<void> {
    // Taken before the list is replaced, to tell whether the current page moved. With pages A, B,
    // C and B open, removing A turns 1 into 0 and displays again, while removing C leaves 1 and
    // spares the reading.
    const formerIndex = this.currentIndex;
    this.featureProjections = pages;
    this.inputs.viewModel.setFeaturesCount(pages.length);
    if (this.currentIndex !== formerIndex) await this.display();
  }

  /** Of readings that overlap, the last one that began counts. */
  private async display(): Promise<void> {
    const { viewModel } = this.inputs;
    // Begun before the page is looked up, so that a call that finds no page also overtakes a
    // reading still under way.
    const isLatest = this.displays.begin();
    // The input must hand over its text while its own feature is still set in the view model, and
    // before the edits are read.
    this.leaveField();
    const page = this.featureProjections[this.currentIndex];
    if (page === undefined) return;
    viewModel.setCurrentFeatureIndex(this.currentIndex);
    // The former feature's values must not stand under this one's number.
    viewModel.unsetCurrentFeature();
    try {
      const attributesMetadata = await page.getFeatureTypeMetadata().getAttributesMetadata();
      const { feature, edits } = await this.edits.read(page);
      if (!isLatest()) return;
      if (feature !== null) {
        viewModel.setCurrentFeature(feature, attributesMetadata, page.getFeatureReference(), edits);
      }
      this.attributesArea?.scrollTo(0, 0);
      // Not awaited, so the values don't wait for the name. It may arrive after another page was
      // opened, hence the second isLatest.
      page.layerName?.then((name) => name && isLatest() && viewModel.featureTitle(name));
    } catch (error) {
      if (isLatest()) this.logger.warn('A feature cannot be shown', error);
    }
  }

  /** An input hands its text over when it loses the focus, which a swipe, and on some devices a button, does not take. */
  private leaveField(): boolean {
    const { attributesArea } = this;
    const focused = document.activeElement;
    // Buttons and the area itself don't match the selector, so a focus there stays where it is.
    if (!attributesArea?.contains(focused) || !focused?.matches(inputSelector)) return false;
    attributesArea.focus({ preventScroll: true });
    return true;
  }

  /** The shown fields are valid. Where an edit on another page is not, that page opens, and says why. */
  private async accept(): Promise<void> {
    const { featureAttributesController: controller } = this.inputs;
    const refused = await this.edits.findRefused(this.featureProjections, this.currentReference);
    // Nothing is committed while any edit is refused.
    if (refused === undefined) return controller.commitChanges();
    await controller.returnTo(refused);
    // By then its fields are in the page.
    await nextTask();
    this.scrollToError();
  }

  /**
   * Takes the first error in document order and brings its whole list item into view. With
   * "nearest", an item that is already visible doesn't move, and without an error nothing happens.
   */
  private scrollToError(): void {
    const field = this.attributesArea?.querySelector('.has-error')?.closest('[role=listitem]');
    field?.scrollIntoView({ block: 'nearest' });
  }
}
