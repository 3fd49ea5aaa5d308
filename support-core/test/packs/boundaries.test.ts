/*
 * Follows the merchant's business boundaries from answer to effect. An answer is validated and
 * becomes a policy, or a policy is detected in imported material; policies then fill the prompt
 * block, settle the return window and decide whether a change may go ahead. What is still missing
 * becomes a question to a person, with a key that keeps repeats together. The registry
 * SUPPORT_BOUNDARIES is shared by these steps, and times are passed in, so results don't hang on
 * the clock.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  aiQuestionRequest,
  type AnsweredPolicy,
  answerBoundary,
  answeredBoundariesBlock,
  type BoundaryAnswer,
  boundaryTriggered,
  detectAnsweredBoundaries,
  gateChange,
  getVerticalPack,
  knowledgeUpdateRequest,
  policyQuestionRequest,
  resolveReturnWindow,
  returnWindowPolicy,
  SUPPORT_BOUNDARIES,
  type SupportBoundary,
  validateBoundaryAnswer,
} from "@plenvaro/support-core/packs";

const AT = "2026-12-27T08:00:00.000Z";
const WINDOW = "policy.refund_window";
/**
 * assert.fail throws, so the constant can't be undefined, and without this boundary the file stops
 * while loading.
 */
const window = SUPPORT_BOUNDARIES.find(({ id }) => id === WINDOW) ?? assert.fail();

test("an answer is an offered option or some words, and only that is kept", () => {
  const own = (text: string): BoundaryAnswer => ({ kind: "text", text });
  // The limit applies after trimming: 500 characters between blanks pass and 501 fail. Declining
  // is a valid answer that still produces no policy, which is why its code and statement are both
  // undefined.
  for (const [answer, code, statement] of [
    [{ kind: "option", option_id: "days_30" }, undefined, "退款/退货窗口：30 天"],
    [{ kind: "option", option_id: "days_9" }, "unknown_option", undefined],
    [{ kind: "decline" }, undefined, undefined],
    [own(" \n"), "invalid_answer", undefined],
    [own(` ${"长".repeat(500)} `), undefined, `退款/退货窗口：${"长".repeat(500)}`],
    [own("长".repeat(501)), "invalid_answer", undefined],
  ] satisfies [BoundaryAnswer, string | undefined, string | undefined][]) {
    assert.deepEqual(validateBoundaryAnswer(WINDOW, answer), code ? { ok: false, code } : { ok: true });
    assert.equal(answerBoundary(WINDOW, answer, { by: "per_1", at: AT })?.statement, statement);
  }
  assert.deepEqual(validateBoundaryAnswer("policy.none", own("x")), { ok: false, code: "unknown_boundary" });

  const policy = answerBoundary(WINDOW, { kind: "option", option_id: "days_7" }, { by: "per_1", at: AT });
  assert.ok(policy);
  // The policy must own its value. If it shared the option's object, this write would change the
  // registry's 7 days to 70 for everyone who reads it later.
  policy.value.days = 70;
  assert.equal(window.options[0]?.value.days, 7);
});

test("a boundary applies to a case by any of its marks, unless it only informs", () => {
  // Each kind of mark gets a letter of its own, so a match below can come from just one of them.
  // Change kinds and categories are passed as separate arguments, not as part of the case.
  const boundary: SupportBoundary = {
    ...window,
    applies_when: { intents: ["a"], risk_terms: ["b"], change_kinds: ["c"], l3_categories: ["d"] },
  };
  const nothing = { classification: {}, risk_terms: [] };
  assert.equal(boundaryTriggered(boundary, nothing), false);
  assert.ok(boundaryTriggered(boundary, { ...nothing, classification: { intent: "a" } }));
  assert.ok(boundaryTriggered(boundary, { ...nothing, risk_terms: ["b"] }));
  assert.ok(boundaryTriggered(boundary, nothing, ["c"]) && boundaryTriggered(boundary, nothing, [], ["d"]));
  assert.equal(boundaryTriggered({ ...boundary, wiring: "informational" }, nothing, ["c"], ["d"]), false);
});

test("the prompt block holds the first answer to each boundary, in the registry's order", () => {
  // returnWindowPolicy serves as a template for a complete policy; just the boundary and the
  // statement are replaced.
  const says = (boundary_id: string, statement: string): AnsweredPolicy => ({
    ...returnWindowPolicy(1, AT),
    boundary_id,
    statement,
  });
  // The warranty is given first but comes out second, because the registry sets the order. The
  // second answer on the window is dropped, as are the one with nothing after its colon and the
  // one for an unknown boundary.
  const policies = [
    says("policy.warranty", "质保期：1 年"),
    says(WINDOW, "只退没拆封的"),
    says(WINDOW, "退款/退货窗口：7 天"),
    says("policy.goodwill", "不退货的补偿："),
    says("policy.none", "x：y"),
  ];
  const [head, ...lines] = answeredBoundariesBlock(policies)?.split("\n") ?? [];
  assert.match(head ?? "", /^商户已确认的业务边界（.*以本块为准）：$/);
  assert.deepEqual(lines, ["- 退款/退货窗口：只退没拆封的", "- 质保期：1 年"]);
  assert.equal(answeredBoundariesBlock([]), undefined);
});

test("imported material answers a boundary once, and records come before phrases", () => {
  // The first window is an object and not a number, so it is passed over and 45 is found. After
  // that neither 60 nor the "30-day returns" in the texts may answer the same boundary again.
  const structured = [
    { returns: { return_window_days: { min: 3 } } },
    { return_window_days: 45, refund_window_days: 60 },
  ];
  const texts = ["Shipping takes 17-day returns nowhere.", "We love FREE RETURNS and 30-day returns."];
  assert.deepEqual(
    detectAnsweredBoundaries({ structured, texts, at: AT }).map(({ value, statement }) => [statement, value]),
    [
      ["退款/退货窗口：45", { days: 45 }],
      ["退货运费：free returns", { detected_from: "free returns" }],
    ],
  );
  // At 50,000 levels of nesting a search that called itself for each level would exhaust the call
  // stack.
  let deep: unknown = { warranty_months: 12 };
  for (let level = 0; level < 50_000; level += 1) deep = [deep];
  assert.equal(detectAnsweredBoundaries({ structured: deep, at: AT })[0]?.statement, "质保期：12");
});

test("the return window comes from the merchant, then from the knowledge, then from the fallback", () => {
  const hit = (statement: string, return_window_days?: unknown) => ({
    statement,
    fact_card_id: "fact_1",
    structured: { return_window_days },
  });
  const decided = returnWindowPolicy(21, AT, "fact_9");
  // Days written as a string don't count as a decision, so this policy gives way to the knowledge
  // hits.
  const inWords = { ...decided, value: { days: "21" } };
  // The merchant's first policy, 21, beats the later 9. In prose the 30 days of returns are taken
  // and the 3 days of shipping are not, nor are the 3 days for tickets. A fallback of 0 is a real
  // value and is kept; the pack's default applies when none is given. The strict comparison also
  // demands that no fact_card_id appears where no fact supplied the number.
  for (const [policies, hits, fallback, expected] of [
    [[decided, returnWindowPolicy(9, AT)], [hit("", 5)], 3, { days: 21, fact_card_id: "fact_9" }],
    [[inWords], [hit("We ship worldwide."), hit("", 5)], 3, { days: 5, fact_card_id: "fact_1" }],
    [[], [hit("Ships in 3 days, returns within 30 days.")], 3, { days: 30, fact_card_id: "fact_1" }],
    [[], [hit("Tickets are resolved within 3 days.")], 0, { days: 0 }],
    [[], [], undefined, { days: getVerticalPack().changeGate.window.defaultDays }],
  ] as const) {
    assert.deepEqual(resolveReturnWindow({ policies, knowledge_hits: hits, fallback }), expected);
  }
});

test("a refund needs the merchant's answers, more of them where the customer's words call for it", () => {
  const missingFor = (change_kind: string, text?: string, policies: AnsweredPolicy[] = []) =>
    gateChange({ change_kind, policies, text }).missing.map(({ id }) => id);
  assert.deepEqual(missingFor("refund"), [WINDOW]);
  // The word "broken" brings in a second boundary beside the window. Answering the window is
  // enough when the text holds no such word.
  assert.deepEqual(missingFor("refund", "The lamp arrived broken"), [WINDOW, "policy.damaged_goods"]);
  assert.deepEqual(missingFor("refund", "I don't like it", [returnWindowPolicy(30, AT)]), []);
  // Plain objects inherit "constructor", so looking up the kind must not hit that. A kind without
  // rules is allowed, whatever the text says.
  assert.deepEqual(gateChange({ change_kind: "constructor", policies: [], text: "broken" }), {
    allowed: true,
    missing: [],
  });
  const renewal = { change_kind: "refund", policies: [returnWindowPolicy(30, AT)], text: "I forgot to cancel" };
  assert.deepEqual(
    gateChange({ ...renewal, vertical: "digital" }).missing.map(({ id }) => id),
    ["policy.renewal_refund"],
  );
});

test("questions to people carry one key for one matter", () => {
  const asked = policyQuestionRequest(window, { workspace_id: "ws_1", run_id: "run_1" });
  // The key depends on the workspace but not on the run or the intent, so the same question raised
  // twice can be recognised as one.
  assert.equal(asked.dedupe_key, policyQuestionRequest(window, { workspace_id: "ws_1", intent: "x" }).dedupe_key);
  assert.notEqual(asked.dedupe_key, policyQuestionRequest(window, { workspace_id: "ws_2" }).dedupe_key);
  assert.deepEqual(asked.payload.options[0], { id: "days_7", label: "7 天" });
  assert.deepEqual(asked.payload.trigger, { run_id: "run_1" });

  const candidate = {
    key: "k1",
    layer: "fact",
    subject: { type: "faq", key: "k1" },
    question: "Do you ship\nto Norway?",
    statement: "Yes.",
    category: "shipping",
    confidence: 0.8,
    provenance: { source: "human_reply", ref: "m1", at: AT },
    hold_reasons: ["commitment", "personal_data"],
    commitments: [],
    deidentified: true,
  } as const;
  // "as const" makes the lists read-only, so copies that can be changed are passed here.
  const confirmation = knowledgeUpdateRequest(
    { ...candidate, hold_reasons: [...candidate.hold_reasons], commitments: [] },
    { workspace_id: "ws_1", alternatives: ["Yes, by post."] },
  );
  // This comparison checks just the keys listed. The line break in the question must become a
  // blank in the title, and both hold reasons must be spelled out in the summary.
  assert.partialDeepStrictEqual(confirmation, {
    title: "知识确认：Do you ship to Norway?",
    summary: "这条口径要你确认（里面有对客户的承诺、可能带着客户的个人信息），采纳后 AI 才会引用。",
    subject: { type: "fact_card", id: "k1" },
    payload: { options: [{ id: "as_proposed" }, { id: "alt_1", label: "Yes, by post." }] },
  });
  assert.equal(aiQuestionRequest("price", { workspace_id: "ws_1" })?.dedupe_key, "ws_1:ai_question:price:workspace");
  // "toString" is inherited by plain objects too and must not pass for a known question.
  assert.equal(aiQuestionRequest("toString", { workspace_id: "ws_1" }), undefined);
});
