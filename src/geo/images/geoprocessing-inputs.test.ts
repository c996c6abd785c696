/*
 * Pins the form of the inputs written for the geoprocessing server, the feature sets that are
 * refused, and the addresses made from a service's URL. Each input is built while the table is set
 * up, so an input that throws there fails the whole table and not one row.
 */
import { expect, it } from 'vitest';
import type { MapSpaceCRS } from '../crs';
import { mapCrs } from '../crs.fixture';
import { LineString, MultiPoint, Point } from '../geometry';
import { GeoprocessingClientHelper as helper } from './geoprocessing-inputs';

it.each([
  [helper.createBoolInput('a', false), { Type: 'LUMEQ.Bool', Value: 0 }],
  [helper.createDoubleInput('a', '2.5'), { Type: 'LUMEQ.Double', Value: 2.5 }],
  [helper.createIntegerInput('a', '2.5'), { Type: 'LUMEQ.Int', Value: 2 }],
  [helper.createDirectoryInput('a', 'out'), { Type: 'LUMEQ.Directory', Value: 'out', Input: true }],
  [
    helper.createListOfStrings('a', ['x']),
    { Type: 'LUMEQ.List', Value: { Items: [{ Type: 'LUMEQ.String', Value: 'x' }] } },
  ],
  [
    helper.createBoundaryInput('a', '1, 2, 3, 4'),
    {
      Type: {
        coordinates: [
          ['3', '2'],
          ['3', '4'],
          ['1', '4'],
          ['1', '2'],
        ],
      },
    },
  ],
])('writes the input %j', (input, Data) => {
  // The match is partial: the boundary input also holds a bbox and a CRS, which its row leaves
  // out.
  expect(input).toMatchObject({ Name: 'a', Data });
});

const crs = mapCrs('EPSG:4326');
/**
 * A CRS like the other in all but its code, so it passes the geometry checks and is refused only
 * when its URN is written.
 */
const local: MapSpaceCRS = Object.create(crs, { getCode: { value: () => 'SITE:7' } });

it.each([
  [
    [
      new Point(crs, [1, 2]),
      new LineString(crs, [
        [1, 2],
        [3, 4],
      ]),
    ],
    'Multiple geometry types',
  ],
  [[new MultiPoint(crs, [[1, 2]])], 'Geometry type MultiPoint is not supported'],
  [[new Point(local, [1, 2])], 'SITE:7'],
])('refuses the feature set %#', (geometries, message) => {
  expect(() => helper.createFeatureSetIn('a', geometries)).toThrow(message);
});

// The slash in "a/b" is escaped, which keeps the model's name a single path segment.
it.each([
  ['createBrantleGeoprocessingUrl', 'https://g.example/geoprocesses/a%2Fb/execute?key=k'],
  ['createBrantleGeoprocessingBaseUrl', 'https://g.example/geoprocesses/?key=k'],
] as const)("%s puts its path in front of the service's query", (name, address) => {
  expect(helper[name]({ model: 'a/b', service: { url: 'https://g.example?key=k' } })).toBe(address);
});
