/*
 * Converts longitude 9, latitude 50 into a transverse Mercator system defined with and without
 * optional grids, and compares the results.
 */
import { expect, test } from 'vitest';
import { MapSpaceCRS, wgs84 } from './crs';
import { crsAssets } from './crs.fixture';
import { converterBetween } from './map-space-transformer';

test('optional grids that are not there are passed over, and the other shift of the datum holds', () => {
  const convert = (grids: string) => {
    const proj4Config = `+proj=tmerc +lon_0=9 +x_0=3500000 +ellps=bessel ${grids} +towgs84=598.1,73.7,418.2 +units=m`;
    return converterBetween(
      wgs84('enu'),
      new MapSpaceCRS({ ...crsAssets[1]!, axes: 'enu', proj4Config }),
    )([9, 50]);
  };
  expect(convert('+nadgrids=@north.gsb,@south.gsb')).toEqual(convert(''));
  // Longitude 9 is the central meridian, so without a datum shift the easting would be 3,500,000.
  // Being over 10 metres off shows that towgs84 was applied.
  expect(Math.abs(convert('')[0] - 3_500_000)).toBeGreaterThan(10);
});
