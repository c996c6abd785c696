/*
 * Times the legend panel of the built app with 500 layers added to the demo's documents. `run`
 * keeps one server and one browser for all rounds and gives each round a page of its own, whose
 * documents are changed before the map opens. `measure` then drives that page with scripts sent as
 * text. They share the global `timeToFrame`, so `helpers` has to be evaluated first, and they
 * build on each other: the first opens the panel that the later ones switch and scroll.
 */
import type { Page } from 'playwright';
import { startDemo } from '../demo/server';
import { type DocumentChange, User } from '../e2e/user';
import { pageFolder } from '../tools/build';
import { launchChromium } from '../tools/chromium';
import { median } from './median';

/**
 * Opening and filling give one time a round, so their medians rest on 5 values; scrolling gives 40
 * a round, so 200.
 */
const rounds = 5;

/** 50 groups of 10 layers, each a layer of its own in the service's capabilities; all but the base map are off. */
const withManyLayers: DocumentChange = (document) => {
  const names = Array.from({ length: 500 }, (_, index) => `layer${index}`);
  const { rootLayer } = document.servicesMetadata![0] as { rootLayer: { layers: object[] } };
  rootLayer.layers.push(...names.map((name) => ({ name, title: name, crs: ['EPSG:3857'] })));
  // One name links the whole chain: the legend entry names the dataset, the dataset its source,
  // and the source the service's layer. Changing it in one place breaks the link.
  for (const id of names) {
    document.featureSourceDescriptions.push({ id, type: 'wmsLayer', service: 'maps', layerName: id });
    document.datasets.push({ id, sources: [id] });
  }
  // Group 3 takes `names.slice(30, 40)`, that is `layer30` to `layer39`.
  const groups = Array.from({ length: 50 }, (_, group) => ({
    id: `group${group}`,
    name: `Group ${group}`,
    entries: names
      .slice(group * 10, group * 10 + 10)
      .map((id) => ({ id, name: id, dataset: id, visible: false })),
  }));
  document.legends[0]!.entries.push(...groups);
};

/** Milliseconds until the work that the action causes is done and the frame that shows it has been drawn. */
const helpers = `
  globalThis.frame = () => new Promise((done) => requestAnimationFrame(() => setTimeout(done)));
  globalThis.timeToFrame = async (action) => {
    await frame();
    let start = performance.now();
    action();
    await new Promise((done) => { const { port1, port2 } = new MessageChannel(); port1.onmessage = done; port2.postMessage(0); });
    const work = performance.now() - start;
    // The wait for the screen's next beat is nobody's work.
    await new Promise((done) => requestAnimationFrame(() => { start = performance.now(); setTimeout(done); }));
    return work + performance.now() - start;
  };`;

/** In the built app: opening a legend of 500 layers for the first time, switching one, and scrolling through all. */
export async function run(): Promise<void> {
  const demo = await startDemo({ port: 0, pageFolder });
  const browser = await launchChromium();
  const times: Awaited<ReturnType<typeof measure>>[] = [];
  try {
    for (let round = 0; round < rounds; round++) {
      const user = new User(await browser.newPage({ viewport: { width: 360, height: 740 } }), demo);
      await user.changeDocuments(withManyLayers);
      await user.openMap();
      times.push(await measure(user.page));
      await user.page.close();
    }
  } finally {
    await browser.close();
    await demo.close();
  }
  // `flatMap` takes a single number as it is and spreads an array, so the times of all rounds go
  // into one median rather than a median of medians.
  const show = (key: keyof (typeof times)[number]) =>
    `${median(times.flatMap((each) => each[key])).toFixed(1)} ms`;
  console.log(
    `Opening the legend with 500 layers: ${show('opening')}; until all rows are there: ${show('filling')}`,
  );
  console.log(
    `One switch to its frame: ${show('tap')}; the change of legend and map behind it: ${show('change')}`,
  );
  console.log(`A frame while scrolling: ${show('scrolling')}`);
}

async function measure(page: Page) {
  // `timeToFrame` adds two spans and leaves out the wait between them: 6 ms until the posted
  // message arrives and 3 ms from the frame's callback to its timeout make 9 ms, however far off
  // the frame was.
  await page.evaluate(helpers);
  // Lets work left over from opening the map finish first, or it would count as part of opening
  // the legend.
  await page.evaluate('new Promise((done) => requestIdleCallback(done))');
  // `filling` runs on the plain clock from before the click, waits for frames included, while
  // `opening` leaves those out. The 500 in the loop has to follow the number of layers that
  // `withManyLayers` adds.
  const { opening, filling } = await page.evaluate<{ opening: number; filling: number }>(`(async () => {
    const start = performance.now();
    const opening = await timeToFrame(() => document.getElementById('legendButton').click());
    if (!document.querySelector('.layers-list.active .layer-name')?.textContent) throw new Error('No row shows');
    while (document.querySelectorAll('.layer-row').length < 500) await frame();
    return { opening, filling: performance.now() - start };
  })()`);
  // The first timer of exactly 200 ms that a click sets is kept in `passOn` instead of being
  // started; other timers run as usual, among them those of `timeToFrame`. Calling `passOn`
  // afterwards times the held work by itself. If the app's delay changes, `passOn` stays undefined
  // and the second timing throws.
  const { tap, change } = await page.evaluate<{ tap: number[]; change: number[] }>(`(async () => {
    const [tap, change, wait] = [[], [], setTimeout];
    for (const button of [...document.querySelectorAll('.layer-switch')].slice(0, 4)) {
      // The switch's delay is held back, so that what follows it can be timed.
      let passOn;
      globalThis.setTimeout = (action, delay) => (delay === 200 && !passOn ? void (passOn = action) : wait(action, delay));
      tap.push(await timeToFrame(() => button.click()));
      globalThis.setTimeout = wait;
      change.push(await timeToFrame(passOn));
      await new Promise((done) => wait(done, 500));
    }
    return { tap, change };
  })()`);
  const scrolling = await page.evaluate<number[]>(`(async () => {
    const times = [];
    for (let step = 0; step < 40; step++) {
      times.push(await timeToFrame(() => document.getElementById('legend-list').scrollBy(0, 200)));
    }
    return times;
  })()`);
  return { opening, filling, tap, change, scrolling };
}
