/*
 * Loads picks into a real model handle and checks the box that the zoom controller gives to the
 * camera. The view is always 400 by 800 pixels, of which the upper half is where the feature
 * should appear. Each pick returns the box of its own camera move, or undefined if the camera
 * stayed.
 */
import { expect, it, vi } from 'vitest';
import {
  type Box,
  CoordinatesTransformer,
  EmptyGeometry,
  Feature,
  type Geometry,
  GeometryCollection,
  LineString,
  MultiPoint,
  Point,
} from '../../geo';
import { mapCrs } from '../../geo/crs.fixture';
import { ActiveModelHandle } from '../../kernel/handles';
import { Lifetime } from '../../kernel/lifetime';
import { type PickedFeatures, SelectedFeaturesZoomController } from './zoom-to-feature';

function setUp(displayCrs = 'EPSG:3857', minHeight = 800, coveredTop = 0) {
  const handle = new ActiveModelHandle<PickedFeatures>();
  const setCameraPosition = vi.fn();
  const mapadapter = {
    getDisplayCRSEnu: async () => mapCrs(displayCrs, 'enu'),
    getSize: async () => ({ x: 400, y: 800 }),
  };
  SelectedFeaturesZoomController(handle, {
    models: { coordinatesTransformer: new CoordinatesTransformer() },
    workspace: { activeCameraPositionHandleMain: { setCameraPosition } },
    map: { getContext: async () => ({ mapadapter, minHeight }) },
    getCoveredTop: () => coveredTop,
    lifetime: new Lifetime(),
  });
  const pick = async (...geometries: Geometry[]): Promise<Box | undefined> => {
    // Without this, a pick that moves nothing would return the box of the pick before.
    setCameraPosition.mockClear();
    await handle.loadModel({ getFeatureCollection: async () => geometries.map((each) => new Feature(each)) });
    return setCameraPosition.mock.lastCall?.[0].bbox;
  };
  return { pick, handle };
}

const mercator = mapCrs('EPSG:3857');
const point = (x: number, y: number) => new Point(mercator, [x, y]);
const line = (x: number, y: number) => new LineString(mercator, [point(0, 0).getCoords(), [x, y]]);

// The wide line needs 8000 m on 80% of 400 pixels, which is 25 m a pixel and a view of 10,000 by
// 20,000 m. Below the bar 250 pixels of the upper half are free, with their middle 275 pixels from
// the top, so the top is at 275 * 25 = 6875. The tall line needs 4000 m on 200 pixels, so 20 m a
// pixel.
it.each<[string, Geometry, Box]>([
  ['a wide line', line(8000, 0), [-1000, -13_125, 9000, 6875]],
  ['a tall line', line(0, 4000), [-4000, -8500, 4000, 7500]],
  ['a collection', new GeometryCollection([point(0, 4000), line(0, 10)]), [-4000, -8500, 4000, 7500]],
])('frames %s, the first of a pick, between the bar and the middle', async (_name, geometry, box) => {
  // The second geometry is far away and must not widen the box.
  expect(await setUp('EPSG:3857', 800, 150).pick(geometry, point(1e6, 1e6))).toEqual(box);
});

// At 800 m the controller's own minimum of 1500 m decides, at 50,000 m the map's.
it.each([
  [800, 1911],
  [50_000, 61_151],
])('keeps a point clear of the panel where the camera stays above %i m', async (minHeight, viewHeight) => {
  const [, south, , north] = (await setUp('EPSG:3857', minHeight).pick(new MultiPoint(mercator, [[0, 0]])))!;
  expect(north - south).toBeCloseTo(viewHeight, 0);
  // Without a bar, the middle of the upper half is a quarter of the view below its top.
  expect(north / (north - south)).toBe(0.25);
});

it('makes room to the south also where the north comes first', async () => {
  const [west, south, east, north] = (await setUp('EPSG:4326').pick(
    new Point(mapCrs('EPSG:4326'), [52, 19]),
  ))!;
  // The box is always east first, so 19 lies between the first and third numbers although the
  // point has its latitude first.
  expect((west + east) / 2).toBeCloseTo(19, 9);
  expect((north - 52) / (north - south)).toBeCloseTo(0.25, 6);
});

it('stays where it is for a pick without a place, and goes on after one that fails', async () => {
  const { pick, handle } = setUp();
  // Neither a pick without features nor an empty geometry has an extent to frame.
  expect([await pick(), await pick(EmptyGeometry)]).toEqual([undefined, undefined]);
  // The failure must not reject here, nor block the next pick, which waits for this one to end.
  await handle.loadModel({ getFeatureCollection: () => Promise.reject(new Error('Unreadable')) });
  expect(await pick(point(0, 0))).toBeDefined();
});

it('stays where it is for a pick beyond the area of a national grid', async () => {
  const { pick } = setUp('EPSG:2180');
  expect(await pick(new Point(mapCrs('EPSG:4326'), [-33.9, 151.2]))).toBeUndefined();
  // The projection puts these ends on opposite sides of its area.
  expect(
    await pick(
      new LineString(mapCrs('EPSG:4326'), [
        [5, 60],
        [-5, 150],
        [5, 170],
        [5, -60],
      ]),
    ),
  ).toBeUndefined();
  // The same controller still frames a point inside the grid after the two refusals.
  expect(await pick(new Point(mapCrs('EPSG:4326'), [52, 19]))).toBeDefined();
});
