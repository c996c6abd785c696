import { chromium } from 'playwright';
import { startDemo } from '../demo/server';
import { User } from '../e2e/user';
import { pageFolder } from '../tools/build';
import { chromiumPath } from '../tools/chromium';

const rounds = 21;
const gdansk = [18.64912, 54.35227];

/** Resolves in the first frame that has the open panel with its fields. */
const awaitPanel = `new Promise((resolve) => {
  performance.clearResourceTimings();
  addEventListener('click', ({ timeStamp }) => {
    const look = () => {
      if (!document.querySelector('#readFeaturesPanelView.active [role=listitem]')) return requestAnimationFrame(look);
      const waits = performance.getEntriesByType('resource').map(({ duration }) => duration);
      resolve([performance.now() - timeStamp, Math.max(...waits)]);
    };
    requestAnimationFrame(look);
  }, { capture: true, once: true });
})`;

/** From a tap on a town to its panel, with a map service and two feature layers to ask. */
export async function run(): Promise<void> {
  const demo = await startDemo({ port: 0, pageFolder });
  const browser = await chromium.launch({ executablePath: chromiumPath() });
  try {
    const device = await browser.newContext({
      viewport: { width: 360, height: 740 },
      hasTouch: true,
      bypassCSP: true,
    });
    const user = new User(await device.newPage(), demo);
    const { page } = user;
    await user.changeDocuments(({ cameraPositions: [camera], legends: [legend] }) => {
      Object.assign(camera!, { height: 60_000 });
      Object.assign(camera!.geoPosition!, { coords: gdansk });
      Object.assign(legend!.entries[1]!, { visible: true });
    });
    await user.openMap();
    await page.unrouteAll();
    await page.waitForTimeout(3000);

    const times: [whole: number, service: number][] = [];
    for (let round = 0; round < rounds; round++) {
      await page.evaluate(`void (shown = ${awaitPanel})`);
      await page.touchscreen.tap(180, 370);
      times.push(await page.evaluate('shown'));
      await user.press('Close');
      // Or the next tap would be the second of a double one.
      await page.waitForTimeout(500);
    }
    const median = (part: 0 | 1) =>
      times
        .map((time) => time[part])
        .sort((a, b) => a - b)
        [rounds >> 1]!.toFixed(0);
    console.log(
      `From a tap to the panel: ${median(0)} ms, of which the slowest service takes ${median(1)} ms; ` +
        `the first time ${times[0]![0].toFixed(0)} ms, of which ${times[0]![1].toFixed(0)} ms`,
    );
  } finally {
    await browser.close();
    await demo.close();
  }
}
