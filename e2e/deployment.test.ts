/*
 * Puts up a whole deployment for each test and visits it with a browser of its own. The site
 * fixture copies the built page into a temporary folder, starts an https and an http server, and
 * sends all host names to them, so the Host header decides whether the page or the services
 * answer. Calls from the table in the docs are answered by that table, and other service requests
 * go on to the demo. Files and headers are read anew for each request, so a test changes them
 * through site before its visit.
 */
import { once } from 'node:events';
import { cpSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { createServer, request as forward, type RequestListener, type Server } from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { extname, join } from 'node:path';
import { text } from 'node:stream/consumers';
import { chromium, type ViewportSize } from 'playwright';
import { contentTypes } from '../demo/page';
import type { Demo } from '../demo/server';
import type { MapView } from '../src/api/contract/map';
import { chromiumPath } from '../tools/chromium';
import { createCertificate } from './certificate';
import { test as base, pageFolder } from './fixtures';
import { runScript } from './script';
import { User } from './user';

/** A deployment as the pages of `docs` describe it: the page on a plain https server, its services on another origin. */

const pageAddress = 'https://maps.example/field/';
const serviceAddress = 'https://services.example/configuration-service';

const phone = { width: 360, height: 740 };
const tablet = { width: 1024, height: 768 };

/**
 * The page and its services have different origins, so the browser asks before it sends a
 * mobile-id header or a Content-Type of JSON. Both names must be in the list, and tests below take
 * one of them away.
 */
const accessHeaders = {
  'Access-Control-Allow-Origin': 'https://maps.example',
  'Access-Control-Allow-Headers': 'Content-Type, mobile-id',
  'Access-Control-Allow-Methods': 'GET, POST, PUT, DELETE',
};

const withoutDemo = '<style>#startScreenView .way-on { display: none; }</style>';

/**
 * Adds a side bar button that bears the user's name. A tap zooms to longitudes 14 to 24, whose
 * middle, 19, the test reads back from the map.
 */
const script = `
jzt.ready('v1.0', (api) => {
  api.user.getCurrent(({ username }) => {
    const onTapHandler = () => api.map.zoom({ bbox: [14, 49, 24, 55], use4326: true });
    const title = 'District of ' + username;
    api.ui.sidebar.addButton({ title, onTapHandler }, () => {});
  });
});`;

/** By path, the body and the answer of each call in the page's table. The one answer that is no code is the document. */
const calls = new Map(
  Array.from(
    readFileSync('docs/deploying.md', 'utf8').matchAll(/^\| `(\/\w+)` \| (?:`(.*?)`|none) \| (?:`(.*?)`)?/gm),
    ([, path, body, answer]) => [
      `/configuration-service${path}`,
      {
        body: body ? JSON.stringify(JSON.parse(body)) : '',
        answer: answer ?? readFileSync('docs/first-map.json', 'utf8'),
      },
    ],
  ),
);

/**
 * What a test can change in its deployment and read from it. The headers may be replaced as a
 * whole, because serveServices takes them from the site at each answer.
 */
interface Site {
  /** What the services send with each answer. */
  headers: Record<string, string>;
  /** The paths of the calls that came as the table has them. */
  readonly called: Set<string>;
  /** The errors in its visitors' consoles. */
  readonly complaints: string[];
  /**
   * Rewrites a file in the site's own copy of the page, so the build that other tests share stays
   * as it is.
   */
  edit(file: string, change: (content: string) => string): void;
  /** Somebody at the address, with a phone unless another screen is given. */
  visit(address?: string, viewport?: ViewportSize): Promise<User>;
}

const serveFolder =
  (folder: string): RequestListener =>
  async ({ url }, response) => {
    // Parsing drops the query, and a slash at the end stands for the folder's page: /field/
    // becomes /field/index.html.
    const path = new URL(url!, pageAddress).pathname.replace(/\/$/, '/index.html');
    const content = await readFile(join(folder, path)).catch(() => undefined);
    if (content === undefined) response.writeHead(404).end();
    else
      response.writeHead(200, { 'Content-Type': contentTypes[extname(path)] ?? 'text/plain' }).end(content);
  };

/** Tiles and features are the demo's, but not its headers, which admit anything. */
const serveServices =
  (site: Site, demo: Demo): RequestListener =>
  async (request, response) => {
    const { method, url = '', headers } = request;
    // Spreading false adds nothing, so answers under /tiles/ go out without the access headers,
    // and the page has to show such pictures all the same.
    const answer = (status: number, type = 'text/plain') =>
      response.writeHead(status, { ...(!url.startsWith('/tiles/') && site.headers), 'Content-Type': type });
    // The browser's question before a call has neither its body nor its mobile-id, so it must be
    // answered before those are checked.
    if (method === 'OPTIONS') return answer(204).end();
    const call = calls.get(url);
    if (call === undefined) {
      // The request goes to the demo with its method, headers and body, but only the status, the
      // content type and the body come back.
      const passed = forward(demo.address + url, { method, headers }, (passedBack) =>
        passedBack.pipe(answer(passedBack.statusCode!, passedBack.headers['content-type'])),
      );
      // If the demo fails, the browser gets a broken connection instead of waiting for an answer
      // that never comes.
      return request.pipe(passed).on('error', () => response.destroy());
    }
    // The body is compared as text. The table's JSON was parsed and written again, so spaces in
    // the docs do not matter, but the order of the keys does.
    if (method !== 'POST' || !headers['mobile-id'] || (await text(request)) !== call.body)
      return answer(400).end();
    site.called.add(url);
    return answer(200, 'application/json').end(call.answer);
  };

/**
 * Port 0 lets the system pick a free one, so tests that run at the same time do not collide.
 */
async function listen(server: Server): Promise<string> {
  await once(server.listen(0, '127.0.0.1'), 'listening');
  return `127.0.0.1:${(server.address() as AddressInfo).port}`;
}

const test = base.extend<{ site: Site }>({
  site: async ({ demo }, use) => {
    const folder = mkdtempSync(join(tmpdir(), 'site-'));
    cpSync(pageFolder, join(folder, 'field'), { recursive: true });
    const servers = [createSecureServer(createCertificate()), createServer()];
    const [secure, plain] = await Promise.all(servers.map(listen));
    // This browser finds every host here, and trusts any certificate.
    const browser = await chromium.launch({
      executablePath: chromiumPath(),
      args: [
        `--host-resolver-rules=MAP *:443 ${secure}, MAP *:80 ${plain}`,
        '--no-proxy-server',
        '--ignore-certificate-errors',
      ],
    });
    const site: Site = {
      headers: accessHeaders,
      called: new Set(),
      complaints: [],
      edit(file, change) {
        const path = join(folder, 'field', file);
        writeFileSync(path, change(readFileSync(path, 'utf8')));
      },
      async visit(address = pageAddress, viewport = phone) {
        const user = new User(await browser.newPage({ viewport, hasTouch: true }), demo);
        // Listens before the page is opened, so that errors from its very start count too.
        user.page.on('console', (line) => line.type() === 'error' && site.complaints.push(line.text()));
        await user.page.goto(address);
        return user;
      },
    };
    const [page, services] = [serveFolder(folder), serveServices(site, demo)];
    for (const server of servers) {
      // The resolver rules change only where a connection goes, so the Host header still names the
      // host that was asked for. Both servers answer for both hosts, which lets a test reach
      // either over plain http.
      server.on('request', (request, response) =>
        (request.headers.host === 'maps.example' ? page : services)(request, response),
      );
    }
    await use(site);
    // The browser goes first, then the servers drop the connections that are left, and the folder
    // goes last, when nothing reads from it any more.
    await browser.close();
    for (const server of servers) server.close().closeAllConnections();
    rmSync(folder, { recursive: true });
  },
});

async function enterAddress(user: User, address = serviceAddress): Promise<void> {
  await user.page.getByLabel('Configuration URL').fill(address);
  await user.press('Continue');
}

test.concurrent.for([phone, tablet])(
  'deployed by the pages, it signs in, draws, searches and runs a script on $width × $height',
  async (viewport, { site, expect }) => {
    site.edit('custom.js', () => script);
    site.edit('index.html', (page) => page.replace('</head>', `${withoutDemo}</head>`));
    const user = await site.visit(pageAddress, viewport);
    const { page } = user;

    await user.press('Accept');
    await user.expectScreen('Enter Configuration URL');
    expect(await page.getByText('Skip and go to demo').isVisible()).toBe(false);
    // Typed without a scheme, as people do, the address must still lead to the https service.
    await enterAddress(user, 'services.example/configuration-service');
    await user.signIn();
    await user.expectMap('First map');
    await expect.poll(async () => (await user.lookAtMap()).land).toBeGreaterThan(0.2);
    await expect.poll(() => user.countPixels('#b3261e')).toBeGreaterThan(500);

    await user.pressInSideBar('District of demo');
    // A script asks the running map for its centre. The check admits less than half a degree to
    // either side of 19.
    const findEast = async () =>
      (await runScript(user, ({ map }, ask) => ask<{ info: MapView }>(map.info))).info.wgs84.center.x;
    await expect.poll(findEast).toBeCloseTo(19, 0);

    await user.press('Search');
    await page.getByRole('searchbox').fill('Vilni');
    await page.locator('.x-boundlist-item', { hasText: 'Vilnius' }).click();
    await page.locator('#features-panel').getByText('Population').waitFor();
    await page.getByRole('search').getByRole('button', { name: 'Map' }).click();

    await user.pressInSideBar('Sign out');
    // A set keeps the order in which entries came, so this asks for each call of the table in the
    // table's order. The last one may still be on its way after signing out, hence the poll.
    await expect.poll(() => [...site.called]).toEqual([...calls.keys()]);
    // A row that the pattern did not match would be missing from both lists above, so the number
    // is checked too.
    expect(calls.size).toBe(5);
    expect([...site.complaints, ...user.errors]).toEqual([]);
  },
);

// In the first two cases the browser refuses to send the call because one header is not admitted.
// In the third it blocks a plain http call from an https page. To the page each looks like an
// address where nobody answers.
test.concurrent.for([
  { fault: 'does not admit "mobile-id"', admitted: 'Content-Type' },
  { fault: 'does not admit "Content-Type"', admitted: 'mobile-id' },
  { fault: 'has no https', address: serviceAddress.replace('https', 'http') },
])('a service that $fault reads as a wrong address', async ({ admitted, address }, { site }) => {
  if (admitted) site.headers = { ...accessHeaders, 'Access-Control-Allow-Headers': admitted };
  const user = await site.visit();
  await user.press('Accept');
  await enterAddress(user, address);
  await user.page.getByText('The provided URL is invalid').waitFor();
});

test.concurrent('over plain http the start fails at the address screen', async ({ site }) => {
  // Admits the page's http origin too, so the access headers cannot be what makes the start fail.
  site.headers = { ...accessHeaders, 'Access-Control-Allow-Origin': '*' };
  const user = await site.visit(pageAddress.replace('https', 'http'));
  await user.press('Accept');
  await enterAddress(user);
  await user.page.getByText('App initialization failed').waitFor();
});

test.concurrent('of a stray comma in the settings the console tells', async ({ site, expect }) => {
  // A text pattern replaces the first comma only, which is enough to make the file invalid JSON.
  site.edit('data/dev_config.json', (settings) => settings.replace(',', ',,'));
  await site.visit();
  await expect.poll(() => site.complaints.join('\n')).toMatch(/The start failed.*JSON/);
});
