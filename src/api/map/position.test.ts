/*
 * Tests how a position watch reports, ends and fails. A `Subject` takes the place of the device,
 * so each test decides when a reading or an error arrives. Every test opens its own API with its
 * own lifetime, and no watch carries over to the next.
 */
import { Subject } from 'rxjs';
import { expect, test, vi } from 'vitest';
import { Point, wgs84 } from '../../geo';
import type { DevicePosition, PositionProvider } from '../../interaction/position/position-provider';
import { Lifetime } from '../../kernel/lifetime';
import { createPositionApi } from './position';

function openPosition() {
  const device = new Subject<DevicePosition>();
  const lifetime = new Lifetime();
  const positionProvider = { getCurrentPositionStream: () => device } as unknown as PositionProvider;
  // The point 52, 21 should reach the script as `x` 52 and `y` 21. The accuracy is not passed on.
  const report = () => device.next({ geometry: new Point(wgs84('neu'), [52, 21]), accuracy: 5 });
  return { ...createPositionApi({ positionProvider, lifetime }), device, lifetime, report };
}

test('each watch runs until it is cleared, or its map is closed', () => {
  const { watch, clearWatch, device, lifetime, report } = openPosition();
  const [first, second, errback] = [vi.fn(), vi.fn(), vi.fn()];
  const watchId = watch(first);
  watch(second);
  report();
  // Falls between two reports, so the first watch hears one and the second hears both. Clearing
  // the same id again must throw, as it has been forgotten.
  clearWatch(watchId);
  report();
  expect(first).toHaveBeenCalledExactlyOnceWith({ position: { x: 52, y: 21 }, success: true });
  expect(second).toHaveBeenCalledTimes(2);
  expect(() => clearWatch(watchId)).toThrow('watchId must be a string returned by the watch method');

  // Ends the second watch, which was never cleared. The watch started afterwards must not reach
  // the device either, so nobody observes it, and only the errback is called.
  lifetime.end();
  watch(first, errback);
  expect(device.observed).toBe(false);
  expect(errback).toHaveBeenCalledWith({ message: 'InvalidState: The map has been closed', success: false });
});

test('a watch that has failed can still be cleared', () => {
  const { watch, clearWatch, device } = openPosition();
  const errback = vi.fn();
  const watchId = watch(vi.fn(), errback);
  device.error(new Error('NavigatorError: Denied'));
  expect(errback).toHaveBeenCalledExactlyOnceWith({ message: 'NavigatorError: Denied', success: false });
  expect(() => clearWatch(watchId)).not.toThrow();
});
