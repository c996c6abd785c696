/*
 * Tests the events for feature information, selection and feature classes on real dispatchers. The
 * converter used here answers feature ids in place of GeoJSON, so expectations are short strings,
 * and the id "odd" makes it fail. Default listeners answer a known word, "panel" or "default",
 * which shows whether a script has claimed the event. Callbacks and errbacks mostly write to one
 * common list, in which `success` tells them apart.
 */
import { afterEach, describe, expect, test, vi } from 'vitest';
import { FeatureReference } from '../../data';
import { createDataContext, featureOf } from '../../data/data.fixture';
import type { Feature } from '../../geo';
import type { FeatureInfoResultsCollection } from '../../interaction/feature-info';
import { EventDispatcher } from '../../kernel/events';
import { createMapGestures, type FeatureEvent } from '../../map';
import { captureLog } from '../../search/search.fixture';
import type { ApiFeature } from '../contract/geojson';
import { answerOf } from '../refusals.fixture';
import { createDynamicFeatureEventsApi } from './dynamic-events';
import { createEventsApi } from './events';

afterEach(() => vi.restoreAllMocks());

/**
 * One odd feature fails the whole list, as the promise rejects for all of them.
 */
async function toGeoJson(features: readonly Feature[]) {
  if (features.some((feature) => feature.getId() === 'odd')) throw new Error('No such CRS');
  return features.map((feature) => feature.getId() as unknown as ApiFeature);
}

function createEvents() {
  const { data, lifetime } = createDataContext();
  const featureInfoEventDispatcher = new EventDispatcher<{
    featureInfoCompleted: FeatureInfoResultsCollection;
  }>();
  // Its answer comes back from `fireEvent` when no script has claimed the event, which is how
  // `tap` knows about the panel.
  featureInfoEventDispatcher.setDefaultEventListener('featureInfoCompleted', () => 'panel');
  const filterFeaturesByReferences = async (references: FeatureReference[]) =>
    references.map((reference) => featureOf(reference.getFeatureId()));
  const map = { getContext: async () => ({ featuresProvider: { filterFeaturesByReferences } }) } as never;
  const { featureInfo, feature } = createEventsApi(
    { data, map, lifetime },
    { featureInfoEventDispatcher },
    toGeoJson,
  );
  /** Each source finds the feature of that id, or fails so. Answers whether the panel opens. */
  const tap = async (...outcomes: (string | Error)[]) => {
    // The position gives the name: `tap('a', new Error('Refused'))` makes source0 succeed with one
    // feature and source1 fail with none.
    const results = outcomes.map((outcome, index) => ({
      moniker: `source${index}`,
      dataset: {} as never,
      ...(outcome instanceof Error
        ? { success: false, error: outcome, features: [] }
        : { success: true, features: [featureOf(outcome)] }),
    }));
    return (await featureInfoEventDispatcher.fireEvent('featureInfoCompleted', results)) === 'panel';
  };
  const heard: Record<string, unknown>[] = [];
  // The `void` matters: `push` answers the new length, a truthy number that would claim the event
  // and keep the panel closed.
  const hear = (answer: object) => void heard.push({ ...answer });
  return { ...featureInfo, ...feature, tap, heard, hear, lifetime, selection: data.selectedFeaturesHandle };
}

describe('feature information', () => {
  test('tells each source, with one id for each tap and registration', async () => {
    const { completed, tap, heard, hear } = createEvents();
    const token = completed.register(hear, hear);
    await tap('a', new Error('Refused'), 'odd', 'd');
    const datasetId = heard[0]!.datasetId;
    // Sorted by id, since a failed source is told at once while the others wait for their
    // conversion. The `datasetId` is taken from the first answer, so the comparison also proves
    // that all four share it.
    expect(heard.toSorted((a, b) => String(a.id).localeCompare(String(b.id)))).toEqual([
      { id: 'source0', isFinal: false, datasetId, features: ['a'], success: true },
      { id: 'source1', isFinal: false, datasetId, message: 'Refused', success: false },
      { id: 'source2', isFinal: false, datasetId, message: 'No such CRS', success: false },
      { id: 'source3', isFinal: true, datasetId, features: ['d'], success: true },
    ]);

    completed.register(hear);
    await tap('a');
    completed.unregister(token);
    await tap('a');
    await tap();
    // The first tap gives 4 answers under one id. The second reaches two registrations, each with
    // its own id, and the third only the remaining one; a tap without sources tells nothing. That
    // makes 1 + 2 + 1 = 4 ids and 4 + 2 + 1 = 7 answers.
    expect(new Set(heard.map((answer) => answer.datasetId)).size).toBe(4);
    expect(heard).toHaveLength(7);
  });

  test('tells all sources at once, or a line for each when one has failed', async () => {
    const { allCompleted, tap, heard, hear } = createEvents();
    allCompleted.register(hear, hear);
    await tap();
    await tap('a', 'b');
    await tap('a', new Error('Refused'), 'c');
    await tap('odd');
    const datasets = [
      { id: 'source0', features: ['a'] },
      { id: 'source1', features: ['b'] },
    ];
    // No source at all counts as success with an empty list. In the third tap only the middle
    // source failed, so its line stands between two empty ones. In the last, the source succeeded
    // but the conversion did not, which gives the bare message.
    expect(heard).toEqual([
      { datasets: [], success: true },
      { datasets, success: true },
      { message: '\nError: Refused\n', success: false },
      { message: 'No such CRS', success: false },
    ]);
  });

  // The last column says whether the panel opens. Only the last source's answer counts, so true
  // for an earlier one leaves the panel open, as does a callback that fails.
  test.each<[string, (answer: { isFinal: boolean }) => unknown, boolean]>([
    ['true for the last source', ({ isFinal }) => isFinal, false],
    ['true for an earlier one', ({ isFinal }) => !isFinal, true],
    ['a promise of true', async () => true, false],
    ['a promise that fails', () => Promise.reject(new Error('Oops')), true],
  ])('an answer of %s decides about the panel', async (_, callback, isPanelOpened) => {
    captureLog();
    const { completed, tap } = createEvents();
    completed.register(callback, callback);
    // The second tap ends with a failed source, so there the errback's answer decides.
    expect([await tap('a', 'b'), await tap('a', new Error('Refused'))]).toEqual([
      isPanelOpened,
      isPanelOpened,
    ]);
  });

  test('is not told once its map is closed, even when it was on its way', async () => {
    const { completed, tap, heard, hear, lifetime } = createEvents();
    completed.register(hear, hear);
    // Not awaited, so that the map closes while the conversion is still under way. The tap on "b"
    // comes after the closing.
    const tapped = tap('a');
    lifetime.end();
    await Promise.all([tapped, tap('b')]);
    expect(heard).toEqual([]);
  });
});

test('changes of the selection are told, and wait for no script', async () => {
  const { selected, unselected, selection, heard, hear } = createEvents();
  const references = (...ids: string[]) => ids.map((id) => new FeatureReference(id, '{}towns'));
  // It never settles. If the selection waited for its listeners' scripts, the first `add` below
  // would hang.
  selected.register(() => new Promise(() => {}));
  selected.register(hear, hear);
  unselected.register(({ features }) => hear({ gone: features }));
  await selection.add(references('a', 'b'));
  // "a" is already selected, so this brings no event, and three answers are expected from four
  // changes.
  await selection.add(references('a'));
  await selection.clear();
  await selection.add(references('odd'));
  // The answers come after the selection's own promises have settled, so the test has to poll for
  // them.
  await expect.poll(() => heard).toHaveLength(3);
  expect(heard).toEqual([
    { features: ['a', 'b'], success: true },
    { gone: ['a', 'b'] },
    { message: 'No such CRS', success: false },
  ]);
});

describe('handlers of a feature class', () => {
  const featureClassId = '{https://example.com/world}towns';

  function createHandlers() {
    const gestures = createMapGestures();
    gestures.eventDispatcherManager.setDefaultDispatcherMap({ '*': { tap: () => 'default' } });
    const { lifetime } = createDataContext();
    const tap = (id = 'a') =>
      gestures.eventDispatcherManager
        .getDispatcherForGroup(featureClassId)
        .fireEvent('tap', { feature: featureOf(id) } as FeatureEvent);
    return { ...createDynamicFeatureEventsApi({ gestures, lifetime }, toGeoJson), tap };
  }

  test('are one for each type, and go only by the same function', async () => {
    const { register, unregister, tap } = createHandlers();
    const handler = vi.fn(() => true);
    // `hold` is no function and is ignored; the registration succeeds with `tap` alone.
    const config = { featureClassId, tap: handler, hold: 5 };
    // Its `tap` is another function under the same key, so it can neither be added nor take the
    // first one away.
    const other = { featureClassId, tap() {} };
    expect(await answerOf(register, config)).toBeUndefined();
    expect(await answerOf(register, other)).toMatchObject({
      message: 'InvalidArgument: Handler for the event type has already been registered',
    });
    expect(await answerOf(unregister, other)).toMatchObject({
      message: 'InvalidArgument: The handler is different that the one provided during registration',
    });
    // The handler answered true and thereby claimed the event, so the default did not run.
    expect(await tap()).toBeUndefined();
    await answerOf(unregister, config);
    expect(await tap()).toBe('default');
    expect(handler).toHaveBeenCalledExactlyOnceWith('a');
  });

  test('that fail are logged and claim nothing; a callback that fails reaches the errback', async () => {
    const readLog = captureLog();
    const { register, tap } = createHandlers();
    const fail = () => Promise.reject(new Error('Oops'));
    // The same failing function serves as handler and as callback. The handler is registered
    // before the callback fails and stays so, as the log of the next tap shows.
    const told = await new Promise((resolve) => register({ featureClassId, tap: fail }, fail, resolve));
    expect(told).toEqual({ message: 'Oops', success: false });
    expect([await tap(), await tap('odd')]).toEqual(['default', 'default']);
    expect(readLog()).toMatch(/Event handler execution has failed: Oops\n.*has failed: No such CRS$/);
  });
});
