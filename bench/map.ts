import { rmSync } from 'node:fs';
import { chromium, type Page } from 'playwright';
import { startDemo } from '../demo/server';
import { buildMapPage } from '../e2e/harness';
import { sampleConfiguration } from '../src/model/sample';
import type { ConfigurationDocument } from '../src/model/schema';
import { chromiumPath } from '../tools/chromium';
import type { MapTimes } from './map-page';

const rounds = 15;
const median = (values: number[]): number => values.sort((a, b) => a - b)[values.length >> 1]!;

/** One base map, and layers of one map service over it. */
function createConfiguration(address: string, layers: readonly string[]): ConfigurationDocument {
  const sample = sampleConfiguration(address);
  const entries = ['base-map', ...layers].map((dataset, index) => ({
    id: `${index}`,
    name: dataset,
    dataset,
  }));
  return {
    ...sample,
    legends: [{ id: 'world', name: 'World', entries }],
    workspaces: [sample.workspaces[0]!],
    mapCompositions: [],
  };
}

/**
 * From the configuration in hand to the map, as ratios to a bare page with the same widget and layers. Each round has
 * pages of its own, since an app draws its first map with code that has not run before.
 */
export async function run(): Promise<void> {
  const pageFolder = await buildMapPage(new URL('map-page.ts', import.meta.url));
  const demo = await startDemo({ port: 0, pageFolder });
  const browser = await chromium.launch({ executablePath: chromiumPath() });

  async function inPage<T>(measure: (page: Page) => Promise<T>): Promise<T> {
    const page = await browser.newPage({ viewport: { width: 360, height: 640 } });
    // Whoever drives the browser is sent each warning, which takes longer than what is measured.
    await page.addInitScript('console.warn = () => {}');
    await page.goto(demo.address, { waitUntil: 'networkidle' });
    const result = await measure(page);
    await page.close();
    return result;
  }

  try {
    const configuration = createConfiguration(demo.address, ['land', 'borders', 'places']);
    const own: MapTimes[] = [];
    const bare: MapTimes[] = [];
    for (let round = 0; round < rounds; round++) {
      bare.push(await inPage((page) => page.evaluate((address) => measurements.bare(address), demo.address)));
      own.push(await inPage((page) => page.evaluate((given) => measurements.own(given), configuration)));
    }
    for (const [what, key] of [
      ['first tile asked for', 'firstTileAsked'],
      ['all tiles shown', 'allTilesShown'],
    ] as const) {
      const [ownTime, bareTime] = [own, bare].map((times) => median(times.map((each) => each[key])));
      const ratio = (ownTime! / bareTime!).toFixed(2);
      console.log(
        `Configuration to ${what}, to a bare page: ${ratio} (${ownTime!.toFixed(0)} ms to ${bareTime!.toFixed(0)} ms)`,
      );
    }
    const many = createConfiguration(demo.address, Array(49).fill('borders'));
    const readings = await inPage((page) =>
      page.evaluate((given) => measurements.countReadings(given, 20), many),
    );
    console.log(`20 moves by hand over a legend of 50 layers: grouped anew ${readings} times`);
  } finally {
    await browser.close();
    await demo.close();
    rmSync(pageFolder, { recursive: true });
  }
}
