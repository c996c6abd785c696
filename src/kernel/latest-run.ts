/** Of runs that overlap, the one that began last counts. */
export class LatestRun {
  private count = 0;

  /** Answers a function that tells whether this run is still the latest. */
  begin(): () => boolean {
    const own = ++this.count;
    return () => own === this.count;
  }

  /** No run that is under way counts any more. */
  overtake(): void {
    this.count++;
  }
}
