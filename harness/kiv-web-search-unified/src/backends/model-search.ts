// The backends that have a model use the search tool of its own server.
import { WebError, type WebSource } from "@quorvane-ai/kiv-web";
import { jsonOf, messagesSearchBody, messagesSearchSources, recordsIn, sourceOf } from "@quorvane-ai/kiv-web/wire";
import { bearer, defineBackend, excerptOf, httpExchange } from "./backend.ts";

/**
 * The limit for the text around a citation; the Anthropic sources don't pass through it.
 */
const SNIPPET_CHARS = 240;

export const anthropic = defineBackend(
  "anthropic",
  { endpoint: "https://api.anthropic.com/v1/messages", apiKeyEnv: "ANTHROPIC_API_KEY" },
  (search) => {
    const { query, apiKey, model = "claude-haiku-4-5" } = search;
    const request = {
      headers: { "anthropic-version": "2023-06-01" },
      keyHeaders: { "x-api-key": apiKey },
      body: messagesSearchBody(query, { model, maxTokens: 1024, maxUses: 1 }),
    };
    return httpExchange(search, request, (answer) => {
      const sources = messagesSearchSources(jsonOf(answer));
      // An empty list passes as a search without hits. Only undefined is taken for a search that
      // never ran, and it becomes an error.
      if (sources !== undefined) return { sources };
      throw new WebError(
        "anthropic returned no web_search_tool_result blocks; native web search may not have triggered",
        "WEB_PROVIDER_ERROR",
      );
    });
  },
);

/**
 * The sources are the pages that the model cites in its text, so an answer without citations gives
 * an empty list and no error.
 */
export const openai = defineBackend(
  "openai",
  { endpoint: "https://api.openai.com/v1/responses", apiKeyEnv: "OPENAI_API_KEY" },
  (search) => {
    const { query, model = "gpt-4.1-mini" } = search;
    const body = { model, input: `Search the web for: ${query}`, tools: [{ type: "web_search" }] };
    return httpExchange(search, { keyHeaders: bearer(search), body }, (answer) => ({
      sources: citedSources(jsonOf(answer)),
    }));
  },
);

/** The pages that a Responses answer cites, each once, with the words that cite it. */
function citedSources(answer: unknown): WebSource[] {
  // Output items of other types are dropped, since only the content of messages is read for
  // citations.
  const blocks = recordsIn(answer, "output")
    .filter(({ type }) => type === "message")
    .flatMap((message) => recordsIn(message, "content"));
  // Keyed by the address that sourceOf() returns. The first citation of a page wins, and the order
  // of first mention is kept.
  const sources = new Map<string, WebSource>();
  for (const { type: blockType, text, annotations } of blocks) {
    // The offsets of an annotation count within the text of its own block, so a block without text
    // is skipped.
    if (blockType !== "output_text" || typeof text !== "string") continue;
    for (const { type, url, title, start_index: start, end_index: end } of recordsIn(annotations)) {
      // In "Cats sleep a lot", 5 to 10 gives "sleep". Offsets that are missing, equal or reversed
      // give an empty snippet, but the page still counts.
      const cited = typeof start === "number" && typeof end === "number" && end > start ? text.slice(start, end) : "";
      // An offset may fall inside a surrogate pair; toWellFormed() replaces the half that is left
      // over.
      const snippet = excerptOf(cited.toWellFormed().trim(), SNIPPET_CHARS);
      const source = type === "url_citation" && sourceOf({ url, title, snippet });
      if (source && !sources.has(source.url)) sources.set(source.url, source);
    }
  }
  return [...sources.values()];
}
