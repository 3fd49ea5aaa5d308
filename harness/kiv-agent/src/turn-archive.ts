import type { SessionId } from "@quorvane-ai/kiv-brand";
import type { Context } from "@quorvane-ai/trellon";
import type { Agent } from "./agent.ts";

/** Something that is still going on in a session. */
export interface SessionActivity {
  readonly kind: string;
  readonly items?: readonly unknown[];
}

interface SessionQuery {
  readonly sessionId: SessionId;
}

declare module "@quorvane-ai/trellon" {
  interface Events {
    /** What keeps a session from being archived. Each listener puts its own before the others'. */
    "workspace/session-activity"(
      query: SessionQuery,
      next: () => Promise<readonly SessionActivity[]>,
    ): Promise<readonly SessionActivity[]>;
    /** A session is to be archived: all that goes on in it has to end. */
    "workspace/session-stop"(query: SessionQuery): unknown;
  }
}

/** Keeps a session out of the archive while its agent has a turn. */
export function installTurnArchiveAdmission(ctx: Context, lookup: (id: SessionId) => Agent | undefined): void {
  ctx.on("workspace/session-activity", async ({ sessionId }, next) => {
    const wasRunning = lookup(sessionId)?.status === "running";
    const others = await next();
    return wasRunning ? [{ kind: "turn" }, ...others] : others;
  });
  ctx.on("workspace/session-stop", ({ sessionId }) => {
    const agent = lookup(sessionId);
    if (agent?.status === "running") agent.cancel({ kind: "user" });
  });
}
