import { isJsonObject, type JsonObject, type JsonValue } from "@quorvane-ai/kiv-util-values";
import { type AnswerDraft, newCallId, type Usage } from "../answer.ts";
import { countOf, objectOf, objectsOf, textOf } from "../json-members.ts";
import type { StreamedFailure } from "../protocol.ts";
import { splitUsage, streamedFailure } from "./openai-common.ts";

/** Where compatible endpoints put their thinking. It goes back under the same name, which serves as its signature. */
export const REASONING_MEMBERS = ["reasoning_content", "reasoning"] as const;

/** The call that is being written at each `index`. Each is the key of its block. */
type OpenCalls = Map<JsonValue | undefined, { readonly id: string }>;

export function completionsReader(draft: AnswerDraft): (event: JsonObject) => StreamedFailure | undefined {
  const calls: OpenCalls = new Map();
  let hasRefused = false;
  return ({ error, usage, choices }) => {
    if (error) return streamedFailure(isJsonObject(error) ? error : { message: error });
    if (isJsonObject(usage)) draft.usage = usageOf(usage);
    const choice = objectOf(Array.isArray(choices) ? choices[0] : undefined);
    const delta = objectOf(choice.delta);
    readThinking(draft, delta);
    hasRefused ||= textOf(delta.refusal) !== "";
    draft.write("text", textOf(delta.content) || textOf(delta.refusal));
    for (const piece of objectsOf(delta.tool_calls)) readCall(draft, calls, piece);

    const reason = textOf(choice.finish_reason);
    if (reason === "") return undefined;
    if (/error|insufficient/.test(reason)) return { status: 500, words: `the answer broke off: ${reason}` };
    if (hasRefused || reason === "content_filter") draft.finishAtEnd("refusal");
    else draft.finishAtEnd(reason === "length" ? "length" : undefined);
    return undefined;
  };
}

function readThinking(draft: AnswerDraft, delta: JsonObject): void {
  // Some endpoints fill both members with the same words.
  const member = REASONING_MEMBERS.find((name) => textOf(delta[name]) !== "");
  if (member !== undefined) draft.write("thinking", textOf(delta[member]), member);
}

/** Some endpoints give no ids, and some give all calls the same index or none: there a new id tells a new call. */
function readCall(draft: AnswerDraft, calls: OpenCalls, piece: JsonObject): void {
  const { name, arguments: input } = objectOf(piece.function);
  const id = textOf(piece.id);
  let call = calls.get(piece.index);
  if (call === undefined || (textOf(name) !== "" && id !== "" && id !== call.id)) {
    call = { id };
    calls.set(piece.index, call);
    draft.endWriting();
    draft.start(call, { type: "tool-call", id: id || newCallId(), name: textOf(name), arguments: "" });
  }
  draft.append(call, isJsonObject(input) ? JSON.stringify(input) : textOf(input));
}

function usageOf(usage: JsonObject): Usage {
  const details = { cached_tokens: usage.prompt_cache_hit_tokens ?? 0, ...objectOf(usage.prompt_tokens_details) };
  return splitUsage(countOf(usage.prompt_tokens), details, countOf(usage.completion_tokens));
}
