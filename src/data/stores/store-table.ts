import { Factory } from '../../kernel/factories';
import type { Models } from '../../model/models';
import type { DescriptionAsset, Services } from '../../services';
import type { BlobStore } from '../blobs/blob-store';
import { described } from '../recordsets/patterns';
import { BlobFeatureStore, BlobFeatureStoreClient } from './blob-feature-store';
import { FeatureRepository } from './repository';
import type {
  FeatureStore,
  FilterAddressedStoreClient,
  StoreClient,
  StoreClientPattern,
  StoreItems,
  StorePattern,
} from './store';
import { WfstFeatureStoreClient } from './wfst-client';
import { WfstFeatureStore } from './wfst-store';

export interface StoreTableInputs {
  readonly models: Models;
  readonly services: Services;
  readonly blobStore: Pick<BlobStore, 'push'>;
  readonly extendedFeatureStoreFactoryPatterns: readonly StorePattern[];
  readonly extendedFeatureStoreClientFactoryPatterns: readonly StoreClientPattern[];
}

/** Which client reaches the features of which description. */
function createClientFactory(inputs: StoreTableInputs): Factory<StoreClient> {
  const wfst = (source: DescriptionAsset) => new WfstFeatureStoreClient(source, inputs);
  return new Factory<StoreClient>([
    ...inputs.extendedFeatureStoreClientFactoryPatterns,
    { pattern: described(['wfsFeatureType'], 'wfsService'), creator: wfst },
    { pattern: described(['query', 'wfsFeatureType'], 'wfsService'), creator: wfst },
  ]);
}

/** Which store writes to which description. The first row that matches wins; what none can write fails. */
export function createStoreFactory(inputs: StoreTableInputs): Factory<FeatureStore<StoreItems>> {
  const { filterConverter, wfsFeatureTypeMetadataProvider } = inputs.services;
  const clients = createClientFactory(inputs);
  const wfst = (source: DescriptionAsset) => {
    const client = clients.create(source) as FilterAddressedStoreClient;
    return new WfstFeatureStore(source, client, filterConverter, wfsFeatureTypeMetadataProvider);
  };
  const blob = (source: DescriptionAsset) =>
    new BlobFeatureStore(wfst(source.source!), new BlobFeatureStoreClient(source, inputs));
  const wfsRows = [
    { pattern: described(['wfsFeatureType'], 'wfsService'), creator: wfst },
    { pattern: described(['wfsFeatureType'], 'kvsService'), creator: wfst },
    { pattern: described(['blob', 'wfsFeatureType']), creator: blob },
    { pattern: described(['query', 'wfsFeatureType'], 'wfsService'), creator: wfst },
  ];
  return new Factory<FeatureStore<StoreItems>>([...inputs.extendedFeatureStoreFactoryPatterns, ...wfsRows]);
}

export function FeatureRepositoryCreator(inputs: StoreTableInputs) {
  const stores = createStoreFactory(inputs);
  return (description: DescriptionAsset) => new FeatureRepository(stores.create(description));
}
