import { convertMime, createHttpClient, failFromStatus, timeoutAfter, withHeaders } from '../kernel/http';

/** The clients that outlive a map. Each request names the device. */
export function createRestClients(deviceId: string) {
  const lastSteps = [failFromStatus(), withHeaders({ 'mobile-id': deviceId })];
  return {
    jsonRestClient: createHttpClient(convertMime(), timeoutAfter(30_000), ...lastSteps),
    simpleRestClient: createHttpClient(timeoutAfter(30_000), ...lastSteps),
    uploadRestClient: createHttpClient(timeoutAfter(50 * 60_000), ...lastSteps),
  };
}
