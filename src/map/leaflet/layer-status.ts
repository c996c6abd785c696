import type L from 'leaflet';
import type { EastNorthBox } from '../map-adapter';
import type { LayerFailure, LayerLoadListener } from '../map-widget';

/** How a layer on the map speaks to the legend: beside the widget's own "loading" and "load", by these two. */

/** Marks the layer's entries in the legend, writes to the log, and ends the loading. Saying it again does no harm. */
export const tellFailure = (layer: L.Layer, failure: LayerFailure): void =>
  void layer.fire('failure', failure);

/** Takes the mark away, if there is one: a layer may say so after every success. */
export const tellRecovery = (layer: L.Layer): void => void layer.fire('recovery');

export const handlersOf = (listener: LayerLoadListener): L.LeafletEventHandlerFnMap =>
  ({
    loading: listener.onLoading,
    load: listener.onLoad,
    error: listener.onLoad,
    failure: listener.onFailure,
    recovery: listener.onRecovery,
  }) as L.LeafletEventHandlerFnMap;

/** The map fires this when the network is back. */
export const retryEvent = 'retry';

/** Milliseconds before what has failed is asked for again: twice as many each time, until it has come. */
export const firstPause = 5000;
export const nextPause = (pause: number): number => Math.min(2 * pause, 60_000);

/**
 * Whether a request is still worth its wait after a pan. Were each to end the one before it, a slow service would never
 * arrive on a map that follows the user.
 */
export function coversMostOf(asked: EastNorthBox, view: EastNorthBox): boolean {
  const shareAlong = (low: 0 | 1, high: 2 | 3): number =>
    Math.max(0, Math.min(asked[high], view[high]) - Math.max(asked[low], view[low])) /
    (view[high] - view[low]);
  return shareAlong(0, 2) * shareAlong(1, 3) > 0.5;
}
