import type L from 'leaflet';
import { type CrsBase, encloseBox, type Wgs84Box, wgs84 } from '../../../geo';
import { boxOf, planeOf } from '../layers/placement';
import { crsOf, pixelsToPlane } from '../widget-crs';

const clamp = (degrees: number, limit: number): number => Math.max(-limit, Math.min(degrees, limit));

/**
 * Degrees that hold all that a map shows. The widget's own bounds know two corners, between which the edges of a
 * projected map bend outwards.
 */
export function encloseView(map: L.Map, displayCrs: CrsBase): Wgs84Box | undefined {
  const view = boxOf(pixelsToPlane(crsOf(map), map.getPixelBounds(), map.getZoom()));
  const box = encloseBox(view, planeOf(displayCrs), wgs84('neu'));
  return (
    box && {
      south: clamp(box[0], 90),
      west: clamp(box[1], 180),
      north: clamp(box[2], 90),
      east: clamp(box[3], 180),
    }
  );
}
