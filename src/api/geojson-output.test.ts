/*
 * Sends features through the GeoJSON output with a real transformer and a display CRS chosen by
 * each test. The tests cover the order of features and axes, places that a projection cannot hold,
 * and the independence of the copies.
 */
import { expect, test } from 'vitest';
import { CoordinatesTransformer, type CrsBase, EmptyGeometry, Feature, Point } from '../geo';
import { mapCrs } from '../geo/crs.fixture';
import { createGeoJsonOutput } from './geojson-output';

const outputIn = (displayCrs: CrsBase) =>
  createGeoJsonOutput({
    models: { coordinatesTransformer: new CoordinatesTransformer() },
    workspace: { currentCrsProvider: { getCurrentDisplayCrs: async () => displayCrs } as never },
  });

/**
 * Here a point is written as latitude, longitude, so [50, 10] has to leave as [10, 50].
 */
const northFirst = mapCrs('EPSG:4326');
const eastFirst = mapCrs('EPSG:3857');

test.each([
  [northFirst, [10, 50]],
  [eastFirst, [1113194.91, 6446275.84]],
])('features of any CRS leave in their order, the east first (%#)', async (displayCrs, place) => {
  const geometry = { type: 'Point', coordinates: place.map((value) => expect.closeTo(value, 1)) };
  // Two CRSs with an empty geometry between them: an output that answered group by group would
  // break this order.
  const features = await outputIn(displayCrs)([
    new Feature(new Point(northFirst, [50, 10]), { name: 'a' }, 7),
    new Feature(EmptyGeometry, {}, 'nowhere'),
    new Feature(new Point(eastFirst, [1113194.91, 6446275.84])),
  ]);
  expect(features).toStrictEqual([
    { type: 'Feature', id: '7', properties: { name: 'a' }, geometry },
    { type: 'Feature', id: 'nowhere', properties: {}, geometry: null },
    { type: 'Feature', id: null, properties: {}, geometry },
  ]);
});

test('a feature that has no place in the display CRS costs only its own geometry', async () => {
  const features = [new Point(northFirst, [0, 109]), new Point(northFirst, [52, 19])].map(
    (point) => new Feature(point),
  );
  // EPSG:2180 has its central meridian at 19° east, with 500 000 as its easting, which the second
  // point must get. The first lies on the equator 90° away from it, where the projection runs to
  // infinity.
  expect(await outputIn(mapCrs('EPSG:2180'))(features)).toMatchObject([
    { geometry: null },
    { geometry: { coordinates: [expect.closeTo(500_000), expect.any(Number)] } },
  ]);
});

test('a script cannot change the features of the map', async () => {
  const feature = new Feature(new Point(eastFirst, [1, 2]), { tags: ['a'] });
  const [copy] = await outputIn(eastFirst)([feature]);
  // One write goes into a nested list and one into the coordinates, so a shallow copy would fail
  // the test.
  (copy!.properties.tags as string[]).push('b');
  (copy!.geometry as { coordinates: number[] }).coordinates[0] = 9;
  expect(feature.getProperties()).toEqual({ tags: ['a'] });
  expect((feature.getGeometry() as Point).getCoords()).toEqual([1, 2]);
});
