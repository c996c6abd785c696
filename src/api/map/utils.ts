/*
 * Builds the `Utils` member: conversions of points between map and screen, and helpers that turn
 * objects into plain records or JSON. The conversions need the adapter, so they wait for a turn in
 * the view and answer through a mandatory callback. The helpers return their result at once.
 */
import { isAbsent, isFunction, type PlainObject } from '../../kernel/checks';
import type { Lifetime } from '../../kernel/lifetime';
import type { MapPoint, ScreenPixel, UtilsApi } from '../contract/map';
import { createMember } from '../members';
import { callbackRule, createOperations, later, refuseUnless } from '../operations';
import { type ScriptView, toMapPoint, toPoint } from './view';

/**
 * Tests presence only, so a coordinate of 0 is accepted. The optional chaining lets a null point
 * end in the same refusal.
 */
const check = (point: MapPoint) =>
  refuseUnless(
    !isAbsent(point?.x) && !isAbsent(point?.y),
    'Invalid parameter: both X and Y should be declared',
  );

/** Also those that it inherits, which a class hides from loops. */
const memberNames = (object: object | null): string[] =>
  isAbsent(object)
    ? []
    : [...Object.getOwnPropertyNames(object), ...memberNames(Object.getPrototypeOf(object))];

/**
 * Calls every `get_` method without arguments and files the result under the rest of its name: a
 * `get_id` that returns 7 gives { id: 7 }. A getter that throws gives null, so one failure does
 * not lose the others.
 */
function dump(object: object): PlainObject {
  const read = (name: string): unknown => {
    try {
      // Called as a member of the object, so that the getter has the right `this`.
      return (object as Record<string, () => unknown>)[name]!();
    } catch {
      return null;
    }
  };
  // The set is needed because an overridden method is listed once for each level of the prototype
  // chain.
  const getters = [...new Set(memberNames(object))].filter(
    (name) => name.startsWith('get_') && isFunction((object as PlainObject)[name]),
  );
  return Object.fromEntries(getters.map((name) => [name.slice('get_'.length), read(name)]));
}

export function createUtilsApi(view: ScriptView, lifetime: Lifetime): UtilsApi {
  const operation = createOperations('Utils', lifetime, {
    ...later,
    errback: 'none',
    callback: (callback) => refuseUnless(isFunction(callback), `Invalid parameter: ${callbackRule}`),
    isCallbackCheckedLast: true,
  });

  const operations: UtilsApi = {
    getInScreenCrs: operation({
      takes: 1,
      check,
      // Taking `x` and `y` apart here reads them at the call, so later changes to the script's
      // record have no effect.
      run: ({ x, y }: MapPoint) =>
        view.inTurn(async (adapter, crs) => ({
          point: await adapter.getScreenCoordinatesForPosition(toPoint({ x, y }, crs)),
        })),
    }),

    getInMapCrs: operation({
      takes: 1,
      check,
      run: ({ x, y }: ScreenPixel) =>
        view.inTurn(async (adapter) =>
          toMapPoint(await adapter.getPositionForScreenCoordinatesInDisplayCrs({ x, y })),
        ),
    }),

    dump,
    // A getter that returned undefined is missing from the text, since JSON leaves such fields
    // out.
    sdump: (object) => JSON.stringify(dump(object)),
    serialize: (value) => JSON.stringify(value),
    deserialize: (json) => JSON.parse(json),
  };
  return createMember('Utils', operations, view.ready);
}
