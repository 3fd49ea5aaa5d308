/*
 * Runs the search tool as a model's call would, through the tools service, with a stub provider as
 * the search engine. One helper builds a fresh context for each search and returns both the text
 * for the model and the card for a client. The tests vary queries, provider and settings to pin
 * down refusal, merging, failure and formatting.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { test } from "node:test";
import { ToolCallId } from "@quorvane-ai/kiv-brand";
import SystemPrompt from "@quorvane-ai/kiv-system-prompt";
import { ToolsService } from "@quorvane-ai/kiv-tools";
import { WebRuntime, type WebSearchProvider } from "@quorvane-ai/kiv-web";
import { Context } from "@quorvane-ai/trellon";
import * as webTools from "../src/index.ts";
import { searchTool } from "../src/search-tool.ts";

async function searchFor(queries: string[], search: WebSearchProvider["search"], settings: object = {}) {
  const root = new Context();
  for (const service of [SystemPrompt, ToolsService, WebRuntime]) await root.plugin(service);
  await root.plugin(webTools, settings);
  root.web.registerSearchProvider({ id: "test", available: () => true, search });
  const id = ToolCallId("call");
  const calls = [{ type: "tool-call", id, name: "web_search", arguments: JSON.stringify({ queries }) } as const];
  const result = (await root.tools.execute({ calls, signal: new AbortController().signal })).results[0]?.result;
  assert.ok(result?.content[0]?.type === "text");
  // This second tool object has default settings whatever the test chose, which is enough because
  // presentResult reads only the queries and the result.
  const card = searchTool(root, webTools.Config({})).presentResult?.({ queries }, result);
  return { text: result.content[0].text, card };
}

test("bad queries are refused before any search", async () => {
  const cases: [string[], number, RegExp][] = [
    [[], 2, /at least one query/],
    [["a", "a", "a"], 2, /at most 2 queries$/],
    [["a", "b"], 1, /at most 1 query$/],
    [["a", " "], 2, /each query must be a non-empty string/],
  ];
  for (const [queries, searchMaxQueries, message] of cases) {
    // Should a search start after all, this provider throws, and its message doesn't match the
    // expected one.
    const { text, card } = await searchFor(queries, () => assert.fail(), { searchMaxQueries });
    assert.match(text, message);
    assert.equal(card, undefined);
  }
});

test("several queries are merged rank by rank", async () => {
  const search: WebSearchProvider["search"] = async ({ query }) => ({
    sources: query.split(" ").map((url) => ({ url })),
    ...(query === "u2 u4" && { content: "An answer." }),
    truncated: false,
  });
  // Sources are taken rank by rank: u1 and u2 first, then u4 from the second rank, since u2 is
  // already there. That fills the cap of 3, and u3 is left over, which makes the result truncated.
  // The repeated query stays in the title, but its answer appears once.
  const { text, card } = await searchFor(["u1 u2 u3", "u2 u4", "u2 u4"], search, { searchMaxResults: 3 });
  assert.deepEqual(card, {
    card: "web",
    kind: "search",
    title: "u1 u2 u3, u2 u4, u2 u4",
    sources: [{ url: "u1" }, { url: "u2" }, { url: "u4" }],
    truncated: true,
    answer: "### u2 u4\n\nAn answer.",
  });
  assert.match(text, /\(Showing the first 3 sources\./);
});

test("the first failure aborts the other queries and is the call's error", async () => {
  const { text } = await searchFor(["slow", "bad"], async ({ query }, signal) => {
    // The slow query settles only when its signal fires, so the test would hang if the failure of
    // "bad" didn't abort it. Its own error comes later and must not replace the first.
    if (query === "slow") await once(signal, "abort");
    throw new Error(`${query} failed`);
  });
  assert.match(text, /bad failed/);
});

test("the model reads one line for each source, with its summary shortened", async () => {
  const sources = [
    { url: "https://a.example/x", title: "[A]\n- B", snippet: "unused", summary: " one\n two😀 three" },
    { url: "https://b.example/x", publishedAt: "today", summary: " ", sourceEngine: "some" },
  ];
  // The first summary loses its line break and is cut before the emoji, not through it. The blank
  // summary counts as none, so only the date remains.
  const { text } = await searchFor(["q"], async () => ({ sources, truncated: false }), { searchSummaryMaxChars: 9 });
  assert.deepEqual(text.split("\n\n").slice(1), [
    "Sources:\n- [\\[A\\] - B](https://a.example/x) — one two…\n- [b.example](https://b.example/x) — (today)",
    "Cite the relevant URLs above as markdown links in your answer.",
  ]);
  assert.match(webTools.formatSearchOutput({ sources: [], truncated: false }), /No results found\./);
  // An answer without sources is still a result.
  assert.doesNotMatch(webTools.formatSearchOutput({ sources: [], content: "Yes.", truncated: false }), /No results/);
});
