/*
 * Builds a model provider for an endpoint that speaks the OpenAI HTTP API: chat completions and
 * the model listing, plus embeddings and transcription when a model for them is configured. All of
 * these share one endpoint object, whose refusal hook recognizes a used-up Quorvane balance and
 * reports it. A chat request is turned into a body by `chatBody`, which settles thinking and
 * effort before it adds tools and hints, and the answer is read with the map that leads tool names
 * back to the caller's own.
 */
import type { JsonObject } from "@plenvaro/contracts";
import { wireToolName } from "@quorvane-ai/kiv-llm/wire";
import type { CallMeta, CompletionHints, ModelRef, ProviderRequest } from "../call.ts";
import { ProviderError } from "../errors.ts";
import type { ListedModel, ModelProvider } from "../provider.ts";
import { isQuorvaneQuotaFailure, quorvaneQuotaError } from "../sources/quota-errors.ts";
import { numberOf, objectOf, objectsOf, stringOf } from "../wire/answer-fields.ts";
import { chatUsageOf, readChatAnswer } from "../wire/chat-answer.ts";
import { callEndpoint, type EndpointOptions, fetchJson, type HeaderMap } from "../wire/endpoint.ts";
import { hintFields, routeEffortOf, type RouteFacts } from "../wire/hint-fields.ts";
import { isQuorvaneModel, quorvaneChatEffortFields, quorvaneChatHistory } from "../wire/quorvane-thinking.ts";
import { toolNameMap } from "../wire/tool-names.ts";
import { toWireMessages } from "../wire/wire-messages.ts";
import { transcribeAt } from "./openai-transcription.ts";

/**
 * `refusalOf` is left out because the provider sets its own, after spreading these options into
 * the endpoint.
 */
export interface OpenAiCompatibleOptions extends Omit<EndpointOptions, "refusalOf"> {
  ref: ModelRef;
  /** With it, the provider has `embed`. */
  embeddingModel?: string;
  /** With it, the provider has `transcribe`. */
  transcriptionModel?: string;
  /** For the source with a Quorvane API key, which is told when the balance is used up. */
  quorvaneBalance?: { onBalance(exhausted: boolean): void };
  /** The product's cloud learns from these who is calling. */
  requestHeaders?: (meta: CallMeta) => HeaderMap | undefined;
  /** The efforts that the endpoint declares for the model. No other is sent, since a strict endpoint would refuse it. */
  routeFacts?: () => RouteFacts | undefined;
  defaultEffort?: () => string | undefined;
}

/** For every source that speaks the OpenAI HTTP API. */
export function openaiCompatibleProvider(options: OpenAiCompatibleOptions): ModelProvider {
  const { ref, embeddingModel, transcriptionModel, quorvaneBalance, requestHeaders } = options;
  const endpoint: EndpointOptions = {
    ...options,
    // Undefined means that this hook has no special error for the refusal. Only a source with
    // `quorvaneBalance` gets the quota error, and the balance is reported before that error is
    // returned.
    refusalOf(status, body) {
      if (!quorvaneBalance || !isQuorvaneQuotaFailure(status, body)) return undefined;
      quorvaneBalance.onBalance(true);
      return quorvaneQuotaError("api_key", status);
    },
  };

  const provider: ModelProvider = {
    ref,
    // A thinking Quorvane model refuses a forced tool.
    supports_tool_choice: !isQuorvaneModel(ref.model),
    async complete(request) {
      // The map is built from the same tools that go out in the body, so that calls in the answer
      // can be given their original names.
      const toolNames = toolNameMap(request.tools);
      const sent = { path: "/chat/completions", body: chatBody(options, request), signal: request.signal };
      return callEndpoint(endpoint, { ...sent, headers: requestHeaders?.(request.meta) }, (answer) =>
        readChatAnswer(answer, request, toolNames),
      );
    },
    async listModels() {
      const listing = await fetchJson(endpoint, { path: "/models" });
      if (!Array.isArray(listing.data)) throw new ProviderError("这个地址回的不是模型清单（没有 data 数组）");
      return normalizeModels(
        objectsOf(listing.data).map(({ id, owned_by }) => ({ id: stringOf(id), from: stringOf(owned_by) })),
      );
    },
  };
  // The methods are added only when configured, so their presence tells a caller what the provider
  // can do.
  if (embeddingModel)
    provider.embed = (texts, meta) => embedAt(endpoint, embeddingModel, texts, requestHeaders?.(meta));
  if (transcriptionModel) provider.transcribe = (audio) => transcribeAt(endpoint, transcriptionModel, audio);
  return provider;
}

/**
 * Ids are trimmed, rows without one are dropped, and the first row of an id wins. Rows "b", " a "
 * and "b" give a, b. The order is by plain string comparison, so capitals come before small
 * letters.
 */
export function normalizeModels(rows: readonly { id?: string; from?: string }[]): ListedModel[] {
  const models = new Map<string, ListedModel>();
  for (const row of rows) {
    const id = row.id?.trim();
    if (id && !models.has(id)) models.set(id, { id, ...(row.from && { owned_by: row.from }) });
  }
  return [...models.values()].sort((a, b) => (a.id < b.id ? -1 : 1));
}

function chatBody(options: OpenAiCompatibleOptions, request: ProviderRequest): JsonObject {
  const { model } = options.ref;
  // Preparing the history can itself decide that thinking is off. This has to come first, because
  // the effort and hint fields below must follow that decision and not the caller's wish.
  const { messages, thinking_off } = quorvaneChatHistory(model, request.messages, request.thinking);
  const hints: CompletionHints = thinking_off ? { ...request, thinking: "off" } : request;
  // This effort is fitted to what the route declares and goes into `hintFields`. The Quorvane
  // fields further down start from the unfitted effort instead, and being spread later, they win
  // where both set the same field.
  const reasoning_effort = routeEffortOf(options.routeFacts?.(), hints, options.defaultEffort);
  return {
    model,
    messages: toWireMessages(messages),
    ...toolFields(request),
    seed: request.seed,
    ...hintFields(model, { ...hints, reasoning_effort }, true),
    ...quorvaneChatEffortFields(model, hints.reasoning_effort ?? options.defaultEffort?.(), hints.thinking),
    // Also without a listener: a long answer then shows signs of life, and isn't taken for a silent provider.
    stream: true,
    stream_options: { include_usage: true },
  };
}

/**
 * Without tools nothing is returned, not even a `tool_choice`, which would name a tool that the
 * request doesn't declare.
 */
function toolFields({ tools = [], tool_choice }: ProviderRequest): JsonObject {
  if (tools.length === 0) return {};
  // When two tools share a wire name, the later one replaces the earlier but keeps its place: a, b
  // and a second a go out as the second a, then b.
  const distinct = new Map(tools.map((tool) => [wireToolName(tool.name), tool]));
  return {
    tools: [...distinct].map(([name, { description, input_schema = { type: "object", properties: {} } }]) => ({
      type: "function",
      function: { name, description, parameters: input_schema },
    })),
    tool_choice: tool_choice && { type: "function", function: { name: wireToolName(tool_choice.name) } },
  };
}

function embedAt(endpoint: EndpointOptions, model: string, texts: string[], headers: HeaderMap | undefined) {
  return callEndpoint(endpoint, { path: "/embeddings", body: { model, input: texts }, headers }, async (answer) => {
    const { data, usage } = await answer.json();
    const rows = objectsOf(data);
    // Callers can match vectors to texts only by position, so a missing or extra row fails the
    // whole call.
    if (rows.length !== texts.length) {
      throw new ProviderError(`embeddings returned ${rows.length} rows for ${texts.length} inputs`);
    }
    // An entry that isn't a number becomes 0, which keeps the vector's length. A row without an
    // array becomes an empty vector.
    const vectors = rows.map(({ embedding }) =>
      Array.isArray(embedding) ? embedding.map((x) => numberOf(x) ?? 0) : [],
    );
    // The zeros come after the spread, so they override whatever the usage reader found for output
    // and cost.
    return { vectors, usage: { ...chatUsageOf(objectOf(usage)), output_tokens: 0, cost_base: 0 } };
  });
}
