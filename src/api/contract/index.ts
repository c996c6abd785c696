// The files of this folder are all that script authors see: the build joins them into one declaration file. So they
// hold nothing but types, import only each other, and their comments are written for those authors.
import type { DynamicFeatureEventsApi, EventsApi } from './events';
import type { FeaturesApi, SelectedFeaturesApi, SelectionApi } from './features';
import type { LegendApi, QueriesApi } from './legend';
import type { CrsApi, MapViewApi, PositionApi, UtilsApi } from './map';
import type { MapPinApi } from './pins';
import type { SearchApi } from './search';
import type { ConfigurationApi, UserApi } from './session';
import type { UiApi } from './ui';

export interface ApiModules {
  readonly configuration: ConfigurationApi;
  readonly crs: CrsApi;
  readonly legend: LegendApi;
  readonly map: MapViewApi & { readonly pin: MapPinApi };
  readonly position: PositionApi;
  readonly queries: QueriesApi;
  readonly utils: UtilsApi;
  readonly user: UserApi;
  readonly ui: UiApi;
  readonly search: SearchApi;
  readonly events: EventsApi;
  readonly dynamicFeatureEvents: DynamicFeatureEventsApi;
  readonly features: FeaturesApi;
  readonly selectedFeatures: SelectedFeaturesApi;
  readonly selection: SelectionApi;
}

/** What a script can do with the map of one configuration. Once another is loaded, its operations fail. */
export interface Jzt extends ApiModules, JztEntry {
  /** The application's. */
  readonly version: string;
  readonly apiversion: 'v1.0';
}

/** The global object `jzt`, also named `$JZ`. */
export interface JztEntry {
  /**
   * The callback runs after each load of a configuration, and at once if one is loaded. The load waits for a promise
   * that it answers, and fails if it fails.
   */
  ready(version: 'v1.0', callback: (api: Jzt) => unknown): Promise<unknown> | undefined;
  /** @deprecated Name the version. */
  ready(callback: (api: Jzt) => unknown): Promise<unknown> | undefined;
}
