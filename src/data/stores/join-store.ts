import type { Properties } from '../../geo';
import { checkThat } from '../../kernel/checks';
import { ownMember } from '../../kernel/objects';
import { allEnded } from '../../kernel/promises';
import type { Models } from '../../model/models';
import type { DescriptionAsset } from '../../services';
import type { LocalRemoteIdPair } from '../changes/change-handle';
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
import type { ChunkPair, FeatureStore } from './store';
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
}

const hasMembers = (properties: Properties | undefined): boolean => Object.keys(properties ?? {}).length > 0;

/** Writes each side of a joined feature to its own store. A side that is written stays so when the other fails. */
export class JoinWfstFeatureStore implements FeatureStore {
  private readonly description: JoinDescription;
  private readonly leftStore: FeatureStore;
  private readonly rightStore: FeatureStore;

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

  async insertFeatures(pairs: readonly ChunkPair[]): Promise<LocalRemoteIdPair[]> {
    return allEnded(this.splitAll(pairs).map((change) => this.insert(change)));
  }

  async updateFeatures(pairs: readonly ChunkPair[]): Promise<LocalRemoteIdPair[]> {
    return allEnded(this.splitAll(pairs).map((change) => this.update(change)));
  }

  private async insert(change: SplitChange): Promise<LocalRemoteIdPair> {
    const { id } = change;
    const joinValue = await this.joinValueOf(change);
    const leftId = await writeOne(this.leftStore, 'insertFeatures', change.left, id);
    const rightId = await writeOne(
      this.rightStore,
      'insertFeatures',
      this.linked(change, joinValue ?? leftId),
      id,
    );
    return { localId: id, remoteId: joinWfsIdParser.create(leftId, rightId) };
  }

  private async update(change: SplitChange): Promise<LocalRemoteIdPair> {
    const { id, left, right } = change;
    const { leftSourceId: leftId, rightSourceId: rightId } = joinWfsIdParser.parse(id);
    checkThat(Boolean(leftId) && rightId !== undefined, `${id} is not the id of a joined feature`);
    const isNew = rightId === rightIdStub;
    const joinValue = hasMembers(right) ? await this.joinValueOf(change, { mustBeKnown: isNew }) : undefined;
    const rightChunk = this.linked(change, joinValue ?? (isNew ? leftId : undefined));
    const ids = await allEnded([
      left.getGeometry() || hasMembers(left.getProperties())
        ? writeOne(this.leftStore, 'updateFeatures', left, leftId)
        : leftId,
      hasMembers(right)
        ? writeOne(this.rightStore, isNew ? 'insertFeatures' : 'updateFeatures', rightChunk, rightId)
        : rightId,
    ]);
    return { localId: id, remoteId: joinWfsIdParser.create(...ids) };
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
        if (rightName !== undefined) sides.right[rightName] = value;
      }
      return {
        id,
        left: new FeatureChunk(geometryToWrite(featureChunk) ?? null, sides.left),
        right: sides.right,
      };
    });
  }

  private linked({ right }: SplitChange, joinValue: unknown): FeatureChunk {
    const { joinAttribute } = this.description.right;
    return new FeatureChunk(null, joinValue === undefined ? right : { ...right, [joinAttribute]: joinValue });
  }

  /**
   * The value that is written with this change, or else the one that the join's change handle knows. Where a guess
   * would link a new record to nothing, the handle must have the feature.
   */
  private async joinValueOf({ id, left }: SplitChange, { mustBeKnown = false } = {}): Promise<unknown> {
    const { join, left: side } = this.description;
    let value = ownMember(left.getProperties(), side.joinAttribute);
    if (value === undefined) {
      const model = await this.inputs.models.modelManager.getModel('featureSourceDescription', join);
      const handle = await this.inputs.changeHandleTransitorySetManager.getItem(model);
      if (!mustBeKnown && !handle.getBaseFeatureSet().some((feature) => feature.getId() === id))
        return undefined;
      const feature = handle.getReducedFeature(id, handle.getCurrentRevision());
      value = ownMember(feature?.getProperties(), aliasOf(side, side.joinAttribute));
    }
    return asJoinValue(value) === undefined ? undefined : value;
  }
}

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
