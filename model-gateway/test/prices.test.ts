/*
 * Checks how model prices are looked up, read from vendors' pages and refreshed. The lookup test
 * builds small catalogs with `vendor`, the parser test feeds each parser a sample in its page's
 * form, and the refresh test replaces the network with its own `fetch`.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { catalogPrice, type CatalogVendor, refreshPriceCatalog } from "../src/index.ts";
import { parseKimi, parseOpenAi, parseQuorvane, parseZhipu } from "../src/prices/page-parsers.ts";

const vendor = (id: string, rest: Partial<CatalogVendor> = {}): CatalogVendor => ({
  id,
  label: id,
  hosts: [`api.${id}.test`],
  currency: "USD",
  source_url: `https://${id}.test/prices`,
  parser: "kimi",
  as_of: "2026-01-01",
  models: [{ model: "Big", aliases: ["big-latest"], in: 1, out: 2, cached: 0 }],
  ...rest,
});

test("a price is found by host and by model, alias or dated snapshot", () => {
  const catalog = { vendors: [vendor("a"), vendor("b", { hosts: ["eu.api.a.test"] })] };
  // The first host also ends in a's host, but b's longer one wins. A date behind the name still
  // means the same model, while "-mini" means another. "notapi" only looks like a subdomain.
  const cases = [
    ["https://eu.api.a.test/v1", "big", "b"],
    ["https://us.api.a.test:8443", "BIG-latest", "a"],
    ["https://a.test", " big-2024-08-06 ", "a"],
    ["https://a.test", "big-0613", "a"],
    ["https://a.test", "big-mini", undefined],
    ["https://notapi.a.test", "big", undefined],
    ["nowhere", "big", undefined],
  ] as const;
  for (const [url, model, id] of cases)
    assert.equal(catalogPrice(url, model, catalog)?.vendor_id, id, `${url} ${model}`);
});

test("each vendor's page is read in its own form", () => {
  const row = (...cells: string[]) => `<tr>${cells.map((cell) => `<TD class="c">${cell}</TD>`).join("")}</tr>`;
  // The peak price counts, hence 0.2 and not 0.1 for cached input. q-2 lacks usable input and
  // output prices and is left out, as is the second table.
  const table = [
    row("Model", "<b>q-1</b><sup>(1)</sup>", "q-2"),
    row("1M INPUT TOKENS<br>(CACHE HIT)", "OFF-PEAK", "$0.1", "$0.1"),
    row("PEAK", "$0.2", "$0.3"),
    row("1M INPUT TOKENS (CACHE MISS)", "peak", "$2", "-"),
    row("1M OUTPUT TOKENS", "PEAK", "$1,008.5", "soon"),
  ];
  assert.deepEqual(parseQuorvane(`<table>${table.join("")}</table><table>${row("PEAK", "9")}</table>`), {
    "q-1": { in: 2, out: 1008.5, cached: 0.2 },
  });

  // Numbers stand in the order input, cached, output. The first "big" is kept and its "-" becomes
  // 0; entries with a missing or null price are dropped.
  const serialised =
    '[[0,"big"],[0,2],[0,"-"],[0,"$8"]] [[0,"big"],[0,1],[0,1],[0,4]] [[0,"two"],[0,1],[0,2]] [[0,"nil"],[0,null],[0,1],[0,2]]';
  assert.deepEqual(parseOpenAi(serialised.replaceAll('"', "&quot;")), { big: { in: 2, out: 8, cached: 0 } });

  // K-2 occurs twice, and the second row's prices are kept. Here the cached price comes before the
  // input price.
  const kimi =
    '["K-2", "1M tokens", "¥9", "¥9", "¥9"], ["K-2", "1m Tokens", "￥1.00", "¥4.00", "¥16", "262,144 tokens"], ["k-3", "1M tokens", "1", "-", "2"]';
  assert.deepEqual(parseKimi(kimi), { "K-2": { in: 4, out: 16, cached: 1 } });

  // Columns are found by their headings, since output stands before input here. The plain line
  // ends the table, so "late" isn't read.
  const markdown = [
    "| 模型名称 | 上下文 | 输出单价 | 输入单价 |",
    "|---|---|---|---|",
    "| GLM\\-4 | 128K | 8 元 | 2元 |",
    "text",
    "| late | 1 | 2 | 3 |",
  ];
  assert.deepEqual(parseZhipu(markdown.join("\r\n")), { "glm-4": { in: 2, out: 8, cached: 0 } });
});

test("a refresh gives every vendor a result, whatever its pages do", async () => {
  const vendors = [
    vendor("good", { extra_source_urls: ["https://gone.test/more"] }),
    vendor("gone"),
    vendor("changed"),
    vendor("slow"),
    vendor("unread", { parser: "none" }),
    vendor("skipped"),
  ];
  const results = await refreshPriceCatalog({
    catalog: { vendors },
    only: vendors.slice(0, -1).map(({ id }) => id),
    timeoutMs: 20,
    async fetch(url, init) {
      const { hostname } = new URL(new Request(url).url);
      // Holds the answer back until the refresh aborts it after its 20 ms; the next line then
      // throws as a real fetch would.
      if (hostname === "slow.test") await new Promise((resolve) => init?.signal?.addEventListener("abort", resolve));
      init?.signal?.throwIfAborted();
      const page = hostname === "good.test" ? '["big","1M tokens","1","2","3"]' : "<p>new</p>";
      return new Response(page, { status: hostname === "gone.test" ? 404 : 200 });
    },
  });
  // "good" succeeds although its extra page is a 404. A page that loads but yields no price counts
  // as a failure.
  assert.deepEqual(
    results.map(({ ok, models, reason }) => [ok, models, reason]),
    [
      [true, 1, undefined],
      [false, 0, "https://gone.test/prices：HTTP 404"],
      [false, 0, "页面结构变了，一条价都没抽出来"],
      [false, 0, "https://slow.test/prices：timed out after 20 ms"],
      [false, 0, "这家的价目页抓不了，用的是内置价"],
    ],
  );
});
