import { checkThat, isObject } from '../../kernel/checks';
import {
  basicAuthentication,
  convertMime,
  createHttpClient,
  failFromStatus,
  joinPath,
} from '../../kernel/http';
import { getLogger } from '../../kernel/logging';
import type { Credentials } from '../../model/services/services';
import type { SearchClient } from '../../services';
import { operandOf } from '../filters';
import {
  centreOf,
  emptyOnFailure,
  emptyPage,
  type LngLatBox,
  pageOfRecords,
  readJson,
  resultRecord,
  resultsOf,
  type SearchClientInputs,
} from './pages';

interface CatalogRecord {
  readonly name: string;
  readonly _class?: string;
  readonly footprint?: { readonly envelope?: LngLatBox };
}

const logger = getLogger('CalveraCatalogSearchClient');
const imagesPath = 'tamsk-calvera/content/catalog/datasets/images.json';

/** Searches the images of a catalog server. Each hit is a point amid its footprint; one without is left out. */
export const CalveraCatalogSearchClient =
  (inputs: SearchClientInputs): SearchClient =>
  (queryFsd, options = {}) => {
    checkThat(isObject(queryFsd), 'Invalid queryFsd provided');
    const { url, credentials } = queryFsd.source?.service ?? {};
    checkThat(typeof url === 'string', 'queryFsd service has no url defined');
    checkThat(isObject(credentials), 'queryFsd service has no credentials defined');
    const { username, password } = credentials as Credentials;
    const client = createHttpClient(convertMime(), failFromStatus(), basicAuthentication(username, password));
    const text = operandOf(queryFsd.filter, 'literal');

    const warn = (reason: string) =>
      logger.warn(`Error retreiving Calvera Catalog search results: ${reason}`);
    return emptyOnFailure(warn, async (signal) => {
      if (!text) return emptyPage;
      const path = joinPath(url, `${imagesPath}?q=${encodeURIComponent(text)}&profile=full`);
      const { entity } = await client({ path, signal });
      const results = resultsOf<CatalogRecord>(readJson(entity)).flatMap((original) => {
        const { name, _class, footprint } = original;
        if (!Array.isArray(footprint?.envelope)) return [];
        const type = _class?.split('.').at(-1);
        return resultRecord(
          centreOf(footprint.envelope),
          { name, description: name, type, original, url, serviceType: 'CalveraCatalog' },
          footprint.envelope,
        );
      });
      return pageOfRecords({ results, final: true }, options, inputs);
    });
  };
