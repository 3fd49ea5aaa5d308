/*
 * Ties running subagents to the archiving of the sessions above them, by way of three hooks. One
 * reports running descendants as activity, one cancels them, and one rejects a step of an agent
 * that has an archived ancestor. They share one lookup, which prefers the ancestors on record for
 * a resident and otherwise walks the session headers.
 */
import type { Agent } from "@quorvane-ai/kiv-agent";
import { errorChain } from "@quorvane-ai/kiv-llm";
import type { Session, SessionId } from "@quorvane-ai/kiv-session";
import type { Context } from "@quorvane-ai/trellon";
import type { SubagentIdentity } from "./records/descriptor.ts";

/** What this package uses of the workspace registry. */
interface WorkspaceRegistry {
  readonly archivedSessionIds: readonly SessionId[];
}

/** A session's running descendants keep it out of the archive, stop when it goes there, and take no step afterwards. */
export function installSubagentArchiveAdmission(
  ctx: Context,
  residentAncestors: (agent: Agent) => readonly SessionId[] | undefined,
  identityOf: (session: Session) => SubagentIdentity | undefined,
): void {
  const ancestorsOf = (agent: Agent): readonly SessionId[] => residentAncestors(agent) ?? headerAncestors(ctx, agent);
  const runningBelow = (id: SessionId): Agent[] =>
    ctx.agents.list().filter((agent) => agent.status === "running" && ancestorsOf(agent).includes(id));

  ctx.on("workspace/session-activity", async ({ sessionId }, next) => {
    // The label falls back to the agent's id if its session yields no identity.
    const items = runningBelow(sessionId).map(({ id, session }) => ({ id, label: identityOf(session)?.label ?? id }));
    const others = await next();
    return items.length > 0 ? [{ kind: "subagent", items }, ...others] : others;
  });
  ctx.on("workspace/session-stop", ({ sessionId }) => {
    // Each cancellation has its own try, so that one failure doesn't leave the remaining children
    // running.
    for (const child of runningBelow(sessionId)) {
      try {
        child.cancel({ kind: "parent" });
      } catch (error) {
        ctx.logger.warn(
          "%s",
          `subagent: cancelling "${child.id}" for an archived Session failed: ${errorChain(error)}`,
        );
      }
    }
  });
  ctx.on("agent/pre-step", async ({ agent }, next) => {
    // Looked up anew for every step. Without a registry nothing counts as archived, and the step
    // goes on to the next handler.
    const registry = ctx.get("workspaceRegistry") as WorkspaceRegistry | undefined;
    const isArchived = registry && ancestorsOf(agent).some((id) => registry.archivedSessionIds.includes(id));
    return isArchived ? ({ kind: "reject" } as const) : next();
  });
}

/** From the direct parent upwards, as far as the first one that isn't live. */
export function headerAncestors(ctx: Context, agent: Agent): SessionId[] {
  // Starting with the agent's own id ends the walk if the parent links form a circle. The set
  // keeps insertion order: for c below b below a it holds c, b, a, and the slice leaves b, a. A
  // parent that isn't live is still listed, but nothing above it can be found.
  const seen = new Set([agent.id]);
  let header: Session["header"] | undefined = agent.session.header;
  while (header?.origin === "subagent" && header.parentSession !== undefined && !seen.has(header.parentSession)) {
    seen.add(header.parentSession);
    header = ctx.agents.get(header.parentSession)?.session.header;
  }
  return [...seen].slice(1);
}
