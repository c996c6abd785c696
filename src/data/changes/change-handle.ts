import type { Feature } from '../../geo';
import type { EventHandler, Listenable } from '../../kernel/contracts';
import type { Chunk } from './feature-chunk';

export interface PersistedFeature {
  readonly temporaryId: string;
  readonly feature: Feature;
}

export interface UpdatedFeatureChunk {
  readonly featureId: string;
  readonly chunk: Chunk;
}

/** The id that a feature has here, and the one that its store gave it. */
export interface LocalRemoteIdPair {
  readonly localId: string;
  readonly remoteId: string;
}

export interface ChangeEvents {
  'features-created': readonly Feature[];
  /** Null stands for a feature that is deleted. */
  'features-updated': { readonly features: readonly (Feature | null)[]; readonly chunk: Chunk };
  'features-deleted': readonly string[];
  'features-persisted': {
    readonly createdFeatures: readonly PersistedFeature[];
    readonly updatedFeatures: readonly PersistedFeature[];
    readonly deletedFeatureIds: readonly string[];
    readonly revision: string;
  };
  'can-undo': boolean;
  'can-redo': boolean;
}

/** The pending edits of one feature source, over its features as they were read. With a history or without. */
export interface ChangeHandle extends Listenable<ChangeEvents> {
  once<E extends keyof ChangeEvents>(event: E, handler: EventHandler<E, ChangeEvents[E]>): void;

  getBaseFeatureSet(): readonly Feature[];
  addBaseFeature(feature: Feature): void;
  addBaseFeatures(features: readonly Feature[]): void;
  removeBaseFeature(featureId: string): void;
  removeBaseFeatures(featureIds: readonly string[]): void;

  createFeature(chunk: Chunk): Feature;
  createFeatures(chunks: readonly Chunk[]): Feature[];
  updateFeature(featureId: string, chunk: Chunk): Feature | null;
  updateFeatures(featureIds: readonly string[], chunk: Chunk): unknown;
  deleteFeature(featureId: string): unknown;
  deleteFeatures(featureIds: readonly string[]): unknown;

  getCurrentRevision(): string;
  /** The feature with all its edits up to the revision; null when it is deleted. */
  getReducedFeature(featureId: string, revision: string): Feature | null;
  getReducedFeatures(featureIds: readonly string[], revision: string): (Feature | null)[];
  getCreatedFeatures(revision: string): Feature[];
  getDeletedFeatureIds(revision: string): string[];
  getUpdatedFeatureChunks(revision: string): UpdatedFeatureChunk[];
}
