/*
 * Turns a script's search function into the handler of a custom search source. The function gets
 * the text at once and must return an operation; each reading runs that operation, waits for its
 * answer, a failure, the time limit or a cancellation, and converts the GeoJSON to features in the
 * source's coordinate system. The outcome is a single final page.
 */
import type * as GeoJson from 'geojson';
import { Feature } from '../../geo';
import { GeoJsonToInternal } from '../../geo/formats/geojson';
import { checkThat, isFunction } from '../../kernel/checks';
import type { Lifetime } from '../../kernel/lifetime';
import { cloneObject } from '../../kernel/objects';
import { keepPending } from '../../kernel/promises';
import type { CustomSearchHandler } from '../../model/sources/search-sources';
import type { ResultPage } from '../../services';
import type { CustomSearchFunction, SearchOperation } from '../contract/search';
import type { ApiRooms } from '../inputs';

export interface SearchFunctionInputs {
  readonly models: Pick<ApiRooms['models'], 'crsManager'>;
  readonly workspace: Pick<ApiRooms['workspace'], 'currentCrsProvider'>;
  readonly lifetime: Lifetime;
}

/** Milliseconds. */
const longestWait = 60_000;

/** Makes the handler of a search source from a script's function. Whatever that does wrong fails only the reading. */
export function wrapSearchFunction(
  search: CustomSearchFunction,
  crsCode: string | null | undefined,
  { models, workspace, lifetime }: SearchFunctionInputs,
): CustomSearchHandler {
  // An empty code falls back to the display CRS just as null does, and that CRS is asked for at
  // each reading.
  const getCrs = () =>
    crsCode
      ? models.crsManager.getCRS({ base: crsCode })
      : workspace.currentCrsProvider.getCurrentDisplayCrs();

  return (text) => {
    const operation = keepPending(prepare(search, text!));
    return async (signal?: AbortSignal): Promise<ResultPage> => {
      const waiting = operation.then((run) => waitForResults(run, lifetime, signal));
      const [crs, results] = await Promise.all([getCrs(), waiting]);
      // An answer that is no array makes this false, so the check below refuses it with the same
      // message as a list holding something other than features.
      const features = Array.isArray(results) && GeoJsonToInternal(results as GeoJson.Feature[], crs);
      checkThat(
        features !== false && features.every((feature) => feature instanceof Feature),
        'results must be a list of GeoJSON features',
      );
      return { results: features, final: true };
    };
  };
}

/** Calls the function at once, and keeps what it throws for the reader. */
async function prepare(search: CustomSearchFunction, text: string): Promise<SearchOperation> {
  const operation = search(text);
  checkThat(isFunction(operation), 'customSearchHandler must return a function');
  return operation;
}

/** A search that is overtaken, or whose map is closed, has found nothing. */
function waitForResults(
  operation: SearchOperation,
  lifetime: Lifetime,
  signal?: AbortSignal,
): Promise<unknown> {
  const wait = lifetime.child();
  return new Promise((resolve, reject) => {
    // Must come before the look at the signal, because ending the wait is what answers the empty
    // list. Once the promise is settled, this resolve changes nothing.
    wait.add(() => resolve([]));
    // A signal that is already aborted sends no further event, so listening alone would miss it.
    if (signal?.aborted) wait.end();
    if (signal) wait.listen(signal, 'abort', () => wait.end());
    // Being async, it turns a throw of the operation into a rejection. Whichever of callback,
    // errback and timeout comes first decides the outcome.
    const run = async () => operation((answer) => resolve(cloneObject(answer?.results ?? [])), reject);
    wait.timeout(() => run().catch(reject), 0);
    wait.timeout(() => reject(new Error('timeout')), longestWait);
  }).finally(() => wait.end());
}
