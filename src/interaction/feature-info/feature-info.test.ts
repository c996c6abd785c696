/*
 * Drives whole taps through the real feature-info control, modes and alert dialog, while the map
 * adapter, the recordsets and the panel are stubs that remember what they were given. Most tests
 * go through createTaps, which turns a list of layers into a legend and matching helper data; a
 * tap then runs from the queries to the panel and the alert. The tests of time limits and of log
 * messages call readSources directly with bare recordsets.
 */
import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import { delay, from, NEVER, type Observable, of, Subject, throwError } from 'rxjs';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { createDataContext, featureOf, idsOf, pointAt } from '../../data/data.fixture';
import { EmptyGeometry, Feature } from '../../geo';
import { mapCrs } from '../../geo/crs.fixture';
import type { PlainObject } from '../../kernel/checks';
import { I18n } from '../../kernel/i18n';
import { Lifetime } from '../../kernel/lifetime';
import { nextTask } from '../../kernel/promises';
import { FeatureMetadata } from '../../map';
import { DatasetModel } from '../../model/sources/composed-sources';
import { monikerOf } from '../../model/sources/source-kit';
import type { DescriptionAsset, QueryOptions } from '../../services';
import { createDialogController } from '../../view/dialogs';
import type { ControlInputs } from '../control';
import { EventBasedFeatureReferenceFactory } from '../event-feature-reference';
import { connectModes, createModes } from '../modes/map-modes';
import { ModeModel } from '../modes/modes';
import { createFeatureInfo, type FeatureInfoResultsCollection } from '.';
import type { FeatureWithTypeMetadata } from './completion';
import { readSources } from './request';

const crs = mapCrs('EPSG:3857');
/**
 * The queries only have to carry this geometry along unchanged, so it needs no coordinates.
 */
const square = { type: 'Polygon', coordinates: [], crsCode: 'EPSG:3857' };
/**
 * The id doubles as the local name, so a test can choose a stream by source.id and expect the
 * moniker "{ns}" plus the same word.
 */
const wfsType = (localName: string, more = {}) => ({
  id: localName,
  type: 'wfsFeatureType',
  service: { type: 'wfsService', url: 'http://features' },
  typeName: { namespace: 'ns', localName },
  ...more,
});
const wmsLayer = {
  type: 'wmsLayer',
  service: { type: 'wmsService', url: 'http://maps' },
  layerName: 'roads',
};
/**
 * Has no id, so its legend entry is called "Layer". The key field "fid" comes back in the filter
 * that looks a feature up.
 */
const table = (name: string) => ({
  type: 'dbFeatureType',
  service: { type: 'db', connectionString: 'field.db' },
  tableName: name,
  primaryKeyFieldName: 'fid',
});

type Layer = readonly [source: PlainObject, helperData: PlainObject];
const aroundTap = { kind: 'wfs', polygonGeometryAroundPoint: square };

/** The whole way of a tap, between a map that has these layers and a panel that only remembers. */
async function createTaps(
  layers: readonly Layer[],
  answer: (query: DescriptionAsset) => Observable<Feature>,
) {
  // Filled when a recordset is created, not when it is read, so a test sees each query even if its
  // stream never answers.
  const queries: { description: DescriptionAsset; options: QueryOptions }[] = [];
  const creator = (description: DescriptionAsset, _factory: unknown, options: QueryOptions) => {
    queries.push({ description, options });
    return { getRecords: () => answer(description) };
  };
  const context = createDataContext(
    {},
    { extendedRecordsetFactoryPatterns: [{ pattern: ['type'], creator }] },
  );
  // Layer n becomes entry n with dataset n. The entry's name is what the alert later calls the
  // layer.
  const entries = layers.map(([source], index) => ({
    id: `entry${index}`,
    name: source.id ?? 'Layer',
    dataset: { id: `set${index}`, sources: [source] },
  }));
  const legend = context.workspace.activeLegendHandleMain;
  await legend.loadModel(await context.models.modelManager.getModel('legend', { id: 'legend', entries }));
  const helperData = await Promise.all(
    (await legend.getFlattenedLegendEntries()).map(async (entry, index) => {
      const clusterDataset = await entry.getDataset();
      const [source] = await clusterDataset.getSources();
      // The layer's own helper data is spread last, so a test can replace what the legend
      // supplied, as the "undescribed" layer does with its clusterDataset.
      return { source: source!, clusterDataset, currentDisplayCrs: crs, ...layers[index]![1] };
    }),
  );
  // Each tap is handed the same helperData objects, so a test may still change them after
  // createTaps has returned.
  const map = { getMapAdapter: async () => ({ getFeatureInfoHelperDataAtPoint: async () => helperData }) };
  const modes = await createModes({ modelManager: { getModelByAlias: async () => new ModeModel('map') } });
  const panel = {
    shown: [] as readonly FeatureWithTypeMetadata[],
    // The layout follows from the features held, so a panel that shows an empty list counts as
    // hidden.
    getLayout: () => (panel.shown.length > 0 ? 'halfscreen' : 'hidden'),
    featureAttributesController: {
      showPanel: async (features: readonly FeatureWithTypeMetadata[]) => {
        panel.shown = features;
      },
      hidePanel: async () => {
        panel.shown = [];
      },
    },
  };
  // Stays outside the document, which is enough for reading its text. Without an alert, the split
  // in namedInAlert finds no second part and gives undefined.
  const alerts = document.createElement('div');
  const shell = {
    dialogController: createDialogController(alerts, new Lifetime()),
    i18nControlsTranslator: new I18n({}),
    signOutController: { signOutStream: new Subject<void>() },
  };
  // The cast is needed because shell, map and modes are stubs with only the members that these
  // tests reach.
  const featureInfo = createFeatureInfo({ ...context, shell, map, modes } as unknown as ControlInputs, panel);
  connectModes({ modes, controls: [featureInfo], backButtonEventStream: NEVER, lifetime: context.lifetime });
  const heard: FeatureInfoResultsCollection[] = [];
  // What a listener returns matters, since one that returns true claims the results. The void
  // drops the new length that push would give back.
  featureInfo.featureInfoEventDispatcher.addEventListener(
    'featureInfoCompleted',
    (all) => void heard.push(all),
  );
  await nextTask();
  return {
    ...featureInfo,
    modes,
    panel,
    queries,
    heard,
    helperData,
    lifetime: context.lifetime,
    signOut: () => shell.signOutController.signOutStream.next(),
    /** The list of layers in the alert. */
    namedInAlert: () => alerts.textContent.split('these layers: ')[1]?.trim(),
    tap: () => featureInfo.tap({ feature: new Feature(pointAt(0)), position: pointAt(0) }),
    /** The ids in the panel, and the sub-mode. */
    state: async () => [
      idsOf(panel.shown.map(({ feature }) => feature)).join(),
      await (await modes.activeFeatureInfoSubmodeHandle.getModel())?.getName(),
    ],
  };
}

const oneFeature = () => of(featureOf('1'));

describe('the queries of a tap', () => {
  // Of the seven sources four get a result. The in-memory store and the two tables leave no entry
  // at all, not even a failed one, and wrapping a table in one or two queries does not change
  // that.
  it('ask feature services for what touches the square, and never ask what no row names', async () => {
    const blob = { type: 'blob', name: 'files', source: wfsType('b'), featureTypeMetadata: {} };
    const query = (source: PlainObject) => ({ type: 'query', source, filter: {} });
    const side = (name: string) => ({ id: name, source: query(query(wfsType(name))), joinAttribute: 'name' });
    const sources = [
      wfsType('a'),
      { type: 'inMemoryStore' },
      blob,
      query(table('c')),
      query(query(table('d'))),
      query(query(query(wfsType('e')))),
      query(query({ type: 'join', leftSource: side('f'), rightSource: side('g') })),
    ];
    const { tap, queries, heard } = await createTaps(
      sources.map((source) => [source, aroundTap]),
      oneFeature,
    );
    await tap();
    // Query wrappers leave no trace in a moniker: three of them around "e" still give "{ns}e". A
    // blob puts its own name in front, and a join lists both of its sides.
    expect(heard[0]!.map(({ moniker }) => moniker)).toEqual([
      '{ns}a',
      'files-{ns}b',
      '{ns}e',
      'join_joinSource_{ns}f_joinSource_{ns}g',
    ]);
    expect(queries.find(({ description }) => description.source?.id === 'a')).toMatchObject({
      description: { type: 'query', filter: { operator: 'intersects', operands: [{ value: square }] } },
      options: { crs, format: 'internal' },
    });
  });

  it.each([
    ['1', '1'],
    ['beside', 'beside,1'],
  ])('find the shape that was hit, once: %s', async (id, shown) => {
    // The query finds feature "1" in both cases. A hit feature with the same id is merged with it,
    // while "beside" is kept and comes first, which gives "beside,1".
    const layer: Layer = [wfsType('a'), { ...aroundTap, hitFeature: featureOf(id) }];
    const { tap, state } = await createTaps([layer], oneFeature);
    await tap();
    await expect.poll(state).toEqual([shown, 'featureInfoSelected']);
  });

  it('ask a map service for the pixel of the view, and name its features by their contents', async () => {
    const known = {
      kind: 'wms',
      boundingBox: [1, 2, 3, 4],
      layerNames: ['roads'],
      mapSize: { x: 360, y: 740 },
      maxFeatures: 25,
      screenCoordinates: { x: 0, y: 200 },
      style: { featureInfo: { format: 'text/xml' }, image: { format: 'image/png', styleName: 'night' } },
    };
    // The first feature has neither an id nor a geometry; the second has an id, which must survive
    // as it is.
    const { tap, queries, state } = await createTaps([[wmsLayer, known]], () =>
      of(new Feature(EmptyGeometry, { NAME: 'A1' }), featureOf('own')),
    );
    await tap();
    const corner = (...coordinates: number[]) => ({ type: 'Point', crs: 'EPSG:3857', coordinates });
    // The bounding box [1, 2, 3, 4] is split into its lower corner (1, 2) and its upper corner (3,
    // 4).
    const envelope = { lowerCorner: corner(1, 2), upperCorner: corner(3, 4) };
    const source = {
      type: 'query',
      source: { type: 'wmsLayer' },
      filter: { operands: [{ value: { envelope } }] },
    };
    const formats = { featureInfoFormat: 'text/xml', imageFormat: 'image/png' };
    // An array must match in length too, so this also proves that the tap made a single query.
    expect(queries).toMatchObject([
      {
        description: { type: 'wmsFeature', x: 0, y: 200, queryLayers: ['roads'], source },
        options: {
          wms: { ...formats, width: 360, height: 740, inputCrs: crs, maxFeatures: 25, styles: ['night'] },
        },
      },
    ]);
    // The id is a hash of exactly this text, so another order of keys, or one more field in the
    // serialized feature, would change it. Equal contents get equal ids.
    const contents =
      '{"id":null,"properties":{"NAME":"A1"},"geometry":null,"type":"Feature","crs":{"type":"name","properties":{"name":"EPSG:4326"}}}';
    expect((await state())[0]).toBe(`${bytesToHex(sha256(utf8ToBytes(contents)))},own`);
  });

  it('look the tapped feature up in its own table alone', async () => {
    const wrapped = { type: 'blob', name: 'files', source: table('a'), featureTypeMetadata: {} };
    const known = { kind: 'db', feature: featureOf('7') };
    const taps = await createTaps(
      [
        [wrapped, known],
        [table('b'), known],
      ],
      oneFeature,
    );
    // The feature belongs to the first layer, whose moniker is that of the blob and not of the
    // table inside it.
    const featureMoniker = await monikerOf(taps.helperData[0]!.source);
    // Both layers are told the same owner, so the second can see that the feature is not its own.
    for (const data of taps.helperData) Object.assign(data, { featureMoniker });
    await taps.tap();
    // One filter for two layers: the second table is not queried.
    expect(taps.queries.map(({ description }) => description.filter)).toMatchObject([
      { operator: 'propertyIsEqualTo', operands: [{ value: 'fid' }, { value: '7' }] },
    ]);
    // The layer that was passed over still has an entry, which counts as a success with no
    // features.
    expect(taps.heard[0]).toMatchObject([{ features: [{}] }, { features: [], success: true }]);
  });
});

describe('the answers to a tap', () => {
  it('show what the sound layers found, whichever step the others failed at', async () => {
    const unprepared = new Error('no metadata');
    const named = { featureTypeMetadata: { attributesMetadata: { height: { type: 'number' } } } };
    // Each layer takes another way. The first fails before any query and the third while it is
    // read. The fourth answers, but its dataset has no source from which attributes could be
    // learnt. The second and the fifth are sound, one with declared attributes and one without.
    const layers: Layer[] = [
      [wfsType('unprepared'), { kind: 'failed', error: unprepared }],
      [wfsType('named', named), aroundTap],
      [wfsType('refused'), aroundTap],
      [wfsType('undescribed'), { ...aroundTap, clusterDataset: new DatasetModel('', []) }],
      [wfsType('plain'), aroundTap],
    ];
    const { tap, heard, state, panel, namedInAlert } = await createTaps(layers, ({ source }) =>
      source!.id === 'refused' ? throwError(() => 'refused') : of(featureOf(source!.id!, { own: 1 })),
    );
    await tap();
    // Folds each result into one value: true for a success, otherwise the very error that was
    // raised.
    expect(heard[0]!.map(({ success, error }) => success || error)).toEqual([
      unprepared,
      true,
      'refused',
      true,
      true,
    ]);
    expect(await state()).toEqual(['named,plain', 'featureInfoSelected']);
    // The undescribed layer was a success for the listeners above, yet it is named here, since its
    // features could not be shown. Its dataset is not in the legend, hence the substitute name.
    expect(namedInAlert()).toBe('unprepared, refused, Unnamed layer');
    const attributes = panel.shown.map(({ featureTypeMetadata }) =>
      featureTypeMetadata.getAttributesMetadata(),
    );
    // Declared attributes win, as "height" shows although the feature has only "own". Where none
    // are declared, the feature's own properties are used.
    expect((await Promise.all(attributes)).map(Object.keys)).toEqual([['height'], ['own']]);
  });

  it.for([
    [0, 1],
    [1, 0],
  ])('end with those to the second of two quick taps, when they come as %j', async (order) => {
    const answers: Subject<Feature>[] = [];
    const { tap, state, heard } = await createTaps([[wfsType('a'), aroundTap]], () => {
      answers.push(new Subject());
      return answers.at(-1)!;
    });
    // Both taps are under way before either gets an answer. The wait lets them reach their
    // queries, so that answers[0] and answers[1] exist.
    const taps = [tap(), tap()];
    await nextTask();
    const states = [];
    for (const index of order) {
      // Passes on the feature and then the completion, so the source is finished and the tap need
      // not wait for a time limit.
      from([featureOf(`tap${index}`)]).subscribe(answers[index]);
      await taps[index];
      states.push((await state())[0]);
    }
    // The first tap's answer is never shown. If it comes first, the panel stays empty until the
    // second arrives; if it comes last, "tap1" stays.
    expect(states).toEqual([order[0] === 0 ? '' : 'tap1', 'tap1']);
    // Listeners hear of both taps, also of the one that was overtaken.
    expect(heard).toHaveLength(2);
  });

  it('leave nothing selected when nothing is found, a script claims them, or the user has gone elsewhere', async () => {
    let features = [featureOf('1')];
    // The variable is read anew for each query, so assigning to features changes what the next tap
    // finds.
    const taps = await createTaps([[wfsType('a'), aroundTap]], () => from(features));
    const { tap, state, modes, heard, featureInfoEventDispatcher } = taps;
    await tap();
    features = [];
    await tap();
    // An empty finding also clears what the tap before it had selected.
    expect(await state()).toEqual(['', 'none']);

    features = [featureOf('1')];
    const claim = () => true;
    featureInfoEventDispatcher.addEventListener('featureInfoCompleted', claim);
    await tap();
    expect(await state()).toEqual(['', 'none']);
    featureInfoEventDispatcher.removeEventListener('featureInfoCompleted', claim);

    // The mode changes while the tap is still running. Its results are the fourth that listeners
    // hear, after two plain taps and the claimed one, but they must not open the panel.
    await Promise.all([tap(), modes.mapModeController.setMode('sideBar')]);
    expect([await state(), heard.length]).toEqual([['', 'none'], 4]);
    await tap();
    // In another mode a tap does not even start, so the count stays at four.
    expect(heard).toHaveLength(4);

    await modes.mapModeController.setMode('featureInfo');
    // Lets the change of mode take effect before the next tap.
    await nextTask();
    await tap();
    expect(await state()).toEqual(['1', 'featureInfoSelected']);
    await modes.mapModeController.setMode('sideBar');
    expect((await state())[1]).toBe('none');
  });
});

describe('layers that fail', () => {
  // Raises its error anew for each subscriber, so one constant can serve many taps.
  const refusal = throwError(() => 'refused');

  it('are named whenever nothing was found, and beside a finding only once', async () => {
    // Finding nothing means completing without a value, which is an answer; only an error makes a
    // layer a failing one.
    const [some, none] = [oneFeature(), from<Feature[]>([])];
    let answers: Record<string, Observable<Feature>> = {};
    const { tap, namedInAlert } = await createTaps(
      ['local', 'remote'].map((name) => [wfsType(name), aroundTap]),
      ({ source }) => answers[source!.id!]!,
    );
    // Each row holds the answer of "local", that of "remote", and the names expected. In row three
    // the failure is already known and something was found, so no alert is left. Rows four and
    // five name it each time, because nothing was found. In row seven both layers answer, which
    // clears the memory, so row eight names "remote" again.
    const steps = [
      [none, none, undefined],
      [some, refusal, 'remote'],
      [some, refusal, undefined],
      [none, refusal, 'remote'],
      [none, refusal, 'remote'],
      [refusal, refusal, 'local, remote'],
      [some, some, undefined],
      [some, refusal, 'remote'],
    ] as const;
    const named = [];
    for (const [local, remote] of steps) {
      answers = { local, remote };
      await tap();
      named.push(namedInAlert());
    }
    expect(named).toEqual(steps.map((step) => step[2]));
  });

  it("are logged without the key in their service's address", async () => {
    const warn = vi.spyOn(console, 'warn');
    // Restores the console even when an expectation fails, so that later tests do not run with the
    // spy.
    onTestFinished(() => warn.mockRestore());
    const source = { moniker: '{http://maps?key=secret}roads', recordset: { getRecords: () => refusal } };
    await readSources([source as never], new Lifetime());
    // The message is the second argument of the call. The moniker loses everything from the
    // question mark to the closing brace.
    expect(warn.mock.lastCall?.[1]).toBe('"{http://maps}roads" gives no feature information');
  });

  it('are not named to whoever comes after a sign-out', async () => {
    const answer = new Subject<Feature>();
    const { tap, signOut, namedInAlert } = await createTaps([[wfsType('a'), aroundTap]], () => answer);
    void tap();
    // The query starts only after several asynchronous steps, and signing out before it would
    // prove nothing about a running one.
    await vi.waitUntil(() => answer.observed);
    signOut();
    expect(answer.observed).toBe(false);

    // A subject that has failed passes its error to later subscribers at once, so the next tap
    // fails without delay. The tap from before the sign-out has let go of it and hears nothing.
    answer.error(new Error('No network'));
    await tap();
    expect(namedInAlert()).toBe('a');
    signOut();
    expect(namedInAlert()).toBeUndefined();
  });

  it('are named as text, a few at most, and only while their map is in front', async () => {
    const { tap, namedInAlert, modes, lifetime } = await createTaps(
      ['<b>', ...'bcdef'].map((name) => [wfsType(name), aroundTap]),
      () => refusal,
    );
    await tap();
    // Six layers fail and four names fit, hence "+2". Were "<b>" not escaped, it would become an
    // element and be missing from the text.
    expect(namedInAlert()).toBe('<b>, b, c, d (+2)');
    await modes.mapModeController.setMode('sideBar');
    expect(namedInAlert()).toBeUndefined();

    await modes.mapModeController.setMode('featureInfo');
    await nextTask();
    await tap();
    expect(namedInAlert()).toBeDefined();
    // Here the map ends while its mode is still in front, so the alert must go with the lifetime
    // and not only with the mode.
    lifetime.end();
    expect(namedInAlert()).toBeUndefined();
  });
});

describe('slow sources', () => {
  // The delay begins at subscription, so these streams can be built with the table, before the
  // fake timers are in place.
  const found = (seconds: number) => of(featureOf('1')).pipe(delay(seconds * 1000));
  const nothing = from<Feature[]>([]);

  // A row holds its title, the streams, the second at which reading ends, and each stream's
  // success. A finding at 2 gives the silent rest until 2 + 5 = 7. Answers at 1 and 5 extend the
  // wait to 6 and then to 10, which lets the one at 9 in. With nothing found and two layers
  // pending, the 5 seconds do not apply, so the finding at 8 is still awaited. After a finding at
  // 28 the limit of 30 comes before 33.
  it.for([
    ['one alone gets 30 seconds', [NEVER], 30, [false]],
    ['the last one gets 5 seconds more', [found(2), NEVER], 7, [true, false]],
    ['also when the others found nothing', [nothing, NEVER], 5, [true, false]],
    [
      'several layers of one silent server hold up no finding',
      [NEVER, found(2), NEVER],
      7,
      [false, true, false],
    ],
    ['each answer gives the rest more time', [found(1), found(5), found(9)], 9, [true, true, true]],
    [
      'several are waited for while there is nothing to show',
      [nothing, found(8), found(9)],
      9,
      [true, true, true],
    ],
    ['but never for more than 30 seconds', [found(28), NEVER], 30, [true, false]],
  ] as const)('%s', async ([, streams, seconds, successes]) => {
    // Replaces the clock of Date as well, so the seconds measured below are simulated and the test
    // itself takes hardly any time.
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const start = Date.now();
    const sources = streams.map(
      (stream) => ({ moniker: 'm', recordset: { getRecords: () => stream } }) as never,
    );
    // The time is taken at the moment the reading ends, since running the remaining timers may
    // move the clock further.
    const reading = readSources(sources, new Lifetime()).then((results) => [
      (Date.now() - start) / 1000,
      results.map(({ success }) => success),
    ]);
    await vi.runAllTimersAsync();
    expect(await reading).toEqual([seconds, successes]);
  });

  it('are no longer read once their map has ended', () => {
    const [lifetime, stream] = [new Lifetime(), new Subject<Feature>()];
    // Not awaited, because the stream never answers. The subscription is made within the call
    // itself, so it can be checked on the next line.
    readSources([{ recordset: { getRecords: () => stream } } as never], lifetime);
    expect(stream.observed).toBe(true);
    lifetime.end();
    expect(stream.observed).toBe(false);
  });
});

it('names the feature of an event, and none for the bare map', () => {
  const event = { feature: featureOf('7'), position: pointAt(0) };
  const { create } = EventBasedFeatureReferenceFactory;
  // The id joins the feature class in braces and the feature's own id. Taking create off its
  // object is fine, as it does not use this.
  expect(create({ ...event, metadata: new FeatureMetadata('roads') }).getId()).toBe('{roads}7');
  expect(() => create(event)).toThrow('InvalidArgument: metadata must be provided');
});
