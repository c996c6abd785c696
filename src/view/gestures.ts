import type { BindingHandler } from 'knockout';
import type { Lifetime } from '../kernel/lifetime';
import { lifetimeOfBindings } from './binding-lifetime';

type SwipeDirection = 'left' | 'right' | 'up' | 'down';
export type Gesture = `swipe${SwipeDirection}` | 'dragleft' | 'dragright' | 'press' | 'singletap';
export type GestureHandler = (event: PointerEvent | MouseEvent) => void;

/** Pixels that a finger in a glove may slide while it means to stay. */
const restDistance = 12;

/** The least that a stroke must have: pixels, and pixels for each millisecond. */
interface Stroke {
  readonly distance: number;
  readonly velocity: number;
}
const swipe: Stroke = { distance: 30, velocity: 0.1 };
/** For a knob: whatever is too far for a tap, however slow. */
const drag: Stroke = { distance: restDistance, velocity: 0 };

const pressTime = 500;
const clickDelay = 400;

type Recognizer = (element: HTMLElement, handler: GestureHandler, lifetime: Lifetime) => void;

const recognizers: Readonly<Record<Gesture, Recognizer>> = {
  swipeleft: stroke(swipe, 'left', 'pan-y'),
  swiperight: stroke(swipe, 'right', 'pan-y'),
  swipeup: stroke(swipe, 'up', 'pan-x'),
  swipedown: stroke(swipe, 'down', 'pan-x'),
  dragleft: stroke(drag, 'left', 'pan-y'),
  dragright: stroke(drag, 'right', 'pan-y'),
  press(element, handler, lifetime) {
    keepTouches(element, 'none');
    // The device's own answers to a long press would end it.
    element.style.userSelect = 'none';
    lifetime.listen(element, 'contextmenu', (event: MouseEvent) => event.preventDefault());
    followPointers(element, lifetime, (start, contact) => {
      const cancel = contact.timeout(() => {
        contact.add(() => swallowClick(lifetime));
        handler(start);
      }, pressTime);
      contact.listen(window, 'pointermove', (event: PointerEvent) => {
        if (Math.hypot(event.clientX - start.clientX, event.clientY - start.clientY) > restDistance) cancel();
      });
    });
  },
  // A click is a tap of any kind: by finger, mouse, key or screen reader.
  singletap: (element, handler, lifetime) => {
    lifetime.listen(element, 'click', handler);
  },
};

export const gestures = Object.keys(recognizers) as Gesture[];

/** Calls the handler on every such gesture on the element, as long as the lifetime lasts. */
export function onGesture(
  element: HTMLElement,
  gesture: Gesture,
  handler: GestureHandler,
  lifetime: Lifetime,
): void {
  recognizers[gesture](element, handler, lifetime);
}

function stroke(least: Stroke, direction: SwipeDirection, touchAction: string): Recognizer {
  return (element, handler, lifetime) => {
    keepTouches(element, touchAction);
    followPointers(element, lifetime, (start, contact) => {
      contact.listen(window, 'pointerup', (end: PointerEvent) => {
        if (end.pointerId !== start.pointerId || directionOf(start, end, least) !== direction) return;
        swallowClick(lifetime);
        handler(end);
      });
    });
  };
}

function directionOf(start: PointerEvent, end: PointerEvent, least: Stroke): SwipeDirection | undefined {
  const [x, y] = [end.clientX - start.clientX, end.clientY - start.clientY];
  const distance = Math.max(Math.abs(x), Math.abs(y));
  if (distance < least.distance || distance / (end.timeStamp - start.timeStamp) < least.velocity)
    return undefined;
  if (Math.abs(x) > Math.abs(y)) return x < 0 ? 'left' : 'right';
  return y < 0 ? 'up' : 'down';
}

/** Starts a contact when a pointer comes down on the element; it ends when the pointer leaves. */
export function followPointers(
  element: HTMLElement,
  lifetime: Lifetime,
  onStart: (start: PointerEvent, contact: Lifetime) => void,
): void {
  lifetime.listen(element, 'pointerdown', (start: PointerEvent) => {
    if (!start.isPrimary || start.button !== 0) return;
    const contact = lifetime.child();
    onStart(start, contact);
    for (const type of ['pointerup', 'pointercancel']) contact.listen(window, type, () => contact.end());
  });
}

/** The browser scrolls only the way that no gesture of the element needs. */
export function keepTouches(element: HTMLElement, touchAction: string): void {
  const { style } = element;
  style.touchAction = style.touchAction === '' || style.touchAction === touchAction ? touchAction : 'none';
}

/** The release that ends a gesture can also click on what lies under it: with a mouse at once, by touch later. */
function swallowClick(lifetime: Lifetime): void {
  const wait = lifetime.child();
  const swallow = (event: MouseEvent) => {
    // Keys, screen readers and scripts click without a pointer.
    if (event.detail === 0) return;
    event.preventDefault();
    event.stopPropagation();
    wait.end();
  };
  wait.listen(window, 'click', swallow, { capture: true });
  wait.listen(window, 'pointerdown', () => wait.end(), { capture: true });
  wait.timeout(() => wait.end(), clickDelay);
}

type GestureBinding = (data: unknown, event: Event) => void;

/** A binding that calls the bound handler with the element's data item and the event of each gesture. */
export const gestureBinding = (gesture: Gesture): BindingHandler<GestureBinding> => ({
  init(element: HTMLElement, valueAccessor, _allBindings, data) {
    const handler = valueAccessor();
    onGesture(element, gesture, (event) => handler.call(data, data, event), lifetimeOfBindings(element));
  },
});
