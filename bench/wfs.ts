import { measureInBrowser } from './browser';
import type { Measurement } from './geo-page';

/** What a feature service's client and its recordset add to the reading of the answer's format. */
export async function run(): Promise<void> {
  const results = await measureInBrowser<Record<string, Measurement>>(
    new URL('wfs-page.ts', import.meta.url),
    'measureWfs()',
  );
  for (const [format, { plain, own }] of Object.entries(results)) {
    console.log(
      `Box query of 10,000 polygons as ${format}, to reading it alone: ${(own / plain).toFixed(2)} (${own.toFixed(0)} ms to ${plain.toFixed(0)} ms; aim: 1.3)`,
    );
  }
}
