import L from 'leaflet';
import { IconMarker, type Shape } from './shapes';

/** Which shape a finger means. The widget alone would take the uppermost one, and a polygon would swallow all below. */

/** Pixels from the middle of a point or a line within which a finger still means it. */
const reach = 15;

/** The lower, the more surely a shape is meant. Near ones add their distance, so that the nearest wins. */
const ranks = {
  icon: 0,
  direct: 1,
  nearPoint: 100,
  nearLine: 200,
  polygon: 300,
  missed: Number.POSITIVE_INFINITY,
};

function rankByDistance(distance: number, drawnReach: number, nearRank: number): number {
  if (distance <= drawnReach) return ranks.direct;
  return distance <= reach ? nearRank + distance : ranks.missed;
}

function rank(shape: Shape, map: L.Map, point: L.Point, { clientX: x, clientY: y }: MouseEvent): number {
  if (shape instanceof IconMarker) {
    const { left, top, right, bottom } = shape.image.getBoundingClientRect();
    if (x >= left && x <= right && y >= top && y <= bottom) return ranks.icon;
    return rankByDistance(Math.hypot(x - (left + right) / 2, y - (top + bottom) / 2), 0, ranks.nearPoint);
  }
  if (shape instanceof L.Polygon) {
    // The widget knows its holes and its edges as they are drawn, but does not publish the question.
    const drawn = shape as unknown as { _containsPoint(point: L.Point): boolean };
    return drawn._containsPoint(point) ? ranks.polygon : ranks.missed;
  }
  const halfStroke = shape.options.weight! / 2;
  if (shape instanceof L.CircleMarker) {
    const distance = map.latLngToLayerPoint(shape.getLatLng()).distanceTo(point);
    return rankByDistance(distance, shape.getRadius() + halfStroke, ranks.nearPoint);
  }
  const nearest: L.Point | null = shape.closestLayerPoint(point);
  return nearest === null
    ? ranks.missed
    : rankByDistance(nearest.distanceTo(point), halfStroke, ranks.nearLine);
}

/** The candidates come from the lowest up: of two that are meant alike, the upper one wins. */
export function pick<C extends { readonly shape: Shape }>(
  candidates: Iterable<C>,
  map: L.Map,
  event: MouseEvent,
): C | undefined {
  const point = map.mouseEventToLayerPoint(event);
  let best: C | undefined;
  let bestRank = ranks.polygon;
  for (const candidate of candidates) {
    const candidateRank = rank(candidate.shape, map, point, event);
    if (candidateRank <= bestRank) [best, bestRank] = [candidate, candidateRank];
  }
  return best;
}
