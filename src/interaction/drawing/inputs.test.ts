/*
 * Sends four requests through the location input, one for each outcome: the device refuses, its
 * place is off the map, its place is fine, and its answer comes after the listener has gone. One
 * log holds alerts and inputs, so their order is checked too.
 */
import { Subject } from 'rxjs';
import { expect, it, vi } from 'vitest';
import { CoordinatesTransformer, Point } from '../../geo';
import { mapCrs } from '../../geo/crs.fixture';
import { createDeferred, nextTask } from '../../kernel/promises';
import type { DevicePosition } from '../position/position-provider';
import { type InputProcessor, LocationBasedDrawingInputProvider } from './inputs';

const deviceAt = (longitude: number, latitude: number): DevicePosition => ({
  geometry: new Point(mapCrs('EPSG:4326', 'enu'), [longitude, latitude]),
  accuracy: 5,
});

it('puts the position of the device, tells when there is none for this map, and drops one that comes too late', async () => {
  const late = createDeferred<DevicePosition>();
  const getCurrentPositionWgs84 = vi
    .fn()
    .mockRejectedValueOnce(new Error('NavigatorError: refused'))
    .mockResolvedValueOnce(deviceAt(2, 48))
    .mockResolvedValueOnce(deviceAt(19, 52))
    .mockReturnValueOnce(late.promise);
  // Longitude 2 ends up outside the area of EPSG:2180, longitude 19 within it; that difference
  // separates "outside" from "put".
  const toDisplayCrs = async ({ geometry, accuracy }: DevicePosition) => ({
    geometry: new CoordinatesTransformer().transformGeometrySync(geometry, mapCrs('EPSG:2180')),
    accuracy,
  });
  const log: unknown[] = [];
  const process = vi.fn<InputProcessor>(async ({ position }) => ({ type: 'put', position }));
  const presses = new Subject<void>();
  const listening = LocationBasedDrawingInputProvider(
    { getCurrentPositionWgs84, toDisplayCrs },
    presses,
    process,
    {
      show: (name) => log.push(name),
      hide: () => {},
    },
  ).subscribe(({ type }) => log.push(type));

  // The presses come at once but are served one after another, so the mocked answers are used up
  // in the order above.
  for (let press = 0; press < 4; press++) presses.next();
  await vi.waitFor(() => expect(getCurrentPositionWgs84).toHaveBeenCalledTimes(4));
  // The fourth request is pending here. Its answer then finds nobody listening, so the processor
  // has run once in all.
  listening.unsubscribe();
  late.resolve(deviceAt(20, 52));
  await nextTask();
  expect(log).toEqual(['unavailable', 'outside', 'put']);
  expect(process).toHaveBeenCalledOnce();
});
