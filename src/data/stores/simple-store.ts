import type { CrsBase, Feature } from '../../geo';
import { checkIfIsObjectWithMethods, checkThat, hasMethod } from '../../kernel/checks';
import { IdGen } from '../../kernel/ids';
import { SerialQueue } from '../../kernel/queues';
import type { QueryOptions } from '../../services';
import { type Chunk, withChunk } from '../changes/feature-chunk';
import type { FeatureStore, FilterModel, WholeFeatures, WholeSetEdit, WholeSetStoreClient } from './store';
import { geometryToWrite } from './written-parts';

/** Reads the whole set and writes it back for every change: in a file, or in memory. */
export class SimpleFeatureStore implements FeatureStore<WholeFeatures> {
  private readonly writes = new SerialQueue();

  constructor(private readonly client: WholeSetStoreClient) {
    checkIfIsObjectWithMethods('featureStoreClient', client, ['getFeatures', 'setFeatures']);
  }

  async getFeatures(filter?: FilterModel, options?: QueryOptions): Promise<readonly Feature[]> {
    return (await this.client.getFeatures(filter, options)).results;
  }

  /** Answers the features under their new ids. */
  async insertFeatures(features: readonly Feature[]): Promise<Feature[]> {
    checkThat(Array.isArray(features), 'features must be provided');
    const inserted = features.map((one: Feature) =>
      one.copyWith(one.getGeometry(), one.getProperties(), IdGen()),
    );
    await this.change((stored) => [...stored, ...inserted]);
    return inserted;
  }

  /** They move to the end of the set. */
  async updateFeatures(features: readonly Feature[]): Promise<readonly Feature[]> {
    await this.layChunks(features, []);
    return features;
  }

  /**
   * The same with each chunk laid over what is stored of the feature at its position, which may have been read before
   * other changes. Answers what is stored then, with the stored geometries in the given CRS.
   */
  async layChunks(features: readonly Feature[], chunks: readonly Chunk[], crs?: CrsBase): Promise<Feature[]> {
    const ids = idsOf(features);
    let latest = new Map<string | null, Feature>();
    await this.change((stored) => {
      latest = findAddressed(stored, ids);
      for (const [at, feature] of features.entries()) {
        const id = feature.getId();
        const before = latest.get(id) ?? feature;
        const after = chunks[at] ? withChunk(before, chunks[at]) : feature;
        latest.delete(id);
        latest.set(
          id,
          after.copyWith(geometryToWrite(after) ?? before.getGeometry(), after.getProperties(), id),
        );
      }
      return [...without(stored, ids), ...latest.values()];
    }, crs);
    return features.map((feature) => latest.get(feature.getId())!);
  }

  async deleteFeatures(features: readonly Feature[]): Promise<readonly Feature[]> {
    const ids = idsOf(features);
    await this.change((stored) => without(stored, findAddressed(stored, ids)));
    return features;
  }

  private change(edit: WholeSetEdit, crs?: CrsBase): Promise<unknown> {
    const { client } = this;
    return (
      client.changeFeatures?.(edit, crs) ??
      this.writes.run(async () => client.setFeatures(edit(await this.getFeatures())))
    );
  }
}

type Ids = Pick<ReadonlySet<string | null>, 'has'>;

function idsOf(features: readonly Feature[]): Ids {
  checkThat(Array.isArray(features), 'features must be provided');
  const ids = features.map((feature) => (hasMethod(feature, 'getId') ? feature.getId() : null));
  checkThat(!ids.includes(null), 'a feature without an id cannot be updated or deleted');
  return new Set(ids as string[]);
}

const without = (stored: readonly Feature[], ids: Ids): Feature[] =>
  stored.filter((feature) => !ids.has(feature.getId()));

/** An id that several features share names none of them: the others would be lost. */
function findAddressed(stored: readonly Feature[], ids: Ids): Map<string | null, Feature> {
  const addressed = new Map<string | null, Feature>();
  for (const feature of stored) {
    const id = feature.getId();
    if (addressed.has(id)) throw new Error(`InvalidState: Several features have the id ${id}`);
    if (ids.has(id)) addressed.set(id, feature);
  }
  return addressed;
}
