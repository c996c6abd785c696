/*
 * Plays short scripts of taps, holds and undos against a real builder, with real input processors
 * and an adapter that only records what it is given. Points are told apart by their first
 * coordinate, so drawings, answers and announcements can all be compared as short strings. A test
 * starts `execute` without awaiting it, plays its script while the builder listens, and then looks
 * at the answer or at what was drawn.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { pointAt } from '../../data/data.fixture';
import type { Point } from '../../geo';
import { CoordinatesTransformer } from '../../geo/coordinates-transformer';
import { mapCrs } from '../../geo/crs.fixture';
import { EventDispatcher } from '../../kernel/events';
import { Lifetime } from '../../kernel/lifetime';
import { nextTask } from '../../kernel/promises';
import type { DrawingEvent } from './drawing-adapter';
import {
  type DrawingGestures,
  DrawingInputProvider,
  SimpleCloseDrawingInputProcessor,
  SimpleDrawingInputProcessor,
} from './inputs';
import type { OperationType } from './operations';
import { DrawingScenarioBuilder, type ScenarioInputs } from './scenario-builder';

const eastOf = (point: Point | undefined) => point?.getCoords()[0];

/** An operation is its type and its steps: "." asks for one point, "*" for a run. */
function setUp(...operations: `${OperationType} ${string}`[]) {
  const lifetime = new Lifetime();
  onTestFinished(() => lifetime.end());
  const gestures = new EventDispatcher<DrawingGestures>();
  let drawn: DrawingEvent[] = [];
  // Stands in for the layer: `begin` appends, and `clear` starts a new list. An undo that failed
  // to clear would therefore show its old points twice in `look`.
  const adapter: Awaited<ReturnType<ScenarioInputs['drawingAdapterFactory']['create']>> = {
    begin: (events) => events.forEach((event) => void drawn.push(event)),
    clear: async () => {
      drawn = [];
    },
  };
  const drawingAdapterFactory = { create: vi.fn(async () => adapter), dispose: vi.fn(async () => {}) };
  const messages: string[] = [];
  const builder = new DrawingScenarioBuilder({
    inputStream: DrawingInputProvider(gestures, {
      tap: SimpleDrawingInputProcessor(new CoordinatesTransformer(), mapCrs('EPSG:3857')),
      hold: SimpleCloseDrawingInputProcessor,
    }),
    drawingAdapterFactory,
    drawingInteractionMessagesOrchestrator: { setMessage: (text) => messages.push(text) },
    lifetime,
  });
  for (const [type, steps] of operations.map((operation) => operation.split(' '))) {
    builder.addOperation(type as OperationType, {}, (operation) => {
      for (const [at, step] of [...steps!].entries()) {
        operation[step === '.' ? 'acquirePoint' : 'acquireMultiPoint']({ message: `step ${at}` });
      }
    });
  }
  /** Digits are taps, "h" is a hold and "u" an undo. All but an undo come without a pause. */
  async function play(script: string): Promise<void> {
    for (const sign of script) {
      // The pause lets the announcements and drawing of the earlier taps go through before the
      // undo. For a hold `Number` gives NaN, so it is sent with the point at 0.
      if (sign === 'u') await nextTask().then(builder.undo);
      else void gestures.fireEvent(sign === 'h' ? 'hold' : 'tap', { position: pointAt(Number(sign) || 0) });
    }
    await nextTask();
  }
  const execute = async () => (await builder.execute())?.map(eastOf).join('');
  const look = () =>
    drawn.map(({ type, position }) => eastOf(position) ?? (type === 'close' ? ')' : '(')).join('');
  return { builder, gestures, drawingAdapterFactory, messages, lifetime, play, execute, look };
}

// Holds between the three single points of a polygon are ignored, since only a run can be closed.
// Undoing with no point left changes nothing. In `12hu3h45h` the undo goes back to before point 2
// and so drops the hold as well: the first line is open again and becomes `(13)`.
it.each([
  [['polygon ...*'], '1h2h3h', '(123)'],
  [['polygon ...*'], '12345h6', '(12345)'],
  [['line *'], '1h', '(1)'],
  [['pointz .'], '12', '(1)'],
  [['polygon ...*'], '12u34h', '(134)'],
  [['line *'], '1uuu23h', '(23)'],
  [['line *', 'polygon *'], '12h345u6h', '(12)(346)'],
  [['line *', 'line *'], '12hu3h45h', '(13)(45)'],
] as const)('%j with the input %s draws %s', async (operations, script, drawing) => {
  const { play, execute, look } = setUp(...operations);
  const answer = execute();
  await play(script);
  expect(await answer).toBe(drawing.replace(/\D/g, ''));
  expect(look()).toBe(drawing);
});

// A dash is `is-closable` turning false at a start or an undo; `f`, `c` and `u` are closable,
// clearable and undoable turning true. In `line *` the count goes from 2 to 1 to 0, so point 2 is
// final. With two lines only the last run is counted, hence the `f` at point 4 and not at point 2.
// A first point that is also final is not undoable, as `1fc` shows.
it.each([
  [['polygon ...*'], '1234', '- 1cu 2cu 3fcu 4cu'],
  [['line *'], '123', '- 1cu 2fcu 3cu'],
  [['point *'], '123', '- 1fc 2cu 3fcu'],
  [['point .'], '1', '- 1fc'],
  [['line *', 'line *'], '12h34', '- 1cu 2cu 3cu 4fcu'],
  [['polygon ...*'], '12u', '- 1cu 2cu - 1cu'],
] as const)('%j with the input %s announces %s', async (operations, script, told) => {
  const { builder, play, execute } = setUp(...operations);
  let log = '';
  const note = (text: string) => {
    log += text;
  };
  builder.getStream().subscribe(({ point }) => note(` ${eastOf(point)}`));
  builder.on('is-closable', (_event, is) => note(is ? 'f' : ' -'));
  builder.on('is-clearable', (_event, is) => note(is ? 'c' : ''));
  builder.on('is-undoable', (_event, is) => note(is ? 'u' : ''));
  void execute();
  await play(script);
  expect(log.trim()).toBe(told);
});

it('tells the message of the step that waits', async () => {
  const { builder, play, execute, messages } = setUp('line ..*');
  void execute();
  expect(builder.isActive()).toBe(false);
  await play('12u');
  // The undo replays the remaining tap in one go, so only the message of the step reached is told,
  // without `step 0` again.
  expect(messages).toEqual(['step 0', 'step 1', 'step 2', 'step 1']);
  expect(builder.isActive()).toBe(true);
});

it('answers nothing when it is cleared, and begins empty afterwards', async () => {
  const { builder, play, execute, look, drawingAdapterFactory, lifetime } = setUp('line *');
  // With no execution and no adapter, both calls return without making a layer.
  await builder.undo();
  await builder.dispose();
  expect(drawingAdapterFactory.create).not.toHaveBeenCalled();
  const cleared = execute();
  await expect(execute()).rejects.toThrow('InvalidState');
  await play('12');
  await Promise.all([builder.clear(), builder.clear()]);
  await play('3');
  expect([await cleared, look()]).toEqual([undefined, '']);

  const [first] = await Promise.all([execute(), play('45h')]);
  // The undo in the second drawing wipes the whole layer, so the first one, `(45)`, has to be
  // drawn again from what the builder remembers.
  const [second] = await Promise.all([execute(), play('67u8h')]);
  expect([first, second, look()]).toEqual(['45', '68', '(45)(68)']);
  expect(drawingAdapterFactory.create).toHaveBeenCalledOnce();

  const last = execute();
  lifetime.end();
  expect(await last).toBeUndefined();
});

it('lets a handler wait for an undo', async () => {
  const { builder, play, execute } = setUp('line *');
  // The queue of announcements waits for the promise that this handler returns. If `undo` in turn
  // waited for that queue, neither would ever finish and the test would hang.
  builder.on('drawing-event', (_event, { point }) => eastOf(point) === 2 && builder.undo());
  const answer = execute();
  await play('12');
  await play('3h');
  expect(await answer).toBe('13');
});

it('settles with a failure, and can be cleared and executed again', async () => {
  const { builder, gestures, drawingAdapterFactory, play, execute } = setUp('point .');
  drawingAdapterFactory.create.mockRejectedValueOnce(new Error('no layer'));
  await expect(execute()).rejects.toThrow('no layer');
  await builder.clear();

  // The expectation is attached before the faulty tap is sent, so the rejection already has a
  // handler when it comes. The error ends that subscription, and the next `execute` has to
  // subscribe anew.
  const refused = expect(execute()).rejects.toThrow('input must be an object with position property');
  await gestures.fireEvent('tap', {} as never);
  await refused;
  await builder.clear();
  expect((await Promise.all([execute(), play('1')]))[0]).toBe('1');
});

it('refuses unknown operations and symbols', async () => {
  const { builder } = setUp();
  const style = { symbol: 'star' };
  expect(() => builder.addOperation('circle' as never, {}, () => {})).toThrow('No match was made');
  expect(() => builder.addOperation('point', { style }, () => {})).toThrow('ArgumentError: Possible symbols');
  // Adding this operation succeeds, because its callback has not run yet. The wrong symbol comes
  // to light only in `execute`, as a rejection, whereas the two cases above throw at once.
  builder.addOperation('line', {}, (line) => line.acquirePoint({ style }));
  await expect(builder.execute()).rejects.toThrow('Possible symbols are circle, triangle, icon, none');
});
