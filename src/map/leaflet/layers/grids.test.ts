/*
 * Checks the layers that fetch pictures by a grid or a view: tiles of a WMTS service, tiles out of
 * a GeoPackage, and maps drawn by a qapt service. Each test puts a layer on a real Leaflet map in
 * the page, by way of `show`, and then reads the images' addresses and transforms or the requests
 * made. Services and databases are replaced by mocks. Widget and lifetime are module variables
 * that are set anew for each test, so the helpers work on the map of the running one.
 */
import L from 'leaflet';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { DatabaseOpener } from '../../../data';
import { converterBetween, type LatLng, wgs84 } from '../../../geo';
import type { PlainObject } from '../../../kernel/checks';
import type { HttpRequest } from '../../../kernel/http';
import { Lifetime } from '../../../kernel/lifetime';
import { createDeferred } from '../../../kernel/promises';
import { SCHEMA_V10 } from '../../../model/document/schema-versions';
import { modelsOf } from '../../../model/models.fixture';
import { crses } from '../../../model/sample/maps';
import type { LayerRecord, TileMatrixRecord } from '../../../services';
import { ClusterPropertiesFactory } from '../../display/cluster-properties';
import { CrsAwareCluster } from '../../display/clusters';
import type { LayerCreator } from '../../display/legend-display';
import type { DisplayedLayer } from '../../map-adapter';
import { getHeight } from '../../zoom-levels';
import { LeafletMap } from '../leaflet-map';
import '../map.css';
import { gpkgTileLayerCreator } from './package-tile-layer';
import { planeOf } from './placement';
import { Map2DQaptNonTiledLayer, Map2DQaptTileLayer, qaptLayerCreator } from './qapt-layers';
import { wmtsLayerCreator } from './wmts-layer';

const models = modelsOf({ schema: SCHEMA_V10, crses: [...crses] });
/**
 * A blank picture as a data address, which loads without a server.
 */
const pixel = document.createElement('canvas').toDataURL();
/**
 * Pixels of the view. The camera's heights are worked out from it too, so the expected tiles and
 * bounds below depend on it.
 */
const size = { x: 360, y: 640 };
const warsaw = { latitude: 52.2, longitude: 21 };

const container = document.createElement('div');
// At the page's top left corner, so that client coordinates of an image are also coordinates on
// the map, as long as the page is not scrolled.
container.style.cssText = `position: absolute; inset: 0 auto auto 0; width: ${size.x}px; height: ${size.y}px`;
document.body.append(container);

let lifetime: Lifetime;
let widget: LeafletMap;
// Every test builds its map in the same container, so the one before must have ended its lifetime.
beforeEach(() => {
  lifetime = new Lifetime();
  widget = new LeafletMap({
    container,
    minHeight: 800,
    maxHeight: 300_000_000,
    claimPointer: () => false,
    lifetime,
  });
});
afterEach(() => {
  lifetime.end();
  vi.restoreAllMocks();
});

/**
 * No animation, so a test need not wait for the camera to arrive.
 */
const moveTo = (zoom: number, center = warsaw) =>
  widget.moveCamera({ center, height: getHeight(zoom, size), animationTime: 0 });
/**
 * Asks the document anew on each call, hidden images included.
 */
const getImages = () => [...container.querySelectorAll('img')];

/** A zoom as a pinch ends it: the pictures set out for where the map shows them at its end, and do not jump there. */
async function expectToGlide(): Promise<void> {
  // The pan shifts Leaflet's map pane away from its origin, so that the zoom does not start from
  // the simple case of no offset.
  widget.getMap().panBy([30, 20], { animate: false });
  // Taken once: the same elements are followed through the whole zoom, whatever images come in the
  // meantime.
  const images = getImages();
  const findPlaces = () => images.map(({ style }) => style.transform);
  const former = findPlaces();
  // Listens before the zoom starts. Leaflet calls handlers in the order they were added, so this
  // one sees the places that the layer's earlier handler has set.
  const goals = new Promise((resolve) => widget.getMap().once('zoomanim', () => resolve(findPlaces())));
  widget.zoomBy(1);
  expect(await goals).not.toEqual(former);
  await widget.waitForZoom();
  expect(findPlaces()).toEqual(await goals);
}

/** Puts the layer of one legend entry on a new map. */
async function show(
  createLayer: LayerCreator<L.Layer>,
  source: PlainObject,
  { crsCode = 'EPSG:3857', zoom = 8, image = {} } = {},
) {
  // The CRS and the camera are set before the layer is added, so its first requests are for the
  // view that the test expects.
  const crs = await models.crsManager.getCRS(crsCode);
  widget.prepare(crs);
  await moveTo(zoom);
  const dataset = { id: 'data', sources: [{ id: 'source', ...source }] };
  const entry = await models.modelManager.getModel('legendEntry', { id: 'entry', dataset, style: { image } });
  // The cluster's properties come from the real factory; only these two facts are fixed.
  const facts = {
    ...(await new ClusterPropertiesFactory().create(entry as never)),
    supportsCrs: true,
    error: false,
  };
  const { layer } = (await createLayer(
    new CrsAwareCluster(crs, facts, [entry as never]),
  )) as DisplayedLayer<L.Layer>;
  const listener = { onLoading: vi.fn(), onLoad: vi.fn(), onFailure: vi.fn(), onRecovery: vi.fn() };
  widget.addLayer(layer, listener);
  // Passes once `onLoad` has been called at all. To wait for a later load, a test must clear the
  // mock first.
  return { ...listener, loaded: () => vi.waitFor(() => expect(listener.onLoad).toHaveBeenCalled()) };
}

/** Matrices of 1,000 by 1,000 tiles, one for each size of a pixel in metres. */
const matricesOf = (topLeftCorner: [number, number], ...resolutions: number[]): TileMatrixRecord[] =>
  resolutions.map((resolution) => ({
    identifier: String(resolution),
    scaleDenominator: resolution / 0.00028,
    topLeftCorner,
    tileWidth: 200,
    tileHeight: 100,
    matrixWidth: 1000,
    matrixHeight: 1000,
  }));

/**
 * The real models with a detector that gives the same matrices for whatever service it is asked
 * about. The corner is passed on in the order of axes in which the test wrote it.
 */
const capabilitiesOf = (supportedCRS: string, tileMatrices: TileMatrixRecord[], layerInfo: LayerRecord) => ({
  ...models,
  capabilitiesDetectorFactory: {
    create: () => ({
      getTileMatrix: async () => ({
        layerInfo,
        tileMatrixInfo: { id: 'own grid', supportedCRS, tileMatrices },
      }),
    }),
  },
});

describe('a tile service', () => {
  // Turns the metres of a matrix into degrees for a geographic plane: 700 m become about 0.0063
  // degrees.
  const metresInDegree = 111_319.490_793;
  const sourceAt = (url = '/wmts') => ({
    type: 'wmtsLayer',
    layerName: 'roads',
    service: { id: 'tiles', type: 'wmtsService', url },
  });

  // `corner` is what the service states, `eastNorth` the same point with the east first. The two
  // rows for EPSG:4326 state one point in both orders and expect the same place. At zoom 8 a
  // Mercator pixel is about 611 m, for which matrix 700 is expected; at 52.2 degrees that is only
  // some 375 m of ground, hence 350 in the last row.
  it.each<
    [map: string, tiles: string, corner: [number, number], eastNorth: [number, number], matrix: number]
  >([
    ['EPSG:3857', 'EPSG:3857', [1e6, 8e6], [1e6, 8e6], 700],
    ['EPSG:2180', 'urn:ogc:def:crs:EPSG::2180', [900_000, 100_000], [100_000, 900_000], 700],
    ['EPSG:4326', 'EPSG:4326', [90, -180], [-180, 90], 700],
    ['EPSG:4326', 'EPSG:4326', [-180, 90], [-180, 90], 700],
    // Mercator stretches the ground there to 1.6 times its size.
    ['EPSG:3857', 'EPSG:2180', [900_000, 100_000], [100_000, 900_000], 350],
  ])(
    'lies right on a map in %s with tiles in %s from %j',
    async (crsCode, code, corner, [west, north], matrix) => {
      const inputs = capabilitiesOf(code, matricesOf(corner, 1500, 700, 350, 100), { name: 'roads' });
      await show(wmtsLayerCreator(inputs), sourceAt(), { crsCode });
      // The last four characters are the code in both notations, as 2180 in the URN.
      const plane = planeOf(await models.crsManager.getCRS(`EPSG:${code.slice(-4)}`));
      const unit = plane.getIsGeographic() ? matrix / metresInDegree : matrix;
      // The expected corner of a tile, worked out apart from the layer. Rows count southwards, so
      // they are subtracted: in the first case row 16 begins at 8,000,000 - 16 * 100 * 700 =
      // 6,880,000.
      const placeOf = (column: number, row: number): LatLng => {
        const [longitude, latitude] = converterBetween(
          plane,
          wgs84('enu'),
        )([west + column * 200 * unit, north - row * 100 * unit]);
        return { latitude, longitude };
      };
      for (const image of getImages()) {
        // Which tile an image shows is read from its own address, so a right picture in a wrong
        // place is noticed.
        const { tilematrix, tilecol, tilerow } = Object.fromEntries(new URL(image.src).searchParams);
        expect(tilematrix).toBe(String(matrix));
        const transform = new DOMMatrix(image.style.transform);
        // All four corners are compared, since a tile of another plane may be turned or skewed and
        // still have one corner right.
        for (const [across, down] of [
          [0, 0],
          [1, 0],
          [1, 1],
          [0, 1],
        ] as const) {
          // The division by `w` is needed where the transform has a perspective part; for a plain
          // one `w` is 1.
          const { x, y, w } = transform.transformPoint({ x: across * image.width, y: down * image.height });
          const expected = widget.toScreenPoint(placeOf(Number(tilecol) + across, Number(tilerow) + down));
          // The transform is read back from the style, which each browser rounds in its own way.
          expect(Math.hypot(x / w - expected.x, y / w - expected.y)).toBeLessThan(0.2);
        }
      }
      // Goes by the upright box around each image, which for a turned tile is larger than the
      // tile.
      const isCovered = (x: number, y: number) =>
        getImages().some((image) => {
          const { left, top, right, bottom } = image.getBoundingClientRect();
          return left <= x && x <= right && top <= y && y <= bottom;
        });
      expect([
        isCovered(0, 0),
        isCovered(size.x, 0),
        isCovered(0, size.y),
        isCovered(size.x, size.y),
      ]).not.toContain(false);
      await expectToGlide();
    },
  );

  const resourceOf = (template: string) => ({ resourceType: 'tile', format: 'image/png', template });
  // Warsaw lies at about 2,337,700 east and 6,836,000 north in Mercator metres. From the corner at
  // 1,000,000 and 8,000,000, tiles of 140,000 by 70,000 m give column 9.55 and row 16.6, so 9 and
  // 16.
  const query = (format: string, style: string) =>
    `service=WMTS&request=GetTile&version=1.0.0&format=image%2F${format}&layer=roads&style=${style}&tilematrixset=own+grid&tilematrix=700&tilerow=16&tilecol=9`;

  // In turn: the address keeps its own parameters but not its `REQUEST`, and gets defaults for
  // format and style; the first format and style on offer are used; a path template goes before
  // the query; and a template with a place that cannot be filled is passed over.
  it.each<[what: string, url: string, layerInfo: LayerRecord, address: string]>([
    [
      'a query',
      '/wmts?key=k&REQUEST=GetCapabilities',
      { id: 'roads' },
      `/wmts?key=k&${query('png', 'default')}`,
    ],
    [
      'what the layer offers',
      '/{a,b}/wmts',
      { name: 'roads', formats: ['image/jpeg'], styles: ['grey'] },
      `/b/wmts?${query('jpeg', 'grey')}`,
    ],
    [
      'a path',
      '/wmts',
      {
        name: 'roads',
        resources: [resourceOf('/roads/{Style}/{TileMatrixSet}/{TileMatrix}/{TileRow}/{TileCol}.png')],
      },
      '/roads/default/own%20grid/700/16/9.png',
    ],
    [
      'a query where the path wants more',
      '/wmts',
      { name: 'roads', resources: [resourceOf('/{Time}/{TileMatrix}/{TileRow}/{TileCol}.png')] },
      `/wmts?${query('png', 'default')}`,
    ],
  ])('is asked by %s, for the middle first', async (_what, url, layerInfo, address) => {
    await show(
      wmtsLayerCreator(capabilitiesOf('EPSG:3857', matricesOf([1e6, 8e6], 700), layerInfo)),
      sourceAt(url),
    );
    // The first image in the document is the tile under the middle of the view. `src` reads back
    // as an absolute address, hence the origin.
    expect(getImages()[0]!.src).toBe(location.origin + address);
  });

  // The first grid starts at 10,000,000 m east, far from the view. In the second a tile covers
  // 1,000 by 500 m, so the view of about 220 by 391 km would take over 170,000 of them.
  it.each([
    ['lie elsewhere', matricesOf([1e7, 8e6], 700)],
    ['would be thousands', matricesOf([2.2e6, 7.1e6], 5)],
  ])('is not asked for tiles that %s', async (_what, matrices) => {
    const { onLoad } = await show(wmtsLayerCreator(capabilitiesOf('EPSG:3857', matrices, {})), sourceAt());
    expect(getImages()).toEqual([]);
    // Loading has to end even where nothing was asked for, or the legend would wait for ever.
    expect(onLoad).toHaveBeenCalled();
  });
});

describe('the tiles of a package', () => {
  const service = { id: 'package', type: 'db', dbType: 'gpkg', connectionString: 'tiles.gpkg' };
  const source = { type: 'dbTileLayer', layerName: 'base', service };
  // The quotes in the layer's name are there to test how the table's name is written into the SQL.
  const inputs = capabilitiesOf('EPSG:3857', matricesOf([1e6, 8e6], 700, 350), { name: 'a "base"' });
  // The part after the comma, which is the Base64 text of the picture alone.
  const row = { tile_data: pixel.split(',')[1] };
  const showFrom = (select: (sql: string, values: unknown[]) => Promise<object[]>) =>
    show(
      gpkgTileLayerCreator(inputs, { openDatabase: async () => ({ select }) } as unknown as DatabaseOpener),
      source,
    );
  // An image may be in the document and yet hidden, so counting elements is not enough.
  const getShown = () => getImages().filter(({ style }) => style.visibility !== 'hidden');

  it('show where the table has them, and are no fault where it has none', async () => {
    // The values are bound as row, column and matrix, so a single tile of the view has a picture
    // here.
    const select = vi.fn(async (_sql: string, values: unknown[]) =>
      values.join() === '16,9,700' ? [row] : [],
    );
    const { loaded, onFailure } = await showFrom(select);
    await loaded();
    expect(getShown().map(({ src }) => src)).toEqual([pixel]);
    // A quote within a quoted SQL name is doubled; otherwise it would end the name early.
    expect(select.mock.calls[0]![0]).toContain('FROM "a ""base""" WHERE tile_row = ? AND tile_column = ?');
    expect(onFailure).not.toHaveBeenCalled();
    await expectToGlide();
  });

  it('stay until those of the next level have come', async () => {
    // Holds back every tile of matrix 350, the one used after the move to zoom 9, until the test
    // lets them go.
    const slow = createDeferred();
    const { loaded } = await showFrom(async (_sql, [, , level]) => {
      if (level === '350') await slow.promise;
      return [row];
    });
    await loaded();
    const coarse = getShown();
    await moveTo(9);
    expect(getShown().length).toBeGreaterThan(3);
    // To be read backwards: whatever is shown now must be among the coarse tiles.
    expect(coarse).toEqual(expect.arrayContaining(getShown()));
    slow.resolve();
    await vi.waitFor(() => expect(coarse.filter(({ isConnected }) => isConnected)).toEqual([]));
    expect(getShown()).toEqual(getImages());
  });

  it('tell of a file that cannot be read, and come when it can', async () => {
    // Keeps the expected error out of the test's output and lets its text be checked.
    const log = vi.spyOn(console, 'error').mockImplementation(() => {});
    const select = vi.fn().mockRejectedValue(new Error('no such file'));
    const { loaded, onFailure, onRecovery } = await showFrom(select);
    await loaded();
    expect(log).toHaveBeenCalledWith(expect.anything(), 'Cannot get tile url: no such file');
    expect(onFailure.mock.lastCall![0].error.message).toBe('no such file');
    // A layer may report recovery more than once, so earlier calls must not count for the retry.
    onRecovery.mockClear();
    select.mockResolvedValue([row]);
    widget.retry();
    await vi.waitFor(() => expect(onRecovery).toHaveBeenCalled());
    expect(getShown()).toEqual(getImages());
  });
});

describe('a published map', () => {
  const service = {
    id: 'plans',
    type: 'qaptService',
    url: 'https://plans.example/app',
    application: 'harbour',
  };
  const source = { type: 'qaptLayer', service, legendEntries: [4, 7].map((Id) => ({ Id, LegendId: 1 })) };
  const settings = { qaptDataContractNamespace: 'urn:plans' };
  // Answers every request with the blank picture and records what was asked.
  const createClient = () =>
    vi.fn(async (_request: string | HttpRequest): Promise<unknown> => ({ Url: pixel }));
  const requestsOf = (client: ReturnType<typeof createClient>) =>
    client.mock.calls.map(([request]) => request as HttpRequest);
  type Body = { width: number; height: number; range: { Bounds: [number, number, number, number] } };

  it('is drawn once for the view, with the east first', async () => {
    const client = createClient();
    await (await show(qaptLayerCreator(settings, client), source, { crsCode: 'EPSG:2180' })).loaded();
    // The rest of the calls is taken as well, to show below that there was only one.
    const [{ path, entity, headers }, ...others] = requestsOf(client) as [HttpRequest];
    expect([path, headers, others]).toEqual([
      'https://plans.example/app/v1.0/Stateless/GetMap',
      { 'Content-Type': 'application/json; charset=utf-8' },
      [],
    ]);
    const __type = 'GetMapSourceLegendItem:urn:plans';
    // Comparing the entries also fixes the order of the top-level properties, which comparing
    // objects would not. The precision of -3.3 lets each edge be off by about 1 km. `Name` is the
    // entry's index.
    expect(Object.entries(entity as object)).toEqual(
      Object.entries({
        applicationID: 'harbour',
        width: 360,
        height: 640,
        scale: '1',
        imageFormat: 0,
        crsId: 'EPSG:2180',
        range: { Bounds: [526_600, 287_700, 746_700, 679_000].map((edge) => expect.closeTo(edge, -3.3)) },
        sourceItems: [4, 7].map((Id, Name) => ({ __type, Id, Locatable: true, Name, LegendId: 1 })),
        filters: [],
        properties: [],
      }),
    );
    // The picture fills the view exactly, with no margin and no offset.
    expect(getImages()[0]!.getBoundingClientRect()).toMatchObject({ x: 0, y: 0, width: 360, height: 640 });
    await expectToGlide();
  });

  it('is drawn in tiles where the style says so', async () => {
    const client = createClient();
    const image = { singleTile: false, format: 'image/jpeg' };
    await (await show(qaptLayerCreator(settings, client), source, { zoom: 1, image })).loaded();
    // Through JSON and back, which drops undefined properties as sending them would. Below, each
    // edge becomes a digit: -20,037,508 gives 0, zero gives 1 and 20,037,508 gives 2. So "0112"
    // runs from west 0 and south 1 to east 1 and north 2, the north-western quarter.
    const bodies = requestsOf(client).map(({ entity }) => JSON.parse(JSON.stringify(entity)) as Body);
    // The four quarters of the world.
    expect(
      bodies.map(({ range }) => range.Bounds.map((edge) => Math.round(edge / 20_037_508) + 1).join('')),
    ).toEqual(['0112', '1122', '0011', '1021']);
    expect(bodies[0]).toMatchObject({ width: 256, height: 256 });
    // JPEG is asked for by leaving the property out, while PNG is sent as 0.
    expect(bodies[0]).not.toHaveProperty('imageFormat');
  });

  it('asks for its tiles in a CRS of its own, where it has one', async () => {
    const client = createClient();
    // Built directly, as the CRS is an option of the layer; `show` then gets a creator that
    // ignores the cluster.
    const layer = new Map2DQaptTileLayer(service.url, { ...settings, client, crs: L.CRS.EPSG4326 });
    await (await show(async () => ({ displayed: true, layer, type: 'qapt' }), source, { zoom: 1 })).loaded();
    // The north-western tile of zoom 1 in degrees. Web Mercator ends at about 85.05, not at 90.
    const Bounds = [-180, 0, 0, 85.05].map((degrees) => expect.closeTo(degrees, 2));
    expect(requestsOf(client)[0]!.entity).toMatchObject({ crsId: 'EPSG:4326', range: { Bounds } });
  });

  it.each([
    ['the view', Map2DQaptNonTiledLayer, 360],
    ['tiles of a dense screen', Map2DQaptTileLayer, 512],
  ])('draws %s anew with other parameters, unless it is to keep them', async (_name, Layer, width) => {
    // Set before the layer is made, in case it looks at the screen's density in its constructor. A
    // tile of 256 pixels is then asked for at 512, whereas the view stays at 360.
    vi.spyOn(L.Browser, 'retina', 'get').mockReturnValue(true);
    const client = createClient();
    const options = { ...settings, client, applicationID: 'harbour', detectRetina: true };
    const layer = new Layer(service.url, options);
    await (await show(async () => ({ displayed: true, layer, type: 'qapt' }), source)).loaded();
    client.mockClear();
    // With `true` nothing is drawn, but the parameters are kept: the request after the next call,
    // which does not name the entries, still carries Id 9.
    layer.setParams({ legendEntries: [{ Id: 9, LegendId: 1 }] }, true);
    expect(client).not.toHaveBeenCalled();
    layer.setParams({ format: 'image/png' });
    expect(requestsOf(client)[0]!.entity).toMatchObject({
      applicationID: 'harbour',
      width,
      imageFormat: 0,
      sourceItems: [{ Id: 9 }],
    });
  });

  it('keeps its last picture when the next fails, ends loading, and gives up what is no longer wanted', async () => {
    const client = createClient();
    const { loaded, onLoad, onFailure } = await show(qaptLayerCreator(settings, client), source);
    await loaded();
    const [first] = getImages();
    // Cleared so that `loaded` below waits for the end of the new loading, not the first.
    onLoad.mockClear();
    // The next request never settles, and the one after it gets a page instead of a picture.
    client.mockReturnValueOnce(new Promise(() => {})).mockResolvedValueOnce('<html>Sign in</html>');
    await moveTo(9);
    await moveTo(10);
    await loaded();
    // Request 0 drew the first picture; request 1 is the one that was left hanging when the map
    // moved on.
    expect(requestsOf(client)[1]!.signal!.aborted).toBe(true);
    expect(onFailure.mock.lastCall![0].error.message).toBe('InvalidResponse: The service named no picture');
    expect(first!.isConnected).toBe(true);
  });
});
