/*
 * Checks the runner's guards one by one, with no model or gateway behind them, along with the
 * weighting of tokens and the store for results. Most of the objects here remember what they were
 * fed, so the order of calls within a test is part of what it checks. Where a guard has nothing to
 * say it returns undefined, and the tests assert that silence as strictly as the warnings.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  connectToolExecutor,
  createDraftRewriteLoop,
  createNoNewResultsGuard,
  createRepeatCallGuard,
  createRepeatFailureGuard,
  finalizeRepeatHalt,
  WebUsageCounter,
} from "../../src/direct/guards/index.ts";
import { budgetedTokens } from "../../src/direct/loop/budget.ts";
import { IdempotencyStore } from "../../src/direct/results/idempotency-store.ts";
import { requestWith } from "./fixture.ts";

test("equal calls are warned of exactly at the thresholds, whatever the order of their keys", () => {
  // The thresholds needn't be sorted: 3 and 5 both fire, while calls 4 and 6 stay silent. Odd and
  // even n swap the order of the keys, yet all six count as one repeated call.
  const guard = createRepeatCallGuard([5, 3], 6);
  const warnings = [1, 2, 3, 4, 5, 6].map((n) => guard.observe("t", n % 2 ? { a: 1, b: 2 } : { b: 2, a: 1 }));
  assert.deepEqual(
    warnings.flatMap((warning) => warning?.count ?? []),
    [3, 5],
  );
  // With its keys in order the input is 13 characters of JSON; the limit of 6 keeps the part up to
  // the first value and leaves 7 to be counted.
  assert.match(warnings[4]?.text ?? "", /- arguments: \{"a":1… \(\+7 more chars\)/);
  // Other arguments have a count of their own: it starts at 1 although the same tool was just
  // called six times.
  assert.deepEqual(
    [1, 2, 3].map(() => guard.observe("t", { a: 2 })?.count),
    [undefined, undefined, 3],
  );
});

test("a success breaks a streak of failures, a run's own limit doesn't, and a halt is final", () => {
  // The halt comes at 2 failures in a row. The success of another tool in between puts the streak
  // back, so the second "down" is again the first of its streak and returns nothing.
  const guard = createRepeatFailureGuard(2);
  const fail = (reason: string) => guard.record({ tool: "get_order", status: "error", reason });
  fail("down");
  guard.record({ tool: "other", status: "ok" });
  assert.equal(fail("down"), undefined);
  // This refusal comes from the run's own limit and is passed over. Had it counted as a new
  // reason, the next "down" would start at 1 and the halt would come one call later.
  fail("web_search_limit: …");
  const halt = { tool: "get_order", reason: "down", times: 2 };
  // Reasons are compared after trimming, so " down " makes the streak 2. Only that call returns
  // the halt, but halted keeps it.
  assert.deepEqual([fail(" down "), fail("down"), guard.halted()], [halt, undefined, halt]);
  assert.equal(finalizeRepeatHalt(" The shop is down. ", halt, []), "The shop is down.");
  // Without a closing text the message is built from the halt and the tools that ran: each tool is
  // named once, while the number counts calls, so two names stand beside 3.
  assert.match(
    finalizeRepeatHalt("", halt, ["get_order", "get_product", "get_order"]),
    /原因：down\n停之前已经做了：订单、商品（共 3 次）。/,
  );
});

test("a search that brings nothing new is told so, for each tool apart", () => {
  const guard = createNoNewResultsGuard();
  // A fresh random score makes two hits with the same id differ as objects, so the guard has to
  // compare ids.
  const hits = (...ids: string[]) => ({ total: 9, hits: ids.map((id) => ({ id, score: Math.random() })) });
  // An empty result is no reason to warn, and b has its own memory, so id 1 is still new there.
  // Only the last search of a repeats something it has already shown.
  assert.equal(guard.observe("a.search_facts", hits()), undefined);
  assert.equal(guard.observe("a.search_facts", hits("1", "2")), undefined);
  assert.equal(guard.observe("b.search_facts", hits("1")), undefined);
  assert.partialDeepStrictEqual(guard.observe("a.search_facts", hits("2")), { seen: 2, total: 9 });
  // get_order is not taken for a search, so the same hits twice in a row pass without a word.
  assert.deepEqual(
    [1, 2].map(() => guard.observe("get_order", hits("1"))),
    [undefined, undefined],
  );
});

test("a draft that is refused after its automatic rewrite is not created, and says why", async () => {
  const loop = createDraftRewriteLoop(() => {});
  // The creating callback refuses each time, and both calls share one loop. The loop must remember
  // that it already asked for a rewrite, or the second refusal would ask again without end.
  const submit = () => loop.submit(async () => ({ rewrite: "太长" }), { body: "Hi" });
  assert.equal((await submit()).kind, "rewrite");
  assert.match(JSON.stringify(await submit()), /not_created.*没过的原因：太长/);
});

test("the connector runs only allowed actions, and under the executor policy only those known to read", async () => {
  const execute = connectToolExecutor({
    resolveActionId: async (tool) => (tool === "nope" ? Promise.reject(new Error("unknown")) : `shop.${tool}`),
    allActions: () => [
      { id: "shop.get", side_effect: "read" },
      { id: "shop.put", side_effect: "write" },
    ],
    execute: async (id, _input, { token }) => ({ data: `${id} ${token}` }),
  });
  // An entry may be the resolved id, as shop.get, or the bare tool name, as put. The name odd is
  // allowed but missing from the actions above, so its side effect is unknown and it is held back
  // like a write. nope stands in no list and still ends as an error, not as a refusal, because its
  // name is resolved first.
  const allow = ["shop.get", "put", "odd"];
  const request = requestWith({ tools: { allow, side_effect_policy: "executor", connect_token: "tok" } });
  const results = await Promise.all(
    ["get", "put", "odd", "other", "nope"].map((name) => execute({ name, input: {}, request })),
  );
  assert.deepEqual(results, [
    { status: "ok", data: "shop.get tok" },
    { status: "blocked", reason: "write_external_requires_executor: shop.put" },
    { status: "blocked", reason: "write_external_requires_executor: shop.odd" },
    { status: "blocked", reason: "not_in_allowlist: other" },
    { status: "error", reason: "unknown" },
  ]);
});

test("every query of a search counts, and a refused call doesn't", () => {
  const web = { tools: ["web_search", "web_fetch"], max_searches: 5, max_fetches: 1 };
  const counter = new WebUsageCounter(requestWith({ web }));
  const queries = ["a", "b", "c"];
  // The first call takes 3 of 5 searches under the bare name, without its prefix. Three more would
  // make 6, so the next call is refused whole and the count stays at 3.
  assert.deepEqual([counter.take("x.web_search", { queries }), counter.take("web_fetch", {})], [undefined, undefined]);
  assert.match(counter.take("web_search", { queries }) ?? "", /^web_search_limit.*已经搜了 3 次/);
  assert.match(counter.take("web_fetch", {}) ?? "", /^web_fetch_limit/);
  assert.deepEqual([counter.searches, counter.fetches], [3, 1]);
});

test("cached tokens weigh less against the budget, and no count exceeds the input", () => {
  // Cached tokens weigh a tenth, so 300 give 30. The 900 written to the cache are cut to the 700
  // that remain of the input and weigh 1.25, which gives 875. With 5 for the output that is 910.
  assert.equal(
    budgetedTokens({ input_tokens: 1000, cached_tokens: 300, cache_write_tokens: 900, output_tokens: 5 }),
    910,
  );
  // 99 cached tokens are cut to the input of 30 and give 3; a negative output counts as 0.
  assert.equal(budgetedTokens({ input_tokens: 30, cached_tokens: 99, output_tokens: -4 }), 3);
});

test("a stored result is gone exactly at the window's end", () => {
  let now = 0;
  const store = new IdempotencyStore<string>({ now: () => new Date(now).toISOString() }, 100);
  store.put("k", "v");
  now = 99;
  assert.equal(store.get("k"), "v");
  now = 100;
  // The elements are evaluated from left to right: the expired entry still counts in size until
  // get finds it too old and drops it.
  assert.deepEqual([store.size, store.get("k"), store.size], [1, undefined, 0]);
});
