/*
 * Applies each edit at once to the features in memory and marks in three sets of ids what has
 * happened to them. Creating, updating and deleting follow one order: check, alter the map or the
 * sets, take a new revision, announce. A listener therefore already sees the new state. Questions
 * are answered by joining the map and the sets in `entryOf`. A deleted feature stays in the map
 * until `removeBaseFeature` takes it out.
 */
import type { Feature } from '../../geo';
import { IdGen } from '../../kernel/ids';
import { BaseFeatureSet, checkChunk, idOf } from './base-set';
import type { ChangeHandle, UpdatedFeatureChunk } from './change-handle';
import { type Chunk, withChunk } from './feature-chunk';

/**
 * The flags do not exclude each other: a feature that was created, updated and then deleted has
 * all three.
 */
export interface AccumulatorEntry {
  readonly feature: Feature;
  readonly isCreated: boolean;
  readonly isUpdated: boolean;
  readonly isDeleted: boolean;
}

/**
 * The change handle of features that live in memory alone, such as drawings. Nothing is ever written, so only each
 * feature's latest state is kept, and revisions are not asked about.
 */
export class FeatureSetChangeAccumulator extends BaseFeatureSet implements ChangeHandle {
  private readonly created = new Set<string>();
  private readonly updated = new Set<string>();
  private readonly deleted = new Set<string>();

  constructor(features: readonly Feature[] = []) {
    super('FeatureSetChangeAccumulator', features);
  }

  /** Deleted ones count too. */
  hasFeatureWithId(featureId: string): boolean {
    return this.features.has(featureId);
  }

  removeBaseFeature(featureId: string): void {
    // Throws on an unknown id before any set is touched.
    this.featureOf(featureId);
    // The marks must go with the feature, or one added later under the same id would count as
    // edited or deleted.
    for (const held of [this.features, this.created, this.updated, this.deleted]) held.delete(featureId);
  }

  createFeature(chunk: Chunk): Feature {
    return this.createFeatures([chunk])[0]!;
  }

  createFeatures(chunks: readonly Chunk[]): Feature[] {
    const features = this.addNewFeatures(chunks);
    for (const feature of features) this.created.add(idOf(feature));
    this.currentRevision = IdGen();
    this.announce('features-created', features);
    return features;
  }

  updateFeature(featureId: string, chunk: Chunk): Feature {
    return this.updateFeatures([featureId], chunk)[0]!;
  }

  updateFeatures(featureIds: readonly string[], chunk: Chunk): Feature[] {
    checkChunk(chunk);
    this.checkChangeSet(featureIds);
    // All new states are made before the first is stored, so a failure on one leaves the others as
    // they were. A deleted feature can be updated, but it stays deleted.
    const features = featureIds.map((featureId) => withChunk(this.featureOf(featureId), chunk));
    for (const feature of features) {
      this.features.set(idOf(feature), feature);
      this.updated.add(idOf(feature));
    }
    this.currentRevision = IdGen();
    this.announce('features-updated', { features, chunk });
    return features;
  }

  deleteFeature(featureId: string): AccumulatorEntry {
    return this.deleteFeatures([featureId])[0]!;
  }

  deleteFeatures(featureIds: readonly string[]): AccumulatorEntry[] {
    // Deleting a feature twice is no error, since its id is still known, but the revision changes
    // and the event is announced again.
    this.checkChangeSet(featureIds);
    for (const featureId of featureIds) this.deleted.add(featureId);
    this.currentRevision = IdGen();
    this.announce('features-deleted', featureIds);
    // Read after the marking, so `isDeleted` is true in each entry.
    return featureIds.map((featureId) => this.entryOf(featureId));
  }

  /**
   * Null means deleted; an id that is not in the set throws.
   */
  getReducedFeature(featureId: string): Feature | null {
    const { feature, isDeleted } = this.entryOf(featureId);
    return isDeleted ? null : feature;
  }

  getCreatedFeatures(): Feature[] {
    return this.featuresThat(({ isCreated, isDeleted }) => isCreated && !isDeleted);
  }

  /**
   * Also lists a feature that was created here and then deleted, which `getCreatedFeatures` leaves
   * out.
   */
  getDeletedFeatureIds(): string[] {
    return this.featuresThat(({ isDeleted }) => isDeleted).map(idOf);
  }

  /** Each chunk is the whole feature. */
  getUpdatedFeatureChunks(): UpdatedFeatureChunk[] {
    // Keeps the three lists apart: a created feature that was updated counts as created only, and
    // an updated one that was deleted counts as deleted only.
    const features = this.featuresThat((entry) => entry.isUpdated && !entry.isCreated && !entry.isDeleted);
    return features.map((feature) => ({ featureId: idOf(feature), chunk: feature }));
  }

  private entryOf(featureId: string): AccumulatorEntry {
    return {
      feature: this.featureOf(featureId),
      isCreated: this.created.has(featureId),
      isUpdated: this.updated.has(featureId),
      isDeleted: this.deleted.has(featureId),
    };
  }

  private featuresThat(holds: (entry: AccumulatorEntry) => boolean): Feature[] {
    return this.getBaseFeatureSet().filter((feature) => holds(this.entryOf(idOf(feature))));
  }
}
