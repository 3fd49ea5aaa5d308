/*
 * Tells the model where the harness's source is, without changing a prompt that already says so.
 * The prompt section repeats whatever paragraphs the projection found in the session, and is empty
 * for the others. Before a step that leads to a request, the hook compares what the session was
 * last told with the current text, and adds a notice only when they differ.
 */
import { join } from "node:path";
import { type Agent, createNotice, leadsToRequest, visibleMessagesOf } from "@quorvane-ai/kiv-agent";
import type {} from "@quorvane-ai/kiv-system-prompt";
import type { Context } from "@quorvane-ai/trellon";
import { legacyPromptProjection, SOURCE_PARAGRAPH } from "./legacy-prompt.ts";

export const name = "harness-dev-context";
export const inject = ["sessionProjections", "systemPrompt"];

const SOURCE_DIRECTORY = join(import.meta.dirname, "../..");
/**
 * JSON quoting escapes line breaks in the path, which the search for legacy paragraphs would
 * refuse.
 */
const SOURCE_TEXT = `${SOURCE_PARAGRAPH.prefix}${JSON.stringify(SOURCE_DIRECTORY)}${SOURCE_PARAGRAPH.suffix}`;

/** For work on the harness itself: tells models where its source is. */
export async function apply(ctx: Context): Promise<void> {
  const legacyPrompts = await ctx.sessionProjections.register(legacyPromptProjection);

  // A prompt that holds these paragraphs keeps them, or the provider's cache of the whole session would be lost.
  ctx.systemPrompt.section({
    name: "harness:development",
    order: ctx.systemPrompt.getSectionOrder("HARNESS_DEVELOPMENT"),
    text: ({ scope }) => {
      const session = (scope as Partial<Agent> | undefined)?.session;
      if (!session) return "";
      const { source, web } = legacyPrompts.stateOf(session);
      return [source, web].filter(Boolean).join("\n\n");
    },
    interpolate: false,
  });

  ctx.on("agent/pre-step", async (event, next) => {
    const decision = await next();
    if (decision.kind === "reject" || !leadsToRequest(event, decision.messages)) return decision;
    const { session } = event.agent;
    const [notice] = visibleMessagesOf(session, name).at(-1)?.content ?? [];
    // The latest visible notice outranks the prompt, so after a move from "/old" one notice is
    // enough, though the prompt still names "/old".
    const told = notice?.type === "text" ? notice.text : legacyPrompts.stateOf(session).source;
    if (told === SOURCE_TEXT) return decision;
    return { ...decision, messages: [...decision.messages, createNotice(name, SOURCE_TEXT)] };
  });
}
