/*
 * Follows a visitor's turn through the chat: telling its language, matching terms, classifying it
 * by the rules of a pack, and gathering the messages that belong to it. The later tests cover the
 * timing while a visitor waits for a person and the sentences said meanwhile. Times are built by
 * `AT` on one fixed UTC day and passed in, so no result depends on the real clock.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  type ChatPack,
  chatAssistSchedule,
  chatSayings,
  classifyChatTurn,
  currentTurn,
  DEFAULT_CHAT_PACK,
  detectLanguage,
  evaluateChatAssist,
  matchesChatTerm,
} from "../../src/chat/index.ts";
import { getVerticalPack } from "../../src/packs/index.ts";

const AT = (time: string) => `2026-10-17T${time}.000Z`;

test("the language is told by script, then by words in a fixed order", () => {
  // Kana decides for Japanese even where "注文" could be read as Chinese. "Merci, danke" has a word
  // of two languages, and French comes before German.
  for (const [text, language] of [
    ["こんにちは 注文", "ja"],
    ["我的订单", "zh"],
    ["Hola, mi pedido", "es"],
    ["OLÁ!", "pt"],
    ["Danke für die Lieferung", "de"],
    ["Merci, danke", "fr"],
    ["Wo ist meine Rückerstattung?", "de"],
    ["grazie mille", "it"],
    ["order status for Nicola", "en"],
  ] as const) {
    assert.equal(detectLanguage(undefined, text), language, text);
  }
});

test("an English term begins a word, a Chinese one stands anywhere", () => {
  // In the second row the first hit lies inside "prerefund", so the search has to go on to the
  // later one. An empty term matches nothing, although every string contains it.
  for (const [text, term, matches] of [
    ["refunds please", "refund", true],
    ["prerefund, then refund", "refund", true],
    ["prerefund", "refund", false],
    ["我要退款了", "退款", true],
    ["anything", "", false],
  ] as const) {
    assert.equal(matchesChatTerm(text, term), matches, text);
  }
});

test("the first rule that fits decides, and the last one fits always", () => {
  const rule = { confidence: 0.9, risk: "low", reason: "r" } as const;
  // Order matters here: a text is offered to "returns" first, and "other" has to stay last as the
  // fallback.
  const pack: ChatPack = {
    ...DEFAULT_CHAT_PACK,
    classifier_rules: [
      {
        ...rule,
        intent: "returns",
        terms: ["refund", "devolución"],
        sub_intent: { terms: ["broken"] },
        risk_escalation: { risk: "high", terms: ["lawyer"] },
      },
      { ...rule, intent: "product", terms: ["tall"], matches_product_terms: true, drop_order_ref: true },
      { ...rule, intent: "other", terms: ["zzz"] },
    ],
  };
  const classify = (text: string) => classifyChatTurn(text, { pack, product_terms: ["Glow Serum"] });
  // The terms are listed by their part of the rule, first its own, then those of the sub-intent
  // and of the escalation. "lawyer" lifts the risk from low to high, and the reference loses its
  // "#".
  assert.deepEqual(classify("REFUND my broken lamp, order number #A-10234, or my lawyer calls"), {
    ...rule,
    intent: "returns",
    risk: "high",
    matched_terms: ["refund", "broken", "lawyer"],
    order_ref: "A-10234",
  });
  // The accent is missing from the text, but the term is reported as the rule spells it.
  assert.deepEqual(classify("una devolucion").matched_terms, ["devolución"]);
  // The product name decides, not a term, so `matched_terms` is empty. `drop_order_ref` discards
  // 10234, and the key must be absent altogether, because the strict comparison tells a missing
  // key from an undefined one.
  assert.deepEqual(classify("Is the glow serum vegan? order #10234"), {
    ...rule,
    intent: "product",
    matched_terms: [],
  });
  // "zzz" isn't in the text: the last rule applies without any of its terms.
  assert.deepEqual(classify("hm"), { ...rule, intent: "other", matched_terms: [] });
  assert.throws(() => classifyChatTurn("hm", { pack: { ...pack, classifier_rules: [] } }), {
    message: "聊天垂直包 goods 缺兜底分类规则",
  });
});

test("the shipped rules know a refund in every language", () => {
  for (const text of [
    "I want a refund",
    "我要退款",
    "返金してください",
    "Ich möchte mein Geld zurück",
    "quiero un reembolso",
  ]) {
    const { intent } = classifyChatTurn(text);
    assert.equal(intent, classifyChatTurn("refund").intent, text);
  }
  // Without this check the loop would also pass if every text fell through to the fallback rule.
  assert.notEqual(classifyChatTurn("refund").intent, classifyChatTurn("hm").intent);
});

test("a turn is what the visitor wrote since the last answer", () => {
  // `blank` holds only a zero-width space and a blank, which counts as having written nothing.
  const [hi, answer, hello, blank] = [
    { role: "visitor", text: "hi", at: AT("10:00:00") },
    { role: "agent", text: "Hi!", at: AT("10:01:00") },
    { role: "visitor", text: "hello?", at: AT("10:02:00") },
    { role: "visitor", text: "\u200b ", at: AT("10:03:00") },
  ];
  // The messages arrive out of order, so they have to be sorted by time before the last answer can
  // be found.
  assert.deepEqual(currentTurn([blank, hello, answer, hi]), [hello]);
  assert.deepEqual(currentTurn([hello, hi]), [hi, hello]);
});

test("a waiting visitor is reminded once, and then written to", () => {
  const schedule = (wait?: number) => {
    const { remind_at, deadline_at } = chatAssistSchedule(AT("10:00:00"), wait);
    return [remind_at, deadline_at];
  };
  // By default the reminder comes after 3 minutes and the deadline after 10. A wait of 60 seconds
  // pulls the reminder forward to the deadline, so that it can't come later.
  assert.deepEqual(schedule(), [AT("10:03:00"), AT("10:10:00")]);
  assert.deepEqual(schedule(60), [AT("10:01:00"), AT("10:01:00")]);
  assert.deepEqual(schedule(300), [AT("10:03:00"), AT("10:05:00")]);

  // "never" is no date, and it must neither throw nor make the visitor seem present.
  const away = { last_seen_at: AT("09:00:00"), last_visitor_message_at: "never" };
  // The deadline itself already counts as reached, as the row with both times at 10:04 shows. With
  // a wait of 60 seconds the reminder falls on the deadline, so the reason is "before_deadline". A
  // visitor who is away isn't reminded, and the next check is then the deadline.
  for (const [now, more, reason, next] of [
    ["10:02:00", {}, "before_reminder", "10:03:00"],
    ["10:04:00", away, "visitor_away", "10:10:00"],
    ["10:04:00", { last_seen_at: AT("10:03:00") }, "reminder_due", undefined],
    ["10:04:00", { reminded_at: AT("10:03:00") }, "already_reminded", "10:10:00"],
    ["10:10:00", {}, "assist_deadline_reached", undefined],
    ["10:04:00", { deadline_at: AT("10:04:00") }, "assist_deadline_reached", undefined],
    ["10:00:30", { wait_seconds: 60 }, "before_deadline", "10:01:00"],
  ] as const) {
    const decision = evaluateChatAssist({ requested_at: AT("10:00:00"), now: AT(now), ...more });
    assert.equal(decision.reason, reason);
    assert.equal(decision.action === "wait" ? decision.next_check_at : undefined, next && AT(next));
  }
});

test("a Chinese visitor hears the pack's words, and any other English ones", () => {
  const [first, second] = DEFAULT_CHAT_PACK.missing_info;
  assert.ok(first && second);
  // `held_zh` reaches only the Chinese visitor; the French one gets the English handoff reply
  // while `lang` stays "fr".
  const say = (lang: "zh" | "fr") => chatSayings({ pack: DEFAULT_CHAT_PACK, lang, held_zh: "稍等" });
  const labels = [first.label, second.label];
  assert.equal(say("zh").held, "稍等");
  assert.ok(say("zh").collect_info(labels).includes(labels.join("、")));
  const { lang, held, collect_info } = say("fr");
  assert.deepEqual([lang, held], ["fr", getVerticalPack().chatPlan.handoffReplyEn]);
  // The labels go in as the pack's Chinese ones and come out as their English counterparts.
  assert.ok(collect_info(labels).includes(`I just need ${first.label_en}, and ${second.label_en}. Could`));
  assert.ok(collect_info([]).includes("a few more details"));
});
