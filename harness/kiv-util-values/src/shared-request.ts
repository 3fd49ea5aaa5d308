import { waitFor } from "./wait.ts";

/** One computation for everybody who needs its result. It ends early once all of them have given up. */
export class SharedRequest<T> {
  private readonly control = new AbortController();
  private readonly outcome: Promise<T>;
  private isSettled = false;
  private waiters = 0;

  constructor(compute: (signal: AbortSignal) => Promise<T>) {
    this.outcome = compute(this.control.signal).finally(() => {
      this.isSettled = true;
    });
    // Its failure reaches those who wait. When nobody does any more, nobody needs to know.
    this.outcome.catch(() => undefined);
  }

  /** Whoever comes now would only get the reason why others gave up. */
  get isAbandoned(): boolean {
    return this.control.signal.aborted;
  }

  async wait(signal?: AbortSignal): Promise<T> {
    signal?.throwIfAborted();
    this.waiters += 1;
    try {
      return await waitFor(this.outcome, signal);
    } finally {
      this.waiters -= 1;
      if (signal?.aborted && this.waiters === 0 && !this.isSettled) this.control.abort(signal.reason);
    }
  }
}
