/*
 * Checks how statements are reduced to comparable figures, and what is decided from them: whether
 * entries are duplicates, whether product facts clash, whether a statement describes a passing
 * state, and whether a reply may reach a customer. The functions are called directly on texts,
 * without a store or a clock. Most cases come as near pairs, where a small change in a figure, a
 * unit or a word turns the outcome.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { specQuantities } from "../src/clashes/quantities.ts";
import { factKeys } from "../src/fingerprints/fingerprint.ts";
import {
  downgradeOf,
  extractFactFingerprint,
  matchAgainstExisting,
  parseExpectationReply,
  productFactClash,
  sameProductFact,
} from "../src/index.ts";

test("a fingerprint holds the hard facts of a text, and nothing of its markup and dates", () => {
  // Weeks become days (2 × 7 = 14), but months stay months. 150% is dropped and 0.05% is rounded
  // to 0.1. "5日元" is money, not five days, and "¥" stays open between two currencies. Dates, link
  // targets and "5 daylight" leave nothing.
  const cases = {
    "**３０ 天**内退货，运费由买家承担": "duration:day:30 responsibility:buyer",
    "A 2-week trial, 12 months of warranty": "duration:day:14 duration:month:12",
    "百分之十五，150%，0.05%": "percent:15 percent:0.1",
    "5日元": "money:JPY:5",
    "$1,299.50 or 20 euros, billed in GBP": "money:USD:1299.5 money:EUR:20 currency:GBP",
    "¥99": "money:CNY_OR_JPY:99 currency:CNY_OR_JPY",
    "更新于 2025年3月1日 <b>见</b> [这里](https://a.example/30days) 5 daylight": "",
  };
  for (const [text, keys] of Object.entries(cases))
    assert.equal(factKeys(extractFactFingerprint(text)).join(" "), keys, text);
});

test("entries with the same words are duplicates only when their figures agree", () => {
  const question = "收到商品之后多久可以申请退货";
  const entry = (id: string, answer: string) => {
    return { id, category: "退货", title: question, question, answer, fingerprint: extractFactFingerprint(answer) };
  };
  const stored = [entry("a", "签收后 15 天内"), entry("b", "签收后 30 天内")];
  // Entry "a" has the same question and comes first, but its 15 days rule it out. The spaces and
  // the full stop don't lower the similarity to "b".
  assert.deepEqual(matchAgainstExisting(entry("new", "签收后30天内。"), stored), {
    existing_id: "b",
    similarity: 1,
    auto_mergeable: true,
  });
  assert.equal(matchAgainstExisting(entry("new", "签收后 60 天内"), stored), undefined);
});

test("quantities are read with their units, and model names are none", () => {
  // A comma before three digits groups thousands, while in "2,5kg" it is a decimal comma: 2.5 kg =
  // 2500 g. "X200", "5G" and "1.5x" give nothing. 4800万 is 48,000,000 pixels, hence 48 MP.
  const cases = {
    "5,000 mAh，1,234,567 和 2,5kg": "mAh:5000 n:1234567 g:2500",
    "X200 支持 5G，售价 $39": "USD:39",
    "4800万像素，2 hours，1.5x": "MP:48 min:120",
  };
  for (const [text, expected] of Object.entries(cases)) {
    assert.equal(
      specQuantities(text)
        .map(({ unit, value }) => `${unit}:${value}`)
        .join(" "),
      expected,
    );
  }
});

test("product facts clash on a unit without a shared value, or on the product's state", () => {
  const battery = (statement: string, market = "all", status = "unknown") => ({
    topic: "电池",
    statement,
    market,
    status,
  });
  assert.equal(productFactClash(battery("5000 mAh"), battery("4500mAh")), "电池：5000 mAh 对 4500mAh");
  // The texts hold no figures, so the states alone clash. The market "all" overlaps with "US",
  // whereas US and DE below don't meet.
  assert.equal(
    productFactClash(battery("a", "US", "on_sale"), battery("b", "all", "discontinued")),
    "电池：在售 对 已停产",
  );
  // One shared value, 5000 mAh, is enough for the two to agree.
  assert.equal(productFactClash(battery("5000 mAh"), battery("5000 mAh 或 4500 mAh")), undefined);
  assert.equal(productFactClash(battery("5000 mAh", "US"), battery("4500 mAh", "DE")), undefined);
  assert.equal(productFactClash(battery("$39"), battery("1.5 kg")), undefined);
  // 1.5 kg and 1500 g are the same quantity. The 2 in "Lamp 2" doesn't count against the match, as
  // that name is passed along.
  assert.ok(sameProductFact(battery("Lamp 2 的电池重 1.5 kg"), battery("电池重量约 1500 克"), ["lamp 2"]));
  assert.ok(!sameProductFact(battery("电池重 1.5 kg"), battery("电池重 15 kg"), []));
});

test("passing shop state is downgraded, and lasting rules about it are not", () => {
  for (const text of ["库存还剩 12 件", "It is currently out of stock", "现价 99 元", "订单 #10023 已发货"]) {
    assert.ok(downgradeOf("fact", text), text);
    // The layer matters as much as the text: the same words are left alone as phrasing.
    assert.equal(downgradeOf("phrasing", text), undefined);
  }
  for (const text of ["缺货时可以全额退款", "售价 $39", "订单发货后不能改地址"])
    assert.equal(downgradeOf("fact", text), undefined);
  assert.equal(downgradeOf("fact", "A1", { stock: 3 }, ["stock"]), undefined);
});

test("a waiting customer is told only what can be read and promises nothing", () => {
  // A code fence around the JSON and JSON that breaks off after the reply are both tolerated, and
  // a line break becomes a space. A reply of 401 characters, a stated time, a refund or a number
  // instead of a string gives undefined.
  const cases: [string, string | undefined][] = [
    ['```JSON\n{"reply": "我去确认，\\n 随后回您"}\n```', "我去确认， 随后回您"],
    ['{"reply": "We\'ll \\"check\\".", oops', 'We\'ll "check".'],
    [`{"reply": "${"好".repeat(401)}"}`, undefined],
    ['{"reply": "24 小时内回复"}', undefined],
    ['{"reply": "You will get a refund"}', undefined],
    ['{"reply": 5}', undefined],
  ];
  for (const [raw, reply] of cases) assert.equal(parseExpectationReply(raw), reply);
});
