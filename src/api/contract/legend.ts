import type { Callback, Errback } from './answers';
import type { ApiFeature } from './geojson';

export interface FilterExpression {
  id?: string;
  operator:
    | 'and'
    | 'or'
    | 'propertyIsEqualTo'
    | 'propertyIsNotEqualTo'
    | 'propertyIsGreaterThan'
    | 'propertyIsGreaterThanOrEqualTo'
    | 'propertyIsLessThan'
    | 'propertyIsLessThanOrEqualTo'
    | 'propertyIsBetween';
  operands: (FilterExpression | FilterTerm)[];
}

export interface FilterTerm {
  id?: string;
  /** A value, or the name of a property. */
  operator: 'literal' | 'valueReference';
  /** A text, also for a number. */
  value: string;
}

export interface StaticVectorStyle {
  id?: string;
  icon?: { image?: string; size?: [number, number]; anchor?: [number, number]; opacity?: number };
  fill?: { color?: string; opacity?: number };
  /** The `pattern` is the lengths of dashes and gaps: "4, 2". */
  stroke?: { color?: string; width?: number; opacity?: number; pattern?: string };
  radius?: number;
}

/** Wherever a style or a filter may be a text, that is the id of one in the configuration. */
export interface AttributeBasedVectorStyle {
  id?: string;
  entries: { id?: string; filter: string | FilterExpression; style: string | StaticVectorStyle }[];
}

export interface FeatureStyle {
  id?: string;
  primary?: string | StaticVectorStyle | AttributeBasedVectorStyle;
  selection?: string | StaticVectorStyle | AttributeBasedVectorStyle;
}

export interface QueryStyle {
  vector?: string | FeatureStyle | StaticVectorStyle;
}

/** The camera heights, in metres, between which a layer is shown. */
export interface HeightBounds {
  lowerBound: number;
  upperBound: number;
}

/** `add` writes `ids`, `names` and `imageFormat` into it. That same record may be added again; a copy of it not. */
export interface LayerConfig {
  definitionName:
    | 'OSM'
    | 'WMS'
    | 'WMTS'
    | 'QAPT'
    | 'Fennic'
    | 'Korrind'
    | 'WFS'
    | 'KVS'
    | 'ZentroPlatformWms'
    | 'ZentroPlatformGeoJson'
    | 'SimpleImageFile';
  /** The layer's name in its service. With `ids` and `names`, one entry is added for each. */
  id?: string;
  ids?: string[];
  /** What the legend calls it; without one, the service is asked. */
  name?: string;
  names?: string[];
  url?: string;
  /**
   * What the service can do: a record as in the configuration's `servicesMetadata`, or the id of one. Without a
   * backend, a WMS, WMTS or WFS needs it.
   */
  serviceMetadata?: string | object;
  omitCrsDetection?: boolean;
  capabilitiesUrl?: string;
  alternativeHostNames?: string[];
  attribution?: string;

  /** From 0 to 1. */
  opacity?: number;
  heightBounds?: HeightBounds;
  /** As the style of an entry in the configuration. */
  style?: object;
  /** "image/png" unless given. */
  imageFormat?: string;
  transparent?: boolean;
  singleTile?: boolean;

  /** WFS and KVS: "{namespace}localName". */
  featureClassId?: string;
  featurePrefix?: string;
  /** WFS and KVS need both. */
  geometryFieldName?: string;
  geometryType?: string;
  /** WFS needs it. */
  primaryKeyFieldName?: string;
  /** KVS needs it, and no `url`. */
  kvsId?: string;
  storageId?: string;

  /** QAPT. */
  application?: string;
  legendentries?: object[];

  /**
   * SimpleImageFile and ZentroPlatformWms need both. A single picture's box is read in the axis order of `bboxCrs`:
   * "CRS:84" has the longitude first, EPSG:4326 the latitude.
   */
  bbox?: number[];
  bboxCrs?: string;
  /** ZentroPlatformWms needs it. */
  supportedCrses?: string[];

  /** Fennic and Korrind need this, or else `baseUrl` and `bbox`, with `blob` (Fennic) or both levels (Korrind). */
  configurationUrl?: string;
  baseUrl?: string;
  blob?: string;
  minlevel?: number;
  maxlevel?: number;
}

/** A position in the legend from 0, the id of the entry before which to stand, or nothing for the end, on top. */
export type LegendPriority = number | string | null | undefined;

/**
 * One entry of the legend. Setters return at once and take effect in the order of the calls; getters answer what was
 * read after the last of them, and know nothing of what the user has changed. Once it is removed, all of them throw.
 */
export interface LegendItem {
  /** Another one after each change. `find` still knows the first. */
  getId(): string | undefined;
  getName(): string | undefined;
  setName(name: string): void;
  getIsVisible(): boolean;
  setIsVisible(isVisible: boolean): void;
  getOpacity(): number;
  setOpacity(opacity: number): void;
  /** As `find` or `setPriority` left it. */
  getPriority(): LegendPriority;
  /** A number beyond either end is that end. On failure the entry stays where it is. */
  setPriority(placement?: LegendPriority): Promise<void>;
  remove(callback?: Callback | null, errback?: Errback | null): void;

  get_id: LegendItem['getId'];
  get_name: LegendItem['getName'];
  set_name: LegendItem['setName'];
  get_isVisible: LegendItem['getIsVisible'];
  set_isVisible: LegendItem['setIsVisible'];
  get_opacity: LegendItem['getOpacity'];
  set_opacity: LegendItem['setOpacity'];
  get_priority: LegendItem['getPriority'];
  set_priority: LegendItem['setPriority'];

  /** These three are not implemented: they throw. */
  fitLayer(): never;
  get_isLocatable(): never;
  set_isLocatable(): never;
}

export interface LegendSearch {
  id?: string | string[];
  name?: string | string[];
  /** Finding nothing is no failure. */
  successOnEmpty?: boolean;
}

export type LegendCallback = Callback<{ legendItems: LegendItem[]; ids: string[] }>;

export interface LegendApi {
  /** The top-level entries that have any of the ids or names; with neither, all. It fails if a group is among them. */
  find(
    config: LegendSearch,
    callback?: Callback<{ legendItems: LegendItem[] }> | null,
    errback?: Errback | null,
  ): void;
  /** Puts layers of a service on top of the map. */
  add(config: LayerConfig, callback?: LegendCallback | null, errback?: Errback | null): void;
  addQuery(
    query: Query,
    config: { style?: QueryStyle; heightBounds?: HeightBounds },
    callback?: LegendCallback | null,
    errback?: Errback | null,
  ): void;
}

export interface QueryConfig {
  /** The id of one of the configuration's `featureSourceDescriptions`. */
  featureSourceDescriptionId: string;
  filter: FilterExpression | object;
  queryName?: string;
}

export interface Query {
  getId(): string;
  getName(): string | undefined;
  /** For the legend. */
  getDatasetModel(): { toAsset(): Promise<object> };
  /** Reads the source anew. */
  getData(
    config: { maxFeatures?: number },
    callback: Callback<{ features: ApiFeature[] }>,
    errback?: Errback,
  ): void;
}

export interface QueriesApi {
  add(config: QueryConfig, callback: Callback<{ query: Query }>, errback?: Errback): void;
  /** Those with that id and that name; with neither, all. */
  find(
    config: { id?: string; name?: string },
    callback: Callback<{ queries: Query[] }>,
    errback?: Errback,
  ): void;
  /** Entries of the legend that show it stay. */
  remove(id: string, callback: Callback, errback?: Errback): void;
  removeAll(callback: Callback, errback?: Errback): void;
}
