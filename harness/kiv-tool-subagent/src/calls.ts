/*
 * Carries out the calls by which an agent starts, messages, stops and lists subagents, or asks
 * which models a child may be given. Each function takes the calling agent from the execution,
 * leaves the work to `ctx.subagents` or to the model-selection helpers, and returns text as its
 * answer. A name given for another agent is resolved from the caller's point of view before it is
 * used.
 */
import type { Agent } from "@quorvane-ai/kiv-agent";
import type { ToolExecution, ToolFilter } from "@quorvane-ai/kiv-tools";
import type { Context } from "@quorvane-ai/trellon";
import { checkChildRoute, childOptionsFor, describeModels, type ModelRequest } from "./model-selection.ts";
import type { SubagentToolConfig } from "./plugin.ts";

interface StartArguments extends ModelRequest {
  readonly description: string;
  readonly prompt: string;
  readonly name?: string;
  readonly fork?: boolean;
}

export async function startSubagent(
  ctx: Context,
  config: SubagentToolConfig,
  args: StartArguments,
  execution: ToolExecution,
): Promise<string> {
  const parent = callerOf(execution);
  const { signal } = execution;
  const prompt = textBlocks("prompt", args.prompt);
  const agentOptions = childOptionsFor(ctx, parent, args, config.modelSelection);
  // Prompt and route are checked before the activation, so a blank prompt or a refused route
  // leaves no child behind.
  await checkChildRoute(ctx, parent, agentOptions, signal);
  const { address } = await ctx.subagents.startActivation({
    provider: args.fork ? "fork" : "spawn",
    delivery: "parent",
    parent,
    signal,
    prompt,
    label: args.description,
    name: args.name,
    agentOptions,
    maxDepth: config.maxDepth,
    persona: config.persona ?? undefined,
    toolFilter: toolFilterOf(config),
  });
  return `Started subagent ${address}. You will get a notice when it has finished.`;
}

export async function sendMessage(
  ctx: Context,
  { agent, message }: { readonly agent: string; readonly message: string },
  execution: ToolExecution,
): Promise<string> {
  const sender = callerOf(execution);
  const { signal } = execution;
  const content = textBlocks("message", message);
  // The name is resolved first, and the same signal can cancel either step.
  await ctx.subagents.sendMessage(sender, await ctx.subagents.resolveName(sender, agent, signal), content, { signal });
  return `The message was delivered to ${agent}.`;
}

export async function interruptAgent(ctx: Context, name: string, execution: ToolExecution): Promise<string> {
  const { subagents } = ctx;
  const agent = callerOf(execution);
  const targetId = await subagents.resolveName(agent, name, execution.signal);
  // The comparison is by id, after resolving, so it holds whatever name the caller used for the
  // root.
  if (targetId === subagents.rootOf(agent).id) throw new Error("only a person can interrupt the lead");
  // Read before the interrupt, which may change it: the answer depends on whether there was a turn
  // to stop.
  const wasWorking = subagents.statusOf(targetId) === "working";
  subagents.interrupt(targetId, { kind: "ancestor", agent });
  return wasWorking ? `${name} was asked to stop.` : `${name} has no turn to stop.`;
}

export async function listAgents(ctx: Context, execution: ToolExecution): Promise<string> {
  const { subagents } = ctx;
  const caller = callerOf(execution);
  const root = subagents.rootOf(caller);
  // The listing starts at the root and not at the caller, so agents beside or above the caller are
  // in it too. An entry without a path shows its id. Quoting the label as JSON escapes its line
  // breaks, which keeps each agent on one line.
  const members = (await subagents.listDescendants(root.id, execution.signal)).map((entry) =>
    entry.kind === "diagnostic"
      ? `${entry.id}: unavailable (${entry.reason})`
      : `${entry.path ?? entry.id}: ${subagents.statusOf(entry.id)}, ${JSON.stringify(entry.label ?? "")}` +
        (entry.mode === "continuable" ? "" : ", takes no messages"),
  );
  // The root gets a line of its own, and any status of it but "running" is shown as waiting.
  const lead = `${subagents.namesOf(root).self}: ${root.status === "running" ? "working" : "waiting"}`;
  return [`You are ${subagents.namesOf(caller).self}.`, lead, ...members].join("\n");
}

export function listModels(ctx: Context, query: ModelRequest, execution: ToolExecution): Promise<string> {
  return describeModels(ctx, callerOf(execution), query, execution.signal);
}

function callerOf({ agent, name }: ToolExecution): Agent {
  if (agent === undefined) throw new Error(`${name} requires a calling agent`);
  return agent;
}

function textBlocks(argument: string, text: string): [{ type: "text"; text: string }] {
  // A text of nothing but white space is refused; any other is passed on untrimmed.
  if (text.trim() === "") throw new Error(`\`${argument}\` must not be empty`);
  return [{ type: "text", text }];
}

function toolFilterOf({ allowTools: allow, denyTools: deny }: SubagentToolConfig): ToolFilter | undefined {
  // With neither list set there is no filter at all. An empty array counts as set: an allowTools
  // of [] gives a filter with an empty `allow`.
  return allow || deny ? { ...(allow && { allow }), ...(deny && { deny }) } : undefined;
}
