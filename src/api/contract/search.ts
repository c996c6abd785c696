import type { Callback, Errback } from './answers';
import type { GeoJsonFeature } from './geojson';

export interface SearchApi {
  readonly isNamespace: true;
  readonly source: SearchSourceApi;
  readonly handle: SearchHandleApi;
}

export interface SearchSourceApi {
  /** The search bar knows the source only once it is registered in the handle "ui". */
  addCustomSource(
    config: CustomSourceConfig,
    callback: Callback<{ sourceId: string }>,
    errback?: Errback | null,
  ): void;
  /** Takes it out of every handle first. */
  remove(id: string, callback?: Callback | null, errback?: Errback | null): void;
}

export interface CustomSourceConfig {
  /** What the search bar calls the source. */
  displayName: string;
  customSearchHandler: CustomSearchFunction;
  /**
   * The CRS of the hits, or else the display CRS. Either is read in its own axis order: in "EPSG:4326" the latitude
   * comes first. Name "CRS:84" for plain GeoJSON.
   */
  customSearchCrs?: string | null;
}

/**
 * Gets the text as it was typed, and nothing else. It may be called more than once for one text, since the list and
 * the map ask separately.
 */
export type CustomSearchFunction = (text: string) => SearchOperation;

/** Calls one of the two within a minute. Only the first call counts, and none once the user has searched anew. */
export type SearchOperation = (
  callback: (answer: { results?: GeoJsonFeature[] | null }) => void,
  errback: (reason?: unknown) => void,
) => unknown;

/** "ui" is the search bar's. Nothing searches "api". */
export type SearchHandleId = 'ui' | 'api';

export interface SearchHandleApi {
  registerSource(
    sourceId: string,
    searchHandleId: SearchHandleId,
    callback: Callback,
    errback?: Errback | null,
  ): void;
  unregisterSource(
    sourceId: string,
    searchHandleId: SearchHandleId,
    callback: Callback,
    errback?: Errback | null,
  ): void;
}
