/*
 * Checks in a real page that device events reach the document. The events are announced once for
 * all tests, since that replaces the document's addEventListener.
 */
import { beforeAll, expect, test, vi } from 'vitest';
import { announceDeviceEvents } from './page-events';

const nextEvent = (type: string) =>
  new Promise<Event>((resolve) => document.addEventListener(type, resolve, { once: true }));

let early: Promise<Event>;
beforeAll(() => {
  // Must come before the announcement, to count as an early listener.
  early = nextEvent('deviceready');
  announceDeviceEvents(document, window);
});

test('readiness reaches early and late listeners, once each', async () => {
  await early;
  const late = vi.fn();
  document.addEventListener('deviceready', late);
  expect(late).not.toHaveBeenCalled();
  // This listener's microtask is queued behind that of "late", which has therefore run by now.
  await nextEvent('deviceready');
  expect(late).toHaveBeenCalledOnce();
});

test('the document hears the connection come and go', async () => {
  const offline = nextEvent('offline');
  window.dispatchEvent(new Event('offline'));
  await offline;
});

test('going back stays on the page as long as the app listens', async () => {
  // The second press shows that the history entry is put back after the first.
  for (const _press of [1, 2]) {
    const pressed = nextEvent('backbutton');
    history.back();
    await pressed;
  }
});
