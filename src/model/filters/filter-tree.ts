import type { Position } from '../../geo/axes';
import type { Structure } from '../../geo/coordinates';

/** Filters as plain trees: what documents, queries and requests carry. Unknown members are ignored. */

interface NodeOf<Operator extends string> {
  readonly operator: Operator;
  readonly id?: string | undefined;
}

/** Coordinates of a filter stand in the own axis order of the code beside them. */
export interface EnvelopeCorner {
  readonly type: 'Point';
  readonly crs: string;
  readonly coordinates: Position;
}

export interface EnvelopeRecord {
  readonly envelope: { readonly lowerCorner: EnvelopeCorner; readonly upperCorner: EnvelopeCorner };
}

export interface GeometryRecord {
  readonly type: 'Point' | 'MultiPoint' | 'LineString' | 'MultiLineString' | 'Polygon' | 'MultiPolygon';
  readonly coordinates: Structure;
  readonly crsCode: string;
}

export type LeafOperator = 'literal' | 'valueReference' | 'lowerBoundary' | 'upperBoundary';

export interface FilterLeaf<Value = unknown> extends NodeOf<LeafOperator> {
  readonly value: Value;
}

export interface LogicalFilter extends NodeOf<'and' | 'or'> {
  readonly operands: readonly FilterAsset[];
}

export type ComparisonOperator =
  | 'propertyIsEqualTo'
  | 'propertyIsNotEqualTo'
  | 'propertyIsLessThan'
  | 'propertyIsLessThanOrEqualTo'
  | 'propertyIsGreaterThan'
  | 'propertyIsGreaterThanOrEqualTo'
  | 'propertyIsLike'
  | 'propertyIsBetween';

/** The property's name, then the value or the two bounds. */
export interface ComparisonFilter extends NodeOf<ComparisonOperator> {
  readonly operands: readonly FilterLeaf[];
}

export interface BboxFilter extends NodeOf<'bbox'> {
  readonly operands: readonly [FilterLeaf<EnvelopeRecord>];
}

export interface IntersectsFilter extends NodeOf<'intersects'> {
  readonly operands: readonly FilterLeaf<GeometryRecord>[];
}

/** A whole filter: its root is an operator. */
export type FilterAsset = LogicalFilter | ComparisonFilter | BboxFilter | IntersectsFilter;
export type FilterNode = FilterAsset | FilterLeaf;

/** Of all leaves of a kind, in their order. Operands may stand in any order, and the first of a kind counts. */
export const leafValues = (operands: readonly FilterNode[], kind: LeafOperator): unknown[] =>
  operands.flatMap((operand) => (operand.operator === kind ? [operand.value] : []));

/** Services and databases compare with texts, while scripts also give numbers. */
const asText = (value: unknown): unknown => (Number.isFinite(value) ? String(value) : value);

/** What a comparison names, not yet checked. Documents write the bounds of a range as two literals. */
export function comparedBy(operands: readonly FilterNode[]): Record<LeafOperator, unknown> {
  const [first, second] = leafValues(operands, 'literal');
  const [lower, upper] = second === undefined ? [] : [first, second];
  return {
    valueReference: leafValues(operands, 'valueReference')[0],
    literal: asText(first),
    lowerBoundary: asText(leafValues(operands, 'lowerBoundary')[0] ?? lower),
    upperBoundary: asText(leafValues(operands, 'upperBoundary')[0] ?? upper),
  };
}
