/*
 * Drives the position provider and the locating and following modes through a faked browser
 * geolocation, so that a test decides when the device answers and what it says. The set-up joins
 * the real provider and coordinate transformer to fakes of the map, the camera, the indicator and
 * the alerts. A request must have been started before it is answered, since an answer goes to the
 * callbacks of the latest recorded call. What came of it is then read from the spies: camera
 * moves, alerts and cleared watches.
 */
import { firstValueFrom } from 'rxjs';
import { afterEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { CoordinatesTransformer } from '../../geo';
import { mapCrs } from '../../geo/crs.fixture';
import { Lifetime } from '../../kernel/lifetime';
import { nextTask } from '../../kernel/promises';
import type { EastNorthBox } from '../../map';
import {
  LocateMe,
  PositionRecenteringModeController,
  PositionTrackingModeController,
} from './position-modes';
import { PositionProvider } from './position-provider';

// Without this, the setTimeout faked by one test would stay faked for those that run after it.
afterEach(() => void vi.useRealTimers());

/**
 * The device speaks longitude first, whereas EPSG:4326 as display CRS has the latitude first. So
 * isAt(21, 52) comes out as [52, 21] in the expectations.
 */
function setUp(displayCrs = 'EPSG:4326') {
  const lifetime = new Lifetime();
  // Runs also when the test fails, so what is bound to the lifetime does not outlive its test.
  onTestFinished(() => lifetime.end());
  // The 7 is the watch id that clearWatch must be given back.
  const geolocation = { getCurrentPosition: vi.fn(), watchPosition: vi.fn(() => 7), clearWatch: vi.fn() };
  const positionProvider = new PositionProvider({
    shell: { platform: { navigator: { geolocation } } },
    models: {
      crsManager: { getCRS: async () => mapCrs('EPSG:4326', 'enu') },
      coordinatesTransformer: new CoordinatesTransformer(),
    },
    workspace: { currentCrsProvider: { getCurrentDisplayCrs: async () => mapCrs(displayCrs) } },
  });
  // West, south, east, north, whatever the axis order of the display CRS. Longitude 22 is thus
  // exactly on the eastern edge.
  const view: EastNorthBox = [20, 50, 22, 53];
  const inputs = {
    positionProvider,
    cameraPositionHandle: { setCameraPosition: vi.fn() },
    map: { getMapAdapter: async () => ({ getBoundingBox: async () => view, getHeight: async () => 5000 }) },
    indicator: { show: vi.fn(async (position) => position), hide: vi.fn(async () => {}) },
    alerts: { show: vi.fn(), hide: vi.fn() },
    lifetime,
  };
  /** Lets the device answer the last request of a kind, and everybody react. */
  const device = (request: 'getCurrentPosition' | 'watchPosition') => {
    // Callback 0 is the one for success and 1 the one for failure, in the order in which the
    // geolocation functions take them.
    const answer = async (callback: 0 | 1, value: unknown) => {
      // Runs synchronously within the call, before the first await. If no request of this kind was
      // made yet, there is no last call and this throws.
      (geolocation[request].mock.lastCall as unknown as ((value: unknown) => void)[])[callback]!(value);
      // Reactions pass through several promises, among them the async fakes of the map and the
      // CRS. Checking straight after the callback would come too early.
      for (let turn = 0; turn < 5; turn++) await nextTask();
    };
    return {
      answer: (value: unknown) => answer(0, value),
      isAt: (longitude: number, latitude: number) =>
        answer(0, { coords: { longitude, latitude, accuracy: 9 } }),
      fails: (code: number) => answer(1, { code, message: `Code ${code}` }),
    };
  };
  // One row for each camera move: both coordinates in the axis order of their CRS, then the
  // height.
  const moves = () =>
    inputs.cameraPositionHandle.setCameraPosition.mock.calls.map(([{ geoPosition, height }]) => [
      ...geoPosition.getCoords(),
      height,
    ]);
  return {
    ...inputs,
    inputs,
    geolocation,
    once: device('getCurrentPosition'),
    watch: device('watchPosition'),
    moves,
  };
}

describe('the provider', () => {
  it('answers in the display CRS, with the accuracy in metres', async () => {
    const { positionProvider, once } = setUp('EPSG:3857');
    // The order counts: the request has to register its callbacks before isAt looks for them.
    const [{ geometry, accuracy }] = await Promise.all([
      positionProvider.getCurrentPosition(),
      once.isAt(180, 0),
    ]);
    // Longitude 180 is half the equator's length in Web Mercator, about 20,037,508 m east. The
    // accuracy stays 9, as it is no coordinate.
    expect([...geometry.getCoords(), accuracy]).toEqual([
      expect.closeTo(20_037_508, 0),
      expect.closeTo(0),
      9,
    ]);
  });

  it('refuses an answer that is no position', async () => {
    const { positionProvider, once } = setUp();
    await expect(Promise.all([positionProvider.getCurrentPosition(), once.answer(null)])).rejects.toThrow(
      'NavigatorError: InvalidState: Invalid position object',
    );
  });

  it('ends a plain watch with the first failure, and tells it on a result watch, which goes on', async () => {
    const { positionProvider, watch, geolocation, lifetime } = setUp();
    const plain = firstValueFrom(positionProvider.getCurrentPositionStream());
    // The subscription made by firstValueFrom is what opens the watch that fails here.
    await expect(Promise.all([plain, watch.fails(1)])).rejects.toThrow('NavigatorError: Code 1');
    expect(geolocation.clearWatch.mock.calls).toEqual([[7]]);

    // On a result stream a failure is a value like the others, so its code is expected between the
    // two positions.
    const results: unknown[] = [];
    lifetime.subscribe(positionProvider.getCurrentPositionResultStream(), ({ type, value }) =>
      results.push(type === 'error' ? value.code : value.geometry.getCoords()),
    );
    // All three callbacks are called before anything is awaited, so this also shows that answers
    // in quick succession keep their order.
    await Promise.all([watch.isAt(21, 52), watch.fails(1), watch.isAt(22, 53)]);
    expect(results).toEqual([[52, 21], 1, [53, 22]]);
  });
});

describe('locating', () => {
  it('gives each locate its own three seconds', async () => {
    // Only these two are faked: the seconds stand still while promises and nextTask go on.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    const { inputs, once, indicator, moves } = setUp();
    const locateMe = new LocateMe(inputs);
    locateMe.activate();
    await once.isAt(21, 52);
    vi.advanceTimersByTime(2000);
    locateMe.activate();
    await once.isAt(22, 53);
    // Forgets earlier calls, so that only a hide caused by the passing of time counts below.
    indicator.hide.mockClear();
    // The first locate's three seconds would be over 1000 ms after the second locate. Silence up
    // to 2999 ms shows that the older timer no longer counts.
    vi.advanceTimersByTime(2999);
    expect(indicator.hide).not.toHaveBeenCalled();
    vi.advanceTimersByTime(1);
    expect(indicator.hide).toHaveBeenCalledOnce();
    expect(moves()).toEqual([
      [52, 21, 700],
      [53, 22, 700],
    ]);
  });

  it('tells how each locate has ended, also one that was cleared while it waited', async () => {
    const { inputs, once, moves } = setUp();
    const locateMe = new LocateMe(inputs);
    const told: string[] = [];
    locateMe.on('finished', (_event, position) => void told.push(`finished ${position?.accuracy}`));
    locateMe.on('error', (_event, error) => void told.push(String(error)));
    // One locate each that is answered, that fails and that is cleared. The clear method is handed
    // over without its object, so it has to work unbound.
    for (const end of [() => once.isAt(21, 52), () => once.fails(3), locateMe.clear]) {
      locateMe.locate();
      await end();
    }
    // Answers the request of the cleared locate. It must neither tell a second end nor move the
    // camera, hence the single move below.
    await once.isAt(22, 53);
    expect(told).toEqual(['finished 9', 'Error: NavigatorError: Code 3', 'finished undefined']);
    expect(moves()).toEqual([[52, 21, 700]]);
  });

  it.each(['finds', 'fails'])('is silent when it was dropped before the device %s', async (outcome) => {
    const { inputs, once, indicator, alerts, moves } = setUp();
    const locateMe = new LocateMe(inputs);
    const onFinished = vi.fn();
    locateMe.on('finished', onFinished);
    locateMe.activate();
    locateMe.deactivate();
    expect(alerts.hide).toHaveBeenLastCalledWith('acquiring');
    await (outcome === 'finds' ? once.isAt(21, 52) : once.fails(3));
    expect([moves(), indicator.show.mock.calls, onFinished.mock.calls]).toEqual([[], [], []]);
    // The alert from the activation is the only one: a failure that arrives after the drop is not
    // shown.
    expect(alerts.show.mock.calls).toEqual([['acquiring']]);
  });
});

describe('following', () => {
  it('recentres only beyond the edge of the view, also where the north comes first', async () => {
    const { inputs, watch, moves } = setUp();
    new PositionRecenteringModeController(inputs).activate();
    // From the middle to the edge at 22 the camera rests, and only 22.1 moves it. Comparing
    // without regard to the axis order would hold latitude 52 against 20 to 22 and move it at
    // once.
    for (const longitude of [21, 22, 22.1]) await watch.isAt(longitude, 52);
    expect(moves()).toEqual([[52, 22.1, 5000]]);
  });

  it('outlasts a lost signal and a trip beyond the map, which it tells once', async () => {
    const { inputs, watch, moves, alerts, geolocation } = setUp('EPSG:2180');
    new PositionTrackingModeController(inputs).activate();
    await watch.fails(3);
    await watch.isAt(2, 48);
    // This is 90 degrees from the grid's central meridian of 19, on the equator, where a
    // transverse Mercator projection breaks down. It must count as outside too, without a second
    // alert.
    await watch.isAt(109, 0);
    await watch.isAt(19, 52);
    expect(alerts.show.mock.calls).toEqual([['outside']]);
    // On the central meridian the easting is 500,000. The height remains the 5000 that the map
    // reports.
    expect(moves()).toEqual([[expect.closeTo(500_000), expect.closeTo(459_309, 0), 5000]]);
    expect(geolocation.clearWatch).not.toHaveBeenCalled();
  });
});
