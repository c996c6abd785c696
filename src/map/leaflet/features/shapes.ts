/*
 * Turns a feature into Leaflet shapes and lets shapes already on the map take over the places and
 * look of newer ones. A geometry is first split into parts, the positions of each part are
 * converted to latitude and longitude, and the look then decides between a picture and a circle
 * for a point. A caller checks with areAlike before it uses copyShape, which relies on both lists
 * matching in kind.
 */
import type { LineString } from 'geojson';
import L from 'leaflet';
import { type Feature, type Geometry, GeometryCollection, type Position } from '../../../geo';
import type { CoordsGeometry } from '../../../geo/builders';
import { isPosition, type Line, type Structure } from '../../../geo/coordinates';
import { checkThat } from '../../../kernel/checks';
import { FlatMarker } from '../flat-marker';
import type { IconLook, Look } from './looks';

/** The widget's shapes for one feature. */

/** A point as a picture. A change of look touches only the picture, so that a finger that drags it keeps its hold. */
export class IconMarker extends FlatMarker {
  readonly image: HTMLImageElement;

  /**
   * The icon has no size of its own, as setLook places and sizes the picture. The same element
   * stays in the icon, so later changes of its style show at once.
   */
  constructor(position: L.LatLngExpression, draggable: boolean) {
    const image = Object.assign(document.createElement('img'), { alt: '', draggable: false });
    const icon = L.divIcon({ html: image, className: 'feature-icon', iconSize: [0, 0] });
    super(position, { icon, draggable, interactive: draggable, bubblingMouseEvents: true, keyboard: false });
    this.image = image;
  }

  setLook({ address, size, anchor, rotationAngle, rotationOrigin }: IconLook, opacity: number): this {
    // The attribute holds the address as it was written, while the property gives it resolved, so
    // a relative address would look changed each time and load again.
    if (this.image.getAttribute('src') !== address) this.image.src = address;
    // The anchor is the picture's point that lies on the place: [12, 41] shifts it 12 pixels left
    // and 41 up.
    Object.assign(this.image.style, {
      width: size ? `${size[0]}px` : '',
      height: size ? `${size[1]}px` : '',
      left: `${-anchor[0]}px`,
      top: `${-anchor[1]}px`,
      transform: rotationAngle === 0 ? '' : `rotate(${rotationAngle}deg)`,
      transformOrigin: rotationOrigin,
    });
    return this.setOpacity(opacity);
  }

  /** Asks again for a picture that has failed. Without it, nothing shows of the point. */
  retry(): void {
    const { image } = this;
    // Complete with no width means failed; a picture still loading is left alone. Setting the same
    // address again starts a new load.
    if (image.complete && image.naturalWidth === 0) image.setAttribute('src', image.getAttribute('src')!);
  }
}

export type Shape = IconMarker | L.CircleMarker | L.Polyline | L.Polygon;

/** What one shape shows of a geometry. */
interface Part {
  readonly kind: 'point' | 'line' | 'polygon';
  readonly coordinates: Structure;
}

const partKinds: Readonly<Record<string, Part['kind']>> = {
  Point: 'point',
  LineString: 'line',
  MultiLineString: 'line',
  Polygon: 'polygon',
  MultiPolygon: 'polygon',
};

/**
 * A collection is flattened at any depth. Two points in a multi-point give two parts, but two
 * polygons in a multi-polygon give one, since one widget polygon can hold both.
 */
function partsOf(geometry: Geometry): Part[] {
  if (geometry instanceof GeometryCollection) return geometry.getGeometries().flatMap(partsOf);
  const type = geometry.getType();
  const coordinates = (geometry as CoordsGeometry).getCoords();
  if (type === 'MultiPoint') {
    return (coordinates as readonly Position[]).map((position) => ({ kind: 'point', coordinates: position }));
  }
  const kind = partKinds[type];
  return kind === undefined || coordinates.length === 0 ? [] : [{ kind, coordinates }];
}

export const isDraggable = (feature: Feature): boolean => feature.getProperties().draggable === true;

/** To degrees with the latitude first. */
export type PlaceConverter = (position: Position) => Position;

function toLatLng(position: Position, convert: PlaceConverter): L.LatLng {
  const place = convert(position);
  return new L.LatLng(place[0], place[1]);
}

/**
 * The depth of nesting is kept, and the first member stands for its siblings: a polygon with one
 * ring becomes a list holding one list of places.
 */
function toLatLngs(coordinates: Structure, convert: PlaceConverter): unknown {
  if (isPosition(coordinates)) return toLatLng(coordinates, convert);
  return isPosition(coordinates[0])
    ? (coordinates as Line).map((position) => toLatLng(position, convert))
    : coordinates.map((part) => toLatLngs(part, convert));
}

function createShape(
  { kind, coordinates }: Part,
  feature: Feature,
  { path, icon }: Look,
  convert: PlaceConverter,
): Shape {
  const positions = toLatLngs(coordinates, convert) as never;
  if (kind === 'point' && icon)
    return new IconMarker(positions, isDraggable(feature)).setLook(icon, path.opacity);
  // Reached by each part that has no picture, so a draggable feature with a line among its parts
  // fails as a whole.
  checkThat(!isDraggable(feature), 'map2dFeature is invalid. Only markers support dragging');
  if (kind === 'point') return new L.CircleMarker(positions, path);
  return kind === 'line' ? L.polyline<LineString>(positions, path) : new L.Polygon(positions, path);
}

export function createShapes(feature: Feature, look: Look, convert: PlaceConverter): Shape[] {
  const parts = partsOf(feature.getGeometry());
  checkThat(parts.length > 0, 'feature must have a geometry');
  return parts.map((part) => createShape(part, feature, look, convert));
}

export const isPointShape = (shape: Shape): shape is IconMarker | L.CircleMarker =>
  !(shape instanceof L.Polyline);

/** Whether shapes that are on the map can take the places and the look of others, instead of making room for them. */
export const areAlike = (shapes: readonly Shape[], others: readonly Shape[]): boolean =>
  shapes.length === others.length &&
  shapes.every((shape, at) => {
    const other = others[at]!;
    if (shape instanceof IconMarker && other instanceof IconMarker) {
      return shape.options.draggable === other.options.draggable;
    }
    // Compares constructors because a polygon is also an instance of L.Polyline and would pass for
    // a line.
    return shape.constructor === other.constructor;
  });

/** Makes a shape the same as another of its kind. */
export function copyShape(shape: Shape, other: Shape, { path, icon }: Look): void {
  if (isPointShape(shape)) shape.setLatLng((other as typeof shape).getLatLng());
  else shape.setLatLngs((other as typeof shape).getLatLngs());
  // A marker of this kind is made only from a look with an icon, so the look given here must have
  // one too.
  if (shape instanceof IconMarker) shape.setLook(icon!, path.opacity);
  else shape.setStyle(path);
}
