import { type ContentBlock, errorChain, type TextBlock } from "@quorvane-ai/kiv-llm";
import type { SpillReference } from "@quorvane-ai/kiv-spill";
import { estimateContent } from "@quorvane-ai/kiv-token-meter";
import type { ToolExecution } from "@quorvane-ai/kiv-tools";
import { assertPositiveInteger } from "@quorvane-ai/kiv-util-timeout";
import { type Resolved, Schema } from "@quorvane-ai/plaxen";
import type { Context } from "@quorvane-ai/trellon";
import { fitText } from "./fit-text.ts";

export const name = "spill-policy";
export const inject = ["spillStore"];

export const Config = Schema.object({
  maxInlineTokens: Schema.number().default(12_000).description("A tool result with more text than this is shortened."),
}).default({});

const GAP = "\n\n[... middle omitted ...]\n\n";

/** Keeps an oversized tool result in the spill store, and shows the model its head, its tail and where the whole is. */
export function apply(ctx: Context, { maxInlineTokens }: NonNullable<Resolved<typeof Config>>): void {
  assertPositiveInteger("spill-policy: maxInlineTokens", maxInlineTokens);
  ctx.on(
    "tools/post-execute",
    async (execution, result, next) => {
      const decision = await next();
      if (decision.kind !== "accept" || !isShortenable(execution)) return decision;
      // A new value is rendered only after the hooks, and the old content may hold just what it was to replace.
      if (decision.value !== undefined && decision.content === undefined) return decision;
      const content = decision.content ?? result.content;
      const texts = content.filter((block) => block.type === "text");
      if (estimateContent(texts) <= maxInlineTokens) return decision;

      const whole = texts.map(({ text }) => text).join("\n");
      const saved = await save(ctx, execution, whole);
      if (saved === undefined) return decision;
      const others = content.filter((block) => block.type !== "text");
      return { ...decision, content: [excerpt(whole, saved, maxInlineTokens), ...others] };
    },
    // Outermost, so that it sees what the other hooks have made of a result.
    { prepend: true },
  );
}

/** `read` is how a saved result is opened, and the result of a nested call goes to a program and not to the model. */
function isShortenable({ name: toolName, parent }: ToolExecution): boolean {
  return toolName !== "read" && parent === undefined;
}

async function save(ctx: Context, execution: ToolExecution, content: string): Promise<SpillReference | undefined> {
  const { agent, name: toolName, callId } = execution;
  if (agent === undefined) return undefined;
  try {
    return await ctx.spillStore.saveText({
      owner: { sessionId: agent.session.id },
      source: { kind: "tool", toolName, callId, label: "result" },
      suggestedName: `${toolName}.txt`,
      content,
    });
  } catch (error) {
    ctx.logger.warn(
      "%s",
      `spill-policy: saveText failed for ${toolName}: ${errorChain(error)}; the result stays whole`,
    );
    return undefined;
  }
}

/** The locator comes last, where it outlives a later pruning of the result's middle. */
function excerpt(whole: string, { bytes, locator, retrievalHint }: SpillReference, maxTokens: number): ContentBlock {
  const price = (block: TextBlock): number => estimateContent([block]);
  const notice = `\n\n[The complete result (${bytes} bytes) is saved at: ${locator}\n${retrievalHint}]`;
  const budget = (maxTokens - price({ type: "text", text: GAP + notice })) / 2;
  const head = fitText(whole, budget, false, price);
  const tail = fitText(whole.slice(head.length), budget, true, price);
  return { type: "text", text: head + GAP + tail + notice };
}
