import { SessionId } from "@quorvane-ai/kiv-brand";
import { type ScopeKey, scopeOf, scopeTarget } from "@quorvane-ai/kiv-scope";
import { randomUUID } from "@quorvane-ai/kiv-util-crypto";
import { type Context, Service } from "@quorvane-ai/trellon";
import { forkBoundary, SessionForkError } from "./fork-boundary.ts";
import { buildForkSeed } from "./fork-seed.ts";
import { type SessionHeader, type SessionMeta, validateRestoredSessionHeader } from "./header.ts";
import { currentSessionMessageProjections } from "./image-offload.ts";
import type { MessageProjection } from "./message-projection.ts";
import { ProjectionTable } from "./projection-table.ts";
import { Publication } from "./publication.ts";
import { registerSessionLookup } from "./remote-lookup.ts";
import { Session } from "./session.ts";
import { SESSION_FORMAT_VERSION } from "./version.ts";

declare module "@quorvane-ai/trellon" {
  interface Context {
    sessions: SessionStore;
  }
}

export interface PrepareOptions {
  /** What the header of a new session holds. */
  readonly meta?: SessionMeta;
  /** The header of a session that existed before, in place of a new one. */
  readonly header?: SessionHeader;
  /** The log that the session begins with: a stored one, or what it inherits. */
  readonly events?: readonly unknown[];
  /** How many of the events are inherited, if the caller knows: it is then checked against them. */
  readonly inheritedEventCount?: number;
}

/**
 * The live sessions.
 *
 * Every session, new or not, comes in the same way: `prepare` it, store its log, `publish` it. From then on it takes
 * events, until `detach`.
 */
export class SessionStore extends Service {
  private readonly live = new Map<SessionId, Session>();
  private readonly publications = new WeakMap<Session, Publication>();
  private readonly projections = new ProjectionTable(currentSessionMessageProjections);
  /** Where the store itself stands, whoever calls it. */
  private readonly home: Context;

  constructor(ctx: Context) {
    super(ctx, "sessions");
    this.home = ctx;
    registerSessionLookup(ctx, (id) => this.get(id));
    ctx.effect(
      () => () => {
        for (const session of this.list()) this.detach(session);
      },
      "live sessions",
    );
  }

  /** Makes a session that nobody sees yet and that takes no events. */
  prepare(id: SessionId, options: PrepareOptions = {}): Session {
    const { meta, header, events = [], inheritedEventCount } = options;
    const publication = new Publication(id, this.home, (gone) => {
      if (this.live.get(id) === gone) this.live.delete(id);
    });
    const session = new Session({
      header: validateRestoredSessionHeader(id, header ?? newHeader(id, meta)),
      events,
      inheritedEventCount,
      projections: this.projections,
      publication,
    });
    this.publications.set(session, publication);
    return session;
  }

  /**
   * Makes a prepared session live, and settles when all listeners of "session/created" are done. Its events go to
   * listeners without a scope and to those in the given one: the agent's, for an agent's session.
   */
  async publish(session: Session, scope: ScopeKey | undefined = scopeOf(this.ctx)): Promise<void> {
    const publication = this.publications.get(session);
    if (publication === undefined) throw new Error(`session "${session.id}" was not prepared by this store`);
    publication.assertPrepared();
    if (this.live.has(session.id)) throw new Error(`session "${session.id}" is already live`);
    this.live.set(session.id, session);
    await publication.announce(session, scopeTarget(this.ctx, scope ?? session));
  }

  /** Removes the session; it takes no more events. A dispatch that is under way ends first. */
  detach(session: Session): void {
    this.publications.get(session)?.detach(session);
  }

  get(id: SessionId): Session | undefined {
    return this.live.get(id);
  }

  list(): Session[] {
    return [...this.live.values()];
  }

  /**
   * Makes all events of a session durable. Settles when everybody who stores it has settled, and fails if one of them
   * did. False: nobody stores the session.
   */
  async flush(session: Session): Promise<boolean> {
    const publication = this.publications.get(session);
    if (publication === undefined || this.get(session.id) !== session) {
      throw new Error(`session "${session.id}" is not live in this store`);
    }
    return publication.flush(session);
  }

  /** Prepares a session that begins with the events of a live one, up to and including `boundary`. */
  fork(source: SessionId | Session, boundary?: number, id: SessionId = SessionId(randomUUID())): Session {
    const parent = this.liveSource(source);
    const { cwd, agentPreset } = parent.header;
    const meta: SessionMeta = { cwd, agentPreset, parentSession: parent.id };
    const last = forkBoundary(parent, boundary);
    if (last === undefined) return this.prepare(id, { meta });
    const events = buildForkSeed(parent.snapshotEvents(), last);
    return this.prepare(id, { meta: { ...meta, isSeeded: true }, events, inheritedEventCount: last + 1 });
  }

  /** Lets events of one type change earlier messages, for as long as the calling plugin is there. */
  registerMessageProjection(projection: MessageProjection): () => Promise<void> {
    this.projections.assertFree(projection.type);
    return this.ctx.effect(() => this.projections.add(projection), "sessions.registerMessageProjection()");
  }

  private liveSource(source: SessionId | Session): Session {
    const id = typeof source === "string" ? source : source.id;
    const session = this.get(id);
    if (session === undefined) throw new SessionForkError(`session "${id}" not found`, "SESSION_NOT_FOUND");
    if (typeof source !== "string" && source !== session) {
      throw new SessionForkError(`session "${id}" is not the live store instance`, "SESSION_NOT_LIVE");
    }
    return session;
  }
}

function newHeader(id: SessionId, meta: SessionMeta = {}): SessionHeader {
  return { ...meta, version: SESSION_FORMAT_VERSION, id, createdAt: Date.now(), isSeeded: meta.isSeeded ?? false };
}
