/*
 * Runs the manager against small factories whose calls are recorded or whose promises stay open.
 * The subject doubles as the key and may itself be a promise, so a test decides when a key becomes
 * known. Several calls are started before the first is awaited, because their order is what
 * counts.
 */
import { describe, expect, it, vi } from 'vitest';
import { createDeferred, type Pending } from './promises';
import { type TransitoryItemFactory, TransitorySetManager } from './transitory-sets';

const managerOf = <Item>(factory: TransitoryItemFactory<Item, Pending<string>, [note?: string]>) =>
  new TransitorySetManager(factory, { extractKey: (key) => key });

describe('TransitorySetManager', () => {
  it('makes one item for calls at once, and a new one after its disposal', async () => {
    const dispose = vi.fn();
    const manager = managerOf({ create: async (_key, note) => ({ note }), dispose });
    // The second call waits behind the first, finds the item made and drops its own note 'two'.
    const [first, second] = await Promise.all([manager.getItem('a', 'one'), manager.getItem('a', 'two')]);
    expect(second).toBe(first);
    expect(first).toEqual({ note: 'one' });

    await manager.disposeItem('b');
    await manager.disposeItem('a', 'three');
    expect(dispose.mock.calls).toEqual([[first, 'a', 'three']]);
    expect(await manager.getItem('a')).not.toBe(first);
  });

  it('keeps the order of calls whose keys arrive in another', async () => {
    const dispose = vi.fn();
    const manager = managerOf({ create: () => 'item', dispose });
    const slowKey = new Promise<string>((resolve) => setTimeout(resolve, 5, 'a'));
    // The disposal's key is known first. Were it queued first, it would find no item, and
    // `dispose` would not be called.
    await Promise.all([manager.getItem(slowKey), manager.disposeItem('a')]);
    expect(dispose).toHaveBeenCalledOnce();
  });

  it('lets no key wait for another', async () => {
    const never = createDeferred<string>().promise;
    const manager = managerOf({ create: (key) => (key === 'stuck' ? never : key) });
    // This creation never ends, so 'b' gets through only because an arrival ends once its work is
    // queued, not when it is done.
    void manager.getItem('stuck');
    expect(await manager.getItem('b')).toBe('b');
  });

  it('tries again after a failure, and keeps an item that could not be disposed of', async () => {
    const create = vi.fn().mockRejectedValueOnce(new Error('not now')).mockResolvedValue('item');
    const manager = managerOf({ create, dispose: () => Promise.reject(new Error('stays')) });
    await expect(manager.getItem(Promise.reject(new Error('no key')))).rejects.toThrow('no key');
    // Both are queued before the first fails. The failure stores nothing, so the second calls
    // `create` again.
    const [failed, next] = [manager.getItem('a'), manager.getItem('a')];
    await expect(failed).rejects.toThrow('not now');
    expect(await next).toBe('item');

    await expect(manager.disposeItem('a')).rejects.toThrow('stays');
    await manager.getItem('a');
    // One failed and one successful creation: the last call found the item that the failed
    // disposal had left.
    expect(create).toHaveBeenCalledTimes(2);
  });
});
