import { checkThat, isFunction, isObject } from '../../kernel/checks';
import { getLogger } from '../../kernel/logging';
import type { ResultPage, SearchClient } from '../../services';
import { operandOf } from '../filters';
import { emptyOnFailure, emptyPage, pageOfFeatures, type SearchClientInputs } from './pages';

const logger = getLogger('CustomSearchClient');

/** Searches a source of a customization script: its handler takes the text, and answers what fetches the pages. */
export const CustomSearchClient =
  (inputs: SearchClientInputs): SearchClient =>
  (queryFsdStub, options = {}) => {
    checkThat(isObject(queryFsdStub), 'Invalid queryFsdStub provided');
    const handler = queryFsdStub.source?.handler;
    const search = isFunction(handler) && handler(operandOf(queryFsdStub.filter, 'literal') ?? null);
    checkThat(
      isFunction(search),
      "Handler function for custom search service doesn't return callable search function",
    );
    return emptyOnFailure(logger.error, async (signal) => {
      const { results, final }: Partial<ResultPage> = await search(signal);
      return results?.length
        ? pageOfFeatures({ results, final: final !== false }, options, inputs)
        : emptyPage;
    });
  };
