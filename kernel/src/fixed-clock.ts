/*
 * Holds one instant in milliseconds, which now() formats as UTC ISO text. sleep() does not wait:
 * sleep(500) moves the instant on by 500, just as advance(500) does.
 */
import type { Clock } from "@plenvaro/core";

/** A clock that stands still until it is moved. */
export class FixedClock implements Clock {
  private ms: number;

  constructor(start: number | string) {
    this.ms = typeof start === "number" ? start : Date.parse(start);
    if (!Number.isFinite(this.ms)) throw new RangeError(`invalid clock start: ${start}`);
  }

  now(): string {
    return new Date(this.ms).toISOString();
  }

  advance(ms: number): void {
    this.ms += ms;
  }

  async sleep(ms: number): Promise<void> {
    this.advance(ms);
  }
}
