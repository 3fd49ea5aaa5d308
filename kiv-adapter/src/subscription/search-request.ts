import { isJsonObject, type JsonObject } from "@quorvane-ai/kiv-util-values";

export interface SearchLocale {
  language: string;
  /** A country code. */
  market?: string;
}

export interface WebSearchTool {
  /** By default true. With null the subscription decides. */
  externalWebAccess?: boolean | null;
  /** Whether the search is told the market as the person's location. */
  userLocation?: boolean;
  /** Whether the answer lists the pages that the search consulted, besides those it cites. */
  includeSources?: boolean;
}

export function codexSearchInput(query: string, maxResults: number, locale?: SearchLocale): string {
  const market = locale?.market ? `; target market: ${locale.market}` : "";
  return [
    `Search query: ${query}`,
    "Search the web for exactly this query first, keeping operators such as site: unchanged.",
    ...(locale === undefined ? [] : [`Search language: ${locale.language}${market}.`]),
    `Then list up to ${maxResults} of the most relevant pages you actually found, one per line:`,
    "- <one sentence on what the page says about the query> <citation>",
    "No introduction and no conclusion.",
  ].join("\n");
}

/** A Responses request with the provider's own web search among its tools. */
export function withCodexWebSearch(
  payload: unknown,
  { tool = {}, market }: { tool?: WebSearchTool; market?: string } = {},
): JsonObject | undefined {
  if (!isJsonObject(payload)) return undefined;
  const { externalWebAccess = true, userLocation, includeSources } = tool;
  const search = {
    type: "web_search",
    ...(externalWebAccess !== null && { external_web_access: externalWebAccess }),
    ...(userLocation && market && { user_location: { type: "approximate", country: market } }),
  };
  const { tools, include } = payload;
  return {
    ...payload,
    tools: [...(Array.isArray(tools) ? tools : []), search],
    ...(includeSources && { include: [...(Array.isArray(include) ? include : []), "web_search_call.action.sources"] }),
  };
}
