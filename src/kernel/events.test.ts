import { describe, expect, it, vi } from 'vitest';
import {
  EventDispatcher,
  EventDispatcherManager,
  EventSourceMixin,
  eventStream,
  MergeEventListener,
} from './events';

describe('EventSourceMixin', () => {
  it('runs a once handler for the first of two quick emissions only', async () => {
    const source = new EventSourceMixin<{ saved: number }>();
    const calls: number[] = [];
    source.once('saved', (_event, payload) => calls.push(payload));
    const first = source._emit('saved', 1);
    const second = source._emit('saved', 2);
    expect(calls).toEqual([]);
    expect([await first, await second]).toEqual([[1], undefined]);
    expect(calls).toEqual([1]);
  });

  it('runs every handler that was there at the emission, and tells of a failure', async () => {
    const source = new EventSourceMixin();
    const late = vi.fn();
    const removed = vi.fn(() => 'done');
    source.on('saved', () => {
      throw new Error('broken');
    });
    source.on('saved', removed);
    source.on('saved', removed);
    const emission = source._emit('saved', Promise.resolve('payload'));
    source.off('saved', removed);
    source.on('saved', late);
    await expect(emission).rejects.toThrow('broken');
    expect(removed.mock.calls).toEqual([
      ['saved', 'payload'],
      ['saved', 'payload'],
    ]);
    expect(late).not.toHaveBeenCalled();
  });

  it('calls nobody when the payload fails', async () => {
    const source = new EventSourceMixin();
    const handler = vi.fn();
    source.on('saved', handler);
    await expect(source._emit('saved', Promise.reject(new Error('no payload')))).rejects.toThrow(
      'no payload',
    );
    expect(handler).not.toHaveBeenCalled();
  });

  it('gives its payloads as a stream', async () => {
    const source = new EventSourceMixin<{ clicked: string }>();
    const seen: string[] = [];
    const subscription = eventStream(source, 'clicked').subscribe((payload) => seen.push(payload));
    await source._emit('clicked', 'a');
    subscription.unsubscribe();
    expect(await source._emit('clicked', 'b')).toBeUndefined();
    expect(seen).toEqual(['a']);
  });
});

describe('EventDispatcher', () => {
  it.each([
    ['nobody', [], true],
    ['one that answers false', [() => false], true],
    ['one that answers a promise of nothing', [async () => undefined], true],
    ['one that answers true', [() => null, () => true], false],
    ['one that answers a promise of true', [async () => true], false],
    ['a merged listener', [MergeEventListener(() => false)], false],
  ])('asks the default listener after %s: %#', async (_who, listeners, isAsked) => {
    const dispatcher = new EventDispatcher();
    dispatcher.setDefaultEventListener('tap', (value) => `default ${value}`);
    for (const listener of listeners) dispatcher.addEventListener('tap', listener);
    expect(await dispatcher.fireEvent('tap', null)).toBe(isAsked ? 'default null' : undefined);
  });

  it('refuses a second default listener, a listener twice and an event without a value', async () => {
    const dispatcher = new EventDispatcher();
    const listener = () => true;
    dispatcher.setDefaultEventListener('tap', listener);
    expect(() => dispatcher.addEventListener('tap', listener)).toThrow('has been already registered');
    expect(() => dispatcher.setDefaultEventListener('tap', () => 1)).toThrow(
      'Only one default event listener',
    );
    dispatcher.removeEventListener('tap', listener);
    expect(await dispatcher.fireEvent('tap', 1)).toBeUndefined();
    await expect(dispatcher.fireEvent('tap', undefined)).rejects.toThrow('The value is mandatory');
  });
});

it('a group has its own default listeners, or those of every other group', async () => {
  const manager = new EventDispatcherManager({ create: () => new EventDispatcher() });
  manager.setDefaultDispatcherMap({ '*': { tap: () => 'any tap' }, map: { hold: () => 'map hold' } });
  const fire = (group: string, type: string) => manager.getDispatcherForGroup(group).fireEvent(type, 1);
  expect(await Promise.all([fire('map', 'hold'), fire('map', 'tap'), fire('roads', 'tap')])).toEqual([
    'map hold',
    undefined,
    'any tap',
  ]);
  expect(() => manager.setDefaultDispatcherMap({ a: {} })).toThrow('InvalidState: setDefaultDispatcherMap');
  expect(() => manager.getDispatcherForGroup('*')).toThrow('A group name must be a string');
});

describe('a failure reaches the caller', () => {
  it('from a promised payload that nobody listens for', async () => {
    const emitted = new EventSourceMixin()._emit('saved', Promise.reject(new Error('no payload')));
    await expect(emitted).rejects.toThrow('no payload');
  });

  const fail = (): never => {
    throw new Error('broken');
  };
  it.each([fail, async () => fail()])('from inside a merged listener, whose others run', async (broken) => {
    const dispatcher = new EventDispatcher();
    const heard: unknown[] = [];
    dispatcher.addEventListener(
      'tap',
      MergeEventListener(broken, (value) => heard.push(value)),
    );
    await expect(dispatcher.fireEvent('tap', 1)).rejects.toThrow('broken');
    expect(heard).toEqual([1]);
  });
});
