import { isObject } from '../kernel/checks';
import type { AxisOrder, Position } from './axes';
import { type CrsBase, wgs84 } from './crs';
import { GeometryHelper } from './geometry-helper';

/** Anything located in a coordinate system. */
export abstract class GeoData {
  abstract getFormat(): string;
  abstract getCRS(): CrsBase;
  abstract getValue(): unknown;
}

/** The shape of each kind's coordinates. Positions stand in the axis order of the geometry's CRS. */
export interface CoordinatesOf {
  Point: Position;
  MultiPoint: readonly Position[];
  LineString: readonly Position[];
  MultiLineString: readonly (readonly Position[])[];
  Polygon: readonly (readonly Position[])[];
  MultiPolygon: readonly (readonly (readonly Position[])[])[];
}
export type CoordsType = keyof CoordinatesOf;
export type GeometryType = CoordsType | 'GeometryCollection' | 'BoundingBox' | 'Empty';

/** An immutable geometry. Copies with other coordinates are made by the builders. */
export abstract class Geometry extends GeoData {
  constructor(private readonly crs: CrsBase) {
    super();
    if (!isObject(crs)) throw new Error('CRS not provided or not a CRS instance.');
  }

  abstract getType(): GeometryType;

  getFormat(): 'internal' {
    return 'internal';
  }

  getCRS(): CrsBase {
    return this.crs;
  }

  getValue(): this {
    return this;
  }
}

function checkThat(isValid: boolean, what: string): void {
  if (!isValid) throw new Error(`InvalidParameter: ${what} is invalid`);
}

/** The base of a kind that keeps the coordinate list it is given. */
function coordsGeometry<T extends CoordsType>(type: T, isValid: (coordinates: unknown) => boolean) {
  return class extends Geometry {
    private readonly coordinates: CoordinatesOf[T];

    constructor(crs: CrsBase, coordinates: CoordinatesOf[T]) {
      checkThat(isValid(coordinates), type);
      super(crs);
      this.coordinates = coordinates;
    }

    getType(): T {
      return type;
    }

    getCoords(): CoordinatesOf[T] {
      return this.coordinates;
    }
  };
}

export class MultiPoint extends coordsGeometry('MultiPoint', GeometryHelper.isValidMultiPoint) {}
export class LineString extends coordsGeometry('LineString', GeometryHelper.isValidLineString) {}
export class MultiLineString extends coordsGeometry(
  'MultiLineString',
  GeometryHelper.isValidMultiLineString,
) {}
/** The first ring is the outer one, the others are holes. */
export class Polygon extends coordsGeometry('Polygon', GeometryHelper.isValidPolygon) {}
export class MultiPolygon extends coordsGeometry('MultiPolygon', GeometryHelper.isValidMultiPolygon) {}

export class Point extends Geometry {
  private readonly position: Position;

  constructor(crs: CrsBase, position: Position) {
    checkThat(GeometryHelper.isValidPosition(position), 'Position');
    super(crs);
    this.position = [...position];
  }

  getType(): 'Point' {
    return 'Point';
  }

  /** A new list each time, which the caller may change. */
  getCoords(): [...Position] {
    return [...this.position];
  }
}

/** The kinds that are made of a CRS and coordinates, by the name of their type. */
export const geometryKinds = { Point, MultiPoint, LineString, MultiLineString, Polygon, MultiPolygon };

/** Geometries of one CRS, collections among them. */
export class GeometryCollection extends Geometry {
  constructor(private readonly geometries: readonly Geometry[]) {
    checkThat(GeometryHelper.isValidGeometryCollection(geometries), 'GeometryCollection');
    super(geometries[0]!.getCRS());
  }

  getType(): 'GeometryCollection' {
    return 'GeometryCollection';
  }

  getGeometries(): readonly Geometry[] {
    return this.geometries;
  }
}

/** Smallest first coordinate, smallest second, largest first, largest second, in the axis order of a CRS. */
export type Box = readonly [minX: number, minY: number, maxX: number, maxY: number];

/** The same box for another order of east and north. */
export const reorderBox = (box: Box, from: AxisOrder, to: AxisOrder): Box =>
  from.startsWith('e') === to.startsWith('e') ? box : [box[1], box[0], box[3], box[2]];

export class BoundingBox extends Geometry {
  constructor(
    crs: CrsBase,
    private readonly box: Box,
  ) {
    if (!isObject(crs)) throw new Error('InvalidArgument: crs must be an object');
    if (!GeometryHelper.isValidBoundingBoxCoordinates(box)) {
      throw new Error('InvalidArgument: Bounding box coordinates must be an array with a numerical values');
    }
    super(crs);
  }

  getType(): 'BoundingBox' {
    return 'BoundingBox';
  }

  getCoords(): Box {
    return this.box;
  }
}

class NoGeometry extends Geometry {
  getType(): 'Empty' {
    return 'Empty';
  }

  getCoords(): readonly [] {
    return [];
  }
}

/** Stands for a missing geometry. There is one for the whole system, recognised by identity. */
export const EmptyGeometry = new NoGeometry(wgs84('neu'));
