import { latLngOf, type Point } from '../../geo';
import { checkThat, hasMethod, isAbsent, isObject } from '../../kernel/checks';
import { MeasureArea, MeasureLength } from './geodesy';
import { type MeasuredValue, TranslateUnitToFriendlyName } from './units';

/** From picked points to a text: an executor computes a value, and a formatter writes it as markup. */

export interface MeasurementConfiguration {
  /** "metric", "imperial" or "US customary", as the settings keep it. */
  readonly unitSystemType: string;
}

/** Throws at the call for points or a configuration that will not do. */
export interface Executor<V> {
  execute(points: readonly Point[], configuration: MeasurementConfiguration): Promise<V>;
}

export interface Formatter<V> {
  formatValue(value: V, configuration?: MeasurementConfiguration): string;
}

type LatitudeLongitude = readonly [latitude: number, longitude: number];
type SmartConverter = (value: MeasuredValue, system: string) => MeasuredValue;

/** Each point is read by the axes of its own CRS: those of the map and of the device differ. */
function readLongitudeFirst(points: readonly Point[], fewest: number): [number, number][] {
  checkThat(Array.isArray(points), 'points must be provided and must be an array');
  checkThat(points.length >= fewest, `points must have at least ${fewest} items`);
  return points.map((point: Point) => {
    checkThat(hasMethod(point, 'getCoords'), 'point must be an object with getCoords method');
    checkThat(hasMethod(point, 'getCRS'), 'point must be an object with getCRS method');
    const crs = point.getCRS();
    checkThat(crs.getCode() === 'EPSG:4326', 'point must be an object in EPSG:4326 coordinate system');
    const { longitude, latitude } = latLngOf(point.getCoords(), crs.getAxes());
    // A flat map goes on beside the world: past the date line with a copy of it, past a pole with nothing.
    const laps = Math.sign(longitude) * Math.ceil(Math.abs(longitude) / 360 - 0.5);
    return [longitude - 360 * laps, Math.max(-90, Math.min(latitude, 90))];
  });
}

function systemOf(configuration: MeasurementConfiguration): string {
  checkThat(isObject(configuration), 'configuration must be an object');
  const { unitSystemType } = configuration;
  checkThat(
    typeof unitSystemType === 'string',
    'configuration.unitSystemType must be provided and must be a string',
  );
  return unitSystemType;
}

export const ComputePointExecutor = (): Executor<LatitudeLongitude> => ({
  execute(points) {
    checkThat(!isAbsent(points), 'points must be provided');
    checkThat(Array.isArray(points), 'points must be an array');
    const [longitude, latitude] = readLongitudeFirst(points, 1)[0]!;
    return Promise.resolve([latitude, longitude]);
  },
});

export const ComputeLengthExecutor = (convertLengthUnit: SmartConverter): Executor<MeasuredValue> => ({
  execute(points, configuration) {
    const length = MeasureLength({ type: 'LineString', coordinates: readLongitudeFirst(points, 2) });
    return Promise.resolve(convertLengthUnit(length, systemOf(configuration)));
  },
});

export const ComputeAreaExecutor = (convertAreaUnit: SmartConverter): Executor<MeasuredValue> => ({
  execute(points, configuration) {
    const corners = readLongitudeFirst(points, 3);
    const area = MeasureArea({ type: 'Polygon', coordinates: [[...corners, corners[0]!]] });
    return Promise.resolve(convertAreaUnit(area, systemOf(configuration)));
  },
});

/** Degrees, minutes and seconds. Seconds that round to 60 are not carried into the minutes. */
export function PointFormatter(secondsPrecision: number): Formatter<LatitudeLongitude> {
  const write = (angle: number, positive: string, negative: string): string => {
    const amount = Math.abs(angle);
    const degrees = Math.floor(amount);
    const minutes = Math.floor(60 * (amount - degrees));
    // On a whole minute, rounding can leave a trace below zero.
    const seconds = Math.max(3600 * (amount - degrees - minutes / 60), 0).toFixed(secondsPrecision);
    return `${degrees}&deg;${minutes}&prime;${seconds}&Prime;${angle >= 0 ? positive : negative}`;
  };
  return {
    formatValue: ([latitude, longitude]) => `${write(latitude, 'N', 'S')}   ${write(longitude, 'E', 'W')}`,
  };
}

/** For lengths and areas. */
export const MeasuredValueFormatter = (precision: number): Formatter<MeasuredValue> => ({
  formatValue: ({ numberValue, unit }) =>
    `${numberValue.toFixed(precision)} ${TranslateUnitToFriendlyName(unit)}`,
});

export interface MeasurementResultProvider {
  /** Answers markup. The points must be in EPSG:4326. */
  getResult(points: readonly Point[], configuration: MeasurementConfiguration): Promise<string>;
}

export const MeasurementResultProvider = <V>(
  executor: Executor<V>,
  formatter: Formatter<V>,
): MeasurementResultProvider => ({
  getResult: (points, configuration) =>
    executor.execute(points, configuration).then((value) => formatter.formatValue(value, configuration)),
});
