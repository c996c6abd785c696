/*
 * Runs the demo server against a temporary page folder and checks it from outside, with real
 * requests over HTTP. One server is started for the whole file and shared by all tests, so the
 * last group resets the controls before each of its tests. The tests follow what a page does: sign
 * in, take the token, list the configurations and load each one. They also check that wrong
 * credentials, paths out of the folder and faults set on purpose give the expected failures.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import { validateConfiguration } from '../src/model/schema';
import { demoAccount, inspectorAccount } from './configuration-service';
import { type Demo, startDemo } from './server';

const folder = mkdtempSync(join(tmpdir(), 'demo-'));
const pageFolder = join(folder, 'page');
let demo: Demo;

beforeAll(async () => {
  mkdirSync(join(pageFolder, 'data'), { recursive: true });
  writeFileSync(join(pageFolder, 'index.html'), '<title>Map</title>');
  writeFileSync(join(pageFolder, 'data', 'dev_config.json'), '{"isLoginSkipped":false}');
  // Lies beside the page folder, not in it, so a request that climbs one level up would find a
  // real file.
  writeFileSync(join(folder, 'secret.txt'), 'secret');
  demo = await startDemo({ port: 0, pageFolder });
});
afterAll(async () => {
  await demo.close();
  rmSync(folder, { recursive: true });
});

describe('the configuration service', () => {
  const post = async (path: string, body?: object) => {
    const response = await fetch(`${demo.address}/configuration-service${path}`, {
      method: 'POST',
      ...(body && { body: JSON.stringify(body) }),
    });
    const text = await response.text();
    // Refusals come as plain text, which JSON.parse would throw on, so only a successful answer is
    // parsed.
    return { status: response.status, value: response.ok ? JSON.parse(text) : text };
  };
  const signIn = async ({ username, password }: typeof demoAccount): Promise<string> =>
    (await post('/authenticate', { credentials: `${username}:${password}` })).value.token;

  it('leads from the check of the service to a document', async () => {
    expect((await post('/validate')).value).toHaveProperty('version');
    const token = await signIn(demoAccount);
    const { value: offered } = await post('/configurationsMetadata', { token });
    expect(offered).toHaveLength(4);
    for (const { configurationId } of offered) {
      const { value } = await post('/configuration', { token, configurationId });
      expect(validateConfiguration(value)).toEqual([]);
      // The offline configuration must not name this server anywhere in its services, while the
      // others must point to the address that the request came in by, with its random port.
      if (configurationId === 'offline') expect(JSON.stringify(value.services)).not.toContain(demo.address);
      else expect(value.services[0].url).toBe(`${demo.address}/wms`);
    }
    expect((await post('/signout', {})).status).toBe(200);
  });

  it('gives out nothing without the right credentials', async () => {
    expect((await post('/authenticate', { credentials: `${demoAccount.username}:wrong` })).status).toBe(400);
    expect((await post('/configurationsMetadata', { token: 'made up' })).status).toBe(401);
    expect((await post('/configuration', { configurationId: 'world' })).status).toBe(401);
    // A missing or made-up token gives 401. This account has a valid token but is offered one
    // configuration only, so asking for another gives 400.
    const token = await signIn(inspectorAccount);
    expect((await post('/configurationsMetadata', { token })).value).toHaveLength(1);
    expect((await post('/configuration', { token, configurationId: 'grid' })).status).toBe(400);
  });
});

describe('the page', () => {
  it('comes with the demo account in its development configuration', async () => {
    expect(await (await fetch(demo.address)).text()).toBe('<title>Map</title>');
    const configuration = await (await fetch(`${demo.address}/data/dev_config.json`)).json();
    expect(configuration).toEqual({
      isLoginSkipped: false,
      userConfiguration: { configurationServiceUrl: `${demo.address}/configuration-service`, ...demoAccount },
    });
  });

  it('leads to no file outside its folder', async () => {
    // The slash is encoded because fetch would resolve a plain "../" before sending. As "%2f" it
    // reaches the server, which decodes it only after parsing the address.
    expect((await fetch(`${demo.address}/..%2fsecret.txt`)).status).toBe(404);
  });
});

describe('the controls', () => {
  beforeEach(() => demo.controls.reset());

  it('spoil the requests below a path until they are reset', async () => {
    const page = `${demo.address}/index.html`;
    demo.controls.spoil('/index.html', { status: 503 });
    expect((await fetch(page)).status).toBe(503);
    demo.controls.spoil('/index.html', { isNonsense: true });
    expect(await (await fetch(page)).text()).toContain('Sign in to use the guest network');
    demo.controls.spoil('/', { isOffline: true });
    await expect(fetch(`${demo.address}/data/dev_config.json`)).rejects.toThrow();
    // Both spoiled answers count, since a request is registered before its fault takes effect. The
    // broken connection was for another path.
    expect(demo.controls.count('/index.html')).toBe(2);

    // As a test in a page does it.
    const control = `${demo.address}/demo/control`;
    // This gets through although everything below "/" is offline, because the control path is
    // exempt from faults.
    await fetch(control, { method: 'DELETE' });
    expect((await fetch(page)).status).toBe(200);
    expect(await (await fetch(`${control}?path=/`)).json()).toEqual({ count: 1 });
    await fetch(control, { method: 'POST', body: JSON.stringify({ path: '/index.html', delay: 30 }) });
    const start = performance.now();
    await fetch(page);
    // The limit is a little below the delay of 30 ms, as timer and clock need not agree to the
    // millisecond.
    expect(performance.now() - start).toBeGreaterThan(28);
  });
});
