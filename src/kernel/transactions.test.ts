/*
 * Runs a small list builder and a counter through the two decorators, to show that changes started
 * together take effect one after another. A transaction is opened either by hand, with changes
 * going through its modifier, or by a single call on the list. Awaiting a transacted call on the
 * list before the open transaction is committed would never end, so those reads come after the
 * commit.
 */
import { describe, expect, it, vi } from 'vitest';
import { ActiveModelHandle } from './handles';
import { StateControllerDecorator, TransactionDecorator } from './transactions';

class ListBuilder {
  private items: string[];
  constructor(...items: string[]) {
    this.items = items;
  }
  async add(item: string) {
    if (item === '') throw new Error('empty');
    // The items are read before the await and written after it, so two overlapping calls would
    // start from the same list and one addition would be lost.
    const items = await Promise.resolve([...this.items]);
    this.items = [...items, item];
    return this.items.length;
  }
  getItems() {
    return this.items;
  }
  countItems() {
    return this.items.length;
  }
}

/**
 * getItems waits for its turn but leaves no journal record; countItems, in neither list, goes
 * straight to the builder.
 */
const TransactionalList = TransactionDecorator(ListBuilder, 'List', {
  transacted: ['add', 'getItems'],
  mutating: ['add'],
});

describe('a transactional builder', () => {
  it('hands the journal of the successful changes to the commit handler', async () => {
    const list = new TransactionalList('a');
    const onCommit = vi.fn(async () => 'stored');
    list.setOnTransactionCommitHandler(onCommit);
    const { modifier, transaction } = await list.openTransaction();
    await modifier.add('b');
    await expect(modifier.add('')).rejects.toThrow('empty');
    expect(await modifier.getItems()).toEqual(['a', 'b']);
    await modifier.add('c');
    expect(await transaction.commit()).toBe('stored');
    expect(onCommit).toHaveBeenCalledExactlyOnceWith([
      { method: 'add', args: ['b'], result: 2 },
      { method: 'add', args: ['c'], result: 3 },
    ]);
    // commit releases the lock synchronously, so a second call throws at once instead of answering
    // a rejected promise.
    expect(() => transaction.commit()).toThrow('had already been released');
  });

  it('loses no change of calls that are started together, some with values that are still to come', async () => {
    const list = new TransactionalList();
    const { modifier, transaction } = await list.openTransaction();
    const late = new Promise((resolve) => setTimeout(resolve, 5, 'a')) as never;
    // The first add keeps its place in the queue while its argument is pending, so b and c wait
    // behind it.
    await Promise.all([late, 'b', 'c'].map((item) => modifier.add(item)));
    await transaction.commit();
    expect(await list.getItems()).toEqual(['a', 'b', 'c']);
  });

  it('runs one transaction at a time; operations that need none run meanwhile', async () => {
    const list = new TransactionalList('a');
    const { modifier, transaction } = await list.openTransaction();
    const outside = list.add('outside');
    await modifier.add('inside');
    expect(await list.countItems()).toBe(2);
    await transaction.commit();
    await outside;
    expect(await list.getItems()).toEqual(['a', 'inside', 'outside']);
  });

  it('commits also after a failure', async () => {
    const list = new TransactionalList();
    const onCommit = vi.fn();
    list.setOnTransactionCommitHandler(onCommit);
    await expect(list.add('')).rejects.toThrow('empty');
    expect(onCommit).toHaveBeenCalledExactlyOnceWith([]);
    expect(await list.add('a')).toBe(1);
  });
});

it('a state controller turns operations on a model into changes of its handle, one at a time', async () => {
  class Counter {
    /**
     * The handle's model arrives as count, so a caller's add(1) sets step.
     */
    async add(count: number, step = 0) {
      if (step < 0) throw new Error('negative');
      return count + step;
    }
    _helper() {
      return 'untouched';
    }
  }
  const handle = new ActiveModelHandle<unknown>();
  const counter = new Counter();
  StateControllerDecorator(counter, handle);
  const results = Promise.all([counter.add(1), counter.add(2)]);
  await handle.loadModel(10);
  // 10 + 1 is loaded back before the second call reads the model, giving 11 and then 11 + 2 = 13.
  expect(await results).toEqual([11, 13]);
  await expect(counter.add(-1)).rejects.toThrow('negative');
  // The failed call loaded nothing and gave up its lock, so this one starts from 13.
  expect(await counter.add(1)).toBe(14);
  expect(counter._helper()).toBe('untouched');
  expect(counter.constructor).toBe(Counter);
});
