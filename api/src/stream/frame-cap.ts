import type { Clock } from "@plenvaro/core";

const WINDOW_MS = 1000;

/** Lets so many frames a second through. The others aren't queued: they are counted, and the count is reported. */
export class FrameCap {
  private readonly framesPerWindow: number;
  private readonly clock: Clock;
  private readonly reportDropped: (count: number) => void;
  private windowStart = -Infinity;
  private sent = 0;
  private dropped = 0;

  constructor(framesPerSecond: number, clock: Clock, reportDropped: (count: number) => void) {
    this.framesPerWindow = framesPerSecond;
    this.clock = clock;
    this.reportDropped = reportDropped;
  }

  /** Takes a slot for one frame, if there is one. */
  allow(): boolean {
    this.flushDropped();
    if (this.hasWindowEnded()) this.beginWindow();
    const hasSlot = this.sent < this.framesPerWindow;
    if (hasSlot) this.sent++;
    else this.dropped++;
    return hasSlot;
  }

  /** The report is the first frame of the next window. */
  flushDropped(): void {
    if (this.dropped === 0 || !this.hasWindowEnded()) return;
    this.reportDropped(this.dropped);
    this.dropped = 0;
    this.beginWindow();
    this.sent = 1;
  }

  /** Also when the clock was set back, which would otherwise hold every frame until it has caught up. */
  private hasWindowEnded(): boolean {
    const age = Date.parse(this.clock.now()) - this.windowStart;
    return age >= WINDOW_MS || age < 0;
  }

  private beginWindow(): void {
    this.windowStart = Date.parse(this.clock.now());
    this.sent = 0;
  }
}
