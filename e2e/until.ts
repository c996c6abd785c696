import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright';

/**
 * Waits for a condition in the page. The driver's own `waitForFunction` polls by `eval`, which the page's policy
 * forbids, and `vi.waitFor` does not work in the benchmarks.
 */
export async function until(page: Page, condition: () => boolean): Promise<void> {
  const deadline = Date.now() + 30_000;
  // A look fails while the page is being loaded anew.
  const look = () => page.evaluate(condition).catch((error: unknown) => error);
  for (let seen = await look(); seen !== true; seen = await look()) {
    if (Date.now() > deadline) throw new Error(`This did not come true: ${condition}`, { cause: seen });
    await pause(25);
  }
}
