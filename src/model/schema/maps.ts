/*
 * Describes coordinate systems, camera positions, map compositions and the workspaces that bring
 * them together. Compositions and workspaces name other records by plain texts, and the schema
 * does not check that such a record exists.
 */
import { between, boolean, choice, closed, integer, listOf, number, pairOf, ref, text } from './authoring';

/**
 * Limits are inclusive: a latitude of 90 and a ratio of 0 both pass. That north lies above south
 * is not checked.
 */
export const crs = closed({
  id: text,
  name: text,
  code: text,
  // Directions: 0 north, 1 east, 2 south.
  axes: pairOf(closed({ direction: { ...integer, minimum: 0, maximum: 4 }, label: text })),
  wGS84BBox: closed({
    north: between(-90, 90),
    south: between(-90, 90),
    east: between(-180, 180),
    west: between(-180, 180),
  }),
  proj4Config: text,
  isGeographic: boolean,
  unit: closed({ name: choice('DMSH', 'metre'), fromMetersRatio: { ...number, minimum: 0 } }),
});

export const crsCode = closed({ base: text, fixedAxes: choice('enu', 'neu') });

export const geoPosition = closed({
  type: choice('point'),
  crsCode: ref({ crsCode }),
  coords: pairOf(number),
});

/**
 * Names its coordinate system by a text, whereas geoPosition holds a crsCode record.
 */
export const bboxCorner = closed({ type: choice('point'), crs: text, coordinates: pairOf(number) });

export const bbox = closed({
  envelope: closed({ lowerCorner: ref({ bboxCorner }), upperCorner: ref({ bboxCorner }) }),
});

export const cameraPosition = closed(
  {
    id: text,
    name: text,
    displayCRS: text,
    geoPosition: ref({ geoPosition }),
    pitch: number,
    roll: number,
    yaw: number,
    height: number,
  },
  { bbox: ref({ bbox }), animationTime: number },
);

export const mapComposition = closed(
  { id: text, name: text, legend: text, cameraPosition: text },
  { iconUrl: text, search: text },
);

/**
 * Closed, so main is the one key admitted: an activeLegends with a member called second is
 * refused.
 */
const idOfMain = closed({ main: text });

export const workspace = closed(
  {
    id: text,
    name: text,
    legends: listOf(text),
    cameraPositions: listOf(text),
    mapCompositions: listOf(text),
    activeLegends: idOfMain,
    activeCameraPositions: idOfMain,
  },
  { searchables: listOf(text), activeSearches: closed({ main: listOf(text) }) },
);
