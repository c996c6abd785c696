/*
 * Carries a store's reads and writes to one WFS feature type. A read wraps the filter in a query
 * description and runs the download that the WFS client gives for it. A write turns chunks and
 * filter models into plain entries first and asks for a writer afterwards, so input that fails a
 * check stops the call before there is a writer.
 */
import { checkThat, hasMethod, isObject } from '../../kernel/checks';
import type { FilterAsset } from '../../model/filters/filter-tree';
import type { Models } from '../../model/models';
import {
  type DescriptionAsset,
  findFeatureType,
  type QueryOptions,
  type ResultPage,
  type Services,
} from '../../services';
import type { Chunk } from '../changes/feature-chunk';
import type { ChunkAndFilter, FilterAddressedStoreClient, FilterModel, NewKeyListener } from './store';
import { attributesToWrite, geometryToWrite } from './written-parts';

export interface WfstClientInputs {
  readonly models: Pick<Models, 'crsManager'>;
  readonly services: Pick<Services, 'wfsClient' | 'createWfsWriter'>;
}

/**
 * Accepts undefined in its type only to refuse it. A read without a filter therefore fails instead
 * of fetching the whole feature type.
 */
async function assetOf(filter: FilterModel | undefined): Promise<FilterAsset> {
  checkThat(isObject(filter), 'filter model must be an object');
  checkThat(hasMethod(filter, 'toAsset'), 'filter must contains toAsset method');
  return filter.toAsset();
}

/** Reads and writes one feature type of a WFS. It keeps nothing of the service, so no failure outlasts its call. */
export class WfstFeatureStoreClient implements FilterAddressedStoreClient {
  private readonly source: DescriptionAsset;

  constructor(
    fsdStub: DescriptionAsset,
    private readonly inputs: WfstClientInputs,
  ) {
    // The description may also be a query over the feature type, so the feature type is looked up
    // in it.
    this.source = findFeatureType(fsdStub);
  }

  async getFeatures(filter?: FilterModel, options?: QueryOptions): Promise<ResultPage> {
    const { models, services } = this.inputs;
    const query = { type: 'query', source: this.source, filter: await assetOf(filter) };
    // Without a CRS in the options the features are asked for in EPSG:4326.
    const crs = options?.crs ?? (await models.crsManager.getCRS('EPSG:4326'));
    const download = await services.wfsClient(query, {
      format: options?.format ?? 'internal',
      crs,
      wfs: options?.wfs,
    });
    return download();
  }

  async insertFeatures(chunks: readonly Chunk[], onNewKey?: NewKeyListener): Promise<ResultPage<string>> {
    checkThat(Array.isArray(chunks), 'featuresChunks must be an array');
    // Keeps the order of the chunks, since the writer's answers are matched to them by position.
    const entries = chunks.map((chunk) => this.entryOf(chunk));
    return { results: await (await this.writer()).insert(entries, onNewKey), final: true };
  }

  async updateFeatures(pairs: readonly ChunkAndFilter[]): Promise<{ final: true }> {
    checkThat(Array.isArray(pairs), 'featuresChunksAndFiltersPairs must be an array');
    // One filter that cannot be converted rejects the whole batch before anything is sent.
    const entries = await Promise.all(
      pairs.map(async ({ featureChunk, filter }) => ({
        ...this.entryOf(featureChunk),
        filter: await assetOf(filter),
      })),
    );
    await (await this.writer()).update(entries);
    return { final: true };
  }

  async deleteFeatures(filter: FilterModel): Promise<{ final: true }> {
    const asset = await assetOf(filter);
    await (await this.writer()).delete(asset);
    return { final: true };
  }

  private writer() {
    return this.inputs.services.createWfsWriter(this.source);
  }

  /**
   * The geometry travels beside the attributes, so the callback tells which property name belongs
   * to the geometry field.
   */
  private entryOf(chunk: Chunk) {
    checkThat(isObject(chunk), 'featureChunk must be an object');
    return {
      properties: attributesToWrite(chunk, (name) => name === this.source.geometryFieldName),
      geometry: geometryToWrite(chunk),
    };
  }
}
