import type { SearchableModelBase } from '../model/application/searches';
import { type ComparisonFilter, type FilterAsset, leafValues } from '../model/filters/filter-tree';

/** Stands for whatever a service searches by itself. */
export const anyText = 'AnyText';

/** The text stays as it was typed: wildcards are the affair of each protocol. */
export const likeMatch = (property: string, text: string): ComparisonFilter => ({
  operator: 'propertyIsLike',
  operands: [
    { operator: 'valueReference', value: property },
    { operator: 'literal', value: text },
  ],
});

/** One match for each property in which the searchable looks; at least one. */
export async function matchesOf(searchable: SearchableModelBase, text: string): Promise<FilterAsset[]> {
  if (((await searchable.getAnyTextSupport()) ?? true) === true) return [likeMatch(anyText, text)];
  const properties = await searchable.getAnyTextProperties();
  if (!Array.isArray(properties) || properties.length === 0) {
    throw new Error('Invalid anyTextProperties provided');
  }
  return properties.map((property) => likeMatch(property, text));
}

export const anyOf = (filters: readonly FilterAsset[]): FilterAsset =>
  filters.length === 1 ? filters[0]! : { operator: 'or', operands: filters };

/** What a search client reads of a filter. An "or" has no operands of these kinds. */
export function operandOf(filter: FilterAsset | null | undefined, kind: 'literal' | 'valueReference') {
  const [value] = leafValues(filter?.operands ?? [], kind);
  return value === undefined ? undefined : String(value);
}
