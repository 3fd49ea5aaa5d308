/*
 * Follows fact cards through their life: proposed, activated, patched, disabled, retired, listed,
 * searched, cited and written out as Markdown. A card from `store.propose` still has to be
 * activated, while one from `add` can be found at once. Searches and citations leave counts on the
 * cards and events in the kit, so later assertions depend on the calls before them. Moving
 * `clock.at` changes which card is newest and which has gone silent.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { cardsFromMarkdown, cardToMarkdown, type KnowledgeActor, type SearchRequest } from "../src/index.ts";
import { fact, knowledgeKit, NOW, READER } from "./knowledge-kit.ts";

test("a commitment is never activated by an agent, and a policy only by its owner, also when it was downgraded", () => {
  const { store } = knowledgeKit();
  // The text tells of passing stock, so the card is lowered to a historical case. It remembers the
  // layer it came from and the moment it was true.
  const downgraded = store.propose(fact("目前缺货，补货后发出", { layer: "policy" }));
  assert.partialDeepStrictEqual(downgraded, { layer: "historical_case", downgraded_from: "policy", as_of: NOW });
  const policy = store.propose(fact("不卖给经销商", { layer: "policy" }));
  // The third card is made like the lampshade card at the end, which an agent may activate. Only
  // its statement, a promised refund, makes the difference.
  for (const { id } of [downgraded, policy, store.propose(fact("30 天内可以退款"))]) {
    assert.throws(() => store.activate(id, "ann", { by_agent: true }), { code: "forbidden" });
  }
  assert.throws(() => store.activate(policy.id, "bo"), { code: "forbidden" });
  assert.throws(() => store.restoreLayer(downgraded.id, "bo"), { code: "forbidden" });
  // Even the owner can't restore a layer that was never lowered, and that is invalid input, not a
  // lack of rights.
  assert.throws(() => store.restoreLayer(policy.id, "ann"), { code: "invalid_input" });
  assert.deepEqual(store.listUnchecked({ status: "active" }), []);

  const { layer, as_of, downgraded_from } = store.restoreLayer(downgraded.id, "ann");
  assert.deepEqual([layer, as_of, downgraded_from], ["policy", undefined, undefined]);
  assert.equal(store.activate(store.propose(fact("灯罩是亚麻的")).id, "bo", { by_agent: true }).status, "active");
});

test("a conflict is noted on both cards, not across products, and goes when one is corrected or retired", () => {
  const { store, add } = knowledgeKit();
  // The `job_id` differs on every card and still appears in no note, so not every differing value
  // is a conflict. The product decides which cards are compared.
  const answer = (days: number, product = "A1") =>
    add("退货期", { structured: { product, days, job_id: `job${days}` } });
  const notes = (id: string) => store.getUnchecked(id)?.conflicts?.map(({ note }) => note);
  const [week, fortnight, other] = [answer(7), answer(15), answer(30, "B2")];
  // Each note puts its own card's value first, so the two sides mirror each other.
  assert.deepEqual([week.id, fortnight.id, other.id].map(notes), [["days: 7 vs 15"], ["days: 15 vs 7"], undefined]);
  store.patch(week.id, { structured: { product: "A1", days: 15 } });
  assert.equal(store.health().conflicts, 0);
  const month = answer(30);
  // Health counts cards, not pairs: 30 days stands against two cards of 15 days, which makes two
  // pairs but three cards. The B2 card, also at 30, isn't among them.
  assert.equal(store.health().conflicts, 3);
  store.retire(month.id, "ann");
  assert.equal(store.health().conflicts, 0);
});

test("a list and a search show what the grants reach", () => {
  const { store, retrieval, add } = knowledgeKit();
  add("lamp open");
  add("lamp secret", { sensitivity: "confidential" });
  add("lamp company", { domain: "company" });
  add("lamp own", { owner: "bo" });
  const de = { kind: "market", id: "de" };
  // The scope names the market twice, and the card must still be listed once.
  add("lamp de", { scope: [de, de] });
  const granted = (range: "own" | "assigned", ranges: KnowledgeActor["ranges"] = []): KnowledgeActor => ({
    ...READER,
    ranges,
    grants: [{ domain: "knowledge", ops: ["read"], range, max_sensitivity: "internal" }],
  });
  // The confidential card and the company card are missing from every row. An assigned market
  // reaches only the cards scoped to it, not the unscoped ones, whereas a brand range reaches them
  // all. An assigned grant without ranges reaches nothing.
  const cases: [KnowledgeActor, string][] = [
    [READER, "de open own"],
    [granted("own"), "own"],
    [granted("assigned", [de]), "de"],
    [granted("assigned"), ""],
    [granted("assigned", [{ kind: "brand", id: "b" }]), "de open own"],
    [{ ...READER, grants: [] }, ""],
    [{ ...READER, workspace_id: "other" }, ""],
  ];
  // Cuts off "lamp " and sorts, because the list and the search may order the same cards
  // differently.
  const words = (statements: string[]) =>
    statements
      .map((text) => text.slice(5))
      .sort()
      .join(" ");
  for (const [actor, expected] of cases) {
    assert.equal(words(store.list({}, actor).map(({ statement }) => statement)), expected);
    const { hits } = retrieval.search({ text: "lamps", actor });
    assert.equal(words(hits.map(({ statement_redacted }) => statement_redacted)), expected);
  }
});

test("retrieval offers what is in force, the best match first, and drops the doubtful from a full budget", () => {
  const { store, retrieval, add, events, clock } = knowledgeKit();
  // The default question carries a quote, OR, a star and a bracket, which are syntax to SQLite's
  // full-text search. They have to be taken as plain text, or the query would fail.
  const found = (request: Partial<SearchRequest>) =>
    retrieval
      .search({ text: '请问保修期多久 "OR* (', actor: READER, ...request })
      .hits.map((hit) => hit.statement_redacted);
  store.propose(fact("保修期 提议"));
  add("保修期 过期", { valid: { until: "2026-01-01T00:00:00.000Z" } });
  const doubtful = add("保修期多久 隔离", { verification_state: "quarantined" });
  const off = add("保修期 停用");
  store.setDisabled(off.id, "ann", true);
  const best = add("保修期是两年", { stage: "postsales" });
  add("电池不保修");
  // A later clock makes the lampshade card the newest, so it leads the library although it matches
  // nothing in the question.
  clock.at = "2026-03-03T00:00:00.000Z";
  add("灯罩是亚麻的");

  assert.deepEqual(found({}), ["保修期是两年", "电池不保修"]);
  assert.deepEqual(found({ stage: "presales" }), ["电池不保修"]);
  assert.deepEqual(found({ fill_context: true }), ["保修期是两年", "电池不保修", "灯罩是亚麻的"]);
  assert.equal(found({ mode: "context" })[0], "灯罩是亚麻的");
  // The library no longer fits, so the order changes from newest to most relevant. The first card
  // is given even though its 6 characters exceed the budget of 1.
  assert.deepEqual(found({ mode: "context", budget_cap_chars: 1 }), ["保修期是两年"]);
  assert.deepEqual(
    [found({ k: 0 }), found({ text: "？" }), found({ text: "罩", quiet: true })],
    [[], [], ["灯罩是亚麻的"]],
  );

  store.setDisabled(doubtful.id, "ann", false);
  // Enabling the card lifts its quarantine, but it still comes last, although its words are
  // closest to the question: the matches are tiered by verification after they are picked.
  assert.deepEqual(found({ quiet: true }), ["保修期是两年", "电池不保修", "保修期多久 隔离"]);
  // The first two statements take 6 + 5 = 11 of the 12 characters, so the third, with 8, drops
  // out.
  assert.deepEqual(found({ quiet: true, budget_chars: 12 }), ["保修期是两年", "电池不保修"]);

  events.length = 0;
  // The card is disabled already, so this announces nothing. The unknown id below is silent too,
  // because `cite` stops when its update changes no row.
  store.setDisabled(off.id, "ann", true);
  for (const id of [best.id, best.id, "fact_unknown"]) retrieval.cite(id, "run_1");
  assert.deepEqual(
    events.map(({ type }) => type),
    ["knowledge.card.cited", "knowledge.card.cited"],
  );
  // Four recalls: the plain search, the filled one and the two in context mode. The presales
  // search left the card out, and the quiet ones don't count.
  assert.partialDeepStrictEqual(store.getUnchecked(best.id)?.usage, { recalled: 4, cited: 2 });
});

test("health counts the cards that nobody recalls, and those whose drafts people keep editing", () => {
  const { store, retrieval, add, clock } = knowledgeKit();
  const { id } = add("灯罩是亚麻的");
  retrieval.cite(id, "run_1");
  clock.at = "2026-05-30T02:00:00.000Z";
  assert.deepEqual(store.health(), { total: 1, silent: 0, stale: 0, conflicts: 0 });
  retrieval.markDraftEdited(id);
  // One more day without a recall makes the card silent; its citation doesn't prevent that.
  clock.at = "2026-05-31T02:00:00.000Z";
  assert.deepEqual(store.health(), { total: 1, silent: 1, stale: 1, conflicts: 0 });
});

test("a card comes back from its Markdown whole, whatever its statement holds", () => {
  const { add } = knowledgeKit();
  const plain = add("灯罩是亚麻的", { media: ["asset://a"], structured: { product: "A1" } });
  // The statement starts with the end of an HTML comment and then holds another card's whole
  // Markdown. A reader that took it literally would close the envelope early or find a card too
  // many.
  const sly = add(`--> ${cardToMarkdown(plain).content}`);
  const both = [plain, sly].map((card) => cardToMarkdown(card).content).join("");
  assert.deepEqual(cardsFromMarkdown(both), [plain, sly]);
  // `replace` with a string changes the first occurrence only, so one damaged card is enough to
  // make the whole text fail.
  const damaged = [
    ["# 没有", /没有事实卡信封/],
    [both.replace('"id"', "id"), /不是合法 JSON/],
    [both.replace('"id"', '"di"'), /缺少 id/],
    [both.replace('"provenance"', '"other"'), /缺少出处/],
  ] as const;
  for (const [text, message] of damaged) assert.throws(() => cardsFromMarkdown(text), message);
});
