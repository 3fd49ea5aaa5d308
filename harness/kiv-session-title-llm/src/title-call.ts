import { createUserMessage, LlmError, type LlmRuntime } from "@quorvane-ai/kiv-llm";
import type { TitleRequest, TitleResult, TitleRoute } from "@quorvane-ai/kiv-session-title";
import { deadline } from "@quorvane-ai/kiv-util-timeout";
import type { SessionTitleLlmConfig } from "./config.ts";
import { frameMessages, systemPrompt } from "./prompts.ts";
import { titleFromResponse } from "./response.ts";

const PURPOSE = "session-title";

/**
 * Has a model write a title for the request's messages, or revise `anchor`. The call is no request of the agent: the log
 * notes what was asked, and nothing of it enters the conversation.
 */
export async function generateTitle(
  llm: LlmRuntime,
  config: SessionTitleLlmConfig,
  request: TitleRequest,
  anchor?: string,
): Promise<TitleResult> {
  const { session } = request;
  const route = resolveRoute(config, request);
  using limit = deadline(request.signal, config.timeoutMs, "SESSION_TITLE_TIMEOUT");
  const { signal } = limit;
  const { reasoning, defaultMaxTokens = Infinity } = await llm.resolveModelInfo(route.provider, route.model, signal);
  signal.throwIfAborted();

  const text = frameMessages(request.messages, anchor, config.maxInputBytes);
  const messages = [createUserMessage({ content: [{ type: "text", text }], source: { kind: PURPOSE } })];
  const messageSeqs = request.messages.map(({ seq }) => seq);
  session.append("session/title-llm-request", { messages, messageSeqs, route });
  // Models list their efforts from the least up, and reasoning would use up the few tokens that a title gets.
  const leastEffort = reasoning?.efforts.find(({ id }) => id === "off") ?? reasoning?.efforts[0];
  const chunks = llm.stream({
    ...route,
    ...(leastEffort && { reasoningEffort: leastEffort.id }),
    maxTokens: Math.min(config.maxOutputTokens, defaultMaxTokens),
    system: systemPrompt(anchor),
    messages,
    sessionId: session.id,
    purpose: PURPOSE,
    signal,
  });
  try {
    return { title: await titleFromResponse(chunks), messageSeqs, model: route };
  } catch (error) {
    // The stream only knows that it was aborted, and not that its time ran out.
    signal.throwIfAborted();
    throw error;
  }
}

function resolveRoute({ provider, model }: SessionTitleLlmConfig, { route }: TitleRequest): TitleRoute {
  if (provider !== undefined && model !== undefined) return { provider, model };
  if (route !== undefined) return route;
  throw new LlmError(
    "session-title-llm: no logged request route is available; configure provider and model together",
    "NO_MODEL",
  );
}
