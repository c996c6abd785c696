/*
 * Sends captured files from a page's blob store to the demo's blob service and takes them away
 * again. The tests share one page with a map, and `push` runs inside it and answers the outcome as
 * text. Faults come from the demo's controls, and slowness from a routed request that moves the
 * page's clock.
 */
import { beforeEach, expect, test } from 'vitest';
import { configurations } from '../demo/configurations';
import type { Fault } from '../demo/controls';
import type { BlobOperation } from '../src/data/blobs/blob-store';
import { serveBareMap } from './bare-map';

const { demo, browser } = await serveBareMap();
const page = await browser.newPage();
// Installed before the page loads, so that its time limits follow the fake clock.
await page.clock.install();
await page.goto(demo.address);
await page.evaluate((document) => showMap(document as never), {
  ...configurations[0]!.createDocument(demo.address),
  legends: [{ id: 'legend', name: 'Empty', entries: [] }],
});
// Takes off the slow route, so that it can't reach into another test.
beforeEach(() => page.unrouteAll());

/** Of another origin than the page, as blob services mostly are. */
const serviceUrl = `${demo.address.replace('127.0.0.1', 'localhost')}/blobs`;
/**
 * Contains bytes that would not survive being read as text.
 */
const clip = [0, 255, 128, 13, 10];

/** Pushes a captured video, and answers "done" or the failure's text. */
const push = (id: string, operation: BlobOperation) =>
  page.evaluate(
    async ({ id, operation, serviceUrl, clip }) => {
      const { data, platform, BlobModel } = shownMap;
      const blob = new BlobModel(id, { contentType: 'video/mp4' }, serviceUrl, '0.1');
      const captured = platform.platformPathProvider.getFilePath('captured');
      await platform.file.save(captured, new Uint8Array(clip));
      // The file goes into the store even when a delete is to be pushed.
      await data.blobStore.commit(blob, 'put', captured);
      return data.blobStore.push(blob, operation).then(
        () => 'done',
        (error: Error) => error.message,
      );
    },
    { id, operation, serviceUrl, clip },
  );

test('an upload is at the service as it was captured, until it is deleted', async () => {
  // The space and the "#" must be encoded; a bare "#" would cut the address short.
  const id = 'clip #1';
  expect(await push(id, 'put')).toBe('done');
  const stored = await (await fetch(`${demo.address}/blobs/${encodeURIComponent(id)}`)).blob();
  expect([stored.type, ...(await stored.bytes())]).toEqual(['video/mp4', ...clip]);
  expect(await push(id, 'delete')).toBe('done');
  // The service's complaint shows that the first delete really removed the file.
  expect(await push(id, 'delete')).toBe('InvalidArgument: file with provided id does not exist');
});

test.each<[BlobOperation, Fault, string]>([
  ['put', { status: 413 }, 'Failed to upload blob: 413 - Payload Too Large'],
  ['put', { isOffline: true }, 'Failed to upload blob: ConnectionError: '],
  ['put', { isNonsense: true }, 'Failed to upload blob: InvalidResponse: a web page came'],
  ['delete', { status: 403 }, 'InvalidStatus: 403 Forbidden'],
])('"%s" at a service with %j fails with: %s', async (operation, fault, message) => {
  demo.controls.spoil('/blobs', fault);
  expect(await push('refused', operation)).toContain(message);
});

// Times are minutes and seconds. An upload may take 49:00 but not 50:01, while a delete is given
// up by 00:31.
test.each([
  ['put', '49:00', 'done'],
  ['put', '50:01', 'Failed to upload blob: ConnectionError: no answer within'],
  ['delete', '00:31', 'ConnectionError: no answer within'],
] as const)('"%s" that takes %s minutes ends with: %s', async (operation, time, message) => {
  await page.route('**/blobs/slow', async (route) => {
    // The clock jumps while the request is held, so the page sees a long wait that takes no real
    // time.
    await page.clock.fastForward(time);
    // The page may have given up meanwhile.
    await route.continue().catch(() => {});
  });
  expect(await push('slow', operation)).toContain(message);
});
