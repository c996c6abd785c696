import type { BoundingBox, Box, CrsBase, CrsRequest, Feature, LatLng, Point, Polygon } from '../geo';
import type { EventHandler, Listenable } from '../kernel/contracts';
import type { LegendEntryModelBase } from '../model/legends/legends';
import type { AttributionModel } from '../workspace/attributions';
import type { FeatureInfoHelperData } from './feature-info-helper-data';
import type { FeatureMetadata } from './gestures';

/** What the rest of the client knows of the map. */

/** Pixels from the upper left corner of the map. */
export interface ScreenPoint {
  readonly x: number;
  readonly y: number;
}

/** In the units of the display CRS, the east first whatever the order of its axes. */
export type EastNorthBox = readonly [west: number, south: number, east: number, north: number];

/** Why a legend entry is not on the map. */
export type NoDisplayReason =
  | 'cluster-does-not-support-crs'
  | 'cluster-service-error'
  | 'cluster-not-in-height-limits'
  | 'cluster-not-in-scale-limits'
  | 'cluster-not-visible'
  | 'cluster-not-supported-by-map-adapter'
  | 'cluster-not-available'
  /** Its record cannot be read, say because its dataset is missing. */
  | 'entry-not-readable'
  /** Its layer could not be made. */
  | 'display-failed'
  /** Its layer does not get what it shall show, and goes on trying. */
  | 'load-failed'
  /** Its layer is being made. */
  | 'will-be-displayed-(should-not-occur-after-refresh-completes)';

/** News of the legend entries that one layer shows together. */
export interface DisplayStateChange {
  readonly legendEntryIds: readonly string[];
  readonly displayed: boolean;
  readonly noDisplayReason: NoDisplayReason | undefined;
  /** What went wrong, where something did. Plain text, often a service's own. */
  readonly detail?: string | undefined;
}

export type LayerType =
  'osm' | 'bing' | 'wms' | 'here' | 'qapt' | 'wmts' | 'wfs' | 'gpkg' | 'simpleImage' | 'search' | 'temp';

/** Finds out what a feature-information request needs to know of one layer, in the order of its legend entries. */
export interface FeatureInfoHelperDataPreparator {
  prepare(
    adapter: MapAdapter,
    position: Point,
    feature: Feature,
    metadata?: FeatureMetadata,
  ): Promise<FeatureInfoHelperData[]>;
}

/** A layer of the map widget that shows one or more legend entries. */
export interface DisplayedLayer<L = unknown> {
  readonly displayed: true;
  readonly layer: L;
  readonly type: LayerType;
  readonly featureInfoHelperDataPreparator?: FeatureInfoHelperDataPreparator | undefined;
  /** Only for vector layers, which are kept by their entry and end with it. */
  readonly legendEntryModel?: LegendEntryModelBase | undefined;
}

export interface MapAdapterEvents {
  legendentriesdisplaychanged: DisplayStateChange;
  /** The ids of the legend entries whose layer loads, or has loaded. */
  legendentryloading: readonly string[];
  legendentryload: readonly string[];
  alllegendentriesloaded: undefined;
  /** All layers fetch their images anew. */
  reload: undefined;
  /** The layer of the map widget that was taken off the map. */
  layerRemoved: unknown;
  keypress: KeyboardEvent;
  focus: unknown;
  blur: unknown;
}

/** Everything that reads the view waits until the map shows its first camera position. */
export interface MapAdapter<L = unknown> extends Listenable<MapAdapterEvents> {
  once<E extends keyof MapAdapterEvents>(event: E, handler: EventHandler<E, MapAdapterEvents[E]>): void;

  getInitializedPromise(): Promise<void>;
  getCameraPositionModelSetPromise(): Promise<void>;
  /** Done when the map has followed the last change of the camera position. */
  waitForCamera(): Promise<void>;

  isLegendEntryLoading(legendEntry: LegendEntryModelBase): boolean;
  /** Nothing for an entry that is displayed, or that the map does not know. */
  getNoDisplayReason(legendEntry: LegendEntryModelBase): NoDisplayReason | undefined;
  /** What went wrong, where the reason is a failure. Plain text, often a service's own. */
  getNoDisplayDetail(legendEntry: LegendEntryModelBase): string | undefined;
  getLastBroadcastedDisplayStateChange(): DisplayStateChange | undefined;
  /** What the displayed layers know for a feature-information request at a place (in any CRS), in legend order. */
  getFeatureInfoHelperDataAtPoint(
    position: Point,
    feature: Feature,
    metadata?: FeatureMetadata,
  ): Promise<FeatureInfoHelperData[]>;

  /** As the camera position names it; nothing before the first. */
  getCurrentDisplayCrs(): CrsRequest | undefined;
  getDisplayCRSEnu(): Promise<CrsBase>;

  /** Of the camera above the ground, in metres. During a zoom, the answer waits for its end. */
  getHeight(): Promise<number>;
  getSize(): Promise<ScreenPoint>;
  /** In EPSG:4326, latitude first. */
  getCenter(): Promise<Point>;
  getBoundingBox(): Promise<EastNorthBox>;
  /** In the display CRS and the order of its own axes. */
  getBoundingBoxInDisplayCrs(): Promise<Box>;
  /** In degrees, the east first. */
  getBoundingBoxGeometry(): Promise<BoundingBox>;
  /** In the display CRS, the east first. */
  getBoundingBoxPolygon(): Promise<Polygon>;

  getPositionForScreenCoordinates(point: ScreenPoint): Promise<LatLng>;
  getPositionForScreenCoordinatesInDisplayCrs(point: ScreenPoint): Promise<Point>;
  /** Whole pixels. */
  getScreenCoordinatesForPosition(point: Point): Promise<ScreenPoint>;

  /** Fetches all images anew, past every cache. */
  reload(): void;
  /** Shows a vector layer that is in no legend. Whoever adds it removes it. */
  addTemporaryFeatureLayer(
    legendEntryModel: LegendEntryModelBase,
    zIndex?: number,
    ...more: unknown[]
  ): Promise<DisplayedLayer<L>>;
  removeLayer(layer: DisplayedLayer<L>): Promise<void>;

  /** Credits the map widget. */
  getAdapterAttribution(): AttributionModel;

  /** @deprecated Lowest and highest level of the map's layers. */
  getZoomLevels(): Promise<readonly [lowest: number, highest: number]>;
  /** @deprecated */
  setZoomLevels(levels: readonly [lowest: number, highest: number]): Promise<readonly [number, number]>;
  /** @deprecated */
  getCurrentZoomLevel(): Promise<number>;
}
