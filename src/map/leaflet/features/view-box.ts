import type L from 'leaflet';
import {
  AxisOrderMapperCreator,
  type Box,
  type CrsBase,
  EmptyGeometry,
  encloseBox,
  type Wgs84Box,
} from '../../../geo';

const clamp = (degrees: number, limit: number): number => Math.max(-limit, Math.min(degrees, limit));

/**
 * Degrees that hold all that a map shows. The widget's own bounds know two corners, between which the edges of a
 * projected map bend outwards.
 */
export function encloseView(map: L.Map, displayCrs: CrsBase): Wgs84Box | undefined {
  const widgetCrs = map.options.crs as L.CRS & { readonly transformation: L.Transformation };
  const pixels = map.getPixelBounds();
  const [lower, upper] = [pixels.getBottomLeft(), pixels.getTopRight()].map((pixel) => {
    const { x, y } = widgetCrs.transformation.untransform(pixel, widgetCrs.scale(map.getZoom()));
    return AxisOrderMapperCreator('enu', displayCrs.getAxes())([x, y]);
  });
  const view: Box = [lower![0], lower![1], upper![0], upper![1]];
  const box = encloseBox(view, displayCrs, EmptyGeometry.getCRS());
  return (
    box && {
      south: clamp(box[0], 90),
      west: clamp(box[1], 180),
      north: clamp(box[2], 90),
      east: clamp(box[3], 180),
    }
  );
}
