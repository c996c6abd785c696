import type { Callback, Errback } from './answers';
import type { GeoJson } from './geojson';

/**
 * A place in the display CRS, in that CRS's own axis order: `x` is its first coordinate. In EPSG:4326, EPSG:2180 and
 * many national grids that is the north.
 */
export interface MapPoint {
  x: number;
  y: number;
}

/** In the axis order of its CRS, like `MapPoint`. */
export type MapBox = [minX: number, minY: number, maxX: number, maxY: number];

/** Pixels from the upper left corner of the map. */
export interface ScreenPixel {
  x: number;
  y: number;
}

export interface MapView {
  /** The code of the display CRS. */
  crs: string;
  /** Of the camera, in metres. */
  height: number;
  center: MapPoint;
  bbox: MapBox;
  /** The same in degrees, the longitude first. */
  wgs84: { crs: 'WGS:84'; center: MapPoint; bbox: MapBox };
}

export interface MoveOptions {
  /** Milliseconds that the way to a box takes. */
  animationTime?: number;
  /** The context under which the change of the camera is announced; "API" unless given. */
  token?: string;
}

/** Either a box, with all four of its members, or a centre and a height. What is left out stays as it is. */
export interface MapMove extends Partial<MapPoint>, MoveOptions {
  /** In place of `x` and `y`: how far the centre is shifted, in the units of the display CRS. */
  offsetX?: number;
  offsetY?: number;
  /** Metres. The map shows the nearest of its levels, each of which halves the height. */
  height?: number;
  /** In place of `height`: 2 zooms out, 0.5 zooms in. */
  zoomFactor?: number;
  minX?: number;
  minY?: number;
  maxX?: number;
  maxY?: number;
  yaw?: number;
  pitch?: number;
  roll?: number;
}

export interface MapZoom extends MapMove {
  bbox?: MapBox;
  /** The `bbox` is west, south, east and north in degrees, whatever the display CRS. */
  use4326?: boolean;
}

export type ZoomLevels = readonly [lowest: number, highest: number];

/** Moves and readings take effect in the order of the calls, each from where the one before leads. */
export interface MapViewApi {
  info(callback: Callback<{ info: MapView }>): void;
  getMode(callback: Callback<{ mode: '2D' | '3D' }>): void;
  center(config: MapMove, callback?: Callback | null, errback?: Errback | null): void;
  /** Shifts the centre by that much, in the units and the axis order of the display CRS. */
  pan(
    config: [x: number, y: number] | (Partial<MapPoint> & MoveOptions),
    callback?: Callback | null,
    errback?: Errback | null,
  ): void;
  /** A number is a `zoomFactor`. */
  zoom(config: number | MapBox | MapZoom, callback?: Callback | null, errback?: Errback | null): void;
  transform(config: MapMove, callback?: Callback | null, errback?: Errback | null): void;
  /** Fetches all layers anew. */
  refresh(): void;
  /** @deprecated */
  getZoomLevels(callback: Callback<{ info: ZoomLevels }>): void;
  /** @deprecated */
  setZoomLevels(levels: ZoomLevels, callback: Callback<{ info: ZoomLevels }>): void;
  /** @deprecated */
  getCurrentZoomLevel(callback: Callback<{ info: number }>): void;
  /** Not implemented: it throws. */
  featureInfo(config?: unknown, callback?: Callback | null, errback?: Errback | null): never;
  /** Not implemented: it throws. */
  setMode(mode?: unknown): never;
}

export type CrsName = string | { code: string };

/** Unless it says otherwise, coordinates have the east first, also where a `MapPoint` has not. */
export interface CrsTransformation {
  /** Both are the current CRS unless given. */
  sourceCrsId?: string;
  targetCrsId?: string;
  /** False stands for the CRS's own axis order. */
  sourceCrsFixedAxesEnu?: boolean;
  targetCrsFixedAxesEnu?: boolean;
  /** Counts where the member above is left out. */
  sourceCrsFixedAxes?: 'enu' | 'neu' | 'esu' | 'seu';
  targetCrsFixedAxes?: 'enu' | 'neu' | 'esu' | 'seu';
  points?: { x: number; y: number }[];
  /** In place of `points`. The answer has the same shape, and always the east first. */
  geojson?: GeoJson | GeoJson[];
}

export interface CrsApi {
  /** The code of the display CRS. */
  getCurrent(): string;
  /** Shows the map in that CRS, which the configuration or its backend must know. */
  setCurrent(crs: CrsName, callback?: Callback<{ crsId: string }> | null, errback?: Errback | null): void;
  transform(
    config: CrsTransformation,
    callback?: Callback<{
      points?: { x: number; y: number; crsId: string }[];
      geojson?: GeoJson | GeoJson[];
    }> | null,
    errback?: Errback | null,
  ): void;
  /** Whether the two are identical. Aliases are not. */
  equal(a: unknown, b: unknown): boolean;
  /** Registers nothing, and succeeds. */
  register(crs: CrsName, callback?: Callback<{ crsIds: string[] }> | null, errback?: Errback | null): void;
  /** Always empty. */
  getRegistered(): string[];
}

/** Where the device is. */
export interface PositionApi {
  getCurrent(callback: Callback<{ position: MapPoint }>, errback?: Errback): void;
  /** Calls back for each reading, until it is cleared, fails, or its configuration ends. Answers its id. */
  watch(callback: Callback<{ position: MapPoint }>, errback?: Errback): string;
  clearWatch(watchId: string): void;
}

export interface UtilsApi {
  getInScreenCrs(point: MapPoint, callback: Callback<{ point: ScreenPixel }>): void;
  getInMapCrs(point: ScreenPixel, callback: Callback<MapPoint>): void;
  /** What each `get_…` operation of the object answers, or null where it throws. */
  dump(object: object): Record<string, unknown>;
  /** The same as JSON. */
  sdump(object: object): string;
  serialize(value: unknown): string;
  deserialize(json: string): unknown;
}
