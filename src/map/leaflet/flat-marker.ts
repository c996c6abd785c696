import L from 'leaflet';

/** The widget's marker, as far as its placing goes. */
interface Placing {
  readonly _icon?: HTMLElement | null;
  readonly _shadow?: HTMLElement | null;
  _setPos(this: L.Marker, point: L.Point): void;
}

const { _setPos: place } = L.Marker.prototype as unknown as Placing;

/**
 * A marker of which there may be thousands. The widget shifts its own in three dimensions, for which a browser gives
 * each a graphics layer of its own, and then spends seconds on every frame.
 */
export class FlatMarker extends L.Marker {
  _setPos(point: L.Point): void {
    place.call(this, point);
    const { _icon: icon, _shadow: shadow } = this as unknown as Placing;
    for (const element of [icon, shadow]) {
      if (element) element.style.transform = `translate(${point.x}px, ${point.y}px)`;
    }
  }
}
