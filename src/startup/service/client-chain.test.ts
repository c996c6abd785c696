/*
 * Runs the whole client from createConfigurationServiceClient against a fake server and two
 * in-memory storages, to check what the device's copy offers without a network and when it goes.
 * The tests steer it through shared variables: isOnline switches the network, answers holds the
 * server's reply per operation, and local and secure show what was stored. beforeEach renews them,
 * and openTab adds further clients over the same storages.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { HttpError, type HttpRequest } from '../../kernel/http';
import { createDeferred, nextTask } from '../../kernel/promises';
import { createConfigurationServiceClient } from './client-chain';
import { ConfigurationListEntryModel } from './configuration-service';
import { ConfigurationStore } from './configuration-store';
import type { TextStorage } from './offline-copy';
import { SimpleUserInfoModel } from './user-info';

const address = 'https://maps.example/service';
const anna = new SimpleUserInfoModel('anna', address, 'token');
const trees = new ConfigurationListEntryModel('trees', 'Trees');
const roads = new ConfigurationListEntryModel('roads', 'Roads');
const bert = new SimpleUserInfoModel('bert', address, 'token');
const document = { legends: [{ id: 'l' }] };

/**
 * Hands out the Map beside the storage, so a test can look at stored entries or change them
 * directly.
 */
function createStorage() {
  const entries = new Map<string, string>();
  const storage: TextStorage = {
    setItem: async (key, value) => entries.set(key, value),
    getItem: async (key) => entries.get(key),
    removeItem: async (key) => entries.delete(key),
  };
  return { entries, storage };
}

let isOnline: boolean;
let answers: Record<string, unknown>;
let local: ReturnType<typeof createStorage>;
let secure: ReturnType<typeof createStorage>;
let store: ConfigurationStore;
let client: ReturnType<typeof createConfigurationServiceClient>;
const showAlert = vi.fn();

beforeEach(() => {
  localStorage.clear();
  showAlert.mockClear();
  isOnline = true;
  answers = {
    validate: { version: '1' },
    authenticate: { token: 'token' },
    configurationsMetadata: [
      { configurationId: 'trees', name: 'Trees' },
      { configurationId: 'roads', name: 'Roads' },
    ],
    configuration: document,
    signout: {},
  };
  local = createStorage();
  secure = createStorage();
  store = new ConfigurationStore(localStorage);
  store.setConfigurationUrl(address);
  client = openTab();
});

/** All tabs share the storages. */
const openTab = () =>
  createConfigurationServiceClient({
    jsonRestClient: async (request) => {
      const { path } = request as HttpRequest;
      // The last part of the path picks the answer: '/service/validate' reads answers.validate. It
      // is read when the request starts and then awaited, so a test can hold a reply back with a
      // promise. The network is looked at after that wait.
      const entity = await answers[path.slice(path.lastIndexOf('/') + 1)];
      if (!isOnline) throw new HttpError('ConnectionError', request as HttpRequest);
      return { request: request as HttpRequest, status: { code: 200, text: '' }, headers: {}, entity };
    },
    storages: { asyncStorage: local.storage, secureStorage: secure.storage },
    configurationStore: store,
    networkConnectionStatusProvider: { isOnline: () => isOnline },
    dialogController: { showAlert },
    i18nControlsTranslator: { getTranslation: (_, key) => key },
  });

/**
 * Fills the copy: Anna is signed in and 'Trees' is the last document loaded. isOnline must be true
 * when this is called.
 */
async function useOnline({ password = 'secret' } = {}) {
  store.setUserInfoModel(anna);
  await client.probateService(anna);
  await client.authenticate(anna, password);
  await client.getConfiguration(anna, trees);
}

test('a remembered user starts again without a network, with the last configuration alone', async () => {
  await useOnline();
  isOnline = false;
  expect(await client.probateService(anna)).toBe(true);
  // The offline sign-in answers this mark where the server would answer 'token'.
  expect(await client.authenticate(anna, 'secret')).toBe('deviceMark');
  const list = await client.getConfigurationMetadata(anna);
  expect(list.map((entry) => [entry.getId(), entry.getName()])).toEqual([['trees', 'Trees']]);
  expect(await client.getConfiguration(anna, list[0]!)).toEqual(document);
  // 'legends' is a key of the document, so finding it would mean that the document was stored in
  // clear.
  expect(local.entries.get('configuration')).not.toContain('legends');
});

test('without a network, each thing that the copy lacks has its code', async () => {
  isOnline = false;
  await expect(client.probateService(anna)).rejects.toMatchObject({ errorCode: 1012 });
  isOnline = true;
  await useOnline();
  isOnline = false;
  const elsewhere = new SimpleUserInfoModel('anna', `${address}/other`);
  await expect(client.probateService(elsewhere)).rejects.toMatchObject({ errorCode: 1012 });
  // The offline password check minds capitals: 'Secret' is not 'secret' and gives 1002, while
  // Bert, who hasn't signed in on this device, gives 1011.
  await expect(client.authenticate(anna, 'Secret')).rejects.toMatchObject({ errorCode: 1002 });
  await expect(client.authenticate(bert, 'secret')).rejects.toMatchObject({ errorCode: 1011 });
  await expect(client.getConfiguration(anna, roads)).rejects.toMatchObject({ errorCode: 1011 });
  // Emptying the secure storage alone leaves half a copy: the local entries are there, but what
  // belongs to them is missing, hence 1013.
  secure.entries.clear();
  await expect(client.getConfiguration(anna, trees)).rejects.toMatchObject({ errorCode: 1013 });
});

test('a document from before the last sign-in under another password is not available', async () => {
  await useOnline();
  // No getConfiguration follows this sign-in, so the stored document still stems from the time of
  // 'secret'.
  await client.authenticate(anna, 'new password');
  isOnline = false;
  await expect(client.getConfiguration(anna, trees)).rejects.toMatchObject({ errorCode: 1011 });
});

test('the copy goes with a sign-out and with another address, and stays without a network', async () => {
  await useOnline();
  await client.probateService(anna);
  isOnline = false;
  await client.signOut(anna);
  expect([...local.entries.keys()].sort()).toEqual(['configuration', 'serviceUri', 'username']);
  isOnline = true;
  await client.signOut(anna);
  expect([[...local.entries.keys()], secure.entries.size]).toEqual([['serviceUri'], 0]);

  await useOnline();
  // Addresses are compared with their case, so the upper-case one counts as another service and
  // clears the copy.
  await client.probateService(new SimpleUserInfoModel('anna', address.toUpperCase()));
  expect([[...local.entries], secure.entries.size]).toEqual([[['serviceUri', address.toUpperCase()]], 0]);
});

/** The names and documents that a start without a network offers. */
async function offeredOffline(user: SimpleUserInfoModel) {
  // Prepares the store as for a start by this user. isOnline stays false afterwards, so a test
  // that goes on online must switch it back.
  store.setConfigurationUrl(user.getServiceUri()!);
  store.setUserInfoModel(user);
  isOnline = false;
  const tab = openTab();
  await tab.probateService(user);
  const entries = await tab.getConfigurationMetadata(user);
  return Promise.all(
    entries.map(async (entry) => [entry.getName(), await tab.getConfiguration(user, entry)]),
  );
}

test('a copy that an earlier version stored still opens, for its own user', async () => {
  await useOnline();
  // Rebuilds the earlier layout: 'configuration' holds the bare cipher text without the JSON
  // around it, and the name stands in a list of its own. The name 'Old trees' in the result proves
  // that this list was read.
  local.entries.set('configuration', JSON.parse(local.entries.get('configuration')!).cipherText);
  local.entries.set('configurationMetadata', JSON.stringify([{ id: 'trees', name: 'Old trees' }]));
  expect(await offeredOffline(anna)).toEqual([['Old trees', document]]);
  expect(await offeredOffline(bert)).toEqual([]);
  isOnline = true;
  await client.signOut(anna);
  expect([...local.entries.keys()]).toEqual(['serviceUri']);
});

test('a document that the storage refuses leaves the former one under its own name', async () => {
  await useOnline();
  // 500 random 32-bit numbers are 2000 bytes that packing cannot shrink, so the stored value
  // exceeds the limit of 1000 characters below and is refused.
  answers.configuration = { appName: 'Roads', noise: [...crypto.getRandomValues(new Uint32Array(500))] };
  const { setItem } = local.storage;
  local.storage.setItem = (key, value) =>
    value.length > 1000 ? Promise.reject(new Error('Full')) : setItem(key, value);
  await expect(client.getConfiguration(anna, roads)).rejects.toThrow('Full');
  expect(await offeredOffline(anna)).toEqual([['Trees', document]]);
});

// The tabs are given as functions, because client is assigned in beforeEach, after this table has
// been built.
test.each([
  ['this tab', () => client],
  ['another tab', () => openTab()],
])("a late answer to an earlier check in %s leaves a newer service's copy", async (_where, getTab) => {
  const late = createDeferred<unknown>();
  const sound = answers.validate;
  answers.validate = late.promise;
  const checked = getTab().probateService(anna.withServiceUri(`${address}/former`));
  // Lets the request pick up the pending answer before answers.validate is put back; otherwise it
  // would not be late.
  await nextTask();
  answers.validate = sound;
  await useOnline();
  late.resolve(sound);
  await checked;
  expect(await offeredOffline(anna)).toEqual([['Trees', document]]);
});

test('with two accounts in two tabs, the copy is wholly of the one that signed in last', async () => {
  await useOnline();
  const bertsTab = openTab();
  await bertsTab.authenticate(bert, 'his own');
  // Anna's tab still gets its document from the server, but the copy is Bert's now and takes
  // nothing from her.
  expect(await client.getConfiguration(anna, trees)).toEqual(document);
  expect(await offeredOffline(bert)).toEqual([]);

  isOnline = true;
  answers.configuration = { appName: 'for Bert' };
  await bertsTab.getConfiguration(bert, roads);
  answers.configuration = document;
  // Neither Anna's load nor her sign-out may touch Bert's copy, although both come after his.
  await client.getConfiguration(anna, trees);
  await client.signOut(anna);
  expect(await offeredOffline(bert)).toEqual([['Roads', { appName: 'for Bert' }]]);
  expect(await offeredOffline(anna)).toEqual([]);
});

test('a service that answers nothing is none; one without a version gets a warning', async () => {
  // An empty string is falsy, so the version check passes it on without an alert, and the refusal
  // carries 1000.
  answers.validate = '';
  await expect(client.probateService(anna)).rejects.toMatchObject({ errorCode: 1000 });
  expect(showAlert).not.toHaveBeenCalled();
  answers.validate = { version: null };
  await client.probateService(anna);
  expect(showAlert).toHaveBeenCalledExactlyOnceWith(
    'Backend version is not compatible with current application. Please update backend',
    'Warning',
    expect.any(String),
    'warning',
  );
});
