import type { Properties } from '../../geo';
import { checkThat } from '../../kernel/checks';
import { ownMember } from '../../kernel/objects';
import { allEnded } from '../../kernel/promises';
import { KeyedQueue } from '../../kernel/queues';
import type { Models } from '../../model/models';
import type { DescriptionAsset } from '../../services';
import type { ChangeHandle, LocalRemoteIdPair } from '../changes/change-handle';
import type { ChangeHandleManager } from '../changes/change-handles';
import { type Chunk, FeatureChunk } from '../changes/feature-chunk';
import {
  aliasOf,
  asJoinValue,
  findJoin,
  type JoinDescription,
  joinWfsIdParser,
  rightIdStub,
} from '../recordsets/join';
import type { ChunkPair, FeatureStore, NewIdListener } from './store';
import { checkPairs } from './wfst-store';
import { geometryToWrite } from './written-parts';

export interface JoinStoreInputs {
  readonly models: Pick<Models, 'modelManager'>;
  readonly changeHandleTransitorySetManager: Pick<ChangeHandleManager, 'getItem'>;
}

/** A change of a joined feature, in the terms of its two sides. */
interface SplitChange {
  readonly id: string;
  readonly left: FeatureChunk;
  readonly right: Properties;
  /** Undefined when it is not written. */
  readonly joinValue: unknown;
}

/** A number here may be a text there. */
const areAlike = (value: unknown, other: unknown): boolean => String(value) === String(other);

const hasMembers = (properties: Properties | undefined): boolean => Object.keys(properties ?? {}).length > 0;

/** Writes each side of a joined feature to its own store. A side that is written stays so when the other fails. */
export class JoinWfstFeatureStore implements FeatureStore {
  private readonly description: JoinDescription;
  private readonly leftStore: FeatureStore;
  private readonly rightStore: FeatureStore;
  /** The last that was written, by left id. */
  private readonly joinValues = new Map<string, unknown>();
  /** The one of the partner that an id names, for each id under which a join value was written. */
  private readonly partnerKeys = new Map<string, unknown>();

  constructor(
    source: DescriptionAsset,
    createStore: (source: DescriptionAsset) => FeatureStore,
    private readonly inputs: JoinStoreInputs,
  ) {
    this.description = findJoin(source);
    this.leftStore = createStore(this.description.left.source);
    this.rightStore = createStore(this.description.right.source);
  }

  getFeatures(): never {
    throw new Error('NotImplemented');
  }

  deleteFeatures(): never {
    throw new Error('NotImplemented');
  }

  async insertFeatures(pairs: readonly ChunkPair[], onNewId?: NewIdListener): Promise<LocalRemoteIdPair[]> {
    return allEnded(this.splitAll(pairs).map((change) => this.insert(change, onNewId)));
  }

  /** Those of one feature take turns: an older value must not land last, nor a missing partner be made twice. */
  async updateFeatures(pairs: readonly ChunkPair[], onNewId?: NewIdListener): Promise<LocalRemoteIdPair[]> {
    const changes = this.splitAll(pairs);
    const joinValues = new Map<string, unknown>();
    for (const change of changes) {
      if (change.joinValue !== undefined) joinValues.set(change.id, change.joinValue);
      await this.checkPartner({ ...change, joinValue: joinValues.get(change.id) });
    }
    const turns = new KeyedQueue();
    const newIds = new Map<string, string>();
    const noteNewId: NewIdListener = (pair) => {
      newIds.set(pair.localId, pair.remoteId);
      onNewId?.(pair);
    };
    const update = (change: SplitChange) =>
      this.update(
        { ...change, joinValue: joinValues.get(change.id) },
        newIds.get(change.id) ?? change.id,
        noteNewId,
      );
    return allEnded(changes.map((change) => turns.run(change.id, () => update(change))));
  }

  private async insert(change: SplitChange, onNewId?: NewIdListener): Promise<LocalRemoteIdPair> {
    const { id } = change;
    const joinValue = await this.joinValueOf(change);
    const leftId = await writeOne(this.leftStore, 'insertFeatures', change.left, id);
    let pair = pairOf(id, leftId, rightIdStub);
    try {
      const rightChunk = this.linked(change, joinValue ?? leftId);
      pair = pairOf(id, leftId, await writeOne(this.rightStore, 'insertFeatures', rightChunk, id));
      return pair;
    } finally {
      onNewId?.(pair);
    }
  }

  private async update(
    change: SplitChange,
    storedId: string,
    onNewId: NewIdListener,
  ): Promise<LocalRemoteIdPair> {
    const { id, left, right } = change;
    const { leftSourceId: leftId, rightSourceId: rightId } = joinWfsIdParser.parse(storedId);
    checkThat(Boolean(leftId) && rightId !== undefined, `${id} is not the id of a joined feature`);
    const isNew = rightId === rightIdStub && hasMembers(right);
    const rightChunk = isNew
      ? this.linked(change, (await this.joinValueOf(change, { mustBeKnown: true })) ?? leftId)
      : new FeatureChunk(null, right);
    const writeRight = async () => {
      if (!isNew) return writeOne(this.rightStore, 'updateFeatures', rightChunk, rightId);
      const newId = await writeOne(this.rightStore, 'insertFeatures', rightChunk, rightId);
      onNewId(pairOf(id, leftId, newId));
      return newId;
    };
    const writeLeft = async () => {
      const write = writeOne(this.leftStore, 'updateFeatures', left, leftId);
      const joinValue = ownMember(left.getProperties(), this.description.left.joinAttribute);
      if (joinValue === undefined) return write;
      const [writtenId, partnerKey] = await allEnded([write, this.partnerKeyOf(id)]);
      this.joinValues.set(leftId, joinValue);
      this.partnerKeys.set(id, partnerKey);
      return writtenId;
    };
    const ids = await allEnded([
      left.getGeometry() || hasMembers(left.getProperties()) ? writeLeft() : leftId,
      hasMembers(right) ? writeRight() : rightId,
    ]);
    return pairOf(id, ...ids);
  }

  /** All before any is written, so that an attribute which belongs nowhere leaves nothing half done. */
  private splitAll(pairs: readonly ChunkPair[]): SplitChange[] {
    checkPairs(pairs);
    const { left, right } = this.description;
    const leftAliases = { ...left.aliases, [left.joinAttribute]: aliasOf(left, left.joinAttribute) };
    return pairs.map(({ featureChunk, id }) => {
      const sides = { left: {} as Properties, right: {} as Properties };
      for (const [alias, value] of Object.entries(featureChunk.getProperties() ?? {})) {
        const [leftName, rightName] = [nameOf(alias, leftAliases), nameOf(alias, right.aliases)];
        checkThat((leftName ?? rightName) !== undefined, `no alias of the join names the attribute ${alias}`);
        if (leftName !== undefined) sides.left[leftName] = value;
        // What the left side calls the same is not the partner's key.
        if (rightName !== undefined && !(rightName === right.joinAttribute && leftName !== undefined))
          sides.right[rightName] = value;
      }
      return {
        id,
        left: new FeatureChunk(geometryToWrite(featureChunk) ?? null, sides.left),
        right: sides.right,
        joinValue: ownMember(sides.left, left.joinAttribute),
      };
    });
  }

  /** It belongs to others too. Beside a new join value, its attributes may be meant for the feature's next partner. */
  private async checkPartner({ id, right, joinValue }: SplitChange): Promise<void> {
    const { leftSourceId, rightSourceId } = joinWfsIdParser.parse(id);
    if (rightSourceId === rightIdStub || !hasMembers(right)) return;
    const side = this.description.right;
    const base = await this.baseOf(id);
    const isRepeated = (name: string, value: unknown) =>
      value === undefined || areAlike(value, ownMember(base, aliasOf(side, name)));
    if (Object.entries(right).every(([name, value]) => isRepeated(name, value))) return;
    const key = await this.partnerKeyOf(id);
    const hasMoved = this.partnerKeys.has(id) && !areAlike(this.joinValues.get(leftSourceId), key);
    const isLinked = joinValue === undefined ? !hasMoved : areAlike(joinValue, key);
    checkThat(
      isLinked || !hasMoved,
      `the join value of ${id} has changed: it must be read again before attributes of its partner can change`,
    );
    checkThat(
      isLinked && isRepeated(side.joinAttribute, ownMember(right, side.joinAttribute)),
      `the join value of ${id} cannot change together with attributes of its partner`,
    );
  }

  /** As long as nothing else was written, the feature has the same. */
  private async partnerKeyOf(id: string): Promise<unknown> {
    const { left } = this.description;
    return this.partnerKeys.get(id) ?? ownMember(await this.baseOf(id), aliasOf(left, left.joinAttribute));
  }

  private async baseOf(id: string): Promise<Properties | undefined> {
    const features = (await this.changeHandle()).getBaseFeatureSet();
    return features.find((feature) => feature.getId() === id)?.getProperties();
  }

  private linked({ right }: SplitChange, joinValue: unknown): FeatureChunk {
    return new FeatureChunk(null, { ...right, [this.description.right.joinAttribute]: joinValue });
  }

  private async changeHandle(): Promise<ChangeHandle> {
    const { join } = this.description;
    const model = await this.inputs.models.modelManager.getModel('featureSourceDescription', join);
    return this.inputs.changeHandleTransitorySetManager.getItem(model);
  }

  /**
   * The value that is written with this change, or else the one that the join's change handle knows. Where a guess
   * would link a new record to nothing, the handle must have the feature.
   */
  private async joinValueOf({ id, joinValue }: SplitChange, { mustBeKnown = false } = {}): Promise<unknown> {
    const { left: side } = this.description;
    let value = joinValue;
    if (value === undefined) {
      const handle = await this.changeHandle();
      if (!mustBeKnown && !handle.getBaseFeatureSet().some((feature) => feature.getId() === id))
        return undefined;
      const feature = handle.getReducedFeature(id, handle.getCurrentRevision());
      value = ownMember(feature?.getProperties(), aliasOf(side, side.joinAttribute));
    }
    return asJoinValue(value) === undefined ? undefined : value;
  }
}

const pairOf = (localId: string, leftId: string, rightId: string): LocalRemoteIdPair => ({
  localId,
  remoteId: joinWfsIdParser.create(leftId, rightId),
});

/** The first attribute of a source that has this alias. */
const nameOf = (alias: string, aliases: Readonly<Record<string, string>> | undefined): string | undefined =>
  Object.entries(aliases ?? {}).find(([, given]) => given === alias)?.[0];

/** Answers the id that the store gave or kept. */
async function writeOne(
  store: FeatureStore,
  operation: 'insertFeatures' | 'updateFeatures',
  featureChunk: Chunk,
  id: string,
): Promise<string> {
  const [pair] = await store[operation]([{ featureChunk, id }]);
  if (pair?.remoteId === undefined)
    throw new Error(`InvalidState: A side of the feature ${id} was not written`);
  return pair.remoteId;
}
