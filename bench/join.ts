/*
 * Runs the join measurement of its page script in a browser and prints, for each named result, the
 * ratio of `own` to `plain` time beside both times.
 */
import { measureInBrowser } from './browser';
import type { Measurement } from './geo-page';

/** What joining adds to the requests that it needs. */
export async function run(): Promise<void> {
  const results = await measureInBrowser<Record<string, Measurement>>(
    new URL('join-page.ts', import.meta.url),
    'measureJoin()',
  );
  for (const [name, { plain, own }] of Object.entries(results)) {
    console.log(
      `A join of 5,000 points with ${name}, to its reads alone: ${(own / plain).toFixed(2)} (${own.toFixed(0)} ms to ${plain.toFixed(0)} ms; aim: 1.3)`,
    );
  }
}
