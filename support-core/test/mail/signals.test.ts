/*
 * Checks what fixed rules read from an inbound message: amounts, order numbers, deadlines,
 * promises, urgency and the signs that a person should take over. classifyText joins several of
 * these readings into one result, while the other tests call the single readers directly. Around
 * them stand the helpers that turn message parts into text, read a vision model's reply and find
 * the calendar day in a time zone.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  classifyText,
  evaluateManualReview,
  extractAmount,
  findOrderReference,
  inboundText,
  localDayKey,
  parseVisionReply,
  refundIntents,
  urgencyOf,
} from "@plenvaro/support-core/mail";

test("amounts are read as people write them", () => {
  // A separator is read by its place: "1,299" is 1299, "12,50" is 12.5 and "1.299,50" is 1299.5.
  // The sign ¥ is shared by yen and yuan, so that row expects no currency.
  const cases: [string, number | undefined, string?][] = [
    ["It was $1,299", 1299, "USD"],
    ["1,299.00 USD", 1299, "USD"],
    ["12,50 €", 12.5, "EUR"],
    ["EUR 1.299,50", 1299.5, "EUR"],
    ["1 299,00 €", 1299, "EUR"],
    ["£1,234,567.8", 1234567.8, "GBP"],
    ["一共 299 元", 299, "CNY"],
    ["R$ 1.050,00", 1050, "BRL"],
    ["¥3000", 3000],
    ["3 lamps for 2026", undefined],
  ];
  for (const [text, value, currency] of cases) {
    // Spreading undefined adds no key, so the strict comparison demands that currency be absent
    // when a row names none.
    const expected = value === undefined ? undefined : { value, ...(currency && { currency }) };
    assert.deepEqual(extractAmount(text), expected, text);
  }
});

test("an order is known by its number, and not by any number", () => {
  // A number needs an order word or a # near it, but that isn't enough: a quantity, a count of
  // days and "#1 shop" must not be taken for references.
  const cases: [string, string | undefined][] = [
    ["my order 104233 please", "104233"],
    ["order number: LX-2041", "LX-2041"],
    ["Bestellnummer 4711", "4711"],
    ["订单号：20240501", "20240501"],
    ["注文番号は 88213 です", "88213"],
    ["mi pedido número 5521", "5521"],
    ["#1001 never came", "1001"],
    ["Order 112-1234567-7654321", "112-1234567-7654321"],
    ["We want to order 500 lamps", undefined],
    ["my order is 3 days late", undefined],
    ["You're my #1 shop", undefined],
  ];
  for (const [text, reference] of cases) assert.equal(findOrderReference(text), reference, text);
});

test("a message is read whole by rules alone", () => {
  const { intent, urgency, entities } = classifyText({
    subject: "Order #1001",
    text: "Where is my order? You promised it would be here last week! I need it by Friday, urgent. It cost $49.90.",
  });
  // risk_terms is split off so that the rest can be compared whole; an unexpected entity would
  // fail the test.
  const { risk_terms, ...found } = entities;
  assert.deepEqual([intent, urgency, risk_terms], ["order_query", "high", []]);
  assert.deepEqual(found, {
    order_ref: "1001",
    amount: { value: 49.9, currency: "USD" },
    deadline: "by Friday",
    commitment: "You promised it would be here last week",
  });
  // No urgent word stands here, and a deadline by itself gives just "normal" in the next test.
  const german = classifyText({ text: "Ihr Kollege hat mir zugesagt, dass die Lampe bis Freitag kommt." });
  assert.deepEqual([german.entities.deadline, german.urgency], ["bis Freitag", "high"]);
  assert.ok(refundIntents("digital").includes("billing_credits"));
  assert.ok(!refundIntents().includes("billing_credits"));
});

test("urgency goes by intent, promises, deadlines and words, in this order", () => {
  // The entities are handed in ready-made, so the level is tested apart from their extraction. An
  // urgent word raises it one step: from normal to high with a deadline, from low to normal for
  // marketing.
  const none = { risk_terms: [] };
  assert.equal(urgencyOf("hello", "complaint", none), "high");
  assert.equal(urgencyOf("by Friday", "other", { ...none, deadline: "by Friday" }), "normal");
  assert.equal(urgencyOf("urgent, by Friday", "other", { ...none, deadline: "by Friday" }), "high");
  assert.equal(urgencyOf("urgent offer", "marketing", none), "normal");
  assert.equal(urgencyOf("an offer", "marketing", none), "low");
});

test("some messages are a person's, whatever the answer", () => {
  // Russian counts as unread, while a micro sign within Japanese does not. In the last row 44,000
  // characters come before the lawyer, and the expected empty list shows that reading stops
  // earlier.
  const cases: [string, string[]][] = [
    ["How tall is the lamp?", []],
    ["Ich gebe das meinem Anwalt.", ["legal_threat"]],
    ["Can I talk to a real person please", ["person_wanted"]],
    ["How tall is the lamp? Верните мне деньги.", ["unread_language"]],
    ["ランプーの高さは 40 µm ですか", []],
    ["I'll post this on TikTok and leave a 1-star review unless you answer", ["public_exposure"]],
    ["不处理我就曝光你们，还要打12315", ["legal_threat", "public_exposure"]],
    [`${"How tall is the lamp? ".repeat(2000)} my lawyer`, []],
  ];
  for (const [text, rules] of cases) {
    assert.deepEqual(evaluateManualReview(undefined, text), { required: rules.length > 0, rules }, text.slice(0, 60));
  }
});

test("files stand in a message's text by their type", () => {
  const parts = [
    { type: "text", text: "See\u200b photo" },
    { type: "image" },
    { type: "file", mime: "application/pdf" },
    { type: "location" },
  ];
  // The zero-width space is removed, a file without a MIME type is named by its part type, and the
  // location leaves no trace.
  assert.deepEqual(inboundText({ parts, actor: { external_id: "ann@example.com" } }), {
    text: "See photo\n[attachment:image]\n[attachment:application/pdf]",
    from: "ann@example.com",
  });
});

test("a vision model's answer is taken for what it is worth", () => {
  const source = { provider: "p", model: "m" };
  const read = (reply: string) => parseVisionReply(reply, source, "2026-05-01T00:00:00.000Z");
  const reply = {
    confidence: 0.9,
    summary: "s".repeat(1500),
    observedEvidence: [" crack ", 3, ""],
    limitations: "none",
  };
  // The braces around the fenced block must not be mistaken for the object. The summary is cut
  // from 1500 to 1000 characters, evidence keeps just trimmed, non-empty strings, and limitations
  // that aren't a list are left out.
  assert.deepEqual(read(`Here {you} go:\n\`\`\`JSON\n${JSON.stringify(reply)}\n\`\`\`\nBye }`), {
    status: "reviewed",
    ...source,
    reviewedAt: "2026-05-01T00:00:00.000Z",
    summary: "s".repeat(1000),
    observedEvidence: ["crack"],
    confidence: 0.9,
  });
  // High confidence doesn't help a reply without a summary.
  assert.equal(read('{"confidence": 0.9}').status, "low_confidence");
  assert.equal(read('{"confidence": "high", "summary": "x"}').confidence, 0);
  // A closing brace before the opening one counts as no object.
  assert.throws(() => read("} no {"), { message: "Vision response did not contain a JSON object" });
  assert.throws(() => read("{nothing}"), /can't be parsed/);
});

test("a day is that of the zone", () => {
  // 23:30 UTC is 07:30 the next morning in Shanghai. An unknown zone falls back to the UTC day,
  // and an unreadable time gives an empty key.
  assert.equal(localDayKey("2026-05-01T23:30:00Z", "Asia/Shanghai"), "2026-05-02");
  assert.equal(localDayKey("2026-05-01T23:30:00Z", "Nowhere/City"), "2026-05-01");
  assert.equal(localDayKey("soon", "Asia/Shanghai"), "");
});
