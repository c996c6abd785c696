import { nextTask } from './promises';

/** Work that grows with the data: it yields wherever it may be paused, and returns its result. */
export type Steps<T> = Generator<void, T, void>;

/** One step for each item. */
export function* mapInSteps<I, R>(items: Iterable<I>, convert: (item: I, index: number) => R): Steps<R[]> {
  const results: R[] = [];
  for (const item of items) {
    results.push(convert(item, results.length));
    yield;
  }
  return results;
}

/** For callers that cannot wait, and for data that is known to be small. */
export function atOnce<T>(steps: Steps<T>): T {
  for (;;) {
    const step = steps.next();
    if (step.done) return step.value;
  }
}

/** Milliseconds for which a turn may keep the page waiting: half of a frame. */
const longestTurn = 8;

/** Cuts long work into turns, between which the page draws and answers the finger. One serves all stages of a read. */
export class Turns {
  private start = performance.now();

  /** @param isWanted asked before each further turn; work that is not fails with an "InterruptedException" */
  constructor(readonly isWanted: () => boolean = () => true) {}

  /** Short work is done within the call. Work that is broken off gets to its `finally`. */
  async run<T>(steps: Steps<T>): Promise<T> {
    try {
      for (;;) {
        const step = steps.next();
        if (step.done) return step.value;
        if (this.isOver()) await this.next();
      }
    } finally {
      steps.return(undefined as T);
    }
  }

  /** Looks at the clock, which costs more than a small step of work does. */
  isOver(): boolean {
    return performance.now() - this.start >= longestTurn;
  }

  async next(): Promise<void> {
    await nextTask();
    if (!this.isWanted()) throw new Error('InterruptedException: The result is no longer wanted.');
    this.start = performance.now();
  }
}

/** Turns that end when their reader has gone. */
export const turnsUntil = (signal: AbortSignal | undefined): Turns => new Turns(() => !signal?.aborted);
