import { type Browser, chromium } from 'playwright';
import { isExecutable, placesOnPath } from './programs.ts';

const names = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'chrome'];

export const missingChromium =
  'No Chromium was found. Install one, for example with "npx playwright install chromium", or name yours in CHROMIUM_PATH.';

/** The Chromium that tests drive. */
export function chromiumPath(): string {
  const path = findChromium();
  if (path === undefined) throw new Error(missingChromium);
  return path;
}

export const launchChromium = (): Promise<Browser> => chromium.launch({ executablePath: chromiumPath() });

/** The one that CHROMIUM_PATH names, else the first on PATH, else Playwright's own. */
export function findChromium(): string | undefined {
  if (process.env.CHROMIUM_PATH) return process.env.CHROMIUM_PATH;
  return [...names.flatMap(placesOnPath), chromium.executablePath()].find(isExecutable);
}
