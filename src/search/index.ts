import { ActiveSearchHandle } from './active-search';
import { searchRecordsetPatterns } from './clients';
import type { SearchClientInputs } from './clients/pages';

export { ActiveSearchHandle, type SearchEvents } from './active-search';
export { createSearchBar } from './bar';

/** What the search of one configuration load needs before there is a map: its handle, and the clients of its services. */
export const createSearch = (inputs: SearchClientInputs) => ({
  activeSearchHandleMain: new ActiveSearchHandle(),
  recordsetFactoryPatterns: searchRecordsetPatterns(inputs),
});

export type Search = ReturnType<typeof createSearch>;
