import { vi } from 'vitest';
import { createDataContext } from '../data/data.fixture';
import type { PlainObject } from '../kernel/checks';
import { createSearch } from '.';

/** What tests ask: the search and the rooms that it needs, over one document. */
export function createSearchContext(document: PlainObject = {}) {
  const search = createSearch(createDataContext());
  const extendedRecordsetFactoryPatterns = search.recordsetFactoryPatterns;
  return { ...createDataContext(document, { extendedRecordsetFactoryPatterns }), search };
}

/** Keeps the log out of the tests' output, and answers what was written. */
export function captureLog(): () => string {
  const spies = (['warn', 'error'] as const).map((level) =>
    vi.spyOn(console, level).mockImplementation(() => {}),
  );
  return () => spies.flatMap(({ mock }) => mock.calls.map((parts) => parts.join(' '))).join('\n');
}
