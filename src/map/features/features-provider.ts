/*
 * Answers queries for the features on the map by reading the registered layers anew at each call,
 * and keeps nothing itself. Queries by class or by reference meet in one private lookup, which
 * merges the layers of a source by feature id. The query across all classes skips that lookup, so
 * a feature that two layers of one source draw comes back twice. The public methods are fields
 * bound to the instance, and the async ones reject on a failed check instead of throwing.
 */
import type { FeatureReference } from '../../data';
import type { Feature } from '../../geo';
import {
  checkIfIsArrayOf,
  checkIfIsObjectWithMethods,
  checkThat,
  isAbsent,
  isFunction,
} from '../../kernel/checks';
import { groupByMoniker, type RegisteredLayer } from './layer-registry';

/**
 * A truthy result keeps the feature. It is not awaited, so a predicate that returns a promise
 * keeps them all.
 */
export type FeaturePredicate = (feature: Feature) => unknown;

export interface FeatureWithMetadata {
  readonly feature: Feature;
  readonly metadata: { readonly featureClassId: string };
}

const checkReference = (name: string, reference: unknown): void =>
  checkIfIsObjectWithMethods(name, reference, ['getFeatureId', 'getMoniker']);

/**
 * Finds features among those that vector layers draw right now, in EPSG:4326 with the latitude first. A feature class
 * id is the moniker of a layer's source. Scripts call this too, hence the checks.
 */
export class Map2DFeaturesProvider {
  constructor(private readonly layerManager: { getLayers(): readonly RegisteredLayer[] }) {}

  readonly getEnabledFeatureClassIds = (): string[] =>
    this.layerManager.getLayers().map(({ moniker }) => moniker);

  readonly filterFeaturesByPredicate = async (
    featureClassId: string,
    predicate?: FeaturePredicate | null,
  ): Promise<Feature[]> => {
    checkThat(typeof featureClassId === 'string', 'Invalid featureClassId provided');
    checkThat(isAbsent(predicate) || isFunction(predicate), 'Invalid predicate provided');
    return this.getFeatures(featureClassId).filter((feature) => isAbsent(predicate) || predicate(feature));
  };

  readonly filterFeaturesByReferences = async (
    featureReferences: readonly FeatureReference[],
  ): Promise<Feature[]> => {
    checkIfIsArrayOf('featureReferences', featureReferences, checkReference);
    // The result goes by source, in the order of first mention: a of roads, c of towns and b of
    // roads give both roads first.
    return [...groupByMoniker(featureReferences)].flatMap(([moniker, ids]) => this.getFeatures(moniker, ids));
  };

  readonly filterFeaturesAndMetadataByPredicate = async (
    predicate?: FeaturePredicate | null,
  ): Promise<FeatureWithMetadata[]> =>
    this.layerManager.getLayers().flatMap((layer) =>
      layer
        .getFeatures()
        .filter((feature) => !isFunction(predicate) || predicate(feature))
        .map((feature) => ({ feature, metadata: { featureClassId: layer.moniker } })),
    );

  readonly getFeatureByReference = async (featureReference: FeatureReference): Promise<Feature> => {
    checkReference('featureReference', featureReference);
    const [feature] = await this.filterFeaturesByReferences([featureReference]);
    checkThat(feature !== undefined, `feature ${featureReference.getId()} does not exist on the map`);
    return feature;
  };

  private getFeatures(featureClassId: string, featureIds?: ReadonlySet<string>): Feature[] {
    const layers = this.layerManager.getLayers();
    // With no layers even an unknown class finds nothing; as soon as there is one, an unknown
    // class fails below.
    if (layers.length === 0) return [];
    // Several layers may show parts of one source.
    const own = layers.filter(({ moniker }) => moniker === featureClassId);
    checkThat(own.length > 0, 'featureClassId must be an existing feature class identifier');
    // Of two features with one id the later layer's wins, but in the earlier place: a, b and then
    // b, c give a, the second b, c.
    const byId = new Map(
      own.flatMap((layer) => layer.getFeatures(featureIds)).map((each) => [each.getId(), each]),
    );
    return [...byId.values()];
  }
}

export type FeaturesProvider = Pick<Map2DFeaturesProvider, keyof Map2DFeaturesProvider>;
