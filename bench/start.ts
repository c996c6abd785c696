import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { gzipSync } from 'node:zlib';
import type { Browser, Page } from 'playwright';
import { demoAccount } from '../demo/configuration-service';
import { startDemo } from '../demo/server';
import { pageFolder } from '../tools/build';
import { launchChromium } from '../tools/chromium';
import { median } from './median';

const rounds = Number(process.env.ROUNDS ?? 11);
/** A phone's processor. */
const slowdown = 4;
/** Milliseconds that a user looks at the list of configurations. */
const timeToChoose = 1500;
/** Milliseconds for which the browser is still busy with a new window of its own. */
const timeToSettle = 1500;

/** Milliseconds; each round is a device of its own, which has nothing in its cache. */
interface Times {
  readonly firstScreen: number;
  readonly map: number;
  readonly firstTileAsked: number;
  readonly allTilesShown: number;
}

interface Visit extends Times {
  /** All that was asked for until the first screen showed. */
  readonly firstFiles: readonly string[];
}

/** From opening the page to its first screen, from choosing a configuration to its map, and what that takes to load. */
export async function run(): Promise<void> {
  const demo = await startDemo({ port: 0, pageFolder });
  const browser = await launchChromium();
  try {
    // The first round only warms the server up.
    const { firstFiles } = await measure(browser, demo.address);
    const visits: Visit[] = [];
    for (let round = 0; round < rounds; round++) visits.push(await measure(browser, demo.address));
    const usual = (key: keyof Times) => {
      const times = visits.map((each) => each[key]);
      return `${median(times).toFixed(0)} ms (at best ${Math.min(...times).toFixed(0)})`;
    };
    console.log(`With the processor slowed ${slowdown} times:`);
    console.log(`Opening the page to the first screen: ${usual('firstScreen')}`);
    console.log(`Choosing a configuration to the first tile asked for: ${usual('firstTileAsked')}`);
    console.log(`  to the map: ${usual('map')}; to all tiles shown: ${usual('allTilesShown')}`);
    console.log(`What a first visit loads until the first screen shows: ${compressed(firstFiles)}`);
    console.log(`All scripts, without the database engine: ${compressed(scripts())}`);
  } finally {
    await browser.close();
    await demo.close();
  }
}

const scripts = (): string[] =>
  readdirSync(pageFolder, { recursive: true, encoding: 'utf8' }).filter(
    (name) => name.endsWith('.js') && !name.startsWith('sqlite'),
  );

function compressed(files: readonly string[]): string {
  const sizes = files.map((name) => gzipSync(readFileSync(join(pageFolder, name))).length);
  return `${(sizes.reduce((sum, size) => sum + size) / 1024).toFixed(0)} KiB compressed, in ${files.length} files`;
}

/** The page watches itself: the driver's ways of waiting put work of their own on its processor. */
const watch = `
  // A driven browser takes longer over warnings and over the first error, which the map widget raises when it looks
  // for a drawing technique of old browsers.
  console.warn = () => {};
  document.namespaces = { add() {} };
  const tell = (name, holds) => {
    const changes = new MutationObserver(() => {
      if (!holds()) return;
      changes.disconnect();
      requestAnimationFrame(() => console.info(name, performance.now()));
    });
    changes.observe(document, { subtree: true, attributeFilter: ['class'] });
  };
  const has = (selector) => document.querySelector(selector) !== null;
  tell('first screen', () => has('#eulaView.active'));
  addEventListener('click', ({ target, timeStamp }) => {
    if (!target.closest('.configuration-list')) return;
    window.chosen = timeStamp;
    tell('map', () => !has('.configuration-list.active'));
    tell('all tiles', () => has('.leaflet-tile') && !has('.leaflet-tile:not(.leaflet-tile-loaded)'));
  }, true);`;

/** When the frame came in which the page first had that, by the page's clock. */
const timeOf = async (page: Page, name: string): Promise<number> => {
  const message = await page.waitForEvent('console', (each) => each.text().startsWith(`${name} `));
  return Number(message.text().slice(name.length));
};

async function measure(browser: Browser, address: string): Promise<Visit> {
  const context = await browser.newContext({ viewport: { width: 360, height: 740 }, bypassCSP: true });
  const page = await context.newPage();
  await page.addInitScript(watch);
  await page.waitForTimeout(timeToSettle);
  const session = await context.newCDPSession(page);
  await session.send('Emulation.setCPUThrottlingRate', { rate: slowdown });
  const [firstScreen] = await Promise.all([
    timeOf(page, 'first screen'),
    page.goto(address, { waitUntil: 'commit' }),
  ]);
  await page.getByRole('button', { name: 'Accept' }).click();
  await page.getByLabel('Configuration URL').fill(`${address}/configuration-service`);
  await page.getByRole('button', { name: 'Continue' }).click();
  await page.getByLabel('Login').fill(demoAccount.username);
  await page.getByLabel('Password').fill(demoAccount.password);
  await page.getByRole('button', { name: 'Sign in' }).click();
  const row = page.getByRole('button', { name: 'World map' });
  await row.waitFor();
  await page.waitForTimeout(timeToChoose);
  const { x, y, width, height } = (await row.boundingBox())!;
  const [map, allTilesShown] = await Promise.all([
    timeOf(page, 'map'),
    timeOf(page, 'all tiles'),
    page.mouse.click(x + width / 2, y + height / 2),
  ]);
  const [chosen, requests] = await page.evaluate<[number, { name: string; startTime: number }[]]>(
    "[chosen, performance.getEntriesByType('resource').map((entry) => entry.toJSON())]",
  );
  await context.close();
  const early = requests.filter(({ startTime }) => startTime < firstScreen);
  return {
    firstScreen,
    firstFiles: [...new Set(['/index.html', ...early.map(({ name }) => new URL(name).pathname)])],
    map: map - chosen,
    firstTileAsked: requests.find(({ name }) => name.includes('/tiles/'))!.startTime - chosen,
    allTilesShown: allTilesShown - chosen,
  };
}
