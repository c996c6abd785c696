import type { Callback } from './answers';
import type { GeoJson, GeoJsonFeature, GeoJsonGeometry } from './geojson';

/**
 * Markers outside the legend. Calls take effect in their order. There are no errbacks: a wrong icon or visibility is
 * thrown, and any other failure goes to the console.
 */
export interface MapPinApi {
  /** It also shows the pins that were hidden. */
  add(config: PinConfig, callback?: Callback | null): void;
  setVisibility(config: boolean | { visibility: boolean }, callback?: Callback | null): void;
  /** Removes the pins that were added with that `featureClassId`, or else all. */
  clear(config?: { featureClassId?: unknown } | null, callback?: Callback | null): void;
}

export interface PinConfig {
  /** In degrees, the longitude first; also as JSON text. Each geometry gets a pin in the middle of its box. */
  geojson?: GeoJson | string | null;
  /** Without `geojson`: the first coordinate in the display CRS, which in some is the north. */
  x?: number;
  y?: number;
  /** The default marker unless given. */
  icon?: PinIconConfig | null;
  /** Without any, taps pass through the pins. */
  actions?: { clicked?: PinAction | null; over?: PinAction | null; out?: PinAction | null } | null;
  /** Any value by which `clear` shall know these pins. */
  featureClassId?: unknown;
}

/** A label with `html`, else a picture, which needs `url` and `size`. All lengths are pixels. */
export interface PinIconConfig {
  /** All that could run is taken out. It may reach beyond `size`. */
  html?: string | null;
  url?: string | null;
  size?: [width: number, height: number] | null;
  /** The point that stands on the place, from the upper left corner. */
  anchor: [x: number, y: number];
  className?: string | null;
  /** It needs its size and anchor too. */
  shadowUrl?: string | null;
  shadowSize?: [width: number, height: number] | null;
  shadowAnchor?: [x: number, y: number] | null;
}

/** The feature or the bare geometry that was given, with the pin's point as its geometry. */
export type PinGeoJson = GeoJsonFeature | GeoJsonGeometry;

export type PinAction = (this: MarkerApi, marker: MarkerApi, geoJson: PinGeoJson) => unknown;

export interface MarkerApi {
  setIcon(icon: Partial<PinIconConfig>): void;
  getFeature(): { getGeoJSON(): PinGeoJson; get_geoJSON(): PinGeoJson; center(): void };
  /** Moves the map to the pin, at the same height. */
  center(): void;
  /** The same as `center`. */
  zoom(): void;
  remove(): void;
  /** There is none while the pin is hidden. */
  getElement(): HTMLElement | undefined;
}
