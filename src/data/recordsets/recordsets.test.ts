/*
 * Exercises the reading side of the data layer with mocked query clients. The first group builds a
 * RemoteRecordset by hand and holds pages back with deferred promises, so that the moment of each
 * request can be checked. The second goes through the recordset manager of a data context, where a
 * description is matched to a creator and merges, nested queries and searches are taken apart.
 * There the mocked clients record what they are asked, or answer by the id of the source, and the
 * tests compare that with the features, failures and options that come out.
 */
import { lastValueFrom, toArray } from 'rxjs';
import { describe, expect, it, vi } from 'vitest';
import { mapCrs } from '../../geo/crs.fixture';
import { createDeferred } from '../../kernel/promises';
import type { FilterAsset } from '../../model/filters/filter-tree';
import { QueryFsdModel } from '../../model/sources/composed-sources';
import type { FeatureSourceModel } from '../../model/sources/source-kit';
import type { DescriptionAsset, Download, QueryClient, ResultPage } from '../../services';
import { FeatureChunk } from '../changes/feature-chunk';
import { createDataContext, featureOf, idsOf, pointAt, readAll } from '../data.fixture';
import { createChangeEmitterProvider } from './change-emitters';
import { described } from './patterns';
import type { SourceFailure } from './recordset';
import { emptyRecordset } from './recordset-manager';
import { RecordsetByFilterFactory } from './recordset-providers';
import { RemoteRecordset, RemoteRecordsetCreator } from './remote-recordset';

/**
 * A page that isn't final makes the recordset ask again, even when it has no features.
 */
const page = (final: boolean, ...ids: string[]): ResultPage => ({
  final,
  results: ids.map((id) => featureOf(id)),
});
/**
 * A conjunction without operands, for the tests that need a filter but don't look into it.
 */
const filter: FilterAsset = { operator: 'and', operands: [] };

describe('RemoteRecordset', () => {
  it('asks for nothing until it is observed, then for one page after the other, and anew each time', async () => {
    const second = createDeferred<ResultPage>();
    // The two queued answers below are used up first, so this final page answers the third call
    // and all later ones.
    const download = vi.fn<Download>(async () => page(true, 'c'));
    download.mockResolvedValueOnce(page(false, 'a', 'b')).mockReturnValueOnce(second.promise);
    const recordset = new RemoteRecordset({ type: 'query' }, Promise.resolve(download));
    // The stream is dropped without a subscriber. The turn awaited next would let a download that
    // had started too early show up.
    recordset.getRecords();
    await Promise.resolve();
    expect(download).not.toHaveBeenCalled();

    const features = readAll(recordset);
    // The count reaches 2 while the second answer is still held back, so the first page has been
    // read by then and the third request must wait.
    await expect.poll(() => download.mock.calls.length).toBe(2);
    // Empty but not final: the loop goes on to a third call, which brings c and ends the stream.
    second.resolve(page(false));
    expect(idsOf(await features)).toEqual(['a', 'b', 'c']);
    // A second observation starts again at its own first page. The queued answers are gone, so it
    // gets c alone.
    expect(idsOf(await readAll(recordset))).toEqual(['c']);
  });

  it('breaks its request off when the reader goes, and asks for no more', async () => {
    const answer = createDeferred<ResultPage>();
    const download = vi.fn<Download>(() => answer.promise);
    const reading = new RemoteRecordset({ type: 'query' }, download).getRecords().subscribe();
    await expect.poll(() => download.mock.calls.length).toBe(1);
    reading.unsubscribe();
    // The signal handed to the download is the one that unsubscribing aborts.
    expect(download.mock.calls[0]![0]?.aborted).toBe(true);
    // The late page isn't final, so nothing but the aborted signal keeps the loop from a second
    // call.
    answer.resolve(page(false, 'a'));
    await answer.promise;
    expect(download).toHaveBeenCalledOnce();
  });

  it('fails with its client’s preparation or with a page', async () => {
    // Here the promise of the download itself rejects, before any page is asked for; below, the
    // download arrives and its first call rejects. Both reach the reader as the error of the
    // stream.
    await expect(
      readAll(new RemoteRecordset({ type: 'query' }, Promise.reject(new Error('no way')))),
    ).rejects.toThrow('no way');
    await expect(
      readAll(new RemoteRecordset({ type: 'query' }, () => Promise.reject(new Error('lost')))),
    ).rejects.toThrow('lost');
  });

  it('passes on the changes of a file, however its description reaches it', async () => {
    const provider = createChangeEmitterProvider();
    const file = { id: 'file', type: 'geoJsonFile', service: { type: 'geoJsonFileService' } };
    // The file sits two levels down, in a query that is the second source of a merge, and its
    // emitter must still be found.
    const merge = { type: 'merge', sources: [{ type: 'wfsFeatureType' }, { type: 'query', source: file }] };
    const handler = vi.fn();
    const recordset = new RemoteRecordset(
      { type: 'query' },
      async () => page(true),
      provider.getChangeEmitters(merge),
    );
    recordset.on('change', handler);
    // A copy of the description must lead to the same emitter, so the lookup can't rest on object
    // identity.
    const [emitter] = provider.getChangeEmitters({ ...file });
    await emitter!.notifyUpdate(['a'], 'why');
    recordset.off('change', handler);
    // Sent after the handler was taken off, so the single call expected below is the update.
    await emitter!.notifyDelete(['a']);
    expect(handler.mock.calls).toEqual([['change', { type: 'update', items: ['a'], context: 'why' }]]);
  });
});

describe('the recordsets of descriptions', () => {
  const store = (name: string) => ({ id: name, type: 'inMemoryStore', name });
  const query = (name: string) => ({ type: 'query', source: store(name), filter });
  const merge = (...sources: DescriptionAsset[]) => ({ type: 'merge', sources });
  const asModel = (asset: DescriptionAsset) => ({ toAsset: async () => asset });
  // Builds a data context in which the given client answers queries on stores in memory, so a test
  // decides by the source id what each query yields.
  const readBy = (client: QueryClient) =>
    createDataContext(
      {},
      {
        extendedRecordsetFactoryPatterns: [
          { pattern: described(['query', 'inMemoryStore']), creator: RemoteRecordsetCreator(client) },
        ],
      },
    );

  it('shows a store in memory as it has been edited, and nothing of what no row reads', async () => {
    const { data, describe } = createDataContext();
    const drawing = await describe(store('drawing'));
    const handle = await data.changeHandleTransitorySetManager.getItem(drawing);
    // Both features exist only as edits of the change handle. The first is moved to 3 and the
    // second deleted, which leaves the updated one as the whole result.
    const [kept, dropped] = [1, 2].map(
      (east) => handle.createFeature(new FeatureChunk(pointAt(east))).getId()!,
    );
    const updated = handle.updateFeature(kept!, new FeatureChunk(pointAt(3)));
    handle.deleteFeature(dropped!);
    const recordset = await new RecordsetByFilterFactory(drawing, data.recordsetManager).create(filter);
    expect(await readAll(recordset)).toEqual([updated]);
    // A store can't filter, so it shows nothing through further queries.
    const around = (source: FeatureSourceModel) => new QueryFsdModel(source, filter);
    // Two queries around the store, and three in the loop below; the bare store is tried as well.
    // Each must give the shared empty recordset itself, not just one without features.
    const twice = around(around(drawing));
    for (const source of [drawing, twice, around(twice)]) {
      expect(await data.recordsetManager.getRecordset(source)).toBe(emptyRecordset);
    }
  });

  // The attribute name tells the filters apart; the literal is the same in each.
  const equals = (value: string): FilterAsset => ({
    operator: 'propertyIsEqualTo',
    operands: [
      { operator: 'valueReference', value },
      { operator: 'literal', value: 'x' },
    ],
  });
  const both = (own: string, inner: FilterAsset) =>
    ({ operator: 'and', operands: [equals(own), inner] }) as const;
  // Names run from the outermost query to the innermost, and an empty one makes a query without a
  // filter. So view, a, b becomes view and (a and b), while view, '', b becomes view and b, with
  // no empty operand left behind.
  it.each([
    [['view', 'a'], both('view', equals('a'))],
    [['view', 'a', 'b'], both('view', both('a', equals('b')))],
    [['view', 'a', 'b', 'c'], both('view', both('a', both('b', equals('c'))))],
    [['view', '', 'b'], both('view', equals('b'))],
    [['view', 'a', ''], both('view', equals('a'))],
    [['view', '', ''], equals('view')],
  ])('reads a type under all filters of the queries %j', async (names, sent) => {
    const wfsClient = vi.fn<QueryClient>(() => async () => page(true));
    const { data, services } = createDataContext({}, { replacedServices: { wfsClient } });
    const type = { type: 'wfsFeatureType', service: { type: 'wfsService' } };
    // A blob around the type must vanish on the way: the query that is sent names the type itself
    // as its source in both rounds.
    for (const innermost of [type, { type: 'blob', source: type }]) {
      // Folding from the right wraps the last name around the type first, which leaves view
      // outermost.
      const asked = names.reduceRight<DescriptionAsset>(
        (source, name) => ({ type: 'query', source, filter: name ? equals(name) : undefined }),
        innermost,
      );
      await data.recordsetManager.getRecordset(asModel(asked));
      const query = await services.prepareQuery(wfsClient.mock.lastCall![0], mapCrs('EPSG:3857'));
      expect(query).toEqual({ type: 'query', source: type, filter: sent });
    }
    // One call for each innermost source, however many queries were nested around it.
    expect(wfsClient).toHaveBeenCalledTimes(2);
  });

  it('merges sources as they arrive; one that fails costs its own features, and is named', async () => {
    const slow = createDeferred<ResultPage>();
    const { data } = readBy(({ source }) => {
      // The sources fail at different moments: refused throws when its client is called, down only
      // when a page is asked for.
      if (source?.id === 'refused') throw new Error('refused');
      if (source?.id === 'slow') return () => slow.promise;
      return async () => (source?.id === 'quick' ? page(true, 'q') : Promise.reject(new Error('down')));
    });
    const all = merge(query('slow'), query('refused'), merge(query('down')), query('quick'));
    const recordset = await data.recordsetManager.getRecordset(asModel(all));
    const failures: SourceFailure[] = [];
    const features = lastValueFrom(recordset.getRecords((failure) => failures.push(failure)).pipe(toArray()));
    // Both failures are heard while slow is still held back, so neither waits for the other
    // sources. The one inside the inner merge is named by its own query.
    await expect.poll(() => failures.length).toBe(2);
    slow.resolve(page(true, 's'));
    // Arrival decides the order: q comes first although slow is listed before quick.
    expect(idsOf(await features)).toEqual(['q', 's']);
    expect(failures.map(({ description }) => description.source?.id).sort()).toEqual(['down', 'refused']);

    const read = async (asset: DescriptionAsset) =>
      readAll(await data.recordsetManager.getRecordset(asModel(asset)));
    // With no source left the stream fails. A merge of no sources, below, has nothing that failed
    // and simply completes empty.
    await expect(read(merge(query('refused'), query('down')))).rejects.toThrow('down');
    expect(await read(merge())).toEqual([]);
  });

  it('gives each layer one client id, and each member of a merge its own', async () => {
    const clientIds: unknown[] = [];
    const { data, describe } = readBy((_description, options) => {
      clientIds.push(options?.clientId);
      return async () => page(true);
    });
    const source = await describe(store('a'));
    const [one, other] = [1, 2].map(() => new RecordsetByFilterFactory(source, data.recordsetManager));
    for (const layer of [one!, one!, other!]) await layer.create(filter);
    await data.recordsetManager.getRecordset(asModel(merge(query('a'), query('b'))), { clientId: 'merge' });
    // Each id is replaced by the index of its first appearance. The layer used twice gives 0, 0,
    // the other layer 2, and the members of the merge 3 and 4, although the merge was given a
    // single id.
    expect(clientIds.map((id) => clientIds.indexOf(id))).toEqual([0, 0, 2, 3, 4]);
  });

  it('reads a search through its first source, east first unless a code says otherwise', async () => {
    const client = vi.fn<QueryClient>(() => async () => page(true));
    const { data, models } = readBy(client);
    const dataset = models.modelManager.getModel('dataset', {
      id: 'hits',
      sources: [query('a'), query('b')],
    });
    await data.searchRecordsetProvider.getRecordset(dataset, 'internal', 10);
    // The first call must be for source a, the first one the dataset lists.
    const [[description, options]] = client.mock.calls as [Parameters<QueryClient>];
    expect(description.source?.id).toBe('a');
    expect(options).toMatchObject({ format: 'internal', maxFeatures: 10, wfs: { maxFeatures: 10 } });
    // The axes enu mean east, north, up, whereas EPSG:4326 itself is defined with latitude first.
    expect([options?.crs?.getCode(), options?.crs?.getAxes()]).toEqual(['EPSG:4326', 'enu']);
  });
});
