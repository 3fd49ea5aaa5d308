import type { SessionId, SessionLogOffset } from "@quorvane-ai/kiv-brand";
import type { SessionEvent } from "./event.ts";
import type { SessionHeader } from "./header.ts";
import type { StoredLogLocation } from "./persistence-errors.ts";

declare module "@quorvane-ai/trellon" {
  interface Context {
    /** Absent where sessions live in memory only. */
    sessionPersistence: SessionPersistence;
  }
}

export interface PersistenceOptions {
  readonly signal?: AbortSignal;
}

/** What is known of a stored session without reading its events. */
export interface StoredSessionSnapshot {
  readonly header: SessionHeader;
  /** Changes whenever a reader would see something else. */
  readonly revision: string;
  /** "migration-required" for a log in an older format that can still be opened. */
  readonly formatStatus: "current" | "migration-required";
  /** Absent while the session has no log yet. */
  readonly location?: StoredLogLocation;
}

/** Keeps session logs. Its failures are the error classes of this package; callers go by the class. */
export interface SessionPersistence {
  /** Takes ownership of a new session. Its log is made by the first append or flush. */
  create(
    header: SessionHeader,
    options?: PersistenceOptions & { readonly inheritedEventCount?: number },
  ): Promise<SessionWriteHandle>;
  /** One write handle at a time owns a session. */
  open(id: SessionId, access: "write", options?: PersistenceOptions): Promise<SessionWriteHandle>;
  open(id: SessionId, access: "read", options?: PersistenceOptions): Promise<SessionReadHandle>;
  /** Nothing for a session that isn't stored. */
  stat(id: SessionId, options?: PersistenceOptions): Promise<StoredSessionSnapshot | undefined>;
  list(options?: PersistenceOptions): Promise<StoredSessionSnapshot[]>;
  /** Makes durable what any write handle has taken. */
  flush(options?: PersistenceOptions): Promise<void>;
}

export interface StoredSessionEvents {
  readonly events: readonly SessionEvent[];
  /** The backend's own account of how it found the events. */
  readonly eventState: unknown;
}

export interface SessionReadHandle {
  readonly id: SessionId;
  readonly header: SessionHeader;
  readonly inheritedEventCount: SessionLogOffset;
  /** `length` events from `offset` on; without a length, all to the end. */
  read(offset: number, length?: number, options?: PersistenceOptions): Promise<StoredSessionEvents>;
  /** Ends the handle, a write handle after storing what it has taken. Further calls share the first one's outcome. */
  close(): Promise<void>;
}

export interface SessionWriteHandle extends SessionReadHandle {
  /** Stores events that continue the log. They are durable when it settles. */
  append(events: readonly SessionEvent[]): Promise<void>;
  flush(options?: PersistenceOptions): Promise<void>;
}
