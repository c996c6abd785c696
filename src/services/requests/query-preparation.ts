import type { CrsBase } from '../../geo';
import { checkIfIsObject } from '../../kernel/checks';
import type { FilterAsset } from '../../model/filters/filter-tree';
import type { FilterConverter } from '../filters/filter-converter';
import type { DescriptionAsset } from './query-client';

export interface PreparedQuery extends DescriptionAsset {
  readonly filter: FilterAsset;
}

/**
 * Answers what turns a query into the form that is sent: one filter, its places in the given CRS, over the source
 * itself, without the query or blob description around that. The given record is not changed.
 */
export const QueryFsdProcessor =
  ({ transformFilterGeometries }: Pick<FilterConverter, 'transformFilterGeometries'>) =>
  async (queryFsd: DescriptionAsset, crs: Pick<CrsBase, 'getCode'>): Promise<PreparedQuery> => {
    checkIfIsObject('queryFsd', queryFsd);
    const { filter: own, source: nested } = queryFsd;
    checkIfIsObject('queryFsd.filter', own);
    checkIfIsObject('crs', crs);
    const inner = nested?.type === 'query' ? nested.filter : undefined;
    const filter: FilterAsset = inner ? { operator: 'and', operands: [own, inner] } : own;
    const within = nested?.service ? nested : (nested?.source ?? nested);
    const source = within?.type === 'blob' ? within.source : within;
    return { ...queryFsd, source, filter: await transformFilterGeometries(filter, crs) };
  };
