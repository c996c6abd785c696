/*
 * Tests that the script API refuses bad input, and with which exact message. The rooms are stubs
 * whose adapter never arrives, so a refusal has to come from the checks and not from the map. Two
 * tables go through `expectRefusal`, and the third expects the call itself to throw. Where a row
 * breaks two rules at once, it also fixes which of them is reported.
 */
import { expect, test, vi } from 'vitest';
import { wgs84 } from '../../geo';
import { Lifetime } from '../../kernel/lifetime';
import type { ApiRooms } from '../inputs';
import { type AnyOperation, expectRefusal } from '../refusals.fixture';
import { createCrsApi } from './crs';
import { createMapApi } from './map';
import { createPositionApi } from './position';
import { createUtilsApi } from './utils';
import { ScriptView } from './view';

// A map that never comes: what is refused needs none.
const rooms = {
  map: { getMapAdapter: () => new Promise(() => {}) },
  models: {},
  workspace: { currentCrsProvider: { getCurrentDisplayCrs: async () => wgs84('neu') } },
  lifetime: new Lifetime(),
} as unknown as ApiRooms;
/**
 * One view serves the map, crs and utils members; the position member works without any.
 */
const view = new ScriptView(rooms);
const map = createMapApi(rooms, view, {});
const crs = createCrsApi(rooms, view);
const utils = createUtilsApi(view, rooms.lifetime);
const position = createPositionApi(rooms);

/**
 * A complete and valid box. The rows spread it and add or spoil a field, so that only the rule
 * they name is in question.
 */
const box = { minX: 0, minY: 0, maxX: 1, maxY: 1 };
const noControl = 'config should not be null and contain at least one set of control properties';
/**
 * The offending value follows the text, so a height of '5' is reported as a message ending in 5.
 */
const noNumber = 'one of the passed control parameters is not a number. Value: ';

// The test adds the `InvalidArgument` prefix, so the rows hold the bare rule. The row { x:
// undefined } passes the axis test, since the key is there, and fails for having no control
// property. In { zoomFactor: '2', height: 'x' } both values are bad, and `zoomFactor` is reported
// because `checkZoom` tests it first. The row with `offsetY` and `x` beside a box names the
// offset, whose rule comes before that of the centre. An offset of 0 counts as given, because only
// null and undefined are absent.
test.each<['center' | 'pan' | 'zoom' | 'transform', unknown, string]>([
  ['center', [1, 2], 'config has to be an object'],
  ['center', { height: 5 }, 'config has to contain at least one axis parameter'],
  ['center', { x: null }, 'x coordinate has to be a number'],
  ['center', { x: 1, y: '2' }, 'y coordinate has to be a number'],
  ['center', { x: 1, animationTime: 'slow' }, 'animationTime has to be a number'],
  ['center', { x: undefined }, noControl],
  ['center', { x: 1, height: '5' }, `${noNumber}5`],
  ['pan', [1], 'config has to be a two elements array'],
  ['pan', [1, Number.NaN], 'config has to contain coordinates that are numbers'],
  ['pan', 5, 'config has to be a two elements array or object'],
  ['pan', { offsetX: 5 }, 'config has to contain at least one axis parameter'],
  ['pan', { x: 1, y: null }, 'y coordinate has to be a number'],
  ['zoom', [1, 2, 3], 'bbox has to be a four elements array'],
  ['zoom', { bbox: [1, 2, 3, '4'], height: 'x' }, 'bbox has to contain coordinates that are numbers'],
  ['zoom', { zoomFactor: '2', height: 'x' }, 'zoomFactor has to be a number'],
  ['zoom', { height: 'x', x: 'x' }, 'height has to be a number'],
  ['zoom', { height: 5, x: null }, 'x coordinate has to be a number'],
  ['zoom', Number.POSITIVE_INFINITY, 'zoomFactor has to be be a finite number'],
  ['zoom', '2', 'config has to be an object, an array containing four elements or a number'],
  ['zoom', { bbox: null, height: null }, noControl],
  ['zoom', { bbox: [0, 0, 1, 1], x: 1 }, 'You cannot pass center point and BBOX parameters at the same time'],
  ['transform', null, noControl],
  ['transform', { yaw: 10 }, noControl],
  [
    'transform',
    { height: 1, zoomFactor: 2 },
    'You cannot pass zoomFactor and height parameters at the same time',
  ],
  [
    'transform',
    { minY: 0, height: 1 },
    'You cannot pass zoomFactor or height parameter along with BBOX parameter',
  ],
  ['transform', { ...box, offsetY: 0, x: 0 }, 'You cannot pass offset and BBOX parameters at the same time'],
  ['transform', { y: 1, offsetY: 1 }, 'You cannot pass center point and offset parameters at the same time'],
  ['transform', { ...box, maxY: null }, 'BBOX parameter must have all four cooridinates defined'],
  ['transform', { roll: 'r', x: '3' }, `${noNumber}r`],
  ['transform', { x: 1, offsetY: Number.NaN }, `${noNumber}NaN`],
])('map.%s refuses %j', (name, config, rule) =>
  expectRefusal(map[name], [config], `InvalidArgument: ${rule}`),
);

// These messages are compared as they stand, without the prefix that the moves get. A code has to
// be more than present, as the number 4326 is refused. The last row shows that bad GeoJSON is
// refused even with a valid `points` array beside it.
test.each<['setCurrent' | 'transform', unknown, string]>([
  ['setCurrent', null, 'Invalid parameter: crs is not defined'],
  ['setCurrent', { code: 4326 }, 'Invalid parameter: crs is not defined'],
  ['transform', undefined, 'Invalid parameter: config is not defined'],
  ['transform', { points: null }, 'Either points or geojson must be present in the config'],
  ['transform', { points: { x: 1, y: 2 } }, 'Invalid parameter: config points should be an array'],
  ['transform', { points: [], geojson: {} }, 'Invalid GeoJSON'],
])('crs.%s refuses %j', (name, config, message) => expectRefusal(crs[name], [config], message));

/**
 * The rows put the prefix before it, as the members differ: `InvalidArgument` for the map and
 * `Invalid parameter` for the utils.
 */
const noCallback = 'callback function is mandatory. This function works only asynchronously';
/**
 * Expected both for a number and for a string that `watch` never returned: neither is found among
 * the running watches.
 */
const noWatch = 'InvalidArgument: watchId must be a string returned by the watch method';
/**
 * Covers a point that lacks one coordinate as well as a point that is null.
 */
const noPoint = 'Invalid parameter: both X and Y should be declared';
/**
 * A valid callback for the rows in which another argument is at fault. Nothing is asserted about
 * its calls.
 */
const callback = vi.fn();

// Several rows fix the order of the checks. `setZoomLevels` with 5 and no callback complains of
// the levels, as its callback is checked last, and so does `getInMapCrs` of its point. `transform`
// with an empty config and a text as errback complains of the errback, so that is checked before
// the config. `watch` with null and 5 names the callback first. A null callback is refused just
// like a missing one.
test.each<[AnyOperation, unknown[], string]>([
  [map.info, [], `InvalidArgument: ${noCallback}`],
  [map.getMode, [null], `InvalidArgument: ${noCallback}`],
  [map.getZoomLevels, [], `InvalidArgument: ${noCallback}`],
  [map.getCurrentZoomLevel, [], `InvalidArgument: ${noCallback}`],
  [map.setZoomLevels, [[1, 2]], `InvalidArgument: ${noCallback}`],
  [map.setZoomLevels, [5], 'InvalidArgument: levels has to be an array'],
  [map.transform, [{}, callback, 'text'], 'Invalid parameter: errback should be a function'],
  [map.featureInfo, [{}], 'This API is not yet implemented'],
  [map.setMode, ['3D'], 'This API is not yet implemented'],
  [utils.getInMapCrs, [{ x: 10 }], noPoint],
  [utils.getInScreenCrs, [null, callback], noPoint],
  [utils.getInScreenCrs, [{ x: 0, y: 0 }], `Invalid parameter: ${noCallback}`],
  [position.watch, [null, 5], 'InvalidArgument: callback function is mandatory'],
  [position.watch, [callback, null], 'InvalidArgument: errback must be a function'],
  [position.clearWatch, [42], noWatch],
  [position.clearWatch, ['unknown'], noWatch],
])('%#: %o with %j throws "%s"', (operation, args, message) => {
  // Calling without a `this` also shows that the operations work when a script detaches them from
  // their object. The message is matched through an object because a plain string would accept any
  // error that merely contains it.
  expect(() => Reflect.apply(operation, undefined, args)).toThrow(expect.objectContaining({ message }));
});
