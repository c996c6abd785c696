/*
 * Gives scripts two groups of operations, one to add and remove their own search sources and one
 * to attach sources to a search handle or detach them. Both work on a single registry, so an id
 * answered by `addCustomSource` can be used in the other calls. Arguments are checked here; the
 * changes themselves are left to the registry.
 */
import { checkThat, isFunction } from '../../kernel/checks';
import { ActiveSearchHandle } from '../../search';
import type { CustomSourceConfig, SearchApi } from '../contract/search';
import type { ApiRooms } from '../inputs';
import { createMember } from '../members';
import {
  atOnce,
  type Convention,
  createOperations,
  errbackRule,
  mandatory,
  nullable,
  textAfter,
} from '../operations';
import { SearchRegistry } from './registry';
import { type SearchFunctionInputs, wrapSearchFunction } from './search-function';

/**
 * Null passes as errback, and a call with both a bad config and a bad callback is told about the
 * config.
 */
const convention: Convention = { ...atOnce, errback: nullable(errbackRule), isCallbackCheckedLast: true };

const checkText = (name: string, value: unknown): void =>
  checkThat(typeof value === 'string' && value !== '', `${name} must be a non-empty string`);

export function createSearchApi(
  rooms: Pick<ApiRooms, 'models' | 'search'> & SearchFunctionInputs,
): SearchApi {
  const { models, search, lifetime } = rooms;
  const registry = new SearchRegistry(
    { api: new ActiveSearchHandle(), ui: search.activeSearchHandleMain },
    models.modelManager,
  );
  const sourceOperation = createOperations('SearchSource', lifetime, convention);
  const handleOperation = createOperations('SearchHandle', lifetime, convention);

  const source = createMember('Search Source', {
    addCustomSource: sourceOperation({
      takes: 1,
      check(config) {
        // This has to come first: `?.` turns a missing config into a proper refusal, and once it
        // has passed, `config.displayName` can be read directly.
        checkThat(isFunction(config?.customSearchHandler), 'customSearchHandler must be a function');
        checkText('displayName', config.displayName);
      },
      async run({ displayName, customSearchHandler, customSearchCrs }: CustomSourceConfig) {
        const handler = wrapSearchFunction(customSearchHandler, customSearchCrs, rooms);
        return { sourceId: await registry.addSource(displayName, handler) };
      },
      failure: textAfter('Error while adding custom search source: '),
    }),

    remove: sourceOperation({
      takes: 1,
      callback: nullable('callback must be a function'),
      check: (id) => checkText('id', id),
      run: registry.removeSource,
      failure: textAfter('Error while removing search source: '),
    }),
  });

  // The registry's methods are handed over detached and called as `row.run(...)`, so they must not
  // rely on the registry being `this`. The same holds for `removeSource`.
  const inHandle = (run: typeof registry.registerSource, failureText: string) =>
    handleOperation({
      takes: 2,
      callback: mandatory('callback is mandatory and must be a function'),
      check(sourceId, searchHandleId) {
        checkText('sourceId', sourceId);
        checkText('searchHandleId', searchHandleId);
      },
      run,
      failure: textAfter(failureText),
    });
  const handle = createMember('Search Handle', {
    registerSource: inHandle(registry.registerSource, 'Error while registering source: '),
    unregisterSource: inHandle(registry.unregisterSource, 'Error while unregistering source: '),
  });

  return { isNamespace: true, source, handle };
}
