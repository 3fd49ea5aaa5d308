/*
 * Connects agent events to one `SessionInstructions` per live agent. Tool results tell it what
 * must be searched anew; before a step, and when context is restored after compaction, it's asked
 * which message the model still lacks. That message enters a step that leads to a request, and
 * otherwise waits in the agent's inbox. What the model already knows is judged by the messages
 * that are visible or about to be entered, so both handlers must pass on the entering ones.
 */
import { type Agent, leadsToRequest } from "@quorvane-ai/kiv-agent";
import type {} from "@quorvane-ai/kiv-compaction";
import type { UserMessage } from "@quorvane-ai/kiv-llm";
import { deepEqualJson } from "@quorvane-ai/kiv-util-values";
import type { Context } from "@quorvane-ai/trellon";
import { instructedDirectoriesProjection, isInstructionMessage } from "./changes.ts";
import { type InstructionsConfig, resolveConfig } from "./config.ts";
import { SessionInstructions } from "./session-instructions.ts";
import { observeTouches } from "./touches.ts";

export const name = "agent-instructions";
export const inject = ["sessionProjections"];

/** These may change an instruction file without naming it in `file_path`, and also when they fail. */
const UNTRACKED_WRITERS = new Set(["bash", "pwsh", "apply_patch"]);

/** Gives models the user's and the project's instruction files, and tells them when these change. */
export async function apply(ctx: Context, config: InstructionsConfig): Promise<void> {
  const instructed = await ctx.sessionProjections.register(instructedDirectoriesProjection);
  const surroundings = { ctx, settings: resolveConfig(config), instructed };
  const byAgent = new WeakMap<Agent, SessionInstructions>();
  const instructionsOf = (agent: Agent): SessionInstructions => {
    const instructions = byAgent.get(agent) ?? new SessionInstructions(surroundings, agent.session);
    byAgent.set(agent, instructions);
    return instructions;
  };

  observeTouches(ctx, (agent, path) => instructionsOf(agent).touch(path));
  ctx.on("tools/result", ({ name: tool, agent }) => {
    if (agent && UNTRACKED_WRITERS.has(tool)) instructionsOf(agent).expireSearch();
  });

  ctx.on("agent/pre-step", async (event, next) => {
    const decision = await next();
    const { agent, step, messages: claimed, signal } = event;
    const instructions = instructionsOf(agent);
    // The root is looked for again at the first step, so a marker that was added or removed in the
    // meantime takes effect. Later steps may share a recent search.
    if (step === 1) instructions.forgetProject();
    const entering = decision.kind === "enter" ? decision.messages : [];
    const desired = await instructions.desiredMessage(entering, signal);
    signal.throwIfAborted();

    const isRequest = decision.kind === "enter" && leadsToRequest(event, entering);
    // If the message is entered below, waiting ones are cleared, or a later step would enter them
    // as well.
    setPending(agent, isRequest ? undefined : desired);
    if (!isRequest || !desired) return decision;
    // Finds the place behind the last claimed message. With a and b claimed and [a, b, c]
    // entering, the index is 1 and the message goes before c. With none claimed, -1 + 1 puts it
    // first.
    const lastClaimed = entering.findLastIndex((message) => claimed.some(({ id }) => id === message.id));
    return { ...decision, messages: entering.toSpliced(lastClaimed + 1, 0, desired) };
  });

  ctx.on("compaction/restore-context", async ({ agent, entering, signal }, next) => {
    const restored = await next();
    const desired = await instructionsOf(agent).desiredMessage([...restored, ...entering], signal);
    return desired ? [desired, ...restored] : restored;
  });
}

/** Makes this the only instruction message that waits for the next step. */
function setPending(agent: Agent, desired: UserMessage | undefined): void {
  const { inbox } = agent;
  const pending = inbox.nextStep.filter(isInstructionMessage);
  const kept =
    desired &&
    pending.find(({ content, source }) => deepEqualJson([content, source], [desired.content, desired.source]));
  for (const message of pending) if (message !== kept) inbox.remove(message.id);
  if (desired && !kept) agent.inject(desired);
}
