import type { Browser, Page } from 'playwright';
import { demoAccount } from '../demo/configuration-service';
import { startDemo } from '../demo/server';
import { pageFolder } from '../tools/build';
import { launchChromium } from '../tools/chromium';
import { median } from './median';

const rounds = 15;

/** Milliseconds; each round is a device of its own, which has nothing in its cache. */
interface Times {
  readonly firstScreen: number;
  readonly map: number;
  readonly firstTileAsked: number;
  readonly allTilesShown: number;
}

/** From opening the page to its first screen, and from choosing a configuration to its map. */
export async function run(): Promise<void> {
  const demo = await startDemo({ port: 0, pageFolder });
  const browser = await launchChromium();
  try {
    // The first round only warms the server up.
    await measure(browser, demo.address);
    const times: Times[] = [];
    for (let round = 0; round < rounds; round++) times.push(await measure(browser, demo.address));
    const usual = (key: keyof Times) => `${median(times.map((each) => each[key])).toFixed(0)} ms`;
    console.log(`Opening the page to the first screen: ${usual('firstScreen')}`);
    console.log(
      `Choosing a configuration to the map: ${usual('map')}; to the first tile asked for: ` +
        `${usual('firstTileAsked')}; to all tiles shown: ${usual('allTilesShown')}`,
    );
  } finally {
    await browser.close();
    await demo.close();
  }
}

async function measure(browser: Browser, address: string): Promise<Times> {
  const context = await browser.newContext({ viewport: { width: 360, height: 740 }, bypassCSP: true });
  const page = await context.newPage();
  // A driven browser takes longer over warnings and over the first error, which the map widget raises when it looks
  // for a drawing technique of old browsers.
  await page.addInitScript('console.warn = () => {}; document.namespaces = { add() {} };');
  await page.goto(address, { waitUntil: 'commit' });
  const firstScreen = await timeOf(page, "document.querySelector('#eulaView.active')");
  await page.getByRole('button', { name: 'Accept' }).click();
  await page.getByLabel('Configuration URL').fill(`${address}/configuration-service`);
  await page.getByRole('button', { name: 'Continue' }).click();
  await page.getByLabel('Login').fill(demoAccount.username);
  await page.getByLabel('Password').fill(demoAccount.password);
  await page.getByRole('button', { name: 'Sign in' }).click();
  const row = page.getByRole('button', { name: 'World map' });
  await row.waitFor();
  await page.evaluate("addEventListener('click', ({ timeStamp }) => { chosen = timeStamp; }, true)");
  await row.click({ noWaitAfter: true });
  const map = await timeOf(page, "!document.querySelector('.configuration-list.active')");
  const allTilesShown = await timeOf(
    page,
    "document.querySelector('.leaflet-tile') && !document.querySelector('.leaflet-tile:not(.leaflet-tile-loaded)')",
  );
  const [chosen, firstTileAsked] = await page.evaluate<[number, number]>(
    "[chosen, performance.getEntriesByType('resource').find(({ name }) => name.includes('/tiles/')).startTime]",
  );
  await context.close();
  return {
    firstScreen,
    map: map - chosen,
    firstTileAsked: firstTileAsked - chosen,
    allTilesShown: allTilesShown - chosen,
  };
}

/** When the frame came in which the condition held first, by the page's clock. */
const timeOf = async (page: Page, condition: string): Promise<number> =>
  (await page.waitForFunction(`(${condition}) && performance.now()`)).jsonValue() as Promise<number>;
