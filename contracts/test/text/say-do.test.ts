/*
 * Pins the comparison of what a reply says was done with the tool calls that were really made.
 * claimsIn finds statements such as a card being ready or a mail being sent, and sayDoMismatches
 * looks for a successful call behind each one. retractCardClaims rewrites a reply whose card
 * doesn't exist. A reply can also imitate a card with a kiv-ui block, so the helpers below build
 * such blocks.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  claimsIn,
  FORM_DRAFT_SAID,
  isReadOnlyToolName,
  quotedFormText,
  retractCardClaims,
  SAY_DO_RETRACTION,
  sayDoMismatches,
  type ToolCallFacts,
} from "@plenvaro/contracts/text";

const view = (...items: object[]): string => `\`\`\`kiv-ui\n${JSON.stringify({ items })}\n\`\`\``;
/**
 * The submit button that approves sending makes this block an imitated card. QUESTIONS has the
 * same shape but a neutral button, and it must stay an ordinary form.
 */
const DRAFT = view({ title: "回复 Ann", body: "Hi Ann,\nthanks." }, { type: "submit", label: "批准发送" });
const QUOTED_DRAFT = "> 回复 Ann\n> \n> Hi Ann,\n> thanks.";
const QUESTIONS = view({ title: "预算", body: "请选一个" }, { type: "submit", label: "提交" });

test("a card that no tool made is a mismatch, and is retracted", () => {
  const reply = "已经出卡了，等你确认。";
  assert.deepEqual(sayDoMismatches({ reply, calls: [] }), [{ claim: "card", said: "已经出卡", why: "no_call" }]);
  assert.equal(retractCardClaims(reply), SAY_DO_RETRACTION);
  // The retraction mentions cards itself, so it must not count as a claim when the rewritten reply
  // is checked again.
  assert.deepEqual(claimsIn(SAY_DO_RETRACTION), []);
});

test("claims are found in both languages", () => {
  // Each reply gives a single claim, even the first, where two sentences mention the card. The
  // suffix :wait marks a claim that an approval is still pending.
  const cases = [
    ["好的，我出了一张审批卡。卡片已生成。", "card"],
    ["没问题，**已**帮你创建了回复卡片。", "card"],
    ["已生成回复草稿，等你审批。", "card"],
    ["The draft is waiting for your approval.", "card"],
    ["I've created an approval card for you.", "card"],
    ["I sent the draft for your approval.", "card"],
    ["按你的要求已经出卡了。", "card"],
    ["I've drafted a reply and it's waiting for your approval.", "card"],
    ["I've gone ahead and sent the email.", "sent"],
    ["已经给客户发了邮件。", "sent"],
    ["还不能继续要等这张预算卡获批。", "card:wait"],
    ["邮件已经发出去了。", "sent"],
    ["已回复客户。", "sent"],
    ["I didn't find a phone number, so I emailed her.", "sent"],
    ["帖子已发布。", "published"],
    ["已把名单写进表格。", "saved"],
    ["I've set a reminder for Monday.", "scheduled"],
    ["我已经把这条广告暂停了。", "changed"],
  ] as const;
  for (const [reply, key] of cases) {
    assert.deepEqual(
      claimsIn(reply).map(({ claim, wait }) => (wait ? `${claim}:wait` : claim)),
      [key],
      reply,
    );
  }
  assert.deepEqual(claimsIn(DRAFT), [{ claim: "card", said: FORM_DRAFT_SAID }]);
});

test("an imitated card is found and quoted wherever a view can hold its text", () => {
  const send = { type: "button", label: "Send" };
  // The draft text may sit under text, content, value or body, nested in tabs and cards, or in a
  // bare array whose closing fence follows the JSON directly.
  const drafts = [
    view({ type: "text", text: "Hi Ann" }, send),
    view({ type: "tabs", tabs: [{ items: [{ type: "card", items: [{ type: "text", content: "Hi Ann" }] }] }] }, send),
    view({ type: "textarea", id: "mail", value: "Hi Ann" }, send),
    `\`\`\`kiv-ui\n${JSON.stringify([{ type: "text", body: "Hi Ann" }, send])}\`\`\``,
  ];
  for (const draft of drafts) assert.equal(retractCardClaims(draft), `${SAY_DO_RETRACTION}\n> Hi Ann`, draft);
});

test("denials, questions, conditions, quotations and reports claim nothing", () => {
  // These rows reuse the wording of real claims. What cancels them is a negation, a question, a
  // condition, another speaker, or a form like 已发布的 that describes a thing instead of reporting an
  // act.
  const replies = [
    "还没出卡。",
    "要我出卡吗？",
    "已经出卡了吗",
    "我并没有说已经出卡。",
    "如果已经出卡了，你会收到通知。",
    "你确认后我就发送。",
    "客户说邮件已经发出去了。",
    "状态是「已发送」。",
    "订单已发货，信用卡已经出账。",
    "这是已发布的三篇文章。",
    "已发送的邮件有 12 封，已发布 4 篇帖子。",
    "I've sent no emails so far.",
    "I haven't sent anything yet, and no card is waiting.",
    "Once the card is ready, you can approve it.",
    "> 已经出卡了。\n```\n已经出卡了。\n```",
    QUESTIONS,
    view({ type: "text", body: "什么时候发" }, { type: "input", id: "at", label: "发送时间" }),
  ];
  for (const reply of replies) assert.deepEqual(claimsIn(reply), [], reply);
});

test("a claim is backed by a write that succeeded", () => {
  // The field soft holds an outcome that the status doesn't show: a call can be "ok" and yet be
  // waiting or failed.
  const ok = (tool: string, soft?: string): ToolCallFacts => ({ tool, status: "ok", soft });
  // Five failed calls with four names: the expected result lists each name once and stops after
  // three.
  const failed = ["a", "b", "a", "c", "d"].map((name) => ({ tool: `send_${name}`, status: "error" }));
  // A waiting draft_reply backs a card but not a sent mail. Read calls back nothing, so they count
  // as no_call. Existing cards cover a general claim, but waiting for a refund card needs a call
  // like stage_refund.
  const cases: [reply: string, calls: ToolCallFacts[], cards: boolean, outcome: string[]][] = [
    ["已经出卡了。邮件已发送。", [], true, []],
    ["已经出卡了。", [ok("mail.get_draft"), ok("mcp__shop__list_orders")], false, ["no_call"]],
    ["已经出卡了。", [ok("draft_reply", "waiting")], false, []],
    ["已经出卡了。", [ok("draft_reply", "failed")], false, ["failed", "draft_reply"]],
    ["邮件已发送。", [ok("draft_reply", "waiting")], false, ["failed", "draft_reply"]],
    ["邮件已发送。", failed, false, ["failed", "send_a", "send_b", "send_c"]],
    ["在等退款卡获批。", [ok("draft_reply")], true, ["no_call"]],
    ["在等退款卡获批。", [ok("stage_refund")], false, []],
  ];
  for (const [reply, calls, cards, outcome] of cases) {
    assert.deepEqual(
      sayDoMismatches({ reply, calls, cards }).flatMap(({ why, tools = [] }) => [why, ...tools]),
      outcome,
      reply,
    );
  }
  // The word "read" in a name doesn't decide: mark_read changes something, while meeting_read
  // doesn't.
  assert.deepEqual(["meeting_read", "work_overview", "mark_read", "hand_to_position"].map(isReadOnlyToolName), [
    true,
    true,
    false,
    false,
  ]);
});

test("one retraction replaces all card claims, and an imitated card becomes a quotation", () => {
  const untouched = "> 已经出卡了。\n```\n已经出卡了。\n```";
  // The first claim gives way to the retraction and later ones just disappear, while quoted lines
  // and code blocks stay as they are. If a sentence claims the card as well, the retraction takes
  // its place, even after an imitated card.
  const cases = [
    [
      `查到了。已经出卡了。还有别的事。\n${untouched}\n卡片已生成。再见。`,
      `查到了。${SAY_DO_RETRACTION}还有别的事。\n${untouched}\n再见。`,
    ],
    [`${DRAFT}\n${QUESTIONS}\n${DRAFT}`, `${SAY_DO_RETRACTION}\n${QUOTED_DRAFT}\n${QUESTIONS}\n${QUOTED_DRAFT}`],
    [`${DRAFT}\n出卡了。`, `${QUOTED_DRAFT}\n${SAY_DO_RETRACTION}`],
  ] as const;
  for (const [reply, rewritten] of cases) assert.equal(retractCardClaims(reply), rewritten);
  // Content that is not valid JSON is trimmed and quoted line by line.
  assert.equal(quotedFormText(" {broken\njson "), "> {broken\n> json");
});
