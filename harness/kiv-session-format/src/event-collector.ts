import type { CompactRun, SessionFormatOutput, StoredEvent } from "./codec.ts";

/** The end of a restore: holds the whole log. */
export class SessionFormatEventCollector implements SessionFormatOutput {
  readonly values: StoredEvent[] = [];

  emitEvent(event: StoredEvent): void {
    this.values.push(event);
  }

  emitRun(run: CompactRun): void {
    for (const event of run.expand()) this.values.push(event);
  }
}
