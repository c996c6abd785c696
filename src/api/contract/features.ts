import type { Callback, Errback } from './answers';
import type { ApiFeature } from './geojson';

export interface FeatureClassConfig {
  /** The source of a vector layer, as "{namespace}localName". */
  featureClassId: string;
}

export interface FeatureIdsConfig extends FeatureClassConfig {
  featureIds: string[];
}

export interface FeatureFilterConfig extends FeatureClassConfig {
  /**
   * Names a property, or a path into one such as "owner.phones[0]", and the value that it must have. The text "5" is
   * not the number 5.
   */
  filter: {
    operator: 'propertyIsEqualTo';
    operands: (
      | { operator: 'valueReference'; value: string }
      | { operator: 'literal'; value: string | number }
    )[];
  };
}

/** Finds among the features that are drawn right now. It asks no service. */
export interface FeaturesApi {
  findAll(
    config: FeatureClassConfig,
    callback: Callback<{ features: ApiFeature[] }>,
    errback?: Errback,
  ): void;
  findByFilter(
    config: FeatureFilterConfig,
    callback: Callback<{ features: ApiFeature[] }>,
    errback?: Errback,
  ): void;
}

/**
 * The selection that the user makes too. A feature that leaves the view stays selected, but is not found. Calls take
 * effect in their order.
 */
export interface SelectedFeaturesApi extends FeaturesApi {
  /** Selects all of them, provided that one at least is drawn. */
  add(config: FeatureIdsConfig, callback: Callback, errback?: Errback): void;
  remove(config: FeatureIdsConfig, callback: Callback, errback?: Errback): void;
  clear(callback: Callback, errback?: Errback): void;
}

/** The mode in which taps select features. It hides the menu, and only `end` leaves it. */
export interface SelectionApi {
  start(callback: Callback, errback?: Errback): void;
  /** Leads back to the map. What is selected stays so. */
  end(callback: Callback, errback?: Errback): void;
  /**
   * With "point", the type at first, a tap toggles a feature. With "polygon", the user draws one, and all that lies
   * within it is toggled. It may be set before `start`.
   */
  setType(config: { type: 'point' | 'polygon' }, callback: Callback, errback?: Errback): void;
}
