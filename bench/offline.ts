import { startDemo } from '../demo/server';
import { pageFolder } from '../tools/build';
import { measureInBrowser, slowDown } from './browser';
import type { Measurement } from './offline-page';

/** A box query on a large table of a local database, against the same select written by hand over its index. */
export async function run(): Promise<void> {
  const demo = await startDemo({ port: 0, pageFolder });
  try {
    const { byHand, built, features, hits } = await measureInBrowser<Measurement>(
      new URL('offline-page.ts', import.meta.url),
      'measureOffline()',
      demo.address,
      slowDown,
    );
    console.log(
      `A box that hits ${hits} of 1,000,000 rows: ${built.toFixed(1)} ms, by hand ${byHand.toFixed(1)} ms: ` +
        `${(built / byHand).toFixed(2)} times (at most 1.3). From the description to features: ${features.toFixed(1)} ms`,
    );
  } finally {
    await demo.close();
  }
}
