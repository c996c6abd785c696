import L from 'leaflet';
import { type CrsBase, converterBetween, encloseBox, MapSpaceCRS, type Wgs84Box, wgs84 } from '../../geo';
import { getResolutionsForCRS } from '../zoom-levels';

/**
 * The coordinate system as the widget knows it. Its plane has the units of the CRS, x to the east and y to the north,
 * whatever the order of its axes.
 */
export interface WidgetCrs extends L.CRS {
  readonly code: string;
  readonly plane: MapSpaceCRS;
  /** From the plane to pixels. */
  readonly transformation: L.Transformation;
  /** Holds all of the ground for which the CRS is meant. */
  readonly extent: L.Bounds;
  /** Where the plane ends, for the two kinds of map that show the whole world in a rectangle. */
  readonly world: L.Bounds | undefined;
}

/** What has a number on the plane and on the earth is found after so many halvings, to some metres. */
const halvings = 24;
/** Of the extent's diagonal: a point that comes back further off is none of the projection. */
const roundTripTolerance = 0.001;
/** How far a flat map of the world reaches, in degrees. */
const lastLatitude = 85.05;

export function createWidgetCrs(crs: CrsBase): WidgetCrs {
  if (!(crs instanceof MapSpaceCRS)) throw new Error(`No map can be shown in ${crs.getCode()}`);
  const plane = crs.withAxes('enu');
  // Tiles of the web's common grid need the widget's own.
  const isMercator = crs.getCode() === 'EPSG:3857';
  const extent = findExtent(plane, isMercator);
  const base = isMercator ? L.CRS.EPSG3857 : createPlaneCrs(plane, extent);
  const world =
    isMercator || crs.getIsGeographic()
      ? L.bounds(base.project(L.latLng(-lastLatitude, -180)), base.project(L.latLng(lastLatitude, 180)))
      : undefined;
  return { ...base, plane, extent, world } as WidgetCrs;
}

function findExtent(plane: MapSpaceCRS, isMercator: boolean): L.Bounds {
  const { west, south, east: end, north } = plane.getWgs84BBox();
  // A box across the date line ends west of its beginning.
  const east = end < west ? end + 360 : end;
  // There the edges stay straight, which spares most maps the walk along them when they open.
  if (isMercator && east === end) {
    return L.bounds(
      [L.latLng(south, west), L.latLng(north, east)].map((corner) => L.CRS.EPSG3857.project(corner)),
    );
  }
  const box = encloseBox([west, south, east, north], wgs84('enu'), plane);
  if (box === undefined) throw new Error(`The projection of ${plane.getCode()} cannot show its own area`);
  return L.bounds([box[0], box[1]], [box[2], box[3]]);
}

export const crsOf = (map: L.Map): WidgetCrs => map.options.crs as WidgetCrs;

/** Pixels of the whole map at a zoom level. Unlike a way over degrees, this one is exact wherever the point lies. */
export const planeToPixel = (crs: WidgetCrs, point: L.Point, zoom: number): L.Point =>
  crs.transformation.transform(point, crs.scale(zoom));

export const pixelsToPlane = (crs: WidgetCrs, pixels: L.Bounds, zoom: number): L.Bounds =>
  L.bounds([pixels.min!, pixels.max!].map((pixel) => crs.transformation.untransform(pixel, crs.scale(zoom))));

export const planeToPixels = (crs: WidgetCrs, box: L.Bounds, zoom: number): L.Bounds =>
  L.bounds([box.min!, box.max!].map((point) => planeToPixel(crs, point, zoom)));

/**
 * Degrees that hold all that a map shows; nothing when that is no place on earth. The widget's own bounds know two
 * corners, between which the edges of a projected map bend outwards.
 */
export function encloseView(map: L.Map): Wgs84Box | undefined {
  const crs = crsOf(map);
  const { min, max } = pixelsToPlane(crs, map.getPixelBounds(), map.getZoom());
  const box = encloseBox([min!.x, min!.y, max!.x, max!.y], crs.plane, wgs84('enu'));
  if (box === undefined) return undefined;
  const [west, south, east, north] = box;
  return {
    west: Math.max(west, -180),
    south: Math.max(south, -90),
    east: Math.min(east, 180),
    north: Math.min(north, 90),
  };
}

/** A flat map of the world goes on beside it. What must be a place is held at the edge. */
export function holdInWorld({ code }: WidgetCrs, { lat, lng }: L.LatLng): L.LatLng {
  const pole = code === L.CRS.EPSG3857.code ? lastLatitude : 90;
  return L.latLng(Math.max(-pole, Math.min(lat, pole)), Math.max(-180, Math.min(lng, 180)));
}

function createPlaneCrs(plane: MapSpaceCRS, extent: L.Bounds): L.CRS {
  const scale = 1 / (L.CRS.Earth.scale(0) * getResolutionsForCRS(plane)[0]!);
  return {
    ...L.CRS.Earth,
    code: plane.getCode(),
    projection: createProjection(plane, extent),
    transformation: new L.Transformation(scale, 0, -scale, 0),
    infinite: true,
    wrapLng: undefined,
  } as unknown as L.CRS;
}

type Pair = readonly [x: number, y: number, height?: number];
type Conversion = (pair: Pair) => Pair | undefined;

const orNothing =
  (convert: (pair: Pair) => Pair): Conversion =>
  (pair) => {
    try {
      const converted = convert(pair);
      return Number.isFinite(converted[0] + converted[1]) ? converted : undefined;
    } catch {
      return undefined;
    }
  };

/**
 * Most projections know only a part of the earth and fill only a part of the plane. The widget breaks at a position
 * without a number, so what lies beyond counts as the last place on the way there that has one.
 */
function createProjection(plane: MapSpaceCRS, extent: L.Bounds): L.Projection {
  const forward = orNothing(converterBetween(wgs84('enu'), plane));
  const uncheckedInverse = orNothing(converterBetween(plane, wgs84('enu')));
  const tolerance = extent.min!.distanceTo(extent.max!) * roundTripTolerance;
  const inverse: Conversion = (point) => {
    const place = uncheckedInverse(point);
    const back = place && forward(place);
    return back && Math.hypot(back[0] - point[0], back[1] - point[1]) < tolerance ? place : undefined;
  };
  const { x, y } = extent.getCenter();
  const middle = uncheckedInverse([x, y]) ?? [0, 0];
  return {
    bounds: extent,
    project({ lat, lng }) {
      const [east, north] = forward([lng, lat]) ?? approach(forward, [lng, lat], middle, [x, y]);
      return new L.Point(east, north);
    },
    unproject(point) {
      const pair = [L.point(point).x, L.point(point).y] as const;
      const [longitude, latitude] = inverse(pair) ?? approach(inverse, pair, [x, y], middle);
      return new L.LatLng(latitude, longitude);
    },
  };
}

/** The conversion of the last pair that has one, on the way from a known start to a goal that has none. */
function approach(convert: Conversion, goal: Pair, start: Pair, convertedStart: Pair): Pair {
  let [near, far, last] = [start, goal, convertedStart];
  for (let step = 0; step < halvings; step++) {
    const half = [(near[0] + far[0]) / 2, (near[1] + far[1]) / 2] as const;
    const converted = convert(half);
    if (converted === undefined) far = half;
    else [near, last] = [half, converted];
  }
  return last;
}
