/*
 * Converts lengths and areas between units, and picks the unit in which a measurement is shown.
 * Two tables are built once, at load, from rows of factors; they hold a function for each ordered
 * pair of different units. ConvertUnit finds that function by the value's unit and then by the
 * destination. SmartConvertUnit expresses one value in the units of a system, through the
 * converter it is handed, and keeps one result by a threshold. The short names for display are
 * looked up separately, by the same unit names that the tables use.
 */
import { checkThat, isFunction, isObject } from '../../kernel/checks';
import { ownMember } from '../../kernel/objects';

export interface MeasuredValue {
  readonly numberValue: number;
  readonly unit: string;
}

type Conversion = (value: number) => number;
/** From the row's unit to the column's. */
type ConversionTable = Readonly<Record<string, Readonly<Record<string, Conversion>>>>;

/** A row reads "one kilometre is 1000 metres"; both ways follow from it. */
function tableOf(rows: readonly (readonly [one: string, factor: number, other: string])[]) {
  // A unit stands in several rows, so each step spreads what was gathered for it before; without
  // that, "meters" would keep only its last partner. The row ['feet', 0.3048, 'meters'] turns 10
  // feet into 3.048 metres by multiplying, and 3.048 metres back into 10 feet by dividing.
  const table: Record<string, Record<string, Conversion>> = {};
  for (const [one, factor, other] of rows) {
    table[one] = { ...table[one], [other]: (value) => value * factor };
    table[other] = { ...table[other], [one]: (value) => value / factor };
  }
  return table;
}

/**
 * Conversions are never chained through a third unit, so each pair needs a row of its own: ten
 * rows for five units. A new unit needs one row for each unit already here.
 */
const lengthTable = tableOf([
  ['kilometers', 1000, 'meters'],
  ['feet', 0.3048, 'meters'],
  ['yards', 0.9144, 'meters'],
  ['miles', 1609.344, 'meters'],
  ['feet', 0.0003048, 'kilometers'],
  ['yards', 0.0009144, 'kilometers'],
  ['miles', 1.609344, 'kilometers'],
  ['yards', 3, 'feet'],
  ['miles', 5280, 'feet'],
  ['miles', 1760, 'yards'],
]);

/**
 * Area factors are the squares of the length factors, some of them rounded: a mile is 5280 feet,
 * so a square mile is 5280 × 5280 = 27,878,400 square feet.
 */
const areaTable = tableOf([
  ['squareKilometers', 1_000_000, 'squareMeters'],
  ['squareFeet', 0.09290304, 'squareMeters'],
  ['squareYards', 0.83612736, 'squareMeters'],
  ['squareMiles', 2_589_988.11, 'squareMeters'],
  ['squareKilometers', 10_763_910.4, 'squareFeet'],
  ['squareYards', 0.00000083612736, 'squareKilometers'],
  ['squareMiles', 2.58998811, 'squareKilometers'],
  ['squareYards', 9, 'squareFeet'],
  ['squareMiles', 27_878_400, 'squareFeet'],
  ['squareMiles', 3_097_600, 'squareYards'],
]);

/** The units of each system of measurement, the largest first. */
type UnitLists = Readonly<Record<string, readonly string[]>>;

/**
 * The order decides the result, since SmartConvertUnit takes the first unit that fits and falls
 * back on the last. Each name must also be a unit of the length table, or the conversion throws.
 */
const lengthUnits: UnitLists = {
  metric: ['kilometers', 'meters'],
  imperial: ['miles', 'yards'],
  'US customary': ['miles', 'feet'],
};

const areaUnits: UnitLists = {
  metric: ['squareKilometers', 'squareMeters'],
  imperial: ['squareMiles', 'squareYards'],
  'US customary': ['squareMiles', 'squareFeet'],
};

/** Markup. */
const friendlyNames = {
  meters: 'm',
  kilometers: 'km',
  feet: 'ft',
  yards: 'yd',
  miles: 'mi',
  squareMeters: 'm<sup>2</sup>',
  squareKilometers: 'km<sup>2</sup>',
  squareFeet: 'ft<sup>2</sup>',
  squareYards: 'yd<sup>2</sup>',
  squareMiles: 'mi<sup>2</sup>',
};

export function ConvertUnit(
  table: ConversionTable,
  value: MeasuredValue,
  destinationUnit: string,
): MeasuredValue {
  checkThat(isObject(value), 'value must be provided and must be an object');
  const { numberValue, unit } = value;
  checkThat(typeof numberValue === 'number', 'value.numberValue must be a number');
  checkThat(typeof unit === 'string', 'value.unit must be a string');
  // Must come before the lookup, as the tables have no entry from a unit to itself. The same
  // object is returned, and a unit that no table knows passes here when it equals the destination.
  if (unit === destinationUnit) return value;
  const row = ownMember(table, unit);
  checkThat(row !== undefined, `unknown value.unit: ${unit}`);
  const convert = ownMember(row, destinationUnit) as Conversion | undefined;
  checkThat(convert !== undefined, `unknown destinationUnit: ${destinationUnit}`);
  return { numberValue: convert(numberValue), unit: destinationUnit };
}

type Converter = (value: MeasuredValue, destinationUnit: string) => MeasuredValue;

export const ConvertLengthUnit: Converter = (value, unit) => ConvertUnit(lengthTable, value, unit);
export const ConvertAreaUnit: Converter = (value, unit) => ConvertUnit(areaTable, value, unit);

/** In the system's largest unit in which the number reaches the threshold, or else in its smallest. */
export function SmartConvertUnit(
  unitLists: UnitLists,
  convertUnit: Converter,
  value: MeasuredValue,
  system: string,
  threshold: number,
): MeasuredValue {
  checkThat(isObject(unitLists), 'unitTypeToUnitsDescending must be provided and must an object');
  checkThat(isFunction(convertUnit), 'convertUnit must be provided and must be a function');
  checkThat(typeof system === 'string', 'destinationUnitType must be provided and must be a string');
  const units = ownMember(unitLists, system) as readonly string[] | undefined;
  checkThat(
    units !== undefined,
    `unknown destinationUnitType '${system}', available unit types: ${Object.keys(unitLists).join(', ')}`,
  );
  checkThat(typeof threshold === 'number', 'threshold must be provided and must be a number');
  // Each candidate is converted from the original value, so no rounding builds up from one to the
  // next. With a threshold of 1, 1500 metres in "metric" give 1.5 kilometres; 500 metres give 0.5,
  // which is too small, and stay 500 metres.
  const candidates = units.map((unit) => convertUnit(value, unit));
  // When no candidate reaches the threshold, as with 0.2 metres against 1, or with a negative
  // number or NaN, the smallest unit is used. The list must not be empty, or the result is
  // undefined.
  return candidates.find(({ numberValue }) => numberValue >= threshold) ?? candidates.at(-1)!;
}

/**
 * The executors take a converter of two arguments, so a caller has to wrap this one and fix the
 * threshold.
 */
export const SmartConvertLengthUnit = (value: MeasuredValue, system: string, threshold: number) =>
  SmartConvertUnit(lengthUnits, ConvertLengthUnit, value, system, threshold);

export const SmartConvertAreaUnit = (value: MeasuredValue, system: string, threshold: number) =>
  SmartConvertUnit(areaUnits, ConvertAreaUnit, value, system, threshold);

export function TranslateUnitToFriendlyName(unit: string): string {
  const name = ownMember(friendlyNames, unit) as string | undefined;
  checkThat(name !== undefined, `cannot find friendly unit name for '${unit}'`);
  return name;
}
