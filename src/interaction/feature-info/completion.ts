import type { Feature } from '../../geo';
import { checkThat, isObject } from '../../kernel/checks';
import { getLogger } from '../../kernel/logging';
import type { DatasetModelBase } from '../../model/composed-sources';
import type { FeatureTypeMetadataModel } from '../../model/feature-type-metadata';
import type { FeatureTypeMetadataProvider } from '../../services';

/** Features that were found in one source, by a tap or by a search. */
export interface FoundFeatures {
  readonly moniker: string;
  readonly dataset: DatasetModelBase;
  readonly features: readonly Feature[];
}

/** A feature as the panel is given it. */
export interface FeatureWithTypeMetadata {
  readonly feature: Feature;
  readonly moniker: string;
  readonly featureTypeMetadata: FeatureTypeMetadataModel;
  /** What the legend calls its layer. Nothing waits for it, and it never fails. */
  readonly layerName?: Promise<string | undefined>;
}

export interface FeatureShower {
  showPanel(featureWithTypeMetadata: readonly FeatureWithTypeMetadata[]): Promise<void>;
  hidePanel(): Promise<void>;
}

const logger = getLogger('FeatureInfoCompletedEventListener');

/** Shows found features in the panel, each with the metadata of its attributes, or hides it when there are none. */
export class FeatureInfoCompletedEventListener {
  private latestCall = 0;

  constructor(
    private readonly metadataProvider: Pick<
      FeatureTypeMetadataProvider,
      'getFeatureTypeMetadataForDataset' | 'getFeatureTypeMetadataForFeature'
    >,
    private readonly featureAttributesController: FeatureShower,
    private readonly nameLayer: (dataset: DatasetModelBase) => Promise<string | undefined>,
  ) {}

  /** Of calls that overlap, the last one counts. */
  readonly perform = async (entries: readonly FoundFeatures[]): Promise<void> => {
    checkEntries(entries);
    const call = ++this.latestCall;
    const described = entries.map((entry) =>
      this.describe(entry).catch((error) => {
        logger.error(`The metadata of "${entry.moniker}" cannot be read`, error);
        return [];
      }),
    );
    const records = (await Promise.all(described)).flat();
    if (call !== this.latestCall) return;
    if (records.length === 0) await this.featureAttributesController.hidePanel();
    else await this.featureAttributesController.showPanel(records);
  };

  /** Where the source names no attributes, each feature is shown with the properties that it has. */
  private async describe({ dataset, features, moniker }: FoundFeatures): Promise<FeatureWithTypeMetadata[]> {
    if (features.length === 0) return [];
    const ofDataset = await this.metadataProvider.getFeatureTypeMetadataForDataset(dataset);
    const hasAttributes = Object.keys(await ofDataset.getAttributesMetadata()).length > 0;
    const layerName = this.nameLayer(dataset).catch(() => undefined);
    return Promise.all(
      features.map(async (feature) => ({
        feature,
        moniker,
        layerName,
        featureTypeMetadata: hasAttributes
          ? ofDataset
          : await this.metadataProvider.getFeatureTypeMetadataForFeature(feature),
      })),
    );
  }
}

function checkEntries(entries: readonly FoundFeatures[]): void {
  checkThat(Array.isArray(entries), 'event must be an array');
  entries.forEach((entry, index) => {
    const name = `event[${index}]`;
    checkThat(isObject(entry), `${name} must be an object`);
    const { dataset, features, moniker } = entry as FoundFeatures;
    checkThat(isObject(dataset), `${name} must have dataset property that is an object`);
    checkThat(Array.isArray(features), `${name} must have features property that is an array`);
    features.forEach((feature, place) => {
      checkThat(isObject(feature), `${name}.features[${place}] must be an object`);
    });
    checkThat(typeof moniker === 'string', `${name} must have moniker that is a string`);
    checkThat(moniker !== '', `${name}.moniker must not be empty`);
  });
}
