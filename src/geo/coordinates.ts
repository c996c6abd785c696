import { compArrays } from '../kernel/arrays';
import type { Position } from './axes';

/** A position or lists of positions of any depth: a line, a polygon's rings, a multi-polygon. */
export type Structure = Position | readonly Structure[];

const isPosition = (structure: Structure): structure is Position => typeof structure[0] === 'number';

export function forEachPosition(structure: Structure, visit: (position: Position) => void): void {
  if (isPosition(structure)) visit(structure);
  else for (const part of structure as readonly Structure[]) forEachPosition(part, visit);
}

/** The same structure with every position converted, in order. */
export function mapPositions<S extends Structure>(
  structure: S,
  convert: (position: Position) => Position,
): S {
  return (
    isPosition(structure)
      ? convert(structure)
      : (structure as readonly Structure[]).map((part) => mapPositions(part, convert))
  ) as S;
}

/** Tells what is wrong with a value, or nothing. */
export type Rule = (value: unknown) => string | undefined;

/** The first fault of a list: no list at all, too few elements, or that of an element. */
export function listOf(element: Rule, notList: string, minimum = 0, tooFew?: string): Rule {
  return (value) => {
    if (!Array.isArray(value)) return notList;
    if (value.length < minimum) return tooFew;
    for (let index = 0; index < value.length; index++) {
      const fault = element(value[index]);
      if (fault !== undefined) return fault;
    }
    return undefined;
  };
}

/** A line whose last position repeats the first, height included. */
export const closed =
  (line: Rule, minimum: number, tooFew: string | undefined, notClosed: string): Rule =>
  (value) => {
    const fault = line(value);
    if (fault !== undefined) return fault;
    const positions = value as number[][];
    if (positions.length < minimum) return tooFew;
    return compArrays(positions[0]!, positions.at(-1)!) ? undefined : notClosed;
  };
