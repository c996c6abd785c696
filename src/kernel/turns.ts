import { nextTask } from './promises';

/** Cuts long work into turns, between which the page draws and answers the finger. */
export class Turns {
  private start = performance.now();

  /** @param longest milliseconds for which a turn may keep the page waiting; half of a frame, unless given */
  constructor(private readonly longest = 8) {}

  /** Looks at the clock, which costs more than a small step of work does. */
  isOver(): boolean {
    return performance.now() - this.start >= this.longest;
  }

  async next(): Promise<void> {
    await nextTask();
    this.start = performance.now();
  }
}
