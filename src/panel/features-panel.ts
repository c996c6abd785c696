import './features-panel.css';
import { FeatureChunk, type FeatureReference } from '../data';
import type { Properties } from '../geo';
import { checkThat } from '../kernel/checks';
import { LatestRun } from '../kernel/latest-run';
import type { Lifetime } from '../kernel/lifetime';
import { ko } from '../view/kit';
import { escapeStream } from '../view/page-element';
import type { View } from '../view/plugins';
import { WebgisBindingPlugin } from '../view/templates';
import type { FeatureAttributesController, FeatureProjection } from './feature-attributes-controller';
import type { FeaturesPanelViewModel } from './features-panel-view-model';

const button = (label: string, icon: string, bindings: string, classes = '') => `
<button type="button" class="plain-button icon-button ${classes}" aria-label="${label}" data-bind="${bindings}"><span class="${icon}"></span></button>`;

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
    <button type="button" id="accept-button" class="bottombar-button primary-button" aria-label="Accept" data-bind="click: onAcceptButtonClicked"><span class="icon-accept"></span></button>
  </div>
</section>`;

export interface FeaturesPanelInputs {
  readonly viewModel: FeaturesPanelViewModel;
  /** Lists the attributes of the view model's current feature. */
  readonly attributesPanel: View;
  readonly featureAttributesController: FeatureAttributesController;
  readonly lifetime: Lifetime;
}

/** Keeps the pages and which of them is open, and passes the user's wishes on to the features. */
export class FeaturesPanel extends WebgisBindingPlugin {
  private featureProjections: readonly FeatureProjection[] = [];
  /** It may come before its page does, and outlast it. */
  private currentReference: FeatureReference | undefined;
  private readonly displays = new LatestRun();
  private attributesArea: HTMLElement | null = null;

  constructor(private readonly inputs: FeaturesPanelInputs) {
    super();
    const { viewModel, featureAttributesController: controller, lifetime } = inputs;
    lifetime.on(viewModel, 'select-feature-by-index', (_event, index) => {
      const page = this.featureProjections[index];
      return page && controller.setCurrentFeature(page.getFeatureReference());
    });
    lifetime.on(viewModel, 'properties-changed', (_event, properties) => this.changeProperties(properties));
    lifetime.on(viewModel, 'clear', () => controller.clearChanges().then(() => this.display()));
    lifetime.on(viewModel, 'accept', () => controller.commitChanges());
  }

  readonly render = (div: HTMLElement): void => {
    checkThat(div instanceof Element, 'div must be provided');
    this.__addTemplateToElement(template, div);
    this.attributesArea = div.querySelector('.features-panel-attributes');
    const { viewModel, attributesPanel, lifetime } = this.inputs;
    lifetime.subscribe(escapeStream(div), viewModel.onBackButtonClicked);
    // The button that changes the height goes away with its bar, and must not take the focus with it.
    viewModel.isFullScreenMode.subscribe(() => {
      if (div.contains(document.activeElement)) this.attributesArea?.focus({ preventScroll: true });
    });
    ko.applyBindings(viewModel, div, (context: object) =>
      Object.assign(context, { $attributes: attributesPanel }),
    );
  };

  readonly setCurrentFeature = (featureReference: FeatureReference): Promise<void> => {
    this.currentReference = featureReference;
    return this.display();
  };

  readonly addFeature = (featureProjection: FeatureProjection): Promise<void> =>
    this.setPages([...this.featureProjections, featureProjection]);

  readonly removeFeature = (featureProjection: FeatureProjection): Promise<void> =>
    this.removeFeatures([featureProjection]);

  readonly removeFeatures = (featureProjections: readonly FeatureProjection[]): Promise<void> => {
    const removed = new Set(featureProjections.map((page) => page.getFeatureReference().getId()));
    return this.setPages(
      this.featureProjections.filter((page) => !removed.has(page.getFeatureReference().getId())),
    );
  };

  private get currentIndex(): number {
    return this.featureProjections.findIndex((page) =>
      page.getFeatureReference().equals(this.currentReference),
    );
  }

  private async setPages(pages: readonly FeatureProjection[]): Promise<void> {
    const formerIndex = this.currentIndex;
    this.featureProjections = pages;
    this.inputs.viewModel.setFeaturesCount(pages.length);
    if (this.currentIndex !== formerIndex) await this.display();
  }

  /** Of readings that overlap, the last one that began counts. */
  private async display(): Promise<void> {
    const { viewModel, featureAttributesController } = this.inputs;
    const isLatest = this.displays.begin();
    const page = this.featureProjections[this.currentIndex];
    if (page === undefined) return;
    viewModel.setCurrentFeatureIndex(this.currentIndex);
    try {
      const [feature, attributesMetadata] = await Promise.all([
        featureAttributesController.getFeatureByReference(page.getFeatureReference()),
        page.getFeatureTypeMetadata().getAttributesMetadata(),
      ]);
      if (!isLatest()) return;
      if (feature === null) viewModel.unsetCurrentFeature();
      else viewModel.setCurrentFeature(feature, attributesMetadata);
      this.attributesArea?.scrollTo(0, 0);
      page.layerName?.then((name) => name && isLatest() && viewModel.featureTitle(name));
    } catch (error) {
      if (!isLatest()) return;
      // The former feature's values must not stand under this one's number.
      viewModel.unsetCurrentFeature();
      this.logger.warn('A feature cannot be shown', error);
    }
  }

  private async changeProperties(properties: Properties): Promise<void> {
    const page = this.featureProjections[this.currentIndex];
    if (page === undefined) {
      throw new Error('IllegalState: Received property change before current feature has been set');
    }
    const chunk = new FeatureChunk(null, properties);
    await this.inputs.featureAttributesController.updateFeature(page.getFeatureReference(), chunk);
  }
}
