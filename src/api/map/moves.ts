/*
 * Checks what scripts pass to the calls that move the map, and rewrites pans and zooms as a
 * `MapMove`. Each check tests the shape that its own call accepts and then ends in `checkMove`,
 * which holds the rules on what may be combined. The checks stop at the first broken rule, so
 * their order decides which message a script sees. Pans and zooms are converted once for the check
 * and once more when the move runs, so the converters must not change their input.
 */
import { checkThat, isAbsent, isObject, isPlainObject, type PlainObject } from '../../kernel/checks';
import type { MapBox, MapMove, MapViewApi, MapZoom } from '../contract/map';

/** What scripts may say of a move: the checks of each form, and the one form that they all become. */

export type PanConfig = Parameters<MapViewApi['pan']>[0];
export type ZoomConfig = Parameters<MapViewApi['zoom']>[0];

const boxKeys = ['minX', 'minY', 'maxX', 'maxY'] as const;
/**
 * One of these has to be present for a move to count. The angles are left out on purpose of that
 * test, so { yaw: 10 } alone is refused, but they still have to be numbers.
 */
const controlKeys = ['offsetX', 'offsetY', 'x', 'y', ...boxKeys, 'height', 'zoomFactor'] as const;
const numberKeys: readonly string[] = [...controlKeys, 'yaw', 'pitch', 'roll'];

const checkOptionalNumber = (config: PlainObject, key: string) =>
  checkThat(isAbsent(config[key]) || Number.isFinite(config[key]), `${key} has to be a number`);

/**
 * Null is refused for a coordinate, while undefined passes as not given. `animationTime` may be
 * either.
 */
function checkCoordinates(config: PlainObject): void {
  for (const key of ['x', 'y']) {
    checkThat(
      config[key] === undefined || Number.isFinite(config[key]),
      `${key} coordinate has to be a number`,
    );
  }
  checkOptionalNumber(config, 'animationTime');
}

/**
 * `in` looks for the key and not its value: { x: undefined } passes here, and `checkMove` then
 * refuses it for having no control property.
 */
function checkAxes(config: PlainObject): void {
  checkThat('x' in config || 'y' in config, 'config has to contain at least one axis parameter');
  checkCoordinates(config);
}

function checkBox(bbox: unknown): void {
  checkThat(Array.isArray(bbox) && bbox.length === 4, 'bbox has to be a four elements array');
  // The spread turns the holes of a sparse array into undefined. Without it `every` would skip
  // them and accept the array.
  checkThat([...bbox].every(Number.isFinite), 'bbox has to contain coordinates that are numbers');
}

export function checkMove(config: MapMove): void {
  const has = (...keys: readonly (keyof MapMove)[]) => keys.some((key) => !isAbsent(config[key]));
  // `isObject` has to come first, because `has` reads properties and would fail on null with an
  // error of its own.
  checkThat(
    isObject(config) && has(...controlKeys),
    'config should not be null and contain at least one set of control properties',
  );
  const refuse = (isSo: boolean, what: string) => checkThat(!isSo, `You cannot pass ${what}`);
  const hasBox = has(...boxKeys);
  refuse(has('height') && has('zoomFactor'), 'zoomFactor and height parameters at the same time');
  refuse(hasBox && has('height', 'zoomFactor'), 'zoomFactor or height parameter along with BBOX parameter');
  refuse(hasBox && has('offsetX', 'offsetY'), 'offset and BBOX parameters at the same time');
  refuse(hasBox && has('x', 'y'), 'center point and BBOX parameters at the same time');
  // The clash is judged for each axis: `x` with `offsetX` is refused, but `x` with `offsetY` is a
  // valid move.
  refuse(
    (has('x') && has('offsetX')) || (has('y') && has('offsetY')),
    'center point and offset parameters at the same time',
  );
  // Comes after the refusals above, so { minY: 0, height: 1 } is told of the mix and not of the
  // missing corners.
  checkThat(
    !hasBox || boxKeys.every((key) => has(key)),
    'BBOX parameter must have all four cooridinates defined',
  );
  // Goes through the keys in the config's own order and names the first bad value: { roll: 'r', x:
  // '3' } reports r. Other keys, such as `token`, are passed over.
  for (const [key, value] of Object.entries(config)) {
    if (!numberKeys.includes(key) || isAbsent(value)) continue;
    checkThat(
      Number.isFinite(value),
      `one of the passed control parameters is not a number. Value: ${value}`,
    );
  }
}

/**
 * The object test comes before `checkAxes`, whose `in` would throw a TypeError on a number or a
 * string.
 */
export function checkCenter(config: MapMove): void {
  checkThat(isPlainObject(config), 'config has to be an object');
  checkAxes(config);
  checkMove(config);
}

export function checkPan(config: PanConfig): void {
  if (Array.isArray(config)) {
    checkThat(config.length === 2, 'config has to be a two elements array');
    checkThat([...config].every(Number.isFinite), 'config has to contain coordinates that are numbers');
  } else {
    checkThat(isPlainObject(config), 'config has to be a two elements array or object');
    checkAxes(config);
  }
  checkMove(panToMove(config));
}

export function checkZoom(config: ZoomConfig): void {
  if (Array.isArray(config)) {
    checkBox(config);
  } else if (isPlainObject(config)) {
    if (!isAbsent(config.bbox)) checkBox(config.bbox);
    checkOptionalNumber(config, 'zoomFactor');
    checkOptionalNumber(config, 'height');
    checkCoordinates(config);
  } else {
    const forms = 'an object, an array containing four elements or a number';
    checkThat(typeof config === 'number', `config has to be ${forms}`);
    checkThat(Number.isFinite(config), 'zoomFactor has to be be a finite number');
  }
  checkMove(zoomToMove(config));
}

/**
 * In a pan `x` and `y` are distances, so they become offsets: [10, -5] gives { offsetX: 10,
 * offsetY: -5 }. From an object only these four fields are kept; a height or an angle is dropped.
 */
export function panToMove(config: PanConfig): MapMove {
  if (Array.isArray(config)) return { offsetX: config[0], offsetY: config[1] };
  const { x, y, animationTime, token } = config;
  return { offsetX: x, offsetY: y, animationTime, token } as MapMove;
}

const boxToMove = ([minX, minY, maxX, maxY]: MapBox): MapMove => ({ minX, minY, maxX, maxY });

/**
 * The corners are spread last, so `bbox` wins over any `minX` given beside it. The other fields
 * stay, which lets `checkMove` refuse a box that comes with `x` or `height`. Without a box the
 * script's own object is returned, not a copy.
 */
export function zoomToMove(config: ZoomConfig): MapMove {
  if (typeof config === 'number') return { zoomFactor: config };
  if (Array.isArray(config)) return boxToMove(config);
  return isAbsent(config.bbox) ? config : { ...config, ...boxToMove(config.bbox) };
}

/**
 * A bare array has no `use4326`, so its corners are read in the display CRS.
 */
export const hasBoxInDegrees = (config: ZoomConfig): boolean =>
  Boolean((config as MapZoom).use4326 && (config as MapZoom).bbox);
