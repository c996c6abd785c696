/*
 * Runs the active camera position with real models and builders, while the lookup of coordinate
 * systems is a function that a test can replace or delay. Most tests load a start position, ask
 * for changes and compare the plain values of the resulting position. They show what a change
 * keeps, how changes wait for the first position and take turns, and that a failed one leaves
 * nothing behind. Zoom buttons run on fake timers, and the last group uses a builder directly.
 */
import { describe, expect, it, vi } from 'vitest';
import { createAsyncGeometryFactory } from '../geo/builders';
import type { CrsDefinition } from '../geo/crs';
import { mapCrs } from '../geo/crs.fixture';
import { Point } from '../geo/geometry';
import type { PlainObject } from '../kernel/checks';
import { Lifetime } from '../kernel/lifetime';
import { createDeferred } from '../kernel/promises';
import { CameraPositionModel, type CameraPositionModelBase } from '../model/application/camera-positions';
import { ActiveCameraPositionHandle, type CameraChange, type ZoomControls } from './active-camera';
import { CameraPositionModelBuilder } from './camera-builder';

const wgs84 = mapCrs('EPSG:4326');
const mercator = mapCrs('EPSG:3857');
const box = [1, 2, 3, 4] as const;

/**
 * A new model for each call, with its centre in degrees although its display system is another
 * one.
 */
const startPosition = () =>
  new CameraPositionModel('start', 'EPSG:3857', new Point(wgs84, [48, 16]), box, 1000, 0, 0, 0, 800, 1);

/**
 * The default answers without delay; a test that needs a slow coordinate system passes its own.
 */
function createHandle(
  getCRS = async ({ base, fixedAxes }: CrsDefinition) => mapCrs(base, fixedAxes),
  zoomControls?: ZoomControls,
) {
  const geometryFactory = createAsyncGeometryFactory({
    getCRS: (request) => getCRS(request as CrsDefinition),
  });
  return new ActiveCameraPositionHandle(
    (model) => new CameraPositionModelBuilder(model),
    geometryFactory,
    zoomControls,
  );
}

/**
 * The centre begins with the code of its coordinate system, so a right pair of numbers in the
 * wrong system does not match.
 */
async function valuesOf(model: CameraPositionModelBase): Promise<PlainObject> {
  const { geoPosition, bbox, height, yaw, roll } = await model.toAsset();
  const point = geoPosition as Point;
  const fitMode = await model.getFitMode();
  return { centre: [point.getCRS().getCode(), ...point.getCoords()], bbox, fitMode, height, yaw, roll };
}

/**
 * What the start position becomes after a change that brings no box: its own box is emptied, which
 * reads as null here, and its fit mode goes with it.
 */
const start = {
  centre: ['EPSG:4326', 48, 16],
  bbox: null,
  fitMode: undefined,
  height: 1000,
  yaw: 0,
  roll: 0,
};

describe('the active camera position', () => {
  // Zeros alone are a valid centre. A box without a named centre gives its middle: [0, 0, 10, 20]
  // leads to (0 + 10) / 2 = 5 and (0 + 20) / 2 = 10. A new height keeps that box, but a roll
  // empties it. In the last row the change names a centre as well, so its box is not used and the
  // start position keeps its own box and fit mode 1.
  it.each<[change: CameraChange, result: PlainObject]>([
    [{ yaw: 45 }, { yaw: 45 }],
    [{ latitude: 0, longitude: 0 }, { centre: ['EPSG:4326', 0, 0] }],
    [
      { latitude: 47, longitude: 15, height: 500 },
      { centre: ['EPSG:4326', 47, 15], height: 500 },
    ],
    [{ geoPosition: new Point(mercator, [5, 6]) }, { centre: ['EPSG:3857', 5, 6] }],
    [
      { bbox: [0, 0, 10, 20], crs: mercator, fitMode: 2 },
      { centre: ['EPSG:3857', 5, 10], bbox: [0, 0, 10, 20], fitMode: 2 },
    ],
    [
      { bbox: [0, 0, 10, 20], crs: mercator, height: 7 },
      { centre: ['EPSG:3857', 5, 10], bbox: [0, 0, 10, 20], height: 7 },
    ],
    [
      { bbox: [0, 0, 10, 20], crs: mercator, roll: 3 },
      { centre: ['EPSG:3857', 5, 10], roll: 3 },
    ],
    [
      { bbox: [0, 0, 10, 20], geoPosition: new Point(wgs84, [1, 2]) },
      { centre: ['EPSG:4326', 1, 2], bbox: box, fitMode: 1 },
    ],
  ])('makes a new position from %o', async (change, result) => {
    const handle = createHandle();
    handle.loadModel(startPosition());
    await handle.setCameraPosition(change);
    // Values that a row does not name must equal those of `start`, so unwanted side effects fail
    // too.
    expect(await valuesOf(await handle.getCameraPosition())).toEqual({ ...start, ...result });
  });

  it('reads a box without a coordinate system as latitudes and longitudes, and warns', async () => {
    // Keeps the expected warning out of the output and counts it.
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
    const handle = createHandle();
    handle.loadModel(startPosition());
    await handle.setCameraPosition({ bbox: [0, 0, 10, 20] });
    const { centre } = await valuesOf(await handle.getCameraPosition());
    expect(centre).toEqual(['EPSG:4326', 5, 10]);
    expect(warn).toHaveBeenCalledOnce();
  });

  it('ignores the position that stands for none', async () => {
    const handle = createHandle();
    const position = startPosition();
    handle.loadModel(position);
    // It takes all three values together to mean none; the yaw given with them is dropped as well.
    const none = { latitude: 0, longitude: 0, height: 30_000_000 };
    expect(handle.setCameraPosition({ ...none, yaw: 10 })).toBeUndefined();
    // The very same object, so no new position was made.
    expect(await handle.getCameraPosition()).toBe(position);
  });

  it('waits for its first position and tells each change with the context of its caller', async () => {
    const handle = createHandle();
    const contexts: unknown[] = [];
    handle.on('cameraPositionChanged', (_event, { context }) => contexts.push(context));
    // Not awaited yet: it can finish only after `loadModel`, so waiting here would hang.
    const early = handle.setCameraPosition({ height: 5 }, 'LocateMe');
    handle.loadModel(startPosition());
    await early;
    await handle.setDisplayCRS('EPSG:4326');
    expect(await (await handle.getCameraPosition()).getDisplayCRS()).toBe('EPSG:4326');
    // Loading and `setDisplayCRS` give the handle itself as context; only `setCameraPosition`
    // passes on what its caller gave.
    expect(contexts).toEqual([handle, 'LocateMe', handle]);
  });

  it('makes each of many changes once, in the order asked for', async () => {
    const handle = createHandle();
    handle.loadModel(startPosition());
    // Counts how often a position's name is read as a measure of the work. If the changes ran side
    // by side and all but one started again each time, there would be up to 200 + 199 + … + 1 =
    // 20,100 attempts.
    const reads = vi.spyOn(CameraPositionModel.prototype, 'getName');
    await Promise.all(
      Array.from({ length: 200 }, (_, index) =>
        handle.setCameraPosition({ latitude: index / 10, longitude: 1 }),
      ),
    );
    expect(reads.mock.calls.length).toBeLessThanOrEqual(200);
    // The last index wins: 199 / 10 = 19.9.
    expect((await valuesOf(await handle.getCameraPosition())).centre).toEqual(['EPSG:4326', 19.9, 1]);
  });

  it('keeps both of two changes that overlap, and none of a failed one', async () => {
    // Holds back each coordinate system until the test lets it through.
    const crsArrives = createDeferred();
    const handle = createHandle(async ({ base }) => {
      await crsArrives.promise;
      return mapCrs(base);
    });
    handle.loadModel(startPosition());
    const slow = handle.setCameraPosition({ latitude: 10, longitude: 20 });
    // These two name no centre, so they finish while the slow one waits. That works because a
    // change looks for its centre before it takes its turn; inside the turn it would block both,
    // and this line would never be passed.
    await Promise.all([handle.setCameraPosition({ yaw: 45 }), handle.setCameraPosition({ height: 500 })]);
    crsArrives.resolve();
    await slow;
    // The slow change reads the current position only when its turn comes, so it builds on the new
    // yaw and height.
    const moved = { ...start, centre: ['EPSG:4326', 10, 20], yaw: 45, height: 500 };
    expect(await valuesOf(await handle.getCameraPosition())).toEqual(moved);

    // The error leaves `apply` before the new model is made current, so the yaw is lost with the
    // height. The next call shows that the turn is free again.
    await expect(handle.setCameraPosition({ yaw: 90, height: '5' as never })).rejects.toThrow(
      'InvalidArgument: Invalid height provided.',
    );
    // A latitude alone counts as naming a centre, and the point then lacks its second coordinate.
    await expect(handle.setCameraPosition({ latitude: 1 })).rejects.toThrow('Position is invalid');
    expect(await valuesOf(await handle.getCameraPosition())).toEqual(moved);
  });

  it.each(['pointerup', 'pointercancel'])('repeats a pressed zoom button until a %s anywhere', (end) => {
    vi.useFakeTimers();
    const [zoomIn, zoomOut, lifetime] = [new EventTarget(), new EventTarget(), new Lifetime()];
    const handle = createHandle(undefined, { zoomIn, zoomOut, lifetime });
    const emit = vi.spyOn(handle, '_emit');
    try {
      zoomOut.dispatchEvent(new Event('pointerdown'));
      // At one repeat per 100 milliseconds, 250 give two, at 100 and at 200.
      vi.advanceTimersByTime(250);
      // Sent to the window and not to the button, as when the finger has slid off it.
      window.dispatchEvent(new Event(end));
      vi.advanceTimersByTime(1000);
      zoomIn.dispatchEvent(new Event('click'));
      zoomIn.dispatchEvent(new Event('pointerdown'));
      // Ends the lifetime while the button is still pressed; the repeat belongs to a child of it
      // and must stop as well.
      lifetime.end();
      vi.advanceTimersByTime(1000);
    } finally {
      // Must happen even after a failure, or later tests would wait on a clock that stands still.
      vi.useRealTimers();
    }
    const events = emit.mock.calls.map(([event]) => event);
    // The second left no repeat of `zoomInClicked`, and the second after the release added none to
    // the two of `zoomOutClicked`.
    expect(events).toEqual(['zoomOutClickedRepeat', 'zoomOutClickedRepeat', 'zoomInClicked']);
  });
});

describe('a camera position builder', () => {
  it('lets a roll empty the box that the same transaction set', async () => {
    const builder = new CameraPositionModelBuilder(startPosition());
    const { modifier, transaction } = await builder.openTransaction();
    await modifier.setBoundingBox([5, 6, 7, 8]);
    // The modifier shows the state inside the open transaction. The box was set without a fit
    // mode, so the start position's 1 is not carried over.
    const boxed = await modifier.getModel();
    expect([await boxed.getBoundingBox(), await boxed.getFitMode()]).toEqual([[5, 6, 7, 8], undefined]);
    await modifier.setRoll(1);
    await transaction.commit();
    // The old box does not come back either: after the commit there is none.
    expect(await (await builder.getModel()).getBoundingBox()).toBeUndefined();
  });
});
