/*
 * Serves reads of one session's log and refuses writes. A read passes the closed check and goes to
 * readCurrent, which loads the whole log anew, compares its length with what was seen before and
 * cuts out the part asked for. WriteHandle builds on this class: it queues readCurrent behind its
 * writes, moves the shared observedLength on as it stores, and replaces close.
 */
import {
  type PersistenceOptions,
  type SessionHeader,
  SessionHandleClosedError,
  type SessionId,
  type SessionLogOffset,
  type SessionReadHandle,
  SessionReadOnlyError,
  type StoredSessionEvents,
} from "@quorvane-ai/kiv-session";
import type { StoredLog } from "./stored-log.ts";

export interface HandleParts {
  readonly header: SessionHeader;
  readonly inheritedEventCount: SessionLogOffset;
  /** The log as it is stored now. Nothing before there is one. */
  readonly load: (signal?: AbortSignal) => Promise<StoredLog | undefined>;
}

export class ReadHandle implements SessionReadHandle {
  readonly access: "read" | "write" = "read";
  readonly id: SessionId;
  readonly header: SessionHeader;
  readonly inheritedEventCount: SessionLogOffset;
  /**
   * Set by the first close and never cleared; assertOpen takes its mere presence as closed, even
   * while the promise is still pending.
   */
  protected closing: Promise<void> | undefined;
  private readonly load: HandleParts["load"];
  /** How many events this handle has seen in the log. It never shows fewer again. */
  protected observedLength = 0;

  constructor({ header, inheritedEventCount, load }: HandleParts) {
    this.id = header.id;
    this.header = header;
    this.inheritedEventCount = inheritedEventCount;
    this.load = load;
  }

  async read(offset: number, length?: number, { signal }: PersistenceOptions = {}): Promise<StoredSessionEvents> {
    this.assertOpen("read");
    return this.readCurrent(offset, length, signal);
  }

  protected async readCurrent(offset: number, length?: number, signal?: AbortSignal): Promise<StoredSessionEvents> {
    const log = await this.load(signal);
    const events = log?.events ?? [];
    // A missing log counts as zero events: fine at first, but a failure once any were seen. The
    // mark is left as it was when this throws.
    if (events.length < this.observedLength) {
      const shrinkage = `(${events.length} < ${this.observedLength})`;
      throw new Error(`session "${this.id}": stored log shrank below a previously observed prefix ${shrinkage}`);
    }
    this.observedLength = events.length;
    // Offset 3 with length 2 gives the events at 3 and 4; without a length, all from 3 on.
    const end = length === undefined ? undefined : offset + length;
    return { events: events.slice(offset, end), eventState: log?.state };
  }

  async append(_events: unknown): Promise<void> {
    this.assertOpen("append");
    throw new SessionReadOnlyError(this.id, "append");
  }

  async flush(_options?: PersistenceOptions): Promise<void> {
    this.assertOpen("flush");
    throw new SessionReadOnlyError(this.id, "flush");
  }

  close(): Promise<void> {
    return (this.closing ??= Promise.resolve());
  }

  protected assertOpen(operation: string): void {
    if (this.closing !== undefined) throw new SessionHandleClosedError(this.id, operation);
  }
}
