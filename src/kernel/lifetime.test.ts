/*
 * Checks that one lifetime releases page listeners, event sources, streams and timers alike. The
 * same five attachments are made three times: on a live lifetime, on its child, and on the
 * lifetime once it has ended. Only the first round may be heard.
 */
import { Subject } from 'rxjs';
import { expect, it, vi } from 'vitest';
import { EventSourceMixin } from './events';
import { Lifetime } from './lifetime';

it('ends everything that it owns, last first, and takes nothing on afterwards', async () => {
  vi.useFakeTimers();
  const lifetime = new Lifetime();
  const target = new EventTarget();
  const source = new EventSourceMixin<{ changed: string }>();
  const stream = new Subject<string>();
  const heard: string[] = [];
  const hear = (what: string) => () => heard.push(what);
  const attach = (owner: Lifetime) => {
    owner.listen(target, 'click', hear('page'));
    owner.on(source, 'changed', hear('source'));
    owner.subscribe(stream, hear('stream'));
    owner.timeout(hear('timeout'), 10);
    owner.interval(hear('interval'), 10);
  };
  const makeNoise = async () => {
    target.dispatchEvent(new Event('click'));
    await source._emit('changed', 'a');
    stream.next('a');
    await vi.advanceTimersByTimeAsync(10);
  };
  attach(lifetime);
  await makeNoise();
  // The splice empties the list, so the last assertion sees only what happens from here on.
  expect(heard.splice(0)).toEqual(['page', 'source', 'stream', 'timeout', 'interval']);

  attach(lifetime.child());
  lifetime.add(hear('first'));
  lifetime.add(hear('second'));
  lifetime.end();
  attach(lifetime);
  // Added after the end, a release runs at once instead of being kept, hence "late" in the result.
  lifetime.add(hear('late'));
  await makeNoise();
  vi.useRealTimers();
  expect(heard).toEqual(['second', 'first', 'late']);
});
