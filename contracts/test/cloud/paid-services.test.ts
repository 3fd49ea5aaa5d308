/*
 * Pins the rules for ordering paid services and for team prices with small worked examples. Most
 * service tests build their data through one shared factory, which lays a test's own fields over a
 * complete base offer. Faults are mostly compared by their exact message, so rewording a rule's
 * message breaks a test here. At the end the module's exported functions, apart from two, are run
 * on junk values to show that none throws.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import * as cloud from "@plenvaro/contracts/cloud";
import { assertSurvivesJunk } from "../junk.ts";

/**
 * The snapshot test expects exactly these fields back, so a field added here must also be one that
 * the snapshot keeps.
 */
const OFFER = {
  id: "s",
  kind: "design",
  label_zh: "服务",
  label_en: "Service",
  summary_zh: "",
  summary_en: "",
  provider_label: "outside",
  pricing_mode: "fixed",
  questions: [],
  promise: { accept_hours: 24, deliver_hours: 72 },
  revisions: 1,
  auto_accept_hours: 72,
  landing: "files",
};

function service(more: Partial<cloud.PaidService>): cloud.PaidService {
  // The overrides come last so that they win over the defaults. Intents and positions start empty,
  // so a service matches on them only when its test sets them.
  return { ...OFFER, available: true, intents: [], positions: [], ...more };
}

test("requirements come back in the questions' order, or with their first fault", () => {
  const questions = [
    { id: "site", label_zh: "网站", required: true, max: 5 },
    { id: "tone", label_zh: "风格", options: ["简洁", "活泼"] },
  ];
  // Folds success and failure into one string, so a single equality covers both the order of the
  // answers and the exact message.
  const outcome = (...rows: string[][]) => {
    const result = cloud.normalizeServiceRequirements(
      { questions },
      rows.map(([question_id, answer]) => ({ question_id, answer })),
    );
    return result.ok ? result.requirements.map((row) => `${row.question_id}=${row.answer}`).join() : result.message;
  };
  // For a question answered twice the later row wins, so "old" gives way to " 12345 ", which fits
  // the limit of 5 only once trimmed. The row for "other" answers no question and is dropped.
  assert.equal(outcome(["tone", "简洁"], ["site", "old"], ["site", " 12345 "], ["other", "x"]), "site=12345,tone=简洁");
  // A blank answer counts as none: an optional question is left out, while the required one in the
  // next assertion is a fault.
  assert.equal(outcome(["site", "a"], ["tone", " "]), "site=a");
  assert.equal(outcome(["site", " "]), "需求单缺「网站」。");
  assert.equal(outcome(["site", "123456"]), "「网站」写得太长了。");
  assert.equal(outcome(["site", "a"], ["tone", "别的"]), "「风格」只能是 简洁 / 活泼。");
});

test("milestones, starting prices and the offer's snapshot", () => {
  // Ids are built from the shares, so ok(50, 50) adds up to 100 but holds the id m50 twice. The
  // other refusals are an empty list, a zero share, fractions and a sum of 101.
  const ok = (...shares: number[]) =>
    cloud.serviceMilestonesOk(shares.map((share_percent) => ({ id: `m${share_percent}`, share_percent })));
  assert.deepEqual(
    [ok(50, 49, 1), ok(), ok(0, 100), ok(50, 50), ok(49.5, 50.5), ok(60, 41)],
    [true, false, false, false, false, false],
  );
  const menu = [
    { credits_per_unit: 0.1, min_quantity: 3 },
    { credits_per_unit: 2, min_quantity: 0 },
  ];
  const prices = { price_credits: 9, from_credits: 5 };
  // A quote starts at from_credits, a fixed price at price_credits. The menu starts at 0.1 × 3,
  // which floating point makes slightly more than 0.3, so the result must be rounded; the entry
  // with min_quantity 0 must not bring the start down to 0.
  const starts = [prices, { ...prices, pricing_mode: "quote" }, { menu }, { menu: [] }].map((more) =>
    cloud.serviceStartCredits(service(more)),
  );
  assert.deepEqual(starts, [9, 5, 0.3, undefined]);
  // Availability, intents, positions and blockers stay out of the snapshot. A price of 0 is kept,
  // so it must not be treated as missing.
  assert.deepEqual(cloud.serviceCardSnapshot(service({ price_credits: 0, blockers: ["a"] })), {
    ...OFFER,
    price_credits: 0,
  });
});

test("a request is recognised in other words, and small talk isn't", () => {
  // Of the four neighbouring character pairs in 拍产品视频, three occur in the text, which agrees with
  // 0.75. Latin words are compared whole, so "ad" isn't found inside "bad", though "photos" does
  // meet "photo".
  for (const [phrase, text, score] of [
    ["Logo Design", "need some LOGO DESIGN done", 1],
    ["做独立站", "能不能帮我做一个独立站？", 1],
    ["product photos", "Could you take a photo of my product?", 1],
    ["拍产品视频", "产品视频谁来拍", 0.75],
    ["product photos", "Is the product in stock?", 0.5],
    ["the ad", "a bad day", 0],
    ["注册商标", "今天的订单怎么样", 0],
    ["帮我", "你好", 0],
    [" ", "a b", 0],
  ] as const) {
    assert.equal(cloud.serviceIntentScore(phrase, text), score, text);
  }
});

test("the maker's own team is offered first, then what fits the position", () => {
  const fitting = { positions: ["design"], blockers: ["login:shop", "注册商标"] };
  const services = [
    service({ id: "exact", intents: ["产品视频"] }),
    service({ id: "fitting", intents: ["拍产品视频"], ...fitting }),
    service({ id: "gone", intents: ["产品视频"], available: false, provider_label: "plenvaro_team", ...fitting }),
    service({ id: "unrelated", ...fitting }),
    service({ id: "own", label_zh: "拍产品视频", provider_label: "plenvaro_team", blockers: ["Login:Shop"] }),
  ];
  // The maker's own team leads and the position comes next, so "exact" is last despite its score
  // of 1. "own" has no intents and is found by its label; "unrelated" fits the position but has no
  // matching phrase.
  const matches = cloud.matchServices(services, "产品视频谁来拍", "design");
  assert.deepEqual(
    matches.map((match) => `${match.service.id} ${match.phrase} ${match.score}`),
    ["own 拍产品视频 0.75", "fitting 拍产品视频 0.75", "exact 产品视频 1"],
  );
  // In the reversed list "unrelated" stands before "fitting", yet "fitting" is returned, so the
  // result doesn't just follow the order of the input.
  assert.deepEqual(cloud.servicesForPosition(services.toReversed(), "design", 1), [services[1]]);
  // Keys are compared without case or outer spaces, and a name may contain the blocker's words.
  // The last case shows that a login key written as a name matches nothing.
  const blockers = [{ key: " login:SHOP" }, { key: "x", name: "还没注册商标" }, { key: "x", name: "login:shop" }];
  assert.deepEqual(
    blockers.map((blocker) => cloud.serviceForBlocker(services, blocker)?.id),
    ["own", "fitting", undefined],
  );
});

test("an attachment's name holds no directory, control character or half a character", () => {
  const names = ["../a\\b/ 报价\0  单😀.pdf ", "a/.\x7f.", "\x01\n", `${"a".repeat(119)}😀`];
  // The last name is 121 UTF-16 units long. A cut at 120 would keep half of the emoji, so that
  // half goes too and 119 letters remain.
  assert.deepEqual(names.map(cloud.serviceAttachmentName), ["报价 单😀.pdf", undefined, undefined, "a".repeat(119)]);
});

test("team prices", () => {
  const [small, large] = [
    { members: 5, credits: 100 },
    { members: 10, credits: 180 },
  ];
  // The tiers are handed over largest first, so the function can't rely on their order.
  const tierOf = (members: number) => cloud.teamTierOf({ tiers: [large, small], extra_per_member: 15 }, members);
  // 5.9 counts as 5 members, and Infinity falls back to the smallest tier instead of giving an
  // endless price.
  for (const members of [0, 5.9, Infinity]) assert.deepEqual(tierOf(members), { ...small, extra_members: 0 });
  // The largest tier that the team fills is used: 180 + 2 × 15 = 210, although the small tier with
  // seven extra members would come to 205.
  assert.deepEqual(tierOf(12), { members: 10, credits: 210, extra_members: 2 });
  // Without tiers one member is included for 0 credits, and the other two cost 2 each.
  assert.deepEqual(cloud.teamTierOf({ tiers: [], extra_per_member: 2 }, 3), {
    members: 1,
    credits: 4,
    extra_members: 2,
  });
  // The tier with 1.5 members and -1 credits has two faults, and the one about members is
  // reported.
  for (const [tiers, extra_per_member, problem] of [
    [[small, large], 0, undefined],
    [[], 0, "至少要有一档"],
    [Array.from({ length: 13 }, () => small), 0, "最多 12 档"],
    [[{ members: 1.5, credits: -1 }], 0, "每档人数要是 1 以上的整数"],
    [[small, small], 0, "档位人数要从小到大、不重复"],
    [[{ members: 1, credits: Number.NaN }], 0, "每档积分要是 0 以上的数"],
    [[small], 10_001, "超出部分每人加价要是 0 以上的数"],
  ] as const) {
    assert.equal(cloud.teamPricingProblem({ tiers, extra_per_member }), problem);
  }
});

test("none of the cloud's rules throws on junk", async () => {
  // Constants are skipped because only functions can be called with junk. The two names left out
  // are not held to the promise of never throwing.
  const rules = Object.entries(cloud).flatMap(([name, rule]) =>
    typeof rule === "function" && name !== "buildHostedEnv" && name !== "roundCredits" ? [[name, rule] as const] : [],
  );
  await assertSurvivesJunk(
    {
      ...Object.fromEntries(rules),
      // Puts the junk into single fields of an otherwise complete service, so that it gets past
      // the outer shape to the code that reads those fields.
      matching: (text, intents, id) => cloud.matchServices([service({ id, intents, positions: id })], text, text),
      blocked: (name, blockers) => cloud.serviceForBlocker([service({ blockers })], { key: name, name }),
      // The flag is set after the spread, so junk can't overwrite it and the other values are read
      // as those of a hosted setup.
      hosted: (value) =>
        cloud.parseHostedEnv({
          ...Object.fromEntries(Object.values(cloud.HOSTED_ENV).map((name) => [name, value])),
          PLENVARO_HOSTED: "1",
        }),
    },
    "id capability block questions options label_zh required menu credits_per_unit tiers members credits available positions".split(
      " ",
    ),
  );
});
