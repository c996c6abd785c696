import type { CrsBase, Feature } from '../../geo';
import type { Pending } from '../../kernel/promises';
import type { SourceRecord } from '../../model/sources/feature-sources';

/** How features are asked of anything that holds them. */

/** A feature source description as a record. Each kind has members of its own besides. */
export type DescriptionAsset = SourceRecord;

export interface WmsQueryOptions {
  readonly featureInfoFormat?: string | undefined;
  readonly imageFormat?: string | undefined;
  readonly inputCrs?: CrsBase | undefined;
  readonly maxFeatures?: number | undefined;
  readonly styles?: unknown;
  /** Of the map, in pixels. */
  readonly width?: number | undefined;
  readonly height?: number | undefined;
}

export interface QueryOptions {
  /** Of the features that are answered; everybody here asks for "internal". */
  readonly format?: string | undefined;
  /** In which the features are wanted. */
  readonly crs?: CrsBase | undefined;
  readonly maxFeatures?: number | undefined;
  readonly wfs?: { readonly maxFeatures?: number | undefined } | undefined;
  readonly wms?: WmsQueryOptions | undefined;
  readonly featureInfoFormat?: string | undefined;
  /** The geometries of a WFS answer stay in the CRS in which they came. */
  readonly omitGeometryTransformation?: boolean | undefined;
  /** A newer read with the same id supersedes an older one. */
  readonly clientId?: string | undefined;
}

export interface ResultPage<F = Feature> {
  readonly results: readonly F[];
  /** No further page follows. */
  readonly final: boolean;
  /** Why the page is empty, from a client that answers a failure so. It has been logged. */
  readonly failure?: Error;
}

/** Fetches the next page. The signal tells that its reader has gone. */
export type Download = (signal?: AbortSignal) => Promise<ResultPage>;

/** Knows one protocol. It checks the description at the call; nothing is fetched before the first download. */
export type QueryClient = (description: DescriptionAsset, options?: QueryOptions) => Pending<Download>;
export type SearchClient = QueryClient;
