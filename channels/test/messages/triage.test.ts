import assert from "node:assert/strict";
import { test } from "node:test";
import {
  actionsOfVerdict,
  bounceOf,
  intakeOf,
  ruleConsumesSummary,
  screenChatter,
  screenGroupText,
  triageMessage,
  type ClassifyInput,
  type TriageContext,
  type TriageInput,
} from "@plenvaro/channels/messages";
import { input, NOW, rule } from "./samples.ts";

const SURE = {
  route: "support",
  labels: ["orders", "invented"],
  needs_reply: true,
  priority: "high",
  summary: "灯闪",
  confidence: 0.9,
};
const FROM_SHOP = { type: "from", value: "@shop.example" } as const;

async function sort(mail: Partial<TriageInput>, context: Partial<TriageContext>, answer: unknown = SURE) {
  const asked: ClassifyInput[] = [];
  const classify = (request: ClassifyInput) => {
    asked.push(request);
    return answer instanceof Error ? Promise.reject(answer) : Promise.resolve(answer);
  };
  return { asked, ...(await triageMessage(input(mail), { at: NOW, desks: ["support"], ...context }, { classify })) };
}

test("the model moves a mail only when it is sure and the desk is open", async () => {
  const sure = await sort({}, {});
  assert.deepEqual(
    [intakeOf(sure, "inbox"), intakeOf(sure, "sent"), sure.labels, sure.kind],
    ["support", "none", ["orders"], "customer_question"],
  );
  const shy = await sort({}, {}, { ...SURE, confidence: 0.4 });
  assert.deepEqual(
    [intakeOf(shy, "inbox"), shy.suggested_route, shy.reasons[1]],
    ["pending", "support", "把握 0.40 < 0.6，不挪信"],
  );
  const closed = await sort({}, {}, { ...SURE, route: "kol" });
  assert.deepEqual(
    [intakeOf(closed, "inbox"), closed.kind, closed.reasons[1]],
    ["none", "creator_reply", "kol 岗位没启用，降回收件箱"],
  );
});

test("a halted, failing or unreadable model leaves the mail in the inbox with a suggestion", async () => {
  const mail = { text: "I want a refund" };
  const halted = await sort(mail, { model_halted: true });
  assert.deepEqual(halted.asked, []);
  for (const { by, route, suggested_route, kind } of [
    halted,
    await sort(mail, {}, new Error("down")),
    await sort(mail, {}, {}),
  ]) {
    assert.deepEqual([by, route, suggested_route, kind], ["fallback", "inbox", "support", "after_sales"]);
  }
});

test("a card number at the cut reaches the model masked", async () => {
  const { asked } = await sort({ text: `${"x".repeat(1985)} 4242 4242 4242 4242` }, {});
  assert.doesNotMatch(asked[0]?.body ?? "4242", /4242/);
});

test("a fixed rule with a destination decides alone, and takes no kind from a rule that missed", async () => {
  const messageRules = [
    rule("missed", [{ type: "kind", value: "media" }], [{ type: "notice" }]),
    rule("hit", [FROM_SHOP], [{ type: "hand_to", position_id: "pr" }], { order: 2 }),
  ];
  const sorted = await sort({}, { messageRules });
  assert.deepEqual(
    [sorted.asked, sorted.by, sorted.kind, sorted.rule_hits],
    [[], "rule", "personal_other", [{ rule_id: "hit", by: "static" }]],
  );
  assert.equal(ruleConsumesSummary(sorted, messageRules), true);

  const taught = await sort(
    {},
    { messageRules, senderRules: [{ id: "s", sender: "@shop.example", kind: "after_sales" }] },
  );
  assert.deepEqual(
    [taught.asked, taught.route, actionsOfVerdict(taught, messageRules).destination],
    [[], "support", undefined],
  );
});

test("rules that need the model ride along in its one call", async () => {
  const messageRules = [
    rule("label", [FROM_SHOP], [{ type: "label", label: "vip" }]),
    rule("pitch", [{ type: "ai", value: "推销" }], [{ type: "notice" }], { order: 2 }),
    rule("kind", [{ type: "kind", value: "media" }], [{ type: "digest" }, { type: "hand_to", position_id: "pr" }], {
      order: 3,
    }),
    rule("off", [FROM_SHOP], [{ type: "notice" }], { enabled: false }),
  ];
  const sorted = await sort(
    {},
    { messageRules },
    { ...SURE, kind: "media", rule_hits: [{ id: "pitch", confidence: 0.8 }] },
  );
  assert.deepEqual(
    sorted.asked.map(({ rules }) => rules),
    [[{ id: "pitch", text: "推销" }]],
  );
  const { destination, labels, digests } = actionsOfVerdict(sorted, messageRules);
  assert.deepEqual([destination?.rule.id, destination?.by, labels, digests.length], ["pitch", "ai", ["vip"], 1]);
});

test("no desk gets an automatic reply, but a shop's contact form is sorted", async () => {
  const senderRules = [{ id: "s", sender: "ann@shop.example", route: "support" as const }];
  const away = await sort({ subject: "Automatic reply: My lamp" }, { senderRules });
  assert.deepEqual([away.route, away.needs_reply, away.asked], ["inbox", false, []]);
  assert.equal((await sort({ from_email: "no-reply@shop.example" }, {})).route, "support");
});

test("bounces", () => {
  const from_email = "postmaster@mx.example";
  assert.equal(bounceOf(input({ text: "550 5.1.1" })), undefined);
  assert.deepEqual(
    bounceOf(input({ from_email, text: "host 10.5.12.3\nFinal-Recipient: RFC822; <Bo@x.co>\nStatus: 4.2.2" })),
    { hard: false, recipient: "bo@x.co", status: "4.2.2" },
  );
  assert.deepEqual(bounceOf(input({ from_email, text: `<${from_email}>: 550 go away` })), { hard: true });
});

test("screens take only what says nothing", () => {
  const cases: [Partial<TriageInput> & { in_thread?: boolean }, string | undefined][] = [
    [{ text: "Thank you so much!", in_thread: true }, "thanks"],
    [{ text: "非常感谢你们！" }, "thanks"],
    [{ text: "好的，收到，谢谢" }, "ack"],
    [{ text: "OK" }, "ack"],
    [{ text: "OK", in_thread: true }, undefined],
    [{ text: "Thanks?" }, undefined],
    [{ text: "thanks #12" }, undefined],
    [{ text: "Thanks, but it broke" }, undefined],
    [{ text: "不好" }, undefined],
    [{ text: "thanks", has_attachments: true }, undefined],
    [{ text: "You have been unsubscribed." }, "unsubscribe_confirm"],
    [{ subject: "Unsubscribe", text: "Please unsubscribe me" }, undefined],
    [{ headers: { precedence: " Bulk " } }, "marketing"],
    [{ headers: { "auto-submitted": " No" } }, undefined],
    [{ subject: "自动回复：灯" }, "auto_reply"],
    [{ subject: "Re: your automatic reply" }, undefined],
    [{ from_email: "noreply@x.co" }, "notice"],
    [{ from_email: "mailer-daemon@x.co", headers: { "auto-submitted": "auto-replied" } }, undefined],
  ];
  for (const [fields, screen] of cases)
    assert.equal(screenChatter({ channel: "email", ...input(), ...fields })?.rule, screen, JSON.stringify(fields));
  assert.equal(
    screenChatter({ channel: "email", text: "thanks", headers: { "list-id": "x" } }, new Set(["marketing"])),
    undefined,
  );
  assert.deepEqual(
    ["谢谢", "在吗", "今天天气真不错", "麻烦查一下库存"].map((text) => screenGroupText(text)?.rule),
    ["thanks", "group_noise", "group_no_ask", undefined],
  );
  assert.equal(screenGroupText("在吗", new Set(["group_noise"]))?.rule, "group_no_ask");
});
