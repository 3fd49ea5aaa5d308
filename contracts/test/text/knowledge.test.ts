/*
 * Pins how a brand's knowledge is handled: the grounding stored with a draft, sentences that
 * commit the brand, sources that could not be read, and categories for questions. The tests are
 * independent, and each one compares complete results.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { draftGroundingOf, hasCommitment, knowledgeBatchUnread, normalizeAskCategory } from "@plenvaro/contracts/text";

test("a draft's grounding is read from the payload or its change, without what is malformed", () => {
  const grounding = { sources: ["bare", { text: "a", id: 1 }], evidence: [{}], offered: 2, declined: ["x", 3] };
  // Entries of the wrong type are dropped one by one, and evidence disappears because nothing
  // usable is left in it. The payload's own grounding has no sources here, so the one under after
  // is used.
  assert.deepEqual(draftGroundingOf({ grounding: { offered: 9 }, after: { grounding } }), {
    sources: [{ text: "a", id: 1 }],
    offered: 2,
    declined: ["x"],
  });
  // Malformed sources in the payload give undefined and don't fall back to after.
  assert.equal(draftGroundingOf({ grounding: { sources: "none" }, after: { grounding } }), undefined);
});

test("a commitment is absolute, or has its figure in the same sentence", () => {
  const promises = [
    "Lifetime warranty.",
    "Returns within 30 days.",
    "４８小时内发货",
    "支持七天无理由退货",
    "退款500元",
  ];
  // A number alone is not enough: 3 years stands in another sentence, 10小时 is battery life, and
  // 2024年 is a year.
  const others = [
    "Ask us about returns. We opened 3 years ago.",
    "不包邮",
    "电池可用10小时",
    "2024年起调整退货流程",
    "",
  ];
  assert.deepEqual([...promises, ...others].filter(hasCommitment), promises);
});

test("what was asked for and not read is listed once", () => {
  const sources = [
    { ref: "https://www.shop.example/faq/" },
    { ref: "upload:a.pdf" },
    { ref: "upload:x1", title: "b.pdf" },
  ];
  const unreadable = [{ ref: "HTTPS://gone.example" }, { ref: "broken.pdf" }];
  // Without a list of requests, the unreadable addresses are reported, but broken.pdf is not.
  assert.deepEqual(knowledgeBatchUnread({ sources, unreadable }), { urls: ["HTTPS://gone.example"], attachments: [] });
  const requested_urls = [
    "http://shop.example/faq?utm_source=x#top",
    "https://shop.example/faq?p=2",
    "https://shop.example/faq/?p=2",
  ];
  // Scheme, www, a trailing slash, tracking parameters and fragments don't matter, but ?p=2 is
  // another page. Attachments match by ref or title.
  assert.deepEqual(
    knowledgeBatchUnread({
      sources,
      unreadable,
      requested_urls,
      requested_attachments: ["a.pdf", "b.pdf", "c.pdf", "c.pdf"],
    }),
    { urls: ["https://shop.example/faq?p=2"], attachments: ["c.pdf"] },
  );
});

test("a free category becomes a built-in one or the brand's own", () => {
  const cases = [
    [" General ", undefined],
    ["物流", "物流"],
    ["vip", " VIP "],
    ["海外物流", "海外物流"],
    ["Shipping times", "物流"],
    ["产品保修", "售后"],
    ["weather", undefined],
  ] as const;
  // The brand's own category wins and keeps its spelling, so 海外物流 is not reduced to 物流.
  for (const [raw, category] of cases) assert.equal(normalizeAskCategory(raw, [" VIP ", "海外物流"]), category, raw);
});
