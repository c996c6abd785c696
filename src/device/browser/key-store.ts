/*
 * Stores texts in IndexedDB, encrypted with AES-GCM. The constructor starts opening the database,
 * and each operation waits for that one promise, so calls may come before it is ready. Values pass
 * through `cipher`, which ties them to their names, and every access to a store goes through
 * `run`.
 */
import type { Failure, SecureStore, Success } from '../bridge';
import { answer } from './file-system';

const ENCRYPTION_KEY = 'encryptionKey';
const VALUES = 'values';

interface OpenedStore {
  readonly database: IDBDatabase;
  readonly encryptionKey: CryptoKey;
}

interface EncryptedValue {
  readonly iv: Uint8Array<ArrayBuffer>;
  readonly data: ArrayBuffer;
}

/**
 * Texts in the browser's database, encrypted under a key that no script can read out. Each is bound to its name:
 * one that was moved to another doesn't open.
 */
export class BrowserKeyStore implements SecureStore {
  private readonly opened: Promise<OpenedStore>;

  constructor(success: Success, failure: Failure, name: string) {
    this.opened = open(name);
    // A failed opening is reported here, and again to each later operation, as they all build on
    // the same promise.
    this.opened.then(() => success(), failure);
  }

  set(success: Success<string>, failure: Failure, key: string, value: string): void {
    const set = async ({ database, encryptionKey }: OpenedStore) => {
      // AES-GCM must not use an initialization vector twice under one key, so each write draws a
      // new one. It is no secret and is stored beside the data, as decrypting needs it.
      const iv = crypto.getRandomValues(new Uint8Array(12));
      const data = await crypto.subtle.encrypt(
        cipher(iv, key),
        encryptionKey,
        new TextEncoder().encode(value),
      );
      // Encryption has to be finished before the transaction starts: one that waits for other work
      // without a pending request commits by itself.
      await run(database, VALUES, (values) => values.put({ iv, data } satisfies EncryptedValue, key));
      return key;
    };
    answer(this.opened.then(set), success, failure);
  }

  get(success: Success<string>, failure: Failure, key: string): void {
    const get = async ({ database, encryptionKey }: OpenedStore) => {
      const value = await run<EncryptedValue | undefined>(database, VALUES, (values) => values.get(key));
      if (value === undefined) throw new Error(`The key store has no "${key}"`);
      // Rejects if the data, the vector or the name differs from what was encrypted.
      const text = await crypto.subtle.decrypt(cipher(value.iv, key), encryptionKey, value.data);
      return new TextDecoder().decode(text);
    };
    answer(this.opened.then(get), success, failure);
  }

  remove(success: Success<string>, failure: Failure, key: string): void {
    const remove = async ({ database }: OpenedStore) => {
      // Removing a name that isn't there succeeds as well.
      await run(database, VALUES, (values) => values.delete(key));
      return key;
    };
    answer(this.opened.then(remove), success, failure);
  }

  keys(success: Success<string[]>, failure: Failure): void {
    const keys = ({ database }: OpenedStore) => run(database, VALUES, (values) => values.getAllKeys());
    answer(this.opened.then(keys) as Promise<string[]>, success, failure);
  }
}

const cipher = (iv: BufferSource, key: string): AesGcmParams => ({
  name: 'AES-GCM',
  iv,
  additionalData: new TextEncoder().encode(key),
});

async function open(name: string): Promise<OpenedStore> {
  if (!isSecureContext) throw new Error('The key store needs a page from a secure address');
  // Made before the database is opened, because an upgrade can't wait for it. If the database
  // exists already, this key is dropped unused. The `false` forbids exporting it.
  const newKey = await crypto.subtle.generateKey({ name: 'AES-GCM', length: 256 }, false, [
    'encrypt',
    'decrypt',
  ]);
  const database = await new Promise<IDBDatabase>((resolve, reject) => {
    const request = indexedDB.open(name, 1);
    // Runs once in a database's life, whatever the number of tabs.
    request.onupgradeneeded = () => {
      request.result.createObjectStore(VALUES);
      request.result.createObjectStore(ENCRYPTION_KEY).put(newKey, 0);
    };
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
  // Reads the stored key instead of using `newKey`, which is the right one only for the call that
  // created the database.
  const encryptionKey = await run<CryptoKey>(database, ENCRYPTION_KEY, (keys) => keys.get(0));
  return { database, encryptionKey };
}

/** One request in a transaction of its own; answers once the change is kept. */
const run = <T>(
  database: IDBDatabase,
  storeName: string,
  start: (store: IDBObjectStore) => IDBRequest<T>,
): Promise<T> =>
  new Promise((resolve, reject) => {
    // Writing mode even for reads makes transactions on the same store run one after the other.
    const transaction = database.transaction(storeName, 'readwrite');
    const request = start(transaction.objectStore(storeName));
    transaction.oncomplete = () => resolve(request.result);
    // A failed request that nobody handles aborts its transaction, so its error arrives here, too.
    transaction.onabort = () => reject(transaction.error);
  });
