import type { XmlElement } from '../../kernel/xml';

/** How many values of a position list make one position. */
export interface Dimension {
  readonly size: number;
  /** The geometry says so itself. What an envelope says holds for some of the features in it, not for all. */
  readonly isCertain: boolean;
}

export const usualDimension: Dimension = { size: 2, isCertain: false };

/** Any element may tell the dimension for all inside it. */
export function dimensionOf(element: XmlElement, inherited: Dimension, isCertain = true): Dimension {
  const size = Number(element.getAttribute('srsDimension'));
  return size > 0 ? { size, isCertain } : inherited;
}

const fits = (numbers: readonly number[], size: number): boolean =>
  numbers.length % size === 0 && numbers.length > size;

function lengthOfPath(numbers: readonly number[], size: number): number {
  let length = 0;
  for (let index = size; index < numbers.length; index += size) {
    length += Math.abs(numbers[index]! - numbers[index - size]!);
    length += Math.abs(numbers[index + 1]! - numbers[index + 1 - size]!);
  }
  return length;
}

/** Read with the wrong size, a line jumps between eastings, northings and heights: it is many times as long. */
const telltaleRatio = 100;

/** The size of this list's positions. `count` is the number of positions, where the list states it. */
export function sizeOfPositions(
  numbers: readonly number[],
  { size, isCertain }: Dimension,
  count: number,
): number {
  if (isCertain) return size;
  const counted = numbers.length / count;
  if (counted === 2 || counted === 3) return counted;
  const other = size === 2 ? 3 : 2;
  if (!fits(numbers, other)) return size;
  if (!fits(numbers, size)) return other;
  const otherLength = lengthOfPath(numbers, other);
  return otherLength > 0 && otherLength * telltaleRatio < lengthOfPath(numbers, size) ? other : size;
}
