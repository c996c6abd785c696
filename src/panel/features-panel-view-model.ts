import type { FeatureReference } from '../data';
import { type Feature, MetadataDecoratedFeature } from '../geo';
import { checkThat, hasMethod, isObject } from '../kernel/checks';
import type { Translator } from '../kernel/contracts';
import { AnnouncingSource } from '../kernel/events';
import { LatestRun } from '../kernel/latest-run';
import { logFailure } from '../kernel/logging';
import { ownMember } from '../kernel/objects';
import type { AttributeMetadataModel } from '../model/attributes/attributes';
import { ko } from '../view/kit';
import { isValidated } from '../view/validation';
import type { AttributesWithMetadata, PropertiesChange } from './attributes/attributes-panel';
import type { Edits } from './page-edits';

export interface FeaturesPanelEvents {
  expand: undefined;
  collapse: undefined;
  close: undefined;
  'go-back': undefined;
  'select-feature-by-index': number;
  'properties-changed': PropertiesChange;
  /** The text that is being typed is needed now. */
  'leave-field': undefined;
  accept: undefined;
  /** Accepting has ended at fields that break a rule. */
  refuse: undefined;
  clear: undefined;
  shareFeature: Feature;
}

/** What the panel shows. Its events tell what the user asks for; it decides nothing about modes or features. */
export class FeaturesPanelViewModel extends AnnouncingSource<FeaturesPanelEvents> {
  readonly isVisible = ko.observable(false);
  readonly isFullScreenMode = ko.observable(false);
  readonly isNavigationBarVisible = ko.observable(true);
  readonly isAcceptCancelButtonsVisible = ko.observable(false);
  /** Accepting waits for changes under way. */
  readonly isAccepting = ko.observable(false);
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
  /** Each answers whether it has arrived. */
  private readonly changesUnderWay = new Set<Promise<unknown>>();
  private readonly acceptances = new LatestRun();

  constructor(i18n: Translator) {
    super('FeaturesPanelViewModel');
    this.titleText = i18n.getTranslation('Bootstrap.Mobile.FeaturesPanel', 'Feature Attributes');
  }

  readonly showHalfScreen = (): void => this.show(false);
  readonly showFullScreen = (): void => this.show(true);
  readonly showAcceptClearButtons = (): void => this.isAcceptCancelButtonsVisible(true);
  readonly hideAcceptClearButtons = (): void => this.isAcceptCancelButtonsVisible(false);
  readonly showCounter = (): void => this.isCounterVisible(true);
  readonly hideCounter = (): void => this.isCounterVisible(false);

  readonly hide = (): void => {
    this.dropAcceptance();
    this.isVisible(false);
  };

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
    featureReference: FeatureReference,
    edits: Edits,
  ): void => {
    checkThat(isObject(feature), 'feature has to be an object');
    checkThat(hasMethod(feature, 'getProperties'), 'feature has to be an object with getProperties method');
    checkThat(isObject(attributesMetadata), 'attributesMetadata has to be an object');
    this.currentFeature = feature;
    this.announce('shareFeature', feature);
    this.featureTitle(feature instanceof MetadataDecoratedFeature ? feature.getLayerId() : '');
    const attributes = Object.entries(attributesMetadata).map(([name, metadata]) => [
      name,
      {
        metadata,
        value: ownMember(feature.getProperties(), name),
        featureReference,
        isEdited: edits.has(name),
        refused: edits.get(name),
      },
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

  /** What is still on its way into a field is cleared with the rest. */
  readonly onClearButtonClicked = async (): Promise<void> => {
    this.dropAcceptance();
    await this.finishChanges();
    this.announce('clear', undefined);
  };

  readonly onPropertiesChanged = (change: PropertiesChange): void =>
    this.waitFor(this._emit('properties-changed', change));

  /** For work that ends in a change, such as the copying of a picked file. */
  readonly waitFor = (work: Promise<unknown>): void => {
    const outcome = work.then(() => true, logFailure(this.logger, 'Changing an attribute'));
    this.changesUnderWay.add(outcome);
    void outcome.then(() => this.changesUnderWay.delete(outcome));
  };

  /** Nothing is accepted without a change that was under way, nor with a field that breaks a rule. */
  readonly onAcceptButtonClicked = async (): Promise<void> => {
    const isLatest = this.acceptances.begin();
    this.isAccepting(true);
    const isWhole = await this.finishChanges();
    if (!isLatest()) return;
    this.isAccepting(false);
    const invalid = Object.values(this.validatedAttributes())
      .filter(isValidated)
      .filter((field) => field.error() !== undefined);
    for (const field of invalid) field.isErrorShown(true);
    if (invalid.length > 0) this.announce('refuse', undefined);
    else if (isWhole) this.announce('accept', undefined);
  };

  /** Answers whether all of them have arrived. */
  private async finishChanges(): Promise<boolean> {
    await this._emit('leave-field', undefined);
    let isWhole = true;
    // One may begin the next: a copied file is then recorded.
    while (this.changesUnderWay.size > 0) {
      if (!(await Promise.all(this.changesUnderWay)).every(Boolean)) isWhole = false;
    }
    return isWhole;
  }

  private dropAcceptance(): void {
    this.acceptances.overtake();
    this.isAccepting(false);
  }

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
