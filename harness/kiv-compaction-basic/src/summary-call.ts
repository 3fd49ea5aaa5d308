import {
  BlockAssembler,
  type CallOptions,
  type ContentBlock,
  createUserMessage,
  type FinishReason,
  LlmError,
  type LlmRuntime,
  type ModelInfo,
  type ModelMessage,
  type UserMessage,
} from "@quorvane-ai/kiv-llm";
import type { Session } from "@quorvane-ai/kiv-session";
import type { TargetPolicy } from "./config.ts";
import { EXCERPT_NOTE, SUMMARY_REQUEST } from "./prompts.ts";
import type { SummarizationInput } from "./span.ts";

/** Has a model summarise a span. The call is no request of the agent: it leaves no header and no answer in the log. */
export async function requestSummary(
  llm: LlmRuntime,
  policy: TargetPolicy,
  input: SummarizationInput,
  session: Session,
  signal: AbortSignal,
): Promise<string> {
  const provider = policy.summarizationProvider || policy.target.provider;
  const model = policy.summarizationModel || policy.target.model;
  const info = await llm.resolveModelInfo(provider, model, signal);
  const request: CallOptions = {
    provider,
    model,
    // A provider refuses a cap above its model's own.
    maxTokens: Math.min(policy.maxTokens, info.defaultMaxTokens ?? Infinity),
    ...input,
    messages: [...sendable(input.messages, info), fromEngine(SUMMARY_REQUEST)],
    sessionId: session.id,
    purpose: "compaction",
    signal,
  };
  const assembler = new BlockAssembler();
  for await (const chunk of llm.stream(request)) {
    assembler.push(chunk);
    if (chunk.type === "finish") assertFinished(chunk.reason);
  }
  return summaryIn(assembler.blocks());
}

/** The span in an order that the model takes. */
function sendable(messages: readonly ModelMessage[], { systemPromptUpdate }: ModelInfo): ModelMessage[] {
  const ordered =
    systemPromptUpdate === "in-history"
      ? [...messages]
      : [...messages.filter(({ role }) => role === "system"), ...messages.filter(({ role }) => role !== "system")];
  const first = ordered.findIndex(({ role }) => role === "user" || role === "assistant");
  return ordered[first]?.role === "assistant" ? ordered.toSpliced(first, 0, fromEngine(EXCERPT_NOTE)) : ordered;
}

function assertFinished(finish: FinishReason): void {
  if (finish.kind === "error" || finish.kind === "aborted") throw LlmError.fromFailure(finish.failure);
  if (finish.kind === "max-tokens") {
    throw new LlmError("summarization truncated at the token cap (incomplete checkpoint)", "MAX_TOKENS");
  }
}

/** A model that calls a tool went on with the work: what it said before that is no summary. */
function summaryIn(content: readonly ContentBlock[]): string {
  if (content.some(({ type }) => type === "tool-call")) {
    throw new LlmError("summarization answered with a tool call instead of a summary", "MALFORMED_RESPONSE");
  }
  const texts = content.flatMap((block) => (block.type === "text" ? block.text : []));
  const summary = texts.join("\n").trim();
  if (summary === "") throw new LlmError("summarization answered without text", "EMPTY_RESPONSE");
  return summary;
}

function fromEngine(text: string): UserMessage {
  return createUserMessage({ content: [{ type: "text", text }], source: { kind: "compaction" } });
}
