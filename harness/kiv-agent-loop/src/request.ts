/*
 * Gathers what a model request consists of, then turns it into call options and logs what is new
 * about it. A briefing is made first, from the agent's tools, the assembled prompt and the model's
 * resolved settings; recording takes that briefing and appends header, context and tool changes,
 * in this order. The session's latest request header links one request to the next: settings are
 * carried over from it, tool declarations continue it, and an equal one is not logged again.
 */
import { requestProposal } from "@quorvane-ai/kiv-agent";
import {
  type CallConfig,
  type CallOptions,
  createMessage,
  LlmError,
  type LlmRuntime,
  type ModelInfo,
} from "@quorvane-ai/kiv-llm";
import { canonicalHeader, headerEquals, type RequestHeader, type Session } from "@quorvane-ai/kiv-session";
import type { AssembledPrompt, ToolSet } from "@quorvane-ai/kiv-system-prompt";
import { waitFor } from "@quorvane-ai/kiv-util-values";
import type { Step } from "./running-turn.ts";
import { systemFirst } from "./system-messages.ts";
import { planTools } from "./tool-changes.ts";

/** What a request is made of, beside the conversation. */
export interface Briefing {
  readonly prompt: AssembledPrompt;
  readonly toolSet: ToolSet;
  /** What the agent asks for. */
  readonly proposal: CallConfig;
  /** The same with the model's defaults. */
  readonly config: CallConfig;
  /** Absent when the model could not be looked up. */
  readonly model?: ModelInfo;
}

export async function briefingOf(step: Step, chosenTools?: ToolSet): Promise<Briefing> {
  const { agent, ctx, signal } = step.turn;
  // Tools passed in by the caller spare the lookup. Promise.resolve accepts a plain value as well
  // as a promise, and the wait is tied to the turn's signal.
  const toolSet = chosenTools ?? (await waitFor(Promise.resolve(ctx.tools.toolSetOf(agent)), signal));
  const prompt = ctx.systemPrompt.assemble({ scope: agent, toolSet });
  const proposal = proposedConfig(step);
  return { prompt, toolSet, proposal, ...(await resolveCall(ctx.llm, proposal, signal)) };
}

/** Notes in the log what is new about a request, and returns the request. */
export function recordRequest(step: Step, briefing: Briefing): CallOptions {
  const { agent, signal } = step.turn;
  const { session } = agent;
  const { config, model, prompt } = briefing;
  const messages = session.messages();
  // Read this before recordHeader runs. Afterwards the session's header would be the new one, and
  // a change of model or tools could no longer be seen.
  const previous = session.requestHeader();
  const followsChanges = model?.toolUpdate !== undefined;
  const isSameModel = previous?.config.provider === config.provider && previous.config.model === config.model;
  // After a switch from model "m" to "n" nothing counts as declared, so planTools starts again
  // from the wanted tools.
  const declared = followsChanges && isSameModel ? previous.tools : undefined;
  const { tools, changes } = planTools(prompt.tools, declared, messages, followsChanges);

  recordHeader(session, canonicalHeader({ config, adapterDefaults: adapterDefaultsOf(briefing), tools }));
  recordContext(session, config.provider, model?.context?.contextWindow);
  if (changes.length > 0) {
    const message = createMessage({ role: "developer", content: changes, source: { kind: "tools" } });
    // Relies on recordHeader above: either it has just appended a header, or an equal one is
    // already in the log.
    const headerSeq = latestHeaderSeq(session);
    session.append("developer/message", { message, headerSeq }, { surfaceOp: "append" });
    // The list was read before the append, so this request needs the message added by hand to tell
    // the model about its tools.
    messages.push(message);
  }
  return {
    ...config,
    messages: model?.systemPromptUpdate === "in-history" ? messages : systemFirst(messages),
    tools,
    sessionId: session.id,
    signal,
  };
}

/** The selected model, with the other wishes of earlier requests and of the agent's options. */
function proposedConfig({ modelSelection, turn: { agent } }: Step): CallConfig {
  if (modelSelection === undefined) {
    throw new LlmError(`agent "${agent.id}" has no model: select one, or configure a provider and a model`, "NO_MODEL");
  }
  const previous = agent.session.requestHeader();
  // An earlier effort is not carried over. If the last request used "high" and the selection names
  // no effort, the proposal has none, and the model's default can apply.
  const { reasoningEffort: _, ...kept } = previous === undefined ? modelSelection : requestProposal(previous);
  const { maxTokens } = agent.options;
  // Later spreads win: the selection overrides earlier settings, and the agent's maxTokens
  // overrides both.
  return { ...kept, ...modelSelection, ...(maxTokens !== undefined && { maxTokens }) };
}

async function resolveCall(
  llm: LlmRuntime,
  proposal: CallConfig,
  signal: AbortSignal,
): Promise<Pick<Briefing, "config" | "model">> {
  try {
    const info = await llm.resolveModelInfo(proposal.provider, proposal.model, signal);
    return { config: llm.resolveCallWithInfo(proposal, info).config, model: info };
  } catch {
    // A cancelled lookup has to end the step here, and not pass for a model that could not be
    // looked up.
    signal.throwIfAborted();
    // The request runs into the same failure. There it is recorded, and may be retried.
    return { config: proposal };
  }
}

function adapterDefaultsOf({ proposal, config }: Briefing): RequestHeader["adapterDefaults"] {
  // Marks values that were resolved but not asked for: a proposal without maxTokens and a config
  // with 4096 give { maxTokens: true }.
  return {
    ...(proposal.reasoningEffort === undefined && config.reasoningEffort !== undefined && { reasoningEffort: true }),
    ...(proposal.maxTokens === undefined && config.maxTokens !== undefined && { maxTokens: true }),
  };
}

function recordHeader(session: Session, header: RequestHeader): void {
  const previous = session.requestHeader();
  if (previous === undefined || !headerEquals(previous, header)) session.append("request/header", { header });
}

function recordContext(session: Session, provider: string, contextWindow: number | undefined): void {
  const previous = session.requestContext();
  if (previous?.provider === provider && previous.contextWindow === contextWindow) return;
  session.append("request/context", { provider, ...(contextWindow !== undefined && { contextWindow }) });
}

function latestHeaderSeq(session: Session) {
  // Searches from the newest event back, so the first header found is the one in force.
  for (let seq = session.seq - 1; seq >= 0; seq -= 1) {
    const event = session.eventAt(seq);
    if (event?.type === "request/header") return event.seq;
  }
  throw new Error(`session "${session.id}" has no request header`);
}
