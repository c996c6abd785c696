/*
 * Puts a step for files in front of the writes of another feature store. An insert or update first
 * gives its chunks to the blob client, which finds the attributes that hold files by their
 * metadata type, parses their values and pushes the blobs. Only when that has succeeded does the
 * call go on to the inner store; reads and deletes go there directly.
 */
import type { Feature } from '../../geo';
import { checkIfIsArrayOf, checkIfIsNonEmptyString, checkIfIsObject, isAbsent } from '../../kernel/checks';
import type { Models } from '../../model/models';
import type { DescriptionAsset, QueryOptions, Services } from '../../services';
import { BlobModel } from '../blobs/blob-model';
import type { BlobStore } from '../blobs/blob-store';
import type { LocalRemoteIdPair } from '../changes/change-handle';
import type { Chunk } from '../changes/feature-chunk';
import type { ChunkPair, FeatureStore, FilterModel, NewIdListener } from './store';

/** What must happen to the files of features before the features are written. */
export interface BlobClient {
  insertFeatures(chunks: readonly Chunk[]): Promise<unknown>;
  updateFeatures(chunks: readonly Chunk[]): Promise<unknown>;
}

/** Files first: no feature is stored that names a file which its service lacks. */
export class BlobFeatureStore implements FeatureStore {
  constructor(
    private readonly featureStore: FeatureStore,
    private readonly client: BlobClient,
  ) {}

  async getFeatures(filter?: FilterModel, options?: QueryOptions): Promise<readonly Feature[]> {
    checkIfIsObject('filter', filter);
    checkIfIsObject('options', options);
    return this.featureStore.getFeatures(filter, options);
  }

  async insertFeatures(
    pairs: readonly ChunkPair[],
    onNewId?: NewIdListener,
  ): Promise<readonly LocalRemoteIdPair[]> {
    // A failed upload rejects here, and the inner store is never called.
    await this.client.insertFeatures(chunksOf('featureChunksAndLocalIdPairs', pairs));
    return this.featureStore.insertFeatures(pairs, onNewId);
  }

  async updateFeatures(pairs: readonly ChunkPair[]): Promise<readonly LocalRemoteIdPair[]> {
    await this.client.updateFeatures(chunksOf('featureChunksAndIdsPairs', pairs));
    return this.featureStore.updateFeatures(pairs);
  }

  /** Their files stay, at the service and on the device. */
  async deleteFeatures(ids: readonly string[]): Promise<readonly string[]> {
    checkIfIsArrayOf('ids', ids, checkIfIsNonEmptyString);
    return this.featureStore.deleteFeatures(ids);
  }
}

/**
 * The name is that of the caller's argument, for the check to report.
 */
function chunksOf(name: string, pairs: readonly ChunkPair[]): Chunk[] {
  checkIfIsArrayOf(name, pairs, checkIfIsObject);
  return pairs.map(({ featureChunk }) => featureChunk);
}

const blobAttributeTypes = new Set<unknown>(['photo', 'signature', 'video', 'audio', 'attachment']);

export interface BlobClientInputs {
  readonly models: Pick<Models, 'modelManager'>;
  readonly services: Pick<Services, 'featureTypeMetadataProvider'>;
  readonly blobStore: Pick<BlobStore, 'push'>;
}

/** Uploads the files that the media attributes of chunks name. */
export class BlobFeatureStoreClient implements BlobClient {
  constructor(
    private readonly fsd: DescriptionAsset,
    private readonly inputs: BlobClientInputs,
  ) {}

  readonly insertFeatures = (chunks: readonly Chunk[]): Promise<void> => this.upload(chunks);
  readonly updateFeatures = (chunks: readonly Chunk[]): Promise<void> => this.upload(chunks);

  /**
   * Uploads in the order filter, look up, parse, push. Any step that fails rejects the whole call,
   * and with it the feature write that waits for it.
   */
  private async upload(chunks: readonly Chunk[]): Promise<void> {
    checkIfIsArrayOf('featuresChunks', chunks, checkIfIsObject);
    const filled = chunks
      .flatMap((chunk) => Object.entries(chunk.getProperties() ?? {}))
      .filter(([, value]) => !isAbsent(value) && value !== '');
    // Chunks with nothing but a geometry or emptied attributes need no metadata, so they don't
    // depend on that request.
    if (filled.length === 0) return;
    const names = await this.findBlobAttributes();
    // Parsing is finished for all values before the first push, so one malformed value stops the
    // call with nothing uploaded.
    const blobs = filled.filter(([name]) => names.has(name)).map(([, value]) => BlobModel.parse(value));
    // Rejects with the first push that fails. The others have already started and aren't called
    // back, so some files may be stored without their features.
    await Promise.all(blobs.map((blob) => this.inputs.blobStore.push(blob, 'put')));
  }

  /**
   * Asks for the metadata on each call and keeps nothing, so a failure doesn't affect the next
   * write.
   */
  private async findBlobAttributes(): Promise<Set<string>> {
    const { models, services } = this.inputs;
    const source = await models.modelManager.getModel('featureSourceDescription', this.fsd);
    const metadata = await services.featureTypeMetadataProvider.getFeatureTypeMetadataForSource(source);
    const names = new Set<string>();
    for (const [name, attribute] of Object.entries(await metadata.getAttributesMetadata())) {
      if (blobAttributeTypes.has(await attribute.getType())) names.add(name);
    }
    return names;
  }
}
