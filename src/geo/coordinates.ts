import { compArrays } from '../kernel/arrays';
import type { Position } from './axes';

/** A position or lists of positions of any depth: a line, a polygon's rings, a multi-polygon. */
export type Structure = Position | readonly Structure[];

/** The innermost list of positions: a line, a ring, the points of a multi-point. */
export type Line = readonly Position[];

export const isPosition = (part: Structure | undefined): part is Position => typeof part?.[0] === 'number';

/** The same structure with every line converted, in order. A single position counts as a line of one. */
export function mapLines<S extends Structure>(structure: S, convert: (line: Line) => Line): S {
  if (isPosition(structure)) return convert([structure])[0] as S;
  const parts = structure as readonly Structure[];
  return (isPosition(parts[0]) ? convert(parts as Line) : parts.map((part) => mapLines(part, convert))) as S;
}

export const mapPositions = <S extends Structure>(
  structure: S,
  convert: (position: Position) => Position,
): S => mapLines(structure, (line) => line.map((position) => convert(position)));

export function linesOf(structure: Structure): Line[] {
  const lines: Line[] = [];
  mapLines(structure, (line) => {
    lines.push(line);
    return line;
  });
  return lines;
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
