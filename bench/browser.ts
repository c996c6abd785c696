import { fileURLToPath } from 'node:url';
import type { Page } from 'playwright';
import { build, type Rolldown } from 'vite';
import { launchChromium } from '../tools/chromium';

/** Makes the page's processor as slow as a phone's. Its workers stay as they are. */
export async function slowDown(page: Page): Promise<void> {
  const session = await page.context().newCDPSession(page);
  await session.send('Emulation.setCPUThrottlingRate', { rate: 4 });
}

/** Runs a measurement in a real browser, in an empty page or the given one; the module's script defines it as a global function. */
export async function measureInBrowser<T>(
  module: URL,
  measurement: string,
  address?: string,
  prepare?: (page: Page) => Promise<void>,
): Promise<T> {
  const [{ output }] = (await build({
    configFile: false,
    publicDir: false,
    logLevel: 'warn',
    build: { write: false, lib: { entry: fileURLToPath(module), formats: ['iife'], name: 'bench' } },
  })) as Rolldown.RolldownOutput[] as [Rolldown.RolldownOutput];
  const browser = await launchChromium();
  try {
    const page = await browser.newPage({ bypassCSP: true });
    if (address) await page.goto(address);
    await page.addScriptTag({ content: output[0].code });
    await prepare?.(page);
    return await page.evaluate<T>(measurement);
  } finally {
    await browser.close();
  }
}
