import type { Report } from "../assembly/server.ts";

/** Turns and summaries, which outlast their requests. The brand's stop ends them, and waits until each has stored its part. */
export class UnderWay {
  private readonly stopper = new AbortController();
  private readonly running = new Set<Promise<unknown>>();
  private readonly report: Report;

  constructor(report: Report) {
    this.report = report;
  }

  get stopping(): AbortSignal {
    return this.stopper.signal;
  }

  async track<Result>(work: Promise<Result>): Promise<Result> {
    this.running.add(work);
    try {
      return await work;
    } finally {
      this.running.delete(work);
    }
  }

  /** For work that nobody waits for. */
  start(what: string, work: () => Promise<void>): void {
    if (!this.stopping.aborted) this.track(work()).catch((error: unknown) => this.report(what, error));
  }

  async stop(): Promise<void> {
    this.stopper.abort();
    await Promise.allSettled(this.running);
  }
}
