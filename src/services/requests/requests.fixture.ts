/// <reference types="vite/client" />
import { vi } from 'vitest';
import type { HttpRequest } from '../../kernel/http';
import { crses } from '../../model/sample/maps';
import type { ServicesInputs } from '../index';
import { createContext } from '../services.fixture';

/**
 * The eager import loads the texts together with the module, so that a test table can call
 * recorded while the tests are still being declared.
 */
const files = import.meta.glob<string>(['./fixtures/*', '../../geo/formats/fixtures/*'], {
  query: '?raw',
  import: 'default',
  eager: true,
});

/** What a real server answered. */
export const recorded = (name: string): string =>
  Object.entries(files).find(([path]) => path.endsWith(`/${name}`))![1];

/** The services, with a server behind every address whose answers the test gives. */
export function withServer(answer: unknown, inputs: Partial<ServicesInputs> = {}) {
  // A spy, so that a test can count the calls or swap the behaviour after the services are made.
  const server = vi.fn(async (_request: HttpRequest) => answer);
  const client = (request: string | HttpRequest) => server(request as HttpRequest);
  const context = createContext({
    document: { crses },
    settings: { useProxy: false },
    extendedConnectionClientMatchers: [{ matcher: { matchesUrl: () => true }, client }],
    ...inputs,
  });
  // Needs at least one request before it, as lastCall is undefined until then.
  return { ...context, server, lastRequest: () => server.mock.lastCall![0] };
}
