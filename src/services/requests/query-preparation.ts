import type { CrsBase } from '../../geo';
import { checkIfIsObject } from '../../kernel/checks';
import type { FilterAsset } from '../../model/filters/filter-tree';
import type { FilterConverter } from '../filters/filter-converter';
import type { DescriptionAsset } from './query-client';

export interface PreparedQuery extends DescriptionAsset {
  readonly filter: FilterAsset;
}

/** The description with each chain of queries below it as one query, under the "and" of their filters. */
export function foldInnerQueries(description: DescriptionAsset): DescriptionAsset {
  const folded = { ...description };
  for (const link of ['source', 'leftSource', 'rightSource'] as const) {
    const inner = folded[link];
    if (inner) Object.assign(folded, { [link]: foldQueries(inner) });
  }
  return folded;
}

/** The same, with the description itself as part of its chain. */
export function foldQueries(description: DescriptionAsset): DescriptionAsset {
  const folded = foldInnerQueries(description);
  const { type, filter: own, source: inner } = folded;
  if (type !== 'query' || inner?.type !== 'query') return folded;
  return {
    ...folded,
    source: inner.source,
    filter: own && inner.filter ? { operator: 'and', operands: [own, inner.filter] } : (own ?? inner.filter),
  };
}

/**
 * Answers what turns a query into the form that is sent: one filter, its places in the given CRS, over the source
 * itself, without the queries or the blob description around that. The given record is not changed.
 */
export const QueryFsdProcessor =
  ({ transformFilterGeometries }: Pick<FilterConverter, 'transformFilterGeometries'>) =>
  async (queryFsd: DescriptionAsset, crs: Pick<CrsBase, 'getCode'>): Promise<PreparedQuery> => {
    checkIfIsObject('queryFsd', queryFsd);
    const { filter, source } = foldQueries(queryFsd);
    checkIfIsObject('queryFsd.filter', filter);
    checkIfIsObject('crs', crs);
    return {
      ...queryFsd,
      source: source?.source ?? source,
      filter: await transformFilterGeometries(filter, crs),
    };
  };
