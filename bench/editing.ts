/*
 * Measures how quickly a polygon of 5,000 vertices can be edited by touch: first the start of
 * reshaping, five times, then the dragging of one vertex, thirty times. Each measurement has three
 * steps whose order matters: a script from `awaitFrame` is armed in the page, the finger acts, and
 * the page's global `frame` is awaited for the milliseconds. The medians and the worst times are
 * printed next to their aims.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { startDemo } from '../demo/server';
import { findHandles, type Place, tapMiddle, withPolygon } from '../e2e/reshaping';
import { putFingers, User } from '../e2e/user';
import { buildPage } from '../tools/build';
import { launchChromium } from '../tools/chromium';
import { median } from './median';

const [vertices, starts, moves] = [5000, 5, 30];

/** A circle in the Atlantic, whose northern edge runs through the view. */
const ring = Array.from({ length: vertices + 1 }, (_, at): Place => {
  // The remainder gives the extra last place the angle 0 of the first, so the ring closes on
  // exactly equal numbers.
  const angle = (2 * Math.PI * (at % vertices)) / vertices;
  // Longitude first. The first place is [-35, 38], the northernmost point.
  return [-35 + 8 * Math.sin(angle), 30 + 8 * Math.cos(angle)];
});
/**
 * The view's place lies 0.05 degrees south of that point, so the polygon covers the middle, where
 * `tapMiddle` has to meet it, and the edge is close by.
 */
const options = withPolygon([ring], [-35, 37.95], 100_000);

/** From the next such event to the end of the first frame in which handles, other than a held one, have changed. */
const awaitFrame = (type: string) => `void (frame = new Promise((resolve) => {
  addEventListener('${type}', ({ timeStamp, target }) => {
    const observer = new MutationObserver((changes) => {
      if (changes.every((change) => change.target.contains(target) && change.type === 'attributes')) return;
      observer.disconnect();
      requestAnimationFrame(() => setTimeout(() => {
        document.querySelector('#map canvas').getContext('2d').getImageData(0, 0, 1, 1);
        resolve(performance.now() - timeStamp);
      }));
    });
    observer.observe(document.querySelector('.leaflet-marker-pane'), { subtree: true, childList: true, attributes: true });
  }, { capture: true, once: true });
}))`;

/** A polygon of 5,000 vertices in the test edition's page, by touch. */
export async function run(): Promise<void> {
  const pageFolder = mkdtempSync(join(tmpdir(), 'edition-'));
  await buildPage(pageFolder, 'e2e/edition/main.ts');
  const demo = await startDemo({ port: 0, pageFolder });
  const browser = await launchChromium();
  try {
    const device = await browser.newContext({
      viewport: { width: 360, height: 740 },
      hasTouch: true,
      bypassCSP: true,
      serviceWorkers: options.serviceWorkers,
    });
    const user = new User(await device.newPage(), demo);
    const { page } = user;
    await user.changeDocuments(options.change);
    await options.prepare(user);
    await user.openMap();
    await tapMiddle(user);

    const startTimes: number[] = [];
    for (let round = 0; round < starts; round++) {
      // From the second round on, the reshaping of the round before is left first, so that the tap
      // starts it anew.
      if (round > 0) await user.pressBackButton();
      await user.press('Menu');
      // Armed after the menu has opened, as the listener takes the very next click. `void` in the
      // script makes `evaluate` return at once; given the promise, it would wait for a frame that
      // the tap has yet to cause.
      await page.evaluate(awaitFrame('click'));
      await page.locator('.sideBarButton', { hasText: 'Reshape' }).tap();
      // Waits for the promise in the page. Its time runs from the event's own time stamp, so the
      // way between this process and the browser isn't counted.
      startTimes.push(await page.evaluate('frame'));
      await page.waitForTimeout(1000);
    }

    const handles = await findHandles(user);
    const [x, y] = (await findHandles(user, 'selected'))[0]!;
    const finger = await putFingers(page, [[x, y]]);
    // Starts the drag and isn't measured: the times below are those of a drag under way.
    await finger.moveTo([x, y - 30]);
    const moveTimes: number[] = [];
    for (let move = 1; move <= moves; move++) {
      // Spaces the moves out, so that one has its frame before the next begins.
      await page.waitForTimeout(100);
      await page.evaluate(awaitFrame('touchmove'));
      // Goes 4 pixels further up with each move, from 34 pixels above the start to 150 at the
      // thirtieth. The handle thus changes its place every time.
      await finger.moveTo([x, y - 30 - 4 * move]);
      moveTimes.push(await page.evaluate('frame'));
    }
    await finger.lift();

    const tell = (times: number[]) =>
      `${median(times).toFixed(0)} ms, at most ${Math.max(...times).toFixed(0)} ms`;
    console.log(`Editing a polygon of 5,000 vertices, ${handles.length} handles in the page:`);
    console.log(`  from the tap on the row to the handles: ${tell(startTimes)} (aim: 1000 ms)`);
    console.log(`  from a move of the finger to its frame: ${tell(moveTimes)} (aim: 33 ms)`);
  } finally {
    await browser.close();
    await demo.close();
    rmSync(pageFolder, { recursive: true });
  }
}
