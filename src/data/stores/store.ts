import type { CrsBase, Feature } from '../../geo';
import type { FactoryPattern } from '../../kernel/factories';
import type { FilterAsset } from '../../model/filters/filter-tree';
import type { Serialisable } from '../../model/kit';
import type { QueryOptions, ResultPage } from '../../services';
import type { LocalRemoteIdPair } from '../changes/change-handle';
import type { Chunk } from '../changes/feature-chunk';

/** The two layers under a repository: a store knows what to write, its client knows where and how. */

export type FilterModel = Serialisable<FilterAsset>;

export interface ChunkPair {
  readonly featureChunk: Chunk;
  /** Of a new feature its temporary id; of any other, the id that the store knows. */
  readonly id: string;
}

/** What the writes of a store take and answer. */
export interface StoreItems {
  readonly written: unknown;
  readonly answered: unknown;
  readonly deleted: unknown;
}

/** Services, joins and tables take what has changed, and tell the ids that they gave. */
export interface ChunksAndIds extends StoreItems {
  readonly written: ChunkPair;
  readonly answered: LocalRemoteIdPair;
  readonly deleted: string;
}

/** Files and sets in memory take and answer whole features. */
export interface WholeFeatures extends StoreItems {
  readonly written: Feature;
  readonly answered: Feature;
  readonly deleted: Feature;
}

/** Hears at once of each feature that is stored under a new id: the call may still fail for another one. */
export type NewIdListener = (pair: LocalRemoteIdPair) => void;
/** The same, by the chunk's position. */
export type NewKeyListener = (index: number, key: string) => void;

export interface FeatureStore<Items extends StoreItems = ChunksAndIds> {
  getFeatures(filter?: FilterModel, options?: QueryOptions): Promise<readonly Feature[]>;
  insertFeatures(
    items: readonly Items['written'][],
    onNewId?: NewIdListener,
  ): Promise<readonly Items['answered'][]>;
  updateFeatures(
    items: readonly Items['written'][],
    onNewId?: NewIdListener,
  ): Promise<readonly Items['answered'][]>;
  deleteFeatures(items: readonly Items['deleted'][]): Promise<readonly Items['deleted'][]>;
}

export type WholeSetEdit = (stored: readonly Feature[]) => readonly Feature[];

/** Can only read and replace all features at once. */
export interface WholeSetStoreClient {
  getFeatures(filter?: FilterModel, options?: QueryOptions): Promise<ResultPage>;
  setFeatures(features: readonly Feature[]): Promise<unknown>;
  /** Both in one turn, for a set that several stores reach. The edit gets the features in the given CRS. */
  changeFeatures?(edit: WholeSetEdit, crs?: CrsBase): Promise<unknown>;
}

export interface ChunkAndFilter {
  readonly featureChunk: Chunk;
  readonly filter: FilterModel;
}

/** Addresses single features by filters. */
export interface FilterAddressedStoreClient {
  getFeatures(filter?: FilterModel, options?: QueryOptions): Promise<ResultPage>;
  /** Answers the id of each chunk's feature, in the order given; none for one that was not written. */
  insertFeatures(
    chunks: readonly Chunk[],
    onNewKey?: NewKeyListener,
  ): Promise<ResultPage<string | undefined>>;
  updateFeatures(pairs: readonly ChunkAndFilter[]): Promise<{ readonly final: boolean }>;
  deleteFeatures(filter: FilterModel): Promise<{ readonly final: boolean }>;
}

export type StoreClient = WholeSetStoreClient | FilterAddressedStoreClient;

/** The creators of both tables are called with the description's record. */
export type StorePattern = FactoryPattern<FeatureStore<StoreItems>>;
export type StoreClientPattern = FactoryPattern<StoreClient>;
