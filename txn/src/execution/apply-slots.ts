/** Limits how much is applied at the same time. Slots are handed out in the order in which they were asked for. */
export class ApplySlots {
  private free: number;
  private readonly waiting: (() => void)[] = [];

  constructor(count: number) {
    this.free = count;
  }

  /** A call that had to wait for its slot fails with the signal's reason if that has fired meanwhile. */
  async run<T>(fn: () => Promise<T>, signal?: AbortSignal): Promise<T> {
    const hasToWait = this.free === 0;
    if (hasToWait) await new Promise<void>((resolve) => this.waiting.push(resolve));
    else this.free -= 1;
    try {
      if (hasToWait) signal?.throwIfAborted();
      return await fn();
    } finally {
      const next = this.waiting.shift();
      if (next) next();
      else this.free += 1;
    }
  }
}
