import { SessionTitleProviderId } from "@quorvane-ai/kiv-session-title";
import {
  generateTitle,
  resolveSessionTitleLlmConfig,
  type SessionTitleLlmConfig,
} from "@quorvane-ai/kiv-session-title-llm";
import type { Context } from "@quorvane-ai/trellon";

export const name = "session-title-first-prompt-llm";
export const inject = ["llm", "sessionTitle"];

/** One model call for a session. Its title stays with the first prompt, also when it is refreshed later. */
export function apply(ctx: Context, config: SessionTitleLlmConfig): void {
  const settings = resolveSessionTitleLlmConfig(config);
  ctx.sessionTitle.register({
    id: SessionTitleProviderId(name),
    automatic: "first-prompt",
    generate: (request) => generateTitle(ctx.llm, settings, { ...request, messages: request.messages.slice(0, 1) }),
  });
}
