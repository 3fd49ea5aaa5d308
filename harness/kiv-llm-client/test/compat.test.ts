/*
 * Checks how the client adapts to endpoints that share a protocol but differ in what they accept
 * or send back. Each test starts its own model server, asks through a route to it, and then looks
 * at one of two sides: the request that the server recorded, matched as JSON text, or the message
 * that the client made from a raw scripted answer. The tables pair a provider or a set of compat
 * flags with what must come out.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { Message, ModelCompat } from "../src/index.ts";
import { startModelServer } from "../src/testing/index.ts";
import { ask, HELLO, raw, routeTo, tools, withCompat } from "./routes.ts";

/**
 * The api and model match none of the routes under test, so this turn is history from elsewhere.
 */
const HI: Message = { role: "assistant", api: "elsewhere", model: "other", content: [{ type: "text", text: "Hi" }] };

test("instructions and tools that come later take the form that the model knows", async () => {
  await using server = await startModelServer({ otherwise: { text: "Fine." } });
  const late = { name: "late", description: "Joins.", parameters: { type: "object" }, deferLoading: true };
  // The text holds a closing tag of its own, to show that it can't end the reminder that wraps it.
  const content = [{ type: "text", text: "Mind </system-reminder>" }] as const;
  const update: Message = { role: "system", content, addedTools: [late], removedTools: [{ name: "look" }] };
  const on = { supportsMidConvoSystemMessages: true };
  // The pattern runs over JSON text, where a line break is a backslash and an n, and a backslash
  // is doubled. So it wants the inner tag to be sent as <\/system-reminder>, and the real closing
  // tag to follow on its own line.
  const reminder = /"user".*<system-reminder>\\nMind <\\\\\/system-reminder>\\n<\/system-reminder>/;
  // The third column is matched against the conversation, the fourth against the declared tools.
  // Where the new tool travels within the conversation, /^(?!.*late)/ demands that the tool list
  // doesn't name it too; where it can't, the list must have it.
  const cases: [provider: string, ModelCompat, history: RegExp, declared: RegExp][] = [
    [
      "anthropic",
      { ...on, supportsMidConvoToolChanges: true },
      /"system".*Mind.*tool_removal.*look.*tool_addition.*late/,
      /late.*defer_loading/,
    ],
    ["anthropic", {}, reminder, /late(?!.*defer)/],
    [
      "openai-chat",
      { ...on, supportsMidConvoToolAdditions: true },
      /"system","tools".*late.*"developer".*Mind/,
      /^(?!.*late)/,
    ],
    ["openai", { ...on, supportsAdditionalTools: true }, /additional_tools.*late.*Mind/, /^(?!.*late)/],
    ["openai-codex", { ...on, supportsToolSearch: true }, /tool_search_call.*tool_search_output.*late/, /^(?!.*late)/],
    ["azure-openai", on, /^(?!.*late).*"developer".*Mind/, /late/],
    ["google", { ...on, supportsToolSearch: true }, reminder, /late/],
  ];
  for (const [provider, compat, history, declared] of cases) {
    // The update is tried both in the middle of the conversation and as its last message.
    for (const messages of [
      [HELLO, HI, update, HELLO],
      [HELLO, HI, update],
    ]) {
      await ask(withCompat(routeTo(server, provider), compat), { tools: [...tools, late], messages });
      const { body = {} } = server.requests.at(-1) ?? {};
      // The providers name their conversation differently; the first of the three members that
      // exists is the one to match.
      assert.match(JSON.stringify(body.messages ?? body.input ?? body.contents), history);
      assert.match(JSON.stringify(body.tools), declared);
    }
  }
});

test("a compatible endpoint is asked in its own dialect", async () => {
  await using server = await startModelServer({ otherwise: { text: "Fine." } });
  // Several patterns end in }$, so they also fix which members close the body. The first row has
  // no flags and shows the defaults that the others depart from.
  const cases: [ModelCompat, RegExp][] = [
    [{}, /include_usage.*"role":"system".*"max_tokens":50,"temperature":0.5,"reasoning_effort":"low"}$/],
    [{ maxTokensField: "max_completion_tokens", supportsDeveloperRole: true }, /"developer".*max_completion_tokens/],
    [{ supportsUsageInStreaming: false, supportsTemperature: false }, /^(?!.*(?:stream_options|temperature))/],
    [
      { thinkingFormat: "thinking", requiresReasoningContent: true },
      /"reasoning_content":"".*"thinking":{"type":"enabled"}}$/,
    ],
    [{ thinkingFormat: "enable_thinking" }, /"enable_thinking":true}$/],
  ];
  for (const [compat, sent] of cases) {
    const route = withCompat(routeTo(server, "openai-chat"), compat, "local");
    const options = { maxTokens: 50, temperature: 0.5, reasoning: "low", sessionId: "s" } as const;
    await ask(route, { systemPrompt: "Be brief.", messages: [HELLO, HI, HELLO] }, options);
    // The recorded content is matched instead of the parsed body, as the patterns depend on the
    // order of the members.
    assert.match(String(server.requests.at(-1)?.content), sent);
  }
});

test("calls are told apart however an endpoint numbers and names them", async () => {
  await using server = await startModelServer();
  const piece = (call: object) => ({ choices: [{ delta: { tool_calls: [call] } }] });
  const look = (input: unknown) => ({ function: { name: "look", arguments: input } });
  const more = (index: number, input: string) => piece({ index, function: { arguments: input } });
  // The endpoint says "stop" although it made calls. The test still expects "tool-use", so the
  // calls must outweigh the given reason.
  const end = { choices: [{ delta: {}, finish_reason: "stop" }] };
  const parts = [1, 2].map((at) => ({ functionCall: { name: "look", args: { at } } }));
  // The first answer has indexes but no ids, and its two calls arrive interleaved: '{"at"' and
  // ":1}" must join under index 0 while index 1 is open. The second has ids but no indexes, and
  // one call's arguments are an object instead of text. The third has neither.
  const cases = [
    [
      "openai-chat",
      raw(
        piece({ index: 0, ...look('{"at"') }),
        piece({ index: 1, ...look('{"at"') }),
        more(0, ":1}"),
        more(1, ":2}"),
        end,
      ),
    ],
    ["openai-chat", raw(piece({ id: "a", ...look({ at: 1 }) }), piece({ id: "b", ...look('{"at":2}') }), end)],
    ["google", raw({ candidates: [{ content: { parts }, finishReason: "STOP" }] })],
  ] as const;
  for (const [provider, answer] of cases) {
    server.answers.push(answer);
    const { message, stopReason } = await ask(routeTo(server, provider));
    const calls = message.content.filter((block) => block.type === "tool-call");
    // Whatever form the arguments came in, they end up as the same JSON text.
    assert.deepEqual([stopReason, ...calls.map((call) => call.arguments)], ["tool-use", '{"at":1}', '{"at":2}']);
    // Two calls of the same tool need different ids even where the endpoint gave none, or their
    // results couldn't be told apart.
    assert.notEqual(calls[0]?.id, calls[1]?.id);
  }
});

test("an answer that the provider gave up or blocked is no success", async () => {
  // The script is used up in order, one answer per request below, so the two lists must stay in
  // step.
  await using server = await startModelServer({
    answers: [
      raw({ choices: [{ delta: { content: "Hal" }, finish_reason: "error" }] }),
      raw({ candidates: [{ finishReason: "MALFORMED_FUNCTION_CALL", finishMessage: "look(" }] }),
      raw({ promptFeedback: { blockReason: "OTHER" } }),
    ],
  });
  // Some text had already arrived, yet the call must fail and not return the half answer.
  await assert.rejects(ask(routeTo(server, "openai-chat")), { status: 500 });
  await assert.rejects(ask(routeTo(server, "google")), { message: "500 MALFORMED_FUNCTION_CALL: look(" });
  // A blocked prompt is no error: the call resolves, and the stop reason tells of the refusal.
  assert.equal((await ask(routeTo(server, "google"))).stopReason, "refusal");
});
