/*
 * Checks how the rule texts for mail and chat are put together from table rows. The first test
 * registers a provider that serves changed rows for some brands and compares the packs that
 * packWithContent returns with the shipped one. The others call the row readers and text builders
 * directly, to pin their error messages, the parts that depend on the position, and the way a
 * merchant's statement is filled in.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { addContentTableProvider, builtinContentTableRows } from "@plenvaro/contracts/content";
import {
  chatAnswerRulesText,
  emailDraftRulesText,
  getVerticalPack,
  packWithContent,
} from "@plenvaro/support-core/packs";
import { goodsRule } from "../../src/packs/digital-pack.ts";
import { chatRulesFromRows, ruleText, triageScopeFromRows } from "../../src/packs/fill-pack.ts";
import type { RuleRow } from "../../src/packs/tables/rows.ts";

const POLICY = { value: {}, answered_by: "per_1", answered_at: "2026-12-27T00:00:00.000Z", source: "approval" };

test("a brand's own rows replace the texts of its pack alone, and broken ones are left out", (t) => {
  const rows = builtinContentTableRows("support-goods-rules") as readonly RuleRow[];
  // Only the row email.length gets a new text. It supplies the last rule of emailAgent, which is
  // why the checks below look at the end of that list.
  const changed = rows.map((row) => (row.id === "email.length" ? { ...row, text: "【篇幅】三句以内。" } : row));
  // ws_broken holds the changed text as well as a row of an unknown set. The shipped text is
  // expected for it, so one bad row discards the brand's whole table and not just itself.
  const byBrand = new Map<string | undefined, unknown[]>([
    ["ws_own", changed],
    ["ws_broken", [...changed, { id: "x", set: "shouting" }]],
    ["ws_bare", changed.filter(({ set }) => set !== "chat_boundary")],
  ]);
  // The provider is registered at once, and what the call returns is run when the test ends, so
  // these rows don't reach the tests that follow.
  t.after(
    addContentTableProvider((table, brand) => (table === "support-goods-rules" ? byBrand.get(brand) : undefined)),
  );
  const shipped = getVerticalPack();
  const lastRuleOf = (brand: string) => packWithContent(shipped, brand).emailRules.emailAgent.at(-1);
  assert.equal(lastRuleOf("ws_own"), "【篇幅】三句以内。");
  // The digital pack borrows this rule, also where a brand has changed it.
  assert.equal(
    packWithContent(getVerticalPack("digital"), "ws_own").emailRules.emailAgent.at(-1),
    "【篇幅】三句以内。",
  );
  // ws_other has no entry in the map, so the provider answers undefined and the shipped rows stay
  // in force.
  assert.deepEqual(
    [lastRuleOf("ws_broken"), lastRuleOf("ws_other")],
    Array(2).fill(shipped.emailRules.emailAgent.at(-1)),
  );
  // The rows of ws_bare are each well formed, but none gives the boundary template. That throws
  // instead of falling back to the shipped rows.
  assert.throws(() => packWithContent(shipped, "ws_bare"), /^Error: 客服规则：缺「商家额外边界」那一条模板$/);
});

test("a text that is missing is named", () => {
  const borrowed: RuleRow = { id: "chat.x", set: "chat", same_as: "goods" };
  const template: RuleRow = { id: "chat.boundary", set: "chat_boundary", text: "A {statement}" };
  // A row's own text wins over same_as, so the empty goods list is no obstacle here.
  assert.equal(ruleText({ ...borrowed, text: "own" }, { goods: [] }), "own");
  for (const [fill, message] of [
    [
      () => chatRulesFromRows([template, borrowed], 0, { goods: [] }),
      "客服规则 chat.x：goods 包里找不到这一条，「同现状」条目无从取材",
    ],
    [() => triageScopeFromRows([]), "客服规则：缺 triage_scope.include"],
    [() => goodsRule(99), "digital draft rules: goods 包里找不到第 99 条，同现状条目无从取材"],
  ] as const) {
    assert.throws(fill, { message });
  }
  // Of two boundary templates the first is used, and the index is passed through as given. The
  // list is empty because no row belongs to the set "chat".
  assert.deepEqual(chatRulesFromRows([template, { ...template, text: "B" }], 2), {
    numbered: [],
    boundaryRuleIndex: 2,
    boundaryRuleTemplate: "A {statement}",
  });
});

test("the rules leave out what the position can't see, and say so", () => {
  const blind = emailDraftRulesText({ materials: {} });
  assert.ok(!blind.includes("【附件】") && blind.includes("- `attachment_context`：没有。"));
  assert.ok(!blind.includes("同事用中文指挥你改稿时，另外遵守："));
  const seeing = emailDraftRulesText({ vertical: "digital", use: "run" });
  // The lookahead rejects a line that goes on with 没有, so the attachment must be described as
  // present, the reverse of the blind case above.
  assert.match(seeing, /【附件】[^]*- `attachment_context`：(?!没有)/);
  assert.ok(seeing.includes("同事用中文指挥你改稿时，另外遵守：\n【改哪里】"));

  // In a replacement string "$&" stands for the matched text. The statement must come out with it
  // unchanged, and with its line break turned into a space.
  const boundaries = [{ ...POLICY, boundary_id: "policy.goodwill", statement: "不退货的补偿：$& 元\n以内" }];
  const lines = chatAnswerRulesText({ boundaries }).split("\n");
  const at = lines.indexOf("【商家口径】不退货的补偿：$& 元 以内。照这个说，不加码，也不打折。");
  // The boundary has to follow the promise rule directly. If it isn't found, at is -1, the lookup
  // gives undefined, and the empty string fails the match.
  assert.match(lines[at - 1] ?? "", /^【承诺】/);
});
