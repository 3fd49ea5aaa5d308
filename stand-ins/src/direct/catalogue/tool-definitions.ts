import type { RunRequest, ToolDefinition } from "@plenvaro/contracts/runs";
import {
  READ_AMAZON_REVIEWS_TOOL,
  READ_INSTAGRAM_ACCOUNTS_TOOL,
  readAmazonReviewsDef,
  readInstagramAccountsDef,
  YOUTUBE_TRANSCRIPT_DEF,
  YOUTUBE_TRANSCRIPT_TOOL,
} from "./research-tools.ts";
import { orderTools } from "./tool-names.ts";

const DEFINITIONS = new Map<string, (price: number | undefined) => ToolDefinition>([
  [READ_AMAZON_REVIEWS_TOOL, readAmazonReviewsDef],
  [READ_INSTAGRAM_ACCOUNTS_TOOL, readInstagramAccountsDef],
  [YOUTUBE_TRANSCRIPT_TOOL, () => YOUTUBE_TRANSCRIPT_DEF],
]);

/** Nothing for a tool that its own feature describes. `prices` are credits by tool name. */
export function catalogueToolDef(name: string, prices?: Record<string, number>): ToolDefinition | undefined {
  return DEFINITIONS.get(name)?.(prices?.[name]);
}

/** The definitions of a run's allowed tools, in tool order. */
export function toolDefs({ tools, tool_prices }: RunRequest): ToolDefinition[] {
  const ofFeatures = new Map(tools.definitions?.map((definition) => [definition.name, definition]));
  return orderTools(tools.allow).map(
    (name) =>
      catalogueToolDef(name, tool_prices) ??
      ofFeatures.get(name) ?? { name, description: `stand-in tool ${name}`, input_schema: { type: "object" } },
  );
}
