import { checkIfIsNonEmptyString, checkThat } from '../kernel/checks';
import { getLogger } from '../kernel/logging';
import type { LegendEntryModelBase } from '../model/legends/legends';
import type { Models } from '../model/models';
import type { FeatureSourceModel } from '../model/sources/source-kit';
import { monikerForLog } from '../model/sources/source-kit';

const logger = getLogger('FeatureSourceDescriptionProvider');
const category = 'featureSourceDescription';

/** Finds the description that a moniker names. What the legend shows comes before what the document merely holds. */
export class FeatureSourceDescriptionProvider {
  private readonly introduced = new Map<string, FeatureSourceModel>();

  constructor(
    private readonly assetsRepository: Pick<Models['assetsRepository'], 'findAssets'>,
    private readonly modelManager: Pick<Models['modelManager'], 'getModel'>,
    private readonly legendHandle: { getFlattenedLegendEntries(): Promise<readonly LegendEntryModelBase[]> },
  ) {}

  readonly getByMoniker = async (moniker: string): Promise<FeatureSourceModel> => {
    checkIfIsNonEmptyString('moniker', moniker);
    try {
      return await this.getDeclaredByMoniker(moniker);
    } catch (error) {
      const introduced = this.introduced.get(moniker);
      if (introduced === undefined) throw error;
      return introduced;
    }
  };

  /** Only what legend or document name. Writes need that: a description that was introduced may be another service's. */
  readonly getDeclaredByMoniker = async (moniker: string): Promise<FeatureSourceModel> => {
    checkIfIsNonEmptyString('moniker', moniker);
    return (await this.findShown(moniker)) ?? this.findConfigured(moniker);
  };

  /**
   * Stands in where legend and document name none, or several: a search finds features in the sources of scripts too,
   * all datasets of one search service share a moniker, and a legend may list one layer of a map service twice.
   */
  readonly introduce = (moniker: string, description: FeatureSourceModel): void =>
    void this.introduced.set(moniker, description);

  private async findShown(moniker: string): Promise<FeatureSourceModel | undefined> {
    const entries = await this.legendHandle.getFlattenedLegendEntries();
    const found = await Promise.all(entries.map((entry) => ifNamed(moniker, firstSourceOf(entry))));
    const shown = found.filter((description) => description !== undefined);
    const physicalIds = await Promise.all(shown.map((description) => physicalIdOf(description, moniker)));
    if (new Set(physicalIds).size > 1) {
      throw new Error(
        `IllegalState: legendHandle must not contain more than one feature source descriptions with the same moniker: ${monikerForLog(moniker)}`,
      );
    }
    return shown[0];
  }

  private async findConfigured(moniker: string): Promise<FeatureSourceModel> {
    const modelOf = (asset: object) => this.modelManager.getModel(category, asset);
    const [asset, another] = await this.assetsRepository.findAssets(category, (candidate) =>
      ifNamed(moniker, modelOf(candidate)),
    );
    checkThat(
      asset !== undefined,
      `There is no feature source description for ${monikerForLog(moniker)} moniker`,
    );
    checkThat(
      another === undefined,
      'More than one feature source description with the same moniker is configured',
    );
    return modelOf(asset);
  }
}

const firstSourceOf = async (entry: LegendEntryModelBase): Promise<FeatureSourceModel | undefined> =>
  (await (await entry.getDataset()).getSources())[0];

/** A description that can't be read or named is passed over: one broken layer must not hide all the others. */
async function ifNamed(
  moniker: string,
  pending: Promise<FeatureSourceModel | undefined>,
): Promise<FeatureSourceModel | undefined> {
  try {
    const description = await pending;
    return (await description?.getMoniker?.()) === moniker ? description : undefined;
  } catch (error) {
    logger.debug('A feature source description is passed over', error);
    return undefined;
  }
}

/** The id of the deepest level that has the moniker: several queries may show one feature type. */
async function physicalIdOf(description: FeatureSourceModel, moniker: string): Promise<string | undefined> {
  let physical = description;
  for (let level = await description.getSource?.(); level; level = await level.getSource?.()) {
    physical = (await ifNamed(moniker, Promise.resolve(level))) ?? physical;
  }
  return physical.getId();
}
