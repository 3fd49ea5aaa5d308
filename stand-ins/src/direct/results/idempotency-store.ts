import type { Clock } from "@plenvaro/core";

/** As long as the longest run. */
const IDEMPOTENCY_WINDOW_MS = 2 * 60 * 60 * 1000;

/** Results of what must not be done twice, each for a window of time. */
export class IdempotencyStore<Result> {
  private readonly entries = new Map<string, { at_ms: number; result: Result }>();
  private readonly clock: Clock;
  private readonly windowMs: number;

  constructor(clock: Clock, windowMs = IDEMPOTENCY_WINDOW_MS) {
    this.clock = clock;
    this.windowMs = windowMs;
  }

  get size(): number {
    return this.entries.size;
  }

  get(key: string): Result | undefined {
    const entry = this.entries.get(key);
    if (entry && Date.parse(this.clock.now()) - entry.at_ms < this.windowMs) return entry.result;
    this.entries.delete(key);
    return undefined;
  }

  put(key: string, result: Result): void {
    this.entries.set(key, { at_ms: Date.parse(this.clock.now()), result });
  }
}
