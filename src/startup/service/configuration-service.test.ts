/*
 * Checks the client that speaks to the server on its own: the request that an operation sends, the
 * answers it refuses and how a failed request is told. createClient gives a stub with one fixed
 * answer, and the operations are written as functions of the client, since each case builds a new
 * one. The last group lets the request reject instead, to follow the way from HttpError to the
 * error that callers get.
 */
import { describe, expect, test, vi } from 'vitest';
import { HttpError, type HttpRequest, type HttpResponse } from '../../kernel/http';
import { ConfigurationListEntryModel, ConfigurationServiceClient } from './configuration-service';
import { SimpleUserInfoModel } from './user-info';

const user = new SimpleUserInfoModel('anna', 'https://maps.example/service', 'token');
const entry = new ConfigurationListEntryModel('trees', 'Trees');

function createClient(answer: unknown) {
  const respond = async (request: HttpRequest) =>
    ({ request, status: { code: 200, text: 'OK' }, headers: {}, entity: answer }) satisfies HttpResponse;
  const jsonRestClient = vi.fn(respond);
  return { jsonRestClient, client: new ConfigurationServiceClient(jsonRestClient as never) };
}

type Operation = (client: ConfigurationServiceClient) => Promise<unknown>;
/**
 * The colon in the password must go through as it is: 'anna' and 'a:b' are sent as 'anna:a:b'.
 */
const authenticate: Operation = (client) => client.authenticate(user, 'a:b');
const getList: Operation = (client) => client.getConfigurationMetadata(user);
const getConfiguration: Operation = (client) => client.getConfiguration(user, entry);

test.each<[path: string, Operation, body: unknown, answer: unknown]>([
  ['/validate', (client) => client.probateService(user), undefined, { version: '1' }],
  ['/authenticate', authenticate, { credentials: 'anna:a:b' }, { token: 'token' }],
  ['/configurationsMetadata', getList, { token: 'token' }, [{ configurationId: 'trees', name: 'Trees' }]],
  ['/configuration', getConfiguration, { token: 'token', configurationId: 'trees' }, { legends: [] }],
  ['/signout', (client) => client.signOut(user), {}, ''],
])('%s is asked as the service expects', async (path, operation, entity, answer) => {
  const { client, jsonRestClient } = createClient(answer);
  await operation(client);
  expect(jsonRestClient).toHaveBeenCalledExactlyOnceWith({
    path: `https://maps.example/service${path}`,
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    entity,
  });
});

/**
 * The spelling 'Reponse' is that of the thrown message and has to match it letter by letter.
 */
const invalid = 'InvalidResponse: Reponse from the service has been invalid';
// An empty id is still a string and passes the check of the list; the constructor of the entry
// then refuses it, hence the different message.
test.each<[string, Operation, answer: unknown, message: string]>([
  ['a page in place of a token', authenticate, '<html>', invalid],
  ['a token that is no text', authenticate, { token: 7 }, invalid],
  ['an empty list', getList, [], invalid],
  ['an entry without a name', getList, [{ configurationId: 'a' }], invalid],
  [
    'an entry with an empty id',
    getList,
    [{ configurationId: '', name: 'A' }],
    'InvalidArgument: id must be a non-empty string',
  ],
  ['a list as document', getConfiguration, [], "InvalidResponse: response hasn't been a plain JS object"],
  ['no document', getConfiguration, undefined, "InvalidResponse: response hasn't been a plain JS object"],
])('%s is refused', async (_, operation, answer, message) => {
  // Turns the rejection into a value, so that the message and the absence of a code are checked on
  // the same error.
  const failure = await operation(createClient(answer).client).catch((error) => error);
  expect(failure).toHaveProperty('message', message);
  expect(failure).not.toHaveProperty('errorCode');
});

test('an empty password is not sent', async () => {
  const { client, jsonRestClient } = createClient({ token: 'token' });
  await expect(client.authenticate(user, '')).rejects.toThrow(
    'InvalidArgument: password must be a non-empty string',
  );
  // The password is checked before the request is built, so the mock must stay untouched.
  expect(jsonRestClient).not.toHaveBeenCalled();
});

describe('a failed request', () => {
  const fail = async (code?: number) => {
    const request = { path: '/authenticate' };
    // The answer repeats the credentials, so that a leak into the error would show. Without a code
    // this response is dropped, and the error has no status.
    const response = { request, status: { code: code!, text: '' }, headers: {}, entity: 'anna:a:b' };
    const error = new HttpError('Refused', request, code === undefined ? undefined : response);
    const client = new ConfigurationServiceClient(async () => Promise.reject(error));
    return authenticate(client).catch((failure) => failure);
  };

  test('carries the status and tells a refusal from silence, but not what was answered', async () => {
    expect(await fail(401)).toMatchObject({ errorCode: 401, isUnanswered: false });
    // Without a status the client fills in 400, so isUnanswered is what tells this from a real
    // 400.
    expect(await fail()).toMatchObject({ errorCode: 400, isUnanswered: true });
    const refusal = (await fail(401)) as Error;
    // JSON.stringify leaves out an Error's own message and stack, which aren't enumerable, so the
    // stack is searched as well.
    expect(JSON.stringify(refusal) + refusal.stack).not.toContain('a:b');
  });

  test('that was answered with something unreadable is no refusal', async () => {
    // 200 is below 400, so the failure counts as an unreadable answer and becomes a plain Error.
    expect(await fail(200)).not.toHaveProperty('errorCode');
  });
});
