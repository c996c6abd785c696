import type { Callback, Errback } from './answers';
import type { ApiFeature } from './geojson';

/** Both operations throw when an argument is wrong. Registrations end with their configuration. */
export interface ApiEvent<Results extends object, Details extends object = object> {
  /** Answers the token that `unregister` takes. */
  register(callback: Callback<Results>, errback?: Errback<Details>): string;
  unregister(token: string): void;
}

/** Which source has answered a tap. */
export interface AnsweredSource {
  /** The source's feature class id. */
  id: string;
  /** Marks the last source of the tap, which need not be the last to be told. */
  isFinal: boolean;
  /** The same for all sources of one tap. */
  datasetId: string;
}

export interface EventsApi {
  /** What a tap has found. To keep the feature panel closed, answer something truthy, or a promise of it. */
  readonly featureInfo: {
    readonly isNamespace: true;
    /** Once for each source. Only the answer for the final one decides about the panel. */
    readonly completed: ApiEvent<AnsweredSource & { features: ApiFeature[] }, AnsweredSource>;
    /** Once for each tap. When a source has failed, the errback gets a message with a line for each source. */
    readonly allCompleted: ApiEvent<{ datasets: { id: string; features: ApiFeature[] }[] }>;
  };
  /** Changes of the selection, with those of the features that are drawn. */
  readonly feature: {
    readonly selected: ApiEvent<{ features: ApiFeature[] }>;
    readonly unselected: ApiEvent<{ features: ApiFeature[] }>;
  };
}

/** A tap is told as "click" and as "tap", a double one as "dblclick" and as "dbltap". */
export type FeatureEventType =
  'tap' | 'click' | 'dbltap' | 'dblclick' | 'hold' | 'dragstart' | 'drag' | 'dragend';

/** A truthy answer, or a promise of one, keeps the map from what it would do, such as showing feature information. */
export type FeatureEventHandler = (feature: ApiFeature) => unknown;

export interface FeatureHandlersConfig extends Partial<Record<FeatureEventType, FeatureEventHandler>> {
  /** The source of a vector layer, as "{namespace}localName". The layer may come later. */
  featureClassId: string;
}

/** One handler for each feature class and type of event. Without an errback, a failure leaves no trace. */
export interface DynamicFeatureEventsApi {
  register(config: FeatureHandlersConfig, callback?: (() => unknown) | null, errback?: Errback | null): void;
  /** Takes the very functions that were registered. */
  unregister(
    config: FeatureHandlersConfig,
    callback?: (() => unknown) | null,
    errback?: Errback | null,
  ): void;
}
