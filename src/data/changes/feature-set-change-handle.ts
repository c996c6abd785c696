/*
 * Keeps the edits of features as a stack of revisions over a base set and works out every answer
 * from the two. A change is checked, recorded under a new revision id and then announced; the base
 * features stay as they are meanwhile. Readers name a revision, and the entries up to it are
 * replayed into a difference from the base, from which the reduced features and the created,
 * updated and deleted lists follow. Persisting turns such a result into the new base and keeps
 * only the later entries.
 */
import type { Feature, Geometry, Properties } from '../../geo';
import { checkIfIsArrayOf, checkIfIsNonEmptyString, checkThat } from '../../kernel/checks';
import { BASE_REVISION, IdGen } from '../../kernel/ids';
import { ownMember } from '../../kernel/objects';
import { BaseFeatureSet, checkChunk, idOf } from './base-set';
import type { ChangeHandle, LocalRemoteIdPair, UpdatedFeatureChunk } from './change-handle';
import { type Chunk, FeatureChunk, withChunk } from './feature-chunk';

/**
 * One call makes one change, however many features it names. A creation carries no chunk, since
 * its values go straight into the base set.
 */
interface Change {
  readonly action: 'create' | 'update' | 'delete';
  readonly ids: readonly string[];
  /** Of an update; it applies to all the ids. */
  readonly chunk?: Chunk;
}

/**
 * The id names the state right after this entry, so asking for a revision includes the entry
 * itself.
 */
interface ChangeStackEntry extends Change {
  readonly revisionId: string;
}

/** The pending edits of a source that is stored somewhere: one revision for each change, over the base set. */
export class FeatureSetChangeHandle extends BaseFeatureSet implements ChangeHandle {
  /** Oldest first. */
  private stack: readonly ChangeStackEntry[] = [];
  /**
   * The state before the first entry of the stack. The current revision is either this one or the
   * id of the newest entry.
   */
  private baseRevision = BASE_REVISION;

  constructor(features: readonly Feature[] = []) {
    super('FeatureSetChangeHandle', features);
  }

  /** Deleted ones count too. */
  hasFeature(featureId: string): boolean {
    checkIfIsNonEmptyString('featureId', featureId);
    return this.features.has(featureId);
  }

  removeBaseFeature(featureId: string): void {
    // The result is not used: the lookup stands first so that a throw leaves the set and the
    // history untouched.
    this.featureOf(featureId);
    this.features.delete(featureId);
    // Without this the lists would still name an id whose base feature can no longer be looked up.
    // Entries stay even when no ids are left, so their revisions remain valid.
    this.stack = this.stack.map((entry) => ({ ...entry, ids: entry.ids.filter((id) => id !== featureId) }));
    this.announceHistory();
  }

  /** Forgets what these revisions changed, whatever came after them. They stay valid: a store may be writing one. */
  dropChanges(revisions: ReadonlySet<string>): void {
    // A feature created in such a revision stays in the set, now as a plain base feature with its
    // creation values.
    this.stack = this.stack.map((entry) => (revisions.has(entry.revisionId) ? { ...entry, ids: [] } : entry));
    this.announceHistory();
  }

  clearBaseFeatureSet(): void {
    // Goes back to the base revision first, which empties the stack. After a persist that is the
    // persisted revision, not the initial one.
    this.restoreToRevision(this.baseRevision);
    this.features.clear();
    this.announceHistory();
  }

  createFeature(chunk: Chunk): Feature {
    return this.createFeatures([chunk])[0]!;
  }

  createFeatures(chunks: readonly Chunk[]): Feature[] {
    // Puts the features into the base set before the entry is made, so a chunk that fails leaves
    // no revision behind. For later differences, the values given here are the base.
    const features = this.addNewFeatures(chunks);
    this.record({ action: 'create', ids: features.map(idOf) });
    this.announce('features-created', features);
    this.announceHistory();
    return features;
  }

  updateFeature(featureId: string, chunk: Chunk): Feature | null {
    return this.updateFeatures([featureId], chunk)[0] ?? null;
  }

  /**
   * Gives null for a feature that was deleted earlier: the update is recorded, but the deletion
   * prevails.
   */
  updateFeatures(featureIds: readonly string[], chunk: Chunk): (Feature | null)[] {
    checkChunk(chunk);
    this.checkChangeSet(featureIds);
    // A chunk that makes no valid feature must fail before it is recorded, or it would fail every later reading.
    for (const featureId of featureIds) withChunk(this.featureOf(featureId), chunk);
    // The ids are copied so that a caller who changes the array later does not change the history.
    // The record must come before the next line, which reads at the revision it sets.
    this.record({ action: 'update', ids: [...featureIds], chunk });
    const features = this.getReducedFeatures(featureIds, this.currentRevision);
    this.announce('features-updated', { features, chunk });
    this.announceHistory();
    return features;
  }

  deleteFeature(featureId: string): void {
    this.deleteFeatures([featureId]);
  }

  deleteFeatures(featureIds: readonly string[]): void {
    this.checkChangeSet(featureIds);
    // The features stay in the base set until the revision is persisted; until then the entry
    // alone marks them as deleted.
    this.record({ action: 'delete', ids: [...featureIds] });
    this.announce('features-deleted', featureIds);
    this.announceHistory();
  }

  /** Changed geometries stay, and so do deletions. */
  resetPropertiesOfAllFeatures(): void {
    // Each feature that is not deleted gets an update of its own. This adds to the stack but not
    // to the map, so the loop is not disturbed.
    for (const [featureId, feature] of this.features) {
      const chunk = this.getReducedChunk(featureId, this.currentRevision);
      if (chunk === null) continue;
      const removed = Object.fromEntries(changedNames(chunk).map((name) => [name, null]));
      // The base values are spread last and win over the nulls. With base { name: 'A', size: 1 }
      // and changes to name and added, the chunk is { name: 'A', added: null, size: 1 }. For a
      // feature created here, this means its creation values.
      this.updateFeature(featureId, new FeatureChunk(null, { ...removed, ...feature.getProperties() }));
    }
  }

  haveFeaturesPropertiesPendingChanges(featureIds: readonly string[]): boolean {
    checkIfIsArrayOf('featureIds', featureIds, checkIfIsNonEmptyString);
    // Neither a deletion nor a change of geometry alone counts: the first gives null, the second a
    // chunk without property names.
    const chunks = this.getReducedChunks(featureIds, this.currentRevision);
    return chunks.some((chunk) => chunk !== null && changedNames(chunk).length > 0);
  }

  /** How the feature differs at the revision from its base; null when it is deleted. */
  getReducedChunk(featureId: string, revision: string): FeatureChunk | null {
    const entries = this.entriesUpTo(revision);
    const base = this.featureOf(featureId).getProperties();
    let geometry: Geometry | null = null;
    let properties: Properties = {};
    for (const { action, ids, chunk } of entries) {
      if (!ids.includes(featureId)) continue;
      if (action === 'delete') return null;
      geometry = chunk?.getGeometry() ?? geometry;
      properties = { ...properties, ...chunk?.getProperties() };
    }
    return new FeatureChunk(
      geometry,
      keepProperties(properties, (value, name) => value !== ownMember(base, name)),
    );
  }

  getReducedChunks(featureIds: readonly string[], revision: string): (FeatureChunk | null)[] {
    return featureIds.map((featureId) => this.getReducedChunk(featureId, revision));
  }

  getReducedFeature(featureId: string, revision: string): Feature | null {
    const chunk = this.getReducedChunk(featureId, revision);
    if (chunk === null) return null;
    const feature = withChunk(this.featureOf(featureId), chunk);
    // Here a null finally removes its property: { name: 'A', size: 1 } under { name: 'changed',
    // size: null } becomes { name: 'changed' }. Nulls that the base itself holds go too.
    const properties = keepProperties(feature.getProperties(), (value) => value !== null);
    return feature.copyWith(feature.getGeometry(), properties, featureId);
  }

  getCreatedFeatures(revision: string): Feature[] {
    // The reduced feature cannot be null, since ids with a deletion up to this revision are
    // excluded.
    return this.idsOf(revision, 'create', ['delete']).map((id) => this.getReducedFeature(id, revision)!);
  }

  getDeletedFeatureIds(revision: string): string[] {
    // A feature both created and deleted since the base is left out, as there is nothing to write
    // for it.
    return this.idsOf(revision, 'delete', ['create']);
  }

  getUpdatedFeatureChunks(revision: string): UpdatedFeatureChunk[] {
    // Updates of created features are already part of their creation. The filter below drops
    // updates that cancelled each other out.
    return this.idsOf(revision, 'update', ['create', 'delete'])
      .map((featureId) => ({ featureId, chunk: this.getReducedChunk(featureId, revision)! }))
      .filter(({ chunk }) => chunk.getGeometry() !== null || changedNames(chunk).length > 0);
  }

  /** Folds a revision that has been written into the base set, under the ids that the store gave. */
  persistRevision(
    revision: string,
    insertedFeaturesIds: readonly LocalRemoteIdPair[],
    updatedFeaturesIds: readonly LocalRemoteIdPair[],
    primaryKeyName: string | null = null,
  ): void {
    // All that can fail comes before the first assignment to the stack, so rejected pairs leave
    // the handle as it was. The lists also have to be read while the old stack and base are in
    // place.
    const created = this.getCreatedFeatures(revision);
    if (created.length > 0) checkInsertedPairs(insertedFeaturesIds, created);
    const createdFeatures = created.map((feature) => {
      const remoteId = remoteIdOf(idOf(feature), insertedFeaturesIds);
      const key = new FeatureChunk(null, primaryKeyName ? { [primaryKeyName]: remoteId } : {});
      return { temporaryId: idOf(feature), feature: withChunk(feature, key, remoteId) };
    });
    const updatedFeatures = this.getUpdatedFeatureChunks(revision).map(({ featureId, chunk }) => {
      const reduced = this.getReducedFeature(featureId, revision)!;
      // No pairs at all means that the store kept the ids; once there are some, every updated
      // feature needs one.
      if (updatedFeaturesIds.length === 0) return { temporaryId: featureId, feature: reduced };
      const remoteId = remoteIdOf(featureId, updatedFeaturesIds);
      checkThat(remoteId !== undefined, `updatedFeaturesIds has no pair for the feature ${featureId}`);
      return { temporaryId: featureId, feature: withChunk(reduced, chunk, remoteId) };
    });
    const deletedFeatureIds = this.getDeletedFeatureIds(revision);

    // Still keyed by the old ids, as the base set is until it is replaced.
    const stored = new Map(
      [...createdFeatures, ...updatedFeatures].map((one) => [one.temporaryId, one.feature]),
    );
    const successors = new Map<string, Feature>();
    // Walking the old set keeps its order. Features without a stored result are reduced to
    // themselves, and deleted ones give null and get no successor.
    for (const featureId of this.features.keys()) {
      const feature = stored.get(featureId) ?? this.getReducedFeature(featureId, revision);
      if (feature !== null) successors.set(featureId, feature);
    }
    // Changes made while the revision was being written follow their features to the new ids.
    this.stack = this.stack.slice(this.entriesUpTo(revision).length).map((entry) => ({
      ...entry,
      ids: entry.ids.filter((id) => successors.has(id)).map((id) => idOf(successors.get(id)!)),
    }));
    this.features = new Map([...successors.values()].map((feature) => [idOf(feature), feature]));
    // Set after the stack has been cut at this revision, so the revision remains valid although
    // its entry is gone.
    this.baseRevision = revision;
    this.announce('features-persisted', { createdFeatures, updatedFeatures, deletedFeatureIds, revision });
    this.announceHistory();
  }

  /** Features created since then stay, as plain base features. */
  restoreToRevision(revision: string): void {
    // Throws on an unknown revision before anything is assigned.
    this.stack = this.entriesUpTo(revision);
    this.currentRevision = revision;
  }

  canUndo(): boolean {
    // Looks at the newest entry alone, so an entry emptied of its ids gives false as well.
    return (this.stack.at(-1)?.ids.length ?? 0) > 0;
  }

  undo(): never {
    throw new Error('NotImplemented');
  }

  redo(): never {
    throw new Error('NotImplemented');
  }

  private record(change: Change): void {
    this.currentRevision = IdGen();
    this.stack = [...this.stack, { ...change, revisionId: this.currentRevision }];
  }

  private announceHistory(): void {
    this.announce('can-undo', this.canUndo());
    this.announce('can-redo', false);
  }

  private entriesUpTo(revision: string): readonly ChangeStackEntry[] {
    checkThat(typeof revision === 'string', 'revision is not a string');
    // The base revision has no entry, so its index is -1 and the slice is empty. The second of
    // three entries has index 1 and gives the first two.
    const index = this.stack.findIndex(({ revisionId }) => revisionId === revision);
    checkThat(index >= 0 || revision === this.baseRevision, 'revision is not valid');
    return this.stack.slice(0, index + 1);
  }

  /** The features that met with the action up to the revision, and with none of the others. */
  private idsOf(revision: string, action: Change['action'], others: readonly Change['action'][]): string[] {
    const entries = this.entriesUpTo(revision);
    const namedBy = (actions: readonly Change['action'][]) =>
      new Set(entries.filter((entry) => actions.includes(entry.action)).flatMap(({ ids }) => ids));
    const excluded = namedBy(others);
    return [...namedBy([action])].filter((id) => !excluded.has(id));
  }
}

const changedNames = (chunk: Chunk): string[] => Object.keys(chunk.getProperties() ?? {});

const keepProperties = (
  properties: Properties,
  isKept: (value: unknown, name: string) => boolean,
): Properties =>
  Object.fromEntries(Object.entries(properties).filter(([name, value]) => isKept(value, name)));

const remoteIdOf = (featureId: string, pairs: readonly LocalRemoteIdPair[]): string | undefined =>
  pairs.find(({ localId }) => localId === featureId)?.remoteId;

/**
 * Equal length, known local ids and no repeats together mean that each created feature has exactly
 * one pair.
 */
function checkInsertedPairs(pairs: readonly LocalRemoteIdPair[], created: readonly Feature[]): void {
  checkThat(
    pairs.length === created.length,
    'insertedFeaturesIds has to be same length as number of created features',
  );
  const createdIds = new Set(created.map(idOf));
  // Local and remote ids are checked apart, so a remote id may equal a local one.
  const columns = [pairs.map(({ localId }) => localId), pairs.map(({ remoteId }) => remoteId)];
  checkThat(
    pairs.every(({ localId }) => createdIds.has(localId)),
    'insertedFeaturesIds.localId has to be included in created features',
  );
  checkThat(
    columns.every((ids) => new Set(ids).size === ids.length),
    'insertedFeaturesIds includes duplicated ids',
  );
  checkThat(
    columns.flat().every((id) => typeof id === 'string'),
    'insertedFeaturesIds includes non strings',
  );
}
