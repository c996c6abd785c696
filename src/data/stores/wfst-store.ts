/*
 * Translates writes that name features by id into calls to a client that knows only filters, and
 * pairs the client's answers with the ids it was given. Updates and deletes first learn the key
 * field from the metadata provider, then build an equality filter for each id. Pairs and ids are
 * checked before the client is called, so one bad item stops the batch.
 */
import type { Feature } from '../../geo';
import {
  checkIfIsArray,
  checkIfIsNonEmptyString,
  checkIfIsObject,
  checkIfIsPlainObject,
  isAbsent,
} from '../../kernel/checks';
import { findFsds } from '../../kernel/objects';
import type { Pending } from '../../kernel/promises';
import type { ExpressionOperandModel } from '../../model/filters/operands';
import type { DescriptionAsset, FilterConverter, QueryOptions } from '../../services';
import type { LocalRemoteIdPair } from '../changes/change-handle';
import type {
  ChunkPair,
  FeatureStore,
  FilterAddressedStoreClient,
  FilterModel,
  NewIdListener,
} from './store';

/**
 * Names the field that the key filters compare. Updates and deletes take it from here, not from
 * the description's own `primaryKeyFieldName`.
 */
export interface KeyMetadataProvider {
  get(source: DescriptionAsset): Pending<{ readonly primaryKeyFieldName: string }>;
}

/**
 * Serves both as a whole filter and as an operand of an `or`.
 */
type KeyFilter = ExpressionOperandModel & FilterModel;

/**
 * An empty list passes. A null pair fails at the chunk check, before its id is read.
 */
export function checkPairs(pairs: readonly ChunkPair[]): void {
  checkIfIsArray('featuresChunksAndIds', pairs);
  for (const pair of pairs) {
    checkIfIsObject('featureChunk', pair?.featureChunk);
    checkIfIsNonEmptyString('id', pair.id);
  }
}

/** Addresses each feature by a filter on its primary key: in a service, in a table or in memory. */
export class WfstFeatureStore implements FeatureStore {
  private readonly source: DescriptionAsset;

  constructor(
    fsd: DescriptionAsset,
    private readonly client: FilterAddressedStoreClient,
    private readonly filterConverter: Pick<FilterConverter, 'createFilterModel'>,
    private readonly metadataProvider: KeyMetadataProvider,
  ) {
    // Takes the first description that has a service, which skips a query wrapped around it. If
    // there is none, the next check fails.
    const [source] = findFsds(fsd, ({ service }) => service);
    checkIfIsPlainObject('fsd', source);
    checkIfIsNonEmptyString('fsd.primaryKeyFieldName', source.primaryKeyFieldName);
    this.source = source;
  }

  async getFeatures(filter?: FilterModel, options?: QueryOptions): Promise<readonly Feature[]> {
    if (!isAbsent(filter)) checkIfIsObject('filter', filter);
    if (!isAbsent(options)) checkIfIsObject('options', options);
    return (await this.client.getFeatures(filter, options)).results;
  }

  async insertFeatures(pairs: readonly ChunkPair[], onNewId?: NewIdListener): Promise<LocalRemoteIdPair[]> {
    checkPairs(pairs);
    const { results } = await this.client.insertFeatures(
      pairs.map(({ featureChunk }) => featureChunk),
      (index, remoteId) => onNewId?.({ localId: pairs[index]!.id, remoteId }),
    );
    // Answers are matched by position. With ids t1 and t2 and the results ['n5', undefined], the
    // second pair has no remoteId, which means that its chunk was not written.
    return pairs.map(({ id }, index) => ({ localId: id, remoteId: results[index] }) as LocalRemoteIdPair);
  }

  async updateFeatures(pairs: readonly ChunkPair[]): Promise<LocalRemoteIdPair[]> {
    const filterFor = await this.addressing();
    checkPairs(pairs);
    const addressed = pairs.map(async ({ featureChunk, id }) => ({
      featureChunk,
      filter: await filterFor(id),
    }));
    await this.client.updateFeatures(await Promise.all(addressed));
    // An update leaves the key as it is, so both ids are the same.
    return pairs.map(({ id }) => ({ localId: id, remoteId: id }));
  }

  async deleteFeatures(ids: readonly string[]): Promise<readonly string[]> {
    checkIfIsArray('ids', ids);
    // Without this return an `or` with no operands would reach the client.
    if (ids.length === 0) return ids;
    // A comparison with nothing would address the features that have no key.
    for (const id of ids) checkIfIsNonEmptyString('id', id);
    // The key field is fetched once, before the mapping starts, and serves all the ids.
    const operands = await Promise.all(ids.map(await this.addressing()));
    // A single id is sent as its plain comparison; the ids a and b become one `or` of two
    // comparisons, and so one delete call.
    const [filter] =
      operands.length === 1 ? operands : [await this.filterConverter.createFilterModel('or', { operands })];
    await this.client.deleteFeatures(filter as KeyFilter);
    return ids;
  }

  private async addressing(): Promise<(id: string) => Promise<KeyFilter>> {
    const { primaryKeyFieldName: valueReference } = await this.metadataProvider.get(this.source);
    return (literal) =>
      this.filterConverter.createFilterModel('propertyIsEqualTo', {
        valueReference,
        literal,
      }) as Promise<KeyFilter>;
  }
}
