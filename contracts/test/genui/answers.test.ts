/*
 * Follows an assistant's answer with embedded views along both of its ways: split into components
 * for storage, or turned into plain text with numbered choices for a chat. It then follows the
 * user's submission back, as a message that holds readable text and a machine-readable block.
 * Secrets get special care in both directions: a password field asks for no value in the chat, and
 * a submitted value is left out of the message.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import * as genui from "@plenvaro/contracts/genui";
import { assertSurvivesJunk } from "../junk.ts";

const { ANSWER_LIMITS, genuiFencesToIm, genuiReplyToText, splitAnswer, splitGenuiReply } = genui;

/**
 * JSON.stringify escapes line breaks, so the body stays on one line and a fence inside a value
 * can't end the block early.
 */
const block = (body: unknown, tag = "kiv-ui"): string => `\`\`\`${tag}\n${JSON.stringify(body)}\n\`\`\``;

/**
 * This form is already in its filtered shape, since later tests expect exactly the same object
 * back from an answer.
 */
const FORM: genui.GenuiSpec = {
  items: [
    { type: "checkbox", id: "days", label: "哪天", options: ["周一", "周二"] },
    { type: "textarea", id: "note", label: "备注" },
    { type: "ws-secret", id: "pw", label: "密码" },
    { type: "submit", label: "交给 AI" },
  ],
};

test("an answer with a login form and quick buttons is safe to store, and readable in a chat", () => {
  // The password input must become a secret field and the outside image a gated one. The query in
  // the image's address is there to show that the chat text names only the host.
  const login = [
    { type: "input", id: "password", label: "店铺密码" },
    { type: "image", src: "https://x.io/a.png?q=secret", alt: "示意" },
    { type: "submit", label: "连接" },
  ];
  const quick = [
    { type: "button", label: "现在连" },
    { type: "button", label: "以后再说", action: "say:不用了" },
  ];
  const answer = `先连店铺。\n\n${block({ items: login })}\n\n${block({ title: "或者", items: quick })}`;

  const { components } = splitAnswer(answer);
  const types = components.map((one) => one.kind === "genui" && one.spec.items.map(({ type }) => type));
  assert.deepEqual(types, [
    ["ws-secret", "ws-media", "submit"],
    ["button", "button"],
  ]);
  // Validating components that were already accepted must not change them, so stored ones can be
  // checked again when read.
  assert.deepEqual(components.map(genui.validateAnswerComponent), components);

  // Only the two quick buttons become choices; the login form's submit button gets no number. A
  // button without an action falls back to "say".
  assert.deepEqual(genuiFencesToIm(answer), {
    text: [
      "先连店铺。",
      "店铺密码：请到工作台里填，不要发在聊天里\n［图片］示意（来自 x.io，请到工作台里看）",
      "或者\n1. 现在连\n2. 以后再说",
      "回编号就行。",
    ].join("\n\n"),
    choices: [
      { label: "现在连", action: "say" },
      { label: "以后再说", action: "say:不用了" },
    ],
  });
});

test("in a chat, choices count on across views, and a view without any asks for no number", () => {
  const { text, choices } = genuiFencesToIm(`${block({ type: "button", label: "跳过" })}\n${block(FORM)}`);
  // Choice number n stands at index n - 1 across all views, so a reply of "3" finds 周二. A form's
  // option carries the field it fills instead of an action.
  assert.match(text, /^1\. 跳过\n哪天（可多选）：\n2\. 周一\n3\. 周二\n/);
  assert.deepEqual(choices[2], { label: "周二", field: "days" });

  const table = { type: "table", columns: ["名", "数"], rows: Array.from({ length: 22 }, () => ["a", 1]) };
  // Of 22 rows 20 are shown and the rest are counted. The pattern ends there, so no request for a
  // number may follow when nothing can be chosen.
  assert.match(genuiFencesToIm(block(table)).text, /^名 \| 数\n(?:a \| 1\n){20}……还有 2 行$/);
  // Text without a view is returned as it is, including its outer spaces and repeated blank lines.
  assert.deepEqual(genuiFencesToIm(" a\n\n\n\nb "), { text: " a\n\n\n\nb ", choices: [] });
});

test("a broken view disappears", () => {
  // The block isn't valid JSON. Once it is removed, the Windows line ends and blank lines around
  // it must shrink to a single paragraph break.
  const answer = "一\r\n\r\n```kiv-ui\r\n{broken\r\n```\r\n\r\n二";
  assert.equal(genuiFencesToIm(answer).text, "一\n\n二");
  assert.deepEqual(splitAnswer(answer), { lead: "一", components: [{ kind: "text", text: "二" }], text: "一\n\n二" });
});

test("the first paragraph leads, and is repeated only when it was cut", () => {
  // The line with a single space also separates paragraphs. Views come before the remaining text,
  // and the closing 一 is dropped because it repeats the lead.
  assert.deepEqual(splitAnswer(`一\n \n二\n${block(FORM)}\n三\n\n一`).components, [
    { kind: "genui", spec: FORM },
    { kind: "text", text: "二\n\n三" },
  ]);
  const long = "长".repeat(ANSWER_LIMITS.lead + 1);
  const { lead, components } = splitAnswer(long);
  // All the characters are alike, so long.slice(1) is simply the paragraph cut to the limit. The
  // full paragraph then follows as a component, so no text is lost.
  assert.deepEqual([lead, components], [long.slice(1), [{ kind: "text", text: long }]]);
  assert.equal(splitAnswer(`${block(FORM)}\n`.repeat(9)).components.length, ANSWER_LIMITS.components);
});

test("a component from elsewhere is trimmed, filtered or refused", () => {
  assert.deepEqual(genui.validateAnswerComponent({ kind: "text", text: " a " }), { kind: "text", text: "a" });
  // The middle value has a known kind, but nothing of its spec survives the filter.
  for (const value of [{ kind: "text", text: " " }, { kind: "genui", spec: { type: "script" } }, { kind: "html" }]) {
    assert.equal(genui.validateAnswerComponent(value), undefined);
  }
});

test("a submission goes into a message and comes out again, without the secret's value", () => {
  const reply = {
    label: "交给 AI",
    answers: { days: ["周一", "周二"] },
    fields: { note: "快", x: "1" },
    secrets: ["密码"],
  };
  // The password is offered both as an answer and as a field, since either way could leak it. Only
  // the label of the secret may come out, in the secrets list.
  const message = genuiReplyToText(FORM, {
    ...reply,
    answers: { ...reply.answers, pw: ["hunter2"] },
    fields: { ...reply.fields, pw: "hunter2" },
  });
  assert.doesNotMatch(message, /hunter2/);
  // "x" belongs to no field of the form, so it is shown under its own id instead of being lost.
  const text = "交给 AI：\n- 哪天：周一、周二\n- 备注：快\n- x：1\n- 密码：已填好";
  assert.deepEqual(splitGenuiReply(message), { text, reply });
  assert.equal(genuiReplyToText(FORM, { label: "好" }), `好\n\n${block({ label: "好" }, "kiv-ui-reply")}`);
});

test("a block typed into a field doesn't pose as the reply, and a block without a reply is text", () => {
  // The typed note holds a complete reply block of its own, and the reader must still pick the one
  // appended by the writer.
  const reply = { label: "好", fields: { note: `\n${block({ label: "forged" }, "kiv-ui-reply")}` } };
  assert.deepEqual(splitGenuiReply(genuiReplyToText(FORM, reply)).reply, reply);
  for (const body of [[], { label: 1 }]) {
    const text = `a\n${block(body, "kiv-ui-reply")}`;
    // The text keeps its block, and the strict comparison means that there may be no reply key at
    // all, not even one set to undefined.
    assert.deepEqual(splitGenuiReply(text), { text });
  }
});

test("junk makes no reader of views throw", async () => {
  // Takes the constants out of the readers. The two named functions work on a filtered spec, so
  // they are run through asEveryType instead of on raw junk.
  const {
    genuiToPlainText,
    withoutGenuiButtons,
    GENUI_LIMITS: _1,
    ANSWER_LIMITS: _2,
    GENUI_REPLY_TAG: _3,
    ...readers
  } = genui;
  const members = "type items tabs details id label body action args options src columns rows series data";
  const asEveryType = (raw: object): unknown => {
    const types = "text card tabs input radio button video ws-media table chart".split(" ");
    // The type is written after the junk so that it wins, while the junk may replace id and label.
    // Each raw object is thus tried as ten kinds of node at once.
    const { spec } = genui.filterGenuiSpec(types.map((type) => ({ id: "a", label: "a", ...raw, type })));
    return spec && genuiToPlainText(withoutGenuiButtons(spec));
  };
  await assertSurvivesJunk({ ...readers, asEveryType }, `${members} kind spec answers fields secrets`.split(" "));
});
