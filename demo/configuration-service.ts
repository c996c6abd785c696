/*
 * Answers POST requests with JSON bodies by looking up an operation for the path. Signing in
 * trades credentials for a random token, and the token leads to the configurations of that account
 * in later calls. The tokens live in the memory of one created service, so another one does not
 * know them. A document is created anew for each request, with the address by which the request
 * came.
 */
import { randomUUID } from 'node:crypto';
import { type Configuration, configurations } from './configurations';
import { type Answer, type DemoRequest, json, plainText, type Service } from './service';

interface Account {
  readonly username: string;
  readonly password: string;
}

/** Chooses among all configurations. */
export const demoAccount: Account = { username: 'demo', password: 'demo' };
/** Has one configuration, which a client opens without asking. */
export const inspectorAccount: Account = { username: 'inspector', password: 'rain and wind' };

/**
 * The inspector gets the first of the list, so the order of the configurations decides which one
 * that is.
 */
const offers = new Map<Account, readonly Configuration[]>([
  [demoAccount, configurations],
  [inspectorAccount, configurations.slice(0, 1)],
]);

type Operation = (body: Record<string, unknown>, request: DemoRequest) => Answer;

/** Signs users in and hands out the map applications that are meant for them. */
export function createConfigurationService(): Service {
  // From token to what its user may see. The key is unknown because it is looked up straight from
  // the body: a missing token or one of another type simply finds nothing.
  const signedIn = new Map<unknown, readonly Configuration[]>();

  /** For operations that need a token. */
  const forUser =
    (answer: (offered: readonly Configuration[], ...rest: Parameters<Operation>) => Answer): Operation =>
    (body, request) => {
      // Wraps an operation so that it runs only with a known token, and gets the offered
      // configurations ahead of its usual arguments.
      const offered = signedIn.get(body.token);
      return offered ? answer(offered, body, request) : plainText('Sign in first', 401);
    };

  const operations = new Map<string, Operation>([
    ['/validate', () => json({ version: '1.0' })],
    [
      '/authenticate',
      ({ credentials }) => {
        // Name and password are compared as one text, such as "demo:demo". Each sign-in adds a
        // token and leaves earlier ones valid.
        for (const [{ username, password }, offered] of offers) {
          if (credentials !== `${username}:${password}`) continue;
          const token = randomUUID();
          signedIn.set(token, offered);
          return json({ token });
        }
        return plainText('Wrong user name or password', 400);
      },
    ],
    [
      '/configurationsMetadata',
      forUser((offered) => json(offered.map(({ id, name }) => ({ configurationId: id, name })))),
    ],
    [
      '/configuration',
      forUser((offered, { configurationId }, { address }) => {
        // Searches only what this user is offered, so the id of another user's configuration gets
        // the same answer as an unknown one.
        const configuration = offered.find(({ id }) => id === configurationId);
        return configuration
          ? json(configuration.createDocument(address))
          : plainText('No such configuration', 400);
      }),
    ],
    // The call names no user, so tokens last as long as the server.
    ['/signout', () => json({})],
  ]);

  return async (request) => {
    // The path is checked before the method, so an unknown path gives 404 even for GET, and the
    // body is read only when both fit.
    const operation = operations.get(request.path);
    if (!operation) return plainText('Not found', 404);
    if (request.method !== 'POST') return plainText('Ask with POST', 405);
    const body = parseRecord(await request.readText());
    return body ? operation(body, request) : plainText('The body is no JSON object', 400);
  };
}

/** An empty body stands for an empty record. */
function parseRecord(text: string): Record<string, unknown> | undefined {
  try {
    // JSON.parse throws on an empty text, hence the replacement.
    const value: unknown = JSON.parse(text || '{}');
    // The type of null is "object" too, and reading a field of it would throw.
    return typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : undefined;
  } catch {
    return undefined;
  }
}
