/*
 * Drives the WFS client from a query description to the page of features, against recorded answers
 * and a fake server. Most tests go through queryOf, which builds a description with defaults, and
 * read, which runs it and gives back the page together with the request that was sent. The tests
 * of interruption need control over time, so they make their own client: one group fakes the clock
 * of the turns, the other holds the server's answer back.
 */
import { describe, expect, test, vi } from 'vitest';
import type { CoordsGeometry, Feature, MetadataDecoratedFeature } from '../../geo';
import { GeometryHelper } from '../../geo';
import { mapCrs } from '../../geo/crs.fixture';
import type { PlainObject } from '../../kernel/checks';
import { HttpError, type HttpRequest } from '../../kernel/http';
import { createDeferred } from '../../kernel/promises';
import { Turns } from '../../kernel/turns';
import type { FilterAsset } from '../../model/filters/filter-tree';
import { bboxFilterOf } from '../filters/filter-geometries';
import type { DescriptionAsset, QueryOptions } from './query-client';
import { recorded, withServer } from './requests.fixture';

const gml311 = 'text/xml; subtype=gml/3.1.1';
const address = 'https://maps.example/wfs';
/**
 * Has the latitude first, as EPSG:4326 does: 54 to 55 north, 18 to 19 east. The expected boxes and
 * positions below follow from these numbers.
 */
const view = bboxFilterOf({ box: [54, 18, 55, 19], crsCode: 'EPSG:4326' });
const degrees = { crs: mapCrs('EPSG:4326'), format: 'internal' };

interface Setting {
  readonly version?: string;
  readonly endpoints?: PlainObject;
  readonly entries?: readonly PlainObject[];
  readonly service?: PlainObject;
  readonly source?: PlainObject;
  readonly filter?: FilterAsset;
}

/** A query over the parcels of a service that offers them in degrees as GML 3.1.1, unless the setting says more. */
function queryOf(setting: Setting = {}): DescriptionAsset {
  // One empty entry stands for one feature type with the defaults below, whereas an empty list
  // means a service without feature types.
  const { version = '1.1.0', endpoints = { get: address, post: address }, entries = [{}] } = setting;
  const name = { localName: 'parcels', namespace: 'urn:land' };
  const entry = { name, title: 'Parcels', defaultCrs: 'EPSG:4326', outputFormats: [gml311] };
  const serviceMetadata = {
    type: 'wfsServiceMetadata',
    version,
    operationsMetadata: { getFeature: { endpoints, parameters: { formats: [] } } },
    featureTypes: entries.map((more) => ({ ...entry, ...more })),
  };
  const source = {
    type: 'wfsFeatureType',
    typeName: name,
    geometryFieldName: 'shape',
    geometryType: 'Polygon' as const,
    primaryKeyFieldName: 'code',
    service: { type: 'wfsService', id: 'land', serviceMetadata, ...setting.service },
    ...setting.source,
  };
  return { type: 'query', filter: setting.filter ?? view, source };
}

/**
 * The options are laid over the defaults, so an explicit undefined takes a default away. The pairs
 * come from the address alone: after a POST the filter is in request.entity instead.
 */
async function read(answer: unknown, setting?: Setting, options?: QueryOptions) {
  const { wfsClient, lastRequest } = withServer(answer);
  const download = await wfsClient(queryOf(setting), { ...degrees, ...options });
  const page = await download();
  return {
    ...page,
    request: lastRequest(),
    pairs: Object.fromEntries(new URL(lastRequest().path).searchParams),
  };
}

// Both recordings hold three parcels. The patterns are greedy and let the dot match line breaks,
// so they take all three at once; 40 copies make 120 features. The JSON copies are joined with
// commas to stay a valid array.
describe.each([
  [
    gml311,
    recorded('wfs-1.1.0-parcels.xml').replace(/<gml:featureMember>.*<\/gml:featureMember>/s, (all) =>
      all.repeat(40),
    ),
  ],
  [
    'application/json',
    recorded('wfs-2.0.0-parcels.json').replace(/(?<="features": \[).*(?=\])/s, (all) =>
      Array(40).fill(all).join(),
    ),
  ],
])('a large answer in %s', (format, answer) => {
  /** Each step is a turn of its own. Answers the outcome, and how many turns have begun. */
  async function readUntil(lastTurn: number, end: 'superseded' | 'left') {
    const { wfsClient } = withServer(answer);
    const query = queryOf({ entries: [{ outputFormats: [format] }] });
    // The target differs from the CRS of the answer, so that the transformation is one of the
    // stages that can be stopped. The client id is what lets a second read supersede the first.
    const options = { ...degrees, crs: mapCrs('EPSG:3857'), clientId: 'layer' };
    const download = await wfsClient(query, options);
    const reader = new AbortController();
    let turns = 0;
    // The clock says that the turn is over whenever it is asked. At the chosen count it also ends
    // the read from within: either the reader aborts, or a second call with the same client id
    // supersedes it. That second call does so at once, and its download is never started.
    const clock = vi.spyOn(Turns.prototype, 'isOver').mockImplementation(() => {
      if (++turns === lastTurn) void (end === 'left' ? reader.abort() : wfsClient(query, options));
      return true;
    });
    // A failure becomes its text, so that both outcomes can be compared as plain values.
    const outcome = await download(reader.signal).then(({ results }) => results.length, String);
    // The spy sits on the prototype that all instances share, so it must go before the next read
    // counts its own turns.
    clock.mockRestore();
    return { outcome, turns };
  }

  test.each(['superseded', 'left'] as const)(
    'that is %s stops at its next turn, in any stage',
    async (end) => {
      // The count starts at 1, so a last turn of 0 is never met and the read runs to its end.
      const whole = await readUntil(0, end);
      expect(whole.outcome).toBe(120);
      // More than 480 turns for 120 features shows that the work is really cut up, and gives the
      // loop below at least five places to stop at: 1, 101, 201, 301 and 401.
      expect(whole.turns).toBeGreaterThan(4 * 120);
      for (let turns = 1; turns < whole.turns; turns += 100) {
        // The equal count proves that no further turn began after the read was ended.
        expect(await readUntil(turns, end)).toEqual({
          outcome: expect.stringContaining('InterruptedException'),
          turns,
        });
      }
    },
  );
});

const firstPosition = (feature: Feature | undefined) =>
  GeometryHelper.getFlattenCoordinates((feature!.getGeometry() as CoordsGeometry).getCoords())[0]!;
/**
 * Positions that went through Mercator come back with rounding errors, so five decimals must do.
 */
const near = (...position: number[]) => position.map((value) => expect.closeTo(value, 5));

describe('the parcels lie where they are', () => {
  const json = JSON.parse(recorded('wfs-2.0.0-parcels.json'));
  const named = (name: string) => ({ type: 'name', properties: { name: `urn:ogc:def:crs:${name}` } });
  // A service with a single format and CRS leaves the client no choice, which ties each row to the
  // path it names.
  const only = (format: string, defaultCrs = 'EPSG:4326') => [{ outputFormats: [format], defaultCrs }];

  // The rows differ in format, axis order and CRS, yet all describe the same three parcels and
  // must end in the same places.
  test.each<[string, unknown, PlainObject[]]>([
    ['GML 3.1.1', recorded('wfs-1.1.0-parcels.xml'), only(gml311)],
    ['GML 3.2', recorded('wfs-2.0.0-parcels.xml'), only('application/gml+xml; version=3.2')],
    ['GML as bytes', new Blob([recorded('wfs-1.1.0-parcels.xml')]), only('text/xml')],
    ['Mercator', recorded('wfs-1.1.0-parcels-3857.xml'), only(gml311, 'EPSG:3857')],
    [
      'Mercator by its long name',
      recorded('wfs-2.0.0-parcels-urn-3857.xml'),
      only('text/xml; subtype=gml/3.2.1', 'urn:ogc:def:crs:EPSG::3857'),
    ],
    ['JSON', json, only('application/json; subtype=geojson')],
    ['JSON as a text', JSON.stringify(json), only('geojson')],
    [
      'JSON in degrees, though Mercator was asked for',
      JSON.stringify({ ...json, crs: named('EPSG::4326') }),
      only('geojson', 'EPSG:3857'),
    ],
    [
      'JSON that calls the degrees by another name',
      { ...json, crs: named('OGC:1.3:CRS84') },
      only('geojson'),
    ],
  ])('in %s', async (_name, answer, entries) => {
    const { results, final } = await read(answer, { entries });
    // The ids are the values of the field "code", in the order of the answer. The last one has a
    // slash, a space and a hash, which must come through unchanged.
    expect(results.map((feature) => feature.getId())).toEqual(['A-1', 'A-2', 'B/7 #1']);
    // The map has the latitude first, so a JSON position has to be swapped and a Mercator one
    // calculated back to degrees.
    expect(firstPosition(results[0])).toEqual(near(54.34, 18.59));
    expect((results[0] as MetadataDecoratedFeature).getMetadata()).toEqual({
      layerId: 'Parcels',
      serviceType: 'WFS',
    });
    expect(final).toBe(true);
  });

  test('as GeoJSON, when no format is named', async () => {
    // The undefined replaces the "internal" of the defaults, and the client falls back to GeoJSON.
    // The features are then plain objects without methods.
    const { results } = await read(recorded('wfs-1.1.0-parcels.xml'), {}, { format: undefined });
    expect(results[0]).toMatchObject({ id: 'A-1', type: 'Feature', properties: { code: 'A-1' } });
  });
});

describe('axis order', () => {
  test('a service that has the east first is asked and understood so', async () => {
    const service = { expectsInputWithAxes: 'enu', providesOutputWithAxes: 'enu' };
    const { pairs, results } = await read(recorded('wfs-1.1.0-east-first.xml'), {
      service,
      source: { primaryKeyFieldName: 'id' },
    });
    // The view [54, 18, 55, 19] with each pair swapped.
    expect(pairs.BBOX).toBe('18,54,19,55,EPSG:4326');
    // The answer has 19.13278 first; the map wants the latitude first. Swapping calculates
    // nothing, so the numbers must be exact.
    expect(firstPosition(results[0])).toEqual([51.59056, 19.13278]);
  });

  // What decides is first the record of the service, then the CRS name that is sent: EPSG:4326 has
  // the latitude first, CRS:84 the longitude.
  test.each<[Setting, string]>([
    [{}, 'srsName="EPSG:4326" srsDimension="2"><gml:pos>54 18<'],
    [{ service: { expectsInputWithAxes: 'enu' } }, 'srsName="EPSG:4326" srsDimension="2"><gml:pos>18 54<'],
    [{ entries: [{ defaultCrs: 'CRS:84' }] }, 'srsName="CRS:84" srsDimension="2"><gml:pos>18 54<'],
  ])('a geometry is written for %j, whichever order the map has', async (setting, written) => {
    const value = { type: 'Point', coordinates: [54, 18], crsCode: 'EPSG:4326' } as const;
    const filter: FilterAsset = { operator: 'intersects', operands: [{ operator: 'literal', value }] };
    // This map has the east first, unlike the literal above. If its order leaked into the request,
    // the first row would read 18 54.
    const options = { crs: mapCrs('EPSG:4326', 'enu') };
    const { pairs } = await read(recorded('wfs-1.1.0-empty.xml'), { ...setting, filter }, options);
    expect(pairs.Filter).toContain(written);
  });
});

describe('the request', () => {
  const empty = recorded('wfs-1.1.0-empty.xml');

  test('is in the wanted CRS where the service offers it, else in its default', async () => {
    const crs = mapCrs('EPSG:3857');
    // The service lists the CRS by its long name while the map uses the short one. They must be
    // matched as the same, and the service's own spelling sent back to it.
    const offered = await read(empty, { entries: [{ otherCrses: ['urn:ogc:def:crs:EPSG::3857'] }] }, { crs });
    expect(offered.pairs.SRSName).toBe('urn:ogc:def:crs:EPSG::3857');
    // The corner at 18 degrees east and 54 north, in metres. The decimals are left open.
    expect(offered.pairs.BBOX).toMatch(/^2003750\.\d+,7170156\.\d+,.*,urn:ogc:def:crs:EPSG::3857$/);

    const parcels = recorded('wfs-1.1.0-parcels.xml');
    // Mercator is not offered here, so the request falls back to degrees and the client moves the
    // features itself: 18.59 degrees east become about 2069429 metres. The precision of -1 allows
    // 5 metres either way.
    const moved = await read(parcels, {}, { crs });
    expect(moved.pairs.SRSName).toBe('EPSG:4326');
    expect(firstPosition(moved.results[0])[0]).toBeCloseTo(2069429, -1);
    // With the transformation omitted, the same answer keeps its degrees although the map is in
    // Mercator.
    const left = await read(parcels, {}, { crs, omitGeometryTransformation: true });
    expect(firstPosition(left.results[0])).toEqual([54.34, 18.59]);
  });

  test('is for the feature type of the same namespace, in GML 3.1.1 where there is a choice', async () => {
    const namesake = { name: { localName: 'parcels', namespace: 'urn:post' } };
    // The namesake comes first on purpose: a search by local name alone would find it and ask for
    // the wrong layer.
    const entries = [namesake, { outputFormats: ['application/json', gml311] }];
    const { pairs } = await read(empty, { entries }, { wfs: { maxFeatures: 7 } });
    expect(pairs).toMatchObject({ NAMESPACE: 'xmlns(urn:land)', OUTPUTFORMAT: gml311, maxFeatures: '7' });
    // Where the only type of that name has another namespace, it is taken all the same, and its
    // own namespace is sent.
    expect((await read(empty, { entries: [namesake] })).pairs.NAMESPACE).toBe('xmlns(urn:post)');
  });

  // An address may bring a query of its own, which has to survive. A question mark is added only
  // if there is none yet, and an ampersand only where one is missing, so "?map=x" goes on as
  // "?map=x&VERSION=1.1.0".
  test.each([
    ['', '?'],
    ['?', '?'],
    ['?map=x', '?map=x&'],
    ['?map=x&', '?map=x&'],
  ])('follows an address that ends in "%s"', async (ending, joined) => {
    const { request } = await read(empty, { endpoints: { get: address + ending } });
    expect(request.path).toContain(`${address}${joined}VERSION=1.1.0&`);
  });

  const gml32 = 'application/gml+xml; version=3.2';
  // The version alone does not decide: a 2.0.0 service that offers nothing newer than GML 3.1.1
  // gets the older namespace, and a 1.1.0 service gets it even if it lists GML 3.2.
  test.each([
    ['2.0.0', 'get', [gml32], 'gml/3.2'],
    ['2.0.0', 'post', ['text/xml; subtype=gml/3.2.1', 'application/json'], 'gml/3.2'],
    ['2.0.0', 'get', [gml32, gml311], 'gml/3.2'],
    ['2.0.0', 'get', ['gml3', 'gml32'], 'gml/3.2'],
    ['2.0.0', 'get', ['gml3', gml311], 'gml'],
    ['1.1.0', 'get', [gml32], 'gml'],
  ])(
    'of version %s by %s to a service of %j has its places in %s',
    async (version, method, outputFormats, gml) => {
      // A bare box would be sent as the BBOX parameter. Inside an "and" it is written as a filter,
      // where the namespace can be seen.
      const filter: FilterAsset = { operator: 'and', operands: [view] };
      const setting = { version, filter, endpoints: { [method]: address }, entries: [{ outputFormats }] };
      const { request, pairs } = await read(empty, setting);
      // The closing quote belongs to the check: without it, "gml" would also match "gml/3.2".
      expect(request.entity ?? pairs.Filter).toContain(`="http://www.opengis.net/${gml}" srsName`);
    },
  );

  /** An address of 7,000 characters. */
  const long: FilterAsset = { operator: 'or', operands: Array(18).fill(view) };
  // In the last row the address is over the limit, but GET is the only way there is, so it is used
  // regardless.
  test.each<[string, Setting, string | undefined]>([
    ['short', {}, undefined],
    ['short, for a service without GET', { endpoints: { post: address } }, 'POST'],
    ['long', { filter: long }, 'POST'],
    ['long, for a service without POST', { filter: long, endpoints: { get: address } }, undefined],
  ])('finds its way when it is %s', async (_name, setting, method) => {
    const { request } = await read(empty, setting);
    // A request by GET names no method, hence the undefined in the table.
    expect(request.method).toBe(method);
    expect(request.entity ?? request.path).toMatch(method ? /^<wfs:GetFeature / : /REQUEST=GetFeature/);
  });
});

describe('a read fails', () => {
  const json = { entries: [{ outputFormats: ['application/json'] }] };
  // Some rows fail before anything is sent, such as those without a feature type, an address or a
  // usable format; their empty answer is never read. Others fail on the answer itself. An
  // exception report is recognised as XML even where JSON was asked for.
  test.each<[unknown, Setting, string]>([
    [recorded('wfs-1.1.0-exception.xml'), {}, "TYPENAME 'nothing' doesn't exist"],
    [recorded('wfs-2.0.0-exception.xml'), json, "TYPENAME 'nothing' doesn't exist"],
    ['<ExceptionReport><Exception exceptionCode="Locked"/></ExceptionReport>', {}, 'Locked'],
    ['<a:ExceptionReport xmlns:a="urn:a"/>', json, 'The service failed without a reason'],
    ['', {}, 'InvalidArgument: source must be a non-empty string'],
    ['<p>Sign in', {}, 'InvalidResponse'],
    ['<WFS_Capabilities><Title/></WFS_Capabilities>', {}, 'holds WFS_Capabilities in place of features'],
    [recorded('wfs-1.1.0-roads.xml'), {}, 'must have property described by primaryKeyFieldName'],
    ['', { entries: [{ outputFormats: ['text/html'] }] }, 'no translation path: [internal] -> [text/html]'],
    ['', { entries: [] }, 'The service has no feature type parcels'],
    ['', { endpoints: {} }, 'GET url for getFeature is not defined'],
    ['', { source: { primaryKeyFieldName: '' } }, 'Cannot retrieve wfs feature type metadata: '],
  ])('with its reason: $2', async (answer, setting, reason) => {
    await expect(read(answer, setting)).rejects.toThrow(reason);
  });

  test('with the words of a refusal', async () => {
    const { wfsClient, server } = withServer('');
    const request = { path: address };
    const entity = recorded('wfs-2.0.0-exception.xml');
    const response = { request, status: { code: 400, text: '' }, headers: {}, entity };
    // A refusal reaches the client as a rejected request, not as an answer, so the server's
    // explanation has to be dug out of the error's response.
    server.mockRejectedValue(new HttpError('InvalidStatus: 400', request, response));
    // The inner await yields the download, which is prepared without trouble; only calling it
    // fails.
    await expect((await wfsClient(queryOf(), degrees))()).rejects.toThrow(
      /^ConnectionError: Cannot retrive features from WFS service\. InvalidStatus: 400: .*'nothing'/,
    );
  });
});

describe('reads at the same time', () => {
  /** The server answers when it is told to, and drops what is cancelled. */
  function slowService(shouldInterruptOnNewRequest = true) {
    const { wfsClient, server } = withServer('', { shouldInterruptOnNewRequest });
    const answer = createDeferred<string>();
    server.mockImplementation(
      ({ signal }: HttpRequest) =>
        new Promise((resolve, reject) => {
          // Without this a cancelled request would stay pending for good, and the test with it.
          signal!.addEventListener('abort', () => reject(new Error('cancelled')));
          answer.promise.then(resolve);
        }),
    );
    // Turns a failure into its message, so that Promise.all can collect cancelled and finished
    // reads side by side.
    const start = async (clientId?: string, signal?: AbortSignal) => {
      try {
        const download = await wfsClient(queryOf(), { ...degrees, clientId });
        return (await download(signal)).results.length;
      } catch (error) {
        return (error as Error).message;
      }
    };
    // Preparing a read takes several asynchronous steps, so the request goes out some time after
    // the start and has to be waited for.
    const sent = (count: number) => vi.waitFor(() => expect(server).toHaveBeenCalledTimes(count));
    return { start, server, sent, answer: () => answer.resolve(recorded('wfs-1.1.0-parcels.xml')) };
  }

  test('only the newest of one client delivers: a sent one is cancelled, an unsent one stays so', async () => {
    const { start, server, sent, answer } = slowService();
    const first = start('layer');
    await sent(1);
    // The second start cancels the first, already sent. The third follows before the second is
    // prepared, so the second stops at the check ahead of sending. That makes two requests for
    // three reads.
    const reads = [first, start('layer'), start('layer')];
    // No waiting is needed, as the older read is ended during the call of the newer one.
    expect(server.mock.calls[0]![0].signal!.aborted).toBe(true);
    await sent(2);
    answer();
    expect(await Promise.all(reads)).toEqual([
      'InterruptedException: WFS request has been canceled.',
      'InterruptedException: Newer request pending for WFS service.',
      3,
    ]);
    expect(server).toHaveBeenCalledTimes(2);
  });

  // Reads compete only when they share a client id and the setting is on; each row lacks one of
  // these.
  test.each([
    [undefined, undefined, true],
    ['one', 'other', true],
    ['one', 'one', false],
  ])('of the clients %s and %s both deliver (interrupting: %s)', async (one, other, shouldInterrupt) => {
    const { start, sent, answer } = slowService(shouldInterrupt);
    const reads = [start(one), start(other)];
    await sent(2);
    answer();
    expect(await Promise.all(reads)).toEqual([3, 3]);
  });

  test('one whose reader has gone is cancelled', async () => {
    const { start, sent } = slowService();
    const reader = new AbortController();
    const result = start(undefined, reader.signal);
    await sent(1);
    // The abort comes from the reader's own signal; without a client id there is nothing that
    // could supersede this read.
    reader.abort();
    expect(await result).toBe('InterruptedException: WFS request has been canceled.');
  });
});
