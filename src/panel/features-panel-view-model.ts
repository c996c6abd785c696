import { type Feature, MetadataDecoratedFeature, type Properties } from '../geo';
import { checkThat, hasMethod, isObject } from '../kernel/checks';
import type { Translator } from '../kernel/contracts';
import { AnnouncingSource } from '../kernel/events';
import { ownMember } from '../kernel/objects';
import type { AttributeMetadataModel } from '../model/attributes/attributes';
import { ko } from '../view/kit';
import { isValidated } from '../view/validation';
import type { AttributesWithMetadata } from './attributes/attributes-panel';

export interface FeaturesPanelEvents {
  expand: undefined;
  collapse: undefined;
  close: undefined;
  'go-back': undefined;
  'select-feature-by-index': number;
  'properties-changed': Properties;
  accept: undefined;
  clear: undefined;
  shareFeature: Feature;
}

/** What the panel shows. Its events tell what the user asks for; it decides nothing about modes or features. */
export class FeaturesPanelViewModel extends AnnouncingSource<FeaturesPanelEvents> {
  readonly isVisible = ko.observable(false);
  readonly isFullScreenMode = ko.observable(false);
  readonly isNavigationBarVisible = ko.observable(true);
  readonly isAcceptCancelButtonsVisible = ko.observable(false);
  readonly isCounterVisible = ko.observable(false);
  readonly featuresCount = ko.observable(1);
  readonly currentFeatureIndex = ko.observable(0);
  readonly currentFeatureAttributesWithMetadata = ko.observable<AttributesWithMetadata>({});
  /** The value of each shown field, by the attribute's name. */
  readonly validatedAttributes = ko.observable<Record<string, ko.Observable<unknown>>>({});
  readonly titleText: string;
  /** Of the layer that the feature is from, where the feature knows it: one place is often found in several. */
  readonly featureTitle = ko.observable('');
  private currentFeature: Feature | undefined;

  constructor(i18n: Translator) {
    super('FeaturesPanelViewModel');
    this.titleText = i18n.getTranslation('Bootstrap.Mobile.FeaturesPanel', 'Feature Attributes');
  }

  readonly showHalfScreen = (): void => this.show(false);
  readonly showFullScreen = (): void => this.show(true);
  readonly hide = (): void => this.isVisible(false);
  readonly showAcceptClearButtons = (): void => this.isAcceptCancelButtonsVisible(true);
  readonly hideAcceptClearButtons = (): void => this.isAcceptCancelButtonsVisible(false);
  readonly showCounter = (): void => this.isCounterVisible(true);
  readonly hideCounter = (): void => this.isCounterVisible(false);

  readonly setFeaturesCount = (featuresCount: number): void => {
    checkThat(Number.isFinite(featuresCount), 'featuresCount has to be a number');
    this.featuresCount(featuresCount);
  };

  readonly setCurrentFeatureIndex = (currentFeatureIndex: number): void => {
    checkThat(Number.isFinite(currentFeatureIndex), 'currentFeatureIndex has to be a number');
    this.currentFeatureIndex(currentFeatureIndex);
  };

  readonly getCurrentFeature = (): Feature | undefined => this.currentFeature;

  /** Properties that the metadata don't name are not shown. */
  readonly setCurrentFeature = (
    feature: Feature,
    attributesMetadata: Readonly<Record<string, AttributeMetadataModel>>,
  ): void => {
    checkThat(isObject(feature), 'feature has to be an object');
    checkThat(hasMethod(feature, 'getProperties'), 'feature has to be an object with getProperties method');
    checkThat(isObject(attributesMetadata), 'attributesMetadata has to be an object');
    this.currentFeature = feature;
    this.announce('shareFeature', feature);
    this.featureTitle(feature instanceof MetadataDecoratedFeature ? feature.getLayerId() : '');
    const attributes = Object.entries(attributesMetadata).map(([name, metadata]) => [
      name,
      { metadata, value: ownMember(feature.getProperties(), name) },
    ]);
    this.currentFeatureAttributesWithMetadata(Object.fromEntries(attributes));
  };

  readonly unsetCurrentFeature = (): void => {
    this.currentFeature = undefined;
    this.featureTitle('');
    this.currentFeatureAttributesWithMetadata({});
  };

  readonly onSwipeUp = (): void => void this.announce('expand', undefined);
  readonly onSwipeDown = (): void => void this.announce('collapse', undefined);
  readonly onCloseButtonClicked = (): void => void this.announce('close', undefined);
  readonly onMapButtonClicked = this.onCloseButtonClicked;
  readonly onBackButtonClicked = (): void => void this.announce('go-back', undefined);
  readonly onPreviousFeatureClicked = (): void => this.turnPage(-1);
  readonly onNextFeatureClicked = (): void => this.turnPage(1);
  readonly onClearButtonClicked = (): void => void this.announce('clear', undefined);
  readonly onPropertiesChanged = (properties: Properties): void =>
    void this.announce('properties-changed', properties);

  readonly onAcceptButtonClicked = (): void => {
    const invalid = Object.values(this.validatedAttributes())
      .filter(isValidated)
      .filter((field) => field.error() !== undefined);
    for (const field of invalid) field.isErrorShown(true);
    if (invalid.length === 0) this.announce('accept', undefined);
  };

  private show(isFullScreen: boolean): void {
    this.isFullScreenMode(isFullScreen);
    this.isVisible(true);
  }

  private turnPage(step: number): void {
    const count = this.featuresCount();
    if (count > 0)
      this.announce('select-feature-by-index', (this.currentFeatureIndex() + step + count) % count);
  }
}
