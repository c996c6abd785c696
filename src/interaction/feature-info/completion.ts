import type { FeatureSourceDescriptionProvider } from '../../data/feature-source-descriptions';
import type { Feature } from '../../geo';
import { checkThat, isObject } from '../../kernel/checks';
import { LatestRun } from '../../kernel/latest-run';
import { getLogger, logFailure } from '../../kernel/logging';
import type { FeatureTypeMetadataModel } from '../../model/attributes/feature-type-metadata';
import type { DatasetModelBase } from '../../model/sources/composed-sources';
import { quoteMoniker } from '../../model/sources/source-kit';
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
  readonly showPanel: (featureWithTypeMetadata: readonly FeatureWithTypeMetadata[]) => Promise<void>;
  readonly hidePanel: () => Promise<void>;
}

/** What the legend calls the layer of a dataset. It never fails. */
export type LayerNamer = (dataset: DatasetModelBase) => Promise<string | undefined>;

export interface CompletionInputs {
  readonly featureTypeMetadataProvider: Pick<
    FeatureTypeMetadataProvider,
    'getFeatureTypeMetadataForDataset' | 'getFeatureTypeMetadataForFeature'
  >;
  readonly featureSourceDescriptionProvider: Pick<FeatureSourceDescriptionProvider, 'introduce'>;
  readonly featureAttributesController: FeatureShower;
  readonly nameLayer: LayerNamer;
}

const logger = getLogger('FeatureInfoCompletedEventListener');

/** Shows found features in the panel, each with the metadata of its attributes, or hides it when there are none. */
export class FeatureInfoCompletedEventListener {
  private readonly calls = new LatestRun();

  constructor(private readonly inputs: CompletionInputs) {}

  /** Answers the entries that are left out, since their metadata cannot be read. Of calls that overlap, the last one counts. */
  readonly perform = async (entries: readonly FoundFeatures[]): Promise<FoundFeatures[]> => {
    checkEntries(entries);
    const isLatest = this.calls.begin();
    const described = await Promise.all(
      entries.map((entry) =>
        this.describe(entry).catch(
          logFailure(logger, `Reading the metadata of ${quoteMoniker(entry.moniker)}`),
        ),
      ),
    );
    if (isLatest()) {
      const { hidePanel, showPanel } = this.inputs.featureAttributesController;
      const records = described.flatMap((own) => own ?? []);
      await (records.length === 0 ? hidePanel() : showPanel(records));
    }
    return entries.filter((_entry, index) => described[index] === undefined);
  };

  /** Where the source names no attributes, each feature is shown with the properties that it has. */
  private async describe({ dataset, features, moniker }: FoundFeatures): Promise<FeatureWithTypeMetadata[]> {
    if (features.length === 0) return [];
    const { featureTypeMetadataProvider, featureSourceDescriptionProvider, nameLayer } = this.inputs;
    const ofDataset = await featureTypeMetadataProvider.getFeatureTypeMetadataForDataset(dataset);
    const hasAttributes = Object.keys(await ofDataset.getAttributesMetadata()).length > 0;
    // The panel knows a source by its moniker alone, for which the document may have no description, or several.
    const [source] = await dataset.getSources();
    if (source !== undefined) featureSourceDescriptionProvider.introduce(moniker, source);
    const layerName = nameLayer(dataset);
    return Promise.all(
      features.map(async (feature) => ({
        feature,
        moniker,
        layerName,
        featureTypeMetadata: hasAttributes
          ? ofDataset
          : await featureTypeMetadataProvider.getFeatureTypeMetadataForFeature(feature),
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
