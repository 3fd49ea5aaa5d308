/*
 * Builds an observation of a session, from memory if it is live and else from its stored log. A
 * stored session is first asked for its revision, and a session prepared earlier is used again if
 * it has the same one. Otherwise the log is loaded through the corpus, prepared and kept. Both
 * ways end in observationOf, with projections unless the caller declined them.
 */
import type { Session, SessionEvent, SessionId, StoredSessionSnapshot } from "@quorvane-ai/kiv-session";
import type { ProjectionSnapshot } from "@quorvane-ai/kiv-session-projection";
import type { Context } from "@quorvane-ai/trellon";
import type { LoadedSession } from "./cold-read.ts";
import { type PreparedSession, PreparedSessions } from "./prepared-sessions.ts";
import { corruptSession, messageOf, SessionQueryError, sessionNotFound, storedSessionFailure } from "./query-error.ts";
import type { SessionCorpus } from "./session-corpus.ts";
import { observationOf, type SessionObservation } from "./session-observation.ts";

export interface ObserveOptions {
  readonly signal?: AbortSignal;
  /** "none" leaves out the projections, and the work for them. */
  readonly projectionMode?: "all" | "none";
}

/** What this package uses of the service that remembers projections of stored sessions. */
interface ProjectionCache {
  hydratePrepared(session: Session, events: readonly SessionEvent[]): ProjectionSnapshot;
}

/** Shows sessions as they are at one moment, without making any of them live. */
export class SessionObservationReader {
  private readonly ctx: Context;
  private readonly corpus: SessionCorpus;
  private readonly prepared: PreparedSessions;

  constructor(ctx: Context, corpus: SessionCorpus, cacheSize: number) {
    this.ctx = ctx;
    this.corpus = corpus;
    this.prepared = new PreparedSessions(cacheSize);
  }

  /** The observation, with the session that it is of. */
  async observe(id: SessionId, options: ObserveOptions): Promise<[SessionObservation, Session]> {
    // A live session wins over its stored log, and needs neither the persistence nor the cache.
    const live = this.ctx.sessions.get(id);
    if (live !== undefined) return [this.observeLive(live, options), live];
    const prepared = await this.prepare(id, options.signal);
    return [this.observePrepared(prepared, options), prepared.session];
  }

  private observeLive(session: Session, { projectionMode }: ObserveOptions): SessionObservation {
    // The end is fixed now. It is the seq that the next event will get: at 5 the cursor is 4, and
    // for an empty session it is -1.
    const { header, inheritedEventCount, seq: end } = session;
    // Projected in the same synchronous run as the end was read, so no event can come between the
    // two.
    const projections = projectionMode === "none" ? undefined : this.project(session);
    let events: readonly SessionEvent[] | undefined;
    return observationOf({
      source: "live",
      header,
      inheritedEventCount,
      cursor: end - 1,
      ...(projections && { projections }),
      // The events are fetched when first asked for and then kept. The fixed end keeps out what
      // was appended in the meantime.
      readEvents: () => (events ??= session.snapshotEvents(0, end)),
    });
  }

  private observePrepared(prepared: PreparedSession, { projectionMode }: ObserveOptions): SessionObservation {
    const { session, events, revision } = prepared;
    const { header, inheritedEventCount } = session;
    const projections = projectionMode === "none" ? undefined : this.project(session, events);
    return observationOf({
      source: "prepared",
      header,
      inheritedEventCount,
      cursor: events.length - 1,
      revision,
      ...(projections && { projections }),
      readEvents: () => events,
      // A pinned session is not dropped from the cache. Unpinning is also what brings the cache
      // back to its size, so every pin needs its unpin.
      pin: () => this.prepared.pin(prepared),
      unpin: () => this.prepared.unpin(prepared),
    });
  }

  /**
   * Gives undefined where no projection registry is running, and the observation then has no
   * projections. The cache is asked only for stored sessions, and the registry does the work for
   * live ones or where there is no cache.
   */
  private project(session: Session, storedEvents?: readonly SessionEvent[]): ProjectionSnapshot | undefined {
    const registry = this.ctx.get("sessionProjections");
    if (registry === undefined) return undefined;
    const cache = this.ctx.get("sessionProjectionCache") as ProjectionCache | undefined;
    try {
      if (storedEvents !== undefined && cache !== undefined) return cache.hydratePrepared(session, storedEvents);
      return registry.snapshot(session);
    } catch (cause) {
      const message = `failed to project session "${session.id}": ${messageOf(cause)}`;
      throw new SessionQueryError(message, "SESSION_QUERY_CORRUPT_SESSION", { cause });
    }
  }

  private async prepare(id: SessionId, signal?: AbortSignal): Promise<PreparedSession> {
    // The revision is read before the log. If the log grows in between, newer events are kept
    // under the older revision, and the next look finds another revision and loads again. The
    // other way round, old events could pass for the current ones.
    const { revision } = await this.stat(id, signal);
    const known = this.prepared.find(id, revision);
    if (known !== undefined) return known;
    // Also if it has become live by now: only what is stored may be kept under this revision.
    const loaded = await this.corpus.loadStored(id, signal);
    // Somebody else may have been faster.
    return this.prepared.find(id, revision) ?? this.prepared.keep(this.prepareFrom(id, loaded, revision));
  }

  /**
   * A log that can't be made into a session counts as corrupt, whatever the error was.
   */
  private prepareFrom(id: SessionId, loaded: LoadedSession, revision: string): PreparedSession {
    try {
      const { header, inheritedEventCount, events } = loaded;
      const session = this.ctx.sessions.prepare(id, { header, events, inheritedEventCount });
      // All observations share this list: the session's own is frozen.
      return { session, events: session.snapshotEvents(), revision };
    } catch (cause) {
      throw corruptSession(id, cause);
    }
  }

  /**
   * Gets the stored state of the session, or throws: there is no persistence, it failed, it
   * doesn't know the session, or the caller has cancelled.
   */
  private async stat(id: SessionId, signal?: AbortSignal): Promise<StoredSessionSnapshot> {
    const assertWanted = (): void => {
      if (!signal?.aborted) return;
      const message = `the observation of session "${id}" was cancelled`;
      throw new SessionQueryError(message, "SESSION_QUERY_ABORTED", { cause: signal.reason });
    };
    const { persistence } = this.corpus;
    if (persistence === undefined) throw sessionNotFound(id);
    let snapshot: StoredSessionSnapshot | undefined;
    try {
      snapshot = await persistence.stat(id, signal && { signal });
    } catch (error) {
      // Cancelling can itself make the call fail, so it is looked at first. Otherwise it would be
      // reported as a failure of the persistence.
      assertWanted();
      throw storedSessionFailure(id, "failed to observe", error);
    }
    // The call may also succeed although the caller has cancelled meanwhile.
    assertWanted();
    if (snapshot === undefined) throw sessionNotFound(id);
    // An answer for another id must not be kept or shown under this one.
    if (snapshot.header.id === id) return snapshot;
    const message = `session persistence returned "${snapshot.header.id}" for "${id}"`;
    throw new SessionQueryError(message, "SESSION_QUERY_SOURCE_CONFLICT");
  }
}
