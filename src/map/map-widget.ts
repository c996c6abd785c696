import type { CrsBase, LatLng, Wgs84Box } from '../geo';
import type { Listenable } from '../kernel/contracts';
import type { EastNorthBox, ScreenPoint } from './map-adapter';

/** Where the map shall look. */
export interface CameraTarget {
  readonly center: LatLng;
  /** Metres; counts where there is no box. */
  readonly height: number;
  /** What must fit into the view. */
  readonly box?: Wgs84Box | undefined;
  /** Milliseconds that the way to the box takes. */
  readonly animationTime: number;
}

export type PointerEventType = 'click' | 'dblclick' | 'contextmenu' | 'mousemove';

export interface MapWidgetEvents {
  /** The user has moved the map; moves that `moveCamera` asked for are not told. */
  moved: undefined;
  /** The map shows another view, whoever has moved it. */
  rested: undefined;
  pointer: { readonly type: PointerEventType; readonly position: LatLng };
  keypress: KeyboardEvent;
  focus: unknown;
  blur: unknown;
}

export interface LayerFailure {
  readonly error: unknown;
  /** The service was reached and would not draw what it was asked for. */
  readonly isRefusal?: boolean | undefined;
}

/** Told while a layer fetches what it shows. */
export interface LayerLoadListener {
  onLoading(): void;
  onLoad(): void;
  /** The layer stays on the map, but lacks what it shall show. */
  onFailure(failure: LayerFailure): void;
  onRecovery(): void;
}

/** The side of the map that draws. The engine decides what is drawn; only this side knows the widget. */
export interface MapWidget<L> extends Listenable<MapWidgetEvents> {
  /** Puts a new map into the place of the last one, under the same layers. When that fails, the last one stays. */
  prepare(crs: CrsBase): void;
  /** Done when the map stands there. On a new map it is called in the same step, so that no map is without a view. */
  moveCamera(target: CameraTarget): Promise<void>;
  zoomBy(levels: number): void;
  /** Done when no zoom is under way, by fingers or otherwise. */
  waitForZoom(): Promise<void>;

  /** Metres above the ground. */
  getHeight(): number;
  /** The denominator: 25000 for 1:25000. */
  getScale(): number;
  getSize(): ScreenPoint;
  getCenter(): LatLng;
  /** The lower left and the upper right corner, which give the exact view. In a turned grid, east may be the lesser. */
  getBounds(): Wgs84Box;
  /** In the units of the map's own plane. Exact also where the view reaches past the date line. */
  getPlaneBounds(): EastNorthBox;
  toLatLng(point: ScreenPoint): LatLng;
  toScreenPoint(position: LatLng): ScreenPoint;

  addLayer(layer: L, listener?: LayerLoadListener): void;
  removeLayer(layer: L): void;
  /** Higher ones cover lower ones. */
  setLayerPriority(layer: L, priority: number): void;
  /** Makes all layers fetch their images anew, past every cache. */
  reload(): void;
  /** Makes all layers ask again for the pictures that have failed. */
  retry(): void;

  getZoom(): number;
  getZoomLevels(): readonly [lowest: number, highest: number];
  setZoomLevels(levels: readonly [lowest: number, highest: number]): void;
}
