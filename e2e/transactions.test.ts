/*
 * Writes features through the app's own repositories in a browser page and checks what arrived at
 * the demo's service. The tests share one page: each calls `open` to show a map with the wanted
 * kind of service, then `commit` to run a transaction inside the page and bring back ids, failure
 * and events as plain data. `stored` asks the service directly, past the app's code. Faults are
 * set on the demo's controls between these calls.
 */
import { describe, expect, it } from 'vitest';
import { configurations } from '../demo/configurations';
import { describeFeatureService } from '../demo/configurations/feature-layers';
import type { Fault } from '../demo/controls';
import { mercator } from '../demo/map/planes';
import type { WfsVersion } from '../demo/wfs/formats';
import type { CoordsType, Point, Properties } from '../src/geo';
import { serveBareMap } from './bare-map';

/**
 * Awaited at the top of the module, so server, browser and page stand before the first test runs.
 */
const { demo, browser } = await serveBareMap();
const page = await browser.newPage();
await page.goto(demo.address);

/**
 * The defaults give a service at its plain address, with its own axis order and its own list of
 * systems.
 */
interface Setting {
  readonly version?: WfsVersion;
  /**
   * Picks the service's east-first address and also tells the model to send and expect east before
   * north. The two have to change together, or coordinates would be swapped.
   */
  readonly isEastFirst?: boolean;
  /** In place of all that the service knows. */
  readonly otherCrses?: readonly string[];
}

/** The demo's document without layers, with a source that uploads the files of towns, and a join. */
async function open({ version, isEastFirst = false, otherCrses }: Setting = {}) {
  const document = configurations[0]!.createDocument(demo.address);
  const metadata = describeFeatureService(`${demo.address}/wfs${isEastFirst ? '/east-first' : ''}`, version);
  // An empty `otherCrses` is still truthy and replaces the list with none, while leaving it out
  // keeps what the service names.
  const featureTypes = metadata.featureTypes.map((each) => ({
    ...(each as object),
    ...(otherCrses && { otherCrses }),
  }));
  // When false, spreading it below adds nothing.
  const axes = isEastFirst && { expectsInputWithAxes: 'enu', providesOutputWithAxes: 'enu' };
  // A second way to the features of `places`: they are the same features, but files they refer to
  // are uploaded with them.
  const files = {
    id: 'files',
    type: 'blob',
    name: 'files',
    source: 'places',
    featureTypeMetadata: { crudPermissions: {}, attributesMetadata: {} },
  };
  // Pairs a place with the country whose `name` equals the place's `country`. Both types have a
  // `name`, so the aliases tell them apart as `town` and `partner`.
  const joined = {
    id: 'joined',
    type: 'join',
    leftSource: { source: 'places', joinAttribute: 'country', aliases: { name: 'town' } },
    rightSource: {
      source: 'countries',
      joinAttribute: 'name',
      aliases: { name: 'partner', neighbours: 'neighbours' },
    },
  };
  // Of the document's own metadata only the first entry stays; the feature service's description
  // is the one altered above. The two extra sources are appended, so the document's own remain
  // usable.
  await page.evaluate((each) => showMap(each as never), {
    ...document,
    legends: [{ id: 'legend', name: 'Empty', entries: [] }],
    services: document.services.map((each) => (each.id === 'features' ? { ...each, ...axes } : each)),
    servicesMetadata: [document.servicesMetadata![0], { ...metadata, featureTypes }],
    featureSourceDescriptions: [...document.featureSourceDescriptions, files, joined],
  });
}

interface Shape {
  readonly type: CoordsType;
  readonly coordinates: unknown;
}

interface Edit {
  readonly kind: 'insert' | 'update' | 'delete';
  /**
   * For an insert this is a provisional id, such as "new"; the service gives the real one, which
   * `commit` answers.
   */
  readonly id: string;
  readonly properties?: Properties;
  /** East first; `code` names its CRS. */
  readonly shape?: (Shape & { readonly code?: string }) | 'empty';
}

/** Commits the edits together. Answers the new features' ids or the failure's text, and the events that came. */
const commit = (source: string, ...edits: Edit[]) =>
  page.evaluate(
    async ({ source, edits }) => {
      const { modelManager, crsManager, data, geo } = shownMap;
      // A repository is found by the moniker of its description, so a test needs to know only the
      // source's id.
      const description = await modelManager.getModel('featureSourceDescription', source);
      const repository = await data.featureRepositoryProvider.getByMoniker(await description.getMoniker!());
      // Listeners are added before the commit, so that no event is missed. Each is taken off once
      // it fires, so a kind is counted once however many features it covers.
      const events: string[] = [];
      for (const event of ['features-inserted', 'features-updated', 'features-deleted'] as const) {
        repository.once(event, () => events.push(event));
      }
      // Filled only when a commit fails after the service has already stored some of its inserts.
      let idsBeforeFailure: string[] | undefined;
      repository.once('ids-given-before-failure', (_event, pairs) => {
        idsBeforeFailure = pairs.map(({ remoteId }) => remoteId);
      });
      const { modifier, transaction } = await repository.openTransaction();
      for (const { kind, id, properties, shape } of edits) {
        // There are three outcomes: a shape becomes a geometry, "empty" becomes `EmptyGeometry`,
        // and no shape at all ends as `null` below. The CRS is asked for with fixed axes, so
        // coordinates are read east first even where the system itself puts north first.
        const geometry =
          typeof shape === 'object'
            ? geo.geometryFactory.create(
                shape,
                await crsManager.getCRS({ base: shape.code ?? 'EPSG:4326', fixedAxes: 'enu' }),
                shape.coordinates as never,
              )
            : shape && geo.EmptyGeometry;
        const featureChunk = { getGeometry: () => geometry ?? null, getProperties: () => properties };
        // A delete needs just the id. The other kinds form the method's name, so "insert" calls
        // `insertFeature`.
        if (kind === 'delete') modifier.deleteFeature(id);
        else modifier[`${kind}Feature`]({ id, featureChunk });
      }
      // A failure is turned into a value, so that the ids and events gathered so far come back
      // with it. Without inserts `ids` is undefined, which `toEqual` treats as absent.
      const outcome: { ids?: string[] | undefined; failure?: string } = await transaction.commit().then(
        ({ insert }) => ({ ids: insert?.map(({ remoteId }) => remoteId) }),
        (error: Error) => ({ failure: error.message, ids: idsBeforeFailure }),
      );
      // Sorted, so that expectations do not depend on the order in which events came.
      return { ...outcome, events: events.sort() };
    },
    { source, edits },
  );

/**
 * Compares the attribute `id`, which in this demo holds the feature's own id as a number.
 */
const withKey = (id: string) =>
  `<Filter><PropertyIsEqualTo><ValueReference>id</ValueReference><Literal>${id}</Literal></PropertyIsEqualTo></Filter>`;

/** Asks the service itself, so that a fault of the client's writing can't hide behind one of its reading. */
async function stored(typeNames: string, id: string) {
  const pairs = { request: 'GetFeature', typeNames, outputFormat: 'application/json', filter: withKey(id) };
  const answer = await fetch(`${demo.address}/wfs?${new URLSearchParams(pairs)}`);
  const { features } = (await answer.json()) as { features: { properties: Properties; geometry: Shape }[] };
  // Undefined when nothing matches, which is how the tests recognise a deleted feature.
  return features.map(({ properties, geometry }) => ({ properties, geometry }))[0];
}

/**
 * A closed triangle whose last position repeats the first: (19.5, 51.25, 1) gives [19.5, 51.25],
 * [20.5, 51.25], [19.5, 52.25] and [19.5, 51.25] again.
 */
const ring = (east: number, north: number, size: number) => [
  [east, north],
  [east + size, north],
  [east, north + size],
  [east, north],
];
/**
 * One shape per source, each of the type that its service stores. The border is the first side of
 * a ring; the country is a triangle of size 3 with a hole of size 1, moved in by half a degree so
 * that it lies inside.
 */
const shapesAt = (east: number, north: number): Record<string, Shape> => ({
  places: { type: 'Point', coordinates: [east, north] },
  borders: { type: 'MultiLineString', coordinates: [ring(east, north, 1).slice(0, 2)] },
  countries: {
    type: 'MultiPolygon',
    coordinates: [[ring(east, north, 3), ring(east + 0.5, north + 0.5, 1)]],
  },
});
const point = shapesAt(19.5, 51.25).places!;
/**
 * Holds the characters that XML must escape, and letters beyond ASCII.
 */
const name = 'Größe "A" & \'B\' <c>';

/**
 * Two versions times two axis orders make four settings, and the tests below run under each.
 */
const ways = (['1.1.0', '2.0.0'] as const).flatMap((version) =>
  [false, true].map((isEastFirst) => ({ version, isEastFirst })),
);

describe.each(ways)('%j', (setting) => {
  it.each([
    ['places', 'population', 12],
    ['borders', 'length', 7],
    ['countries', 'neighbours', 'none'],
  ])('%s are inserted, changed, moved and deleted', async (source, attribute, value) => {
    await open(setting);
    // The target lies west of Greenwich, so a lost sign shows as well as swapped axes.
    const [shape, moved] = [shapesAt(19.5, 51.25)[source]!, shapesAt(-20.5, 12.5)[source]!];
    // An attribute inserted as `null` is not stored at all, as the next check shows by its
    // absence.
    const { ids } = await commit(
      source,
      { kind: 'insert', id: 'new', shape, properties: { name, [attribute]: null } },
      { kind: 'insert', id: 'other', shape, properties: { name: 'Other' } },
    );
    const [id, other] = ids as [string, string];
    expect(await stored(source, id)).toEqual({ properties: { id: Number(id), name }, geometry: shape });

    // As a feature is read whose geometry could not be.
    await commit(source, {
      kind: 'update',
      id,
      shape: 'empty',
      properties: { shape: null, [attribute]: value },
    });
    // The empty geometry and the `shape: null` property must both leave the stored geometry alone,
    // while the attribute beside them is written.
    expect(await stored(source, id)).toEqual({
      properties: { id: Number(id), name, [attribute]: value },
      geometry: shape,
    });

    // The reverse of the step before: the geometry is replaced, and `null` removes the attribute
    // again.
    await commit(source, { kind: 'update', id, shape: moved, properties: { [attribute]: null } });
    expect(await stored(source, id)).toEqual({ properties: { id: Number(id), name }, geometry: moved });
    // The second feature was never named in an update, so a filter that reached too far would show
    // here.
    expect(await stored(source, other)).toMatchObject({ properties: { name: 'Other' }, geometry: shape });

    // Two deletions in one commit make a single event.
    const deleted = await commit(source, { kind: 'delete', id }, { kind: 'delete', id: other });
    expect(deleted).toEqual({ events: ['features-deleted'] });
    expect([await stored(source, id), await stored(source, other)]).toEqual([undefined, undefined]);
    // Deleting what is already gone counts as success and still raises the event.
    expect(await commit(source, { kind: 'delete', id })).toEqual({ events: ['features-deleted'] });
  });

  // With the empty list the service names no further system, so the line, drawn in EPSG:3857, has
  // to be converted before it is stored.
  it.each([[['EPSG:3857']], [[]]])(
    'a line with heights lands where it was drawn, beside %j',
    async (otherCrses) => {
      await open({ ...setting, otherCrses });
      const line = ring(19.5, 51.25, 1).slice(0, 2) as [number, number][];
      // Each position gets a height of 100, which the stored line no longer has.
      const coordinates = line.map((position) => [...mercator.project(...position), 100]);
      const shape = { type: 'LineString', coordinates, code: 'EPSG:3857' } as const;
      const { ids } = await commit('borders', { kind: 'insert', id: 'new', shape });
      expect((await stored('borders', ids![0]!))!.geometry.coordinates).toEqual([line]);
    },
  );
});

it('the repository reads what it wrote, in the CRS that is asked for, until the demo is reset', async () => {
  await open();
  const { ids } = await commit('places', { kind: 'insert', id: 'new', shape: point, properties: { name } });
  const read = (code?: string, source = 'places') =>
    page.evaluate(
      async ({ name, code, source }) => {
        const { modelManager, crsManager, data } = shownMap;
        const description = await modelManager.getModel('featureSourceDescription', source);
        const repository = await data.featureRepositoryProvider.getByMoniker(await description.getMoniker!());
        // Searches by the unusual name, so the new feature is the only match, and the escaping is
        // tested in reading too.
        const filter = await modelManager.getModel('filter', {
          operator: 'propertyIsEqualTo',
          operands: [
            { operator: 'valueReference', value: 'name' },
            { operator: 'literal', value: name },
          ],
        });
        // Without a code no CRS is asked for, and the coordinates come north first, as [51.25,
        // 19.5].
        const options = code ? { crs: await crsManager.getCRS(code) } : undefined;
        // Ids and coordinates go into one flat list, so a second match would make it longer and
        // fail the comparison.
        const found: unknown[] = [];
        await repository
          .getFeatures(filter as never, options)
          .forEach(
            (feature) => void found.push(feature.getId(), (feature.getGeometry() as Point).getCoords()),
          );
        return found;
      },
      { name, code, source },
    );
  expect(await read()).toEqual([ids![0], [51.25, 19.5]]);
  // Metres are compared to one decimal, which allows a difference of less than 0.05.
  expect(await read('EPSG:3857')).toEqual([
    ids![0],
    mercator.project(19.5, 51.25).map((each) => expect.closeTo(each, 1)),
  ]);
  expect(await read('EPSG:3857', 'files')).toEqual(await read('EPSG:3857'));
  demo.controls.reset();
  expect(await read()).toEqual([]);
});

describe('a commit fails without an event, and the next one works', () => {
  const rename: Edit = { kind: 'update', id: '1', properties: { name } };
  // Proves first that the failed commit changed nothing, then sends a good edit through the same
  // open map, so a repository left unusable by the failure would show.
  const tryAgain = async () => {
    expect((await stored('places', '1'))!.properties.name).not.toBe(name);
    expect(await commit('places', rename)).toEqual({ events: ['features-updated'] });
    expect((await stored('places', '1'))!.properties.name).toBe(name);
  };

  it.each<[Fault, string]>([
    [{ isOffline: true }, 'ConnectionError: Cannot update features from WFS service. ConnectionError'],
    [{ status: 500 }, 'ConnectionError: Cannot update features from WFS service. InvalidStatus: 500'],
    [{ isNonsense: true }, 'InvalidResponse'],
  ])('when the service has %j', async (fault, failure) => {
    await open();
    // Spoiled only after `open`, so that the map itself starts undisturbed.
    demo.controls.spoil('/wfs', fault);
    expect(await commit('places', rename)).toEqual({ failure: expect.stringContaining(failure), events: [] });
    // An empty fault lifts the one before it.
    demo.controls.spoil('/wfs', {});
    await tryAgain();
  });

  // The partial edit is laid over `rename`, and its `properties` replace the whole set. The row
  // with an unknown id keeps the good properties, so the missing feature is the only reason to
  // refuse.
  it.each<[WfsVersion, Partial<Edit>, string]>([
    ['1.1.0', { properties: { name, population: 'many' } }, 'must be a whole number'],
    ['2.0.0', { properties: { name, population: 'many' } }, 'must be a whole number'],
    ['2.0.0', { id: '99999999' }, 'found no feature to update'],
    ['2.0.0', { properties: { name: ['a'] } }, 'the value of name must be a text'],
  ])('when version %s refuses %j', async (version, edit, failure) => {
    await open({ version });
    const outcome = await commit('places', { ...rename, ...edit });
    expect(outcome).toEqual({ failure: expect.stringContaining(failure), events: [] });
    await tryAgain();
  });
});

it('an insert that is stored beside a refused one tells its id', async () => {
  await open();
  const insert = (population: unknown): Edit => ({
    kind: 'insert',
    id: 'new',
    shape: point,
    properties: { name, population },
  });
  // Both edits carry the provisional id "new". The first is refused for its text, the second is
  // stored, and its id arrives by the event that precedes the failure.
  const outcome = await commit('files', insert('many'), insert(12));
  expect(outcome).toEqual({
    failure: expect.stringContaining('whole number'),
    ids: [expect.any(String)],
    events: [],
  });
  // Looked up by the reported id: 12 shows that it belongs to the stored insert and not to the
  // refused one.
  expect((await stored('places', outcome.ids![0]!))!.properties.population).toBe(12);
});

it('a photo is at its service before its feature is', async () => {
  await open();
  // Puts the picture into the page's blob store without sending it. The text that comes back is
  // the value by which a feature refers to the file.
  const photo = await page.evaluate(async (serviceUrl) => {
    const { data, platform, BlobModel } = shownMap;
    const blob = new BlobModel('taken', { contentType: 'image/jpeg' }, serviceUrl, '0.1');
    const captured = platform.platformPathProvider.getFilePath('captured');
    await platform.file.save(captured, new TextEncoder().encode('a picture'));
    await data.blobStore.commit(blob, 'put', captured);
    return JSON.stringify(blob.toAsset());
  }, `${demo.address}/blobs`);
  const insert: Edit = { kind: 'insert', id: 'new', shape: point, properties: { name, photo, report: '' } };

  demo.controls.spoil('/blobs', { status: 507 });
  expect(await commit('files', insert)).toEqual({ failure: expect.stringContaining('507'), events: [] });
  // The feature service was not even asked, so no feature can point to a photo that failed to
  // upload.
  expect(demo.controls.count('/wfs')).toBe(0);

  demo.controls.reset();
  // The same edit again: the picture is still in the page's store after the failure and can be
  // sent now.
  const { ids } = await commit('files', insert);
  expect((await stored('places', ids![0]!))!.properties.photo).toBe(photo);
  expect(await (await fetch(`${demo.address}/blobs/taken`)).text()).toBe('a picture');

  await commit('files', { kind: 'delete', id: ids![0]! });
  expect(await stored('places', ids![0]!)).toBeUndefined();
});

it('a joined feature is written to both of its types', async () => {
  await open();
  // Named by the join's aliases, so `town` is the place's name, while `neighbours` belongs to the
  // country.
  const properties = { town: 'Ys', country: 'Atlantis', neighbours: 'none' };
  const [id] = (await commit('joined', { kind: 'insert', id: 'new', shape: point, properties })).ids!;
  await commit('joined', { kind: 'update', id: id!, properties: { town: name, neighbours: 'many' } });
  // Either edit would part the pair, by changing the place's `country` or the country's `name`,
  // and must be refused as a whole.
  for (const wrong of [{ country: 'Ys', neighbours: 'few' }, { partner: 'Ys' }]) {
    const outcome = await commit('joined', { kind: 'update', id: id!, properties: wrong });
    expect(outcome).toMatchObject({ failure: expect.stringContaining('its partner') });
  }
  // A joined id is made of the place's id, two underscores and the country's id.
  const [town, country] = id!.split('__') as [string, string];
  expect(await stored('places', town)).toMatchObject({
    properties: { name, country: 'Atlantis' },
    geometry: point,
  });
  // The demo hands out only what has a place.
  await commit('countries', { kind: 'update', id: country, shape: shapesAt(0, 0).countries! });
  // "many" and not "few": the attribute that stood beside the refused change was not written
  // either.
  expect((await stored('countries', country))?.properties).toMatchObject({
    name: 'Atlantis',
    neighbours: 'many',
  });
});
