import { afterEach, describe, expect, it, vi } from 'vitest';
import {
  basicAuthentication,
  bodyOnly,
  convertMime,
  createHttpClient,
  failFromStatus,
  HttpError,
  joinPath,
  pathSegment,
  timeoutAfter,
  withHeaders,
} from './http';

interface Answer {
  status?: number;
  type?: string;
  body?: string | Uint8Array;
}

/** Stands in for the network: answers with the text and keeps what was asked. */
function answerWith({ status = 200, type = 'application/json; charset=utf-8', body = '' }: Answer) {
  const fetchStandIn = vi.fn(async (_path: string, _request: RequestInit) => ({
    status,
    statusText: '',
    headers: new Headers({ 'Content-Type': type }),
    arrayBuffer: async () => (typeof body === 'string' ? new TextEncoder().encode(body) : body).buffer,
  }));
  vi.stubGlobal('fetch', fetchStandIn);
  return fetchStandIn;
}

afterEach(() => void vi.unstubAllGlobals());

describe('the HTTP client', () => {
  it('composes its steps from the network outwards', async () => {
    const network = answerWith({ body: '{"token": 1}' });
    const client = bodyOnly(
      createHttpClient(
        convertMime(),
        failFromStatus(),
        basicAuthentication('jörg', 'p:w'),
        withHeaders(Promise.resolve({ 'X-Token': 'from later' })),
      ),
    );
    expect(
      await client({
        path: 'https://server.example/api/validate',
        entity: { user: 'a' },
        headers: { Accept: 'b' },
      }),
    ).toEqual({
      token: 1,
    });
    const [path, { method, body, headers }] = network.mock.calls[0]!;
    expect([path, method, body]).toEqual(['https://server.example/api/validate', 'POST', '{"user":"a"}']);
    expect(headers).toEqual({
      Accept: 'b',
      'X-Token': 'from later',
      Authorization: 'Basic asO2cmc6cDp3',
      'Content-Type': 'application/json',
    });
    await client('https://server.example/api/validate');
    expect(network.mock.calls[1]).toMatchObject([
      'https://server.example/api/validate',
      { method: 'GET', body: null },
    ]);
  });

  it.each<[string, Answer, unknown]>([
    ['JSON by its type', { body: '[1]' }, [1]],
    ['no JSON for an empty body', {}, undefined],
    ['text of any other type', { type: 'application/vnd.ogc.se_xml', body: '<a/>' }, '<a/>'],
  ])('reads %s', async (_what, answer, entity) => {
    answerWith(answer);
    expect((await createHttpClient(convertMime())('a')).entity).toEqual(entity);
  });

  it('fails with the answer itself, whose secrets a log does not show', async () => {
    answerWith({ status: 401, body: 'no JSON at all' });
    const client = createHttpClient(convertMime(), failFromStatus(), basicAuthentication('user', 'password'));
    const error = await client('a').catch((reason) => reason);
    expect(error).toBeInstanceOf(HttpError);
    expect(error.message).toBe('InvalidStatus: 401');
    expect([error.status, error.response.entity]).toEqual([401, 'no JSON at all']);
    expect(Object.keys(error)).toEqual([]);
  });

  it.each([
    ['app://files/data.json', '{}', true],
    ['app://files/data.json', '', false],
    ['https://server.example/data.json', '{}', false],
  ])('takes status 0 of %s with the body "%s" for a success: %j', async (path, body, isSuccess) => {
    answerWith({ status: 0, body });
    const outcome = createHttpClient(failFromStatus())(path).then(
      () => true,
      () => false,
    );
    expect(await outcome).toBe(isSuccess);
  });

  it('ends a request that takes too long or that the caller cancels', async () => {
    const hang = (_path: string, { signal }: RequestInit) =>
      new Promise((_resolve, reject) => {
        signal?.addEventListener('abort', () => reject(new Error('aborted')));
      });
    vi.stubGlobal('fetch', hang);
    await expect(createHttpClient(timeoutAfter(5))('a')).rejects.toThrow('no answer within 5 ms');
    const controller = new AbortController();
    const request = createHttpClient(timeoutAfter(60_000))({ path: 'a', signal: controller.signal });
    controller.abort();
    await expect(request).rejects.toThrow('ConnectionError: aborted');
  });

  it('waits for an answer that keeps arriving, but not for one that stops half way', async ({
    onTestFinished,
  }) => {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const bytes = new TextEncoder().encode('Łódź');
    vi.stubGlobal('fetch', async (path: string, { signal }: RequestInit) => {
      const start = (body: ReadableStreamDefaultController) => {
        signal?.addEventListener('abort', () => body.error(signal.reason));
        for (const [index, byte] of bytes.entries()) {
          setTimeout(() => body.enqueue(Uint8Array.of(byte)), (index + 1) * 20_000);
        }
        if (path === 'whole') setTimeout(() => body.close(), bytes.length * 20_000 + 1);
      };
      return new Response(new ReadableStream({ start }));
    });
    const client = createHttpClient(timeoutAfter(30_000));
    const outcomes = Promise.allSettled([client('whole'), client('stalled')]);
    await vi.advanceTimersByTimeAsync(bytes.length * 20_000 + 30_000);
    expect(await outcomes).toMatchObject([
      { value: { entity: 'Łódź' } },
      { reason: { message: 'ConnectionError: no answer within 30000 ms' } },
    ]);
  });
});

it.each([
  ['https://a/', '/b', 'https://a/b'],
  ['https://a', 'b', 'https://a/b'],
  ['', '/b', '/b'],
  ['https://a/', '', 'https://a/'],
])('joins "%s" and "%s"', (base, path, joined) => {
  expect(joinPath(base, path)).toBe(joined);
});

it('keeps a text within one segment of an address', () => {
  expect(pathSegment('EPSG:4326/../a?b')).toBe('EPSG:4326%2F..%2Fa%3Fb');
  expect(() => pathSegment('..')).toThrow('is not a path segment');
});

describe('what comes in', () => {
  const bytesOf = (text: string) => Uint8Array.from(text, (character) => character.charCodeAt(0));
  const declared = (encoding: string, text: string) =>
    `<?xml version="1.0" encoding='${encoding}'?><a>${text}</a>`;

  it.each<[type: string, body: string | Uint8Array, entity: unknown]>([
    ['text/xml', bytesOf(declared('ISO-8859-2', '\xa3\xf3d\xbc')), declared('ISO-8859-2', 'Łódź')],
    ['text/xml; charset=utf-8', declared('ISO-8859-2', 'Łódź'), declared('ISO-8859-2', 'Łódź')],
    ['text/xml', declared('UTF-16', 'Łódź'), declared('UTF-16', 'Łódź')],
    ['application/gml+xml', bytesOf('\xff\xfe<\0\x41\x01'), '<Ł'],
    ['application/geo+json', '{"features": []}', { features: [] }],
  ])('reads %s: %#', async (type, body, entity) => {
    answerWith({ type, body });
    expect(await bodyOnly(createHttpClient(convertMime()))('https://a.example')).toEqual(entity);
  });

  it('gives the text of an exception report that is labelled as JSON', async () => {
    answerWith({ body: '<ExceptionReport><ExceptionText>No such layer</ExceptionText></ExceptionReport>' });
    await expect(createHttpClient(convertMime())('https://a.example')).rejects.toThrow('No such layer');
  });
});

it('a header replaces one of another case', async () => {
  const network = answerWith({});
  await createHttpClient(withHeaders({ Authorization: 'new' }))({
    path: 'a',
    headers: { authorization: 'old', A: 'b' },
  });
  expect(network.mock.calls[0]![1].headers).toEqual({ Authorization: 'new', A: 'b' });
});
