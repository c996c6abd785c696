import { fileURLToPath } from 'node:url';
import { chromium } from 'playwright';
import { build, type Rolldown } from 'vite';
import { chromiumPath } from '../tools/chromium';
import type { Measurement } from './legend-page';

/** How long switching one layer of a large legend keeps the page busy, in a real browser. */
export async function run(): Promise<void> {
  const [{ output }] = (await build({
    configFile: false,
    publicDir: false,
    logLevel: 'warn',
    build: {
      write: false,
      lib: {
        entry: fileURLToPath(new URL('legend-page.ts', import.meta.url)),
        formats: ['iife'],
        name: 'legend',
      },
    },
  })) as Rolldown.RolldownOutput[] as [Rolldown.RolldownOutput];
  const browser = await chromium.launch({ executablePath: chromiumPath() });
  try {
    const page = await browser.newPage();
    await page.addScriptTag({ content: output[0].code });
    const { first, median, named } = await page.evaluate<Measurement>('measureLegend()');
    console.log(
      `Switching one of 500 layers in 50 groups: ${median.toFixed(1)} ms, the first time ${first.toFixed(1)} ms; ` +
        `its changes name ${named.join(', ')}`,
    );
  } finally {
    await browser.close();
  }
}
