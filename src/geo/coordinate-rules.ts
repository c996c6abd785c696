import { compArrays } from '../kernel/arrays';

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
