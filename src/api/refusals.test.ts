/*
 * Checks what scripts are told when they call the API wrongly, and by which way: through the
 * errback, on the console, or by an exception. The members are built once over rooms that are
 * nearly empty, and each table pairs an exact message with an operation and the arguments that
 * provoke it. A table stands for one way of telling, so moving a row to another table changes what
 * is promised to scripts.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { EventDispatcher } from '../kernel/events';
import { Lifetime } from '../kernel/lifetime';
import { createMapGestures } from '../map';
import { ActiveSearchHandle } from '../search';
import { createDynamicFeatureEventsApi } from './features/dynamic-events';
import { createEventsApi } from './features/events';
import { createFeaturesApi, createSelectedFeaturesApi, createSelectionApi } from './features/features';
import type { ApiRooms, ApiSharedParts } from './inputs';
import { createPinApi } from './map/pin';
import { type AnyOperation, answerOf, expectRefusal } from './refusals.fixture';
import { createSearchApi } from './search';
import { createUiApi } from './ui';

// Some tests below leave their console spy in place. Without this, calls counted in one test would
// spoil the "exactly once" or "not called" of the next.
afterEach(() => vi.restoreAllMocks());

// Rooms that can do nothing: what is refused needs none.
const rooms = {
  shell: {},
  models: {},
  modes: {},
  map: { getContext: async () => ({}) },
  gestures: createMapGestures(),
  search: { activeSearchHandleMain: new ActiveSearchHandle() },
  lifetime: new Lifetime(),
} as unknown as ApiRooms;
/**
 * The controller has no methods, so a call that slipped past its checks and reached for one would
 * fail with a different message from the one its row expects.
 */
const shared = {
  featureInfoEventDispatcher: new EventDispatcher(),
  featureSelectionController: {},
} as unknown as ApiSharedParts;
const toGeoJson = async () => [];

/**
 * The tables take operations off these members and the tests apply them with `undefined` as
 * `this`, so an operation that needed its member as `this` would fail here.
 */
const { sidebar, icon, popup, confirm } = createUiApi(rooms, shared);
const { source, handle } = createSearchApi(rooms);
const features = createFeaturesApi(rooms, toGeoJson);
const selected = createSelectedFeaturesApi(rooms, shared, toGeoJson);
const selection = createSelectionApi(rooms);
const dynamic = createDynamicFeatureEventsApi(rooms, toGeoJson);
const { completed, allCompleted } = createEventsApi(rooms, shared, toGeoJson).featureInfo;
/**
 * The tables are evaluated while the module loads and read `pin.add` then, so the member has to be
 * awaited at the top level. The empty view will do because the pin calls below are refused.
 */
const pin = await createPinApi(rooms, {} as never);

const f = () => {};
/**
 * Where selected features are tested, this passes the rule in `noForm`, so that the row reaches
 * the check it is about. A bare "towns" does not pass.
 */
const featureClassId = '{}towns';
const noConfig = 'config is mandatory. It has to be an object';
const noForm = 'featureClassId must be an existing feature class identifier in format: {namespace}localName';
const noFilter = 'filter must be an object with operator and operands properties';
/**
 * The rule for a config without its required members: `lacking('type property')` gives "config has
 * to be an object with type property".
 */
const lacking = (members: string) => `config has to be an object with ${members}`;
/**
 * A config whose filter can be spoilt in one place. `comparing({})` has operands that are no
 * array, `comparing([], 'and')` has the wrong operator, and `comparing([name])` lacks the literal.
 */
const comparing = (operands: unknown, operator = 'propertyIsEqualTo') => ({
  featureClassId,
  filter: { operator, operands },
});
/**
 * A valid first operand, so that the check goes on to the second.
 */
const name = { operator: 'valueReference', value: 'name' };

// Where a config is wrong in two places, the message shows which check comes first: title 1 with
// headline 1 names the title. With title null the headline is named, so null is accepted for a
// title. Features and selected features differ on purpose of the table: an empty filter object
// lacks the operator for `features.findByFilter`, but is no proper filter at all for
// `selected.findByFilter`. The two wordings can't be merged without changing what scripts read.
// The index in the title tells apart rows with the same rule.
test.each<[string, AnyOperation, ...unknown[]]>([
  [noConfig, sidebar.addButton, []],
  ['title has to be a string', sidebar.addButton, { title: 1, headline: 1 }],
  ['headline has to be a string', sidebar.addButton, { title: null, headline: 1 }],
  ['icon has to be an object', sidebar.addButton, { icon: 'a.png' }],
  ['onTapHandler has to be a function', sidebar.addButton, { icon: null }],
  [noConfig, icon.addImage, null],
  ['name has to be a string', icon.addImage, {}],
  ['url has to be a string', icon.addImage, { name: '' }],
  [noConfig, popup.show, 'Hello'],
  ['message has to be a string', popup.show, { title: 1 }],
  ['title has to be a string', popup.show, { message: '', title: 1 }],
  ['type has to be a string', popup.show, { message: '', type: 1 }],
  [
    "type has to be one of supported values: 'info', 'warning' or 'error'",
    popup.show,
    { message: '', type: 'danger' },
  ],
  ['isDismissible has to be a boolean', popup.show, { message: '', type: null, isDismissible: 0 }],
  ['timeout has to be a number', popup.show, { message: '', timeout: '5' }],
  [noConfig, confirm.show, undefined],
  ['message has to be a string', confirm.show, {}],
  ['title has to be a string', confirm.show, { message: '', title: 1 }],

  ['customSearchHandler must be a function', source.addCustomSource, undefined],
  [
    'displayName must be a non-empty string',
    source.addCustomSource,
    { customSearchHandler: f, displayName: '' },
  ],
  ['id must be a non-empty string', source.remove, 5],
  ['sourceId must be a non-empty string', handle.registerSource, '', ''],
  ['searchHandleId must be a non-empty string', handle.unregisterSource, 'a', null],

  [lacking('featureClassId property'), features.findAll, {}],
  ['featureClassId has to be a string', features.findAll, { featureClassId: 1 }],
  [lacking('featureClassId and filter properties'), features.findByFilter, { featureClassId }],
  [noFilter, features.findByFilter, { featureClassId: 'any text', filter: null }],
  ['filter must have propertyIsEqualTo operator', features.findByFilter, { featureClassId, filter: {} }],
  ['filter operands property must be an array', features.findByFilter, comparing({})],
  ['filter operands must have operator valueReference', features.findByFilter, comparing([null])],
  [
    'filter operands must have operator literal',
    features.findByFilter,
    comparing([name, { operator: 'literal', value: true }]),
  ],

  [lacking('featureClassId and featureIds properties'), selected.add, { featureClassId }],
  ['featureClassId has to be a string', selected.add, { featureClassId: '', featureIds: [] }],
  [noForm, selected.remove, { featureClassId: 'towns', featureIds: [] }],
  ['featureIds has to be an array', selected.remove, { featureClassId, featureIds: 'a' }],
  ['featureIds has to be an array with string elements', selected.add, { featureClassId, featureIds: [1] }],
  [lacking('featureClassId property'), selected.findAll, null],
  [noForm, selected.findAll, { featureClassId: '{https://example.com/a}' }],
  [lacking('featureClassId and filter properties'), selected.findByFilter, { featureClassId }],
  [noFilter, selected.findByFilter, { featureClassId, filter: {} }],
  ['filter must have propertyIsEqualTo operator', selected.findByFilter, comparing([], 'and')],
  ['operands property must be an array', selected.findByFilter, comparing({})],
  ['filter operands must have operator literal', selected.findByFilter, comparing([name])],

  ['config has to be an object', selection.setType, 'point'],
  [lacking('type property'), selection.setType, {}],
  ['type has to be a string', selection.setType, { type: null }],
  ['type has to be a non-empty string', selection.setType, { type: '' }],
  ['Only point and polygon types are supported', selection.setType, { type: 'line' }],
])('the errback is told: %s (%#)', (rule, operation, ...args) =>
  expectRefusal(operation, args, `InvalidArgument: ${rule}`),
);

const noCallback = 'callback function is mandatory. This function works only asynchronously';

// The test puts 5 where the callback belongs, after the row's own arguments. "wrong too" marks a
// config that is also bad, yet the callback is named, so it is checked first. `addCustomSource`
// works the other way round: with an empty config the handler is named, and only a good config
// brings up the callback.
test.each<[string, AnyOperation, ...unknown[]]>([
  [noCallback, popup.show, 'wrong too'],
  [noCallback, selected.clear],
  [noCallback, selection.start],
  [noCallback, dynamic.register, 'wrong too'],
  [noCallback, source.addCustomSource, { customSearchHandler: f, displayName: 'a' }],
  ['customSearchHandler must be a function', source.addCustomSource, {}],
  ['callback must be a function', source.remove, 'a'],
  ['callback is mandatory and must be a function', handle.registerSource, 'a', 'ui'],
])('with a callback that is none: %s (%#)', (rule, operation, ...args) => {
  const errback = vi.fn();
  Reflect.apply(operation, undefined, [...args, 5, errback]);
  // Nothing is awaited, so these refusals have to be told within the call.
  expect(errback).toHaveBeenCalledExactlyOnceWith({ success: false, message: `InvalidArgument: ${rule}` });
});

// The config is an empty object, which breaks rules of its own, so a row that names the errback
// proves that it is checked before the arguments. Null is refused by `addButton` and `findAll` but
// accepted by `source.remove`, which goes on to complain about the id.
test.each<[string, AnyOperation, unknown]>([
  ['errback has to be a function', sidebar.addButton, null],
  ['errback must be a function', features.findAll, null],
  ['errback has to be a function', dynamic.register, 5],
  ['errback must be a function', source.remove, 5],
  ['id must be a non-empty string', source.remove, null],
])('with an errback that is none, the console is told: %s (%#)', (rule, operation, errback) => {
  const log = vi.spyOn(console, 'error').mockImplementation(f);
  Reflect.apply(operation, undefined, [{}, f, errback]);
  const line = `Firing [ERROR] (errback not defined): InvalidArgument: ${rule}`;
  expect(log).toHaveBeenCalledExactlyOnceWith(expect.any(String), line);
});

// These refusals stay silent when there is no errback, unlike those that `expectRefusal` looks for
// on the console. A tap of 5 is no handler and counts as none given. The last row has a proper
// config, but nothing was registered for it before.
test.each<[string, AnyOperation, unknown]>([
  [lacking('featureClassId and a handler for at least one event type'), dynamic.register, { tap: f }],
  [noForm, dynamic.register, { featureClassId: 5, tap: f }],
  [lacking('a handler for at least one event type'), dynamic.unregister, { featureClassId, tap: 5 }],
  [
    'There is no registered handler for the specified event type',
    dynamic.unregister,
    { featureClassId, tap: f },
  ],
])('only an errback is told: %s', async (rule, operation, config) => {
  const log = vi.spyOn(console, 'error');
  // `answerOf` passes the same function as callback and errback, so the `success: false` is what
  // shows that a refusal arrived.
  expect(await answerOf(operation, config)).toEqual({ success: false, message: `InvalidArgument: ${rule}` });
  Reflect.apply(operation, undefined, [config]);
  expect(log).not.toHaveBeenCalled();
});

/**
 * A complete icon, from which the rows below spoil one part each: a size that is no pair, or a
 * shadow with a url and a size but no anchor.
 */
const picture = { url: 'a.png', size: [1, 1], anchor: [0, 0] };

// Messages are written out in full because two beginnings occur, "InvalidArgument: " and "Invalid
// parameter: ". `selected.add` throws although it is given an errback. `allCompleted.register(f)`
// runs while the table is built: its token is a real one, but from another event, and
// `completed.unregister` has to refuse it.
test.each<[string, AnyOperation, ...unknown[]]>([
  ['InvalidArgument: callback function is mandatory', completed.register],
  ['InvalidArgument: errback must be a function', completed.register, f, null],
  ['InvalidArgument: token must be a string', completed.unregister, 5],
  [
    'InvalidArgument: token must be a string returned by the register method',
    completed.unregister,
    allCompleted.register(f),
  ],
  [
    'InvalidArgument: featureId must not be empty',
    selected.add,
    { featureClassId, featureIds: ['a', ''] },
    f,
    f,
  ],
  ['Invalid parameter: config html label need to have anchor specified', pin.add, { icon: { html: '' } }],
  [
    'Invalid parameter: config icon need to have url, size and anchor specified',
    pin.add,
    { icon: { ...picture, size: 1 } },
  ],
  [
    'Invalid parameter: config shadow icon need to have url, size and anchor specified',
    pin.add,
    { icon: { ...picture, shadowUrl: 'b.png', shadowSize: [1, 1] } },
  ],
  [
    'Invalid parameter: config has to be boolean value or object with visibility boolean property',
    pin.setVisibility,
    { visibility: 'true' },
  ],
  ['Invalid parameter: callback should be a function', pin.clear, undefined, 5],
])('the call throws: %s', (message, operation, ...args) => {
  // A plain text given to `toThrow` would match any message containing it. "token must be a
  // string" is also the start of the longer token rule, so the two rows could be confused; the
  // object matcher compares the whole message.
  expect(() => Reflect.apply(operation, undefined, args)).toThrow(expect.objectContaining({ message }));
});
