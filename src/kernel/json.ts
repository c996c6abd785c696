import type { Steps } from './turns';

/** Characters of one step, or as many more as the last item needs. */
const stepSize = 32_768;

/** Where the braces outside of texts stand, one after the other, and how many are open behind each. */
class Braces {
  depth = 0;
  /** Behind the last brace that was found. */
  end = 0;
  /** A text that is not closed goes on to the end: else each quote inside it would begin another search. */
  private readonly token = /"[^"\\]*(?:\\.[^"\\]*)*(?:"|\\?$)|[{}]/gs;

  constructor(private readonly text: string) {}

  /** Goes on to the next brace that leaves so many open. */
  advanceTo(depth: number): boolean {
    while (this.token.test(this.text)) {
      this.end = this.token.lastIndex;
      const sign = this.text[this.end - 1];
      if (sign === '"') continue;
      this.depth += sign === '{' ? 1 : -1;
      if (this.depth === depth) return true;
    }
    return false;
  }

  /** Whether the text goes on like that, by a sticky pattern. */
  isFollowedBy(pattern: RegExp): boolean {
    pattern.lastIndex = this.end;
    return pattern.test(this.text);
  }
}

const furtherItem = /\s*,\s*\{/y;

/** Cuts runs of records out of the list and parses each, then what is left. All of them are JSON only if the whole is. */
function* parseInPieces(text: string, listName: string): Steps<unknown> {
  const listStart = new RegExp(`[{,]\\s*"${listName}"\\s*:\\s*\\[\\s*\\{$`);
  const braces = new Braces(text);
  let start: number;
  do {
    start = braces.end;
    if (!braces.advanceTo(2)) return JSON.parse(text);
    yield;
  } while (!listStart.test(text.slice(start, braces.end)));

  const head = text.slice(0, braces.end - 1);
  const pieces: unknown[][] = [];
  start = head.length;
  while (braces.advanceTo(1) && braces.isFollowedBy(furtherItem)) {
    if (braces.end - start < stepSize) continue;
    pieces.push(JSON.parse(`[${text.slice(start, braces.end)}]`));
    start = text.indexOf('{', braces.end);
    yield;
  }
  const record = JSON.parse(head + text.slice(start));
  return { ...record, [listName]: pieces.flat().concat(record[listName]) };
}

/** As `JSON.parse`, for a record whose bulk may be the list of records under that name. */
export function* parseJsonInSteps(text: string, listName: string): Steps<unknown> {
  if (text.length <= stepSize || !/^\s*\{/.test(text)) return JSON.parse(text);
  try {
    return yield* parseInPieces(text, listName);
  } catch {
    // For the fault's place in the whole text.
    return JSON.parse(text);
  }
}
