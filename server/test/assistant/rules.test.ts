/*
 * Checks the assistant's calculations without a server: where topics split, how they are
 * summarised and folded to fit the model's window, how model changes are noted and what a reply
 * costs. Most tests are tables in which each row gives inputs and the expected result. Times are
 * fixed strings, so nothing depends on the clock.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { attachmentGist } from "../../src/attachments/index.ts";
import { attachmentParts } from "../../src/attachments/texts/excerpt.ts";
import type { Message } from "../../src/assistant/chat/records.ts";
import { contextWindowOf, DEFAULT_CONTEXT_WINDOW } from "../../src/assistant/topics/context-window.ts";
import { splitBefore } from "../../src/assistant/topics/split.ts";
import { parseSummary, ruleSummary } from "../../src/assistant/topics/summaries.ts";
import { nextTokenRatio, planRaw } from "../../src/assistant/topics/tokens.ts";
import { recentTopics, TOPICS_BUDGET } from "../../src/assistant/topics/topic-list.ts";
import { transcriptOf } from "../../src/assistant/topics/transcript.ts";
import { chatCredits } from "../../src/assistant/turn/credits.ts";
import { modelSwitchNotice, withModelSwitchNotices } from "../../src/assistant/turn/history.ts";

const AT = "2026-06-09T14:05:33.000Z";

/**
 * The id is also the text, and seq and time are the same for all, so the order comes from the
 * array alone.
 */
function message(id: string, fields: Partial<Message> = {}): Message {
  return { id, session_id: "s", segment_id: "g", seq: 1, role: "user", text: id, at: AT, ...fields };
}

test("a topic ends when the person says so, at local midnight, or after a long pause", () => {
  // With an offset of 480 minutes, 15:50Z and 16:10Z are 23:50 and 00:10, so 20 minutes cross
  // midnight; at offset 0 they don't. The gap row is 13 hours within one day. Without a last_at
  // there is nothing to end, and 别 before the phrase cancels it.
  for (const [last_at, now, text, offsetMin, reason] of [
    [undefined, AT, "换个话题", 0, undefined],
    ["2026-06-09T14:04:00Z", AT, "换个话题，说广告", 0, "manual"],
    ["2026-06-09T14:04:00Z", AT, "别换个话题", 0, undefined],
    ["2026-06-09T15:50:00Z", "2026-06-09T16:10:00Z", "嗯", 480, "day"],
    ["2026-06-09T15:50:00Z", "2026-06-09T16:10:00Z", "嗯", 0, undefined],
    ["2026-06-09T01:00:00Z", AT, "嗯", 0, "gap"],
  ] as const) {
    assert.equal(splitBefore({ last_at, now, text, offsetMin }), reason, `${text} ${now}`);
  }
});

test("a transcript and a summary by rule name files and handed-over work", () => {
  const dispatch = { matter_id: "mat_1", title: "回信", position_name: "客服", duty_name: "售后" };
  const rows = [
    message("m1", {
      text: "",
      attachments: [
        { name: "a.md", chars: 7, text: "# 报告\n正文" },
        { name: "b.zip", chars: 0 },
      ],
    }),
    message("m2", { role: "assistant", text: "", error: "down" }),
    message("m3", { role: "assistant", text: "好", dispatches: [dispatch] }),
    message("m4", { role: "assistant", text: "完", report: { kind: "done", ...dispatch } }),
  ];
  // m2 failed without text and leaves no line. A file with 0 characters is named as unreadable,
  // and a report is headed 回报 instead of 助理.
  assert.deepEqual(transcriptOf({ rows, prior: "早先" }).split("\n"), [
    "前面聊过的（已压缩）：",
    "早先",
    "",
    "用户（06-09 14:05）：［附件「a.md」（编号 m1#attachment-0，7 字）标题：报告；开头：正文］［附件「b.zip」：读不出文字］",
    "助理（06-09 14:05）：好",
    "［交给了客服 · 售后：回信（mat_1）］",
    "回报（06-09 14:05）：完",
  ]);
  // Repeating the rows after m1 doubles the hand-over, which is still named once. m1 has no text,
  // so its first file's name serves as the title.
  assert.deepEqual(ruleSummary([...rows, ...rows.slice(1)]), {
    title: "a.md",
    summary: "- 你说：a.md\n- 交出去的事：客服「回信」",
  });
  assert.equal(ruleSummary([]).title, "（没说什么）");
});

test("a model's summary is read with or without its title", () => {
  assert.deepEqual(parseSummary("\r\n## 标题： 定价 \r\n- 39\n"), { title: "定价", summary: "- 39" });
  // With an empty title line, the first line of the body becomes the title and also stays in the
  // summary.
  assert.deepEqual(parseSummary("标题：\n只有正文"), { title: "只有正文", summary: "只有正文" });
  assert.equal(parseSummary("\n \n"), undefined);
});

test("a fold keeps the last message, and never the first", () => {
  // The columns are sizes, the last message already folded, what stays raw and what is folded, for
  // a budget of 100. In the third row 150 is too much, so 0 and 1 go and 40 remains. A single 500
  // stays, since the last message can't be folded. An unknown mark such as "gone" counts as none:
  // 99 + 1 + 1 is 101, so 0 is folded.
  for (const [sizes, upto, raw, fold] of [
    [[500], undefined, "0", undefined],
    [[1, 500], undefined, "1", "0"],
    [[90, 20, 20, 20], undefined, "23", "01"],
    [[90, 20, 20, 20], "0", "123", undefined],
    [[99, 1, 1], "gone", "12", "0"],
  ] as const) {
    const rows = sizes.map((_size, index) => message(String(index)));
    const plan = planRaw(upto ? { compact: { upto } } : {}, rows, 100, ({ id }) => sizes[Number(id)] ?? 0);
    assert.deepEqual(
      [plan.raw, plan.fold].map((part) => part?.map(({ id }) => id).join("")),
      [raw, fold],
    );
  }
});

test("the topic list stops at the first that doesn't fit, and always has the newest", () => {
  const topic = (summary: string) => ({ segment: { started_at: AT, title: "题", summary }, rows: [] });
  const huge = topic("长".repeat(TOPICS_BUDGET * 2));
  // The newest topic is twice the budget and is still listed, so the list isn't empty.
  assert.equal(recentTopics([topic("一"), huge]).count, 1);
  assert.equal(
    recentTopics([topic("一"), huge, topic("二"), topic("三")]).text,
    "### 2026-06-09 题\n二\n\n### 2026-06-09 题\n三",
  );
});

test("the token ratio follows plausible samples slowly, and a window comes from the best source", () => {
  // A sample moves the ratio by three tenths: 0.7 × 1 + 0.3 × 2 = 1.3. A sample of 3.5 is ignored,
  // as is one based on just 10 tokens, and a first sample of 2.9 gives 2.
  for (const [previous, estimated, reported, next] of [
    [1, 1000, 2000, 1.3],
    [1, 1000, 3500, 1],
    [undefined, 10, 20, undefined],
    [undefined, 1000, 2900, 2],
  ] as const) {
    assert.equal(nextTokenRatio(previous, { estimated, reported }), next);
  }
  assert.deepEqual(
    [
      contextWindowOf({ id: "a/gpt-4o", context_window: 9 }, 5),
      contextWindowOf({ id: "a/gpt-4o" }),
      contextWindowOf({ id: "constructor" }),
    ],
    [9, 128_000, DEFAULT_CONTEXT_WINDOW],
  );
});

test("a change of model is noted at the question that the new one answered", () => {
  const by = (id: string) => ({ role: "assistant" as const, model: { id } });
  const asked = { role: "user" as const, model: undefined };
  // The question at 4 got no answer, so the change to p/b is noted at 5, right before its reply.
  // The one at 7 is about to go to q/b, which differs from p/b by its source alone and still
  // counts as a change.
  const marked = withModelSwitchNotices([asked, by("p/a"), asked, by("p/a"), asked, asked, by("p/b"), asked], "q/b");
  assert.deepEqual(
    marked.flatMap(({ notice }, index) => (notice ? index : [])),
    [5, 7],
  );
  // Just the part before the first slash is dropped, so p/a/x becomes a/x.
  assert.match(modelSwitchNotice("p/a/x", "p/b"), /by a\/x; the session continues with b\]$/);
  assert.match(modelSwitchNotice("a", "b"), /by a; the session continues with b\]$/);
});

test("a reply's credits come from the model's price, else from the flat rate", () => {
  const models = [
    { model: "a", in: 1, cached: 0.1, out: 2 },
    { model: "b", in: 1, out: 2 },
  ];
  const card = { entries: [{ capability: "ai.chat", credits_per_unit: 3, models }] };
  const usage = { input_tokens: 1000, cached_tokens: 200, output_tokens: 100 };
  // Prices are per 1000 tokens, and cached tokens are part of the input. For a: 800 × 1 + 200 ×
  // 0.1 + 100 × 2 = 1020, so 1.02. b has no cached price and charges all 1000 in full. c isn't
  // listed, so its 1100 tokens cost the flat 3 per thousand.
  assert.deepEqual(
    ["a", "b", "c"].map((model) => chatCredits(card, model, usage)),
    [1.02, 1.2, 3.3],
  );
  // Without a matching entry the cost is unknown, which is kept apart from zero.
  assert.equal(chatCredits({ entries: [] }, "a", usage), undefined);
});

test("a file's gist and parts", () => {
  // A first line that ends like a sentence is no title, so it joins the opening; a bare 标题 is one.
  assert.deepEqual(attachmentGist("这是一句话。\n第二行"), { opening: "这是一句话。 第二行" });
  assert.deepEqual(attachmentGist("标题"), { title: "标题", opening: "" });
  // Whole lines are gathered up to 4 characters, and a longer line is cut into pieces. Its
  // remainder 89 stays alone, although "89\nc" would just fit.
  assert.deepEqual(attachmentParts("a\r\nb\n0123456789\nc", 4), ["a\nb", "0123", "4567", "89", "c"]);
});
