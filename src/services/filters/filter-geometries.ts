/*
 * Reads and builds the boxes of filters, and converts the places in a filter tree, for example to
 * another CRS. `mapFilterGeometries` walks the tree and hands each literal to the conversion that
 * fits its parent: `box` below "bbox", `geometry` below "intersects". Boxes pass through `boxOf`
 * on the way in and `envelopeOf` on the way out.
 */
import type { Box } from '../../geo';
import { checkThat, isObject } from '../../kernel/checks';
import type { Pending } from '../../kernel/promises';
import type {
  BboxFilter,
  EnvelopeRecord,
  FilterAsset,
  FilterNode,
  GeometryRecord,
} from '../../model/filters/filter-tree';

/** A box with the code of the CRS in whose axis order it stands. */
export interface CodedBox {
  readonly box: Box;
  readonly crsCode: string;
}

const envelopeOf = ({ box: [minX, minY, maxX, maxY], crsCode }: CodedBox): EnvelopeRecord => ({
  envelope: {
    lowerCorner: { type: 'Point', crs: crsCode, coordinates: [minX, minY] },
    upperCorner: { type: 'Point', crs: crsCode, coordinates: [maxX, maxY] },
  },
});

export function boxOf(value: unknown): CodedBox {
  // Accepts any value: the optional steps let a missing envelope or corner reach the check below,
  // with its clear message.
  const { lowerCorner, upperCorner } = (value as Partial<EnvelopeRecord> | undefined)?.envelope ?? {};
  checkThat(
    Array.isArray(lowerCorner?.coordinates) && Array.isArray(upperCorner?.coordinates),
    'Expected the literal to have an envelope with two corners',
  );
  const [[minX, minY], [maxX, maxY]] = [lowerCorner.coordinates, upperCorner.coordinates];
  // The code is read from the lower corner; `envelopeOf` writes the same one to both corners.
  return { box: [minX, minY, maxX, maxY], crsCode: lowerCorner.crs };
}

/** Answering nothing leaves the place as it is. */
export interface GeometryConversion {
  box(box: CodedBox): Pending<CodedBox | undefined>;
  geometry(geometry: GeometryRecord): Pending<GeometryRecord | undefined>;
}

/** A new tree with every box and geometry converted. The given tree is not changed. */
export async function mapFilterGeometries(
  filter: FilterAsset,
  convert: GeometryConversion,
): Promise<FilterAsset> {
  const convertOperand = async (parent: FilterAsset, operand: FilterNode): Promise<FilterNode> => {
    if ('operands' in operand) return mapFilterGeometries(operand, convert);
    if (operand.operator === 'valueReference') return { ...operand };
    if (parent.operator === 'bbox') {
      const box = await convert.box(boxOf(operand.value));
      // Spreading an undefined result adds nothing, so the old value stays.
      return { ...operand, ...(box && { value: envelopeOf(box) }) };
    }
    // Literals of comparisons are plain values, so they are copied without asking the conversion.
    if (parent.operator !== 'intersects') return { ...operand };
    checkThat(isObject(operand.value), 'Expected the literal to be a geometry');
    const value = await convert.geometry(operand.value as GeometryRecord);
    return value === undefined ? { ...operand } : { operator: operand.operator, value };
  };
  checkThat(Array.isArray(filter.operands), 'filter must have operands property');
  checkThat(filter.operator !== 'bbox' || filter.operands.length > 0, 'Expected bbox to have an operand');
  // Conversions of siblings run side by side, yet the results keep the order of the operands. One
  // failure rejects the whole tree.
  const operands = await Promise.all(filter.operands.map((operand) => convertOperand(filter, operand)));
  return { ...filter, operands } as FilterAsset;
}

export const bboxFilterOf = (box: CodedBox): BboxFilter => ({
  operator: 'bbox',
  operands: [{ operator: 'literal', value: envelopeOf(box) }],
});
