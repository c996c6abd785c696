import type { Page } from 'playwright';
import { vi } from 'vitest';

/** Waits for a condition in the page. The driver's own `waitForFunction` polls by `eval`, which the page's policy forbids. */
export async function until(page: Page, condition: () => boolean): Promise<void> {
  const check = async () => {
    if (!(await page.evaluate(condition))) throw new Error(`This did not come true: ${condition}`);
  };
  await vi.waitFor(check, { timeout: 30_000, interval: 25 });
}
