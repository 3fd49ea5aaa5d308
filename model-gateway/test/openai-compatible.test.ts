/*
 * Checks the provider for OpenAI-compatible endpoints in both directions: what a request looks
 * like on the wire, and how an answer or a failure is read. Each test scripts the server, calls
 * the provider from the fixture and inspects the request body, the result or the error. Tables of
 * cases run against one server, one after another. The last tests cover helpers that need no
 * server.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { ONE_PIXEL_PNG } from "@quorvane-ai/kiv-llm-client/testing";
import { type ChatMessage, type ProviderRequest, quorvaneQuotaKindOf, routeKey } from "../src/index.ts";
import { netCauseOf } from "../src/wire/net-cause.ts";
import { TOOL_IMAGE_PLACEHOLDER, TOOL_IMAGES_LEAD } from "../src/wire/wire-messages.ts";
import { hello, meta, modelServer, source, world } from "./fixture.ts";

const tools = [{ name: "shop.get_order", description: "Reads an order.", input_schema: { type: "object" } }];
const image = { type: "image", mime: "image/png", data: ONE_PIXEL_PNG } as const;
const calling = (...ids: string[]): ChatMessage => ({
  role: "assistant",
  content: "",
  tool_calls: ids.map((id) => ({ id, name: "shop.get_order", input: {} })),
});

test("tools travel under their wire names, and their images behind the last result", async (t) => {
  // The server answers with wire names. The provider has to turn them back into the caller's
  // names, and empty arguments into an empty object.
  const toolCalls = [
    { name: "shop_get_order", arguments: { id: "订单1" } },
    { name: "shop_get_order", arguments: "" },
  ];
  const server = await modelServer(t, { reasoning: ["h", "m"], toolCalls });
  const messages: ChatMessage[] = [
    ...hello.messages,
    calling("c1", "c2"),
    { role: "tool", tool_call_id: "c1", content: [image] },
    { role: "tool", tool_call_id: "c2", content: [{ type: "text", text: "seen \ud83d" }, image] },
  ];
  const tool_choice = { type: "tool", name: "shop.get_order" } as const;
  // The same tool listed twice is no clash.
  const answer = await source(server).complete({ messages, meta, tools: [...tools, ...tools], tool_choice });
  assert.equal(answer.reasoning, "hm");
  assert.deepEqual(answer.tool_calls, [
    { id: "call_1", name: "shop.get_order", input: { id: "订单1" } },
    { id: "call_2", name: "shop.get_order", input: {} },
  ]);
  const shown = { type: "image_url", image_url: { url: `data:image/png;base64,${ONE_PIXEL_PNG}` } };
  // Tool results have to follow the calls directly, so a user message between them would break the
  // round. Both images therefore wait for one user message behind the last result, and the result
  // that was only an image carries a placeholder.
  assert.partialDeepStrictEqual(server.requests[0]?.body.messages, [
    { role: "tool", content: TOOL_IMAGE_PLACEHOLDER },
    { role: "tool", content: "seen \ufffd" },
    { role: "user", content: [{ text: TOOL_IMAGES_LEAD }, shown, shown] },
  ]);
  // Two different names with the same wire name are refused, because an answer couldn't be matched
  // to one of them.
  await assert.rejects(
    source(server).complete({ ...hello, tools: [...tools, { name: "shop/get_order", description: "" }] }),
    {
      code: "invalid_input",
      details: { wire: "shop_get_order", names: ["shop.get_order", "shop/get_order"] },
    },
  );
});

test("calls that share an id, or have none, stay apart on the way there and back", async (t) => {
  // These calls have neither id nor index, so nothing in the answer itself tells them apart.
  const unnamed = (id: number) => ({ function: { name: "shop_get_order", arguments: `{"id":${id}}` } });
  const server = await modelServer(t, { json: { choices: [{ message: { tool_calls: [unnamed(1), unnamed(2)] } }] } });
  const round = (id: string): ChatMessage[] => [calling(id), { role: "tool", tool_call_id: id, content: "ok" }];
  // Two rounds share an id. The third id has 57 characters and a "|", too long and outside the set
  // that the pattern below accepts.
  const messages = [...hello.messages, ...["call_0", "call_0", `call_1|${"f".repeat(50)}`].flatMap(round)];
  const { tool_calls } = await source(server).complete({ messages, meta, tools });
  assert.partialDeepStrictEqual(tool_calls, [{ input: { id: 1 } }, { input: { id: 2 } }]);
  const sent = JSON.stringify(server.requests[0]?.body.messages);
  // The pattern matches the ids of both calls and results. Three distinct ids for three rounds
  // mean that each result still carries its call's id and no two rounds got mixed up.
  assert.equal(new Set(sent.match(/(?<=id":")[\w-]{1,40}(?=")/g)).size, 3);
});

test("a model gets only the hints that it takes", async (t) => {
  const server = await modelServer(t);
  server.otherwise = { text: "ok" };
  // A finished tool round whose call carries earlier thinking, either readable or redacted.
  const round = (thinking: { redacted?: boolean }): ChatMessage[] => [
    ...hello.messages,
    { ...calling("c"), reasoning_replay: { kind: "k", model: "m", blocks: [{ thinking: "because", ...thinking }] } },
    { role: "tool", tool_call_id: "c", content: "done" },
  ];
  // Each case has the model, the caller's hints and the fields expected on the wire. gpt-5 takes
  // its limit under another name and no temperature; gpt-4o is the reverse and loses the effort.
  // For quorvane-1, redacted thinking can't be sent back, so thinking is switched off even at
  // effort "max".
  const cases: [string, Partial<ProviderRequest>, object][] = [
    [
      "gpt-5",
      { max_output_tokens: 500, temperature: 0.2, reasoning_effort: "low" },
      { max_completion_tokens: 500, reasoning_effort: "low" },
    ],
    [
      "gpt-4o",
      { max_output_tokens: 500, temperature: 0.2, reasoning_effort: "max" },
      { max_tokens: 500, temperature: 0.2 },
    ],
    ["qwen-plus", { thinking: "off", reasoning_effort: "low" }, { enable_thinking: false }],
    ["quorvane-1", { reasoning_effort: "off" }, { thinking: { type: "disabled" } }],
    [
      "quorvane-1",
      { reasoning_effort: "max", messages: round({ redacted: true }) },
      { thinking: { type: "disabled" } },
    ],
    [
      "quorvane-1",
      { reasoning_effort: "max", messages: round({}) },
      { thinking: { type: "enabled" }, reasoning_effort: "max" },
    ],
  ];
  for (const [model, hints, expected] of cases) {
    await source(server, "a", { ref: { provider: "a", model }, routeFacts: () => ({ efforts: ["low"] }) }).complete({
      ...hello,
      ...hints,
    });
    // Everything but the messages and stream settings is compared in full, so a hint that the
    // model doesn't take fails the test when it is sent.
    const {
      messages: _messages,
      stream: _stream,
      stream_options: _options,
      ...fields
    } = server.requests.at(-1)?.body ?? {};
    assert.deepEqual(fields, { model, ...expected });
  }
  // Looks at the last case only: the readable thinking goes back with its message.
  assert.partialDeepStrictEqual(server.requests.at(-1)?.body.messages, [{ reasoning_content: "because" }]);
});

test("one document serves as a stream, and usage that isn't reported is estimated", async (t) => {
  const server = await modelServer(t, {
    json: { choices: [{ message: { content: "12345678" }, finish_reason: "stop" }] },
  });
  // The endpoint reports no usage, so it is estimated from the text: the answer's 8 characters
  // count as 2 tokens.
  assert.deepEqual(await source(server).complete(hello), {
    text: "12345678",
    usage: { input_tokens: 3, output_tokens: 2, cached_tokens: 0 },
  });
});

test("failures keep their kind", async (t) => {
  const server = await modelServer(t);
  const elsewhere = await modelServer(t);
  // Half an answer with finish reason "error" must fail and not pass for a short text.
  const abandoned = { json: { choices: [{ message: { content: "hal" }, finish_reason: "error" }] } };
  const credits = { status: 402, json: { message: "本月额度用完了", details: { reason: "cap" } } };
  // Each case has the server's answer, the provider's options and the expected error. A long error
  // body is cut to 200 characters. A stall longer than `silenceMs` counts as a timeout, a reset
  // connection doesn't. The key is blanked out wherever the server repeats it, even as a tool's
  // name. Broken arguments are OUTPUT_CUT_OFF only if the answer stopped at its length limit. With
  // `cloudErrors`, the body's own message and details are kept, and a fixed text stands in when it
  // has none.
  const cases = [
    [{ status: 402, message: "x".repeat(100_000) }, {}, { status: 402, message: /^provider http 402: .{200}$/ }],
    [
      credits,
      { cloudErrors: true },
      {
        code: "budget_exhausted",
        message: "本月额度用完了",
        details: { source: "plenvaro_cloud", status: 402, reason: "cap" },
      },
    ],
    [{ status: 402, json: "" }, { cloudErrors: true }, { message: "官方接口说积分不够了，这一次没做。" }],
    [{ redirect: `${elsewhere.baseURL}/chat/completions` }, {}, { status: 307 }],
    [{ text: "a", end: "stall" }, { silenceMs: 50 }, { name: "ProviderError", timeout: true }],
    [
      { text: "a", end: "reset" },
      {},
      { name: "ProviderError", message: /^request to http.* failed: /, timeout: false },
    ],
    [
      { json: { error: { message: `bad key ${server.apiKey}`, code: 401 } } },
      {},
      { status: 401, message: /bad key \[redacted/ },
    ],
    [{ raw: "data: [DONE]\n\n" }, {}, { message: /no choices/ }],
    [abandoned, {}, { message: /gave up/ }],
    [{ toolCalls: [{ name: server.apiKey, arguments: "{" }] }, {}, { message: /call of \[redacted/ }],
    [{ json: { hello: "world" } }, {}, { message: /no choices/ }],
    [{ toolCalls: [{ name: "x", arguments: '{"to":' }], stop: "length" }, {}, { code: "OUTPUT_CUT_OFF" }],
  ] as const;
  for (const [answer, options, expected] of cases) {
    // Replaces the whole script, so an answer left over from one case can't reach the next.
    server.answers.splice(0, Infinity, answer);
    await assert.rejects(source(server, "a", options).complete(hello), expected);
  }
  // The redirect isn't followed: the request, which carries the key, didn't reach the second
  // server.
  assert.equal(elsewhere.requests.length, 0);
});

test("an exhausted Quorvane balance is told to its watcher", async (t) => {
  const server = await modelServer(t, { status: 402, message: "Insufficient Balance" });
  const told: boolean[] = [];
  const provider = source(server, "a", { quorvaneBalance: { onBalance: (exhausted) => told.push(exhausted) } });
  // A validation function has to return true, or `assert.rejects` fails.
  await assert.rejects(provider.complete(hello), (error) => quorvaneQuotaKindOf(error) === "api_key");
  assert.deepEqual(told, [true]);
});

test("embeddings are priced, and a short answer gives no vectors at all", async (t) => {
  const server = await modelServer(t, { vectors: [[1], [2]], usage: { input: 1000 } }, { vectors: [[1]] });
  // Without an `embeddingModel` the provider has no `embed`. Nothing is sent, so both scripted
  // answers are left for the second gateway.
  await assert.rejects(world([source(server)]).gateway.embed(["a"], meta), {
    message: "provider does not support embed",
  });
  const { gateway, payloads } = world([source(server, "a", { embeddingModel: "e" })]);
  // 1000 input tokens at a price of 1 per million make 0.001.
  assert.partialDeepStrictEqual(await gateway.embed(["a", "b"], meta), {
    vectors: [[1], [2]],
    usage: { cost_base: 0.001 },
  });
  // One vector for two inputs can't be matched to them, so the whole call fails. The caller gets a
  // general message, and the reason is in the event.
  await assert.rejects(gateway.embed(["a", "b"], meta), {
    code: "provider_unavailable",
    message: "embed provider failed",
  });
  assert.partialDeepStrictEqual(payloads("model.provider_down"), [
    { attempts: [{ message: "embeddings returned 1 rows for 2 inputs" }] },
  ]);
});

test("listed models come sorted and once", async (t) => {
  const server = await modelServer(t);
  // Ids are trimmed before they are compared, so " b " and "b" are one model and the first entry
  // wins. The blank id is dropped.
  server.models = [{ id: " b ", owned_by: "first" }, { id: "a" }, { id: "b", owned_by: "second" }, { id: " " }];
  assert.deepEqual(await source(server).listModels?.(), [{ id: "a" }, { id: "b", owned_by: "first" }]);
});

test("the network's cause is found below an error, also in a cycle", () => {
  const refused = Object.assign(new Error(""), { code: "ECONNREFUSED" });
  const top = Object.assign(new Error("fetch failed", { cause: new AggregateError([refused], "all failed") }), {
    code: "TOP",
  });
  // Closes the cycle, so a search without a memory of visited errors wouldn't end. The innermost
  // code wins over "TOP", and it also stands in for the empty message in the detail.
  refused.cause = top;
  assert.deepEqual(netCauseOf(top), { code: "ECONNREFUSED", detail: "all failed; ECONNREFUSED" });
});

test("an endpoint has one key", () => {
  // The key drops credentials, default port, query and trailing slashes, and lowers the host's
  // case. A host with a placeholder and a text that isn't a URL have no key.
  const spellings = [" https://u:p@API.example.com:443/v1//?x=1 ", "https://{region}.example.com", "nowhere"];
  assert.deepEqual(spellings.map(routeKey), ["https://api.example.com/v1", undefined, undefined]);
});
