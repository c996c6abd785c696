/*
 * Holds both storages to the same contract, and checks that a key store's failure to open reaches
 * the operations called later.
 */
import { expect, test, vi } from 'vitest';
import type { SecureStoragePlugin } from './bridge';
import { BrowserKeyStore } from './browser/key-store';
import { AsyncStorage, SecureStorage } from './storage';

test.each([
  ['async', new AsyncStorage(localStorage)],
  ['secure', new SecureStorage(BrowserKeyStore, 'storage-test')],
])('%s storage keeps texts by their keys', async (_kind, storage) => {
  // The refused empty value must leave the earlier text in place, so it is read once more after
  // the failure.
  await storage.setItem('name', 'Ana');
  expect(await storage.getItem('name')).toBe('Ana');
  await expect(storage.setItem('name', '')).rejects.toThrow(
    'InvalidArgument: value must be a non-empty string',
  );
  expect(await storage.getItem('name')).toBe('Ana');

  // The second removal meets a key that is gone, which must not be an error.
  await storage.removeItem('name');
  await storage.removeItem('name');
  expect(await storage.getItem('name')).toBeUndefined();
});

test('fails every operation of a key store that cannot be opened', async () => {
  // A regular function, because the storage calls it with "new", which an arrow function doesn't
  // allow. It fails during construction, before any operation is waiting for the result.
  const plugin = vi.fn(function (this: object, _success, fail) {
    fail(new Error('no screen lock'));
  }) as unknown as SecureStoragePlugin;
  const storage = new SecureStorage(plugin, 'store');
  await expect(storage.getItem('key')).rejects.toThrow('no screen lock');
  await expect(storage.setItem('key', 'value')).rejects.toThrow('no screen lock');
});
