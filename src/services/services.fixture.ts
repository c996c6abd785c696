/*
 * Builds models and services over one in-memory document, with a mock in place of the network. The
 * given document and settings are laid over small defaults, the models are made from the result
 * and the services from the models. The mock looks each answer up by its path and logs the
 * request, so a test can check what was asked as well as what came of it.
 */
import { vi } from 'vitest';
import type { PlainObject } from '../kernel/checks';
import type { HttpRequest, HttpResponse } from '../kernel/http';
import { SCHEMA_V10 } from '../model/document/schema-versions';
import { modelsOf } from '../model/models.fixture';
import { createServices, type ServicesInputs } from './index';

interface ContextInputs extends Partial<ServicesInputs> {
  readonly document?: PlainObject;
  /** Members of the client configuration. */
  readonly settings?: PlainObject;
  /** What the backend answers, by the path below its address. Without any, there is no backend. */
  readonly answers?: Readonly<Record<string, unknown>>;
}

/** What tests ask: the models and services over one document. */
export function createContext({ document, settings, answers, ...inputs }: ContextInputs = {}) {
  const requests: string[] = [];
  const backendRestClient = vi.fn(async (request: string | HttpRequest): Promise<HttpResponse> => {
    const { path, method = 'GET' } = typeof request === 'string' ? { path: request } : request;
    const relative = path.replace('https://backend.example/v2/', '');
    requests.push(`${method} ${relative}`);
    // The cookie request succeeds without being listed. Any other path needs an entry: undefined
    // rejects like a failed request, while null still counts as an answer.
    const entity = relative === 'connection/setcookie' ? 'ok' : answers?.[relative];
    if (entity === undefined) throw new Error(`no answer to ${path}`);
    return { request: { path }, status: { code: 200, text: '' }, headers: {}, entity };
  });
  // An empty answers object is truthy, so it configures a backend that knows nothing but the
  // cookie request. Settings come last and can replace the id or the address.
  const client = { id: 'client', ...(answers && { backendUrl: 'https://backend.example/' }), ...settings };
  const whole = { schema: SCHEMA_V10, clientConfiguration: 'client', configurations: [client], ...document };
  const models = modelsOf(whole);
  const services = createServices({ models, backendRestClient, ...inputs });
  const getService = (asset: PlainObject | string) => models.modelManager.getModel('service', asset);
  return { ...models, ...services, backendRestClient, requests, getService };
}

export const crs = (code: string) => ({ getCode: () => code });
