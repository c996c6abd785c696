/*
 * Fires clicks and double clicks through a real dispatcher and checks which of them are reported
 * once the 20 milliseconds are over.
 */
import { expect, it } from 'vitest';
import { EventDispatcher } from '../kernel/events';
import { Lifetime } from '../kernel/lifetime';
import { WatchForSingleClick } from './single-click';

// In the last row the second click cancels the first and leaves nothing pending, so the third
// starts afresh and is reported.
it.each<[events: string[], reported: string[]]>([
  [['click 1'], ['1']],
  [['click 1', 'click 2'], []],
  [['click 1', 'dblclick 2'], []],
  [['click 1', 'click 2', 'click 3'], ['3']],
])('of %j reports %j', async (events, reported) => {
  const dispatcher = new EventDispatcher<Record<'click' | 'dblclick', string>>();
  const clicks: string[] = [];
  WatchForSingleClick(dispatcher, 20, (click: string) => clicks.push(click), new Lifetime());
  for (const event of events) {
    const [type, value] = event.split(' ') as ['click' | 'dblclick', string];
    await dispatcher.fireEvent(type, value);
  }
  // Nothing may be reported while a second click could still come.
  expect(clicks).toEqual([]);
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(clicks).toEqual(reported);
});
