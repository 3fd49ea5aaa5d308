import assert from "node:assert/strict";
import { test } from "node:test";
import { LocalSite } from "@quorvane-ai/kiv-web/testing";
import { readResultPage } from "../src/backends/duckduckgo.ts";
import { exa } from "../src/backends/exa.ts";
import { readEnvelope } from "../src/backends/mcp-envelope.ts";
import { parallel } from "../src/backends/parallel.ts";
import { brave, serper, tavily } from "../src/backends/search-apis.ts";
import { normalizeFilters } from "../src/filters.ts";
import { startBackendStandIns } from "../src/testing/index.ts";

const { signal } = new AbortController();

test("the MCP answer is found in a stream, a batch or plain JSON", () => {
  // The reader is asked for id 2. An event may split its JSON over several data lines, and a
  // message with a method is no answer even if its id fits. A batch without id 2 falls back to its
  // first entry, here 7, and "data:" inside plain JSON doesn't make it a stream.
  const cases = [
    ['data: {"id":2,\ndata: "result":1}\n\n', { id: 2, result: 1 }],
    ['data: {"id":2,"method":"ping"}\r\n\r\ndata: {"id":2,\r\ndata: "result":1}\r\n\r\n', { id: 2, result: 1 }],
    ['[{"id":1},{"id":2}]', { id: 2 }],
    ['[{"id":7},{"id":8}]', { id: 7 }],
    ['{"result":"data: x"}', { result: "data: x" }],
  ] as const;
  for (const [text, envelope] of cases) assert.deepEqual(readEnvelope(text, 2), envelope);
  assert.throws(() => readEnvelope("<html>", 2), { message: "MCP: failed to parse response envelope" });
});

test("a hit of the result page has its own snippet or none", () => {
  const title = (href: string, text: string): string => `<A class="x result__a" href="${href}">${text}</A>`;
  // A relative link and a broken percent-encoding give no hit. The only snippet follows C's link,
  // so it must not end up with A.
  const page = [
    title("//d.example/l/?uddg=https%3A%2F%2Fa.example%2F&amp;rut=1", " <b>A</b> &amp; &#x27;B&#39; "),
    title("/relative", "skipped"),
    title("/l/?uddg=%zz", "skipped"),
    title("https://c.example/?a=1&amp;b=2", ""),
    '<a class="result__snippet">of C</a>',
  ];
  assert.deepEqual(readResultPage(page.join("")), [
    { url: "https://a.example/", title: "A & 'B'" },
    { url: "https://c.example/?a=1&b=2", snippet: "of C" },
  ]);
});

test("categories, filters and tool errors pass between a search and its service", async () => {
  // The emoji takes two UTF-16 units, which makes 241 in all. The shortened snippet must lose it
  // whole, not keep half of the pair.
  await using standIns = await startBackendStandIns(() => [
    { url: "https://a", title: "", snippet: `${"x".repeat(239)}😀` },
  ]);
  const { site, keys } = standIns;
  const filters = normalizeFilters({ recency: "week", lang: " de ", region: " " });
  const at = (id: string) => ({
    endpoint: `${site.origin}/${id}`,
    filters,
    apiKey: keys[`${id.toUpperCase()}_API_KEY`],
  });

  await exa.search({ query: "新闻 arXiv", deepCoverage: true }, signal, at("exa"));
  // One MCP search makes several requests. The last two are the tool call and the DELETE that ends
  // the session.
  const [call, goodbye] = site.visits.slice(-2);
  assert.match(call?.body ?? "", /"numResults":8,"category":"research paper"/);
  assert.equal(goodbye?.request.method, "DELETE");
  await brave.search({ query: "tea" }, signal, at("brave"));
  // The week becomes "pw", the language loses its spaces, and the blank region sends no country.
  assert.equal(site.visits.at(-1)?.url.search, "?q=tea&count=8&freshness=pw&search_lang=de");
  const { sources } = await parallel.search({ query: "tea" }, signal, at("parallel"));
  assert.deepEqual(sources, [{ url: "https://a", snippet: `${"x".repeat(239)}…` }]);
  // The other service's server has no tool of the name that exa calls, so it answers with a tool
  // error.
  await assert.rejects(exa.search({ query: "tea" }, signal, at("parallel")), /exa returned an MCP error: .*not found/);
});

test("plain answers are cut to their limits, and an unknown shape has no hits", async () => {
  const answer = {
    organic: [{ link: "1", date: "unused" }, { title: "no link" }, { link: "2" }],
    news: [{ link: "3", date: "today" }, { link: "4" }],
    answer: "x".repeat(2500),
  };
  await using site = await LocalSite.start({ "/": ({ response }) => response.end(JSON.stringify(answer)) });
  const options = { endpoint: site.origin, filters: {} };
  const { sources } = await serper.search({ query: "tea", maxResults: 3 }, signal, options);
  // The entry without a link is dropped, an organic date is ignored, and news follows the organic
  // hits until the limit of 3 leaves out the last one.
  assert.deepEqual(sources, [{ url: "1" }, { url: "2" }, { url: "3", publishedAt: "today" }]);
  const result = await tavily.search({ query: "tea" }, signal, options);
  // The same JSON has no hits in the shape read here, but its answer is still taken, cut from 2500
  // characters to 2000.
  assert.deepEqual(result, { sources: [], content: "x".repeat(2000), truncated: false });
});
