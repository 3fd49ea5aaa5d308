import type { Agent } from "@quorvane-ai/kiv-agent";
import type {} from "@quorvane-ai/kiv-goal";
import type { JobRegistry } from "@quorvane-ai/kiv-jobs";
import type { Context } from "@quorvane-ai/trellon";

type TextSink = Pick<NodeJS.WritableStream, "write">;

/** Ends the agent's jobs while its log can still record that, and names them. */
export async function stopJobs(jobs: JobRegistry | undefined, agent: Agent, stderr: TextSink): Promise<void> {
  const stopped = (await jobs?.stopAll(agent.id, "the run has ended")) ?? [];
  for (const { id, label } of stopped) stderr.write(`kiv: stopped background job ${id}: ${JSON.stringify(label)}\n`);
}

/** Says when a goal ends unachieved, which the model's last answer needn't show. Returns the way to stop. */
export function noteBlockedGoal(ctx: Context, agent: Agent, stderr: TextSink): () => Promise<void> {
  return ctx.on("goal/changed", ({ agent: owner, change }) => {
    const reason = change.operation === "block" && change.goal?.blockedReason;
    if (owner === agent && reason) stderr.write(`kiv: the goal is blocked (${reason.code}): ${reason.message}\n`);
  });
}
