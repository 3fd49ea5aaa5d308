/*
 * Runs the scripted provider, which answers from a list or from a function of the messages, first
 * alone and then beneath the direct runner. The provider takes its place in the script from the
 * messages and not from a counter of its own, which is why equal requests can be compared.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { ToolResult } from "@plenvaro/contracts/runs";
import { oneTimeRule, scriptedProvider, webBrainTurn, wrapUpBrainTurn } from "../../src/direct/scripted/index.ts";
import { model, runnerOn } from "./fixture.ts";

test("a list script answers by turn, and equal requests cost the same", async () => {
  const provider = scriptedProvider({ script: [{ tool_calls: [{ name: "t", input: {} }] }] });
  const meta = { workspace_id: "w", assignment_id: "a", role_id: "r", run_id: "1", purpose: "run" };
  const ask = (role: "user" | "assistant") => provider.complete({ messages: [{ role, content: "hi" }], meta });
  assert.equal((await ask("user")).tool_calls?.[0]?.id, "call_1_1");
  assert.deepEqual(await ask("user"), await ask("user"));
  // The assistant message in the history moves the script on by a turn, here past its only entry,
  // so no call comes back.
  assert.equal((await ask("assistant")).tool_calls, undefined);
});

test("the rule-based turns research through the direct runner as a model would", async () => {
  const url = "https://example.com/a";
  const found: ToolResult = { status: "ok", data: { sources: [{ url }] } };
  const failed: ToolResult = { status: "error", reason: "down" };
  // Results are used up in order: first for the search, then for opening the first source. The
  // last case allows a single call, so the run has to wrap up with the source unread.
  const cases = [
    {
      results: [found, found],
      calls: 12,
      says: `搜了「竞品价格」，找到 1 条来源：\n- ${url}\n细看了第一条（${url}）。`,
    },
    { results: [found, failed], calls: 12, says: "第一条打不开（0）" },
    { results: [failed], calls: 12, says: "这次没搜成：网页搜索没走通。" },
    { results: [found], calls: 1, says: "还差：来源还没来得及点开细看。" },
  ];
  for (const { results, calls, says } of cases) {
    const provider = scriptedProvider({
      ref: model,
      // The wrap-up turn is asked first; otherwise the research turn would go on calling tools
      // when the run is already closing.
      script: ({ messages, tools }) => wrapUpBrainTurn(messages, tools) ?? webBrainTurn(messages, tools) ?? {},
    });
    // shift empties the case's own list, and a call beyond its end fails.
    const w = runnerOn(provider, { callTool: async () => results.shift() ?? failed });
    const allow = ["web_search", "web_fetch"];
    await w.run({
      context: [{ id: "t", kind: "thread", content: "帮我搜一下竞品价格。" }],
      tools: { allow, side_effect_policy: "executor" },
      web: { tools: allow, max_searches: 3, max_fetches: 3 },
      budget: { max_tokens: 100_000, max_tool_calls: calls },
    });
    assert.ok(w.shown().join().includes(says), w.shown().join());
  }
});

test("a delay becomes a one-time rule in UTC", () => {
  // 90 seconds after 23:59:00 is 00:00:30 on the next day, which here also crosses into February.
  assert.equal(oneTimeRule("2025-01-31T23:59:00Z", 90), "DTSTART:20250201T000030Z\nRRULE:FREQ=DAILY;COUNT=1");
});
