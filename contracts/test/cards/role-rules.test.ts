/*
 * Checks how an approved instruction card turns into a standing rule for a role, and how the rule
 * book stores and renders such rules. `CARD` meets every condition and `RULE` is what it yields
 * apart from its origin, so the tests spread them and change only what they are about. The last
 * tests cover the promotion payload and malformed input.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import * as cards from "../../src/cards/index.ts";
import { assertSurvivesJunk } from "../junk.ts";

const DECISION = { action: "approve", by: "p_ann", at: "2026-03-02T08:00:00Z", via: "workstation" } as const;
const CARD: cards.RuleCard = {
  id: "apr_1",
  kind: "instruction_rule",
  state: "applied",
  workspace_id: "ws",
  role_id: "dtc.support",
  payload: { rule: "先问订单号", source_title: "退款回信" },
  proposer: { kind: "person", id: "p_bo" },
  subject: { object: { type: "role", id: "dtc.support" }, matter_id: "m_1" },
  decision: DECISION,
};
/**
 * `by` is the person who decided, not the proposer, and `created_at` is the time passed in.
 */
const RULE = {
  id: "r1",
  workspace_id: "ws",
  role_id: "dtc.support",
  text: "先问订单号",
  by: "p_ann",
  created_at: "t1",
};

test("a card that a person approved becomes a rule, with the text as they edited it", () => {
  const origin = { proposed_by: "p_bo", source_card_id: "apr_1", source_title: "退款回信", matter_id: "m_1" };
  assert.deepEqual(cards.ruleFromCard(CARD, "r1", "t1"), { ...RULE, ...origin });
  // The limit is 250 characters counted by code point: the `a` and 249 emoji. Cutting at 250
  // UTF-16 units would split the 125th emoji in half.
  const edited = { ...CARD, decision: { ...DECISION, edited_payload: { rule: `a${"😀".repeat(300)}` } } };
  assert.equal(cards.approvedRuleText(edited), `a${"😀".repeat(249)}`);
});

test("no rule comes from a mandate, another kind, a rejection or the choice to keep things as they were", () => {
  // The choice to keep things counts in either place, the decision or its edited payload, even
  // when that payload also brings a rule text.
  const changes: Partial<cards.RuleCard>[] = [
    { state: "auto_approved", decision: { ...DECISION, by: "mandate" } },
    { kind: "policy_change" },
    { state: "rejected" },
    { decision: { ...DECISION, selected_option_id: "before" } },
    { decision: { ...DECISION, edited_payload: { selected_option_id: "before", rule: "x" } } },
  ];
  for (const change of changes) assert.equal(cards.ruleFromCard({ ...CARD, ...change }, "r1", "t1"), undefined);
});

test("the book keeps one rule a card, and renders a role's own rules oldest first", () => {
  const book = cards.createRoleRuleBook();
  const first = { ...RULE, id: "b", source_card_id: "apr_1" };
  book.add(first);
  assert.deepEqual(book.add({ ...first, id: "again" }), { rule: first, added: false });
  // None of these names a source card, so the one-per-card check doesn't merge them. `z` is
  // rendered first by its time `t0`; `a` and `b` share `t1`, and the id puts `a` ahead although
  // `b` was added earlier.
  for (const other of [
    { id: "a", text: " 不用感叹号 " },
    { id: "z", text: "说中文", created_at: "t0" },
    { id: "blank", text: " " },
    { id: "w", workspace_id: "other" },
    { id: "r", role_id: "dtc.seo" },
  ])
    book.add({ ...RULE, ...other });
  assert.deepEqual(book.section("ws", "dtc.support")?.text.split("\n").slice(1), [
    "- 说中文",
    "- 不用感叹号",
    "- 先问订单号",
  ]);
  assert.equal(book.section("ws", "dtc.seo", "de")?.name, "Duty rules");
  assert.equal(book.remove("r")?.role_id, "dtc.seo");
  assert.equal(book.remove("r"), undefined);
  assert.equal(book.section("ws", "dtc.seo"), undefined);
});

test("a promotion payload needs its form, a tag and a track record", () => {
  const payload = { form: "autonomy_promotion", tag_key: "mail.reply", stats: {} };
  // `typeof null` is "object", so a null `stats` needs a check of its own.
  const given = [payload, { ...payload, tag_key: "" }, { ...payload, stats: null }, { ...payload, form: "x" }];
  assert.deepEqual(given.map(cards.isAutonomyPromotionPayload), [true, false, false, false]);
});

test("junk for a card makes nothing throw", () => {
  const { approvedRuleText, ruleFromCard, roleRulesSection, isAutonomyPromotionPayload } = cards;
  return assertSurvivesJunk({ approvedRuleText, ruleFromCard, roleRulesSection, isAutonomyPromotionPayload }, [
    "kind",
    "state",
    "payload",
    "decision",
    "text",
    "stats",
  ]);
});
