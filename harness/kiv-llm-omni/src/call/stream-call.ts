/*
 * Runs a model call from the runtime's request to its stream of chunks. The options, conversation
 * and headers are prepared in turn, and the client's events are then translated as they arrive.
 * The digest of the prompt links calls: it is recorded with this answer and compared when a later
 * call sends the answer back.
 */
import { type CallOptions, LlmError, type StreamChunk } from "@quorvane-ai/kiv-llm";
import {
  bindThinkingToPrefix,
  type CallOptions as StreamOptions,
  type Model,
  ModelClientError,
  type ModelRegistry,
  thinkingBudget,
} from "@quorvane-ai/kiv-llm-client";
import type { Context } from "@quorvane-ai/trellon";
import type { ProviderSettings } from "../config.ts";
import { resolveReasoningLevel } from "../routes/model-facts.ts";
import { chunkTranslator } from "./answer-chunks.ts";
import { convertRequest } from "./conversation.ts";
import { clientFailure } from "./failure.ts";
import type { RequestImages } from "./input-content.ts";
import { requestHeaders } from "./request-headers.ts";

/** One model of one route, as the configuration was when the call was prepared. */
export interface CallRoute {
  readonly settings: ProviderSettings;
  readonly registry: ModelRegistry;
  readonly model: Model;
  /**
   * Asked once for each call, at its start, so a key that has changed is picked up by the next
   * call.
   */
  readonly apiKey: () => Promise<string | undefined>;
  readonly imageTarget: RequestImages["targetOf"];
}

/** Runs one call. The connection to the provider ends with it, however it ends. */
export async function* streamCall(
  ctx: Context,
  route: CallRoute,
  call: CallOptions,
): AsyncGenerator<StreamChunk, void, undefined> {
  const { settings, registry, model } = route;
  const { sessionId, purpose, signal } = call;
  // Comes first so that stop sequences are refused before images are read or headers prepared.
  const options = streamOptions(route, call, await route.apiKey());
  const images = { attachments: ctx.get("attachments"), targetOf: route.imageTarget, signal };
  const { conversation, digests } = await convertRequest(call, model, images, (reason) => {
    ctx.logger.warn("llm-omni: an earlier answer goes back without its signatures: %s", reason);
  });
  const isManual = thinkingBudget(model, options) !== undefined;
  // Needs the finished conversation and the digests of its earlier answers. The context it returns
  // is what must be sent, since thinking that no longer fits the prompt has been left out of it.
  const { context, digest } = bindThinkingToPrefix(conversation, model.api, digests, isManual, (count) => {
    ctx.logger.debug("llm-omni: the prompt has changed, so %d earlier answers go without their thinking", count);
  });
  // The configured headers are the last word of the waterfall if no listener answers others.
  // Session id and purpose are left out of the description when the call has none.
  const headers = await requestHeaders(
    settings.headers ?? {},
    {
      provider: model.provider,
      model: model.id,
      baseURL: model.baseUrl,
      ...(sessionId !== undefined && { sessionId }),
      ...(purpose !== undefined && { purpose }),
    },
    (request, configured) => ctx.waterfall("llm-omni/request-headers", request, configured, () => configured),
  );
  const chunksOf = chunkTranslator(digest);
  try {
    // The prepared headers are added to the options here; streamOptions doesn't set any.
    for await (const events of registry.stream(model, context, { ...options, headers })) {
      for (const chunk of chunksOf(events)) yield chunk;
    }
  } catch (error) {
    // Client errors become the runtime's, with a code of its own. Anything else thrown while
    // streaming passes through unchanged, as do errors from the preparation above, which lies
    // outside the try.
    throw error instanceof ModelClientError ? clientFailure(error) : error;
  }
}

/**
 * An absent stop list counts as empty. One entry is enough to refuse the call, as dropping it
 * silently would let the answer run on past it.
 */
function streamOptions({ settings, model }: CallRoute, call: CallOptions, apiKey: string | undefined): StreamOptions {
  const { reasoningEffort, maxTokens, temperature, stop = [], sessionId, signal } = call;
  if (stop.length > 0) throw new LlmError("omni cannot send stop sequences", "INVALID_REQUEST");
  // "off" is passed on like any level: told nothing, many models reason.
  const reasoning = resolveReasoningLevel(model, reasoningEffort);
  return { ...profileOptions(settings), apiKey, reasoning, maxTokens, temperature, sessionId, signal };
}

/**
 * A null setting becomes undefined, so that the client sees it as not given.
 */
function profileOptions(settings: ProviderSettings): StreamOptions {
  return {
    thinkingBudgets: settings.thinkingBudgets ?? undefined,
    cacheRetention: settings.cacheRetention ?? undefined,
    transport: settings.transport ?? undefined,
    timeoutMs: settings.timeoutMs ?? undefined,
    websocketConnectTimeoutMs: settings.websocketConnectTimeoutMs ?? undefined,
    // Whether a call is tried again is the agent's to decide.
    maxRetries: 0,
  };
}
