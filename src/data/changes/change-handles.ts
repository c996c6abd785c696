/*
 * Finds the change handle that belongs to a moniker and passes edits and questions on to it. The
 * provider turns the moniker into the source's description and asks the manager for the handle;
 * where one has to be made, the description's asset decides its kind.
 * `CombinedFeatureSetChangeHandle` puts this lookup before each call, so its edits happen only
 * after a wait and an error from a handle arrives as a rejected promise. What needs a history
 * takes the stricter path through `historyOf`.
 */
import type { Feature } from '../../geo';
import {
  checkIfIsArrayOf,
  checkIfIsNonEmptyString,
  checkIfIsObjectWithMethods,
  checkIfIsString,
  checkThat,
  isObject,
} from '../../kernel/checks';
import { Factory, monikerKeyExtractor } from '../../kernel/factories';
import { TransitorySetManager } from '../../kernel/transitory-sets';
import type { FeatureSourceModel } from '../../model/sources/source-kit';
import { monikerForLog } from '../../model/sources/source-kit';
import type { FeatureReference } from '../feature-reference';
import type { FeatureSourceDescriptionProvider } from '../feature-source-descriptions';
import { FeatureSetChangeAccumulator } from './change-accumulator';
import type { ChangeHandle } from './change-handle';
import { ChangeShare, editedPropertyNames } from './change-share';
import type { Chunk } from './feature-chunk';
import { FeatureSetChangeHandle } from './feature-set-change-handle';

/** The ways to the change handles of all sources: by description, by moniker and by feature reference. */

export type ChangeHandleManager = TransitorySetManager<ChangeHandle, FeatureSourceModel>;

/**
 * An asset of type 'inMemoryStore' gets the handle without a history. The entry without a pattern
 * is there for the rest.
 */
const changeHandleFactory = new Factory<ChangeHandle>([
  { pattern: [{ type: 'inMemoryStore' }], creator: () => new FeatureSetChangeAccumulator() },
  { creator: () => new FeatureSetChangeHandle() },
]);

/** One handle for each moniker: a query shares that of its source. */
export const createChangeHandleManager = (): ChangeHandleManager =>
  new TransitorySetManager<ChangeHandle, FeatureSourceModel>(
    {
      // The pattern above looks at the `type` of a plain asset, so the model is turned into one
      // first.
      create: async (fsdModel) => {
        checkIfIsObjectWithMethods('fsdModel', fsdModel, ['toAsset']);
        return changeHandleFactory.create(await fsdModel.toAsset());
      },
    },
    monikerKeyExtractor,
  );

/**
 * Callers know a source by its moniker, while the manager wants the model, from which it can also
 * create a missing handle. This class fetches the one for the other.
 */
export class FeatureSetChangeHandleProvider {
  constructor(
    private readonly changeHandleTransitorySetManager: Pick<ChangeHandleManager, 'getItem'>,
    private readonly featureSourceDescriptionProvider: Pick<FeatureSourceDescriptionProvider, 'getByMoniker'>,
  ) {}

  /**
   * An arrow function in a field keeps its `this` when it is handed on without the object.
   */
  readonly getByMoniker = async (moniker: string): Promise<ChangeHandle> => {
    checkIfIsNonEmptyString('moniker', moniker);
    const description = await this.featureSourceDescriptionProvider.getByMoniker(moniker);
    return this.changeHandleTransitorySetManager.getItem(description);
  };
}

type Reference = Pick<FeatureReference, 'getMoniker' | 'getFeatureId'>;

const checkReference = (name: string, reference: unknown): void =>
  checkIfIsObjectWithMethods(name, reference, ['getMoniker', 'getFeatureId']);

/**
 * Runs before the lookup, so a bad reference fails without asking for any handle. The first check
 * gives a missing reference its own message, and the second asks for the methods that are used.
 */
function monikerOf(reference: Reference): string {
  checkThat(isObject(reference), 'featureReference must be provided');
  checkReference('featureReference', reference);
  return reference.getMoniker();
}

/** All change handles behind one face. */
export class CombinedFeatureSetChangeHandle {
  constructor(
    private readonly featureSetChangeHandleProvider: Pick<FeatureSetChangeHandleProvider, 'getByMoniker'>,
  ) {}

  /**
   * An unusable chunk is reported only once the handle is found, since the handle does the
   * checking.
   */
  readonly createFeature = async (moniker: string, chunk: Chunk): Promise<Feature> =>
    (await this.handleOf(moniker)).createFeature(chunk);

  readonly updateFeature = async (reference: Reference, chunk: Chunk): Promise<Feature | null> =>
    (await this.handleOf(monikerOf(reference))).updateFeature(reference.getFeatureId(), chunk);

  readonly addBaseFeature = async (moniker: string, feature: Feature): Promise<void> =>
    (await this.handleOf(moniker)).addBaseFeature(feature);

  readonly addBaseFeatures = async (moniker: string, features: readonly Feature[]): Promise<void> =>
    (await this.handleOf(moniker)).addBaseFeatures(features);

  /** For one of several that work on the same sources, such as a panel. */
  readonly createShare = (): ChangeShare => new ChangeShare((moniker) => this.handleOf(moniker));

  /**
   * A feature whose geometry alone was edited gives an empty list, and so does one that is deleted
   * or not in the base set.
   */
  readonly getEditedPropertyNames = async (reference: Reference): Promise<string[]> =>
    editedPropertyNames(await this.handleOf(monikerOf(reference)), reference.getFeatureId());

  /** Null when it is deleted. */
  readonly getReducedFeatureAtLatestRevision = async (reference: Reference): Promise<Feature | null> => {
    // The handle is held so that the revision and the feature come from the same one. No await
    // lies between the two calls, so no edit can slip in between.
    const handle = await this.handleOf(monikerOf(reference));
    return handle.getReducedFeature(reference.getFeatureId(), handle.getCurrentRevision());
  };

  /**
   * Like the methods below that use `historyOf`, this rejects for a source in memory.
   */
  readonly clear = async (moniker: string): Promise<void> =>
    (await this.historyOf(moniker)).clearBaseFeatureSet();

  readonly resetPropertiesOfAllFeatures = async (moniker: string): Promise<void> =>
    (await this.historyOf(moniker)).resetPropertiesOfAllFeatures();

  readonly hasFeature = async (reference: Reference): Promise<boolean> =>
    (await this.historyOf(monikerOf(reference))).hasFeature(reference.getFeatureId());

  /**
   * Asks each source once, for all of its features together. References to features 1 and 2 of
   * source A and 7 of source B become one question for ['1', '2'] and one for ['7'], and a single
   * yes is enough. An empty list gives false, and one source in memory makes the whole call
   * reject.
   */
  readonly haveFeaturesPropertiesPendingChanges = async (
    references: readonly Reference[],
  ): Promise<boolean> => {
    // Checks every reference before the first handle is looked up.
    checkIfIsArrayOf('featureReferences', references, checkReference);
    const answers = [...new Set(references.map(monikerOf))].map(async (moniker) => {
      const own = references.filter((reference) => reference.getMoniker() === moniker);
      const handle = await this.historyOf(moniker);
      return handle.haveFeaturesPropertiesPendingChanges(own.map((reference) => reference.getFeatureId()));
    });
    return (await Promise.all(answers)).includes(true);
  };

  /**
   * Not async itself, so a bad moniker throws at once; the async methods that call it turn that
   * into a rejection.
   */
  private handleOf(moniker: string): Promise<ChangeHandle> {
    checkIfIsString('moniker', moniker);
    checkThat(moniker !== '', 'moniker must not be an empty string');
    return this.featureSetChangeHandleProvider.getByMoniker(moniker);
  }

  private async historyOf(moniker: string): Promise<FeatureSetChangeHandle> {
    const handle = await this.handleOf(moniker);
    // The check also narrows the type, which opens the methods that `ChangeHandle` does not
    // declare, such as `clearBaseFeatureSet`.
    if (handle instanceof FeatureSetChangeHandle) return handle;
    throw new Error(
      `InvalidState: ${monikerForLog(moniker)} lives in memory and keeps no history of its changes`,
    );
  }
}
