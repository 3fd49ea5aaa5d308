/*
 * Joins the live sessions of the context with those of the persistence, to list them, load one, or
 * read many. Live data is preferred, and the stored log is read only for a session that is not
 * live or when loadStored is called. A cancelled signal throws its own reason from every method
 * here, while other failures of the persistence are turned into SessionQueryError.
 */
import type { SessionId, SessionPersistence, StoredSessionSnapshot } from "@quorvane-ai/kiv-session";
import type { Context } from "@quorvane-ai/trellon";
import { type LoadedSession, readColdSessionLog } from "./cold-read.ts";
import { messageOf, SessionQueryError, sessionNotFound, storedSessionFailure } from "./query-error.ts";
import { assertSessionHeadersCompatible, compareNewestFirst, type SessionRecord } from "./session-record.ts";

/** What became of one session among several. */
export type SettledRead<Value> =
  | { readonly sessionId: SessionId; readonly status: "fulfilled"; readonly value: Value }
  | { readonly sessionId: SessionId; readonly status: "rejected"; readonly reason: unknown };

/** All sessions: the live ones, and those that are stored. One that is both counts as live. */
export class SessionCorpus {
  private readonly ctx: Context;
  private readonly readConcurrency: number;

  constructor(ctx: Context, readConcurrency: number) {
    this.ctx = ctx;
    this.readConcurrency = readConcurrency;
  }

  /** Absent where sessions live in memory only. It may come and go. */
  get persistence(): SessionPersistence | undefined {
    // Looked up at each use and not kept, so a service that has gone is not called any more.
    return this.ctx.get("sessionPersistence");
  }

  async list(signal?: AbortSignal): Promise<SessionRecord[]> {
    signal?.throwIfAborted();
    const stored = await this.listStored(signal);
    // Checked again, since a backend may finish its listing without heeding the signal.
    signal?.throwIfAborted();
    const records = new Map<SessionId, SessionRecord>();
    for (const { header, formatStatus } of stored) {
      records.set(header.id, { header: { ...header }, live: false, persisted: true, formatStatus });
    }
    // The live sessions come second and overwrite their stored twins. They are read after the wait
    // for the storage, so the list is up to date.
    for (const { id, header } of this.ctx.sessions.list()) {
      const twin = records.get(id);
      // If the two headers don't agree, the whole listing fails rather than choosing one of them.
      if (twin !== undefined) assertSessionHeadersCompatible(header, twin.header);
      records.set(id, { header: { ...header }, live: true, persisted: twin !== undefined, formatStatus: "current" });
    }
    return [...records.values()].sort(compareNewestFirst);
  }

  async load(sessionId: SessionId, signal?: AbortSignal): Promise<LoadedSession> {
    const live = this.ctx.sessions.get(sessionId);
    if (live === undefined) return this.loadStored(sessionId, signal);
    const { header, inheritedEventCount } = live;
    // Nothing is closed here, unlike in a stored log: an unfinished turn of a live session may
    // still be going on.
    return { header, inheritedEventCount, events: live.snapshotEvents() };
  }

  /** What is stored of a session, even if it is live. */
  async loadStored(sessionId: SessionId, signal?: AbortSignal): Promise<LoadedSession> {
    // Read once, so that the service that was checked is the one that is used.
    const { persistence } = this;
    if (persistence === undefined) throw sessionNotFound(sessionId);
    try {
      // The await is needed: without it a failed read would leave the method without passing
      // through the catch.
      return await readColdSessionLog(persistence, sessionId, signal);
    } catch (error) {
      signal?.throwIfAborted();
      throw storedSessionFailure(sessionId, "failed to read stored", error);
    }
  }

  /** Reads many sessions, some at a time. One that can't be read keeps no other from it. */
  async readEach<Value>(
    sessionIds: readonly SessionId[],
    read: (session: LoadedSession) => Value,
    signal?: AbortSignal,
  ): Promise<SettledRead<Value>[]> {
    const outcomes: SettledRead<Value>[] = [];
    // All readers draw from this one iterator, so each session is read once. With 4 readers and 10
    // sessions, places 0 to 3 start at once, and whoever is done first takes place 4.
    const waiting = sessionIds.entries();
    const readInTurn = async (): Promise<void> => {
      // Stored by place, so the outcomes stand in the order of the ids, whichever read ends first.
      for (const [place, sessionId] of waiting) outcomes[place] = await this.settle(sessionId, read, signal);
    };
    // Never more readers than sessions. Without any ids none starts, and the list is empty.
    await Promise.all(Array.from({ length: Math.min(this.readConcurrency, sessionIds.length) }, readInTurn));
    return outcomes;
  }

  private async settle<Value>(
    sessionId: SessionId,
    read: (session: LoadedSession) => Value,
    signal?: AbortSignal,
  ): Promise<SettledRead<Value>> {
    // Outside the try, like the rethrow in the catch: cancelling ends the whole of readEach and is
    // not noted as the failure of one session.
    signal?.throwIfAborted();
    try {
      // An error thrown by the callback counts as a failed read of this session too.
      const value = read(await this.load(sessionId, signal));
      signal?.throwIfAborted();
      return { sessionId, status: "fulfilled", value };
    } catch (reason) {
      signal?.throwIfAborted();
      return { sessionId, status: "rejected", reason };
    }
  }

  private async listStored(signal?: AbortSignal): Promise<readonly StoredSessionSnapshot[]> {
    try {
      // Without a persistence nothing is stored, so the list is empty and the live sessions
      // remain.
      return (await this.persistence?.list(signal && { signal })) ?? [];
    } catch (cause) {
      signal?.throwIfAborted();
      const message = `session persistence listing failed: ${messageOf(cause)}`;
      throw new SessionQueryError(message, "SESSION_QUERY_PERSISTENCE_FAILED", { cause });
    }
  }
}
