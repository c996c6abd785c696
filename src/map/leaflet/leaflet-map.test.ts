/*
 * Tests LeafletMap in a page with real layout, through its public methods and, for moves by hand,
 * through the Leaflet map beneath. Each test makes its own container and widget, which the shared
 * lifetime clears away afterwards. The clock that the widget reads is held still, so a test
 * decides by passSeconds whether a move counts as the camera's or the user's. Animations and
 * resizes still take real time and are waited for.
 */
import L from 'leaflet';
import layersUrl from 'leaflet/dist/images/layers.png';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { projectedCrsAssets } from '../../geo/crs.fixture';
import { Lifetime } from '../../kernel/lifetime';
import { SCHEMA_V10 } from '../../model/document/schema-versions';
import { modelsOf } from '../../model/models.fixture';
import { crses } from '../../model/sample/maps';
import type { CameraTarget } from '../map-widget';
import { LeafletMap } from './leaflet-map';
import './map.css';

const { crsManager } = modelsOf({
  schema: SCHEMA_V10,
  crses: [...crses, ...projectedCrsAssets.slice(0, 2)] as never,
});

/**
 * Helpers read this variable when they are called, so each test hangs its container and widget on
 * a lifetime of its own.
 */
let lifetime = new Lifetime();
afterEach(() => {
  lifetime.end();
  lifetime = new Lifetime();
  // Gives performance.now back its real implementation after passSeconds.
  vi.restoreAllMocks();
});

/**
 * The default size puts the middle of the view at pixel (180, 320), on which several tests rely.
 */
function createContainer(width = 360, height = 640): HTMLElement {
  const container = document.createElement('div');
  container.style.cssText = `position: absolute; inset: 0 auto auto 0; width: ${width}px; height: ${height}px`;
  document.body.append(container);
  lifetime.add(() => container.remove());
  return container;
}

async function createMap(crsCode = 'EPSG:3857', container = createContainer()) {
  // However slow the machine, the map's own moves end in time.
  passSeconds(0);
  const widget = new LeafletMap({
    container,
    minHeight: 800,
    maxHeight: 300_000_000,
    claimPointer: () => false,
    lifetime,
  });
  // The widget has no Leaflet map until it is prepared, so this comes before any other call on it.
  widget.prepare(await crsManager.getCRS(crsCode));
  return { widget, container };
}

const warsaw: CameraTarget = { center: { latitude: 52, longitude: 21 }, height: 100_000, animationTime: 100 };
/**
 * Two digits mean within 0.005 degrees.
 */
const nearWarsaw = { latitude: expect.closeTo(52, 2), longitude: expect.closeTo(21, 2) };
const moves = (widget: LeafletMap) => {
  const listener = vi.fn();
  widget.on('moved', listener);
  return listener;
};
const wait = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds));
/** Time passes for the map, but not for the test. */
const passSeconds = (seconds: number): void => {
  // Read once, outside the mock, which would otherwise call itself. A later call reads the mocked
  // time, so the seconds add up: 0.9 and then 2 put the clock 2.9 seconds ahead.
  const now = performance.now() + seconds * 1000;
  vi.spyOn(performance, 'now').mockImplementation(() => now);
};

/** The widget's animation is over too soon to be polled for. */
const animationOf = (widget: LeafletMap) =>
  new Promise((resolve) => widget.getMap().once('zoomanim', resolve));

describe.each(['EPSG:3857', 'EPSG:4326', 'EPSG:2180'])('a map in %s', (crsCode) => {
  it('stands where the camera says', async () => {
    const { widget } = await createMap(crsCode);
    await widget.moveCamera(warsaw);
    const { latitude, longitude } = widget.getCenter();
    expect([latitude, longitude]).toEqual([expect.closeTo(52, 2), expect.closeTo(21, 2)]);
    // The camera can only come to rest at whole zoom levels, so the height is met roughly: the
    // ratio may be off by less than 0.5.
    expect(widget.getHeight() / warsaw.height).toBeCloseTo(1, 0);
    const pixel = widget.toScreenPoint({ latitude: 52, longitude: 21 });
    expect([pixel.x, pixel.y]).toEqual([180, 320]);
    expect(widget.toLatLng({ x: 180, y: 320 })).toEqual(nearWarsaw);
  });

  it('fits a box into the view, and comes to rest before it says so', async () => {
    const { widget } = await createMap(crsCode);
    await widget.moveCamera(warsaw);
    const moved = moves(widget);
    const box = { south: 51.9, west: 20.9, north: 52.1, east: 21.1 };
    await widget.moveCamera({ ...warsaw, box });
    const zoom = widget.getZoom();
    const { south, west, north, east } = widget.getBounds();
    // The camera lets a box reach beyond the view by 5 percent of the view's size at each side. A
    // box 0.2 degrees wide may thus fill a view of about 0.182 degrees and lose 0.009 at either
    // side, which this allowance covers.
    const overlap = 0.02;
    expect([
      south < 51.9 + overlap,
      west < 20.9 + overlap,
      north > 52.1 - overlap,
      east > 21.1 - overlap,
    ]).toEqual(Array(4).fill(true));
    // Without an upper limit, a view of the whole world would pass as well.
    expect(east - west).toBeLessThan(1);
    // Longer than Leaflet's zoom animation, so a zoom still under way would show as a changed
    // level.
    await wait(300);
    expect(widget.getZoom()).toBe(zoom);
    expect(moved).not.toHaveBeenCalled();
  });
});

it.each(['EPSG:2180', 'EPSG:32633', 'EPSG:3035'])(
  'a map in %s has numbers however far out it is',
  async (crsCode) => {
    const { widget } = await createMap(crsCode, createContainer(1280, 800));
    const berlin = { latitude: 52.5, longitude: 14.5 };
    await widget.moveCamera({ ...warsaw, center: berlin, height: 1e9 });
    // The height asked for is beyond maxHeight, so the lowest level applies. findZoomLimits raises
    // that level for a system without a world until the view no longer spans too much of the
    // plane.
    expect(widget.getZoom()).toBeGreaterThan(2);
    // Two fingers take it beyond its limits for a while.
    widget.getMap().setMinZoom(0).setZoom(0, { animate: false });
    const places = [widget.getBounds(), widget.toLatLng({ x: 0, y: 400 })];
    // Opposite the middles of the three projections, or a quarter of the equator away.
    const pixels = [
      [-52, -170],
      [0, 105],
      [0, 109],
    ].map(([latitude, longitude]) => widget.toScreenPoint({ latitude: latitude!, longitude: longitude! }));
    expect([...places, ...pixels].flatMap(Object.values).every(Number.isFinite)).toBe(true);
    // After the excursion an ordinary move must work again, with its centre in the middle of 1280
    // by 800 pixels.
    await widget.moveCamera({ ...warsaw, center: berlin });
    expect(widget.toScreenPoint(berlin)).toMatchObject({ x: 640, y: 400 });
  },
);

it('tells the corners of its view also where north is far from up', async () => {
  const { widget } = await createMap('EPSG:3035');
  await widget.moveCamera({ ...warsaw, center: { latitude: 69, longitude: -30 } });
  const { south, west, north, east } = widget.getBounds();
  // The bounds name the lower left and upper right corners of the screen, so projecting them back
  // must give exactly these corners.
  expect(widget.toScreenPoint({ latitude: south, longitude: west })).toMatchObject({ x: 0, y: 640 });
  expect(widget.toScreenPoint({ latitude: north, longitude: east })).toMatchObject({ x: 360, y: 0 });
  // The grid is turned so far here that the upper right corner lies west of the lower left one.
  // Sorting the degrees would exchange the two.
  expect(east).toBeLessThan(west);
});

describe('a move', () => {
  it('by hand is told once, at its end; those of the camera are not', async () => {
    const { widget } = await createMap();
    const moved = moves(widget);
    await widget.moveCamera(warsaw);
    // The clock has not moved since the camera did, so this pan falls within the 850 milliseconds
    // in which a move is taken for the widget's own.
    widget.getMap().panBy([30, 0], { animate: false });
    await wait(0);
    expect(moved).not.toHaveBeenCalled();
    // 900 milliseconds are past that limit, so the same pan now counts as the user's.
    passSeconds(0.9);
    widget.getMap().panBy([30, 0], { animate: false });
    await wait(0);
    expect(moved).toHaveBeenCalledOnce();
    passSeconds(2);
    // Two more seconds have gone by, but moveCamera notes the time anew before it moves, so its
    // own move stays untold.
    await widget.moveCamera({ ...warsaw, center: { latitude: 48, longitude: 2 } });
    expect(moved).toHaveBeenCalledOnce();
  });

  it('beyond the edge of the coordinate system leads back to it, and is told once', async () => {
    const { widget } = await createMap('EPSG:2180');
    await widget.moveCamera(warsaw);
    const moved = moves(widget);
    passSeconds(0.9);
    widget.getMap().panBy([0, 5000], { animate: false });
    await wait(0);
    // The way back ends in a move too, made while the first is still being handled; it must not be
    // told a second time.
    expect(moved).toHaveBeenCalledOnce();
    expect(widget.getBounds().south).toBeCloseTo(49, 0);
  });

  it.each(['during', 'just ahead of'])('of the camera is not lost %s a zoom by hand', async (when) => {
    const { widget } = await createMap();
    await widget.moveCamera(warsaw);
    widget.addLayer(L.tileLayer(layersUrl));
    widget.zoomBy(1);
    // Listening starts before anything is awaited, or the event could pass unheard.
    const animation = animationOf(widget);
    if (when === 'during') {
      await animation;
      expect(document.querySelector('.leaflet-zoom-anim')).not.toBeNull();
    }
    // In the second case the zoom has been asked for but its animation has not begun. The camera
    // must wait for it all the same.
    await widget.moveCamera({ ...warsaw, center: { latitude: 48, longitude: 2 } });
    // Proves that the zoom did run and was not simply dropped in favour of the camera.
    await animation;
    await widget.waitForZoom();
    expect(widget.getCenter().longitude).toBeCloseTo(2, 1);
  });
});

describe('the size of the map', () => {
  it('sets how far the camera may zoom', async () => {
    const { widget, container } = await createMap();
    await widget.moveCamera({ ...warsaw, height: 1 });
    // A height of 1 is below minHeight, so the camera stops at the highest level that 800 metres
    // allow in this container.
    expect(widget.getZoom()).toBe(17);
    container.style.height = '1920px';
    // A taller container shows the same 800 metres at a finer resolution, which allows one level
    // more. The limit follows only after the resize watcher's delay, hence the polling.
    await vi.waitFor(() => expect(widget.getMap().getMaxZoom()).toBe(18));
    expect(widget.getSize()).toMatchObject({ x: 360, y: 1920 });
  });

  it('may be gone for a while', async () => {
    const { widget, container } = await createMap();
    await widget.moveCamera(warsaw);
    const moved = moves(widget);
    const zoom = widget.getZoom();
    for (const display of ['none', 'block']) {
      // Moves the clock past the time of the camera's own move, so that any move caused by hiding
      // or showing the map would be told and fail the test.
      passSeconds(1);
      container.style.display = display;
      // Outlasts the 100 milliseconds that the resize watcher waits.
      await wait(150);
    }
    expect(widget.getZoom()).toBe(zoom);
    expect(moved).not.toHaveBeenCalled();
  });

  it('may come after the camera', async () => {
    const { widget, container } = await createMap('EPSG:3857', createContainer(0, 0));
    await widget.moveCamera(warsaw);
    // No level can be worked out for a height without a size. The widget keeps the target and
    // repeats the move once the container has one.
    expect(widget.getZoom()).toBe(0);
    const moved = moves(widget);
    Object.assign(container.style, { width: '360px', height: '640px' });
    await vi.waitFor(() => expect(widget.getHeight() / warsaw.height).toBeCloseTo(1, 0));
    expect(widget.getCenter()).toEqual(nearWarsaw);
    expect(moved).not.toHaveBeenCalled();
  });
});

describe('a layer', () => {
  const listen = () => ({ onLoading: vi.fn(), onLoad: vi.fn(), onFailure: vi.fn(), onRecovery: vi.fn() });

  it('tells when it has loaded, also one that has nothing to load here, or fails', async () => {
    const { widget } = await createMap();
    await widget.moveCamera(warsaw);
    const [tiles, far, lost] = [listen(), listen(), listen()];
    widget.addLayer(L.tileLayer(layersUrl), tiles);
    // The map stands closer than level 2, so Leaflet requests no tiles for this layer and fires no
    // load event.
    widget.addLayer(L.tileLayer(layersUrl, { maxZoom: 2 }), far);
    widget.addLayer(
      L.imageOverlay('data:text/plain,no picture', [
        [52, 21],
        [53, 22],
      ]),
      lost,
    );
    // Checked before anything is awaited: addLayer itself reports the layer with nothing to load,
    // while the visible tiles are still under way.
    expect(far.onLoad).toHaveBeenCalledOnce();
    expect(tiles.onLoading).toHaveBeenCalledOnce();
    expect(tiles.onLoad).not.toHaveBeenCalled();
    // The overlay's data is no picture, yet its listener must hear an end of loading, or whoever
    // waits for all layers would wait forever.
    await vi.waitFor(() =>
      expect([tiles, lost].map(({ onLoad }) => onLoad.mock.calls.length)).toEqual([1, 1]),
    );
  });

  it('widens the range of zoom levels, unless a script has set it', async () => {
    const { widget } = await createMap();
    await widget.moveCamera(warsaw);
    // With no layer on the map, the levels are the map's own limits.
    expect(widget.getZoomLevels()).toEqual([0, 17]);
    for (const [minZoom, maxZoom] of [
      [3, 9],
      [5, 12],
    ] as const) {
      widget.addLayer(L.tileLayer(layersUrl, { minZoom, maxZoom }));
    }
    // The lowest of 3 and 5 and the highest of 9 and 12.
    expect(widget.getZoomLevels()).toEqual([3, 12]);
    widget.setZoomLevels([1, 2]);
    expect(widget.getZoomLevels()).toEqual([1, 2]);
  });

  it('stays through a change of the map, and its listener ends with it', async () => {
    const { widget, container } = await createMap();
    await widget.moveCamera(warsaw);
    const layer = L.tileLayer(layersUrl);
    const listener = listen();
    widget.addLayer(layer, listener);
    await vi.waitFor(() => expect(listener.onLoad).toHaveBeenCalledOnce());
    // Replaces the Leaflet map beneath. The new one has no view yet, so the camera has to be
    // placed again before tiles load.
    widget.prepare(await crsManager.getCRS('EPSG:4326'));
    await widget.moveCamera(warsaw);
    expect(container.querySelectorAll('.leaflet-map-pane')).toHaveLength(1);
    expect(container.querySelectorAll('.leaflet-tile').length).toBeGreaterThan(0);
    // The second load comes from the new map, through the listener that was given only once.
    await vi.waitFor(() => expect(listener.onLoad).toHaveBeenCalledTimes(2));
    widget.removeLayer(layer);
    expect(container.querySelectorAll('.leaflet-tile')).toHaveLength(0);
    // The layer can still fire events after its removal, but the widget has taken its handlers
    // off.
    layer.fire('load');
    expect(listener.onLoad).toHaveBeenCalledTimes(2);
  });
});

it('tells where a pointer acts, and a long press once', async () => {
  const { widget, container } = await createMap();
  await widget.moveCamera(warsaw);
  const events: unknown[] = [];
  widget.on('pointer', (_event, { type, position }) =>
    events.push([type, Math.round(position.latitude), Math.round(position.longitude)]),
  );
  // The container sits in the page's upper left corner, so these client coordinates are the middle
  // of the map, where the camera looks.
  const act = (type: string) =>
    container.dispatchEvent(new MouseEvent(type, { bubbles: true, clientX: 180, clientY: 320 }));
  // A web view that simulates a long press, and one that tells it late.
  for (const type of ['pointerdown', 'contextmenu', 'contextmenu', 'pointerdown', 'contextmenu', 'click'])
    act(type);
  await wait(0);
  // Of the six events three remain: the first long press, the one after the second pointerdown,
  // and the click. The repeated contextmenu is dropped because no pointerdown came between.
  expect(events).toEqual(['contextmenu', 'contextmenu', 'click'].map((type) => [type, 52, 21]));
});

it('leaves nothing in the page when its context has ended', async () => {
  const { widget, container } = await createMap();
  await widget.moveCamera(warsaw);
  // Ending the lifetime also takes the container out of the page, so its parent is kept to put it
  // back.
  const { parentElement } = container;
  // Not even the zoom that it is in goes on.
  widget.addLayer(L.tileLayer(layersUrl));
  widget.zoomBy(1);
  await animationOf(widget);
  expect(container.querySelector('.leaflet-zoom-anim')).not.toBeNull();
  lifetime.end();
  // Time enough for the end of the zoom to run, had it outlived the map.
  await wait(300);
  parentElement!.append(container);
  expect(container.childElementCount).toBe(0);
  // The lifetime has already done its removal, so the container put back is taken out by hand.
  container.remove();
});
