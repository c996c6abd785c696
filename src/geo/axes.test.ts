/*
 * Compares the conversions with one place written in every axis order, and checks the helpers for
 * named degrees and the types that tell the orders apart.
 */
import { expect, test } from 'vitest';
import {
  type AxisOrder,
  AxisOrderMapperCreator,
  type EastNorth,
  type LatLng,
  latLngOf,
  positionOf,
} from './axes';

// A place 10 east and 20 north of the origin, 5 up, in every order.
const places: Record<AxisOrder, [number, number, number]> = {
  enu: [10, 20, 5],
  neu: [20, 10, 5],
  esu: [10, -20, 5],
  seu: [-20, 10, 5],
};
const orders = Object.keys(places) as AxisOrder[];

// Covers all sixteen pairs, equal ones included. From "enu" to "seu", [10, 20, 5] is swapped to 20
// and 10, then the first is turned: [-20, 10, 5].
test.each(orders.flatMap((source) => orders.map((target) => [source, target] as const)))(
  'a place given as %s is the same place as %s',
  (source, target) => {
    expect(AxisOrderMapperCreator(source, target)(places[source])).toEqual(places[target]);
  },
);

test('a position without height gets none, and zero stays a plain zero', () => {
  const toImage = AxisOrderMapperCreator('enu', 'esu');
  // The comparison tells -0 from 0, so turning the zero by negation would fail here.
  expect(toImage([10, 0])).toStrictEqual([10, 0]);
  expect(AxisOrderMapperCreator('enu', 'neu')([10, 20, null as never])).toStrictEqual([20, 10]);
});

test('an unknown order is refused when the converter is asked for', () => {
  expect(() => AxisOrderMapperCreator('wsu' as AxisOrder, 'enu')).toThrow(
    "Only 'enu', 'esu', 'neu' and 'seu' coordinates order is supported.",
  );
});

test('the compiler keeps the orders apart', () => {
  const east: EastNorth = [18.6, 54.3];
  // @ts-expect-error a pair of numbers does not say which is the latitude
  const wrong: LatLng = east;
  // At run time both names hold the same array; the real check is the expected compiler error
  // above.
  expect(wrong).toBe(east);
  expect(latLngOf(east, 'enu')).toEqual({ latitude: 54.3, longitude: 18.6 });
  expect(positionOf(latLngOf(east, 'enu'), 'neu')).toEqual([54.3, 18.6]);
});
