import { idleWatchdog } from "@quorvane-ai/kiv-util-timeout";
import { waitFor } from "@quorvane-ai/kiv-util-values";
import type { TxnOptions } from "./ports.ts";
import type { UntoldEvents } from "./untold-events.ts";

const SINK_TIMEOUT_MS = 10_000;

/**
 * Hands the events that were written to the sink, one after another. One leaves the store when the sink has taken it: a
 * crash in between makes it come again, under the same id.
 */
export class EventTeller {
  private readonly untold: UntoldEvents;
  private readonly sink: TxnOptions["eventSink"];

  constructor(untold: UntoldEvents, sink: TxnOptions["eventSink"]) {
    this.untold = untold;
    this.sink = sink;
  }

  /** Tells what is untold about these things, or about anything. Fails when the sink has refused some of it. */
  async tell(about?: readonly string[]): Promise<void> {
    if (about?.length === 0) return;
    await this.untold.inTurn(() => this.tellInOrder(about));
  }

  private async tellInOrder(about: readonly string[] | undefined): Promise<void> {
    const told: string[] = [];
    /** What the sink has refused an event about, and why. Later events about it have to wait. */
    const refused = new Map<string, unknown>();
    using watchdog = idleWatchdog(undefined, SINK_TIMEOUT_MS, "event_sink");
    for (const { about: subject, event } of this.untold.list(about)) {
      if (watchdog.signal.aborted || refused.has(subject)) continue;
      try {
        await waitFor(Promise.resolve(this.sink(event)), watchdog.signal);
        watchdog.pulse();
        told.push(event.id);
      } catch (error) {
        refused.set(subject, error);
      }
    }
    if (told.length > 0) this.untold.remove(told);
    const [firstFailure] = refused.values();
    if (refused.size > 0) throw firstFailure;
  }
}
