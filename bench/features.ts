/*
 * Compares the project's own drawing of features, with either axis order, to plain Leaflet. In
 * each of five rounds the three ways get a fresh, slowed-down page one after the other, and their
 * times are collected by name. At the end the medians are printed as ratios to `bare`, for the
 * first drawing and for a frame of panning.
 */
import { rmSync } from 'node:fs';
import type { Page } from 'playwright';
import { startDemo } from '../demo/server';
import { buildMapPage } from '../e2e/harness';
import { launchChromium } from '../tools/chromium';
import { slowDown } from './browser';
import { configurationWith } from './configuration';
import type { FeatureTimes } from './features-page';
import { median } from './median';

const rounds = 5;

/** 10,000 polygons and 10,000 points, as ratios to the bare widget with the same shapes in one plain style. */
export async function run(): Promise<void> {
  const pageFolder = await buildMapPage(new URL('features-page.ts', import.meta.url));
  const demo = await startDemo({ port: 0, pageFolder });
  const browser = await launchChromium();
  const style = {
    fill: { color: '#0551A8', opacity: 0.7 },
    stroke: { color: '#83bbfb', width: 1 },
    radius: 3,
  };
  const configuration = {
    ...configurationWith(demo.address),
    defaultStyle: style,
    defaultSelectionStyle: style,
  };
  // Fixes the axis order and returns a function of the page alone, so that these two ways can be
  // called just like `bare`.
  const own = (axes: 'neu' | 'enu') => (page: Page) =>
    page.evaluate(([given, order]) => featureMeasurements.own(given, order), [configuration, axes] as const);
  const ways = {
    // Has to stay the first entry: the report skips it with `slice(1)` and uses it as the
    // yardstick for the others.
    bare: (page: Page) => page.evaluate(() => featureMeasurements.bare()),
    'latitude first': own('neu'),
    'longitude first': own('enu'),
  };

  try {
    const times = new Map<string, FeatureTimes[]>();
    for (let round = 0; round < rounds; round++) {
      // The ways alternate within a round, so that a change in the machine's speed touches them
      // alike.
      for (const [name, measure] of Object.entries(ways)) {
        const page = await browser.newPage({ viewport: { width: 360, height: 640 } });
        await page.goto(demo.address, { waitUntil: 'networkidle' });
        // After loading, which needn't be slow. In `own` the opening of the map is slowed too, but
        // lies before its clock.
        await slowDown(page);
        times.set(name, [...(times.get(name) ?? []), await measure(page)]);
        await page.close();
      }
    }
    const compare = (name: string, key: keyof FeatureTimes): string => {
      // Divides the medians; it isn't the median of the rounds' ratios. Medians of 600 and 400 ms
      // give "1.50 (600.0 ms to 400.0 ms)".
      const [time, bare] = [name, 'bare'].map((way) => median(times.get(way)!.map((each) => each[key])));
      return `${(time! / bare!).toFixed(2)} (${time!.toFixed(1)} ms to ${bare!.toFixed(1)} ms)`;
    };
    for (const name of Object.keys(ways).slice(1)) {
      console.log(`20,000 features, ${name}, to pixels: ${compare(name, 'toPixels')}`);
      console.log(`  a frame of panning over them: ${compare(name, 'frame')}`);
    }
  } finally {
    await browser.close();
    await demo.close();
    rmSync(pageFolder, { recursive: true });
  }
}
