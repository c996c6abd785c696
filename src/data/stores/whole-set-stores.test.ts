/*
 * Checks GeoJSON files and sets in memory from the outside, through recordsets, repositories and
 * client functions. For files, `fetch` is replaced by a small server that keeps its content
 * between calls, so a test can write through a recordset and then compare what the file holds. The
 * tests for memory write through a repository found by its moniker and read back through the
 * repository or a recordset.
 */
import { lastValueFrom, toArray } from 'rxjs';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { EmptyGeometry, Feature, Point, WrappedGeoData } from '../../geo';
import { mapCrs } from '../../geo/crs.fixture';
import type { PlainObject } from '../../kernel/checks';
import { FeatureChunk } from '../changes/feature-chunk';
import { createDataContext, featureOf, idsOf, pointAt, readAll } from '../data.fixture';
import type { LiveRemoteRecordset } from './live-recordset';
import type { WholeFeatures } from './store';

// `withFile` replaces the global `fetch`, which would otherwise stay replaced for the tests that
// follow.
afterEach(() => vi.unstubAllGlobals());

const degrees = mapCrs('EPSG:4326', 'enu');
const point = (...coordinates: number[]) => ({ type: 'Point', coordinates });
/**
 * An undefined id disappears when the content is serialised, which gives a feature without an id.
 * Members in `more` win over the defaults.
 */
const stored = (id: unknown, more: PlainObject = {}) => ({
  type: 'Feature',
  id,
  properties: { name: `${id}` },
  geometry: point(18.1, 54.3),
  ...more,
});
/**
 * Coordinates that went through a projection do not come back exact, so they are compared to six
 * decimals.
 */
const near = (east: number, north: number) => point(expect.closeTo(east, 6), expect.closeTo(north, 6));

const file = {
  id: 'file',
  type: 'geoJsonFile',
  service: { id: 'files', type: 'geoJsonFileService', url: 'https://files.example/a.json' },
};

/** A file behind a server that labels it as plain text. */
function withFile(content: unknown) {
  // Tests can swap `answerPut` to have the server refuse a write.
  const server = { content, answerPut: () => new Response(null, { status: 204 }) };
  const fetch = vi.fn(async (_address: string, { method, body }: RequestInit) => {
    if (method === 'GET') return new Response(JSON.stringify(server.content));
    const answer = server.answerPut();
    // Only an accepted PUT replaces the content, and with a newly parsed object. A test can
    // therefore show with `toBe` that no write was taken.
    if (answer.status === 204) server.content = JSON.parse(body as string);
    return answer;
  });
  vi.stubGlobal('fetch', fetch);
  const context = createDataContext();
  // The default is Web Mercator while the file is in degrees, so the geometries are projected when
  // they are read.
  const open = async (crs = mapCrs('EPSG:3857')) =>
    (await context.data.recordsetManager.getRecordset(context.describe(file), {
      format: 'internal',
      crs,
    })) as LiveRemoteRecordset;
  return { ...context, server, fetch, open };
}

describe('a GeoJSON file', () => {
  // Three features that are hard to write back unchanged: one with null properties and foreign
  // members, one without an id, and one with a geometry type that GeoJSON does not have.
  const odd = [
    stored(1, { properties: null, title: 'foreign', bbox: [18.1, 54.3, 18.1, 54.3] }),
    stored(undefined),
    stored('curved', { geometry: { type: 'CircularString', coordinates: [] } }),
  ];
  const forms: [string, (features: unknown[]) => unknown][] = [
    ['a list', (features) => features],
    ['a collection', (features) => ({ type: 'FeatureCollection', name: 'Wells', features })],
  ];

  it.each(forms)(
    'that is %s keeps its form, and the features that a write leaves alone',
    async (_name, form) => {
      const { server, open } = withFile(form([...odd, stored('gone')]));
      const recordset = await open();
      const features = await readAll(recordset);
      // The numeric id 1 is read as text, and a missing id as null.
      expect(idsOf(features)).toEqual(['1', null, 'curved', 'gone']);
      // 18.1 degrees east times about 111319.49 metres per degree gives 2014882.8.
      expect((features[0]!.getGeometry() as Point).getCoords()[0]).toBeCloseTo(2014882.8, 0);
      await recordset.deleteRecord(features[3]!);
      expect(server.content).toEqual(form(odd));
    },
  );

  it.each(forms)('that is %s is emptied with its last feature, and filled again', async (_name, form) => {
    const { server, open } = withFile(form([stored(1)]));
    const recordset = await open();
    await recordset.deleteRecords(await readAll(recordset));
    // An emptied collection keeps its other members, such as its name, and does not turn into a
    // bare list.
    expect([server.content, await readAll(recordset)]).toEqual([form([]), []]);

    // The second point gives north before east, and has to arrive in the file as east 18, north
    // 54.
    const places = [pointAt(0), new Point(mapCrs('EPSG:4326'), [54, 18]), EmptyGeometry];
    const inserted = await recordset.insertRecords(places.map((place) => new Feature(place, {}, 'old')));
    // All three go in with the id 'old'. Four different values mean that each got a new id of its
    // own.
    expect(new Set([...idsOf(inserted), 'old']).size).toBe(4);
    // An empty geometry is written as null.
    const geometries = [near(0, 0), near(18, 54), null];
    expect(server.content).toMatchObject(
      form(geometries.map((geometry, at) => ({ id: inserted[at]!.getId(), geometry }))) as object,
    );
  });

  it('keeps whole numbers beyond the page’s precision', async () => {
    const { fetch, open } = withFile([]);
    // 9007199254740993 is 2^53 + 1, which a JavaScript number would round to 9007199254740992. The
    // content is therefore given and compared as text.
    const long = '{"type":"Feature","properties":{"serial":9007199254740993},"geometry":null}';
    fetch.mockResolvedValueOnce(new Response(`[${long}]`));
    await (await open()).insertRecord(featureOf('a'));
    expect(fetch.mock.lastCall![1].body).toContain(long);
  });

  it('keeps them in a feature of which something else is changed', async () => {
    const { fetch, open } = withFile([]);
    const content = '[{"type":"Feature","id":1,"properties":{"serial":9007199254740993},"geometry":null}]';
    // A response body can be read only once, so each call gets a new one. The PUT is answered with
    // the same text, and just the body that was sent counts.
    fetch.mockImplementation(async () => new Response(content));
    const recordset = await open();
    await recordset.updateRecord((await readAll(recordset))[0]!, new FeatureChunk(null, { name: 'new' }));
    expect(fetch.mock.lastCall![1].body).toContain('{"serial":9007199254740993,"name":"new"}');
  });

  it('changes of an updated feature only what the chunk has', async () => {
    const { server, open } = withFile([...odd, stored(7)]);
    const recordset = await open();
    // Skips the second feature, which has no id to address it by.
    const [first, , curved, last] = await readAll(recordset);
    const rename = new FeatureChunk(null, { name: 'new' });
    // Two chunks bring only properties and the last one only a geometry; the part that is missing
    // has to stay as stored.
    await recordset.updateRecords([first!, curved!, last!], [rename, rename, new FeatureChunk(pointAt(0))]);
    const properties = { name: 'new' };
    // The untouched feature comes first and the updated ones follow in the order of the call. The
    // first keeps its foreign title but not its bbox, and the curve keeps its geometry although
    // only its properties could be changed.
    expect(server.content).toEqual([
      odd[1],
      stored(1, { properties, title: 'foreign' }),
      { ...odd[2], properties },
      stored(7, { geometry: near(0, 0) }),
    ]);
  });

  it('lays each change of a record over what is stored by then', async () => {
    const { server, open } = withFile([stored(1)]);
    const recordset = await open();
    // This record is read once and is out of date after the first update, yet the later changes
    // must not bring its old place back.
    const [record] = await readAll(recordset);
    await recordset.updateRecord(record!, new FeatureChunk(pointAt(0)));
    const chunks = [{ name: 'new' }, { size: 1 }].map((properties) => new FeatureChunk(null, properties));
    // The same record stands twice in one call: the second change has to build on the first, so
    // the name and the size both remain.
    const answer = await recordset.updateRecords([record!, record!], chunks);
    const properties = { name: 'new', size: 1 };
    expect(server.content).toEqual([stored(1, { properties, geometry: near(0, 0) })]);
    // Both answers show the final state, not the state after their own change.
    expect(answer.map((one) => one.getProperties())).toEqual([properties, properties]);
    // Answers come in the CRS of the recordset, not in the degrees of the file.
    expect((answer[0]!.getGeometry() as Point).getCRS().getCode()).toBe('EPSG:3857');
  });

  // Null fits the two features without an id, and '1' fits both the number 1 and the text '1', so
  // neither tells which feature is meant.
  it.each([
    [null, 'a feature without an id'],
    ['1', 'Several features have the id 1'],
  ])('takes no update or delete by the id %s, which other features have too', async (id, text) => {
    const content = [stored(undefined), stored(undefined), stored(1), stored('1')];
    const { server, open } = withFile(content);
    const recordset = await open();
    const feature = new Feature(pointAt(0), {}, id);
    await expect(recordset.deleteRecord(feature)).rejects.toThrow(text);
    await expect(recordset.updateRecord(feature, feature)).rejects.toThrow(text);
    // The very same object is still there, so no PUT was accepted.
    expect(server.content).toBe(content);
  });

  it('loses none of the writes that come at once by several ways, and reads no copy for them', async () => {
    const { server, fetch, open, services } = withFile([]);
    const [one, other, insert] = await Promise.all([open(), open(), services.geoJsonFileInsertClient(file)]);
    // If each write read the empty file by itself, the last PUT would leave one feature instead of
    // three.
    await Promise.all([
      one.insertRecord(featureOf('a')),
      other.insertRecord(featureOf('b')),
      insert([featureOf('c')]),
    ]);
    expect(server.content).toHaveLength(3);
    // A write must start from what the server holds now, so its read goes past the HTTP cache.
    expect(fetch.mock.calls[0]![1].cache).toBe('no-store');
  });

  // The second answer has status 200, so the status alone does not show that a write was taken;
  // its content has to be looked at too.
  it.each([
    [() => new Response('', { status: 403 }), 'InvalidStatus: 403'],
    [() => new Response('<!doctype html><p>Sign in'), 'A web page came'],
  ])('tells of a write only when it was taken: case %#', async (refusal, text) => {
    const { server, open } = withFile([]);
    const recordset = await open();
    const heard = vi.fn();
    recordset.on('features-inserted', heard);
    // Refuses the first PUT only, so the insert of b goes through.
    vi.spyOn(server, 'answerPut').mockImplementationOnce(refusal);
    await expect(recordset.insertRecord(featureOf('a'))).rejects.toThrow(
      `Error while save the features ${text}`,
    );
    const inserted = await recordset.insertRecord(featureOf('b'));
    // The event may come after the insert has resolved, hence the polling. A single call, with the
    // second feature, shows that the refused write was not announced.
    await expect.poll(() => heard.mock.calls).toEqual([['features-inserted', inserted]]);
  });

  it.each([
    ['', 'fulfilled'],
    ['urn:ogc:def:crs:OGC:1.3:CRS84', 'fulfilled'],
    ['EPSG:4326', 'fulfilled'],
    ['urn:ogc:def:crs:EPSG::2180', 'rejected'],
  ])(
    'takes no geometry without a place, and in a file that names "%s" others are %s',
    async (name, status) => {
      const crs = name && { crs: { type: 'name', properties: { name } } };
      const before = { type: 'FeatureCollection', ...crs, features: [stored(1)] };
      const { server, open } = withFile(before);
      const recordset = await open();
      const [record] = await readAll(recordset);
      const write = async (place: Point) => {
        const update = recordset.updateRecord(record!, new FeatureChunk(place));
        // Both writes run to their end, so that a refusal of one does not hide the outcome of the
        // other.
        const ends = await Promise.allSettled([recordset.insertRecord(new Feature(place)), update]);
        return ends.map((end) => end.status);
      };
      // A billion metres lies far outside the area of this projection, so the point has no place
      // in degrees, whatever CRS the file names.
      expect(await write(new Point(mapCrs('EPSG:2180'), [1e9, 1e9]))).toEqual(['rejected', 'rejected']);
      expect(server.content).toBe(before);
      expect(await write(pointAt(0))).toEqual([status, status]);
      // A change of attributes alone needs no conversion of coordinates, so it also passes in the
      // file whose CRS is refused for geometries.
      await recordset.updateRecord(record!, new FeatureChunk(null, { name: 'new' }));
      expect(JSON.stringify(server.content)).toContain('"name":"new"');
    },
  );

  it('is not written over when its address answers something else', async () => {
    const { server, open } = withFile({ error: 'Try again later' });
    // An object that is neither a list nor a collection could be an error message, and writing
    // would destroy whatever the address really holds.
    await expect((await open()).insertRecord(featureOf('a'))).rejects.toThrow('holds no GeoJSON features');
    expect(server.content).toEqual({ error: 'Try again later' });
  });

  it('is read and replaced through its client functions', async () => {
    const { server, fetch, services } = withFile({ type: 'FeatureCollection', features: odd });
    const update = await services.geoJsonFileUpdateClient(file);
    expect(await update(undefined, [])).toEqual([]);
    await expect(
      update(undefined, [featureOf('a'), new Feature(new Point(degrees, [1, 2]))]),
    ).rejects.toThrow('All updated records has to be a GeoData with the same CRS');
    // Covers both calls above: an empty update has nothing to send, and features in mixed CRSs are
    // refused before the file is read.
    expect(fetch).not.toHaveBeenCalled();

    const read = await services.geoJsonFileReadClient(file);
    await expect(read()).rejects.toThrow('Invalid options provided');
    const { results } = await read('internal', mapCrs('EPSG:3857'));
    // The update replaces the whole set: it is given one feature, and the other two are gone from
    // the file afterwards.
    await update(undefined, [results[0]!]);
    expect(server.content).toEqual({ type: 'FeatureCollection', features: [odd[0]] });
    await update(undefined, [new WrappedGeoData(degrees, stored('given'), 'geojson')]);
    expect((await read('geojson')).results).toMatchObject([stored('given')]);
  });
});

describe('memory', () => {
  it('keeps the whole features of overlapping writes, each once', async () => {
    const { data, show } = createDataContext({
      featureSourceDescriptions: [{ id: 'set', type: 'inMemoryStore', name: 'set' }],
    });
    await show();
    const repository = await data.featureRepositoryProvider.getByMoniker<WholeFeatures>('set');
    const [a, b] = (await repository.insertFeatures([featureOf('a'), featureOf('b')]))!;
    const { modifier, transaction } = await repository.openTransaction();
    modifier.insertFeature(featureOf('c', { name: 'c' }));
    modifier.updateFeature(new Feature(pointAt(5), { name: 'moved' }, a!.getId()));
    // The second update of a has an empty geometry, which changes nothing, so the place still
    // comes from the first update and the name from this one.
    modifier.updateFeature(new Feature(EmptyGeometry, { name: 'named' }, a!.getId()));
    modifier.deleteFeature(b!);
    await transaction.commit();
    const features = await lastValueFrom(repository.getFeatures().pipe(toArray()));
    expect(features.map((one) => [one.getProperties().name, one.getGeometry()])).toEqual([
      ['c', pointAt(0)],
      ['named', pointAt(5)],
    ]);
  });

  // The store has to be found in both cases, also when the legend holds just a query over the
  // source.
  it.each([
    ['itself', 'notes'],
    [
      'through a query',
      { id: 'some', type: 'query', source: 'notes', filter: { operator: 'and', operands: [] } },
    ],
  ])('holds the features of the storage service, which the legend shows %s', async (_name, shown) => {
    const source = {
      id: 'notes',
      type: 'wfsFeatureType',
      typeName: { namespace: 'urn:field', localName: 'notes' },
      geometryFieldName: 'shape',
      geometryType: 'Point',
      primaryKeyFieldName: 'id',
      service: { id: 'storage', type: 'kvsService', storageId: 'storage' },
    };
    const { data, describe, show } = createDataContext({ featureSourceDescriptions: [source] });
    await show(shown);
    // Opened before the first write and read again after the last one, so it must ask the
    // repository each time and keep no copy.
    const recordset = await data.recordsetManager.getRecordset(
      describe({ type: 'query', source: 'notes', filter: { operator: 'and', operands: [] } }),
    );
    expect(await readAll(recordset)).toEqual([]);

    const repository = await data.featureRepositoryProvider.getByMoniker('{urn:field}notes');
    const featureChunk = new FeatureChunk(pointAt(1), { text: 'old', size: 1 });
    const pairs = await repository.insertFeatures(['a', 'b', 'c'].map((id) => ({ id, featureChunk })));
    const [a, b, c] = pairs!.map(({ remoteId }) => remoteId) as [string, string, string];
    // The empty geometry and the missing size leave both stored values as they are; only the text
    // changes.
    await repository.updateFeature({ id: b, featureChunk: new FeatureChunk(EmptyGeometry, { text: 'new' }) });
    await repository.deleteFeatures([a, c]);
    expect(await readAll(recordset)).toEqual([new Feature(pointAt(1), { text: 'new', size: 1 }, b)]);
    // The feature a was deleted above, and an update must fail for it rather than insert it again.
    await expect(repository.updateFeature({ id: a, featureChunk })).rejects.toThrow(
      'Feature with provided Id not found',
    );
  });
});
