/*
 * Gives access to features that are handled as a complete set, either in memory or in a GeoJSON
 * file. The memory client holds the list itself and also takes writes addressed by filters, from
 * which it picks the ids that they compare with. The file client holds no features: each call
 * opens the file through the services and reads, replaces or edits it there.
 */
import { type CrsBase, EmptyGeometry, Feature } from '../../geo';
import {
  checkIfIsArray,
  checkIfIsArrayOf,
  checkIfIsObject,
  checkIfIsObjectWithMethods,
  checkThat,
  isObject,
} from '../../kernel/checks';
import { IdGen } from '../../kernel/ids';
import { comparedBy } from '../../model/filters/filter-tree';
import type { DescriptionAsset, QueryOptions, ResultPage, Services } from '../../services';
import { idOf } from '../changes/base-set';
import { type Chunk, FeatureChunk, withChunk } from '../changes/feature-chunk';
import type {
  ChunkAndFilter,
  FilterAddressedStoreClient,
  FilterModel,
  WholeSetEdit,
  WholeSetStoreClient,
} from './store';
import { comparisonsIn, geometryToWrite } from './written-parts';

/** The features of a set that nothing persists. It serves both kinds of store. */
export class InMemoryFeatureStoreClient implements WholeSetStoreClient, FilterAddressedStoreClient {
  /**
   * Writes put a new list here and do not change the old one in place. Reads hand out a copy of
   * the list, but the features in it are the same objects.
   */
  private features: readonly Feature[] = [];

  async getFeatures(): Promise<ResultPage> {
    return { results: [...this.features], final: true };
  }

  async setFeatures(features: readonly Feature[]): Promise<void> {
    checkIfIsArray('features', features);
    this.features = [...features];
  }

  async insertFeatures(chunks: readonly Chunk[]): Promise<ResultPage<string>> {
    checkIfIsArrayOf('features', chunks, checkIfIsObject);
    const inserted = chunks.map(asFeature);
    // The set drops a feature object that is already held, but compares objects, not ids. The
    // answer still has one id for each chunk.
    this.features = [...new Set([...this.features, ...inserted])];
    return { results: inserted.map(idOf), final: true };
  }

  /** All or, when one is not there, none. They move to the end of the set. */
  async updateFeatures(pairs: readonly ChunkAndFilter[]): Promise<{ final: true }> {
    checkIfIsArray('featuresChunksAndFiltersPairs', pairs);
    for (const pair of pairs) checkIfIsObject('featureChunk', pair?.featureChunk);
    // The filters are resolved before the list is touched. From here to the assignment nothing is
    // awaited, so no other write can come in between. Only the first comparison of a filter
    // counts.
    const ids = await Promise.all(
      pairs.map(async ({ filter }: ChunkAndFilter) => (await addressedIds(filter))[0]),
    );
    // Each step works on the outcome of the one before, so two changes of one feature add up.
    // Updating a and then b in [a, b, c] gives [b, c, a] and then [c, a, b]. A throw leaves the
    // held list as it was.
    this.features = pairs.reduce((features: readonly Feature[], { featureChunk }: ChunkAndFilter, index) => {
      const stored = features.find((feature) => feature.getId() === ids[index]);
      checkThat(stored !== undefined, 'Feature with provided Id not found');
      // A null geometry in the change keeps the stored one.
      const change = new FeatureChunk(geometryToWrite(featureChunk) ?? null, featureChunk.getProperties());
      return [...features.filter((feature) => feature.getId() !== ids[index]), withChunk(stored, change)];
    }, this.features);
    return { final: true };
  }

  async deleteFeatures(filter: FilterModel): Promise<{ final: true }> {
    // Removes the features for all ids in the filter; unlike an update, it passes over an id that
    // is not there.
    const ids = new Set(await addressedIds(filter));
    this.features = this.features.filter((feature) => !ids.has(feature.getId()));
    return { final: true };
  }
}

/** A feature that has an id is held as it is. */
const asFeature = (chunk: Chunk): Feature =>
  chunk instanceof Feature && chunk.getId() !== null
    ? chunk
    : new Feature(chunk.getGeometry() ?? EmptyGeometry, { ...chunk.getProperties() }, IdGen());

/**
 * Reads the literals and ignores the field name, so the key in the filter is taken for the
 * feature's id. An `or` of comparisons with a and c gives ['a', 'c'].
 */
async function addressedIds(filter: FilterModel): Promise<unknown[]> {
  checkIfIsObjectWithMethods('filter', filter, ['toAsset']);
  return comparisonsIn(await filter.toAsset()).map(({ operands }) => comparedBy(operands).literal);
}

/** The features of a GeoJSON file that takes PUT. */
export class GeoJsonFileFeatureStoreClient implements WholeSetStoreClient {
  constructor(
    private readonly fsd: DescriptionAsset,
    private readonly services: Pick<Services, 'openGeoJsonFile' | 'formatTranslatorRepository'>,
  ) {
    checkThat(isObject(fsd), 'fsd must be an object');
    checkThat(fsd.type === 'geoJsonFile', 'fsd type must be `geoJsonFile`');
    checkThat(Boolean(fsd.service?.url), 'fsd service has no url defined');
  }

  /** All of them, whatever the filter. */
  async getFeatures(
    _filter?: FilterModel,
    { format = 'internal', crs }: QueryOptions = {},
  ): Promise<ResultPage> {
    const translate = this.services.formatTranslatorRepository.getTranslator<Feature>('internal', format);
    // The CRS applies to the read, the format to the translation after it. A file comes whole, so
    // the page is final.
    return { results: translate(await (await this.open()).read(crs)), final: true };
  }

  async setFeatures(features: readonly Feature[]): Promise<readonly Feature[]> {
    checkIfIsArray('features', features);
    await (await this.open()).replace(features);
    return features;
  }

  /**
   * Leaves reading and writing to the opened file as one step. A separate read and replace could
   * overwrite a write that came in between.
   */
  async changeFeatures(edit: WholeSetEdit, crs?: CrsBase): Promise<void> {
    await (await this.open()).change(edit, crs);
  }

  private open() {
    return this.services.openGeoJsonFile(this.fsd.service!);
  }
}
