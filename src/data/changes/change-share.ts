import type { Feature } from '../../geo';
import { isEqual, ownMember } from '../../kernel/objects';
import type { FeatureReference } from '../feature-reference';
import { idOf } from './base-set';
import type { ChangeHandle } from './change-handle';
import type { Chunk } from './feature-chunk';
import { FeatureSetChangeHandle } from './feature-set-change-handle';

/** What one share has put into one change handle. */
interface Stake {
  readonly featureIds: Set<string>;
  readonly revisions: Set<string>;
}

const stakesByHandle = new WeakMap<ChangeHandle, Map<ChangeShare, Stake>>();

/**
 * The features and edits that one user of the change handles has put there. A source has one handle for all panels and
 * for the editing of geometries, so each must be able to take back its own and nothing else.
 */
export class ChangeShare {
  constructor(private readonly handleOf: (moniker: string) => Promise<ChangeHandle>) {}

  /** Adds them, and lets each replace the copy that is there, unless that one has pending edits. */
  async renewBaseFeatures(moniker: string, features: readonly Feature[]): Promise<void> {
    const handle = await this.handleOf(moniker);
    const featureIds = features.map(idOf);
    removeUnedited(handle, featureIds);
    handle.addBaseFeatures(features);
    for (const featureId of featureIds) this.stakeIn(handle).featureIds.add(featureId);
  }

  async updateFeature(reference: FeatureReference, chunk: Chunk): Promise<void> {
    const handle = await this.handleOf(reference.getMoniker());
    handle.updateFeature(reference.getFeatureId(), chunk);
    this.stakeIn(handle).revisions.add(handle.getCurrentRevision());
  }

  /** Drops its edits of the source, and those of its features that nobody else holds or has edited. */
  async withdraw(moniker: string): Promise<void> {
    const handle = await this.handleOf(moniker);
    const { featureIds, revisions } = this.stakeIn(handle);
    const stakes = stakesByHandle.get(handle)!;
    stakes.delete(this);
    // The handle of a source in memory is that source's only copy.
    if (!(handle instanceof FeatureSetChangeHandle)) return;
    handle.dropChanges(revisions);
    const isFree = (id: string) => [...stakes.values()].every((other) => !other.featureIds.has(id));
    removeUnedited(handle, [...featureIds].filter(isFree));
  }

  private stakeIn(handle: ChangeHandle): Stake {
    const stakes = stakesByHandle.get(handle) ?? new Map<ChangeShare, Stake>();
    const stake = stakes.get(this) ?? { featureIds: new Set(), revisions: new Set() };
    stakesByHandle.set(handle, stakes.set(this, stake));
    return stake;
  }
}

/** The properties in which the feature differs from its base. Null and none are the same here. */
export function editedPropertyNames(handle: ChangeHandle, featureId: string): string[] {
  const base = handle.getBaseFeatureSet().find((feature) => idOf(feature) === featureId);
  const edited = base && handle.getReducedFeature(featureId, handle.getCurrentRevision());
  if (!base || !edited) return [];
  const [before, now] = [base.getProperties(), edited.getProperties()];
  return Object.keys({ ...before, ...now }).filter(
    (name) => !isEqual(ownMember(before, name) ?? null, ownMember(now, name) ?? null),
  );
}

function removeUnedited(handle: ChangeHandle, featureIds: readonly string[]): void {
  const revision = handle.getCurrentRevision();
  const updated = handle
    .getUpdatedFeatureChunks(revision)
    .filter(
      ({ featureId, chunk }) => chunk.getGeometry() || editedPropertyNames(handle, featureId).length > 0,
    );
  const edited = new Set([
    ...handle.getCreatedFeatures(revision).map(idOf),
    ...updated.map(({ featureId }) => featureId),
    ...handle.getDeletedFeatureIds(revision),
  ]);
  const held = new Set(handle.getBaseFeatureSet().map(idOf));
  handle.removeBaseFeatures(featureIds.filter((id) => held.has(id) && !edited.has(id)));
}
