import { idleWatchdog } from "@quorvane-ai/kiv-util-timeout";
import { waitFor } from "@quorvane-ai/kiv-util-values";
import type { TxnOptions } from "./ports.ts";
import type { EventOutbox } from "./store/event-outbox.ts";

const SINK_TIMEOUT_MS = 10_000;

/**
 * Hands the events that were written to the sink, one after another. One leaves the store when the sink has taken it: a
 * crash in between makes it come again, under the same id.
 */
export class EventPublisher {
  private readonly outbox: EventOutbox;
  private readonly sink: TxnOptions["eventSink"];

  constructor(outbox: EventOutbox, sink: TxnOptions["eventSink"]) {
    this.outbox = outbox;
    this.sink = sink;
  }

  /** Publishes the waiting events about these things, or all. Fails when the sink has refused some of them. */
  async publish(about?: readonly string[]): Promise<void> {
    if (about?.length === 0) return;
    await this.outbox.inTurn(() => this.publishInOrder(about));
  }

  private async publishInOrder(about: readonly string[] | undefined): Promise<void> {
    const published: string[] = [];
    /** What the sink has refused an event about, and why. Later events about it have to wait. */
    const refused = new Map<string, unknown>();
    using watchdog = idleWatchdog(undefined, SINK_TIMEOUT_MS, "event_sink");
    for (const { about: subject, event } of this.outbox.list(about)) {
      if (watchdog.signal.aborted || refused.has(subject)) continue;
      try {
        await waitFor(Promise.resolve(this.sink(event)), watchdog.signal);
        watchdog.pulse();
        published.push(event.id);
      } catch (error) {
        refused.set(subject, error);
      }
    }
    if (published.length > 0) this.outbox.remove(published);
    const [firstFailure] = refused.values();
    if (refused.size > 0) throw firstFailure;
  }
}
