import type { Clock } from "@plenvaro/core";
import type { Report } from "../server.ts";

export interface Chore {
  name: string;
  everyMs: number;
  run(signal: AbortSignal): unknown;
}

interface Entry {
  work: Chore;
  lastRunAt: number;
  running?: Promise<void> | undefined;
}

const BEAT_MS = 1_000;

/**
 * The upkeep of the process itself, which belongs to no brand and is remembered nowhere. A chore is due at once, and
 * then as the clock says, so a computer that slept catches up, once.
 */
export class Chores {
  private readonly entries: Entry[] = [];
  private readonly stopping = new AbortController();
  private readonly clock: Clock;
  private readonly report: Report;
  private beat: NodeJS.Timeout | undefined;

  constructor(clock: Clock, report: Report) {
    this.clock = clock;
    this.report = report;
  }

  add(work: Chore): void {
    this.entries.push({ work, lastRunAt: -Infinity });
  }

  start(): void {
    const beat = (): void => this.entries.forEach((entry) => void this.runIfDue(entry));
    this.beat = setInterval(beat, BEAT_MS).unref();
    beat();
  }

  /** Doesn't wait for the next beat, and settles when all that is due by now has run. */
  async runDue(): Promise<void> {
    await Promise.all(
      this.entries.map(async (entry) => {
        await entry.running;
        await this.runIfDue(entry);
      }),
    );
  }

  /** Tells what is under way to stop, and waits for it. */
  async stop(): Promise<void> {
    clearInterval(this.beat);
    this.stopping.abort();
    await Promise.all(this.entries.flatMap(({ running }) => running ?? []));
  }

  private runIfDue(entry: Entry): Promise<void> | undefined {
    const { signal } = this.stopping;
    if (entry.running || signal.aborted) return entry.running;
    const now = Date.parse(this.clock.now());
    // A clock that was set back must not put the work off by as much.
    entry.lastRunAt = Math.min(entry.lastRunAt, now);
    if (now - entry.lastRunAt < entry.work.everyMs) return undefined;
    entry.lastRunAt = now;
    entry.running = this.run(entry.work, signal).finally(() => (entry.running = undefined));
    return entry.running;
  }

  private async run(work: Chore, signal: AbortSignal): Promise<void> {
    try {
      await work.run(signal);
    } catch (error) {
      // Work that ends because it was told to hasn't failed.
      if (!signal.aborted || (error as Error | undefined)?.name !== "AbortError") this.report(work.name, error);
    }
  }
}
