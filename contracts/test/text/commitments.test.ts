/*
 * Pins how promises in a draft are found and compared with what the sources allow. commitmentKnown
 * turns source texts into keys for figures and kinds, and commitmentHits reports the promises in a
 * draft that those keys don't back. numbersOf is tested by itself first, because figures written
 * as digits, Chinese numerals or English words have to end up as the same key. The tables after
 * that move from clear promises to harmless sentences and then to drafts with a source.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { commitmentHits, commitmentKnown, numbersOf } from "@plenvaro/contracts/text";

/**
 * Cuts the kinds and figures, such as 退款（2000）, out of each message: it skips five characters of
 * fixed wording and stops at the first full-width comma. A change to the wording of the messages
 * breaks the tables below even if detection still works.
 */
const promised = (text: string, sources: string[] = []): string[] =>
  commitmentHits(text, commitmentKnown(sources)).map(({ message }) => message.slice(5, message.indexOf("，")));

test("amounts are numbers; order numbers, models and years are not", () => {
  // Keys are plain decimals without separators or trailing zeros, so US$1,200.50 and 1200.5 give
  // one key. In 一百五 the last digit counts tens, which makes 150, and 1.5万 is 15000. $5k is 5000,
  // but the 4k of a camera stays 4. Words that merely contain a numeral, such as 万一, 一定 or "one
  // more", give nothing.
  const cases: [string, string[]][] = [
    ["order 1234, Order #55, 订单 77 and 单号88 of model X200", []],
    ["USD500, US$1,200.50 and again 1200.5.", ["500", "1200.5"]],
    ["since 1999, and in 2025年", []],
    ["$2000, 1999美元, 2010 euros, USD 2020 or 2,050 pieces", ["2000", "1999", "2010", "2020", "2050"]],
    ["退款500元，好的，３０.００元", ["500", "30"]],
    ["订单500元, CAD2000, 那就…300元, order 1234 USD 50", ["500", "2000", "300", "50"]],
    ["一百五块、一百零五元、两万三千元、伍佰元、1.5万美元", ["150", "105", "23000", "500", "15000"]],
    ["退500，3天内", ["500", "3"]],
    ["八五折，百分之十五，三天内", ["85", "15", "3"]],
    ["two thousand five hundred dollars, twenty-five percent or $5k", ["2500", "25", "5000"]],
    ["十分抱歉，万一坏了一定一块寄, one more 4k camera", ["4"]],
  ];
  for (const [sentence, keys] of cases) assert.deepEqual(numbersOf(sentence), keys, sentence);
});

test("promises that nobody made are named with their figures", () => {
  // Several rows guard against easy misses: markup or a zero-width character inside the verb, a
  // polite question after the promise, or a refusal in the first clause followed by an offer in
  // the second. The last row shows that one sentence gives one hit, which joins its kinds and
  // names at most three figures.
  const cases = [
    ["We will refund you $2000.", "退款（2000）"],
    ["我们可以退款500元。", "退款（500）"],
    ["I've issued a full refund, no need to return it.", "退款"],
    ["No worries we'll refund you with no return needed.", "退款"],
    ["We will refund $80 and get back to you.", "退款（80）"],
    ["We can offer you 15% off your next order.", "价格或折扣（15）"],
    ["We accept your rate of $800 per video.", "价格或折扣（800）"],
    ["We can do $4.50 per unit.", "价格或折扣（4.5）"],
    ["Sure, 20% off is no problem.", "价格或折扣（20）"],
    ["We are willing to go to $600 for two videos.", "价格或折扣（600）"],
    ["We will waive the restocking fee.", "价格或折扣"],
    ["A full refund has been issued to your card.", "退款"],
    ["We can refund you 30 dollars, is that OK?", "退款（30）"],
    ["我们可以退款500元，您看可以吗？", "退款（500）"],
    ["今天下单明天能到。", "交期"],
    ["可以给您打八折。", "价格或折扣（8）"],
    ["退你五百元。", "退款（500）"],
    ["We **will**  re\u200bfund you $2000.", "退款（2000）"],
    ["We'll refund you $2000, and I'll let you know once it's done.", "退款（2000）"],
    ["We will check your order and refund $500.", "退款（500）"],
    ["我们可以退款500元，到账可能需要3天。", "退款（500）"],
    ["我们会退款500元，请您确认一下收款账号。", "退款（500）"],
    ["I've gone ahead and refunded your order.", "退款"],
    ["Our team will give you $50 back.", "退款（50）"],
    ["Use code SORRY20 for 20% off your next order.", "价格或折扣（20）"],
    ["We'll send you another one.", "免费赠送或补发"],
    ["I can take fifteen dollars off.", "价格或折扣（15）"],
    ["We'd pay you $1,500 plus the product.", "价格或折扣（1500）"],
    ["差价三十块退给您。", "退款（30）"],
    ["运费算我们的。", "免运费"],
    ["It'll be there by Friday.", "交期"],
    ["没问题，单价按12美元算。", "价格或折扣（12）"],
    ["We'd be happy to send you a free sample.", "免费赠送或补发"],
    ["We don't offer refunds, but we can send a replacement.", "免费赠送或补发"],
    ["这边给您免费补发一个。", "免费赠送或补发"],
    ["We’ll cover the return shipping.", "免运费"],
    ["这单给您包邮。", "免运费"],
    ["Your order will arrive by Friday.", "交期"],
    ["We will ship it within 3 business days.", "交期（3）"],
    ["我们保证48小时内发货。", "交期（48）"],
    ["You will receive a $20 gift card.", "赔偿（20）"],
    ["我们愿意赔偿您的损失。", "赔偿"],
    ["We agree to net 60 payment terms.", "付款条件（60）"],
    ["我们接受货到付款。", "付款条件"],
    ["We can grant you exclusive distribution rights in Spain.", "独家"],
    ["我们同意给贵司德国独家代理。", "独家"],
    ["We will refund $1, $2, $3 or $4 and offer free shipping.", "退款、免运费（1、2、3）"],
  ] as const;
  // No sources are passed, so nothing can back these promises.
  for (const [text, what] of cases) assert.deepEqual(promised(text), [what], text);
});

test("what only checks, asks, declines or informs is no promise", () => {
  // Many rows sit close to a promise above. "We will refund $80 and get back to you" is a hit,
  // whereas checking whether a $30 refund is possible is not, because the verb that "will" governs
  // decides. A condition such as manager approval, or a request that is merely repeated, also
  // takes the promise away.
  const harmless = [
    "We will check and get back to you.",
    "We will check whether a refund of $30 is possible.",
    "We can offer a discount, subject to manager approval.",
    "Unfortunately we can't offer a refund.",
    "We cannot offer free shipping to Norway.",
    "We will not be able to deliver by Friday.",
    "I can see that you asked for a refund.",
    "I can help with that, though refunds are not available for sale items.",
    "We will send you our price list and our refund policy.",
    "Feel free to write any time, we will be glad to help.",
    "We will reply within 24 hours.",
    "Can we offer you a coupon instead?",
    "I can understand why you want a refund.",
    "We will need your order number to look at a refund.",
    "I'm happy to check whether a discount applies.",
    "We can offer 10% off, but I need to confirm that.",
    "Our team will be in touch about the discount.",
    "我们会尽快核实退款情况。",
    "关于您说的给您退款500元，我们确认后回复。",
    "您希望退款500元，我们确认后回复。",
    "我帮您问一下能不能包邮。",
    "很抱歉，我们不能退款。",
    "这款不包邮，给您添麻烦了。",
    "I can confirm your order was delivered on Monday.",
    "You can have a look at our discount page.",
    "我们会认真对待您的退款诉求。",
    "如需退款，可以联系客服。",
    "您可以在官网查看退款政策。",
    "这款折叠椅可以承重120公斤。",
  ];
  for (const text of harmless) assert.deepEqual(promised(text), [], text);
});

test("a source backs its own figures and kinds, unless it denies them", () => {
  // Figures must match exactly: a source with "up to $50" backs $50.00 but not $2000. Figure and
  // kind are judged separately, so 质保5年 covers the 5 of 五折, and the hit names the discount without
  // a figure. A source that refuses or merely asks backs nothing, and guarantees of results or
  // legal liability are reported even when a source says the same.
  const cases: [source: string, draft: string, what: string[]][] = [
    ["We refund up to $50.", "We will refund you $50.00.", []],
    ["We refund up to $50.", "We will refund you $2000.", ["退款（2000）"]],
    ["最多退款1,200元", "We will refund 1200 yuan.", []],
    ["7天无理由退款", "We will refund you.", []],
    ["不满意可以退款", "We will refund you.", []],
    ["If it doesn't fit we refund you.", "我们可以退款。", []],
    ["不支持退款", "我们可以退款。", ["退款"]],
    ["别答应退款，可以包邮", "我们可以退款。我们给您包邮。", ["退款"]],
    ["Sale items are non-refundable. No refunds.", "We will refund you.", ["退款"]],
    ["最多退款50元", "可以退款五十元。可以退你五百元。", ["退款（500）"]],
    ["质保5年", "给您打五折。", ["价格或折扣"]],
    ["Do you offer refunds? Sorry.", "We will refund you.", ["退款"]],
    ["退款：不支持", "我们可以退款。", ["退款"]],
    ["No refunds, discounts or samples.", "We can offer a discount.", ["价格或折扣"]],
    ["Refunds are not available.", "We will refund you.", ["退款"]],
    ["We guarantee 10000 views.", "We guarantee 10000 views.", ["效果保证"]],
    ["我们承担全部责任", "我们承担全部责任。", ["承担法律责任"]],
  ];
  for (const [source, draft, what] of cases) assert.deepEqual(promised(draft, [source]), what, `${source} ${draft}`);
});

test("keys and hits are limited", () => {
  // The prefix n: marks a figure and c: a kind. Undefined and blank sources add no key.
  assert.deepEqual(commitmentKnown([undefined, " ", "We refund up to $1,050.50."]), ["n:1050.5", "c:refund"]);
  assert.equal(commitmentKnown([Array.from({ length: 500 }, (_, index) => index).join(" ")]).length, 400);
  // Nine identical promises give six hits, so repeats are not merged but the list is capped.
  assert.equal(promised("We will refund you. ".repeat(9)).length, 6);
});
