import { type Agent, agentEvents } from "@quorvane-ai/kiv-agent";
import { waitFor } from "@quorvane-ai/kiv-util-values";
import type { Context } from "@quorvane-ai/trellon";

/** What plugins still have under way or due for an agent. Each promise settles when it is worth asking again. */
function pendingWork(ctx: Context, agent: Agent): PromiseLike<unknown>[] {
  const work: PromiseLike<unknown>[] = [];
  agentEvents(ctx, agent).emit("agent/pending-work", { waitUntil: (pending) => void work.push(pending) });
  return work;
}

/**
 * Settles when the agent is idle and nobody has work for it, or is idle after `hasFailed`: a later turn must not hide
 * a failure. False when the signal fired while only others were working.
 */
export async function whenFinished(
  ctx: Context,
  agent: Agent,
  hasFailed: () => boolean,
  signal: AbortSignal,
): Promise<boolean> {
  for (;;) {
    await agent.whenIdle();
    if (hasFailed()) return true;
    const work = pendingWork(ctx, agent);
    if (work.length === 0 && agent.status === "idle") return true;
    // One piece of work can wake the agent for a turn that fails, while another goes on.
    const failure = Promise.withResolvers<void>();
    const stopWatching = agent.ctx.on("agent/status", ({ status }) => {
      if (status === "idle" && hasFailed()) failure.resolve();
    });
    try {
      // Whoever owns a piece of work reports its failure.
      await waitFor(Promise.race([Promise.allSettled(work), failure.promise]), signal);
    } catch {
      await agent.whenIdle();
      return hasFailed();
    } finally {
      void stopWatching();
    }
  }
}
