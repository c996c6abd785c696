import { checkIfIsFunction, checkIfIsNonEmptyString, checkIfIsObjectWithMethods } from '../kernel/checks';
import { keepPending } from '../kernel/promises';
import type { SecureStoragePlugin, SecureStore } from './bridge';

/** The web view's own storage behind promises. */
export class AsyncStorage {
  constructor(private readonly storage: Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>) {
    checkIfIsObjectWithMethods('storage', storage, ['getItem', 'setItem', 'removeItem']);
  }

  readonly setItem = async (key: string, value: string): Promise<string> => {
    checkIfIsNonEmptyString('key', key);
    checkIfIsNonEmptyString('value', value);
    this.storage.setItem(key, value);
    return key;
  };

  readonly getItem = async (key: string): Promise<string | undefined> => {
    checkIfIsNonEmptyString('key', key);
    return this.storage.getItem(key) ?? undefined;
  };

  readonly removeItem = async (key: string): Promise<void> => {
    checkIfIsNonEmptyString('key', key);
    this.storage.removeItem(key);
  };
}

/** The device's key store of one name. When it cannot be opened, every operation fails with the reason. */
export class SecureStorage {
  private readonly opened: Promise<SecureStore>;

  constructor(secureStoragePlugin: SecureStoragePlugin, secureStorageName: string) {
    checkIfIsFunction('secureStoragePlugin', secureStoragePlugin);
    checkIfIsNonEmptyString('secureStorageName', secureStorageName);
    const opened = new Promise<SecureStore>((resolve, reject) => {
      // The store may report success before its constructor has returned.
      const store = new secureStoragePlugin(
        () => queueMicrotask(() => resolve(store)),
        reject,
        secureStorageName,
      );
    });
    this.opened = keepPending(opened);
  }

  readonly setItem = async (key: string, value: string): Promise<string> => {
    checkIfIsNonEmptyString('key', key);
    checkIfIsNonEmptyString('value', value);
    const store = await this.opened;
    return new Promise((resolve, reject) => store.set(resolve, reject, key, value));
  };

  readonly getItem = async (key: string): Promise<string | undefined> => {
    const store = await this.storeWith(key);
    return store && new Promise((resolve, reject) => store.get(resolve, reject, key));
  };

  readonly removeItem = async (key: string): Promise<void> => {
    const store = await this.storeWith(key);
    if (store) await new Promise((resolve, reject) => store.remove(resolve, reject, key));
  };

  /** Key stores fail for a key that they don't hold, so they are asked for their keys first. */
  private async storeWith(key: string): Promise<SecureStore | undefined> {
    checkIfIsNonEmptyString('key', key);
    const store = await this.opened;
    const keys = await new Promise<string[]>((resolve, reject) => store.keys(resolve, reject));
    return keys.includes(key) ? store : undefined;
  }
}
