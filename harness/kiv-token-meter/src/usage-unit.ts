import type { TokenUsage } from "@quorvane-ai/kiv-llm";
import type { SessionEvent } from "@quorvane-ai/kiv-session";
import type { ProjectionDefinition } from "@quorvane-ai/kiv-session-projection";
import { isCount } from "@quorvane-ai/kiv-util-values";
import { schemaOf, shape } from "./stored-form.ts";

/** The tokens of all answers of a session, as their providers counted them. */
export type SessionTokenUsage = Required<
  Pick<TokenUsage, "inputTokens" | "outputTokens" | "cacheReadTokens" | "cacheWriteTokens">
>;

const schema = schemaOf<SessionTokenUsage>(
  "token usage",
  shape({ inputTokens: isCount, outputTokens: isCount, cacheReadTokens: isCount, cacheWriteTokens: isCount }),
);

export const tokenUsageUnit: ProjectionDefinition<SessionTokenUsage, SessionTokenUsage> = {
  key: "token-usage",
  stateVersion: 1,
  stateSchema: schema,
  init: () => ({ inputTokens: 0, outputTokens: 0, cacheReadTokens: 0, cacheWriteTokens: 0 }),
  apply(sum, event) {
    const usage = event.type === "assistant/message" ? event.data.usage : undefined;
    if (usage === undefined) return sum;
    return {
      inputTokens: sum.inputTokens + usage.inputTokens,
      outputTokens: sum.outputTokens + usage.outputTokens,
      cacheReadTokens: sum.cacheReadTokens + (usage.cacheReadTokens ?? 0),
      cacheWriteTokens: sum.cacheWriteTokens + (usage.cacheWriteTokens ?? 0),
    };
  },
  wire: { view: (sum) => sum, viewSchema: schema },
};

/** The size of the request that a usage was reported for. Cached tokens fill the window like any others. */
export function usagePressure({ inputTokens, cacheReadTokens = 0, cacheWriteTokens = 0 }: TokenUsage): number {
  return inputTokens + cacheReadTokens + cacheWriteTokens;
}

/** The usage that tells how full the context is. No request is empty: a server that reports 0 hasn't counted. */
export function reportedUsage(event: SessionEvent): TokenUsage | undefined {
  const usage = event.type === "assistant/message" ? event.data.usage : undefined;
  return usage !== undefined && usagePressure(usage) > 0 ? usage : undefined;
}
