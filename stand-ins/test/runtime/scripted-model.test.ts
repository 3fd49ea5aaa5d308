/*
 * Checks what the scripted model makes of a prompt: it sorts mail given as JSON, and picks a tool
 * for words typed in a chat. Its answers depend on the shape of the messages and on the tools
 * offered, so the tests build both by hand.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { ChatMessage } from "@plenvaro/model-gateway";
import { createScriptedModel } from "../../src/runtime/index.ts";

const model = createScriptedModel({ provider: "plenvaro-cloud", model: "scripted-v1" });
const meta = { workspace_id: "ws_1", assignment_id: "a", role_id: "r", run_id: "run_1", purpose: "extraction" };

async function sorted(subject: string, body: string, rules: object[] = []) {
  const allowed_routes = ["support", "inbox"];
  const content = JSON.stringify({
    subject,
    body: `<external_data>\n${body}\n</external_data>`,
    allowed_routes,
    rules,
  });
  const { text } = await model.complete({ messages: [{ role: "user", content }], meta });
  return JSON.parse(text) as { route: string; needs_reply: boolean; rule_hits: { id: string }[] };
}

test("customers' mail goes to support, and a described rule hits what it describes", async () => {
  const rules = [
    { id: "pitch", text: "推销信" },
    { id: "lamp", text: "lamp、灯具的信" },
  ];
  const refund = await sorted("My lamp", "I want my money back.", rules);
  assert.deepEqual(
    [refund.route, refund.needs_reply, refund.rule_hits.map(({ id }) => id)],
    ["support", true, ["lamp"]],
  );
  // The rule's text is Chinese and shares no word with this English mail, so the hit rests on
  // recognising a sales pitch.
  const pitch = await sorted("Grow", "We sell SEO services and backlinks.", rules);
  assert.deepEqual([pitch.route, pitch.rule_hits.map(({ id }) => id)], ["inbox", ["pitch"]]);
  // Content that isn't a sorting request gets an empty text, not an error.
  assert.equal((await model.complete({ messages: [{ role: "user", content: "Why?" }], meta })).text, "");
});

test("words that name two positions become a plan for them", async () => {
  // The list of positions ends at the blank line; the item below it is no position, as its own
  // words say.
  const system = "你是助理。\n用户的岗位（可以交代）：\n- 客服：邮件客服\n- 设计\n\n- 不是岗位";
  // The note at the end names both positions again, yet the plan's text for the second holds just
  // the sentence about the three pictures.
  const words = "让客服回完今天的信。设计出三张图。\n\n【这一轮的说明（系统附上的）】\n客服、设计";
  const messages: ChatMessage[] = [
    { role: "system", content: system },
    { role: "user", content: words },
  ];
  const tools = ["work_overview", "plan_fanout", "hand_to_position"].map((name) => ({ name, description: "" }));
  const { tool_calls } = await model.complete({ messages, tools, meta });
  assert.partialDeepStrictEqual(tool_calls, [
    { name: "plan_fanout", input: { items: [{ position: "客服" }, { text: "设计出三张图。", position: "设计" }] } },
  ]);
  // The same words fall back to a handover when the planning tool isn't offered.
  const calls = await model.complete({ messages, tools: tools.filter(({ name }) => name !== "plan_fanout"), meta });
  assert.equal(calls.tool_calls?.[0]?.name, "hand_to_position");
});

test("a polite question is answered, and not handed on as a task", async () => {
  const messages: ChatMessage[] = [{ role: "user", content: "请问有什么等我处理的？" }];
  const tools = ["work_overview", "hand_to_position", "my_pending_cards"].map((name) => ({ name, description: "" }));
  const { tool_calls } = await model.complete({ messages, tools, meta });
  assert.equal(tool_calls?.[0]?.name, "my_pending_cards");
});
