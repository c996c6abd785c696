/*
 * Exercises the layer creators on a real Leaflet map in a browser page and judges them by the
 * images, addresses and pop-ups that result. A typical test opens the map in some CRS, turns a
 * small sketch into a cluster for the creator, adds the layer and reads the image addresses once
 * it reports that it has loaded. The page element and the models are shared by the whole run,
 * while the widget and its lifetime are replaced for each test. A test that resizes the element or
 * adds a second layer therefore has to tidy up after itself.
 */
import L from 'leaflet';
import pictureUrl from 'leaflet/dist/images/layers.png';
import { Subject } from 'rxjs';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { Feature, Point } from '../../../geo';
import type { PlainObject } from '../../../kernel/checks';
import { I18n } from '../../../kernel/i18n';
import { Lifetime } from '../../../kernel/lifetime';
import { SCHEMA_V10 } from '../../../model/document/schema-versions';
import { modelsOf } from '../../../model/models.fixture';
import { crses } from '../../../model/sample/maps';
import type { CrsAwareCluster } from '../../display/clusters';
import type { LayerCreator } from '../../display/legend-display';
import type { DisplayedLayer } from '../../map-adapter';
import { LeafletMap } from '../leaflet-map';
import '../map.css';
import { bingMapsLayerCreator, quadkeyOf } from './bing-maps-layer';
import { simpleImageLayerCreator } from './image-file-layer';
import { searchLayerCreator } from './search-layer';
import { Map2DTooltipManager } from './search-tooltips';
import { createHereLayer, createOsmLayer } from './template-layers';
import { wmsLayerCreator, zentroPlatformWmsLayerCreator } from './wms-layers';

const models = modelsOf({ schema: SCHEMA_V10, crses: [...crses] });
/**
 * An absolute address, since the tests parse image addresses with new URL. It is a real picture,
 * so images do load, and parameters or a fragment appended to it show what a layer asked for.
 */
const picture = new URL(pictureUrl, location.href).href;

const container = document.createElement('div');
// The fixed size reappears in expected addresses as width=360 and height=640. Lying at the page's
// top left corner makes page coordinates equal to those within the map.
container.style.cssText = 'position: absolute; inset: 0 auto auto 0; width: 360px; height: 640px';
document.body.append(container);

/**
 * Ignores whatever a layer reports. Tests spread it and replace just the callbacks they watch.
 */
const deaf = { onLoading: () => {}, onLoad: () => {}, onFailure: () => {}, onRecovery: () => {} };

let lifetime: Lifetime;
let widget: LeafletMap;
// The new widget takes over the same element, so the lifetime of the one before must have ended by
// now.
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
// Ending the lifetime also runs what a test has added to it, such as the removal of the tooltip
// panel. The restoring gives back the console methods that a test has silenced.
afterEach(() => {
  lifetime.end();
  vi.restoreAllMocks();
});

/**
 * The CRS has to be set before the camera moves. Without animation the view is settled when this
 * resolves, centred on 52 north and 21 east, which the expected boxes and places below rely on.
 */
async function openMap(crsCode = 'EPSG:3857', height = 100_000): Promise<void> {
  widget.prepare(await models.crsManager.getCRS(crsCode));
  await widget.moveCamera({ center: { latitude: 52, longitude: 21 }, height, animationTime: 0 });
}

/**
 * Holds the parts of a cluster that differ between tests. Without sources there is one legend
 * entry with the layer name roads, and without an image the style is empty.
 */
interface Sketch {
  readonly service: PlainObject;
  readonly image?: PlainObject;
  /** For each legend entry one record, or several. */
  readonly sources?: readonly (PlainObject | PlainObject[])[];
}

/**
 * Dresses the sketch up as a cluster and hands it to the creator. The cast hides that just a few
 * fields exist: a creator that starts to read another one gets undefined here until it is added.
 * The opacity of 0.5 is what later expectations refer to.
 */
async function createLayer(createLayer: LayerCreator<L.Layer>, sketch: Sketch, crsCode = 'EPSG:3857') {
  const { service, image = {}, sources = [{ layerName: 'roads' }] } = sketch;
  const getLegendEntries = () =>
    sources.map((source) => ({
      getDataset: async () => ({
        // Flattening treats one record and a list alike: a lone roads record gives one source, and
        // the pair in the Bing tests gives two sources of the same entry.
        getSources: async () =>
          [source]
            .flat()
            .map((own) => ({ getLayerName: async () => own.layerName, toAsset: async () => own })),
      }),
    }));
  const crs = await models.crsManager.getCRS(crsCode);
  const cluster = { service, crs, style: { image }, opacity: 0.5, getLegendEntries };
  return (await createLayer(cluster as unknown as CrsAwareCluster)) as DisplayedLayer<L.Layer>;
}

/**
 * Resolves when the layer reports that it has loaded, even if it shows no image. The addresses are
 * those of all images in the container, so a layer left from an earlier call would be counted too.
 */
async function show(layer: L.Layer): Promise<string[]> {
  await new Promise<void>((onLoad) => widget.addLayer(layer, { ...deaf, onLoad }));
  return [...container.querySelectorAll('img')].map(({ src }) => src);
}

describe('a map service', () => {
  // Shared by the tests of this group, so a test that uses createWmsLayer first sets the answer it
  // needs.
  const detector = { getServiceMetadata: vi.fn(), verifyIfLayerSupportsCrs: vi.fn() };
  const createWmsLayer = wmsLayerCreator({
    ...models,
    capabilitiesDetectorFactory: { create: () => detector },
  });
  // The address brings parameters of its own. The one named map has to survive, whereas FORMAT
  // must give way to the format of the style despite its capitals.
  const service = { id: 'maps', type: 'wmsService', url: `${picture}?FORMAT=image/gif&map=world` };
  /** Warsaw in the units of each CRS, in the order in which the service must read it. */
  const places = {
    'EPSG:4326': { north: 52, east: 21 },
    'EPSG:3857': { north: 6_800_125, east: 2_337_709 },
    'EPSG:2180': { north: 486_000, east: 637_000 },
  };

  // Version 1.3.0 follows the axis order of the CRS, which puts north first in EPSG:4326 and
  // EPSG:2180, while 1.1.1 puts east first. The name of the CRS parameter changes with the version
  // as well.
  it.each<[crsCode: keyof typeof places, version: string, first: 'north' | 'east', systemKey: string]>([
    ['EPSG:4326', '1.1.1', 'east', 'srs'],
    ['EPSG:4326', '1.3.0', 'north', 'crs'],
    ['EPSG:3857', '1.3.0', 'east', 'crs'],
    ['EPSG:2180', '1.3.0', 'north', 'crs'],
  ])('in %s and version %s gets boxes with the %s first, tiled and single', async (...row) => {
    const [crsCode, version, first, systemKey] = row;
    const { north, east } = places[crsCode];
    // Warsaw is put in the same order as the box. In EPSG:4326 it is 52,21 with north first and
    // 21,52 with east first, so a box with swapped axes would not contain it.
    const [x, y] = first === 'north' ? [north, east] : [east, north];
    detector.getServiceMetadata.mockResolvedValue({ version });
    for (const singleTile of [false, true]) {
      await openMap(crsCode);
      const sketch = { service, image: { singleTile, format: 'image/png', transparent: true } };
      const { layer } = await createLayer(createWmsLayer, sketch, crsCode);
      const requests = (await show(layer)).map((address) => new URL(address).searchParams);
      const boxes = requests.map((request) => request.get('bbox')!.split(',').map(Number));
      // One match is enough, because among several tiles the point may lie in just one.
      expect(boxes.some(([x1, y1, x2, y2]) => x1! <= x && x <= x2! && y1! <= y && y <= y2!)).toBe(true);
      expect(requests[0]!.get(systemKey)).toBe(crsCode);
      expect(requests[0]!.get('map')).toBe('world');
      // Otherwise the images of the tiled round could be collected again in the single one.
      widget.removeLayer(layer);
    }
  });

  it('shows all legend entries at once', async () => {
    detector.getServiceMetadata.mockResolvedValue({ version: '1.3.0' });
    await openMap();
    const image = { singleTile: true, format: 'image/png', transparent: true };
    const sources = ['a', 'b', 'c'].map((layerName) => ({ layerName }));
    const { layer } = await createLayer(createWmsLayer, { service, image, sources });
    const [address] = await show(layer);
    // Fixes the parameters and their order up to the box, whose numbers are left open. The single
    // image has the size of the container.
    expect(new URL(address!).search).toMatch(
      /^\?map=world&service=WMS&request=GetMap&version=1.3.0&layers=a%2Cb%2Cc&styles=&format=image%2Fpng&transparent=true&continuousWorld=true&minZoom=0&maxZoom=26&crs=EPSG%3A3857&width=360&height=640&bbox=/,
    );
    // The opacity is set on the element around the images, not on the images themselves.
    expect(container.querySelector<HTMLElement>('.leaflet-layer')!.style.opacity).toBe('0.5');
  });

  // The detector answers without a version in both rows. A version in the record is then used with
  // a warning; with no metadata in the record, 1.1.1 is used and an error logged.
  it.each([
    [{ version: '1.1.0' }, '1.1.0', 'warn'],
    [undefined, '1.1.1', 'error'],
  ] as const)('that does not tell its version is asked in that of its record: %o', async (...row) => {
    const [serviceMetadata, version, level] = row;
    detector.getServiceMetadata.mockResolvedValue({});
    const log = vi.spyOn(console, level).mockImplementation(() => {});
    const { layer } = await createLayer(createWmsLayer, { service: { ...service, serviceMetadata } });
    expect((layer as L.TileLayer.WMS).wmsParams?.version).toBe(version);
    expect(log).toHaveBeenCalledOnce();
  });

  // This creator gets no detector, so 1.1.1 has to come without any answer being prepared.
  it('of the platform is not asked for its version', async () => {
    const { layer } = await createLayer(zentroPlatformWmsLayerCreator(models), { service });
    expect((layer as L.TileLayer.WMS).wmsParams?.version).toBe('1.1.1');
  });

  it('of the platform is asked at the address that admits the user, for its compound names', async () => {
    await openMap();
    const createZentroLayer = zentroPlatformWmsLayerCreator({
      ...models,
      layerAuthorizationProviderFactory: { create: () => ({ getAuthorizedUrl: async () => picture }) },
      // The service id passed in is the last part of the service's address: /services/harbour
      // turns roads into harbour.roads. The request itself goes to the authorized address instead.
      compoundIdGenerator: (name, serviceId) => `${serviceId}.${name}`,
    });
    const service = { id: 'maps', type: 'zentroPlatformWmsService', url: '/services/harbour' };
    const sources = [{ layerName: 'roads' }, { layerName: 'quays' }];
    const [address] = await show((await createLayer(createZentroLayer, { service, sources })).layer);
    expect(address!.startsWith(picture)).toBe(true);
    expect(new URL(address!).searchParams.get('layers')).toBe('harbour.roads,harbour.quays');
  });
});

describe('a picture of the whole view', () => {
  const createWmsLayer = zentroPlatformWmsLayerCreator(models);
  const service = { id: 'maps', type: 'zentroPlatformWmsService', url: picture };
  const image = { singleTile: true };
  const countPictures = () => container.querySelectorAll('img').length;

  it('is that of the last view, however fast the map moves', async () => {
    await openMap();
    const { layer } = await createLayer(createWmsLayer, { service, image });
    const onLoad = vi.fn();
    // Not awaited, so that both moves begin while the first picture may still be on its way.
    widget.addLayer(layer, { ...deaf, onLoad });
    await widget.moveCamera({ center: { latitude: 50, longitude: 20 }, height: 100_000, animationTime: 0 });
    await widget.moveCamera({ center: { latitude: 49, longitude: 19 }, height: 100_000, animationTime: 0 });
    await vi.waitFor(() => expect(onLoad).toHaveBeenCalledOnce());
    const [{ src }] = container.querySelectorAll('img') as unknown as [HTMLImageElement];
    const [west, , east] = new URL(src).searchParams.get('bbox')!.split(',').map(Number);
    // Longitude 19 lies at 19 / 180 × 20,037,508, about 2,115,070 metres. The precision of -4
    // allows a difference below 5,000, while the earlier view at longitude 20 would be some
    // 111,000 off.
    expect((west! + east!) / 2).toBeCloseTo((19 / 180) * 20_037_508, -4);
    expect(countPictures()).toBe(1);
  });

  it('is not asked for where it would be a strip, and a lost one is not waited for', async () => {
    await openMap();
    const strip = await createLayer(createWmsLayer, { service, image });
    container.style.height = '20px';
    // Leaflet remembers the size of its container, so it has to be told to measure again. At a
    // height of 20 pixels the layer must still report that it has loaded, or show would not
    // resolve.
    widget.getMap().invalidateSize();
    expect(await show(strip.layer)).toEqual([]);
    // Gives back the height that other tests count on. The growth alone must make the layer ask
    // for its picture, without being added anew.
    container.style.height = '640px';
    widget.getMap().invalidateSize();
    await vi.waitFor(() => expect(countPictures()).toBe(1));
    widget.removeLayer(strip.layer);
    // This address yields no picture, yet show has to resolve. The image element stays in the page
    // but hidden, so no broken picture appears.
    const lost = await createLayer(createWmsLayer, { service: { ...service, url: '/nowhere.png' }, image });
    await show(lost.layer);
    expect(container.querySelector('img')!.style.visibility).toBe('hidden');
  });
});

it('a reload fetches images past every cache', async () => {
  await openMap();
  // Tile coordinates go into the fragment, which is not sent to the server: each tile loads the
  // same picture, but its address still tells which tile it is.
  const service = { type: 'osmService', url: `${picture}#{z}/{x}/{y}`, subdomains: ['a'] };
  const { layer } = await createLayer(createOsmLayer, { service });
  const before = await show(layer);
  expect(before[0]).toMatch(/\.png#\d+\/\d+\/\d+$/);
  widget.reload();
  // Read without waiting for a load, so the new addresses must be set by the time reload returns.
  const [first] = [...container.querySelectorAll('img')].map(({ src }) => src);
  expect(first).toMatch(/#\d+\/\d+\/\d+\?[\w-]+=\d+$/);
});

it('the settings of a tile service fill the places of its address', async () => {
  await openMap();
  const service = {
    type: 'hereService',
    url: `${picture}#{type}/{mapId}/{layerName}/{size}/{format}/{appId}/{s}`,
    tileType: 'maptile',
    mapId: 'newest',
    tileSize: 256,
    tileFormat: 'png8',
    appId: 'me',
    subdomains: '1',
  };
  // The layer name comes from the source and the other values from the service. A single subdomain
  // leaves no choice for {s}, which keeps the address predictable.
  const { layer } = await createLayer(createHereLayer, { service, sources: [{ layerName: 'normal.day' }] });
  expect((await show(layer))[0]).toContain('#maptile/newest/normal.day/256/png8/me/1');
});

describe('an image file', () => {
  const create = simpleImageLayerCreator(models);
  // The order is south, west, north, east, so the picture surrounds the map's centre at 52, 21.
  const service = { url: picture, crs: 'EPSG:4326', boundingBox: [51, 20, 53, 22] };

  it('lies on the ground that its service names, among the tiles', async () => {
    await openMap();
    const { layer } = await createLayer(create, { service });
    await show(layer);
    const { left, top, right, bottom } = container
      .querySelector('.leaflet-tile-pane img')!
      .getBoundingClientRect();
    // The upper left corner is north and west, 53 and 20; the lower right is south and east, 51
    // and 22.
    expect({ x: left, y: top }).toEqual({ ...widget.toScreenPoint({ latitude: 53, longitude: 20 }) });
    expect({ x: right, y: bottom }).toEqual({ ...widget.toScreenPoint({ latitude: 51, longitude: 22 }) });
  });

  it.each([
    [{ boundingBox: null }, 'InvalidArgument: boundingBox must be provided and must be an array'],
    [{ crs: null }, 'InvalidArgument: crs must be provided and must be a string value'],
  ])('is refused without its place: %o', async (changes, message) => {
    // The null replaces the valid value in the spread. No map is open, so the refusal must come
    // from creating the layer, not from showing it.
    await expect(createLayer(create, { service: { ...service, ...changes } })).rejects.toThrow(message);
  });
});

describe('Bing Maps', () => {
  const source = { imagerySet: 'Road', culture: 'pl-PL' };
  // The space in the key shows that it is encoded when it fills its place: the request is expected
  // to hold top%20secret.
  const service = { key: 'top secret', url: 'http://imagery.example/{imagerySet}?key={bingMapsKey}' };
  const resource = { imageUrl: `${picture}#{subdomain}/{quadkey}/{culture}`, imageUrlSubdomains: ['t0'] };
  // The client gives the same metadata for any address. The layer is returned as a promise that is
  // not awaited, so that tests can also expect it to fail.
  const create = (metadata: unknown, changes: PlainObject = {}, url = service.url) => {
    const client = vi.fn(async () => metadata);
    const sources = [[{ ...source, ...changes }, { imagerySet: 'Aerial' }]];
    return {
      client,
      layer: createLayer(bingMapsLayerCreator(client), { service: { ...service, url }, sources }),
    };
  };

  it('are shown by the tiles that the service names for the imagery set of the first source', async () => {
    // Each digit joins one bit of x with twice the bit of y, highest first. With x = 011 and y =
    // 101 this gives 0+2, 1+0 and 1+2, hence 213.
    expect(quadkeyOf({ x: 3, y: 5, z: 3 })).toBe('213');
    await openMap();
    const { client, layer } = create({ resourceSets: [{ resources: [resource] }] });
    // A quadkey has one digit per zoom level, so the pattern also demands level 10 or deeper.
    expect((await show((await layer).layer))[0]).toMatch(/#t0\/[0-3]{10,}\/pl-PL$/);
    expect(client).toHaveBeenCalledWith('http://imagery.example/Road?key=top%20secret');
  });

  it('come over https where the service is asked so', async () => {
    const metadata = {
      resourceSets: [{ resources: [{ ...resource, imageUrl: 'http://tiles.example/{quadkey}' }] }],
    };
    const { layer } = await create(metadata, {}, 'https://imagery.example').layer;
    // The metadata names an http address, but the service itself was asked over https, and that
    // scheme wins. No map is needed to work out a tile's address.
    expect((layer as L.TileLayer).getTileUrl({ x: 3, y: 5, z: 3 } as L.Coords)).toBe(
      'https://tiles.example/213',
    );
  });

  // Both rows answer with empty metadata. That the second still fails for its imagery set shows
  // that the set is checked before the metadata can cause an error.
  it.each([
    [
      {},
      {},
      'ConnectionError: Cannot retrive Bing Maps metadata: InvalidState: object containing metadata is invalid',
    ],
    [
      {},
      { imagerySet: 'Moon' },
      "InvalidArgument: only 'Aerial', 'AerialWithLabels', 'Road' are suppored as imagerySet",
    ],
  ])('fail for the answer %o to %o', async (metadata, changes, message) => {
    await expect(create(metadata, changes).layer).rejects.toThrow(message);
  });
});

describe('search results', () => {
  // Places are given in EPSG:4326, latitude first, whatever the CRS of the map.
  const pinAt = async (latitude: number, longitude: number, properties = {}) =>
    new Feature(new Point(await models.crsManager.getCRS('EPSG:4326'), [latitude, longitude]), properties);

  async function showResults(tooltipManager?: Map2DTooltipManager, crsCode?: string) {
    await openMap(crsCode);
    // A Subject replays nothing to late subscribers, so tests send records after the layer has
    // been added. It also lets them end the reading with an error at a moment they choose.
    const records = new Subject<Feature>();
    const provider = { getRecordset: async () => ({ getRecords: () => records }) };
    const { layer } = await createLayer(
      searchLayerCreator(provider, tooltipManager),
      { service: {} },
      crsCode,
    );
    const listener = { ...deaf, onLoad: vi.fn(), onFailure: vi.fn() };
    widget.addLayer(layer, listener);
    return { records, layer, listener, pins: () => (layer as L.FeatureGroup).getLayers() as L.Marker[] };
  }

  it('are pins as they arrive, and stay when the reading fails', async () => {
    const { records, listener, pins } = await showResults();
    records.next(await pinAt(52, 21));
    expect(pins().map((pin) => [pin.getLatLng(), pin.options.opacity])).toEqual([[L.latLng(52, 21), 0.5]]);
    // The stream is still open, so the pin is visible although loading has not been reported.
    expect(listener.onLoad).not.toHaveBeenCalled();
    records.error(new Error('no answer'));
    expect(pins()).toHaveLength(1);
    expect(listener.onFailure).toHaveBeenCalledOnce();
  });

  // EPSG:2180 is a transverse Mercator projection around 19 east. Longitude 110 is 91 degrees
  // away, past the quarter turn where such a projection folds back onto the near side; longitude 2
  // is well within it.
  it.each([
    ['EPSG:3857', [21, 2, 110]],
    ['EPSG:2180', [21, 2]],
  ])('in %s leave out what the projection would put on the wrong land', async (crsCode, longitudes) => {
    const { records, pins } = await showResults(undefined, crsCode);
    for (const place of [await pinAt(52, 21), await pinAt(49, 2), await pinAt(-1, 110)]) records.next(place);
    expect(pins().map((pin) => pin.getLatLng().lng)).toEqual(longitudes);
  });

  it('are no longer read once they have left the map', async () => {
    const { records, layer } = await showResults();
    // Tells whether the Subject has a subscriber, so it turns false when the layer unsubscribes.
    expect(records.observed).toBe(true);
    widget.removeLayer(layer);
    expect(records.observed).toBe(false);
  });

  it('can have a tooltip, which follows the pointer until a click pins it', async () => {
    const panel = Object.assign(document.createElement('div'), { id: 'moreInfo' });
    document.body.append(panel);
    // Tied to the lifetime, the panel goes away even if an expectation below fails.
    lifetime.add(() => panel.remove());
    const fillMoreInfoPanel = vi.fn();
    // Returns the requested kind as text, which reveals the template used. The onclick attribute
    // must be gone from the pop-up.
    const getTemplateForType = (kind: string) => `<b onclick="steal()">${kind}</b>`;
    const { records, pins } = await showResults(
      new Map2DTooltipManager({ getTemplateForType, fillMoreInfoPanel }, new I18n({})),
    );
    // Both properties end up in lower case in class names: HerePlaces and Town give
    // tooltip-hereplaces-town.
    records.next(await pinAt(52, 21, { serviceType: 'HerePlaces', type: 'Town' }));
    const pin = pins()[0]!;
    // Sends the events in order and gives the pop-up's element if it is open afterwards. They must
    // bubble, because Leaflet listens for mouse events on the map's container.
    const popupAfter = (...types: string[]) => {
      for (const type of types) pin.getElement()!.dispatchEvent(new MouseEvent(type, { bubbles: true }));
      return pin.isPopupOpen() ? pin.getPopup()!.getElement()! : undefined;
    };

    const hovered = popupAfter('mouseover')!;
    expect(hovered.className).toContain('popup-on-hover tooltip-hereplaces tooltip-hereplaces-town');
    expect(hovered.querySelector('b')!.outerHTML).toBe('<b>tooltip</b>');
    expect(hovered.querySelector('a')!.text).toBe('More info');
    expect(popupAfter('mouseout')).toBeUndefined();

    // The click comes between entering and leaving, so the pop-up outlasts the mouseout.
    const pinned = popupAfter('mouseover', 'click', 'mouseout')!;
    expect(pinned.className).toContain('popup-on-click');
    // One call in all: hovering has not filled the panel, the click has.
    expect(fillMoreInfoPanel.mock.calls).toEqual([[getTemplateForType('detailed')]]);
    pinned.querySelector<HTMLElement>('.leaflet-popup-close-button')!.click();
    // Closing the pinned pop-up must also end the pinning, so that hovering works again.
    expect(popupAfter('mouseover')!.className).toContain('popup-on-hover');
  });
});
