import { EmptyGeometry, type Geometry, type Properties } from '../../geo';
import { checkThat, isObject } from '../../kernel/checks';
import type { FilterAsset } from '../../model/filters/filter-tree';
import type { Chunk } from '../changes/feature-chunk';

/** What of a chunk is written, and where. */

/** The filters of which each addresses one feature. */
export const comparisonsIn = (filter: FilterAsset): FilterAsset[] =>
  filter.operator === 'or' ? filter.operands.flatMap(comparisonsIn) : [filter];

/** None for the empty geometry too: it may stand for a stored one that could not be read, and that must stay. */
export function geometryToWrite(chunk: Chunk): Geometry | undefined {
  const geometry = chunk.getGeometry();
  return geometry === EmptyGeometry ? undefined : (geometry ?? undefined);
}

/**
 * For services and tables, whose fields hold single values. A feature whose geometry could not be read has a null
 * under the name of the geometry's field; to write that back would erase the geometry.
 */
export function attributesToWrite(chunk: Chunk, isGeometryField: (name: string) => boolean): Properties {
  const attributes = Object.entries(chunk.getProperties() ?? {}).filter(
    ([name, value]) => value !== undefined && !isGeometryField(name),
  );
  for (const [name, value] of attributes) {
    checkThat(!isObject(value), `the value of ${name} must be a text, a number, a truth value or null`);
  }
  return Object.fromEntries(attributes);
}
