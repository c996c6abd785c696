/*
 * Runs the UTM helper over assets held in memory: the fixture's systems plus zones 1 to 60 of both
 * hemispheres. Points lead to zones, zone texts lead back to the very same system object, and bad
 * input is refused.
 */
import { expect, test } from 'vitest';
import { createGeo } from './compose';
import { crsAssets, mapCrs } from './crs.fixture';
import { Point } from './geometry';

/**
 * Zone 33 south becomes EPSG:32733 with a name that ends in "33S". The helper reads the zone from
 * that ending, so the names matter as much as the codes.
 */
const zones = Array.from({ length: 60 }, (_, index) => index + 1).flatMap((zone) =>
  [false, true].map((isSouth) => ({
    ...crsAssets[1]!,
    code: `EPSG:${(isSouth ? 32700 : 32600) + zone}`,
    name: `WGS 84 / UTM zone ${zone}${isSouth ? 'S' : 'N'}`,
    proj4Config: `+proj=utm +zone=${zone} ${isSouth ? '+south ' : ''}+datum=WGS84 +units=m`,
  })),
);
const { utmHelper } = createGeo({
  assetsRepository: {
    findAssets: async (_category, holds) => [...crsAssets, ...zones].filter((asset) => holds({ ...asset })),
  },
});
const at = (latitude: number, longitude: number) => new Point(mapCrs('EPSG:4326'), [latitude, longitude]);

// The edges: longitude 180 would count as zone 61 and is held at 60, -180 opens zone 1, and
// latitude 0 counts as north.
test.each([
  [48, 9.5, '32N'],
  [0, 0, '31N'],
  [-0.2, -0.1, '30S'],
  [-33.9, 18.4, '34S'],
  [90, -180, ' 1N'],
  [10, 180, '60N'],
])('latitude %d and longitude %d lie in the zone "%s"', async (latitude, longitude, zone) => {
  const crs = await utmHelper.getUtmCrsForPoint(at(latitude, longitude));
  expect(utmHelper.getZoneForCrs(crs)).toBe(zone);
  expect(await utmHelper.getCrsForZone(`${zone.toLowerCase()} `)).toBe(crs);
});

test('a point of any system is converted into its zone', async () => {
  // 15 east is the middle of zone 33 (12 to 18), where the easting is 500,000; on the equator the
  // northing is 0.
  const onEquatorAt15East = new Point(mapCrs('EPSG:3857'), [(15 * Math.PI * 6378137) / 180, 0]);
  const point = await utmHelper.getUtmPoint(onEquatorAt15East);
  expect(point.getCRS().getCode()).toBe('EPSG:32633');
  expect(point.getCoords()).toEqual([expect.closeTo(500_000, 2), expect.closeTo(0, 2)]);
});

test.each<[ask: () => unknown, message: string]>([
  [() => utmHelper.getCrsForZone('33X'), 'InvalidArgument: Incorrect zone provided.'],
  [() => utmHelper.getCrsForZone(33 as never), 'InvalidArgument: Invalid zone provided. zone must be string'],
  [() => utmHelper.getCrsForZone('61N'), 'CRSNotFound'],
  [() => utmHelper.getUtmPoint(at(95, 10)), 'Provided (lat, lon) coordinates are invalid (95, 10)'],
  [() => utmHelper.getZoneForCrs(mapCrs('EPSG:3857')), 'InvalidArgument: Provided CRS is not a UTM CRS'],
])('refuses what names no zone: %#', async (ask, message) => {
  // The async wrapper turns what getZoneForCrs throws at once into a rejection, so one assertion
  // serves all rows.
  await expect(async () => ask()).rejects.toThrow(message);
});
