import type { Agent, ModelSelection } from "@quorvane-ai/kiv-agent";
import { ReasoningEffortId } from "@quorvane-ai/kiv-brand";
import type {} from "@quorvane-ai/kiv-plan-mode";
import type { SessionId } from "@quorvane-ai/kiv-session";
import type { Context } from "@quorvane-ai/trellon";
import { assertAdoptable } from "./adoption.ts";
import type { Task } from "./command-line.ts";
import type { HeadlessConfig } from "./config.ts";
import { interrupt, noteBlockedGoal, stopChildren, stopJobs } from "./loose-ends.ts";
import { holdStepsForMcpServers } from "./mcp-start.ts";
import { whenFinished } from "./pending-work.ts";
import { streamReasoning } from "./reasoning-echo.ts";
import { noteRetries } from "./retry-notes.ts";
import { type RunSummary, summarize } from "./run-summary.ts";
import { submit, summarizeSubmission } from "./submission.ts";

const DEFAULT_ROUTE = { provider: "quorvane-official", model: "quorvane-1" };

export interface RunSite {
  readonly ctx: Context;
  readonly config: HeadlessConfig;
  readonly stderr: Pick<NodeJS.WritableStream, "write">;
  /** Fires when the process is asked to end. */
  readonly signal: AbortSignal;
}

/** Has an agent answer a prompt. When it settles, the session's log is on the disk. */
export async function runTask(site: RunSite, task: Task, newSession: SessionId): Promise<RunSummary> {
  const { ctx, stderr } = site;
  holdStepsForMcpServers(ctx, stderr);
  const agent = await openAgent(site, task.session, newSession);
  stderr.write(`kiv: session ${agent.id}\n`);
  const interruption = new AbortController();
  // Registered after the agent, so that it comes before the agent's own end, which would be taken for the cause.
  const letFinish = ctx.fiber.collect(() => {
    interrupt(agent);
    interruption.abort();
  });
  const stops = [
    streamReasoning(ctx, agent, stderr),
    noteRetries(ctx, agent, stderr),
    noteBlockedGoal(ctx, agent, stderr),
  ];
  // Taken now, because an interrupted run no longer finds them.
  const jobs = ctx.get("jobs");
  const planMode = ctx.get("planMode");
  const firstSeq = agent.session.seq;
  const submission = await submit(ctx, agent, task.prompt, interruption.signal);
  const hasFailed = (): boolean => (summarize(agent.session, firstSeq).reason?.kind ?? "completed") !== "completed";
  const isFinished =
    submission.kind !== "interrupted" &&
    (submission.kind === "failed" || (await whenFinished(ctx, agent, hasFailed, interruption.signal)));
  // An interrupted harness is ending them already.
  if (!interruption.signal.aborted) await stopChildren(ctx, agent, stderr);
  await stopJobs(jobs, agent, stderr);
  letFinish();
  // A switch waits for the next step, which this run doesn't have.
  planMode?.onBoundary(agent.session);
  // At once, because an agent that is being ended lets its session go. Its end would only log a failure.
  await ctx.sessions.flush(agent.session);
  await Promise.all(stops.map((stop) => stop()));
  if (submission.kind === "failed") throw submission.error;
  const summary = summarizeSubmission(submission, agent.session, firstSeq);
  return isFinished ? summary : { ...summary, reason: { kind: "aborted", reason: { kind: "user" } } };
}

async function openAgent(
  { ctx, config, signal }: RunSite,
  stored: SessionId | undefined,
  newSession: SessionId,
): Promise<Agent> {
  const cwd = process.cwd();
  const selection = selectionOf(config);
  const agentOptions = { ...selection, ...(config.maxTokens && { maxTokens: config.maxTokens }) };
  if (stored === undefined) {
    return (await ctx.agents.create({ sessionId: newSession, meta: { cwd }, agentOptions, signal })).agent;
  }

  await checkStored(ctx, stored, cwd, signal);
  const { agent } = await ctx.agents.resume({ resumeSessionId: stored, agentOptions, signal });
  // Otherwise a session whose model turned out not to exist could never be resumed.
  if (config.provider || config.model) agent.model.select(selection);
  return agent;
}

/** Looks at the log before anybody writes to it: a session that is refused stays as it is. */
async function checkStored(ctx: Context, id: SessionId, cwd: string, signal: AbortSignal): Promise<void> {
  const log = await ctx.sessionPersistence.open(id, "read", { signal });
  try {
    const { events } = await log.read(0, undefined, { signal });
    assertAdoptable(log.header, events, id, cwd);
  } finally {
    await log.close();
  }
}

function selectionOf({ provider, model, reasoningEffort }: HeadlessConfig): ModelSelection {
  return {
    provider: provider || DEFAULT_ROUTE.provider,
    model: model || DEFAULT_ROUTE.model,
    ...(reasoningEffort && { reasoningEffort: ReasoningEffortId(reasoningEffort) }),
  };
}
