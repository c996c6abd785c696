import type { Jzt } from '../src/api/contract';
import type { Callback, Errback } from '../src/api/contract/answers';
import type { User } from './user';

/** Calls an operation with its own arguments, and answers what reaches the callback. A failure rejects. */
export type Ask = <Results extends object>(
  call: (callback: Callback<Results>, errback: Errback) => unknown,
) => Promise<Results>;

/** It runs in the page, so it sees nothing of the test but its input. */
export type Script<Input, Output> = (api: Jzt, ask: Ask, input: Input) => Output | Promise<Output>;

const ask: Ask = (call) =>
  new Promise((resolve, reject) => call(resolve, ({ message }) => reject(new Error(message))));

const register = (entry: string, script: Script<never, unknown>, input: unknown) =>
  `${entry}.ready('v1.0', (api) => (${script})(api, ${ask}, ${JSON.stringify(input)}))`;

/** Makes this the deployment's customization script, which runs within each load. Call it before the page opens. */
export async function deployScript<Input>(user: User, script: Script<Input, unknown>, input?: Input) {
  await user.page.route('**/custom.js', (route) =>
    route.fulfill({ contentType: 'text/javascript', body: register('jzt', script, input) }),
  );
}

/** Runs a script once, on the map that is open, and answers what it does. */
export function runScript<Input, Output>(
  user: User,
  script: Script<Input, Output>,
  input?: Input,
): Promise<Output> {
  return user.page.evaluate(register('jzt.__jztv', script, input));
}
