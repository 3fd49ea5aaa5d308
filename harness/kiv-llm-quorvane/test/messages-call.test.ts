/*
 * Runs whole model calls against a local server that speaks the Messages API, and checks both
 * directions: the body that a conversation becomes, and the chunks or failure that an answer
 * becomes. Answers are scripted, from plain words to raw event streams, so broken and hostile
 * output can be played as easily as good output. The helper assembled turns chunks back into
 * blocks where the content matters, while failureOf and finishOf look at how the stream ended. A
 * few tests go past the model call to the upload, the listing and the event parser, which have to
 * keep the same rules.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { test } from "node:test";
import { ReasoningEffortId, ToolCallId } from "@quorvane-ai/kiv-brand";
import { BlockAssembler, createMessage, type ModelMessage, type StreamChunk } from "@quorvane-ai/kiv-llm";
import { parseSse } from "../src/event-stream.ts";
import { uploadFile } from "../src/files-api.ts";
import { credentialHeaders } from "../src/api-terms.ts";
import { requestModelListing } from "../src/index.ts";
import { type ServerAnswer, startModelServer } from "../src/test-server/index.ts";
import { connectLlm, failureOf, finishOf, route, says } from "./connected-llm.ts";

const weather = { name: "weather", description: "Tells the weather.", parameters: { type: "object" } };

/**
 * Feeds the chunks in the order they came and returns the assembler itself, because tests ask it
 * for different things: blocks, usage, the replay state, or what is left of an interrupted answer.
 */
function assembled(chunks: readonly StreamChunk[]): BlockAssembler {
  const assembler = new BlockAssembler();
  for (const chunk of chunks) assembler.push(chunk);
  return assembler;
}

test("a tool call and its result travel there and back, with the reasoning signed", async (t) => {
  const { root, server } = await connectLlm(t, {
    answers: [
      {
        reasoning: ["I need ", "the tool."],
        text: "Let me look.",
        toolCalls: [{ name: "weather", arguments: { in: "Ulm" } }],
      },
      { text: "It rains.", usage: { output_tokens: 7, cache_read_input_tokens: 3 } },
    ],
  });
  const question = says("What is the weather?");
  const first = assembled(
    await Array.fromAsync(root.llm.stream({ ...route, system: "Be brief.", messages: [question], tools: [weather] })),
  );
  assert.deepEqual(first.blocks(), [
    { type: "reasoning", text: "I need the tool." },
    { type: "text", text: "Let me look." },
    { type: "tool-call", id: "toolu_1", name: "weather", arguments: '{"in":"Ulm"}' },
  ]);

  // The signature isn't part of the blocks. It travels in the replay state, which has to go into
  // the source of the answer for the second request to send the thinking back signed.
  const source = { kind: "model", ...route, replayState: first.replayState };
  const answer = createMessage({ role: "assistant", content: first.blocks(), source });
  const result = createMessage({
    role: "tool",
    toolCallId: ToolCallId("toolu_1"),
    content: [{ type: "text", text: "rain" }],
    source: { kind: "tool" },
  });
  const second = assembled(await Array.fromAsync(root.llm.stream({ ...route, messages: [question, answer, result] })));
  assert.deepEqual(second.usage, { inputTokens: 10, outputTokens: 7, cacheReadTokens: 3, cacheWriteTokens: 0 });

  const [asked, told] = server.requests;
  // The whole body is compared, so a stray field fails too. With no effort given, thinking is on
  // with 16,000 tokens, half of max_tokens.
  assert.deepEqual(asked?.body, {
    model: "quorvane-1",
    max_tokens: 32_000,
    stream: true,
    system: "Be brief.",
    messages: [{ role: "user", content: [{ type: "text", text: "What is the weather?" }] }],
    tools: [{ name: "weather", description: "Tells the weather.", input_schema: { type: "object" } }],
    thinking: { type: "enabled", budget_tokens: 16_000 },
  });
  assert.match(String(asked?.headers["user-agent"]), /^kiv\/\d+\.\d+\.\d+$/);
  // Skips the question, which was checked above. The arguments, a JSON string on our side, are an
  // object again, and the tool's message has become a user message with a tool_result.
  assert.deepEqual(told?.messages.slice(1), [
    {
      role: "assistant",
      content: [
        { type: "thinking", thinking: "I need the tool.", signature: "signed-by-the-model-server" },
        { type: "text", text: "Let me look." },
        { type: "tool_use", id: "toolu_1", name: "weather", input: { in: "Ulm" } },
      ],
    },
    {
      role: "user",
      content: [{ type: "tool_result", tool_use_id: "toolu_1", content: [{ type: "text", text: "rain" }] }],
    },
  ]);
});

test("failures of the provider and of the connection have their codes", async (t) => {
  const { root, server } = await connectLlm(t);
  // Status and words are weighed together. "Quota" turns a 429 into QUOTA_EXCEEDED, but a 403
  // stays AUTH. An error inside a stream that began with 200 gets the code of its type.
  // "constructor" is a name that plain objects inherit, so a careless table lookup would find
  // something; it has to count as an unknown type. A stream that stops early is a matter of
  // transport, while one that says something impossible, such as 3.5 tokens or a ping whose data
  // says pong, is malformed.
  const cases: [answer: ServerAnswer, code: string][] = [
    [{ status: 403, message: "your quota is exceeded" }, "AUTH"],
    [{ status: 429, type: "rate_limit_error", message: "slow down" }, "RATE_LIMIT"],
    [{ status: 429, message: "You exceeded your current quota" }, "QUOTA_EXCEEDED"],
    [{ status: 529, type: "overloaded_error", message: "busy" }, "SERVER"],
    [{ status: 404, type: "not_found_error", message: "no such model" }, "INVALID_REQUEST"],
    [
      { raw: 'event: error\ndata: {"type":"error","error":{"type":"overloaded_error","message":"busy"}}\n\n' },
      "SERVER",
    ],
    [{ raw: 'data: {"type":"error","error":{"type":"constructor"}}\n\n' }, "INVALID_REQUEST"],
    [{ text: "half", end: "cut" }, "TRANSPORT"],
    [{ text: "half", end: "reset" }, "TRANSPORT"],
    [{ text: "No.", stopReason: "refusal", stopDetails: { explanation: "weapons" } }, "CONTENT_REFUSED"],
    [{ text: "?", stopReason: "tired" }, "MALFORMED_RESPONSE"],
    [{ text: "?", usage: { output_tokens: 3.5 } }, "MALFORMED_RESPONSE"],
    [{ blocks: [{ type: "hologram" }] }, "UNSUPPORTED_CONTENT"],
    [{ raw: "data: {oops\n\n" }, "MALFORMED_RESPONSE"],
    [{ raw: 'event: ping\ndata: {"type":"pong"}\n\n' }, "MALFORMED_RESPONSE"],
    [{ toolCalls: [{ name: "" }] }, "MALFORMED_RESPONSE"],
  ];
  for (const [answer, code] of cases) {
    server.answers.push(answer);
    assert.equal(await failureOf(root.llm.stream({ ...route, messages: [says("Hi")] })), code, JSON.stringify(answer));
  }
});

test("an event without an end isn't buffered for ever", async (t) => {
  // 33 MiB without a single line break, so the event never becomes complete. The parser has to
  // give up at some size of its own instead of collecting on.
  const { root } = await connectLlm(t, { answers: [{ raw: `data: ${"x".repeat(33 * 2 ** 20)}` }] });
  assert.equal(await failureOf(root.llm.stream({ ...route, messages: [says("Hi")] })), "MALFORMED_RESPONSE");
});

test("half an emoji goes out as a replacement character", async (t) => {
  const { root, server } = await connectLlm(t, { answers: [{ text: "Hm." }] });
  // Four cases in one text: a lone first half, a lone second half behind a backslash, a whole
  // emoji, and a backslash followed by the letters ud83d. JSON.stringify writes a lone half as an
  // escape that looks much like the last case, so only the number of backslashes tells them apart.
  // The real halves are replaced, the other two stay as they are.
  await finishOf(root.llm.stream({ ...route, messages: [says("\ud83d, \\\ude00, 😀 and \\ud83d")] }));
  assert.deepEqual(server.requests[0]?.body.messages, [
    { role: "user", content: [{ type: "text", text: "\ufffd, \\\ufffd, 😀 and \\ud83d" }] },
  ]);
});

test("a malformed event that echoes the key doesn't show it", async (t) => {
  const { root, server } = await connectLlm(t);
  // The failure quotes the stop reason it doesn't know, which makes any such value a way for the
  // key to reach a message.
  server.answers.push({ text: "?", stopReason: server.apiKey });
  const { reason } = await finishOf(root.llm.stream({ ...route, messages: [says("Hi")] }));
  assert.match(JSON.stringify(reason), /unsupported stop reason \[redacted]/);
});

test("a refusal tells when to come back, and keeps the provider's words", async (t) => {
  // The header counts in seconds and the failure in milliseconds, hence 7 and 7000.
  const headers = { "retry-after": "7", "request-id": "req_1" };
  const answers = [{ status: 429, type: "rate_limit_error", message: "slow down", headers }];
  const { root } = await connectLlm(t, { answers });
  const { reason } = await finishOf(root.llm.stream({ ...route, messages: [says("Hi")] }));
  assert.deepEqual(reason, {
    kind: "error",
    failure: {
      message: "Quorvane answered HTTP 429: rate_limit_error slow down",
      code: "RATE_LIMIT",
      status: 429,
      providerRetryAfterMs: 7000,
      requestId: "req_1",
    },
  });
});

test("a provider's error is kept short, without the key and without control characters", async (t) => {
  const { root, server, connection } = await connectLlm(t);
  // Holds the key, an escape sequence that clears a terminal, and U+009B, a single control
  // character that can begin such a sequence too.
  const message = `bad key ${server.apiKey} \u001b[2J\u009b`;
  const long = message + " and so on".repeat(10_000);
  // Four ways for a provider's words to get into a failure: a short and a long HTTP error, an
  // error event within a stream, and the explanation of a refusal. The long one has over 100,000
  // characters.
  const answers: ServerAnswer[] = [
    { status: 401, message },
    { status: 400, message: long },
    { raw: `data: ${JSON.stringify({ type: "error", error: { message: long } })}\n\n` },
    { stopReason: "refusal", stopDetails: { explanation: long } },
  ];
  // Allows no control character anywhere and at most 2000 characters after the redacted key. The
  // slice keeps the pattern from working through a huge text, and hides nothing: with more than
  // 4000 characters the rest would still be too long to match. It returns true because
  // assert.rejects wants that from a validating function.
  const assertSanitized = (text: string): true => {
    assert.match(text.slice(0, 4000), /^\P{Cc}*bad key \[redacted\]\P{Cc}{0,2000}$/u);
    return true;
  };
  for (const answer of answers) {
    server.answers.push(answer);
    const { reason } = await finishOf(root.llm.stream({ ...route, messages: [says("Hi")] }));
    assertSanitized("failure" in reason ? reason.failure.message : "");
  }

  // This body never ends: whoever reads it whole waits until the time is up.
  await using endless = createServer((_, response) => {
    // Some JSON encoders escape more characters than they have to.
    response.writeHead(400).write(`{"error":{"message":${JSON.stringify(long).replaceAll("-", "\\u002D")}`);
  }).listen(0, "127.0.0.1");
  // The port is chosen by the system and known only once the server listens.
  await once(endless, "listening");
  const baseURL = `http://127.0.0.1:${(endless.address() as AddressInfo).port}`;
  // Whoever waits for the end of the body is aborted after 20 seconds, and then fails with an
  // error that has none of the expected words.
  const signal = AbortSignal.timeout(20_000);
  await assert.rejects(uploadFile({ ...connection, baseURL }, new File(["x"], "x.png"), signal), (error: Error) =>
    assertSanitized(error.message),
  );
  await assert.rejects(requestModelListing(`${baseURL}/models`, {}, signal), { code: "HTTP_400" });
  // The responses are still open, and closing the server at the end of the test would wait for
  // them.
  endless.closeAllConnections();
});

test("what came before a malformed event is kept", async (t) => {
  const words = 'data: {"type":"content_block_start","index":0,"content_block":{"type":"text","text":"so far"}}\n\n';
  const { root } = await connectLlm(t, { answers: [{ raw: `${words}data: oops\n\n` }] });
  const chunks = await Array.fromAsync(root.llm.stream({ ...route, messages: [says("Hi")] }));
  // The block was never closed, so it is asked for as an interrupted one. Text that has already
  // arrived isn't lost to the error behind it.
  assert.deepEqual(assembled(chunks).interruptedBlocks(), [{ type: "text", text: "so far" }]);
});

test("blocks count with what they begin with, and signatures come in pieces", async (t) => {
  // An unusual stream that still has to be understood. Text, signature and tool input come with
  // the start of a block, the index jumps from 0 to 2, and an event of unknown type is passed
  // over, unlike the unknown block type further up, which is an error.
  const events = [
    { type: "content_block_start", index: 0, content_block: { type: "thinking", thinking: "a", signature: "x" } },
    { type: "content_block_delta", index: 0, delta: { type: "signature_delta", signature: "y" } },
    { type: "content_block_delta", index: 0, delta: { type: "signature_delta", signature: "z" } },
    { type: "content_block_stop", index: 0 },
    { type: "content_block_start", index: 2, content_block: { type: "tool_use", id: "i", name: "n", input: { b: 1 } } },
    { type: "content_block_stop", index: 2 },
    { type: "something_new" },
    { type: "message_delta", delta: { stop_reason: "tool_use" } },
    { type: "message_stop" },
  ];
  const raw = events.map((event) => `data: ${JSON.stringify(event)}\n\n`);
  const { root } = await connectLlm(t, { answers: [{ raw }] });
  const chunks = await Array.fromAsync(root.llm.stream({ ...route, messages: [says("Hi")] }));
  const answer = assembled(chunks);
  assert.deepEqual(answer.blocks(), [
    { type: "reasoning", text: "a" },
    { type: "tool-call", id: "i", name: "n", arguments: '{"b":1}' },
  ]);
  // Who only follows the deltas gets the same.
  assert.deepEqual(assembled(chunks.filter(({ type }) => type !== "block-end")).blocks(), answer.blocks());
  // The first piece x comes with the start, y and z with the deltas, and they are joined in that
  // order. The tool call has nothing to be signed but keeps its place, so that the entries line up
  // with the blocks.
  assert.deepEqual((answer.replayState as { blocks: unknown }).blocks, [
    { type: "reasoning", signature: "xyz" },
    { type: "tool-call" },
  ]);
});

test("a silent answer times out, but comments count as signs of life", async (t) => {
  // The server sends "half" and then nothing, without closing. After 50 ms of silence the adapter
  // has to end the call on its own.
  const { root } = await connectLlm(t, { answers: [{ text: "half", end: "stall" }] }, { streamIdleTimeoutMs: 50 });
  assert.equal(await failureOf(root.llm.stream({ ...route, messages: [says("Hi")] })), "TIMEOUT");

  let signs = 0;
  const comments = new Response(": thinking\n\n: still thinking\n\n").body;
  assert.ok(comments);
  // The callback reports activity and the loop would get events. Two comments must give two signs
  // and no event; otherwise a provider that only sends comments while it thinks would run into the
  // idle timeout.
  for await (const _ of parseSse(comments, () => (signs += 1))) assert.fail("a comment is no event");
  assert.equal(signs, 2);
});

test("the connection ends when the caller leaves or aborts", async (t) => {
  const { root, server } = await connectLlm(t, {
    answers: [
      { text: "one", end: "stall" },
      { text: "two", end: "stall" },
    ],
  });
  // Breaking off calls return() on the stream, and that has to reach the connection. The answer
  // stalls, so without it the request would stay open.
  for await (const _ of root.llm.stream({ ...route, messages: [says("Hi")] })) break;
  assert.equal(await (await server.received(1)).answered, false);

  const control = new AbortController();
  const answer = failureOf(root.llm.stream({ ...route, messages: [says("Hi")], signal: control.signal }));
  // Waits until the request has arrived, so that the abort hits a running answer and not a call
  // that was never sent.
  const request = await server.received(2);
  control.abort();
  assert.equal(await answer, "ABORTED");
  assert.equal(await request.answered, false);
});

test("a redirect never gets to see the key, whether of a call, an upload or the listing", async (t) => {
  // Stands for a foreign host. It would answer if it were asked, so a followed redirect shows up
  // in its list of requests.
  await using elsewhere = await startModelServer();
  const { root, connection } = await connectLlm(t, { answers: [{ redirect: `${elsewhere.baseURL}/messages` }] });
  assert.equal(await failureOf(root.llm.stream({ ...route, messages: [says("Hi")] })), "TRANSPORT");

  await using detour = createServer((request, response) => {
    // 307 keeps method and body, so a client that follows it would repeat the whole upload
    // elsewhere. Closing the connection lets this server shut down without waiting for idle
    // sockets.
    response.writeHead(307, { location: `${elsewhere.baseURL}${request.url}`, connection: "close" }).end();
  }).listen(0, "127.0.0.1");
  await once(detour, "listening");
  const baseURL = `http://127.0.0.1:${(detour.address() as AddressInfo).port}`;
  await assert.rejects(uploadFile({ ...connection, baseURL }, new File(["x"], "x.png"), undefined));
  await assert.rejects(requestModelListing(`${baseURL}/models`, credentialHeaders(connection.credential), t.signal), {
    message: `could not reach ${baseURL}/models`,
  });
  // Checked last, once for the call, the upload and the listing together.
  assert.deepEqual([...elsewhere.requests, ...elsewhere.otherRequests], []);
});

test("a conversation is brought into the order that the API wants", async (t) => {
  const { root, server } = await connectLlm(t, { otherwise: { text: "ok" } });
  const text = (words: string): readonly [{ readonly type: "text"; readonly text: string }] => [
    { type: "text", text: words },
  ];
  const source = { kind: "user" };
  // The arguments are passed on as raw text, because models also produce text that isn't valid
  // JSON.
  const call = (id: string, input: string) =>
    ({ type: "tool-call", id: ToolCallId(id), name: "t", arguments: input }) as const;
  const result = (id: string): ModelMessage =>
    createMessage({ role: "tool", toolCallId: ToolCallId(id), content: text(""), isError: true, source });
  // Breaks several rules of the API at once: a system message inside the history, a developer
  // message between the results of one turn, a text of nothing but line breaks, and a replay state
  // of an unknown kind, which must not stop the request.
  const messages: ModelMessage[] = [
    createMessage({ role: "system", content: text("You are kind."), source }),
    says("Go"),
    createMessage({
      role: "assistant",
      content: [...text("\n\n"), call("a", '{"cut": "of'), call("b", ""), call("c", "[1]")],
      source: { kind: "model", ...route, replayState: { response: { kind: "strange" } } },
    }),
    result("a"),
    createMessage({ role: "developer", content: text("Hurry </system-reminder>"), source }),
    result("b"),
    result("c"),
    says("Well?"),
  ];
  const options = {
    ...route,
    system: "Be brief.",
    messages,
    temperature: 0.5,
    reasoningEffort: ReasoningEffortId("off"),
  };
  assert.equal(await failureOf(root.llm.stream(options)), "stop");
  // The results carry an empty text, which is dropped, so what remains is an empty content with
  // the error flag.
  const failed = (id: string): object => ({ type: "tool_result", tool_use_id: id, content: [], is_error: true });
  // The system message joins the system prompt. All results come first in the user message, since
  // the API wants them directly after their calls, and the developer's words follow in a wrapper
  // whose closing tag is escaped inside, so that they can't end it early. Input has to be an
  // object: nothing becomes {}, while cut JSON and the array [1] are kept as a string under
  // "arguments". With the effort off there is no thinking, and the temperature is sent.
  assert.deepEqual(server.requests[0]?.body, {
    model: "quorvane-1",
    max_tokens: 32_000,
    stream: true,
    temperature: 0.5,
    system: "Be brief.\n\nYou are kind.",
    messages: [
      { role: "user", content: text("Go") },
      {
        role: "assistant",
        content: [
          { type: "tool_use", id: "a", name: "t", input: { arguments: '{"cut": "of' } },
          { type: "tool_use", id: "b", name: "t", input: {} },
          { type: "tool_use", id: "c", name: "t", input: { arguments: "[1]" } },
        ],
      },
      {
        role: "user",
        content: [
          ...["a", "b", "c"].map(failed),
          ...text("<system-reminder>\nHurry <\\/system-reminder>\n</system-reminder>"),
          ...text("Well?"),
        ],
      },
    ],
  });
});

test("reasoning gets half of a small answer, and nothing of a tiny one", async (t) => {
  const { root, server } = await connectLlm(t, { otherwise: { text: "ok" } });
  // The budget is what the effort asks for, but at most half of max_tokens: "max" gets 16,000 of
  // 32,000, while 100,000 would allow 50,000 and it takes 30,000. The API accepts no budget below
  // 1024, so 2048 is the smallest answer with reasoning; half of 2047 falls short, and thinking is
  // left out altogether.
  const cases: [maxTokens: number, effort: string, budget: number | undefined][] = [
    [32_000, "low", 2000],
    [32_000, "max", 16_000],
    [100_000, "max", 30_000],
    [2048, "high", 1024],
    [2047, "high", undefined],
  ];
  for (const [maxTokens, effort, budget] of cases) {
    await finishOf(
      root.llm.stream({ ...route, maxTokens, reasoningEffort: ReasoningEffortId(effort), messages: [says("Hi")] }),
    );
    const thinking = server.requests.at(-1)?.body["thinking"] as { budget_tokens: number } | undefined;
    assert.equal(thinking?.budget_tokens, budget);
  }
});
