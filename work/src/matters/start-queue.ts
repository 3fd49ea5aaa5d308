/**
 * Lets what may start a run on a matter take turns. Two messages sent at once would else both find no live run, and
 * both start one.
 */
export class StartQueue {
  private readonly graceMs: number;
  private readonly latest = new Map<string, Promise<unknown>>();

  /** A start that hangs holds up the next for `graceMs` at most. */
  constructor(graceMs: number) {
    this.graceMs = graceMs;
  }

  async inTurn<Result>(matter_id: string, action: () => Promise<Result>): Promise<Result> {
    const earlier = this.latest.get(matter_id);
    const result = earlier ? this.endOf(earlier).then(action) : action();
    this.latest.set(matter_id, result);
    try {
      return await result;
    } finally {
      if (this.latest.get(matter_id) === result) this.latest.delete(matter_id);
    }
  }

  private async endOf(earlier: Promise<unknown>): Promise<void> {
    const grace = Promise.withResolvers<void>();
    const timer = setTimeout(grace.resolve, this.graceMs);
    // Its failure is for its own caller.
    await Promise.race([Promise.allSettled([earlier]), grace.promise]);
    clearTimeout(timer);
  }
}
