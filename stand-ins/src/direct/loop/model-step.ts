import { randomBytes } from "node:crypto";
import { modelRetryNote } from "@plenvaro/contracts/runs";
import type { Completion, CompletionRequest, ToolCall, ToolSpec } from "@plenvaro/model-gateway";
import { BAD_TOOL_ARGS_KEY } from "../guards/tool-gate.ts";
import { defaultToolInput } from "../orders/default-inputs.ts";
import { COMPACT_STEP, MODEL_RETRY_STEP, MODEL_STREAMING_STEP, MODEL_SWITCH_STEP } from "../progress-steps.ts";
import { compactHistory, historyTokens } from "../prompt/history.ts";
import type { ToolChoiceGateway } from "../prompt/tool-choice.ts";
import { reportProgress, type Turn } from "./running-turn.ts";

/** The estimate counts four characters a token, and Chinese takes far more: this is well below what models hold. */
const DEFAULT_CONTEXT_TOKENS = 48_000;
/** Compaction breaks the provider's cache, so it makes room for several steps at once. */
const COMPACT_TO = 0.6;
const STREAMING_SIGN_MS = 20_000;

/** Asks the model what to do next, and adds its answer to the history. */
export async function takeStep(turn: Turn, gateway: ToolChoiceGateway): Promise<{ text: string; calls: ToolCall[] }> {
  const request = requestFor(turn, turn.prompt.tools);
  const forced = missingGrounding(turn);
  const completion = await (forced === undefined
    ? gateway.complete(request)
    : gateway.completeWithToolChoice({ ...request, tool_choice: { type: "tool", name: forced } }));
  book(turn, completion);

  const { text, reasoning, reasoning_replay } = completion;
  const calls = (completion.tool_calls ?? [])
    .map((call) => withOwnId(turn, call))
    .map((call) => (call.name === forced ? withDefaults(turn, call) : call));
  // Providers refuse an assistant message that holds nothing.
  if (calls.length > 0 || text.trim() !== "") {
    const tool_calls = calls.length > 0 ? calls : undefined;
    turn.messages.push({ role: "assistant", content: text, tool_calls, reasoning, reasoning_replay });
  }
  if (calls.length > 0) show(turn, text);
  return { text, calls };
}

/** Asks the model for words alone. Whatever it calls is not run. */
export async function askForText(turn: Turn, gateway: ToolChoiceGateway, tools: ToolSpec[]): Promise<string> {
  const completion = await gateway.complete(requestFor(turn, tools));
  book(turn, completion);
  return completion.text;
}

function requestFor(turn: Turn, tools: ToolSpec[]): CompletionRequest {
  compact(turn);
  const { id: run_id, workspace_id, actor, runtime } = turn.request;
  const { assignment_id, role_id, person_id } = actor;
  return {
    model: runtime.model,
    reasoning_effort: runtime.reasoning_effort,
    messages: [...turn.messages],
    ...(tools.length > 0 && { tools }),
    cache_breakpoints: turn.prompt.cache_breakpoints,
    meta: { workspace_id, assignment_id, role_id, person_id, run_id, purpose: "run" },
    bad_arguments_key: BAD_TOOL_ARGS_KEY,
    signal: turn.signal,
    on_delta: signOfLife(turn),
    on_retry: (retry) => reportProgress(turn, MODEL_RETRY_STEP, modelRetryNote(retry)),
  };
}

/** Counts a step, and throws when the run was stopped during it. What had come in by then is still shown. */
function book(turn: Turn, { usage, switch_message, text }: Completion): void {
  turn.steps += 1;
  for (const key of ["input_tokens", "output_tokens", "cached_tokens", "cache_write_tokens", "cost_base"] as const) {
    turn.usage[key] += usage[key] ?? 0;
  }
  if (switch_message) reportProgress(turn, MODEL_SWITCH_STEP, switch_message);
  if (turn.signal.aborted) show(turn, text);
  turn.signal.throwIfAborted();
}

function show(turn: Turn, text: string): void {
  if (text.trim() === "") return;
  turn.said = text;
  turn.sink({ type: "text.delta", text });
}

/** The results of the last step stay: the model hasn't read them yet. */
function compact(turn: Turn): void {
  const { messages, prompt, request } = turn;
  const limit = request.runtime.context_tokens ?? DEFAULT_CONTEXT_TOKENS;
  const lastStep = messages.findLastIndex(({ role }) => role === "assistant");
  if (lastStep < 0 || historyTokens(messages, prompt.tools) <= limit) return;
  const unread = messages.slice(lastStep);
  const read = compactHistory(messages.slice(0, lastStep), prompt.tools, limit - historyTokens(unread, []), COMPACT_TO);
  if (read.compacted === 0) return;
  turn.messages = [...read.messages, ...unread];
  reportProgress(turn, COMPACT_STEP, read.compacted);
}

function missingGrounding({ request: { tools }, calls }: Turn): string | undefined {
  return tools.grounding?.find((name) => tools.allow.includes(name) && !calls.some(({ tool }) => tool === name));
}

/** Some models give every call the same id. Providers refuse such a history, and a result would fit any of the calls. */
function withOwnId({ callIds }: Turn, call: ToolCall): ToolCall {
  const id = callIds.has(call.id) ? `call_${randomBytes(12).toString("hex")}` : call.id;
  callIds.add(id);
  return { ...call, id };
}

function withDefaults({ request, orders }: Turn, call: ToolCall): ToolCall {
  return Object.keys(call.input).length > 0 ? call : { ...call, input: defaultToolInput(call.name, request, orders) };
}

function signOfLife(turn: Turn): () => void {
  let last = Date.parse(turn.clock.now());
  return () => {
    const now = Date.parse(turn.clock.now());
    if (now - last < STREAMING_SIGN_MS) return;
    last = now;
    reportProgress(turn, MODEL_STREAMING_STEP);
  };
}
