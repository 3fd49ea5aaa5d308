import { SessionTitleProviderId } from "@quorvane-ai/kiv-session-title";
import {
  generateTitle,
  resolveSessionTitleLlmConfig,
  type SessionTitleLlmConfig,
} from "@quorvane-ai/kiv-session-title-llm";
import type { Context } from "@quorvane-ai/trellon";

export const name = "session-title-all-prompts-llm";
export const inject = ["llm", "sessionTitle"];

/** One model call for each prompt, so that the title follows the work. */
export function apply(ctx: Context, config: SessionTitleLlmConfig): void {
  const settings = resolveSessionTitleLlmConfig(config);
  ctx.sessionTitle.register({
    id: SessionTitleProviderId(name),
    automatic: "all-prompts",
    generate(request) {
      // A fallback is only the start of a prompt, and not worth keeping.
      const anchor = request.currentTitle?.source.kind === "provider" ? request.currentTitle.title : undefined;
      return generateTitle(ctx.llm, settings, request, anchor);
    },
  });
}
