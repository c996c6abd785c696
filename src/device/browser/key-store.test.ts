/*
 * Writes a text through `SecureStorage`, reads it back through a second instance, then opens the
 * database directly to see what lies in it.
 */
import { expect, test } from 'vitest';
import { SecureStorage } from '../storage';
import { BrowserKeyStore } from './key-store';

/**
 * Listens for success only: a request that fails leaves the test waiting until its time is up.
 */
const request = <T>(started: IDBRequest<T>): Promise<T> =>
  new Promise((resolve) => {
    started.onsuccess = () => resolve(started.result);
  });

test('keeps texts from load to load, and none of them readable', async () => {
  const secret = 'correct horse battery staple';
  await new SecureStorage(BrowserKeyStore, 'key-test').setItem('password', secret);
  expect(await new SecureStorage(BrowserKeyStore, 'key-test').getItem('password')).toBe(secret);

  const database = await request(indexedDB.open('key-test'));
  const transaction = database.transaction([...database.objectStoreNames], 'readwrite');
  const key: CryptoKey = await request(transaction.objectStore('encryptionKey').get(0));
  expect(key.extractable).toBe(false);
  const values = transaction.objectStore('values');
  const stored = await request(values.get('password'));
  const bytes = String.fromCharCode(...new Uint8Array(stored.data));
  expect(Object.keys(stored)).toEqual(['iv', 'data']);
  expect(secret.split(' ').some((word) => bytes.includes(word))).toBe(false);

  // The same encrypted value under another name must not open, since the name is authenticated
  // along with it.
  await request(values.put(stored, 'username'));
  await expect(new SecureStorage(BrowserKeyStore, 'key-test').getItem('username')).rejects.toThrow();
});
