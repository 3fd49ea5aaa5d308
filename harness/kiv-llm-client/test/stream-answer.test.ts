/*
 * Runs one suite over each route in ROUTES, then three tests about particular wires or the passage
 * between them. A test sets the answers of a local server, calls it through ask or streamAnswer,
 * and checks what the client returned, what the server received, or both. Since the wires word
 * their requests differently, the patterns look for content that has to appear whatever the
 * format. Every test has its own server, which await using disposes of even when an assertion
 * fails.
 */
import assert from "node:assert/strict";
import { describe, test } from "node:test";
import {
  bindThinkingToPrefix,
  type AssistantMessage,
  collectAnswer,
  type Message,
  streamAnswer,
} from "../src/index.ts";
import { Hold, startModelServer } from "../src/testing/index.ts";
import { ask, HELLO, IMAGE, raw, resultsOf, ROUTES, routeTo, tools } from "./routes.ts";

for (const [name, routeOf] of Object.entries(ROUTES)) {
  describe(name, () => {
    test("reasoning and two tool calls come back, and go on with their results", async () => {
      // The arguments of the second call break off in mid-JSON, and the history that holds them
      // must still be sendable.
      const toolCalls = [
        { name: "look", arguments: { at: "😀" } },
        { name: "look", arguments: '{"at": ' },
      ];
      const usage = { input: 100, cached: 60, output: 7 };
      await using server = await startModelServer({
        answers: [{ reasoning: ["Let me ", "see."], text: ["你", "好"], toolCalls, usage }, { text: "Seen." }],
      });
      const route = routeOf(server);
      const options = { apiKey: route.apiKey, reasoning: "high", temperature: 0.2, maxTokens: 9000 } as const;
      const first = { systemPrompt: "Be brief.", tools, messages: [HELLO] };
      const deltas: string[] = [];
      const answer = await collectAnswer(streamAnswer(route.model, first, options), (event) => {
        if (event.type === "delta" && event.of !== "tool-call") deltas.push(`${event.of}:${event.text}`);
      });
      assert.deepEqual(deltas, ["thinking:Let me ", "thinking:see.", "text:你", "text:好"]);
      // The server's input of 100 includes the 60 cached tokens, so 100 - 60 = 40 remain as plain
      // input.
      assert.deepEqual(answer.usage, { input: 40, cacheRead: 60, cacheWrite: 0, output: 7 });
      assert.equal(answer.stopReason, "tool-use");
      assert.partialDeepStrictEqual(answer.message.content[2], {
        type: "tool-call",
        id: "call_1",
        name: "look",
        arguments: '{"at":"😀"}',
      });

      await ask(route, { ...first, messages: [HELLO, answer.message, ...resultsOf(answer.message)] }, options);
      const { content, body } = await server.received(2);
      // The history is blanked out so that it cannot supply the match. What is left must name a
      // high effort or a budget of 4500, half of the 9000 in maxTokens.
      assert.match(JSON.stringify({ ...body, messages: 0, input: 0, contents: 0 }), /"high"|"HIGH"|[bB]udget\w*":4500/);
      // Wires differ in how deeply they nest the arguments in JSON strings, hence the optional
      // backslashes. The image of a result has to come after the call.
      assert.match(content.toString(), /arguments\\?":\\?"\{\\+"at.*iVBOR/);
      // Gemini takes back the signature of the call, and not the thoughts.
      if (route.model.api === "google-generative-ai") assert.doesNotMatch(content.toString(), /skip_thought/);
      else assert.match(content.toString(), /Let me see\./);
    });

    test("a history from elsewhere is taken, whatever its call ids and signatures", async () => {
      await using server = await startModelServer({ answers: [{ text: "Fine." }] });
      const turn = (...ids: string[]): Message[] => {
        // Arguments of [] are valid JSON but no object, which is what the tool's parameters ask
        // for.
        const calls = ids.map((id) => ({ type: "tool-call", id, name: "look", arguments: "[]" }) as const);
        const thinking = { type: "thinking", thinking: "private", signature: "foreign" } as const;
        const content = [thinking, { type: "text", text: " " } as const, ...calls];
        const message: AssistantMessage = { role: "assistant", api: "elsewhere", model: "other", content };
        return [message, ...resultsOf(message)];
      };
      // The ids contain a pipe, run to 200 characters, and repeat both across the two turns and
      // within the second.
      const messages = [HELLO, ...turn("0", "a|b", "x".repeat(200)), ...turn("0", "0")];
      await ask(routeOf(server), { tools, messages }, { reasoning: "high" });
      assert.doesNotMatch((await server.received(1)).content.toString(), /private|foreign/);
    });

    test("a damaged history is mended, not refused for ever", async () => {
      await using server = await startModelServer({ otherwise: { text: "Fine." } });
      const call = { type: "tool-call", id: "0", name: "look", arguments: "" } as const;
      const calling: Message = { role: "assistant", api: "elsewhere", model: "other", content: [call] };
      const result = (text: string): Message => ({ role: "tool", toolCallId: "0", content: [{ type: "text", text }] });
      const note: Message = { role: "system", content: [{ type: "text", text: "Mind the gap." }] };
      // Pairs a history with what its request must contain. In the first, the unanswered call is
      // reported as having no result before the second Hello, and the late result goes to the
      // second call, though both share the id 0. In the third, the result moves ahead of the
      // messages that came between. The last one cuts an emoji in half: slice drops one UTF-16
      // unit, and the lone surrogate left over is sent as U+FFFD.
      const cases: [Message[], RegExp][] = [
        [
          [HELLO, calling, HELLO, calling, result("late")],
          /has no result.*Hello(?!.*(?:has no result|From the)).*late/,
        ],
        [[HELLO, result("orphan")], /From the tool unknown.*orphan/],
        [[HELLO, calling, note, HELLO, result("seen")], /seen.*Mind the gap/],
        [[calling, result("first")], /first/],
        [[HELLO, calling, result("half 😀".slice(0, -1))], /half \ufffd/],
      ];
      for (const [messages, sent] of cases) {
        await ask(routeOf(server), { tools, messages }, { reasoning: "high" });
        assert.match(String(server.requests.at(-1)?.content), sent);
      }
    });

    test("calls that share an id come apart", async () => {
      // Results are matched to calls by id, so two calls under one id could not be answered
      // separately. The arguments show here that both survive, in order.
      const toolCalls = [1, 2].map((at) => ({ id: "same", name: "look", arguments: { at } }));
      await using server = await startModelServer({ answers: [{ toolCalls }] });
      const calls = (await ask(routeOf(server))).message.content.filter((block) => block.type === "tool-call");
      assert.deepEqual(
        calls.map((call) => call.arguments),
        ['{"at":1}', '{"at":2}'],
      );
      assert.notEqual(calls[0]?.id, calls[1]?.id);
    });

    test("failures say what happened, and never hold the key", async () => {
      await using server = await startModelServer();
      const route = routeOf(server);
      // Puts the key into the server's own words, so that it would end up in the error message if
      // nothing replaced it.
      const echo = `slow down, ${route.apiKey}`;
      // Pairs an answer with the error it must cause. The body of a million characters is cut to
      // 2000: the opening quote and 1999 times x. An error event inside a stream still gives a
      // message that starts with its code, as the 429 at the end shows.
      const cases = [
        [
          { status: 429, message: echo, headers: { "retry-after": "7" } },
          { code: "REFUSED", status: 429, retryAfter: "7", message: /^429 .*slow down, \[redacted\]$/ },
        ],
        [{ status: 502, json: "x".repeat(1_000_000) }, { message: /^502 "x{1999}$/ }],
        [{ status: 400, json: { error: { code: "bad" }, detail: "too long" } }, { message: /^400 .*too long/ }],
        [{ raw: "data:\n\ndata: [DONE]\n\n" }, { code: "TRANSPORT" }],
        [{ redirect: `${server.origin}/elsewhere` }, { status: 307 }],
        [
          { text: "Hal", end: "cut" },
          { code: "TRANSPORT", message: /stream ended before/ },
        ],
        [{ text: "Hal", end: "reset" }, { code: "TRANSPORT" }],
        [
          { text: "Hal", end: "error" },
          { code: "REFUSED", message: /^5\d\d / },
        ],
        [{ raw: `data: ${echo}\n\n` }, { code: "MALFORMED_RESPONSE", message: /no JSON object$/ }],
        [
          {
            raw: `data: ${JSON.stringify({ type: "error", error: { type: "rate_limit_error", code: 429, message: echo } })}\n\n`,
          },
          { message: /^429 .*\[redacted\]$/ },
        ],
      ] as const;
      for (const [answer, failure] of cases) {
        server.answers.push(answer);
        await assert.rejects(ask(route), failure);
      }
      // One request per case means that nothing was retried, and the redirect was not followed to
      // its target.
      assert.deepEqual([server.requests.length, server.otherRequests.length], [cases.length, 0]);
      server.answers.push({ text: "Hal", end: "stall" });
      await assert.rejects(ask(route, undefined, { timeoutMs: 20 }), { code: "TIMEOUT" });
      await server.close();
      await assert.rejects(ask(route), { code: "TRANSPORT" });
    });

    test("an answer that was cut short says why", async () => {
      await using server = await startModelServer({ answers: [{ text: "a", stop: "length" }, { stop: "refusal" }] });
      assert.equal((await ask(routeOf(server))).stopReason, "length");
      assert.equal((await ask(routeOf(server))).stopReason, "refusal");
    });

    test("an abort, and a reader that leaves, close the connection", async () => {
      // A function, so that each request gets a Hold of its own. None is released here, which
      // leaves the answer unfinished when the client goes.
      await using server = await startModelServer({ otherwise: () => ({ text: new Hold().between("a", "b") }) });
      const { model, apiKey } = routeOf(server);
      const stop = new AbortController();
      const reason = new Error("stopped");
      const stream = streamAnswer(model, { messages: [HELLO] }, { apiKey, signal: stop.signal });
      // The abort comes from within the callback, with the stream under way. The caller must get
      // the very same reason object, not a wrapper around it.
      await assert.rejects(
        collectAnswer(stream, () => stop.abort(reason)),
        (error) => error === reason,
      );
      const left = streamAnswer(model, { messages: [HELLO] }, { apiKey });
      // One event is read first so that the request is open when the reader leaves.
      await left.next();
      await left.return();
      assert.deepEqual(await Promise.all(server.requests.map(({ answered }) => answered)), [false, false]);
    });
  });
}

test("redacted thinking goes back as it came", async () => {
  const block = { type: "redacted_thinking", data: "opaque" };
  const events = [{ type: "content_block_start", index: 0, content_block: block }, { type: "message_stop" }];
  await using server = await startModelServer({ answers: [raw(...events), { text: "Fine." }] });
  const { message } = await ask(routeTo(server, "anthropic", "claude-haiku-4-5"));
  const content = [...message.content, { type: "text", text: "Hi" } as const];
  await ask(routeTo(server, "anthropic", "claude-haiku-4-5"), { messages: [HELLO, { ...message, content }, HELLO] });
  assert.deepEqual((await server.received(2)).messages[1]?.content[0], block);
});

test("one conversation moves from wire to wire and back, and no server refuses it", async () => {
  const toolCalls = [{ name: "look", id: "functions.look:0" }, { name: "look" }];
  await using server = await startModelServer({ otherwise: { reasoning: "Hm.", text: "Looking.", toolCalls } });
  const messages: Message[] = [{ role: "user", content: [{ type: "text", text: "What is this?" }, IMAGE] }];
  const digests = new Map<AssistantMessage, string>();
  const routes = Object.values(ROUTES).map((routeOf) => routeOf(server));
  // Eight routes there and back make 16 calls, each with all the earlier answers, calls and images
  // in its history.
  for (const route of [...routes, ...routes.toReversed()]) {
    // An api without prefix binding yields no digest, hence the default.
    const { context, digest = "" } = bindThinkingToPrefix({ tools, messages }, route.model.api, digests, false);
    const { message } = await ask(route, context, { reasoning: "high" });
    // Keyed by the same object that goes into the history, or the next round's lookup would miss
    // it.
    digests.set(message, digest);
    messages.push(message, ...resultsOf(message));
  }
  // Eight routes but six providers, as anthropic and google each appear twice with different
  // models.
  assert.equal(new Set(server.requests.map(({ wire }) => wire)).size, 6);
});

test("what the cache wrote is not counted twice", async () => {
  await using server = await startModelServer({ otherwise: { usage: { input: 100, cached: 60, cacheWrite: 30 } } });
  for (const provider of ["anthropic", "openai", "openai-chat"]) {
    // The reported input includes cache reads and writes alike, so 100 - 60 - 30 = 10 remain.
    assert.deepEqual((await ask(routeTo(server, provider))).usage, {
      input: 10,
      cacheRead: 60,
      cacheWrite: 30,
      output: 5,
    });
  }
});
