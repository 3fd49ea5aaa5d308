import type { JsonObject } from "@quorvane-ai/kiv-util-values";
import type { WebSource } from "../records.ts";
import { recordsIn, sourceOf, textOf } from "./answer-fields.ts";

export interface MessagesSearchLimits {
  readonly model: string;
  readonly maxTokens: number;
  /** How often the model may search. */
  readonly maxUses: number;
}

/** A request of the Messages protocol that has a model use the search tool of its own server. */
export function messagesSearchBody(query: string, { model, maxTokens, maxUses }: MessagesSearchLimits): JsonObject {
  return {
    model,
    max_tokens: maxTokens,
    messages: [{ role: "user", content: `Search the web for: ${query}` }],
    tools: [{ type: "web_search_20250305", name: "web_search", max_uses: maxUses }],
  };
}

/** The hits in the answer, each address once. Nothing when the model has not searched. */
export function messagesSearchSources(answer: unknown): WebSource[] | undefined {
  const blocks = recordsIn(answer, "content");
  const results = blocks.filter(({ type }) => type === "web_search_tool_result");
  if (results.length === 0) return undefined;

  const snippets = firstCitations(blocks);
  const sources = new Map<string, WebSource>();
  for (const { type, url, title, page_age: publishedAt } of results.flatMap((block) => recordsIn(block, "content"))) {
    const source = type === "web_search_result" && sourceOf({ url, title, snippet: snippets.get(url), publishedAt });
    if (source && !sources.has(source.url)) sources.set(source.url, source);
  }
  return [...sources.values()];
}

/** The hits themselves have no readable text. What the model quotes from them has. */
function firstCitations(blocks: readonly Record<string, unknown>[]): Map<unknown, string> {
  const citations = blocks.filter(({ type }) => type === "text").flatMap((block) => recordsIn(block, "citations"));
  const byUrl = new Map<unknown, string>();
  for (const { url, cited_text: cited } of citations) {
    const text = textOf(cited);
    if (text !== undefined && !byUrl.has(url)) byUrl.set(url, text);
  }
  return byUrl;
}
