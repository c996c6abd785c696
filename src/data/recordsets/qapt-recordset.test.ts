/*
 * Checks how a described QAPT layer becomes one HTTP request and how its answer becomes features.
 * The global fetch is replaced for each test, so the whole path from the recordset manager to the
 * request body runs without a server. Failure cases cover answers that arrive but hold no feature
 * list, and a refused request.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { EmptyGeometry } from '../../geo';
import { mapCrs } from '../../geo/crs.fixture';
import type { FeatureSourceModel } from '../../model/sources/source-kit';
import { createDataContext, readAll } from '../data.fixture';

const service = { type: 'qaptService', url: 'https://plans.example/app?key=1', application: 'harbour' };
/**
 * Given as latitude, longitude; the request must hold each position the other way round, so [52,
 * 20] is sent as [20, 52].
 */
const latitudeFirst = [
  [
    [52, 20],
    [52, 21],
    [53, 21],
    [52, 20],
  ],
];
/**
 * Two legend entries over one filtered layer must lead to two source items in a single request.
 */
const description = {
  type: 'qaptFeature',
  qaptLegendEntries: [4, 7].map((Id) => ({ Id, LegendId: 1 })),
  source: {
    type: 'query',
    filter: {
      operator: 'intersects',
      operands: [{ operator: 'literal', value: { type: 'Polygon', coordinates: latitudeFirst } }],
    },
    source: { type: 'qaptLayer', service },
  },
};

// Without this the stubbed fetch would stay in place for later tests.
afterEach(() => vi.unstubAllGlobals());

async function read(answer: Response) {
  const server = vi.fn<typeof fetch>(async () => answer);
  vi.stubGlobal('fetch', server);
  // The manager calls nothing but toAsset on a source, so this one method is enough, and the cast
  // covers the rest.
  const source = { toAsset: async () => description } as unknown as FeatureSourceModel;
  const { recordsetManager } = createDataContext().data;
  const features = await readAll(await recordsetManager.getRecordset(source, { crs: mapCrs('EPSG:4326') }));
  return { features, request: server.mock.calls[0]! };
}

it('asks a published map for an area with the longitude first, and reads the features of all items', async () => {
  const itemOf = (...values: number[]) => ({
    Features: values.map((Value) => ({ Attributes: [{ Key: 'n', Value }] })),
  });
  const { features, request } = await read(Response.json([itemOf(1, 2, 3), itemOf(4, 5)]));
  // The features of both items come out as one list, in the order of the answer.
  expect(features.map((feature) => feature.getProperties().n)).toEqual([1, 2, 3, 4, 5]);
  expect(features[0]!.getGeometry()).toBe(EmptyGeometry);
  // The path is inserted before the query string of the service url, which stays at the end.
  expect(request[0]).toBe('https://plans.example/app/v1.0/Stateless/GetFeatures?key=1');
  const CrsId = 'EPSG:4326';
  const Options = { CrsId, Mode: 1, Properties: [{ Key: 'simplifyTolerance', Value: '0' }] };
  const Coordinates = latitudeFirst.map((ring) => ring.map((position) => position.toReversed()));
  expect(JSON.parse(request[1]!.body as string)).toEqual({
    applicationID: 'harbour',
    sourceItems: [4, 7].map((Id) => ({
      __type: 'GetFeaturesSourceLegendItem:urn:test',
      Id,
      LegendId: 1,
      Options,
    })),
    filters: [
      {
        __type: 'SpatialFilter:urn:test',
        Buffer: 0,
        Geometry: { Coordinates, CrsId, Properties: [], Type: 4 },
        Operator: 2,
      },
    ],
  });
});

// The first three answers have status 200, so only their content can reveal the failure: one is no
// JSON, the others are objects where a list is expected. The last fails by its status.
it.each([
  ['a sign-in page', new Response('<html>Sign in</html>'), 'InvalidResponse'],
  ['an error record', Response.json({ Message: 'Session expired', Code: 7 }), 'InvalidResponse'],
  ['a nested error record', Response.json({ error: { code: 7 } }), 'InvalidResponse'],
  [
    'a refusal',
    new Response('', { status: 403 }),
    'ConnectionError: Cannot retrive features from QAPT service. ',
  ],
])('fails for %s', async (_name, answer, message) => {
  await expect(read(answer)).rejects.toThrow(message);
});
