/*
 * Runs the watcher against real layout, so the page must give elements true sizes. The tests share
 * one element, one watcher and one lifetime: each step starts from the size and place that the
 * step before it has left. Ending the lifetime is final, so that test has to stay last.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { Lifetime } from '../kernel/lifetime';
import { ElementResizeWatcher } from './element-resize-watcher';

const wait = 40;
const lifetime = new Lifetime();
const element = document.createElement('div');
const parent = document.createElement('div');
const sheet = document.createElement('style');
parent.append(element);
document.body.append(parent);
document.head.append(sheet);
const onResize = vi.fn();
ElementResizeWatcher(element, onResize, wait, lifetime);

const nextFrame = () => new Promise(requestAnimationFrame);

/** Long enough for a call that is due, and for one too many. */
const callsAfter = async (change: () => unknown) => {
  onResize.mockClear();
  await change();
  // Sizes are observed at the end of a frame, whenever that comes.
  await nextFrame().then(nextFrame);
  await new Promise((resolve) => setTimeout(resolve, 2.5 * wait));
  return onResize.mock.calls.length;
};

afterEach(() => vi.restoreAllMocks());

it('calls once after the wait, for whatever changed the size', async () => {
  // The observer also reports once when it starts, but the size still equals the one read at
  // creation.
  expect(await callsAfter(() => {})).toBe(0);
  expect(await callsAfter(() => (parent.style.width = '300px'))).toBe(1);
  // No rule matches this class yet; the next step adds one that gives the child its height.
  expect(await callsAfter(() => (parent.className = 'other'))).toBe(0);
  expect(await callsAfter(() => (sheet.textContent = '.other div { height: 50px }'))).toBe(1);
  expect(await callsAfter(() => window.dispatchEvent(new Event('resize')))).toBe(1);
});

it('sleeps while the element is out of the page', async () => {
  expect(await callsAfter(() => parent.remove())).toBe(0);
  // Class and width stayed on the parent, so the element returns with the size last read.
  expect(await callsAfter(() => document.body.append(parent))).toBe(0);
  expect(await callsAfter(() => (parent.style.width = '200px'))).toBe(1);
});

it('is silent when its lifetime has ended', async () => {
  lifetime.end();
  expect(await callsAfter(() => (parent.style.width = '100px'))).toBe(0);
});
