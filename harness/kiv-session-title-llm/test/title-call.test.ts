/*
 * Runs title generation against a scripted model and checks the titles, the failures, the request
 * sent and the refused configurations. Each call of the helper builds its own context, store and
 * adapter, so the first recorded request is the one that the case made.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { ReasoningEffortId } from "@quorvane-ai/kiv-brand";
import { LlmError, LlmRuntime, ScriptedAdapter, type ScriptedCall } from "@quorvane-ai/kiv-llm";
import { SessionId, SessionSeq, SessionStore } from "@quorvane-ai/kiv-session";
import { sleep } from "@quorvane-ai/kiv-util-values";
import { Context } from "@quorvane-ai/trellon";
import { generateTitle, resolveSessionTitleLlmConfig } from "../src/index.ts";

/**
 * Twenty bytes are few enough for short test messages to be cut.
 */
const LIMITS = { maxInputBytes: 20, maxOutputTokens: 50, timeoutMs: 60_000 };
const ROUTE = { provider: "a", model: "m" };

async function ask(answer: ScriptedCall, config: object = ROUTE, texts = ["Hello"]) {
  const root = new Context();
  await root.plugin(SessionStore);
  await root.plugin(LlmRuntime);
  const efforts = ["off", "high"].map((name) => ({ id: ReasoningEffortId(name), name }));
  // The default effort is "high", so an "off" in the sent request shows that the title call chose
  // it.
  const adapter = new ScriptedAdapter([answer], { reasoning: { efforts, defaultEffort: ReasoningEffortId("high") } });
  root.llm.registerAdapter(["a"], adapter);
  const session = root.sessions.prepare(SessionId("s"));
  await root.sessions.publish(session);
  const messages = texts.map((text, seq) => ({ seq: SessionSeq(seq), text }));
  const settings = resolveSessionTitleLlmConfig({ ...LIMITS, ...config });
  // The request carries no route, so a case whose config is empty has no model to call.
  const result = await generateTitle(root.llm, settings, { session, messages, signal: new AbortController().signal });
  return { ...result, sent: adapter.requests[0] };
}

test("the title is the answer's first line, out of its emphasis", async () => {
  for (const [text, title] of [
    ["\r\n \n **Fix the build** \r\nBecause it is broken.", "Fix the build"],
    ["_修复构建_", "修复构建"],
    ["*One* or *two*", "*One* or *two*"],
  ] as const) {
    assert.equal((await ask({ reasoning: "Let me see.", text })).title, title);
  }
});

test("an answer that is no title fails the call", async () => {
  // Its finish chunk would come after a minute, far beyond the 1 ms limit of its case, which
  // expects the deadline's own code.
  const never: ScriptedCall = async function* ({ signal }) {
    await sleep(60_000, signal);
    yield { type: "finish", reason: { kind: "stop" } };
  };
  // The zero-width space in the third answer survives trim(), so that line is picked, and only
  // normalizing finds nothing visible in it.
  for (const [answer, config, fault] of [
    [{ text: "Fix the", finish: { kind: "max-tokens" } }, ROUTE, /reached maxOutputTokens/],
    [{ text: "Title", toolCalls: [{ name: "read" }], finish: { kind: "stop" } }, ROUTE, /must contain text only/],
    [{ text: " \n\u200B" }, ROUTE, /produced no text/],
    [new LlmError("slow down", "RATE_LIMIT"), ROUTE, { message: "slow down", code: "RATE_LIMIT" }],
    [never, { ...ROUTE, timeoutMs: 1 }, { code: "SESSION_TITLE_TIMEOUT" }],
    [{ text: "Title" }, {}, /no logged request route is available/],
  ] as const) {
    await assert.rejects(ask(answer, config), fault);
  }
});

test("of too much text the model gets the start of the first message and the latest ones", async () => {
  const { sent } = await ask({ text: "Title" }, ROUTE, ["The first message", "Left out", "一二三", "Last"]);
  assert.deepEqual([sent?.purpose, sent?.reasoningEffort], ["session-title", "off"]);
  // The first message gets half of the 20 bytes, "The first ". "Last" takes 4 of the other 10, and
  // the remaining 6 hold two of the three-byte characters. That uses up the room, so "Left out" is
  // dropped.
  assert.deepEqual(sent?.messages[0]?.content, [{ type: "text", text: '{"messages":["The first ","一二","Last"]}' }]);
});

test("a bad configuration is refused", () => {
  // 2 ** 31 is one above the longest delay allowed. An empty model counts as supplied, so it
  // passes the pair check and fails the one for non-empty strings.
  for (const [config, fault] of [
    [undefined, /configuration is required/],
    [{ ...LIMITS, modle: "m" }, /unknown config key "modle"/],
    [{ ...LIMITS, maxInputBytes: 0 }, /maxInputBytes must be a positive integer/],
    [{ ...LIMITS, timeoutMs: 2 ** 31 }, /timeoutMs must not exceed 2147483647/],
    [{ ...LIMITS, provider: "a" }, /must be supplied together/],
    [{ ...LIMITS, provider: "a", model: "" }, /must be non-empty strings/],
  ] as const) {
    assert.throws(() => resolveSessionTitleLlmConfig(config), fault);
  }
});
