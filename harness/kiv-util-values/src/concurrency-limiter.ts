/** Lets so many tasks run at once. The others start in the order in which they came, none inside the call that brings it. */
export class ConcurrencyLimiter {
  private readonly concurrency: number;
  private readonly waiting: (() => void)[] = [];
  private active = 0;

  constructor(concurrency: number) {
    this.concurrency = concurrency;
  }

  async run<T>(task: () => Promise<T>): Promise<T> {
    await this.turn();
    try {
      return await task();
    } finally {
      this.passOn();
    }
  }

  private async turn(): Promise<void> {
    if (this.active === this.concurrency) await new Promise<void>((start) => this.waiting.push(start));
    else this.active += 1;
  }

  /** The place goes to the next in line, so that nobody who comes now can take it. */
  private passOn(): void {
    const next = this.waiting.shift();
    if (next) next();
    else this.active -= 1;
  }
}
