/*
 * Checks custom search sources through the script API, from adding one to reading its hits. Each
 * test makes its own source over a fresh context and compares either the answers to scripts or the
 * hits and the log. The first group covers the order and refusal of operations on a source; the
 * second covers what a search function may answer, how it may fail and when it is no longer waited
 * for.
 */
import { lastValueFrom, toArray } from 'rxjs';
import { afterEach, describe, expect, test, vi } from 'vitest';
import type { Point } from '../../geo';
import { mapCrs } from '../../geo/crs.fixture';
import { findHits } from '../../search/bar/hits';
import { captureLog, createSearchContext } from '../../search/search.fixture';
import type { CustomSearchFunction, SearchOperation } from '../contract/search';
import { answerOf } from '../refusals.fixture';
import { createSearchApi } from '.';

afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
});

async function createSource(customSearchHandler: unknown = () => () => {}, customSearchCrs?: string | null) {
  const context = createSearchContext();
  const workspace = {
    currentCrsProvider: { getCurrentDisplayCrs: async () => mapCrs('EPSG:4326') },
  } as never;
  const { source, handle } = createSearchApi({ ...context, workspace });
  const config = { displayName: 'Wells', customSearchHandler, customSearchCrs };
  const { sourceId } = await answerOf<{ sourceId: string }>(source.addCustomSource, config);
  const bar = context.search.activeSearchHandleMain;
  const register = (handleId = 'ui') => answerOf(handle.registerSource, sourceId, handleId);
  const unregister = (handleId = 'ui') => answerOf(handle.unregisterSource, sourceId, handleId);
  const remove = () => answerOf(source.remove, sourceId);
  // Registers the source in 'ui' and searches through the one searchable found there. The hits
  // come back as an observable of one array, so a test can switch the timers before it subscribes.
  async function prepareSearch() {
    await register();
    const [searchable] = await bar.getSearchables();
    return findHits(searchable!, ' Deep ', context.data.searchRecordsetProvider).pipe(toArray());
  }
  return { sourceId, bar, register, unregister, remove, prepareSearch, lifetime: context.lifetime };
}

describe('a source', () => {
  test('takes operations in their order, and names what is wrong', async () => {
    const { sourceId, bar, register, unregister, remove } = await createSource();
    // All eight start without waiting for one another, so the answers show that they ran in the
    // order of the calls.
    const answers = await Promise.all([
      register(),
      register(),
      register('constructor'),
      unregister('api'),
      register('api'),
      remove(),
      remove(),
      register(),
    ]);
    // The second registration fails because the first is complete by then. 'constructor' is
    // refused although plain objects inherit it, since only own members count as handles. The
    // first removal also clears 'ui' and 'api', so the last two calls find no source.
    expect(answers.map(({ message }) => message)).toEqual([
      undefined,
      `Error while registering source: Error: InvalidOperation: source ${sourceId} is already registered in ui`,
      "Error while registering source: Error: InvalidArgument: handle with provided searchHandleId doesn't exits",
      `Error while unregistering source: Error: InvalidOperation: source ${sourceId} isn't registered in api`,
      undefined,
      undefined,
      "Error while removing search source: InvalidArgument: the source with the provided sourceId doesn't exits",
      "Error while registering source: Error: InvalidArgument: source with provided sourceId doesn't exits",
    ]);
    expect(await bar.getSearchables()).toEqual([]);
  });

  test('can be unregistered while the user switches it', async () => {
    const { bar, register, unregister } = await createSource();
    await register();
    // Not awaited, so that the unregistering meets a switch still under way.
    const switched = bar.disableSearchable((await bar.getSearchables())[0]!);
    expect(await unregister()).toEqual({ success: true });
    await switched;
    expect(await bar.getSearchables()).toEqual([]);
  });
});

describe('a search function', () => {
  const well = (coordinates: number[]) => ({
    type: 'Feature' as const,
    properties: { name: 'Well' },
    geometry: { type: 'Point' as const, coordinates },
  });

  // Each row gives the same point, 10° east and 50° north. EPSG:4326 puts latitude first, CRS:84
  // longitude first, and EPSG:3857 counts metres: 10 × 111319.491 is 1113194.91. A null code takes
  // the display CRS, here EPSG:4326.
  test.each([
    [null, [50, 10]],
    ['EPSG:4326', [50, 10]],
    ['CRS:84', [10, 50]],
    ['EPSG:3857', [1113194.91, 6446275.84]],
  ])('gets the text, and its first answer is read in the axis order of %s', async (crs, coordinates) => {
    const search = vi.fn<CustomSearchFunction>(() => (callback, errback) => {
      callback({ results: [well(coordinates)] });
      // Has no effect, as the callback has already settled the promise.
      errback('too late');
    });
    const hits = await lastValueFrom(await (await createSource(search, crs)).prepareSearch());
    expect(hits.map(({ feature }) => (feature.getGeometry() as Point).getCoords())).toEqual([
      [expect.closeTo(10), expect.closeTo(50)],
    ]);
    expect(search).toHaveBeenCalledExactlyOnceWith(' Deep ');
  });

  const answering = (answer: unknown) => () => (callback: (answer: unknown) => void) => callback(answer);

  test.each([undefined, {}, { results: [] }])('that answers %j has found nothing', async (answer) => {
    expect(await lastValueFrom(await (await createSource(answering(answer))).prepareSearch())).toEqual([]);
  });

  // In order: the function throws, returns no function, has its operation call errback, or has it
  // reject; then the results are a single feature instead of a list, and a list with a bare
  // geometry in it.
  test.each<[string, unknown]>([
    ['JSON', () => JSON.parse('')],
    ['must return a function', () => []],
    ['Refused', () => (_: unknown, errback: (reason: string) => void) => errback('Refused')],
    ['Broken', () => () => Promise.reject(new Error('Broken'))],
    ['list of GeoJSON features', answering({ results: well([0, 0]) })],
    ['list of GeoJSON features', answering({ results: [well([0, 0]).geometry] })],
  ])('that fails is logged: %s (%#)', async (reason, search) => {
    const readLog = captureLog();
    await expect(lastValueFrom(await (await createSource(search)).prepareSearch())).rejects.toThrow(reason);
    expect(readLog()).toContain(reason);
  });

  test.each(['its reader waits', 'it is overtaken', 'its map is closed'])(
    'that is silent for a minute is logged only while it is wanted: %s',
    async (course) => {
      const readLog = captureLog();
      const operation = vi.fn<SearchOperation>();
      const { prepareSearch, lifetime } = await createSource(() => operation);
      const hits = await prepareSearch();
      // Switched on only after the source is registered, so the set-up runs on real timers and the
      // waiting on fake ones.
      vi.useFakeTimers();
      // The empty handler keeps RxJS from reporting the expected timeout as an unhandled error.
      const reading = hits.subscribe({ error() {} });
      // The operation starts from a timer, so the test waits for its call; otherwise the search
      // could be ended before it ran.
      await vi.waitUntil(() => operation.mock.calls.length > 0);
      if (course === 'it is overtaken') reading.unsubscribe();
      if (course === 'its map is closed') lifetime.end();
      // As long as the limit in waitForResults, so an operation that is still wanted times out
      // here.
      await vi.advanceTimersByTimeAsync(60_000);
      expect(readLog().includes('timeout')).toBe(course === 'its reader waits');
    },
  );
});
