/*
 * Builds the map page, serves it with the demo server and drives it in Chromium, printing medians
 * of five rounds. It first compares reading GML into features with the browser's XML parser alone,
 * then follows three kinds of answers to the painted map. Each measurement gets a page of its own,
 * which is loaded, prepared, slowed down, measured and closed, in that order.
 */
import { cpSync, rmSync } from 'node:fs';
import type { Page } from 'playwright';
import { startDemo } from '../demo/server';
import { buildMapPage } from '../e2e/harness';
import { pageFolder as builtPage } from '../tools/build';
import { launchChromium } from '../tools/chromium';
import type { Way } from './answers-page';
import { slowDown } from './browser';
import { configurationWith } from './configuration';
import { median } from './median';

const rounds = 5;

/** Large answers on a phone's processor: how long they take, and how long the page is deaf meanwhile. */
export async function run(): Promise<void> {
  const pageFolder = await buildMapPage(new URL('answers-page.ts', import.meta.url));
  // For the worker of the databases.
  cpSync(builtPage, pageFolder, { recursive: true, force: false });
  const demo = await startDemo({ port: 0, pageFolder });
  const browser = await launchChromium();
  const style = { fill: { color: '#0551A8', opacity: 0.7 }, stroke: { color: '#83bbfb', width: 1 } };
  const configuration = {
    ...configurationWith(demo.address),
    defaultStyle: style,
    defaultSelectionStyle: style,
  };

  /** In a new page: a user's first large answer meets code that has never run. */
  async function measure<T>(kind: 'GML' | 'GeoJSON' | 'local table', work: (page: Page) => Promise<T>) {
    const page = await browser.newPage({ viewport: { width: 360, height: 640 } });
    await page.goto(demo.address, { waitUntil: 'networkidle' });
    // The callback runs in the page and sees nothing of this scope, so the configuration and the
    // kind travel as a serialised argument.
    await page.evaluate(([given, of]) => answerMeasurements.prepare(given, of), [
      configuration,
      kind,
    ] as const);
    // After the preparation, so that opening the map and filling the table still run at full
    // speed.
    await slowDown(page);
    // Closes the page after a failure too, and passes on the result or the error.
    return work(page).finally(() => page.close());
  }

  try {
    const [parser, own]: [number[], number[]] = [[], []];
    for (let round = 0; round < rounds; round++) {
      // Parser and own code take turns within a round, so a spell in which the machine is busy is
      // less likely to hit just one of them.
      parser.push(await measure('GML', (page) => page.evaluate(() => answerMeasurements.toDocument())));
      own.push(await measure('GML', (page) => page.evaluate(() => answerMeasurements.toFeatures())));
    }
    console.log(
      `10,000 GML polygons, text to features: ${median(own).toFixed(0)} ms; DOMParser alone: ${median(parser).toFixed(0)} ms (aim: less)`,
    );
    for (const kind of ['GML', 'GeoJSON', 'local table'] as const) {
      const ways: Way[] = [];
      for (let round = 0; round < rounds; round++) {
        ways.push(await measure(kind, (page) => page.evaluate(() => answerMeasurements.toPixels())));
      }
      // Two separate medians, which may come from different rounds. With 1200 ms for the whole and
      // 300 ms for the longest task, the share printed below is 0.25.
      const [whole, longest] = [median(ways.map((way) => way.whole)), median(ways.map((way) => way.longest))];
      console.log(
        `10,000 polygons, ${kind}, answer to pixels: ${whole.toFixed(0)} ms; the longest task: ${longest.toFixed(0)} ms, ` +
          `${(longest / whole).toFixed(2)} of it (aim: 0.17)`,
      );
    }
  } finally {
    await browser.close();
    await demo.close();
    // Comes last, once the server that serves this folder is closed.
    rmSync(pageFolder, { recursive: true });
  }
}
