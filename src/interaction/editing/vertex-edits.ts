import { type CoordinatesOf, type Geometry, geometryFactory, type Position } from '../../geo';
import type { Line } from '../../geo/coordinates';

/**
 * Edits as pure functions from geometry to geometry. They concern one run of vertices: a polygon's outer ring, the
 * first of several lines. All else stays, and so does every position that an edit does not touch, as the same object.
 */

export type EditableType = 'Point' | 'LineString' | 'MultiLineString' | 'Polygon';

export interface EditableGeometry<T extends EditableType = EditableType> extends Geometry {
  getType(): T;
  getCoords(): CoordinatesOf[T];
}

interface Kind<Coordinates> {
  readonly fewestVertices: number;
  read(coordinates: Coordinates): Line;
  write(vertices: Line, coordinates: Coordinates): Coordinates;
}

const kinds: { readonly [T in EditableType]: Kind<CoordinatesOf[T]> } = {
  Point: { fewestVertices: 1, read: (position) => [position], write: ([position]) => position! },
  LineString: { fewestVertices: 2, read: (line) => line, write: (line) => line },
  MultiLineString: {
    fewestVertices: 2,
    read: ([first]) => first!,
    write: (first, [, ...further]) => [first, ...further],
  },
  Polygon: {
    fewestVertices: 3,
    read: ([outer = []]) => outer.slice(0, -1),
    write: (corners, [, ...holes]) => [[...corners, corners[0]!], ...holes],
  },
};

export const editableTypes = Object.keys(kinds) as EditableType[];

export const isRing = (geometry: EditableGeometry): boolean => geometry.getType() === 'Polygon';

/** A ring's are without the position that closes it. */
export const verticesOf = <T extends EditableType>(geometry: EditableGeometry<T>): Line =>
  kinds[geometry.getType()].read(geometry.getCoords());

function withVertices<T extends EditableType>(geometry: EditableGeometry<T>, vertices: Line) {
  const type = geometry.getType();
  const coordinates = kinds[type].write(vertices, geometry.getCoords());
  return geometryFactory.create({ type }, geometry.getCRS(), coordinates) as EditableGeometry<T>;
}

/** In the units of the CRS, heights included; nothing geodesic. */
export const midpointOf = (from: Position, to: Position): Position =>
  from.map((value, axis) => (value! + (to[axis] ?? value!)) / 2) as unknown as Position;

export const moveVertex = (geometry: EditableGeometry, index: number, position: Position) =>
  withVertices(
    geometry,
    verticesOf(geometry).map((vertex, at) => (at === index ? position : vertex)),
  );

/** The new vertex lies halfway along the side that begins at the index, and gets the next index. */
export function insertVertex(geometry: EditableGeometry, index: number) {
  const vertices = [...verticesOf(geometry)];
  vertices.splice(index + 1, 0, midpointOf(vertices[index]!, vertices[(index + 1) % vertices.length]!));
  return withVertices(geometry, vertices);
}

export const canRemoveVertex = (geometry: EditableGeometry): boolean =>
  verticesOf(geometry).length > kinds[geometry.getType()].fewestVertices;

/** A ring begins at the following vertex from then on. */
export function removeVertex(geometry: EditableGeometry, index: number) {
  const vertices = verticesOf(geometry);
  const [before, after] = [vertices.slice(0, index), vertices.slice(index + 1)];
  return withVertices(geometry, isRing(geometry) ? [...after, ...before] : [...before, ...after]);
}
