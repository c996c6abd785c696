import L from 'leaflet';

const { _redraw: redraw } = L.Canvas.prototype as unknown as { _redraw(): void };

/** The one canvas of all shapes of a map. A second one would swallow the taps for the first. */
export class ShapeCanvas extends L.Canvas {
  /** The widget loses track of a frame that it has asked for, and would draw it after the map has gone. */
  protected _redraw(): void {
    if (this._map) redraw.call(this);
  }
}
