import { rmSync } from 'node:fs';
import type { Page } from 'playwright';
import { startDemo } from '../demo/server';
import { buildMapPage } from '../e2e/harness';
import type { ConfigurationDocument } from '../src/model/schema';
import { launchChromium } from '../tools/chromium';
import { configurationWith } from './configuration';
import type { MapTimes } from './map-page';
import { median } from './median';

const rounds = 15;

/** One base map, and layers of one map service over it. Further layers are switched off. */
function createConfiguration(
  address: string,
  layers: readonly string[],
  furtherLayers = 0,
): ConfigurationDocument {
  const datasets = ['base-map', ...layers, ...Array<string>(furtherLayers).fill('borders')];
  const entries = datasets.map((dataset, index) => ({
    id: `${index}`,
    name: dataset,
    dataset,
    visible: index <= layers.length,
  }));
  return configurationWith(address, entries);
}

/**
 * From the configuration in hand to the map, as ratios to a bare page with the same widget and layers. Each round has
 * pages of its own, since an app draws its first map with code that has not run before.
 */
export async function run(): Promise<void> {
  const pageFolder = await buildMapPage(new URL('map-page.ts', import.meta.url));
  const demo = await startDemo({ port: 0, pageFolder });
  const browser = await launchChromium();

  async function inPage<T>(measure: (page: Page) => Promise<T>): Promise<T> {
    const page = await browser.newPage({ viewport: { width: 360, height: 640 } });
    // Whoever drives the browser is sent each warning, which takes longer than what is measured.
    await page.addInitScript('console.warn = () => {}');
    await page.goto(demo.address, { waitUntil: 'networkidle' });
    const result = await measure(page);
    await page.close();
    return result;
  }

  const openBare = () =>
    inPage((page) => page.evaluate((address) => measurements.bare(address), demo.address));
  const open = (configuration: ConfigurationDocument) =>
    inPage((page) => page.evaluate((given) => measurements.own(given), configuration));

  try {
    const layers = ['land', 'borders', 'places'];
    const configuration = createConfiguration(demo.address, layers);
    const largeConfiguration = createConfiguration(demo.address, layers, 1000);
    const bare: MapTimes[] = [];
    const own: MapTimes[] = [];
    const large: MapTimes[] = [];
    for (let round = 0; round < rounds; round++) {
      bare.push(await openBare());
      own.push(await open(configuration));
      large.push(await open(largeConfiguration));
    }
    for (const [what, key] of [
      ['first tile asked for', 'firstTileAsked'],
      ['all tiles shown', 'allTilesShown'],
    ] as const) {
      const timeOf = (times: readonly MapTimes[]): number => median(times.map((each) => each[key]));
      console.log(
        `Configuration to ${what}, to a bare page: ${(timeOf(own) / timeOf(bare)).toFixed(2)} ` +
          `(${timeOf(own).toFixed(0)} ms to ${timeOf(bare).toFixed(0)} ms); ` +
          `with 1000 further layers that are off: ${timeOf(large).toFixed(0)} ms`,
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
