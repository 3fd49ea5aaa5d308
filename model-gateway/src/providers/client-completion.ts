/*
 * Runs one chat request through the multi-provider client and turns the collected answer into a
 * gateway completion. The order matters: the thinking levels decide the call options, the options
 * decide whether a thinking budget applies, and that goes into binding the history before anything
 * is streamed. While the answer streams, text and thinking reach the listener; tool calls, usage
 * and the replay data come only from the finished answer. The digest from the binding leaves with
 * the replay data, so that a later request can hand it back.
 */
import type { JsonObject } from "@plenvaro/contracts";
import type * as Client from "@quorvane-ai/kiv-llm-client";
import type { Answer, AnswerStream, CallOptions, Conversation, Model } from "@quorvane-ai/kiv-llm-client";
import type { CompletionHints, ProviderCompletion, ProviderRequest, TokenUsage, ToolChoice } from "../call.ts";
import { CONTENT_REFUSED, ProviderError } from "../errors.ts";
import { routeEffortOf, type RouteFacts } from "../wire/hint-fields.ts";
import { toolNameMap } from "../wire/tool-names.ts";
import { clientHistoryOf } from "./client-conversation.ts";
import { declaredTools } from "./declared-tools.ts";

export type ChatRequest = Omit<ProviderRequest, "meta">;

/** One model of the multi-provider client, and the way to it. */
export interface ClientRoute {
  model: Model;
  stream: (conversation: Conversation, options: CallOptions) => AnswerStream;
  /** For calls that name no effort. */
  defaultEffort?: () => string | undefined;
  /** Hears how many earlier turns went out without their signed thinking. */
  onThinkingOmitted?: (count: number) => void;
}

/** A server without such a source never loads the client. */
export function loadClient(): Promise<typeof Client> {
  // The type import at the top is erased, so only this call loads the package. Later calls get the
  // same module from the module cache.
  return import("@quorvane-ai/kiv-llm-client");
}

/** A completion through the multi-provider client. The client's own errors pass, for the caller to classify. */
export async function completeOnClient(route: ClientRoute, request: ChatRequest): Promise<ProviderCompletion> {
  const { model, defaultEffort, onThinkingOmitted } = route;
  const names = toolNameMap(request.tools);
  const client = await loadClient();
  const levels = client.supportedThinkingLevels(model);
  const effort = reasoningOf(model, request, request.tool_choice, { efforts: levels }, defaultEffort);
  // Either field can switch thinking off, and this wins over whatever effort was worked out above.
  const isOff = request.thinking === "off" || request.reasoning_effort === "off";
  const { tools, forcedTool } = declaredTools(request);
  // An effort that isn't among the model's levels leaves `reasoning` undefined instead of going
  // out as an unknown value.
  const options: CallOptions = {
    reasoning: isOff ? "off" : levels.find((level) => level === effort),
    maxTokens: request.max_output_tokens,
    temperature: request.temperature,
    signal: request.signal,
    forcedTool,
  };
  // `digests` is keyed by the message objects themselves, so the messages in `history` have to
  // stay the same objects until they are bound.
  const { digests, ...history } = clientHistoryOf(request.messages, model.api, model.id);
  const isManual = client.thinkingBudget(model, options) !== undefined;
  const bound = client.bindThinkingToPrefix({ ...history, tools }, model.api, digests, isManual, onThinkingOmitted);
  const answer = await client.collectAnswer(route.stream(bound.context, options), (event) => {
    // Fragments of a tool call aren't passed on, since their input can be parsed only once it is
    // complete.
    if (event.type !== "delta" || event.of === "tool-call") return;
    request.on_delta?.({ type: event.of === "text" ? "text" : "reasoning", text: event.text });
  });
  if (answer.stopReason === "refusal") {
    throw new ProviderError("the model declined to answer", { code: CONTENT_REFUSED, usage: usageOf(answer) });
  }
  return {
    ...spokenPart(answer, names, (text) => client.toolInput(text, request.bad_arguments_key)),
    ...thoughtPart(answer, bound.digest),
    usage: usageOf(answer),
  };
}

/** A model that has to call a certain tool may not think. */
export function reasoningOf(
  model: Pick<Model, "reasoning">,
  hints: CompletionHints,
  toolChoice: ToolChoice | undefined,
  facts: RouteFacts | undefined,
  defaultEffort?: () => string | undefined,
): string | undefined {
  // When this gives undefined because of the model or the forced tool, `defaultEffort` isn't asked
  // at all.
  return model.reasoning && toolChoice === undefined ? routeEffortOf(facts, hints, defaultEffort) : undefined;
}

function spokenPart(
  { message: { content }, stopReason }: Answer,
  names: ReadonlyMap<string, string>,
  inputOf: (text: string) => JsonObject,
): Pick<ProviderCompletion, "text" | "tool_calls"> {
  // At the output cap, the call that was being written has only some of its input.
  const cutOff = stopReason === "length" ? content.at(-1) : undefined;
  // `cutOff` is compared by identity. With stop reason "length", content of text, call A and call
  // B gives only A, while call A followed by text keeps A, because the text was what got cut. A
  // name missing from the map stays as the model wrote it.
  const calls = content
    .filter((block) => block.type === "tool-call")
    .filter((call) => call !== cutOff)
    .map((call) => ({ id: call.id, name: names.get(call.name) ?? call.name, input: inputOf(call.arguments) }));
  const text = content.map((block) => (block.type === "text" ? block.text : "")).join("");
  return { text, ...(calls.length > 0 && { tool_calls: calls }) };
}

function thoughtPart(
  { message: { api, model, content } }: Answer,
  prefix: string | undefined,
): Pick<ProviderCompletion, "reasoning" | "reasoning_replay"> {
  // The blocks lose their `type` here, and `thinkingOf` in the conversation code puts it back on
  // replay. A block with empty thinking still counts: the replay is then returned without
  // `reasoning`.
  const blocks = content.filter((block) => block.type === "thinking").map(({ type: _type, ...block }) => block);
  const reasoning = blocks.map(({ thinking }) => thinking).join("");
  return {
    ...(reasoning !== "" && { reasoning }),
    ...(blocks.length > 0 && {
      reasoning_replay: { kind: api, model, blocks, ...(prefix !== undefined && { prefix }) },
    }),
  };
}

/**
 * The client counts cached input apart, the gateway includes it: input 100, cacheRead 900 and
 * cacheWrite 50 become 1050 input tokens, 900 of them cached.
 */
function usageOf({ usage: { input, output, cacheRead, cacheWrite } }: Answer): TokenUsage {
  return {
    input_tokens: input + cacheRead + cacheWrite,
    output_tokens: output,
    cached_tokens: cacheRead,
    ...(cacheWrite > 0 && { cache_write_tokens: cacheWrite }),
  };
}
