/*
 * Keeps the features of one source in a map by id and checks input as a whole before the map is
 * touched. It leaves it to a subclass to set `currentRevision` and to announce events. Methods
 * that remove or read several features go through the abstract ones for a single feature, so a
 * subclass defines only those.
 */
import { Feature, type Geometry } from '../../geo';
import { checkThat, hasMethod } from '../../kernel/checks';
import { AnnouncingSource } from '../../kernel/events';
import { BASE_REVISION, IdGen } from '../../kernel/ids';
import type { ChangeEvents } from './change-handle';
import type { Chunk } from './feature-chunk';

/**
 * Goes by methods and not by class, so a whole feature passes as a chunk too.
 */
const isChunk = (value: unknown): boolean =>
  hasMethod(value, 'getGeometry') && hasMethod(value, 'getProperties');
const isFeature = (value: unknown): boolean => isChunk(value) && hasMethod(value, 'getId');

export const checkChunk = (chunk: Chunk): void =>
  checkThat(isChunk(chunk), 'parameter must be a feature chunk');

/** Features that can be edited have ids. */
export const idOf = (feature: Feature): string => feature.getId() as string;

/** What both kinds of change handle share: the features by id, in their order, and the checks before a change. */
export abstract class BaseFeatureSet extends AnnouncingSource<ChangeEvents> {
  /**
   * A map keeps the order of insertion, and storing a new state under a known id leaves it in its
   * place.
   */
  protected features = new Map<string, Feature>();
  protected currentRevision = BASE_REVISION;

  constructor(name: string, features: readonly Feature[]) {
    super(name);
    // Runs before the fields of a subclass are initialised, so an override of the adding methods
    // could not use them yet.
    this.addBaseFeatures(features);
  }

  getCurrentRevision(): string {
    return this.currentRevision;
  }

  getBaseFeatureSet(): Feature[] {
    // The array is a copy, so features can be removed while a caller goes through it. The features
    // themselves are shared.
    return [...this.features.values()];
  }

  /** A feature that is there already stays as it is: it may have been edited. */
  addBaseFeature(feature: Feature): void {
    checkThat(isFeature(feature), 'parameter must be a feature');
    if (!this.features.has(idOf(feature))) this.features.set(idOf(feature), feature);
  }

  addBaseFeatures(features: readonly Feature[]): void {
    // One bad element throws before the first is added. Of two features with the same id, the
    // first stays.
    checkThat(Array.isArray(features) && features.every(isFeature), 'parameter must be an array of features');
    for (const feature of features) this.addBaseFeature(feature);
  }

  /** Its pending changes are forgotten with it. */
  abstract removeBaseFeature(featureId: string): void;

  removeBaseFeatures(featureIds: readonly string[]): void {
    // An unknown id throws here, before anything is removed.
    this.checkKnown(featureIds);
    // The set drops repeated ids, which would otherwise be looked up again after their feature is
    // gone.
    for (const featureId of new Set(featureIds)) this.removeBaseFeature(featureId);
  }

  abstract getReducedFeature(featureId: string, revision: string): Feature | null;

  getReducedFeatures(featureIds: readonly string[], revision: string): (Feature | null)[] {
    return featureIds.map((featureId) => this.getReducedFeature(featureId, revision));
  }

  protected featureOf(featureId: string): Feature {
    const feature = this.features.get(featureId);
    checkThat(feature !== undefined, 'featureId is not in base feature set');
    return feature;
  }

  protected checkChangeSet(featureIds: readonly string[]): void {
    // For ['a', 'a'] the set has size 1 and the array length 2, so the change is refused.
    checkThat(new Set(featureIds).size === featureIds.length, 'features must be unique in one change set');
    this.checkKnown(featureIds);
  }

  /** All are added or, when one chunk makes no feature, none. */
  protected addNewFeatures(chunks: readonly Chunk[]): Feature[] {
    checkThat(Array.isArray(chunks), 'parameter must be a feature chunk array');
    chunks.forEach(checkChunk);
    const features = chunks.map(
      (chunk: Chunk) => new Feature(chunk.getGeometry() as Geometry, chunk.getProperties(), IdGen()),
    );
    this.addBaseFeatures(features);
    return features;
  }

  private checkKnown(featureIds: readonly string[]): void {
    // Called only for its error on an unknown id.
    for (const featureId of featureIds) this.featureOf(featureId);
  }
}
