/*
 * Searches a single searchable for a text and streams the hits, without touching the active
 * search. Each subscription builds its own query on the first source, wraps it in a dataset with a
 * new id, and pairs the arriving features with one shared metadata object. Nothing is asked before
 * someone subscribes.
 */
import { concatWith, defer, EMPTY, map, mergeAll, type Observable, throwError } from 'rxjs';
import type { Data } from '../../data';
import { IdGen } from '../../kernel/ids';
import { FeatureMetadata } from '../../map';
import type { SearchableModelBase } from '../../model/application/searches';
import { DatasetModel, QueryFsdModel } from '../../model/sources/composed-sources';
import { monikerOf } from '../../model/sources/source-kit';
import { anyOf, matchesOf } from '../filters';
import type { SearchHit } from './view-model';

export type SearchRecordsets = Pick<Data['searchRecordsetProvider'], 'getRecordset'>;

/** Asked of each source. Search services have limits of their own. */
const mostHits = 10;

/** What the first source of a searchable finds for a text, as it arrives. Any failure shows as an error at the end. */
export const findHits = (
  searchable: SearchableModelBase,
  text: string,
  recordsets: SearchRecordsets,
): Observable<SearchHit> =>
  defer(async () => {
    // A searchable without a dataset falls back to an empty list, and so ends in the same error as
    // a dataset without sources.
    const [source] = (await (await searchable.getSearchDataset())?.getSources()) ?? [];
    if (source === undefined) throw new Error('The dataset has no source');
    const query = new QueryFsdModel(source, anyOf(await matchesOf(searchable, text)));
    const dataset = new DatasetModel(IdGen(), [query]);
    const metadata = new FeatureMetadata(await monikerOf(source), dataset);
    const displayPropertyName = await searchable.getDisplayPropertyName();
    const recordset = await recordsets.getRecordset(dataset, 'internal', mostHits, 'WGS:84');
    // A failure is reported through a callback, which swaps this ending. It is read only after the
    // records have completed, so hits that arrived before the failure are still delivered.
    let ending: Observable<never> = EMPTY;
    return recordset
      .getRecords(({ error }) => (ending = throwError(() => error)))
      .pipe(
        concatWith(defer(() => ending)),
        map((feature) => {
          const properties = feature.getProperties();
          if (displayPropertyName) properties.Title = properties[displayPropertyName];
          return { feature, metadata };
        }),
      );
  }).pipe(mergeAll());
