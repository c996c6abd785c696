import { measureInBrowser } from './browser';
import type { Measurement } from './geo-page';

/** Reading and transforming large layers in a real browser, as ratios to the plain tools on the same data. */
export async function run(): Promise<void> {
  const results = await measureInBrowser<Record<string, Measurement>>(
    new URL('geo-page.ts', import.meta.url),
    'measureGeo()',
  );
  for (const [what, { plain, own }] of Object.entries(results)) {
    console.log(`${what}: ${(own / plain).toFixed(2)} (${own.toFixed(0)} ms to ${plain.toFixed(0)} ms)`);
  }
}
