/*
 * Plays the session persistence in memory, with rules for ownership and order of events. Events of
 * a live session go into a buffer and move on to the stored ones with a flush or the closing of a
 * handle. Reads show the stored ones alone, so a test can tell whether they were flushed in time.
 * All handles of a session share one entry in the map of logs.
 */
import {
  SessionAlreadyExistsError,
  SessionAlreadyOwnedError,
  type SessionEvent,
  type SessionHeader,
  type SessionId,
  SessionLogOffset,
  type SessionPersistence,
  SessionPersistenceNotFoundError,
  type SessionReadHandle,
  type SessionWriteHandle,
  type StoredSessionSnapshot,
} from "@quorvane-ai/kiv-session";
import { type Context, Service } from "@quorvane-ai/trellon";

interface Log {
  readonly header: SessionHeader;
  readonly inheritedEventCount: number;
  readonly events: SessionEvent[];
  /** Taken from the live session, and not stored yet. */
  buffered: SessionEvent[];
  /**
   * While this is false, events of the live session are not buffered, and the log can be opened
   * for writing.
   */
  isOwned: boolean;
}

/** Keeps logs in memory as strictly as a file would: events count as stored only after an append or a flush. */
export class StoredSessions extends Service implements SessionPersistence {
  readonly logs = new Map<SessionId, Log>();

  constructor(ctx: Context) {
    super(ctx, "sessionPersistence");
    ctx.on("session/event", (session, event) => {
      const log = this.logs.get(session.id);
      if (log?.isOwned) log.buffered.push(event);
    });
    ctx.on("session/flush", async (session) => {
      // Puts the storing off by a microtask, so a caller that doesn't await its flush still finds
      // the events unstored.
      await Promise.resolve();
      this.store(session.id);
    });
  }

  eventsOf(id: string): readonly SessionEvent[] {
    return this.logs.get(id as SessionId)?.events ?? [];
  }

  async create(header: SessionHeader, { inheritedEventCount = 0 } = {}): Promise<SessionWriteHandle> {
    if (this.logs.has(header.id)) throw new SessionAlreadyExistsError(header.id);
    this.logs.set(header.id, { header, inheritedEventCount, events: [], buffered: [], isOwned: true });
    return this.handleOf(header.id);
  }

  async open(id: SessionId, access: "read" | "write"): Promise<SessionWriteHandle> {
    const log = this.logs.get(id);
    if (log === undefined) throw new SessionPersistenceNotFoundError(id);
    // Only writing asks for ownership, so a log can be read while its owner is at work.
    if (access === "write" && log.isOwned) throw new SessionAlreadyOwnedError(id);
    if (access === "write") log.isOwned = true;
    return this.handleOf(id);
  }

  async stat(): Promise<undefined> {
    return undefined;
  }

  async list(): Promise<StoredSessionSnapshot[]> {
    return [];
  }

  async flush(): Promise<void> {
    for (const id of this.logs.keys()) this.store(id);
  }

  private store(id: SessionId): void {
    const log = this.logs.get(id);
    if (log === undefined) return;
    // The buffer is emptied only after append has taken the events; if append throws, they stay in
    // it.
    this.append(id, log.buffered);
    log.buffered = [];
  }

  private append(id: SessionId, events: readonly SessionEvent[]): void {
    const stored = this.logs.get(id)?.events ?? [];
    for (const event of events) {
      // The seq has to be the number of stored events: after three of them only seq 3 fits, while
      // a repeated 2 or an early 4 throws.
      if (event.seq !== stored.length) throw new Error(`the log has ${stored.length} events, and ${event.seq} came`);
      stored.push(event);
    }
  }

  private handleOf(id: SessionId): SessionWriteHandle & SessionReadHandle {
    const log = this.logs.get(id);
    if (log === undefined) throw new SessionPersistenceNotFoundError(id);
    return {
      id,
      header: log.header,
      inheritedEventCount: SessionLogOffset(log.inheritedEventCount),
      // Without a length the read goes to the end of the log; an offset of 2 and a length of 3
      // give the events 2 to 4.
      read: async (offset, length) => ({
        events: log.events.slice(offset, length && offset + length),
        eventState: null,
      }),
      append: async (events) => this.append(id, events),
      flush: async () => this.store(id),
      close: async () => {
        // Buffered events are stored before the log is judged empty. One without events is then
        // removed, which makes its id free for create again.
        this.store(id);
        log.isOwned = false;
        if (log.events.length === 0) this.logs.delete(id);
      },
    };
  }
}
