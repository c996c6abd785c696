/*
 * Drives the whole app through the photos, signatures, reports and recordings of a town, from the
 * tap on the map to the panel and the full screen. `above` narrows the configuration to one layer
 * over one town, `withMedia` holds the steps that the tests share, and `withFeatures` rewrites the
 * feature service's answers so that they name other attachments. Captions tell what the user sees,
 * and the demo's count of requests under `/blobs` tells whether something was fetched again. The
 * tests run concurrently, except for the last one, which measures work.
 */
import { createCanvas } from '@napi-rs/canvas';
import type { Page, Route } from 'playwright';
import { beforeAll, vi } from 'vitest';
import { makePackages } from '../demo/packages';
import type { Demo } from '../demo/server';
import type { ConfigurationDocument } from '../src/model/schema';
import { type MapOptions, test } from './fixtures';
import type { User } from './user';

vi.setConfig({ testTimeout: 120_000 });
beforeAll(makePackages);

/**
 * Longitude comes first, as `coords` expects it.
 */
const warsaw = [21.01178, 52.22977];
const krakow = [19.93658, 50.06143];

/** Close above a town, where the layer of towns alone answers a tap. */
const above = (coords: number[]): MapOptions => ({
  // Edits the document in place and returns nothing. It needs a first camera position with a
  // `geoPosition` and a first legend.
  change(document: ConfigurationDocument) {
    Object.assign(document.cameraPositions[0]!, { height: 8000 });
    Object.assign(document.cameraPositions[0]!.geoPosition!, { coords });
    const [legend] = document.legends;
    legend!.entries = legend!.entries.filter((entry) => typeof entry === 'object' && entry.id === 'places');
  },
});

/**
 * Locators are looked up afresh at each use, so they can be made before the panel exists and still
 * work after a restart.
 */
function withMedia(user: User) {
  const { page } = user;
  const panel = page.getByRole('region', { name: 'Feature Attributes' });
  // The match is exact, so a longer text that contains the title does not pick a second list item.
  const field = (title: string) =>
    panel
      .getByRole('listitem')
      .filter({ has: page.getByText(title, { exact: true }) })
      .getByRole('button');
  // Waits for a truthy width. No picture gives `undefined`, and one that is still loading or has
  // failed gives 0, so both keep it waiting.
  const pictureIn = (selector: string) =>
    vi.waitUntil(() =>
      page.evaluate((own) => document.querySelector<HTMLImageElement>(`${own} img`)?.naturalWidth, selector),
    );
  return {
    panel,
    field,
    pictureIn,
    // Sends the page the event by which Cordova reports the device's back button.
    pressBack: () => page.evaluate("document.dispatchEvent(new Event('backbutton'))"),
    expectCaption: (title: string, caption: string) => field(title).getByText(caption).waitFor(),
    async tapTown() {
      // The dot is drawn some time after the map opens, and an earlier tap would meet nothing. The
      // fourth byte of the middle pixel is its alpha, so any value but 0 means that something has
      // been drawn there.
      await vi.waitUntil(() =>
        page.evaluate(() =>
          [...document.querySelectorAll<HTMLCanvasElement>('#map canvas')].some(
            (canvas) =>
              canvas.width &&
              canvas.getContext('2d')!.getImageData(canvas.width / 2, canvas.height / 2, 1, 1).data[3],
          ),
        ),
      );
      // The middle of a screen of 360 by 740, where the camera has put the town.
      await page.touchscreen.tap(180, 370);
      await panel.waitFor();
    },
    async closePanel() {
      await user.press('Close');
      // Without this wait, a following `tapTown` could take the closing panel for the new one.
      await panel.waitFor({ state: 'hidden' });
    },
  };
}

/**
 * Gets the service's real answer and replaces only the text. Passing `response` along keeps its
 * status and headers.
 */
const withFeatures = (change: (answer: string) => string) => (user: User) =>
  user.page.route('**/wfs*', async (route) => {
    const response = await route.fetch();
    await route.fulfill({ response, body: change(await response.text()) });
  });

/** The feature service's towns get this photo in place of their own. */
const withPhotoId = (id: string) => withFeatures((answer) => answer.replace(/photo-\d+/g, id));

/**
 * Stores a picture under this id on the demo server. The request itself counts under `/blobs`,
 * which the expected numbers have to include.
 */
const upload = (demo: Demo, id: string, body: Uint8Array<ArrayBuffer>) =>
  fetch(`${demo.address}/blobs/${id}`, { method: 'PUT', body, headers: { 'Content-Type': 'image/jpeg' } });

test.concurrent('a photo shows in the panel and fills the screen, and so it does after a start without a network', async ({
  openMap,
  demo,
  expect,
}) => {
  const user = await openMap('Offline', above(warsaw));
  const { page } = user;
  const { panel, field, pictureIn, pressBack, tapTown, expectCaption } = withMedia(user);
  // Runs the same before and after the restart, so the second round passes only if the first one
  // left everything it needs on the device.
  async function lookAtAll() {
    await tapTown();
    // The title of the field, the stem of its class names, and the name of the dialog, which for
    // the signature differs from the title.
    for (const [title, kind, screenTitle] of [
      ['Photo', 'photo', 'Photo'],
      ['Checked by', 'signature', 'Add Signature'],
    ] as const) {
      await pictureIn(`.${kind}-container`);
      await field(title).tap();
      const screen = page.getByRole('dialog', { name: screenTitle });
      await pictureIn(`.${kind}-preview`);
      expect(await screen.boundingBox()).toEqual({ x: 0, y: 0, width: 360, height: 740 });
      await pressBack();
      await screen.waitFor({ state: 'hidden' });
    }
    await expectCaption('Report', 'Open file');
    // The panel takes half of the screen's 740 pixels.
    expect((await panel.boundingBox())?.height).toBe(370);
  }
  await lookAtAll();
  await user.restartWithoutNetwork('Offline');
  await lookAtAll();
  // Photo, signature and report were fetched once each in the first round. The second round added
  // no request.
  expect(demo.controls.count('/blobs')).toBe(3);
});

test.concurrent('a report opens outside the page', async ({ openMap, expect }) => {
  const user = await openMap('World map', above(warsaw));
  const { field, tapTown, expectCaption } = withMedia(user);
  await tapTown();
  await expectCaption('Report', 'Open file');
  // Whether a browser shows a PDF or hands it on is its own matter.
  await user.page.evaluate(() => {
    // Notes the address instead of following the link. The attribute on the body gives the locator
    // below something to wait for.
    HTMLAnchorElement.prototype.click = function () {
      document.body.dataset.opened = this.href;
    };
  });
  await field('Report').tap();
  const address = await user.page.locator('body[data-opened]').getAttribute('data-opened');
  const opened = await user.page.evaluate(async (own) => {
    // The address is read within the page, as it may mean nothing outside it. A PDF begins with
    // the four characters `%PDF`.
    const file = await (await fetch(own!)).blob();
    return [file.type, await file.slice(0, 4).text()];
  }, address);
  expect(opened).toEqual(['application/pdf', '%PDF']);
});

test.concurrent.for([
  ['text/html', 'html', '<!doctype html><body>'],
  ['image/svg+xml', 'svg', '<svg xmlns="http://www.w3.org/2000/svg">'],
])(
  'an attachment of %s never runs in the page’s origin',
  async ([type, extension, start], { openMap, demo, expect }) => {
    // Local storage belongs to an origin, so the mark can be read at the end only if the script
    // ran in the page's own.
    const body = `${start}<script>localStorage.ran = 'yes'</script></svg>`;
    await fetch(`${demo.address}/blobs/hostile`, { method: 'PUT', body, headers: { 'Content-Type': type! } });
    // Swaps the content type and the id together. The configuration and the service's answers both
    // go through it, so that they agree.
    const asHostile = (text: string) =>
      text.replaceAll('application/pdf', type!).replace(/report-\d+/g, 'hostile');
    const user = await openMap('World map', {
      change(document, own) {
        // `above` edits the document in place, whereas the replacement in its text makes a new
        // one, which therefore has to be returned.
        above(warsaw).change?.(document, own);
        return JSON.parse(asHostile(JSON.stringify(document)));
      },
      prepare: withFeatures(asHostile),
    });
    const { page } = user;
    const { field, tapTown, expectCaption, pictureIn } = withMedia(user);
    await tapTown();
    await expectCaption('Report', 'Open file');
    // The wait has to begin before the tap, or a quick download would be missed. The same holds
    // for the file chooser further down.
    const [download] = await Promise.all([page.waitForEvent('download'), field('Report').tap()]);
    expect(download.suggestedFilename()).toBe(`hostile.${extension}`);

    // Its address on the device is easy to guess, and a link or a frame may lead there.
    await pictureIn('.photo-container');
    // Relative to the photo's address, the name replaces the last part of the path, which leads to
    // the file stored beside it.
    const photo = await page.locator('.photo-container img').getAttribute('src');
    const address = new URL(`hostile.${extension}`, photo!).href;
    // Shows that the file really lies there. Otherwise the frame and the tab would prove nothing,
    // as they would load a missing page.
    expect(await page.evaluate(async (own) => (await fetch(own)).text(), address)).toBe(body);
    await page.evaluate(async (src) => {
      const frame = document.body.appendChild(Object.assign(document.createElement('iframe'), { src }));
      await new Promise((resolve) => frame.addEventListener('load', resolve));
    }, address);
    const tab = await page.context().newPage();
    // When an address turns into a download, `goto` rejects. That is an acceptable outcome here.
    await tab.goto(address).catch(() => {});
    // By now the file has been opened by a tap, in a frame and in a tab of its own. A missing key
    // reads as `undefined`.
    expect(await page.evaluate('localStorage.ran')).toBeUndefined();
  },
);

test.concurrent('a recording plays, and an added file lasts until the panel closes', async ({
  openMap,
  demo,
  expect,
}) => {
  const user = await openMap('World map', above(krakow));
  const { page } = user;
  const { field, tapTown, closePanel, expectCaption } = withMedia(user);
  await tapTown();
  await expectCaption('Recording', 'Listen');
  await field('Recording').tap();
  await page.getByRole('dialog', { name: 'Player' }).waitFor();
  // It closes when it has played to its end, and stays when it cannot.
  await page.getByRole('dialog', { name: 'Player' }).waitFor({ state: 'hidden' });

  const [chooser] = await Promise.all([page.waitForEvent('filechooser'), field('Report').tap()]);
  await chooser.setFiles({ name: 'mine.pdf', mimeType: 'application/pdf', buffer: Buffer.from('%PDF') });
  await user.expectAlert('The file is not sent anywhere. It stays only until this panel closes.');
  await expectCaption('Report', 'Open file');
  await user.page.getByRole('alert').getByRole('button').click();
  await closePanel();
  await tapTown();
  // The field is empty again, so the file was not kept with the town.
  await expectCaption('Report', 'Add file');
  // The photo and the recording, once each, although the panel was opened twice. Sending the added
  // file would have made it three.
  expect(demo.controls.count('/blobs')).toBe(2);
});

test.concurrent('a service that fails, answers nonsense or is silent leaves fields that try again', async ({
  openMap,
  demo,
  expect,
}) => {
  // The page's clock is replaced during preparation, so that the app's time limits run on it and
  // can be skipped later.
  const user = await openMap('World map', { ...above(warsaw), prepare: ({ page }) => page.clock.install() });
  const { page } = user;
  const { field, pictureIn, tapTown, expectCaption } = withMedia(user);
  demo.controls.spoil('/blobs', { status: 500 });
  await tapTown();
  for (const title of ['Photo', 'Report', 'Checked by']) await expectCaption(title, 'Not loaded');

  demo.controls.spoil('/blobs', { isNonsense: true });
  await field('Report').tap();
  // Three failed requests and this one make four. The count is awaited first because the caption
  // already said `Not loaded` before the tap and would pass at once.
  await expect.poll(() => demo.controls.count('/blobs')).toBe(4);
  await expectCaption('Report', 'Not loaded');

  const unanswered: Route[] = [];
  // The request is neither answered nor refused. With `times: 1`, the later attempts go through to
  // the server.
  await page.route('**/blobs/*', (route) => void unanswered.push(route), { times: 1 });
  await field('Photo').tap();
  await expect.poll(() => unanswered.length).toBe(1);
  await expectCaption('Photo', 'Loading…');
  // Half a minute passes at once on the page's clock, enough for the app to give up.
  await page.clock.fastForward(30_000);
  await expectCaption('Photo', 'Not loaded');

  await page.context().setOffline(true);
  // The server is put right while the page is offline, so the return of the network sets off the
  // new attempts, without a tap.
  demo.controls.reset();
  await page.context().setOffline(false);
  await pictureIn('.photo-container');
  await expectCaption('Report', 'Open file');
});

// The number is how many requests the photo may cause. The last two ids have to be turned down
// before anything is sent.
test.concurrent.for([
  ['gone', 'Not loaded', 1],
  ['no-picture', 'Cannot be read', 1],
  ['..', 'Cannot be read', 0],
  ['%2e%2e%2fx', 'Cannot be read', 0],
] as const)(
  'the photo "%s" says "%s" and costs the other fields nothing',
  async ([id, caption, requests], { openMap, demo, expect }) => {
    await upload(demo, 'no-picture', new Uint8Array(100));
    const user = await openMap('World map', { ...above(krakow), prepare: withPhotoId(id) });
    const { tapTown, expectCaption } = withMedia(user);
    await tapTown();
    await expectCaption('Photo', caption);
    await expectCaption('Recording', 'Listen');
    // Beside the upload and the recording.
    expect(demo.controls.count('/blobs')).toBe(2 + requests);
  },
);

/**
 * One entry of the browser's trace. Names of threads come as entries of their own, with the name
 * in `args`, which is why the last two fields may be absent.
 */
interface TraceEvent {
  readonly name: string;
  readonly tid: number;
  /** Microseconds for which its thread worked, without the waits for other programs. */
  readonly tdur?: number;
  readonly args?: { readonly name?: string };
}

/**
 * Milliseconds that the page's thread spends on scripts and on decoding pictures. The browser's own copying of a file
 * is left out: a busy machine stretches it several times.
 */
async function measureOwnWork(page: Page, use: () => Promise<unknown>): Promise<number> {
  const browser = page.context().browser()!;
  await browser.startTracing(page, {
    categories: ['devtools.timeline', 'disabled-by-default-devtools.timeline', 'v8.execute'],
  });
  await use();
  const events: TraceEvent[] = JSON.parse(String(await browser.stopTracing())).traceEvents;
  // `CrRendererMain` is Chromium's name for the main thread of a page. The trace also covers other
  // threads, whose work does not hold up the page.
  const pageThreads = events.filter(({ args }) => args?.name === 'CrRendererMain').map(({ tid }) => tid);
  // Adds up three kinds of entry and turns microseconds into milliseconds, so a `tdur` of 2500
  // adds 2.5. An entry without one adds nothing.
  return events
    .filter(
      ({ name, tid }) =>
        pageThreads.includes(tid) && /^(FunctionCall|RunMicrotasks|Decode Image)$/.test(name),
    )
    .reduce((sum, { tdur = 0 }) => sum + tdur / 1000, 0);
}

test('a photo of 12 MB shows without holding up the page', async ({ openMap, demo, expect }) => {
  const canvas = createCanvas(4000, 3000);
  const noise = canvas.getContext('2d').createImageData(4000, 3000);
  // JPEG can hardly compress noise, which is what makes the file so large. Each fourth byte is the
  // alpha and stays at 255, so the picture is opaque.
  for (let at = 0; at < noise.data.length; at++) noise.data[at] = at % 4 === 3 ? 255 : Math.random() * 255;
  canvas.getContext('2d').putImageData(noise, 0, 0);
  const photo = new Uint8Array(await canvas.encode('jpeg', 95));
  expect(photo.length).toBeGreaterThan(12_000_000);
  await upload(demo, 'large', photo);

  const user = await openMap('World map', { ...above(krakow), prepare: withPhotoId('large') });
  const { page } = user;
  const { field, pictureIn, tapTown } = withMedia(user);
  const work = await measureOwnWork(page, async () => {
    await tapTown();
    await pictureIn('.photo-container');
    await field('Photo').tap();
    await pictureIn('.photo-preview');
    // A screenshot needs the picture drawn, so its decoding falls within the measured time.
    await page.screenshot();
  });
  // A sum of 0 would mean that no entry of the trace matched, and the upper limit would then pass
  // without having measured anything.
  expect(work).toBeGreaterThan(0);
  expect(work).toBeLessThan(1000);
});
