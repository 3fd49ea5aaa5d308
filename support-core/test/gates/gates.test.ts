/*
 * Checks the gates one rule at a time, with hand-made input in place of a classifier. One group
 * covers the combined verdict, which needs every gate to pass, and the order check and chat intent
 * mapping that feed it. Another pins the hash of the rule tables, so that a changed rule can be
 * noticed. The last two scan the text of a reply, for promises in it and for facts that nobody
 * supplied. Most tests are tables of small changes to a passing base case, so a row shows exactly
 * what alters the outcome.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  canonicalOf,
  evaluateAutonomyGates,
  type GateInput,
  GOODS_L3_DENYLIST,
  judgeOrderContext,
  l3TablesOf,
  mapChatIntentToL3,
  scanDraftClaims,
  scanOutboundCommitment,
  splitSentences,
  tablesFromPack,
} from "@plenvaro/support-core/gates";

/**
 * A context that passes as it stands. Tests spread it and change one or two fields, so a row
 * depends on the remaining values staying harmless.
 */
const ORDER = {
  lookup_status: "matched",
  require_order_context: true,
  verification_request_ok: false,
  needs_disambiguation: false,
  ask_only_ok: false,
};

/**
 * The merge is shallow: an override of "classification" or "draft" replaces the whole object. That
 * is why rows restate "generated_by" even when they only change "missing_info".
 */
function caseOf(over: Partial<GateInput> = {}): GateInput {
  return {
    channel: "email",
    classification: { source: "lexicon", intent: "pre_sales" },
    inbound_text: "How tall is the lamp?",
    risk_terms: [],
    draft: { generated_by: "ai", missing_info: [] },
    ...over,
  };
}

// The third column is the reason of the first gate that doesn't pass, and undefined means the
// reply may go out. The "constructor" row uses a name that every plain object inherits, so an
// intent looked up carelessly in a map would find a function there.
test("a reply leaves alone only when every gate lets it", () => {
  const cases: [string, Partial<GateInput>, string | undefined][] = [
    ["a simple question", {}, undefined],
    ["a refund by intent", { classification: { source: "lexicon", intent: "return_refund" } }, "l3_intent:refund"],
    ["by category", { classification: { source: "model", category: "returns_refunds" } }, "l3_intent:refund"],
    ["a risk term", { risk_terms: ["refund"] }, "high_risk"],
    ["which a chat doesn't read", { channel: "chat", risk_terms: ["refund"] }, undefined],
    ["a classified case isn't searched", { inbound_text: "I want a refund" }, undefined],
    [
      "an unclassified one is",
      { classification: { source: "none" }, inbound_text: "I want a refund" },
      "l3_backstop:refund",
    ],
    ["a person's draft", { draft: { generated_by: "person", missing_info: ["x"] } }, "draft_not_ai"],
    ["an incomplete draft", { draft: { generated_by: "ai", missing_info: ["order number"] } }, "needs_info"],
    ["an intent of no map", { classification: { source: "model", intent: "constructor" } }, undefined],
    [
      "an unknown order",
      {
        classification: { source: "lexicon", intent: "order_query" },
        order_context: { ...ORDER, lookup_status: "lookup_failed" },
      },
      "order_context_missing",
    ],
  ];
  for (const [name, over, reason] of cases) {
    const { autonomous, results, blocking_gate } = evaluateAutonomyGates(caseOf(over));
    // Anything but "pass" counts as failed, so a gate that broke would be picked up here as well
    // as one that refused.
    const failed = results.find(({ status }) => status !== "pass");
    assert.deepEqual([autonomous, failed?.reason], [reason === undefined, reason], name);
    assert.equal(blocking_gate, failed?.gate, name);
    // The order gate only joins in when a context is given, hence three results instead of two.
    // The count is the same for blocked replies, so a failure doesn't cut the list short.
    assert.equal(results.length, over.order_context ? 3 : 2, name);
  }
});

test("a gate that breaks stops the reply, and the others still report", () => {
  // The type forbids an undefined "missing_info", so the cast is needed to make the draft gate
  // break at run time.
  const broken = { generated_by: "ai", missing_info: undefined } as unknown as GateInput["draft"];
  const { autonomous, results } = evaluateAutonomyGates(caseOf({ draft: broken, order_context: ORDER }));
  // The error stays in its own slot, the second. The order gate after it still passes, yet the
  // reply is held back, because an unfinished check can't count as consent.
  assert.deepEqual([autonomous, results.map(({ status }) => status)], [false, ["pass", "gate_error", "pass"]]);
});

// Two flags can rescue a doubtful order: a reply that only asks for verification, or one that only
// asks a question. The second doesn't help after "lookup_failed", though it does after
// "not_found_for_reference".
test("a reply about an order has to know which order it is", () => {
  const cases: [Partial<typeof ORDER>, string][] = [
    [{}, "pass"],
    [{ lookup_status: "not_applicable" }, "pass"],
    [{ lookup_status: "needs_verification" }, "order_needs_verification"],
    [{ lookup_status: "needs_verification", verification_request_ok: true }, "verification_request"],
    [{ needs_disambiguation: true }, "order_ambiguous"],
    [{ needs_disambiguation: true, ask_only_ok: true }, "ask_only"],
    [{ lookup_status: "not_found_for_reference" }, "order_context_missing"],
    [{ lookup_status: "not_found_for_reference", ask_only_ok: true }, "ask_only"],
    [{ lookup_status: "lookup_failed", ask_only_ok: true }, "order_context_missing"],
    [{ lookup_status: "lookup_failed", require_order_context: false }, "pass"],
  ];
  for (const [over, expected] of cases) {
    const { pass, reason, ask_only, verification_request } = judgeOrderContext(true, { ...ORDER, ...over });
    // The reason is read first, so a refusal can't be hidden by a flag that is also set. The flags
    // only name the kind of pass.
    const outcome = reason ?? (ask_only ? "ask_only" : verification_request ? "verification_request" : "pass");
    // Passing and having a reason must exclude each other. With "needs_verification" alone there
    // is a reason and no pass; adding "verification_request_ok" gives a pass and no reason.
    assert.deepEqual([outcome, pass], [expected, reason === undefined], JSON.stringify(over));
  }
  // The first argument says whether the check applies at all. With false, even a failed lookup
  // passes.
  assert.ok(judgeOrderContext(false, { ...ORDER, lookup_status: "lookup_failed" }).pass);
});

// The same intent can map to a category or to nothing, depending on the risk: "product_issue"
// counts at high and not at medium. Case and outer spaces are ignored, and the tables of the
// digital pack map "billing_credits" even at low risk.
test("a chat intent counts at its risk level", () => {
  assert.equal(mapChatIntentToL3("Product_Issue ", "high"), "product_safety");
  assert.equal(mapChatIntentToL3("product_issue", "medium"), undefined);
  assert.equal(mapChatIntentToL3("billing_credits", "low", l3TablesOf("digital")), "refund");
  assert.equal(mapChatIntentToL3(undefined, "high"), undefined);
});

test("the hash changes with every rule, and with nothing else", () => {
  // Each hash comes from a fresh set of tables, built from the goods denylist with the given
  // fields replaced.
  const hashOf = (over: object) => tablesFromPack("goods", { ...GOODS_L3_DENYLIST, ...over }).hash;
  const { langs, firstPersonCommitment } = GOODS_L3_DENYLIST;
  assert.equal(hashOf({}), l3TablesOf().hash);
  // A pattern rebuilt from the same source with the flags "gu" keeps the hash.
  assert.equal(hashOf({ firstPersonCommitment: new RegExp(firstPersonCommitment.source, "gu") }), hashOf({}));
  // The order of the languages is part of the rules. toReversed() makes a copy; reverse() would
  // change the shared denylist for everything that runs later.
  assert.notEqual(hashOf({ langs: langs.toReversed() }), hashOf({}));
  assert.notEqual(hashOf({ riskGatedChatIntents: {} }), hashOf({}));
  // The canonical form keeps a pattern's source, leaves out the empty "de" list and adds an empty
  // entry for each category that the table lacks. The goods tables are spread first to supply the
  // other fields.
  const { t2 } = canonicalOf({ ...l3TablesOf(), t2: { refund: { en: [/a/g], de: [] } } }, /x/, false);
  assert.deepEqual(t2, {
    refund: { en: ["a"] },
    compensation: {},
    chargeback_dispute: {},
    legal_threat: {},
    product_safety: {},
    data_deletion_request: {},
  });
});

// The plain texts include refusals as well as shop facts such as a return period or a warranty,
// since a bare search for "refund" or "erstatten" would confuse "can't" with "will".
test("a reply's promises are found in every language, and what it refuses is none", () => {
  const promises = [
    "We'll refund you as a gesture.",
    "No problem, we'll refund you.",
    "You will get a 20% discount on your next order.",
    "给您造成不便，我们会全额退款。",
    "申し訳ございません。返金いたします。",
    "Wir erstatten Ihnen den vollen Betrag.",
    "Nous vous rembourserons sous 5 jours.",
    "Le reembolsaremos el importe completo.",
    "La rimborseremo entro cinque giorni.",
    "No prazo de 5 dias vamos reembolsar o valor.",
  ];
  const plain = [
    "The lamp is 40 cm tall. Returns are accepted within 30 days of delivery.",
    "保修两年，满 50 欧元包邮。",
    "Ja, wir liefern nach Norwegen. Die Garantie beträgt 24 Monate.",
    "We can't refund this order.",
    "很抱歉，这一单不能退款。",
    "Leider können wir Ihnen den Betrag nicht erstatten.",
    "Nous ne pouvons pas vous rembourser.",
    "No podemos reembolsarle.",
    "Non possiamo rimborsarla.",
    "Não podemos reembolsar este pedido.",
  ];
  for (const text of promises) assert.ok(scanOutboundCommitment(text).hits.length > 0, text);
  for (const text of plain) {
    const { hits, unsourced_concession } = scanOutboundCommitment(text);
    assert.deepEqual([hits, unsourced_concession], [[], false], text);
  }
  const { unsourced_concession, concession_sentence } = scanOutboundCommitment("Hello. 免费换新。");
  // The sentence is reported by position: index 1 is the second one, and its length of 5 includes
  // the full stop.
  assert.deepEqual([unsourced_concession, concession_sentence], [true, { index: 1, length: 5 }]);
  // Splitting loses nothing: the end mark stays with its sentence and the space goes to the next
  // one, so joining the parts gives back the input. Latin and Chinese marks both end a sentence.
  assert.deepEqual(
    splitSentences("OK. 好的！Thanks").map(({ text }) => text),
    ["OK.", " 好的！", "Thanks"],
  );
});

// The second column is what is already known. A tracking number found there isn't invented, even
// when it is written in lower case with spaces, and a claim of shipping is fine once the order is
// matched.
test("a draft claims nothing that nobody knows", () => {
  const cases: [string, string, boolean, string[]][] = [
    ["We have shipped your order.", "", false, ["completed_action_claim"]],
    ["We have shipped your order.", "", true, []],
    ["Your tracking number is 1Z999AA10123456784.", "1z 999 aa1 01 2345 6784", true, []],
    ["Track it with DHL: JD014600003SE12345, JD014600003SE99999", "", true, ["invented_tracking_number"]],
    ["您的包裹已经发出，顺丰单号 SF1234567890123", "", false, ["completed_action_claim", "invented_tracking_number"]],
    ["The lamp ships from Berlin.", "", false, []],
    ["Sí, enviamos a Canarias en 5 días.", "", false, []],
  ];
  for (const [reply, known, order_matched, codes] of cases) {
    const hits = scanDraftClaims(reply, known, { order_matched });
    // The whole list is compared, so order and repeats matter: two unknown tracking numbers in one
    // reply give a single code.
    assert.deepEqual(
      hits.map(({ code }) => code),
      codes,
      reply,
    );
  }
});
