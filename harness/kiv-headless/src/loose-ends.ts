import type { Agent } from "@quorvane-ai/kiv-agent";
import type {} from "@quorvane-ai/kiv-goal";
import type { JobRegistry } from "@quorvane-ai/kiv-jobs";
import { errorChain } from "@quorvane-ai/kiv-llm";
import type {} from "@quorvane-ai/kiv-subagent";
import type { Context } from "@quorvane-ai/trellon";

type TextSink = Pick<NodeJS.WritableStream, "write">;

/** The sources of messages that count as delivered once they are in an inbox. Nobody sends them a second time. */
const SENT_ONCE = new Set(["schedule", "subagent-message", "subagent-settled"]);

/** Cancels the agent's turn and what waits for it, but keeps reminders and its children's reports for the next run. */
export function interrupt(agent: Agent): void {
  const { inbox } = agent;
  agent.cancel({ kind: "user" }, { keepInbox: true });
  agent.session.whenAppendable(() => {
    for (const { id, source } of [...inbox.nextStep, ...inbox.nextTurn]) {
      if (!SENT_ONCE.has(source.kind)) inbox.remove(id);
    }
  });
}

/** Ends the agent's children. Their notices wake nobody, and tell the next run that it waits for them in vain. */
export async function stopChildren(ctx: Context, agent: Agent, stderr: TextSink): Promise<void> {
  const manager = ctx.get("subagents")?.manager;
  await manager?.drainDescendants([agent]).catch((error: unknown) => stderr.write(`kiv: ${errorChain(error)}\n`));
}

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
