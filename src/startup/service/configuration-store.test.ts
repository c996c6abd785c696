/*
 * Runs the store against the global `localStorage`, emptied before each test because the address
 * and the users both live there. The `names` helper sets each address in turn and reads its user,
 * so its last address stays the current one for the steps that follow.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { ConfigurationStore } from './configuration-store';
import { SimpleUserInfoModel } from './user-info';

beforeEach(() => localStorage.clear());

const names = (store: ConfigurationStore, ...addresses: string[]) =>
  addresses.map((address) => {
    store.setConfigurationUrl(address);
    return store.getUserInfoModel()?.getUsername();
  });

test('remembers one user for each service, without the token', () => {
  const store = new ConfigurationStore(localStorage);
  for (const [name, address] of [
    ['anna', 'http://a'],
    ['bert', 'http://b'],
    ['carl', 'http://a'],
  ] as const) {
    store.setUserInfoModel(new SimpleUserInfoModel(name, address, 'token'));
  }
  expect(names(store, 'http://b', 'http://A', 'http://a')).toEqual(['bert', undefined, 'carl']);
  expect(localStorage.getItem('userInfos')).not.toContain('token');

  store.unsetUserInfoModel();
  expect(names(store, 'http://a', 'http://b')).toEqual([undefined, 'bert']);
  store.removeConfigurationUrl();
  store.unsetUserInfoModel();
  expect(store.hasUserInfoModel()).toBe(false);
  expect(names(store, 'http://b')).toEqual(['bert']);
  store.unsetUserInfoModel();
  expect(localStorage.getItem('userInfos')).toBeNull();
});

// The first text does not parse, `null` parses but has no entries to list, and the third holds an
// unknown type.
test.each(['{"http://a"', 'null', '{"http://a":{"type":"other"}}'])(
  'forgets unreadable users: %s',
  (text) => {
    const log = vi.spyOn(console, 'error').mockImplementation(() => {});
    localStorage.setItem('userInfos', text);
    const store = new ConfigurationStore(localStorage);
    expect(names(store, 'http://a')).toEqual([undefined]);
    expect(localStorage.getItem('userInfos')).toBeNull();
    expect(log).toHaveBeenCalledOnce();
    log.mockRestore();
  },
);
