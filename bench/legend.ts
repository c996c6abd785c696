import { measureInBrowser } from './browser';
import type { Measurement } from './legend-page';

/** How long switching one layer of a large legend keeps the page busy, in a real browser. */
export async function run(): Promise<void> {
  const { first, median, named } = await measureInBrowser<Measurement>(
    new URL('legend-page.ts', import.meta.url),
    'measureLegend()',
  );
  console.log(
    `Switching one of 500 layers in 50 groups: ${median.toFixed(1)} ms, the first time ${first.toFixed(1)} ms; ` +
      `its changes name ${named.join(', ')}`,
  );
}
