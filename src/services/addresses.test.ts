/*
 * Tests which address an operation of a service gets, its own or that of the backend's proxy, and
 * how the backend connection opens its session. The cases build a fresh context from settings and
 * canned answers; giving answers also gives the context a backend. Its list of requests shows what
 * was sent and in which order.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { PlainObject } from '../kernel/checks';
import { createContext } from './services.fixture';

// The void matters: Vitest calls a function returned from beforeEach as a cleanup, and the spy is
// itself a function.
beforeEach(() => void vi.spyOn(console, 'error').mockImplementation(() => {}));
afterEach(() => vi.restoreAllMocks());

const url = 'https://wfs.example/get';
const service = (endpointMetadata: PlainObject, endpoints: PlainObject = { get: url }) => ({
  id: 'w',
  type: 'wfsService',
  url: 'https://wfs.example',
  endpointMetadata,
  serviceMetadata: { type: 'wfsServiceMetadata', operationsMetadata: { getFeature: { endpoints } } },
});
/**
 * The slash of the connection id "c/1:a" is encoded, so that the id stays one segment of the path,
 * while the colon is left as it is.
 */
const proxy = 'https://backend.example/v2/proxy/c%2F1:a';

describe('the address of an operation', () => {
  const insecure = { get: 'http://wfs.example/get' };
  const connectionId = 'c/1:a';
  // A connection id alone does not lead to the proxy, as the last row shows. It takes a service
  // without access control headers, or an insecure address on a secure page, where browsers block
  // such requests as mixed content.
  it.each<[what: string, PlainObject, PlainObject | undefined, isPageSecure: boolean, answer: string]>([
    ['is the service’s own', {}, undefined, true, url],
    [
      'is the backend’s for a closed service',
      { providesAccessControlHeaders: false, connectionId },
      undefined,
      false,
      proxy,
    ],
    ['is the backend’s for an insecure service on a secure page', { connectionId }, insecure, true, proxy],
    ['stays insecure on an insecure page', { connectionId }, insecure, false, insecure.get],
  ])('%s', async (_what, endpointMetadata, endpoints, isPageSecure, answer) => {
    const { serviceMetadataUtils } = createContext({
      answers: {},
      // Handed in as a function, so that both kinds of page can be tried wherever the tests run.
      isSecureOriginProvider: () => isPageSecure,
    });
    const asset = service({ id: 'e', ...endpointMetadata }, endpoints);
    // The method is given in capitals although the endpoint is listed under "get": its case does
    // not matter.
    expect(await serviceMetadataUtils.getOperationUrl(asset, 'getFeature', 'GET')).toBe(answer);
  });

  it('is never made of what is missing', async () => {
    const closed = { providesAccessControlHeaders: false };
    const ask = (
      inputs: Parameters<typeof createContext>[0],
      asset: ReturnType<typeof service>,
      method = 'get',
    ) => createContext(inputs).serviceMetadataUtils.getOperationUrl(asset, 'getFeature', method);
    const noConnection = 'Only the backend reaches the service w';
    // The proxy needs both a backend and a connection id. This call has only the backend, the next
    // only the id, and both fail with the same message instead of falling back to an address the
    // page cannot use.
    await expect(ask({ answers: {} }, service(closed))).rejects.toThrow(noConnection);
    await expect(ask({}, service({ ...closed, connectionId: 'c' }))).rejects.toThrow(noConnection);
    await expect(ask({}, service({}), 'post')).rejects.toThrow('methodType "post" is not supported');
    // With the proxy switched off, the service's own endpoints are consulted, and they list no
    // address for "post". Hence a different message from the call before.
    await expect(ask({ settings: { useProxy: false } }, service(closed), 'post')).rejects.toThrow(
      'POST url for getFeature is not defined',
    );
  });

  it('is the service’s own wherever the configuration wants no proxy, and the file’s for a file', async () => {
    const { serviceMetadataUtils } = createContext({ settings: { useProxy: false } });
    const closed = service({ providesAccessControlHeaders: false });
    expect(await serviceMetadataUtils.getOperationUrl(closed, 'getFeature', 'get')).toBe(url);
    expect(
      await serviceMetadataUtils.getServiceMetadataProperty(
        closed,
        'operationsMetadata.getFeature.endpoints.get',
      ),
    ).toBe(url);
    const { operationUrlProviderFactory } = createContext();
    const file = await operationUrlProviderFactory.create({ type: 'geoJsonFileService', url: 'pins.json' });
    expect(await file.getUrl('get')).toBe('pins.json');
    // An unknown method throws at the call itself and not through the promise, so the call is
    // wrapped in a function.
    expect(() => file.getUrl('update')).toThrow('InvalidArgument: Invalid methodType provided.');
  });
});

describe('the backend', () => {
  it('is asked for anything only once its session stands', async () => {
    const { backendConnectionManager, requests } = createContext({
      settings: { backendConnectionPrefix: '/v2/' },
      answers: { 'crs/code/EPSG:2180': { crsInfo: {} } },
    });
    expect(await backendConnectionManager.getCrsRecord('EPSG:2180')).toEqual({ crsInfo: {} });
    // Only the record was asked for; the connection put the session request before it by itself.
    expect(requests).toEqual(['GET connection/setcookie', 'GET crs/code/EPSG:2180']);
    // The slash at the end of the configured prefix "/v2/" is gone, so paths can be joined with
    // one of their own.
    expect(await backendConnectionManager.getBackendUrlPromise()).toBe('https://backend.example/v2');
  });

  it('fails a call while its session cannot be opened, and opens it for a later one', async () => {
    const { backendConnectionManager, backendRestClient, requests } = createContext({
      answers: { 'connection/x': 'answer' },
    });
    // Replaces just the next request, which is the one that opens the session. It bypasses the
    // recording, so the list below holds only the second, successful opening.
    backendRestClient.mockRejectedValueOnce(new Error('status 500'));
    await expect(backendConnectionManager.client('connection/x')).rejects.toThrow('status 500');
    expect(await backendConnectionManager.client('connection/x')).toBe('answer');
    expect(requests).toEqual(['GET connection/setcookie', 'GET connection/x']);
  });

  it('fails every call when there is none', async () => {
    const none = createContext();
    // Asking for the address is no error without a backend and answers undefined; only a call
    // through the client rejects, before anything is sent.
    expect(await none.backendConnectionManager.getBackendUrlPromise()).toBeUndefined();
    await expect(none.backendConnectionManager.client('connection/x')).rejects.toThrow('names no backend');
    expect(none.requests).toEqual([]);
  });
});
