/*
 * Searches with Parallel's remote MCP tool. The query goes out both as the objective and as the
 * single search query, and the text of the answer is itself JSON, which is parsed again to reach
 * the list of results.
 */
import { randomUUID } from "node:crypto";
import { headOfText } from "@quorvane-ai/kiv-output-retention";
import type { WebSource } from "@quorvane-ai/kiv-web";
import { recordsIn, sourceOf, textOf } from "@quorvane-ai/kiv-web/wire";
import { defineBackend } from "./backend.ts";
import { CLIENT_NAME, mcpExchange } from "./mcp-call.ts";
import { parsed } from "./mcp-envelope.ts";

const SNIPPET_CHARS = 240;
/** One for the life of the process, so that installations aren't taken for one user. */
const SESSION_ID = randomUUID();

export const parallel = defineBackend("parallel", { endpoint: "https://search.parallel.ai/mcp" }, (search) =>
  mcpExchange(search, {
    backendId: "parallel",
    toolName: "web_search",
    args: { objective: search.query, search_queries: [search.query], session_id: SESSION_ID, model_name: CLIENT_NAME },
    read: (text) => recordsIn(parsed(text), "results").map(sourceInResult),
  }),
);

function sourceInResult({ url, title, excerpts, publish_date: date }: Record<string, unknown>): WebSource | undefined {
  // Only the first excerpt is used. Without one this is an empty string, so the length can be read
  // below.
  const excerpt = (Array.isArray(excerpts) && textOf(excerpts[0])) || "";
  // A date that arrives as the word "null" counts as no date.
  return sourceOf({
    url,
    title,
    snippet: excerpt.length > SNIPPET_CHARS ? `${headOfText(excerpt, SNIPPET_CHARS)}…` : excerpt,
    publishedAt: date === "null" ? undefined : date,
  });
}
