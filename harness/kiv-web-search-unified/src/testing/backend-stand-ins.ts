import { type Hit, LocalSite, messagesSearchAnswer, type Page, strictService } from "@quorvane-ai/kiv-web/testing";
import { z } from "zod";
import { BACKENDS } from "../backends/index.ts";
import { mcpStandIn } from "./mcp-stand-in.ts";

export interface BackendStandIns extends AsyncDisposable {
  /** Serves each backend at "/<id>". */
  readonly site: LocalSite;
  /** The plugin's setting of that name. */
  readonly backends: Record<string, { endpoint: string }>;
  /** The keys that the stand-ins take, by the names of their credentials. */
  readonly keys: Record<string, string>;
}

type StandIn = (hits: readonly Hit[], key: string) => Page;

/**
 * The ids must be spelled as in BACKENDS: the pages come from this table but the endpoints from
 * that list, so a backend missing here would get an address without a page of its own.
 */
const STAND_INS: Readonly<Record<string, StandIn>> = {
  // The hits travel as one text of labelled lines, not as JSON. The strict schema rejects an
  // argument that it doesn't name.
  exa: (hits) =>
    mcpStandIn(
      "web_search_exa",
      z.strictObject({ query: z.string(), numResults: z.int(), category: z.string().optional() }),
      hits
        .map(({ url, title, snippet }) => `Title: ${title}\nURL: ${url}\nHighlights:\n${snippet}`)
        .join("\n\n---\n\n"),
    ),
  // The date is the string "null", not a JSON null, so a reader that takes any string would report
  // it as a date.
  parallel: (hits) =>
    mcpStandIn(
      "web_search",
      z.strictObject({
        objective: z.string(),
        search_queries: z.array(z.string()),
        session_id: z.string(),
        model_name: z.string(),
      }),
      JSON.stringify({
        results: hits.map(({ snippet, ...hit }) => ({ ...hit, excerpts: [snippet], publish_date: "null" })),
      }),
    ),
  duckduckgo: (hits) =>
    strictService({ method: "GET", required: { q: "string" }, optional: ["df", "kl"] }, hits.map(resultHtml).join("")),
  searxng: (hits) =>
    strictService(
      { method: "GET", required: { q: "string", format: { is: "json" } }, optional: ["time_range", "language"] },
      { results: withSnippetAs("content", hits) },
    ),
  brave: (hits, key) =>
    strictService(
      {
        method: "GET",
        headers: { "x-subscription-token": key },
        required: { q: "string" },
        optional: ["count", "freshness", "country", "search_lang"],
      },
      { web: { results: withSnippetAs("description", hits) } },
    ),
  tavily: (hits, key) =>
    strictService(
      {
        method: "POST",
        headers: { authorization: `Bearer ${key}` },
        required: { query: "string", max_results: "number" },
        optional: ["include_answer", "time_range"],
      },
      { results: withSnippetAs("content", hits) },
    ),
  serper: (hits, key) =>
    strictService(
      {
        method: "POST",
        headers: { "x-api-key": key },
        required: { q: "string" },
        optional: ["num", "tbs", "hl", "gl"],
      },
      { organic: hits.map(({ url, ...hit }) => ({ ...hit, link: url })) },
    ),
  // The key is a query parameter here, not a header.
  mojeek: (hits, key) =>
    strictService(
      { method: "GET", required: { q: "string", fmt: { is: "json" }, api_key: { is: key } }, optional: ["t"] },
      { response: { results: withSnippetAs("desc", hits) } },
    ),
  anthropic: (hits, key) =>
    strictService(
      {
        method: "POST",
        headers: { "x-api-key": key, "anthropic-version": "2023-06-01" },
        required: { model: "string", max_tokens: "number", messages: "object", tools: "object" },
      },
      messagesSearchAnswer(hits),
    ),
  // The first output item has no content, so a reader has to pass over it to reach the message.
  openai: (hits, key) =>
    strictService(
      {
        method: "POST",
        headers: { authorization: `Bearer ${key}` },
        required: { model: "string", input: "string", tools: { is: [{ type: "web_search" }] } },
      },
      { output: [{ type: "web_search_call" }, { type: "message", content: hits.map(citingText) }] },
    ),
};

/** All backends on this machine, each as strict as its service. */
export async function startBackendStandIns(hitsOf: (id: string) => readonly Hit[]): Promise<BackendStandIns> {
  // Both the page and the returned keys derive the key from the id, so they agree.
  const keyOf = (id: string): string => `the-secret-of-${id}`;
  const pages = Object.entries(STAND_INS).map(([id, standIn]) => [`/${id}`, standIn(hitsOf(id), keyOf(id))]);
  const site = await LocalSite.start(Object.fromEntries(pages));
  // A backend without a credential name adds an empty array, which flatMap drops.
  const keys = BACKENDS.flatMap(({ id, defaults: { apiKeyEnv } }) => (apiKeyEnv ? [[apiKeyEnv, keyOf(id)]] : []));
  return {
    site,
    backends: Object.fromEntries(BACKENDS.map(({ id }) => [id, { endpoint: `${site.origin}/${id}` }])),
    keys: Object.fromEntries(keys),
    [Symbol.asyncDispose]: () => site[Symbol.asyncDispose](),
  };
}

/**
 * With "desc", a hit { url, title, snippet } becomes { url, title, desc }.
 */
function withSnippetAs(member: string, hits: readonly Hit[]): object[] {
  return hits.map(({ snippet, ...hit }) => ({ ...hit, [member]: snippet }));
}

function resultHtml({ url, title, snippet }: Hit): string {
  // The target is percent-encoded inside a redirect address, and the ampersand is escaped for
  // HTML, so a reader has to undo both to get the hit's address back.
  const href = `//duckduckgo.com/l/?uddg=${encodeURIComponent(url)}&amp;rut=1`;
  return `<h2><a rel="nofollow" class="result__a" href="${href}">${title}</a></h2><a class="result__snippet" href="${href}"><b>${snippet}</b></a>`;
}

function citingText({ url, title, snippet }: Hit): object {
  // The cited span starts after the five characters of "See: " and leaves out the final "!". A
  // snippet "tea" spans 5 to 8.
  const citation = { type: "url_citation", url, title, start_index: 5, end_index: 5 + snippet.length };
  return { type: "output_text", text: `See: ${snippet}!`, annotations: [citation] };
}
