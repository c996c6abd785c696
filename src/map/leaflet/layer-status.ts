import type L from 'leaflet';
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
