/*
 * Starts a WebDriver server under a virtual display and steers one browser session in it over
 * HTTP. The first page to open starts the driver, and later pages reuse its session. Closing ends
 * the driver's process group.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';
import { defineBrowserProvider } from '@vitest/browser';
import type { BrowserProvider } from 'vitest/node';

/** Opens the tests' page in the system's WebKit, on a display that nobody sees. Its driver speaks plain WebDriver. */
export const webkit = () =>
  defineBrowserProvider({ name: 'webkit', providerFactory: () => new WebKitProvider() });

class WebKitProvider implements BrowserProvider {
  readonly name = 'webkit';
  readonly supportsParallelism = false;
  private driver: ChildProcess | undefined;
  private session: Promise<string> | undefined;

  readonly getCommandsContext = () => ({});

  async openPage(_sessionId: string, url: string): Promise<void> {
    // Keeps the promise rather than its result, so that calls which overlap wait for one start
    // instead of spawning a second driver.
    this.session ??= this.startSession();
    await post(`${await this.session}/url`, { url });
  }

  /** The driver leads a group of processes: the display and the browser end with it. */
  readonly close = (): void => {
    // A negative pid signals the whole group, which exists because the child was spawned detached.
    if (this.driver?.pid !== undefined && this.driver.exitCode === null) process.kill(-this.driver.pid);
    this.driver = undefined;
  };

  private async startSession(): Promise<string> {
    const port = await findFreePort();
    this.driver = spawn('xvfb-run', ['-a', 'WebKitWebDriver', `--port=${port}`], {
      detached: true,
      stdio: 'ignore',
    });
    // A detached group can outlive this process. An exit handler cannot wait for anything, so
    // close has to stay synchronous.
    process.once('exit', this.close);
    const address = `http://127.0.0.1:${port}`;
    // Any HTTP answer ends the loop; a refused connection becomes undefined and leads to another
    // try. 600 pauses of 100 ms make up the minute.
    for (let tries = 0; !(await fetch(`${address}/status`).catch(() => undefined)); tries++) {
      if (tries === 600) throw new Error('WebKitWebDriver has not started within a minute');
      await sleep(100);
    }
    const { sessionId } = await post(`${address}/session`, { capabilities: {} });
    return `${address}/session/${sessionId}`;
  }
}

async function post(address: string, body: object) {
  const response = await fetch(address, { method: 'POST', body: JSON.stringify(body) });
  // WebDriver wraps results and errors alike in value, so the body is read before the status is
  // judged.
  const { value } = await response.json();
  if (!response.ok) throw new Error(`WebKitWebDriver: ${value.message}`);
  return value;
}

async function findFreePort(): Promise<number> {
  // Port 0 lets the system choose; the server must be closed again before the driver can listen
  // there.
  const server = createServer().listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  await once(server.close(), 'close');
  return port;
}
