import { startDemo } from '../demo/server';
import { User } from '../e2e/user';
import { pageFolder } from '../tools/build';
import { launchChromium } from '../tools/chromium';

const rounds = 21;
const gdansk = [18.64912, 54.35227];

/** Resolves in the first frame that has the open panel with its fields. */
const awaitPanel = `new Promise((resolve) => {
  addEventListener('click', ({ timeStamp }) => {
    const look = () => {
      if (document.querySelector('#readFeaturesPanelView.active [role=listitem]')) resolve(performance.now() - timeStamp);
      else requestAnimationFrame(look);
    };
    requestAnimationFrame(look);
  }, { capture: true, once: true });
})`;

/** From the second time on, the services answer at once: the page remembers what they said. */
const rememberAnswers = `{
  const [ask, answers] = [fetch, new Map()];
  window.fetch = async (address, options) => {
    const key = address + options?.body;
    if (!answers.has(key)) {
      const answer = await ask(address, options);
      answers.set(key, [await answer.text(), { headers: answer.headers }]);
    }
    return new Response(...answers.get(key));
  };
}`;

/** From a tap on a town to its panel, with a map service and two feature layers to ask, on a slow processor. */
export async function run(): Promise<void> {
  const demo = await startDemo({ port: 0, pageFolder });
  const browser = await launchChromium();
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
    await page.evaluate(`${rememberAnswers}; undefined`);
    const session = await device.newCDPSession(page);
    await session.send('Emulation.setCPUThrottlingRate', { rate: 4 });

    const times: number[] = [];
    for (let round = 0; round < rounds; round++) {
      await page.evaluate(`void (shown = ${awaitPanel})`);
      await page.touchscreen.tap(180, 370);
      times.push(await page.evaluate('shown'));
      await user.press('Close');
      // Or the next tap would be the second of a double one.
      await page.waitForTimeout(500);
    }
    const [first, ...others] = times;
    others.sort((a, b) => a - b);
    console.log(
      `From a tap to the panel, with services that answer at once: ${others[others.length >> 1]!.toFixed(0)} ms, ` +
        `at most ${others.at(-1)!.toFixed(0)} ms; the first time, with the demo's own: ${first!.toFixed(0)} ms`,
    );
  } finally {
    await browser.close();
    await demo.close();
  }
}
