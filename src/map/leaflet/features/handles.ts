import type L from 'leaflet';
import { type CrsBase, type Feature, Point } from '../../../geo';
import { IconMarker, isDraggable, type PlaceConverter } from './shapes';

/** Handles are draggable points. Each is an element of the page, and a geometry that is edited may have thousands. */

/** How far beyond the view handles have elements, of its width and height. */
const margin = 0.1;
/** More than these lie on top of each other, and the widget needs many seconds for some thousands. */
const mostHandles = 500;
/** Pixels from a handle to the edge of its target: see features.css. */
const reach = 22;

export const isHandle = (feature: Feature): boolean =>
  isDraggable(feature) && feature.getGeometry() instanceof Point;

/** Those that shall have an element: the ones in view, evenly thinned out while the map is too far out for them. */
export function chooseHandles(
  handles: readonly Feature[],
  map: L.Map | undefined,
  converterFor: (crs: CrsBase) => PlaceConverter,
): Set<Feature> {
  if (map === undefined || handles.length === 0) return new Set();
  const view = map.getPixelBounds().pad(margin);
  const inView = handles.filter((handle) => {
    try {
      const [latitude, longitude] = converterFor(handle.getCRS())(
        (handle.getGeometry() as Point).getCoords(),
      );
      return view.contains(map.project([latitude, longitude]));
    } catch {
      // Whoever tries to draw it tells what is wrong with it.
      return true;
    }
  });
  // An odd step, since vertices and midpoints take turns.
  const step = Math.ceil(inView.length / mostHandles) | 1;
  return new Set(inView.filter((_handle, at) => at % step === 0));
}

/** The widget's dragging, as far as its beginning goes. Of several that begin at once, the first one counts. */
interface Grip {
  readonly _draggable: { _onDown(event: Event): void };
}

/**
 * The targets of handles cover each other. Whichever lies on top, the nearest handle takes the finger. The one on top
 * may be a tall pin, held by its head: none that is out of reach takes the finger from it.
 */
export function giveToNearest(handle: IconMarker, map: L.Map): void {
  const give = (event: Event): void => {
    const finger = map.mouseEventToLayerPoint(((event as TouchEvent).touches?.[0] ?? event) as MouseEvent);
    const distanceOf = (each: L.Marker) => map.latLngToLayerPoint(each.getLatLng()).distanceTo(finger);
    const handles: IconMarker[] = [];
    map.eachLayer((layer) => {
      if (!(layer instanceof IconMarker && layer.dragging?.enabled())) return;
      if (layer === handle || distanceOf(layer) <= reach) handles.push(layer);
    });
    // On one spot, the older one: a midpoint is younger than its vertex.
    const nearest = handles.reduce((best, each) => (distanceOf(each) < distanceOf(best) ? each : best));
    (nearest.dragging as unknown as Grip)._draggable._onDown(event);
  };
  for (const type of ['touchstart', 'mousedown']) {
    handle.getElement()!.addEventListener(type, give, { capture: true, passive: true });
  }
}
