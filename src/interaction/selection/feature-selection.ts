/*
 * Keeps the selection as references to features, and asks the map's provider whenever it matters
 * which of them are drawn. The controller awaits and checks its arguments before it touches the
 * shared handle. A tap becomes a reference, which the listener looks up through the controller and
 * then selects or unselects.
 */
import type { FeatureReference } from '../../data';
import type { Feature } from '../../geo';
import { checkIfIsArrayOf, checkIfIsString, checkThat, isObject } from '../../kernel/checks';
import type { EntrySetHandleLike } from '../../kernel/contracts';
import { getLogger } from '../../kernel/logging';
import type { Pending } from '../../kernel/promises';
import type { FeatureEvent, FeaturePredicate, FeaturesProvider } from '../../map';
import { EventBasedFeatureReferenceFactory } from '../event-feature-reference';

export type SelectedFeaturesHandle = EntrySetHandleLike<FeatureReference>;

type References = readonly FeatureReference[];

const checkReferences = (name: string, references: unknown): void =>
  checkIfIsArrayOf(name, references, (item, reference) =>
    checkThat(isObject(reference), `${item} must be an object`),
  );

/** Changes and reads the set of selected features. Scripts and editions call this too, hence the checks. */
export class FeatureSelectionController {
  constructor(
    private readonly selectedFeaturesHandle: SelectedFeaturesHandle,
    private readonly featuresProvider: Pick<FeaturesProvider, 'filterFeaturesByReferences'>,
  ) {}

  /** Selects all of them, provided that one at least is drawn. */
  readonly select = async (featureReferencesToSelect: Pending<References>): Promise<void> => {
    // If the pending value fails, the call ends here and the selection stays as it was.
    const references = await featureReferencesToSelect;
    checkReferences('featureReferencesToSelect', references);
    const [first] = references;
    checkThat(first !== undefined, 'featureReferencesToSelect must not be empty');
    // One hit is enough. With x not drawn but a and b drawn, all three are added below, since the
    // references are stored and not the hits. The message names only the first reference.
    const drawn = await this.featuresProvider.filterFeaturesByReferences(references);
    checkThat(
      drawn.length > 0,
      `There is no feature(s) matching featureClassId: ${first.getMoniker()} and featureId: ${first.getFeatureId()}`,
    );
    await this.selectedFeaturesHandle.add(references);
  };

  /**
   * Unlike selecting, this takes an empty list and does not ask whether the features are drawn.
   */
  readonly unselect = async (featureReferencesToUnselect: Pending<References>): Promise<void> => {
    const references = await featureReferencesToUnselect;
    checkReferences('featureReferencesToUnselect', references);
    if (!(await this.selectedFeaturesHandle.isEmpty())) await this.selectedFeaturesHandle.remove(references);
  };

  /** The selected features of one source that are drawn. Those that have left the view stay selected. */
  readonly getFeatures = async (
    featureClassId: Pending<string>,
    predicate?: Pending<FeaturePredicate | null | undefined>,
  ): Promise<Feature[]> => {
    // Without a predicate, be it null or undefined, all drawn features of the source are returned.
    const [moniker, accepts] = await Promise.all([featureClassId, predicate]);
    checkIfIsString('featureClassId', moniker);
    checkThat(moniker !== '', 'featureClassId must not be empty');
    const selected = await this.selectedFeaturesHandle.getModel();
    // Other sources are dropped first, so equal feature ids in two sources do not mix.
    const features = await this.featuresProvider.filterFeaturesByReferences(
      selected.filter((reference) => reference.getMoniker() === moniker),
    );
    return accepts ? features.filter((feature) => accepts(feature)) : features;
  };

  readonly clear = async (): Promise<void> => {
    await this.selectedFeaturesHandle.clear();
  };
}

const logger = getLogger('PointSelectionTapEventListener');

/** A tap on a drawn feature selects it, and the next one unselects it. */
export class PointSelectionTapEventListener {
  constructor(private readonly selectionController: FeatureSelectionController) {}

  /**
   * An arrow property, so it can be passed on as a bare listener. Failures of looking up,
   * selecting or unselecting are logged and end there, whereas an event that fails rejects the
   * call.
   */
  readonly perform = async (event: Pending<FeatureEvent>): Promise<void> => {
    const reference = EventBasedFeatureReferenceFactory.create(await event);
    // Taking the methods off the controller works because they are arrow properties that keep
    // their this.
    const { getFeatures, select, unselect } = this.selectionController;
    try {
      // The id alone suffices, as getFeatures has already narrowed the features to the reference's
      // source.
      const isTapped = (feature: Feature) => feature.getId() === reference.getFeatureId();
      const isSelected = (await getFeatures(reference.getMoniker(), isTapped)).length > 0;
      await (isSelected ? unselect : select)([reference]);
    } catch (error) {
      logger.error(error);
    }
  };
}
