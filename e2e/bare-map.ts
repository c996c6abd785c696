import { rmSync } from 'node:fs';
import type { Browser } from 'playwright';
import { afterAll, beforeEach } from 'vitest';
import { type Demo, startDemo } from '../demo/server';
import { launchChromium } from '../tools/chromium';
import { buildMapPage } from './harness';
import type {} from './map-page';

/** For one test file: a demo that serves a page with nothing but a map, unspoilt for each test, and a browser. */
export async function serveBareMap(): Promise<{ demo: Demo; browser: Browser; pageFolder: string }> {
  const pageFolder = await buildMapPage(new URL('map-page.ts', import.meta.url));
  const demo = await startDemo({ port: 0, pageFolder });
  const browser = await launchChromium();
  beforeEach(() => demo.controls.reset());
  afterAll(async () => {
    await browser.close();
    await demo.close();
    rmSync(pageFolder, { recursive: true });
  });
  return { demo, browser, pageFolder };
}
