import type * as GeoJson from 'geojson';
import { checkThat, isAbsent, isObject } from '../../kernel/checks';
import { type HttpRequest, joinPath, pathSegment } from '../../kernel/http';
import type { SearchClient } from '../../services';
import { anyText, operandOf } from '../filters';
import { pageOfRecords, readJson, resultsOf, type SearchClientInputs } from './pages';

/** Milliseconds after a page that had nothing yet: a backend that is still searching is not asked in a tight loop. */
const emptyPagePause = 250;
/** Of pages with hits. A backend that names no last one by then never will. */
const mostPages = 100;

/** Starts a search at the backend, which answers a token, and then reads page after page with that token. */
export const SearchBackendClient =
  (inputs: SearchClientInputs): SearchClient =>
  (queryFsd, options = {}) => {
    checkThat(isObject(queryFsd), 'Invalid queryFsd provided');
    const { type, filter, source } = queryFsd;
    checkThat(type === 'query', 'Invalid queryFsd type');
    checkThat(!isAbsent(filter?.operands), 'queryFsd filter is not defined');
    checkThat(source?.type === 'searchBackendDataset', 'Invalid queryFsd source provided');
    const url = source.service?.url;
    checkThat(typeof url === 'string', 'queryFsd service has no url defined');
    checkThat(!isAbsent(source.backendDatasetId), 'queryFsd source has no backendDatasetId defined');
    const text = operandOf(filter, 'literal');
    checkThat(text !== undefined, 'queryFsd filter has no literal operand');

    const dataset = pathSegment(String(source.backendDatasetId));
    const isAnyText = filter.operator === 'propertyIsLike' && operandOf(filter, 'valueReference') === anyText;
    // No address can hold "." or ".." as a segment.
    const start: HttpRequest =
      isAnyText && !/^\.{0,2}$/.test(text)
        ? { path: `${dataset}/freetext/${pathSegment(text)}`, headers: { 'Content-Type': 'text/plain' } }
        : { path: `${dataset}/complexquery`, entity: filter };

    const ask = async (request: HttpRequest, signal: AbortSignal | undefined) => {
      const path = joinPath(url, `search/${request.path}`);
      const answer = readJson(await inputs.services.restClient({ ...request, path, signal }));
      return (answer ?? {}) as { readonly token?: string | number; readonly final?: boolean };
    };

    let token: string | number | undefined;
    let wasEmpty = false;
    let pageCount = 0;
    return async (signal) => {
      if (pageCount === mostPages) throw new Error(`InvalidResponse: no last page among ${mostPages}`);
      token ??= (await ask(start, signal)).token;
      if (isAbsent(token)) throw new Error('InvalidResponse: the answer has no token');
      if (wasEmpty) await new Promise((resolve) => setTimeout(resolve, emptyPagePause));
      const page = await ask({ path: `token/${pathSegment(String(token))}` }, signal);
      const results = resultsOf<GeoJson.Feature>(page);
      wasEmpty = results.length === 0;
      const final = page.final !== false;
      if (final) pageCount = 0;
      else if (!wasEmpty) pageCount++;
      return pageOfRecords({ results, final }, options, inputs);
    };
  };
