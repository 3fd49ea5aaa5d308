/*
 * Keeps the sessions of remote assist in one map, which routes open, end and extend with replay
 * ids, and to which a socket door attaches a ChannelEnd. Whatever touches an existing session goes
 * through liveSession first. The caller gets the same map, so it can read the state and talk
 * through the channel.
 */
import { randomUUID } from "node:crypto";
import type { Context } from "hono";
import { z } from "zod";
import { ChannelEnd } from "./channel-end.ts";
import { type CloudFrame, jsonBodyOf, Refusal } from "./frame.ts";

export interface AssistSession {
  workspace_id: string;
  /**
   * An ended session stays in the map for the caller to read, but liveSession treats it as absent.
   */
  isEnded: boolean;
  replays: string[];
  /** The newest socket of the server. A support person attaches with a frame "helper", again on each socket. */
  channel?: ChannelEnd;
}

/** The sessions of remote assist, by their ids. */
export function addAssist(frame: CloudFrame): Map<string, AssistSession> {
  const sessions = new Map<string, AssistSession>();

  function liveSession(session_id: string | null | undefined, workspace_id: string): AssistSession {
    const session = sessions.get(session_id ?? "");
    // Unknown, foreign and ended sessions give the same 404. For an unknown id the optional
    // chaining yields undefined, which differs from the workspace's id.
    if (session?.workspace_id !== workspace_id || session.isEnded) throw new Refusal(404, "not_found", "没有这次协助");
    return session;
  }
  const sessionOf = (c: Context) => liveSession(c.req.param("id"), frame.workspaceOf(c));

  frame.app.post("/v1/assist/sessions", async (c) => {
    const workspace_id = frame.workspaceOf(c);
    await jsonBodyOf(c, z.strictObject({ minutes: z.int().min(1).max(120) }));
    const session_id = `as_${randomUUID()}`;
    sessions.set(session_id, { workspace_id, isEnded: false, replays: [] });
    return c.json({ data: { session_id } }, 201);
  });
  frame.socketDoors.set("/v1/assist/connect", ({ searchParams }, workspace_id) => {
    // Checked before the handler is handed over, so a refused session never gets a channel.
    const session = liveSession(searchParams.get("session_id"), workspace_id);
    return (socket) => void (session.channel = new ChannelEnd(socket));
  });
  frame.app.delete("/v1/assist/sessions/:id", (c) => {
    sessionOf(c).isEnded = true;
    return c.body(null, 204);
  });
  frame.app.post("/v1/assist/sessions/:id/replay", async (c) => {
    const { replays } = sessionOf(c);
    replays.push((await jsonBodyOf(c, z.strictObject({ replay_session_id: z.string() }))).replay_session_id);
    return c.body(null, 204);
  });
  return sessions;
}
