import { monikerKeyExtractor } from '../../kernel/factories';
import { onFirstUse } from '../../kernel/first-use';
import type { Lifetime } from '../../kernel/lifetime';
import { TransitorySetManager } from '../../kernel/transitory-sets';
import type { FeatureSourceModel } from '../../model/sources/source-kit';
import type { FeatureSourceDescriptionProvider } from '../feature-source-descriptions';
import type { FeatureRepository } from './repository';
import type { ChunksAndIds, StoreItems } from './store';
import type { StoreTableInputs } from './store-table';

export interface RepositoryInputs extends StoreTableInputs {
  readonly featureSourceDescriptionProvider: Pick<FeatureSourceDescriptionProvider, 'getDeclaredByMoniker'>;
  readonly lifetime: Lifetime;
}

/** One repository for each moniker. Most maps never write, so the code of all stores comes with the first. */
export class FeatureRepositoryProvider {
  private readonly repositories: TransitorySetManager<FeatureRepository<StoreItems>, FeatureSourceModel>;

  constructor(private readonly inputs: RepositoryInputs) {
    const creator = onFirstUse(inputs.lifetime, async () =>
      (await import('./store-table')).FeatureRepositoryCreator(inputs),
    );
    this.repositories = new TransitorySetManager(
      { create: async (description: FeatureSourceModel) => (await creator())(await description.toAsset()) },
      monikerKeyExtractor,
    );
  }

  /** That of a file or of a set in memory is asked for with `WholeFeatures`. */
  readonly getByMoniker = async <Items extends StoreItems = ChunksAndIds>(
    moniker: string,
  ): Promise<FeatureRepository<Items>> => {
    const description = await this.inputs.featureSourceDescriptionProvider.getDeclaredByMoniker(moniker);
    return this.repositories.getItem(description) as Promise<unknown> as Promise<FeatureRepository<Items>>;
  };
}
