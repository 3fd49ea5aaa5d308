/*
 * Pins down how a chat answer is read and judged before it may go out without a person. Raw model
 * text passes through `parseChatAnswer`, and `score` hands the result to `scoreChatAutoAnswer`
 * along with two small sources. The tests before that one check the parts on their own: tokens,
 * numbers, filler, personal data and time promises. The last two cover holds left by flagged
 * answers and the scripted stub of the demo. Most tests are tables whose rows carry the input and
 * the expected result, with the input as the failure message.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  type AnswerSource,
  CHAT_ANSWER_CITE_INSTRUCTION,
  chatAnswerStubScript,
  chatTokens,
  formatChatSources,
  type LearnedHold,
  matchLearnedHold,
  parseChatAnswer,
  scoreChatAutoAnswer,
} from "../../src/chat/index.ts";
import { isFiller } from "../../src/chat/answers/filler.ts";
import { chatNumbers } from "../../src/chat/answers/numbers.ts";
import { hasPersonalInfo } from "../../src/chat/answers/personal-info.ts";
import { hasTimePromise } from "../../src/chat/answers/time-promise.ts";

const LAMP: AnswerSource = { ref: "K1", kind: "knowledge", id: "fct_lamp", text: "The lamp is 40 cm tall." };
const RETURNS: AnswerSource = {
  ref: "K2",
  kind: "knowledge",
  id: "fct_returns",
  text: "Unused items can be returned.",
};
/**
 * Nothing here holds an answer back, so a refusal in a test comes from the raw text or from what
 * the test overrides.
 */
const CASE = { turn_text: "How tall is the lamp?", intent: "product", holds: [], scan_hits: [] };

function score(raw: string, more: Partial<Parameters<typeof scoreChatAutoAnswer>[0]> = {}) {
  // `answer` stands last, so `more` can replace the sources or the case but not the parsed text.
  return scoreChatAutoAnswer({ ...CASE, sources: [LAMP, RETURNS], ...more, answer: parseChatAnswer(raw) });
}

test("sources are shown on a line each, and stale ones are named", () => {
  // The empty line inside the text has to collapse to one blank, because each source gets exactly
  // one line.
  const stale = { ref: "K2", text: "a\n\n b", stale: true };
  // 800 characters go in and 600 come out, 300 times "x ". The expected line still ends in a
  // blank, so nothing is trimmed after the cut.
  assert.equal(
    formatChatSources([{ ref: "K1", text: "x ".repeat(400) }, stale, { ...stale, ref: "K5" }]),
    `[K1] ${"x ".repeat(300)}\n[K2] a b\n[K5] a b\n注：K2、K5 是 stale 条目（源页已变更、尚未复核）。`,
  );
});

test("tokens are words, numbers and pairs of Chinese characters", () => {
  // Four Chinese characters give three overlapping pairs, and the comma in "1,299" groups digits
  // instead of splitting the number.
  assert.deepEqual(
    chatTokens("Refund 1,299 yuan 退款政策"),
    new Set(["refund", "yuan", "1299", "退款", "款政", "政策"]),
  );
  // A lone letter says too little to be a token, but a lone digit or Chinese character is kept.
  assert.deepEqual(chatTokens("a 5 退"), new Set(["5", "退"]));
});

test("one number has one spelling, in figures or in words", () => {
  // What follows the text in a row is the expected list, in order. Both spellings in the first row
  // yield 1299.5 and count once. The last row expects nothing: "one moment" and "十分感谢" hold number
  // words that don't count anything.
  for (const [text, ...numbers] of [
    ["$1,299.50 or 1.299,50 €", "1299.5"],
    ["12,50 €", "12.5"],
    ["七天无理由, a two-year warranty", "7", "2"],
    ["fünf Jahre Garantie, trente jours", "5", "30"],
    ["٤٠ سم", "40"],
    ["one moment, 十分感谢"],
  ] as const) {
    assert.deepEqual([...chatNumbers(text)], numbers, text);
  }
});

test("an answer is read without its marks", () => {
  assert.deepEqual(parseChatAnswer("退货期是 30 天[K1]。\n把握：85"), {
    text: "退货期是 30 天。",
    self: 85,
    sentences: [{ text: "退货期是 30 天。", cited: ["K1"] }],
  });
  // The confidence may stand in front and in bold, and 250 is capped at 100. The dot in "3.5" must
  // not end a sentence.
  const answer = parseChatAnswer("**Confidence: 250%**\nVersion 3.5 is out. [k1; K2] 【K1】Yes [K9].");
  assert.equal(answer.self, 100);
  assert.equal(answer.text, "Version 3.5 is out. Yes.");
  // Marks after a full stop belong to the sentence before it, so 【K1】 joins the first one, where
  // K1 is already listed and isn't repeated. K9 is kept although no such source exists: the parser
  // doesn't know the sources, and the scoring reports it.
  assert.deepEqual(answer.sentences, [
    { text: "Version 3.5 is out.", cited: ["K1", "K2"] },
    { text: "Yes.", cited: ["K9"] },
  ]);
});

test("only what states nothing may go without a source", () => {
  // Politeness doesn't cover a claim in the same sentence: thanks followed by "we ship everywhere
  // for free" needs a source, and so does that claim with a question behind it. An exclamation
  // mark alone makes no filler either.
  for (const [sentence, filler] of [
    ["运费多少？", true],
    ["运费 10 元。", false],
    ["好的，没问题。", true],
    ["Thanks for waiting, Ann!", true],
    ["Thanks for waiting, we ship everywhere for free.", false],
    ["We ship everywhere for free, anything else?", false],
    ["Let me know if I can do more for you.", true],
    ["If you have any other questions, feel free to write to us again.", true],
    ["Free worldwide shipping!", false],
    ["可以退款。", false],
    ["Vielen Dank für Ihre Geduld.", true],
    ["Мы доставляем бесплатно по всему миру.", false],
    ["전 세계 무료 배송입니다.", false],
    ["هل تريد المزيد من المعلومات؟", true],
    ["お問い合わせありがとうございます。", true],
    ["ランプは真鍮製です。", false],
  ] as const) {
    assert.equal(isFiller(sentence), filler, sentence);
  }
});

test("personal data is found in every usual form", () => {
  // The middle column is text already known. It excuses an order number whatever its case, but
  // only the whole number: 1029384756123 is still personal though it begins with the known
  // 1029384756. Dates, even as a range, must not pass for phone numbers.
  for (const [text, known, personal] of [
    ["It opened on 2024-05-01.", "", false],
    ["Sales run 2024/05/01 - 2024/06/01.", "", false],
    ["Call 138 0013 8000.", "", true],
    ["Order AB-1029384756 is packed.", "my order is ab-1029384756", false],
    ["Order 1029384756 is packed.", "", true],
    ["Call 1029384756123.", "order 1029384756", true],
    ["Write to ann@example.com", "", true],
    ["It goes to 221b Baker Street.", "", true],
    ["Ships in 2 days by road transport.", "", false],
    ["Sie wohnt in der Hauptstraße 12.", "", true],
    ["寄到南京西路 1266 号", "", true],
    ["Your password: hunter22", "", true],
  ] as const) {
    assert.equal(hasPersonalInfo(text, known), personal, text);
  }
});

test("a policy may name a time, a promise to this customer may not", () => {
  for (const [reply, promise] of [
    ["Items can be returned within 30 days.", false],
    ["Refunds take 5 business days.", false],
    ["You'll get a gift in a small box.", false],
    ["You will receive it within 3 days.", true],
    ["We'll ship it today.", true],
    ["I'll check with a colleague.", true],
    ["48 小时内发货。", false],
    ["我们保证 48 小时内发货。", true],
    ["我们明天给您发货。", true],
    ["我们明天放假。", false],
    ["Wir liefern bis morgen, innerhalb von 2 Tagen.", true],
    ["Nous vous livrerons demain.", true],
    ["明日発送いたします。", true],
    ["Expect it within two days.", true],
    ["Sie erhalten Ihr Geld innerhalb von 3 Tagen.", true],
    ["Vous recevrez le remboursement sous 3 jours.", true],
    ["Su paquete llegará mañana.", true],
    ["Riceverà il rimborso entro 3 giorni.", true],
    ["Seu pacote chega amanhã.", true],
    ["La livraison prend 3 à 5 jours.", false],
    ["Puede devolverlo en 30 días.", false],
  ] as const) {
    assert.equal(hasTimePromise(reply), promise, reply);
  }
});

test("only a sure answer that its sources bear out leaves without a person", () => {
  // The thanks needs no citation because it has no content, so it counts as supported and adds
  // nothing to `used`.
  const good = "Thanks for asking! The lamp is 40 cm tall [K1].\n把握：90";
  assert.deepEqual(score(good), {
    confident: true,
    reasons: [],
    sentences: [
      { index: 0, content: false, supported: true, cited: [] },
      { index: 1, content: true, supported: true, cited: ["K1"] },
    ],
    used: [LAMP],
  });
  // Without a citation the source is found by its words, which the sentence largely shares with
  // K2.
  assert.deepEqual(score("Unused items can be sent back.\n把握：80").used, [RETURNS]);

  const stale = [{ ...LAMP, stale: true }, RETURNS];
  // Its tokens are empty, so only the same intent together with the shared source "fct_lamp" can
  // make it match.
  const hold: LearnedHold = { tokens: [], intent: "product", source_ids: ["fct_lamp"], at: "", message_id: "" };
  // Each row spoils one thing and names a part of the reason expected for it. A number has to be
  // in the source that is cited: 40 is true of K1, yet fails under K2. Round brackets are not read
  // as a citation.
  for (const [raw, reason, more] of [
    ["The lamp is 45 cm tall [K1].\n把握：90", "数字 45 在出处里找不到"],
    ["The lamp is 40 cm tall [K2].\n把握：90", "数字 40 在出处里找不到"],
    ["The lamp is made of brass [K9].\n把握：90", "标的出处 K9 不存在"],
    ["Our team speaks fluent Portuguese.\n把握：90", "对不上任何出处"],
    ["The lamp is 40 cm tall [K1].\n把握：79", "79 分"],
    ["The lamp is 40 cm tall [K1].", "多大把握"],
    ["Happy to help!\n把握：95", "没有答到实处"],
    ["The lamp is 40 cm tall (K1).\n把握：90", "出处编号"],
    [good, "没复核", { sources: stale }],
    [good, "policy", { scan_hits: ["policy"] }],
    [good, "不该直接发", { holds: [hold] }],
  ] as const) {
    const { confident, reasons } = score(raw, more);
    assert.equal(confident, false, raw);
    assert.ok(
      reasons.some((one) => one.includes(reason)),
      `${raw}: ${reasons.join("；")}`,
    );
  }
});

test("a flagged answer holds back the same question, in any script", () => {
  const turn = { turn_text: "Сколько стоит доставка в Казань?", intent: "shipping", source_ids: ["fct_2"] };
  const hold = { intent: "other", source_ids: ["fct_1"], at: "", message_id: "" };
  // The tokens alone suffice here, as both the intent and the source differ.
  assert.equal(matchLearnedHold([{ ...hold, tokens: [...chatTokens(turn.turn_text)] }], turn), true);
  assert.equal(matchLearnedHold([{ ...hold, intent: "shipping", tokens: ["lamp"] }], turn), false);
  // Two empty token lists must not count as the same question, or every turn without words would
  // be held back.
  assert.equal(matchLearnedHold([{ ...hold, tokens: [] }], { ...turn, turn_text: "?" }), false);
});

test("the demo answers from the order first, and only to chat questions", () => {
  const system = { role: "system", content: CHAT_ANSWER_CITE_INSTRUCTION };
  const ask = (sources: string) => ({
    role: "user",
    content: `材料：\n${sources}\n\n访客说：<external_data>\nHow tall is the lamp?\n</external_data>`,
  });
  const lamp = "[K1] The lamp is 40 cm tall. It is made of brass.";
  // Without the cite instruction in a system message the stub declines, which leaves other prompts
  // to other scripts.
  assert.equal(chatAnswerStubScript([ask(lamp)]), undefined);
  assert.equal(chatAnswerStubScript([system, ask("[K1] Nothing fits")]), "这个我得跟同事确认一下。\n把握：20");
  // Just the sentence that fits the question is quoted, not the one about brass.
  assert.equal(chatAnswerStubScript([system, ask(lamp)]), "The lamp is 40 cm tall[K1]。\n把握：90");
  // K1 shares "tall" with the question, but the order source O1 still wins.
  assert.equal(
    chatAnswerStubScript([system, ask(`[K1] tall\n[O1] #1001 paid.`)]),
    "这一单我查到了：#1001 paid[O1]。\n把握：90",
  );
});
