import { waitFor } from "@quorvane-ai/kiv-util-values";
import type { Endings, Report } from "./server.ts";

/** How long one ending may hold up those that come after it. */
const ENDING_MS = 5_000;

/** What one owner has to end. Each ending runs once, and neither a throw nor a hang skips another. */
export class EndingList implements Endings {
  private readonly stops: (() => unknown)[] = [];
  private readonly closes: (() => unknown)[] = [];
  private readonly owner: string;
  private readonly report: Report;

  constructor(owner: string, report: Report) {
    this.owner = owner;
    this.report = report;
  }

  readonly onStop = (stop: () => unknown): void => void this.stops.push(stop);
  readonly onClose = (close: () => unknown): void => void this.closes.push(close);

  /** All at once: one that waits for work under way must not leave the others' timers running. */
  async stop(patienceMs = ENDING_MS): Promise<void> {
    await Promise.all(this.stops.splice(0).map((stop) => this.run("stopping", stop, patienceMs)));
  }

  /** Begins with the stops that haven't run, such as those that came while the others did. */
  async close(): Promise<void> {
    await this.stop();
    for (let close = this.closes.pop(); close; close = this.closes.pop()) await this.run("closing", close, ENDING_MS);
  }

  private async run(doing: string, ending: () => unknown, patienceMs: number): Promise<void> {
    try {
      await within(patienceMs, Promise.try(ending));
    } catch (error) {
      this.report(`${doing} ${this.owner}`, error);
    }
  }
}

/** Its timer keeps the process alive, which may otherwise end halfway when the work waits for nothing real. */
export async function within<T>(patienceMs: number, work: Promise<T>): Promise<T> {
  const patience = new AbortController();
  const timer = setTimeout(() => patience.abort(`not done after ${patienceMs} ms`), patienceMs);
  try {
    return await waitFor(work, patience.signal);
  } finally {
    clearTimeout(timer);
  }
}
