/*
 * Drives the gesture bindings through the kit with made-up pointer events and a clock moved by
 * hand. A helper binds one paragraph to the named gestures and returns the list into which their
 * handlers write, so each test dispatches events and compares that list. A pointer comes down on
 * the paragraph, while moves and releases go to the window, where an open contact listens.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { ko } from './kit';

let element: HTMLElement;
beforeEach(() => {
  vi.useFakeTimers();
  element = document.createElement('div');
  document.body.append(element);
});
afterEach(() => {
  element.remove();
  vi.useRealTimers();
});

/**
 * Primary, because `followPointers` ignores other pointers. The button and the pointer id keep
 * their default 0, so a release matches its start.
 */
const point = (target: EventTarget, type: string, [clientX, clientY]: readonly [number, number]) =>
  target.dispatchEvent(new PointerEvent(type, { bubbles: true, isPrimary: true, clientX, clientY }));

function bind(names: readonly string[]): string[] {
  const seen: string[] = [];
  element.innerHTML = `<p data-bind="${names.map((name) => `${name}: ${name}`)}"></p>`;
  const data = Object.fromEntries(
    names.map((name) => [name, (item: unknown) => seen.push(item === data ? name : 'wrong item')]),
  );
  ko.applyBindings(data, element);
  return seen;
}

const row = () => element.querySelector('p')!;

describe('swipes', () => {
  const all = ['swipeleft', 'swiperight', 'swipeup', 'swipedown'];

  it.each([
    { to: [-40, 10], gesture: ['swipeleft'] },
    { to: [40, -39], gesture: ['swiperight'] },
    { to: [0, -31], gesture: ['swipeup'] },
    { to: [39, 40], gesture: ['swipedown'] },
    { to: [20, 0], gesture: [] },
  ] as const)('tells $gesture from a move by $to', ({ to, gesture }) => {
    // All four directions share one element, so the list also shows that the others stay silent.
    // By [40, -39] the x way wins by one pixel: right. [20, 0] falls short of the 30 pixels of a
    // swipe.
    const seen = bind(all);
    point(row(), 'pointerdown', [100, 100]);
    point(window, 'pointerup', [100 + to[0], 100 + to[1]]);
    expect(seen).toEqual(gesture);
  });

  it('end when the browser takes the touch for scrolling, and with the bindings', () => {
    const seen = bind(all);
    point(row(), 'pointerdown', [100, 100]);
    point(window, 'pointercancel', [100, 100]);
    point(window, 'pointerup', [0, 100]);
    point(row(), 'pointerdown', [100, 100]);
    // The contact is still open here, and must end with the lifetime of the bindings.
    ko.cleanNode(element);
    point(window, 'pointerup', [0, 100]);
    expect(seen).toEqual([]);
  });
});

describe('press and single tap', () => {
  // A detail of 1 marks a pointer's click. With 0 it would pass for a key's, and the click after a
  // press would reach the handler.
  const click = () => row().dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 1 }));

  it('are told apart by time', () => {
    const seen = bind(['press', 'singletap']);
    point(row(), 'pointerdown', [0, 0]);
    vi.advanceTimersByTime(200);
    point(window, 'pointerup', [0, 0]);
    click();
    expect(seen).toEqual(['singletap']);

    point(row(), 'pointerdown', [0, 0]);
    vi.advanceTimersByTime(600);
    expect(seen).toEqual(['singletap', 'press']);
    point(window, 'pointerup', [0, 0]);
    click();
    expect(seen).toEqual(['singletap', 'press']);
  });

  it('let a press go when the finger wanders off', () => {
    const seen = bind(['press']);
    point(row(), 'pointerdown', [0, 0]);
    point(window, 'pointermove', [20, 0]);
    vi.advanceTimersByTime(600);
    expect(seen).toEqual([]);
  });
});
