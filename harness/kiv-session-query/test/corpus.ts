/*
 * Builds a working set of sessions for the tests: a context with the session store, projections,
 * JSONL storage in a fresh temporary directory and the query engine. Each session starts out live,
 * and a stored one is a live one that was ended at once. Disposing of the corpus ends the context
 * first and then removes the directory.
 */
import { mkdtempSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { MessageId } from "@quorvane-ai/kiv-brand";
import {
  type Session,
  type SessionEventDraft,
  type SessionHeader,
  SessionId,
  SessionSeq,
  SessionStore,
} from "@quorvane-ai/kiv-session";
import { JsonlSessionPersistence } from "@quorvane-ai/kiv-session-persistence-jsonl";
import { SessionProjectionRegistry } from "@quorvane-ai/kiv-session-projection";
import { type SessionQueryConfig, SessionQueryEngine } from "@quorvane-ai/kiv-session-query";
import { Context, type Fiber } from "@quorvane-ai/trellon";

export interface Corpus extends AsyncDisposable {
  readonly ctx: Context;
  readonly query: SessionQueryEngine;
  /**
   * The fiber of the storage plugin alone, so that a test can take storage away while the engine
   * goes on.
   */
  readonly persistence: Fiber;
  /** Makes a session that is live, and leaves it stored when it is ended. */
  publish(id: string, members?: Partial<SessionHeader>, drafts?: readonly SessionEventDraft[]): Promise<LiveSession>;
  /** Makes a session that is stored and no longer live. */
  store(id: string, members?: Partial<SessionHeader>, drafts?: readonly SessionEventDraft[]): Promise<SessionId>;
}

export interface LiveSession {
  readonly session: Session;
  readonly end: () => Promise<void>;
}

export async function startCorpus(config: Partial<SessionQueryConfig> = {}): Promise<Corpus> {
  const ctx = new Context();
  const root = mkdtempSync(join(tmpdir(), "kiv-query-"));
  await ctx.plugin(SessionStore);
  await ctx.plugin(SessionProjectionRegistry);
  const persistence = ctx.plugin(JsonlSessionPersistence, { root });
  await persistence;
  await ctx.plugin(SessionQueryEngine, config);

  const publish: Corpus["publish"] = async (id, members = {}, drafts = []) => {
    // The members come last and override the defaults: two sessions made without a createdAt both
    // get 1000, a tie that only their ids can break.
    const header = { version: 4, id: SessionId(id), createdAt: 1000, cwd: "/work", isSeeded: false, ...members };
    const session = ctx.sessions.prepare(header.id, { header });
    const handle = await ctx.sessionPersistence.create(header);
    await ctx.sessions.publish(session);
    // Without drafts nothing is appended, and the log stays empty.
    if (drafts.length > 0) session.append(drafts);
    await handle.flush();
    const end = async (): Promise<void> => {
      ctx.sessions.detach(session);
      await handle.close();
    };
    return { session, end };
  };
  return {
    ctx,
    query: ctx.sessionQuery,
    persistence,
    publish,
    async store(...session) {
      const { session: live, end } = await publish(...session);
      await end();
      return live.id;
    },
    async [Symbol.asyncDispose]() {
      await ctx.fiber.dispose();
      await rm(root, { recursive: true });
    },
  };
}

export const turnStart = { type: "turn/start", data: { turn: 1 } } as const;

/** What somebody says, in place of an earlier event if one is named. */
export function said(text: string, replaced?: number): SessionEventDraft {
  const content = [{ type: "text", text }] as const;
  // The text is also the id, so the same text said twice gives two messages with one id.
  const data = { id: MessageId(text), role: "user", content, source: { kind: "user" } } as const;
  if (replaced === undefined) return { type: "user/message", data, surfaceOp: "append" };
  // A replacement covers exactly one event and names it as its source too: said("a2", 0) has the
  // range 0 to 0 and the sources [0].
  const seq = SessionSeq(replaced);
  return { type: "user/message", data, surfaceOp: { startSeq: seq, endSeq: seq }, sourceEventSeqs: [seq] };
}

export function titled(title: string): SessionEventDraft {
  return { type: "session/title", data: { title, messageSeqs: [], source: { kind: "user" } } };
}
