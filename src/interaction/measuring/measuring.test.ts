/*
 * Checks the measuring core from points to finished text, and below it the area and the unit
 * conversions on their own. Most cases are rows of a table, with the points written as text and
 * turned into objects in a CRS. The expected numbers follow from the size of the ellipsoid and the
 * definitions of the units.
 */
import { expect, it } from 'vitest';
import { Point, type Position } from '../../geo';
import { mapCrs } from '../../geo/crs.fixture';
import { createMeasurementCore, type MeasurementType } from '.';
import { MeasureArea } from './geodesy';
import { ConvertAreaUnit, ConvertLengthUnit, SmartConvertAreaUnit, SmartConvertLengthUnit } from './units';

const { measurementResultProviderFactory } = createMeasurementCore();
/** "latitude,longitude" for each point. */
const pointsOf = (text: string, crs = mapCrs('EPSG:4326')) =>
  (text.match(/\S+/g) ?? []).map(
    (pair) => new Point(crs, pair.split(',').map(Number) as unknown as Position),
  );
/**
 * A plain function and not an async one, because the last test needs an invalid argument to throw
 * from the call itself. The default applies to undefined only, so a null system gets through to
 * the check.
 */
const measure = (type: MeasurementType, points: Point[], unitSystemType = 'metric') =>
  measurementResultProviderFactory.create({ type }).getResult(points, { unitSystemType });

// A degree of the equator is 6,378,137 m × π / 180, and the meridian's quadrant 10,001,965.729 m.
it.each([
  ['length', '0,0 0,1', 'metric', '111.319 km'],
  ['length', '0,179.5 0,-179.5', 'imperial', '69.171 mi'],
  ['length', '0,0 0,1 0,0', 'US customary', '138.341 mi'],
  ['length', '0,30 90,30', 'metric', '10001.966 km'],
  ['length', '0,0 0,0.001', 'metric', '111.319 m'],
  ['length', '0,0 0,0.001', 'imperial', '121.740 yd'],
  ['length', '0,0 0,0.001', 'US customary', '365.221 ft'],
  ['area', '0,0 0,90 90,0', 'metric', /^63758202\.7\d\d km<sup>2<\/sup>$/],
  ['area', '90,0 0,90 0,0', 'metric', /^63758202\.7\d\d km<sup>2<\/sup>$/],
  // Half of 111.3195 m × 110.5743 m.
  ['area', '0,0 0,0.001 0.001,0', 'metric', /^6154\.5\d\d m<sup>2<\/sup>$/],
  ['point', '48.5,-2.25', 'metric', '48&deg;30&prime;0.0&Prime;N   2&deg;15&prime;0.0&Prime;W'],
  // Beside a flat map of the world: a copy of it past the date line, nothing past a pole.
  ['point', '-277,188', 'metric', '90&deg;0&prime;0.0&Prime;S   172&deg;0&prime;0.0&Prime;W'],
  ['length', '0,30 95,30', 'metric', '10001.966 km'],
  ['point', '-0.99999,0', 'metric', '0&deg;59&prime;60.0&Prime;S   0&deg;0&prime;0.0&Prime;E'],
] as const)('the %s of %s in the %s system is %s', async (type, points, system, text) => {
  // The text also depends on the unit chosen: 0.001 degrees are 0.111 km, below the threshold of
  // 1, and so come out as 111.319 m. For the point at -277,188 the latitude stops at -90, while
  // the longitude wraps to 188 - 360 = -172.
  const result = await measure(type, pointsOf(points), system);
  // A string has to be the whole answer, while a pattern leaves the last decimals of an area open.
  if (typeof text === 'string') expect(result).toBe(text);
  else expect(result).toMatch(text);
});

it('reads each point by the axes of its own CRS', async () => {
  // With these axes the pair is longitude first, unlike in the other calls: 21 is east and 52 is
  // north.
  const [fromDevice] = pointsOf('21,52', mapCrs('EPSG:4326', 'enu'));
  expect(await measure('point', [fromDevice!])).toMatch(/^52&deg;.*N {3}21&deg;.*E$/);
  // Both points are the same place in different axis orders, so if either were read the wrong way
  // round, the length would not be zero.
  expect(await measure('length', [fromDevice!, ...pointsOf('52,21')])).toBe('0.000 m');
});

it('takes holes off an area, whichever way they run', () => {
  const octant = [
    [0, 0],
    [90, 0],
    [0, 90],
    [0, 0],
  ];
  // Spans 30 of the octant's 90 degrees of longitude up to the same pole, hence a third of its
  // area. It runs the same way round as the outer ring and must still be taken off.
  const third = [
    [0, 0],
    [30, 0],
    [0, 90],
    [0, 0],
  ];
  const { numberValue } = MeasureArea({ type: 'Polygon', coordinates: [octant, third] });
  // From square metres to square kilometres: two thirds of the octant remain, about 42,505,468.5.
  expect(numberValue / 1e6).toBeCloseTo((63_758_202.7 * 2) / 3, 1);
});

it.each([
  [SmartConvertLengthUnit, 1, 'kilometers', 'metric', 1, 'kilometers'],
  [SmartConvertLengthUnit, 0.999, 'kilometers', 'metric', 1, 'meters'],
  [SmartConvertLengthUnit, 1759, 'yards', 'imperial', 1, 'yards'],
  [SmartConvertLengthUnit, 5280, 'feet', 'US customary', 1, 'miles'],
  [SmartConvertAreaUnit, 100_000, 'squareMeters', 'metric', 0.1, 'squareKilometers'],
  [SmartConvertAreaUnit, 99_900, 'squareMeters', 'metric', 0.1, 'squareMeters'],
  [SmartConvertAreaUnit, 100_000, 'squareMeters', 'imperial', 0.1, 'squareYards'],
  [SmartConvertAreaUnit, 0, 'squareMeters', 'US customary', 0.1, 'squareFeet'],
  [SmartConvertAreaUnit, 260_000, 'squareMeters', 'US customary', 0.1, 'squareMiles'],
])('%#: chooses the unit', (convert, numberValue, unit, system, threshold, chosen) => {
  expect(convert({ numberValue, unit }, system, threshold).unit).toBe(chosen);
});

it('converts between any two units as their definitions say', () => {
  const metres = Object.entries({
    meters: 1,
    kilometers: 1000,
    feet: 0.3048,
    yards: 0.9144,
    miles: 1609.344,
  });
  // Makes squareMeters out of meters, to match the names of the area units.
  const square = (unit: string) => `square${unit[0]!.toUpperCase()}${unit.slice(1)}`;
  for (const [unit, size] of metres) {
    for (const [other, otherSize] of metres) {
      const ratio = size / otherSize;
      // Dividing by the expected ratio makes the tolerance relative, so that miles to feet and
      // feet to miles are held to the same precision.
      expect(ConvertLengthUnit({ numberValue: 1, unit }, other).numberValue / ratio).toBeCloseTo(1, 12);
      const area = ConvertAreaUnit({ numberValue: 1, unit: square(unit) }, square(other));
      // Areas go by the square of the ratio: a square mile is 5280 × 5280 = 27,878,400 square
      // feet.
      expect(area.numberValue / ratio ** 2).toBeCloseTo(1, 8);
    }
  }
});

// Each call is wrapped in a function so that it throws inside the expectation and not while the
// table is built. The name toString is one that plain objects inherit, so a simple lookup among
// the systems would find something; it has to be refused like any unknown name.
it.each([
  [() => measure('length', pointsOf('0,0')), 'points must have at least 2 items'],
  [() => measure('area', pointsOf('0,0 1,1')), 'points must have at least 3 items'],
  [() => measure('point', []), 'points must have at least 1 items'],
  [
    () => measure('point', pointsOf('0,0', mapCrs('EPSG:3857'))),
    'point must be an object in EPSG:4326 coordinate system',
  ],
  [
    () => measure('length', pointsOf('0,0 1,1'), null as never),
    'configuration.unitSystemType must be provided',
  ],
  [
    () => measure('length', pointsOf('0,0 1,1'), 'toString'),
    "unknown destinationUnitType 'toString', available unit types: metric, imperial, US customary",
  ],
  [
    () => ConvertLengthUnit({ numberValue: 1, unit: 'meters' }, 'squareMeters'),
    'unknown destinationUnit: squareMeters',
  ],
])('%#: throws at the call', (call, rule) => {
  expect(call).toThrow(`InvalidArgument: ${rule}`);
});
