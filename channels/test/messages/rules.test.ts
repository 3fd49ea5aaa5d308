import assert from "node:assert/strict";
import { test } from "node:test";
import {
  actionZh,
  evaluateRule,
  needsAi,
  parseRuleHits,
  recordMessageRuleHit,
  ruleSentences,
  sanitizeRuleDraft,
  senderMatches,
  type RuleCondition,
  type RuleWhen,
} from "@plenvaro/channels/messages";
import { input, NOW, rule } from "./samples.ts";

const FROM: RuleCondition = { type: "from", value: "@shop.example" };
const AI: RuleCondition = { type: "ai", value: "推销" };

test("a domain takes in its subdomains and no look-alike", () => {
  const senders = ["a@shop.example", "a@EU.shop.example", "a@evilshop.example", "shop.example", "a@shop.example.org"];
  assert.deepEqual(
    senders.map((sender) => senderMatches("Shop.example", sender)),
    [true, true, false, false, false],
  );
  assert.equal(senderMatches("ann@shop.example", "joann@shop.example"), false);
});

test("rules hit by fixed conditions or by the model, which is asked only when it matters", () => {
  const other: RuleCondition = { type: "subject_has", value: "invoice" };
  const cases: [RuleWhen, number | undefined, string | undefined, boolean][] = [
    [{ match: "all", conditions: [FROM] }, undefined, "static", false],
    [{ match: "all", conditions: [FROM, AI] }, 0.8, "ai", true],
    [{ match: "all", conditions: [FROM, AI] }, 0.3, undefined, true],
    [{ match: "all", conditions: [other, AI] }, 1, undefined, false],
    [{ match: "all", conditions: [{ type: "kind", value: "media" }, AI] }, 1, undefined, true],
    [{ match: "any", conditions: [AI, FROM] }, undefined, "static", false],
    [{ match: "any", conditions: [other, AI] }, 0.8, "ai", true],
    [{ match: "any", conditions: [other] }, 0.8, undefined, false],
    [{ match: "all", conditions: [FROM, AI], except: ["ann@shop.example"] }, 1, undefined, false],
    [{ match: "all", conditions: [] }, 1, undefined, false],
  ];
  for (const [when, ai, by, isAsked] of cases) {
    const tested = rule("r", [], [], { when });
    assert.deepEqual(
      [evaluateRule(tested, input(), ai)?.by, needsAi(tested, input())],
      [by, isAsked],
      JSON.stringify(when),
    );
  }
});

test("a draft keeps what is valid, one destination, and nothing that sends", () => {
  const context = {
    positions: [{ id: "pr", name_zh: "公关" }],
    sinks: [
      { id: "s1", name: "询盘登记表" },
      { id: "s2", name: "" },
    ],
  };
  const actions = [
    { type: "hand_to", position_id: "nobody" },
    { type: "hand_to", position_id: "pr" },
    { type: "notice" },
    { type: "forward" },
    { type: "record", sink_id: "gone", sink_name: "询盘" },
    { type: "record", sink_name: "别的表" },
    { type: "draft" },
  ];
  const conditions = [{ type: "from", value: " Shop.Example " }, { type: "source", value: "dm" }, null];
  const draft = sanitizeRuleDraft({ conditions, except: ["A@b.co", "a@B.co", 3, "x"], actions }, " 话 ", context);
  assert.deepEqual(draft?.when, { match: "all", conditions: [FROM], except: ["a@b.co"] });
  assert.deepEqual([draft.name, draft.origin_text], ["shop.example 发来（a@b.co 除外）", "话"]);
  assert.deepEqual(
    draft.actions.map((action) => actionZh(action, context)),
    ["交给公关", "记到「询盘登记表」", "记到「别的表」", "起草回复（等你批）"],
  );
  for (const raw of [
    null,
    [],
    { conditions: conditions.slice(1), actions },
    { conditions, actions: [{ type: "send" }] },
  ]) {
    assert.equal(sanitizeRuleDraft(raw, ""), undefined);
  }
});

test("the model can't name a rule that it wasn't asked about", () => {
  assert.deepEqual(
    parseRuleHits(["a", "x", { rule_id: "b", confidence: 3 }, { id: "a", confidence: 0.1 }, null], ["a", "b"]),
    [
      { id: "a", confidence: 0.7 },
      { id: "b", confidence: 1 },
    ],
  );
});

test("hits are counted within their window, and never in the future", () => {
  const counted = { hit_days: { "2026-02-08": 4, "2026-02-09": 1 }, last_hit_at: "2026-03-09T00:00:00.000Z" };
  assert.deepEqual(recordMessageRuleHit(counted, "2027-01-01T00:00:00Z", NOW), {
    hit_days: { "2026-02-09": 1, "2026-03-10": 1 },
    last_hit_at: NOW,
  });
  assert.equal(recordMessageRuleHit(counted, "2026-02-08T08:00:00Z", NOW), counted);
  assert.equal(recordMessageRuleHit(counted, "2026-03-01T00:00:00Z", NOW).last_hit_at, counted.last_hit_at);
});

test("only rules in force stand in for memory", () => {
  assert.deepEqual(
    ruleSentences([rule("a", [], []), rule("b", [], [], { enabled: false }), rule("c", [], [], { deleted_at: NOW })]),
    ["said a"],
  );
});
