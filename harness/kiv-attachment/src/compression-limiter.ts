import { writeFailure } from "./attachment-error.ts";

/** Lets so many tasks run at once. The others start in the order in which they came. */
export class CompressionLimiter {
  private readonly concurrency: number;
  private readonly waiting: (() => void)[] = [];
  private active = 0;

  constructor(concurrency: number) {
    this.concurrency = concurrency;
  }

  /** A task whose signal has fired by its turn isn't run any more. */
  async run<T>(task: () => Promise<T>, signal?: AbortSignal): Promise<T> {
    await this.turn();
    try {
      signal?.throwIfAborted();
      return await task();
    } catch (error) {
      throw signal?.aborted ? error : writeFailure(error);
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
