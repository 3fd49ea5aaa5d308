import assert from "node:assert/strict";
import { describe, test } from "node:test";
import {
  anthropicProvider,
  type AssistantMessage,
  type CallOptions,
  collectAnswer,
  type Conversation,
  type Message,
  type Model,
  streamAnswer,
  subscriptionModel,
} from "../src/index.ts";
import { Hold, type ModelServer, ONE_PIXEL_PNG, startModelServer } from "../src/testing/index.ts";

interface Route {
  model: Model;
  apiKey: string;
}

function anthropic({ origin, apiKey }: ModelServer, id = "claude-haiku-4-5"): Route {
  const model = anthropicProvider.models.find((known) => known.id === id);
  assert.ok(model);
  return { model: { ...model, baseUrl: origin }, apiKey };
}

const ROUTES: Record<string, (server: ModelServer) => Route> = {
  "Messages with a thinking budget": anthropic,
  "Messages with adaptive thinking": (server) => anthropic(server, "claude-opus-4-6"),
  Responses: ({ baseURL, apiKey }) => ({
    model: { ...subscriptionModel(baseURL, "m"), api: "openai-responses" },
    apiKey,
  }),
  "the subscription": ({ account }) => ({
    model: subscriptionModel(account.settings.baseUrl, "m"),
    apiKey: account.grant().access,
  }),
};

const HELLO: Message = { role: "user", content: [{ type: "text", text: "Hello" }] };
const IMAGE = { type: "image", mediaType: "image/png", data: ONE_PIXEL_PNG } as const;
const tools = [{ name: "look", description: "Looks.", parameters: { type: "object" } }];

function ask({ model, apiKey }: Route, conversation: Conversation = { messages: [HELLO] }, options: CallOptions = {}) {
  return collectAnswer(streamAnswer(model, conversation, { apiKey, ...options }));
}

function resultsOf({ content }: AssistantMessage): Message[] {
  return content.flatMap((block): Message[] =>
    block.type === "tool-call" ? [{ role: "tool", toolCallId: block.id, content: [IMAGE] }] : [],
  );
}

for (const [name, routeOf] of Object.entries(ROUTES)) {
  describe(name, () => {
    test("reasoning and two tool calls come back, and go on with their results", async () => {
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
      assert.deepEqual(answer.usage, { input: 40, cacheRead: 60, cacheWrite: 0, output: 7 });
      assert.equal(answer.stopReason, "tool-use");
      assert.deepEqual(answer.message.content[2], {
        type: "tool-call",
        id: "call_1",
        name: "look",
        arguments: '{"at":"😀"}',
      });

      await ask(route, { ...first, messages: [HELLO, answer.message, ...resultsOf(answer.message)] }, options);
      const { content, body } = await server.received(2);
      assert.ok(body.thinking ?? body.reasoning);
      assert.match(content.toString(), /Let me see\..*arguments\\?":.*at.*iVBOR/);
    });

    test("a history from elsewhere is taken, whatever its call ids and signatures", async () => {
      await using server = await startModelServer({ answers: [{ text: "Fine." }] });
      const turn = (...ids: string[]): Message[] => {
        const calls = ids.map((id) => ({ type: "tool-call", id, name: "look", arguments: "[]" }) as const);
        const thinking = { type: "thinking", thinking: "private", signature: "foreign" } as const;
        const content = [thinking, { type: "text", text: " " } as const, ...calls];
        const message: AssistantMessage = { role: "assistant", api: "elsewhere", model: "other", content };
        return [message, ...resultsOf(message)];
      };
      const messages = [HELLO, ...turn("0", "a|b", "x".repeat(200)), ...turn("0", "0")];
      await ask(routeOf(server), { tools, messages }, { reasoning: "high" });
      assert.doesNotMatch((await server.received(1)).content.toString(), /private|foreign/);
    });

    test("failures say what happened, and never hold the key", async () => {
      await using server = await startModelServer();
      const route = routeOf(server);
      const echo = `slow down, ${route.apiKey}`;
      const cases = [
        [
          { status: 429, message: echo, headers: { "retry-after": "7" } },
          { code: "REFUSED", status: 429, retryAfter: "7", message: /^429 .*slow down, \[redacted\]$/ },
        ],
        [{ status: 502, json: "x".repeat(1_000_000) }, { message: /^502 "x{1999}$/ }],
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
          { raw: `data: ${JSON.stringify({ type: "error", error: { type: "rate_limit_error", message: echo } })}\n\n` },
          { message: /^429 .*\[redacted\]$/ },
        ],
      ] as const;
      for (const [answer, failure] of cases) {
        server.answers.push(answer);
        await assert.rejects(ask(route), failure);
      }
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
      await using server = await startModelServer({ otherwise: () => ({ text: new Hold().between("a", "b") }) });
      const { model, apiKey } = routeOf(server);
      const stop = new AbortController();
      const reason = new Error("stopped");
      const stream = streamAnswer(model, { messages: [HELLO] }, { apiKey, signal: stop.signal });
      await assert.rejects(
        collectAnswer(stream, () => stop.abort(reason)),
        (error) => error === reason,
      );
      const left = streamAnswer(model, { messages: [HELLO] }, { apiKey });
      await left.next();
      await left.return();
      assert.deepEqual(await Promise.all(server.requests.map(({ answered }) => answered)), [false, false]);
    });
  });
}

test("redacted thinking goes back as it came", async () => {
  const block = { type: "redacted_thinking", data: "opaque" };
  const events = [{ type: "content_block_start", index: 0, content_block: block }, { type: "message_stop" }];
  const raw = events.map((event) => `data: ${JSON.stringify(event)}\n\n`);
  await using server = await startModelServer({ answers: [{ raw }, { text: "Fine." }] });
  const { message } = await ask(anthropic(server));
  const content = [...message.content, { type: "text", text: "Hi" } as const];
  await ask(anthropic(server), { messages: [HELLO, { ...message, content }, HELLO] });
  assert.deepEqual((await server.received(2)).messages[1]?.content[0], block);
});
