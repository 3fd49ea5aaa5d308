/*
 * Runs the bridge against real servers: child processes over stdio, and small HTTP servers made in
 * the tests. The connect helper starts a harness with credentials, subprocesses and attachments,
 * mounts the bridge and records the statuses it reports. It returns without waiting for the
 * connection, so tests first wait for a status through next and then run tools through call, which
 * goes by way of the harness's registry. The last two tests check plain functions and need no
 * server.
 */
import assert from "node:assert/strict";
import { EventEmitter, once } from "node:events";
import { mkdtemp, rm } from "node:fs/promises";
import { createServer, type RequestListener } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { json } from "node:stream/consumers";
import { test, type TestContext } from "node:test";
import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { StdioClientTransport } from "@modelcontextprotocol/sdk/client/stdio.js";
import { startHarness, textOf } from "@quorvane-ai/kiv-agent-loop/testing";
import Attachments from "@quorvane-ai/kiv-attachment";
import { ToolCallId } from "@quorvane-ai/kiv-brand";
import { credentialRef } from "@quorvane-ai/kiv-credentials";
import Credentials from "@quorvane-ai/kiv-credentials-local";
import Subprocess from "@quorvane-ai/kiv-subprocess-local";
import type { JsonObject } from "@quorvane-ai/kiv-util-values";
import type { Context } from "@quorvane-ai/trellon";
import { resolveReconnectPolicy } from "../src/config.ts";
import * as bridge from "../src/index.ts";
import { publicToolName } from "../src/tool-name.ts";
import { referenceServer, stdioServer } from "./servers.ts";

const TOKEN = credentialRef("MCP_TEST_TOKEN");
/**
 * A plain string, not a template literal: the placeholder must reach the bridge as written, to be
 * filled in from the credential store.
 */
const withToken = { ...stdioServer, env: { TOKEN: "${credential:MCP_TEST_TOKEN}" } };

async function connect(t: TestContext, settings: object, inputModalities: ("text" | "image")[] = ["text"]) {
  const { root, warnings, createAgent } = await startHarness(t, { model: { inputModalities } });
  const home = await mkdtemp(join(tmpdir(), "mcp-"));
  t.after(() => rm(home, { recursive: true }));
  await root.plugin(Credentials, { filename: join(home, "credentials.yml"), watch: false });
  await root.plugin(Subprocess);
  await root.plugin(Attachments, { home });
  const agent = await createAgent();
  // The long startup limit is for slow machines. The settings are spread last, so a test can
  // override it.
  const config = bridge.Config.parse({ serverName: "s", startupTimeoutMs: 120_000, ...settings });
  const statuses: bridge.McpStatus[] = [];
  const changes = new EventEmitter();
  // The status is in the array before the event wakes a waiter. The number sent along is just what
  // push returns, and goes unused.
  const record = (status: bridge.McpStatus): void => void changes.emit("change", statuses.push(status));
  // Mounted through mountBridge because that takes the callback which records the statuses.
  await root.plugin({ inject: bridge.inject, apply: (ctx: Context) => void bridge.mountBridge(ctx, config, record) });
  // One read position for all calls of next, so a status is handed out once.
  let seen = 0;
  return {
    root,
    warnings,
    config,
    statuses,
    /** The next status of this state that no call has taken yet. */
    next: async (state: bridge.McpStatus["state"]) => {
      // Passes over statuses of other states and uses them up. If "connecting" and "connected" are
      // already recorded, next("connected") returns at once, and the following call waits for a
      // third status. Tests must therefore ask in the order in which things happen.
      for (;;) {
        if (seen === statuses.length) await once(changes, "change");
        const status = statuses[seen++];
        if (status?.state === state) return status;
      }
    },
    call: async (tool: string, args: JsonObject = {}) => {
      const calls = [
        {
          type: "tool-call",
          id: ToolCallId("c"),
          name: publicToolName("s", tool),
          arguments: JSON.stringify(args),
        } as const,
      ];
      const [outcome] = (await root.tools.execute({ calls, agent, signal: t.signal })).results;
      assert.ok(outcome);
      // The result is spread so that tests can look at its error flag and value besides the text.
      return { ...outcome.result, text: textOf(outcome.result.content) };
    },
  };
}

async function listen(
  t: TestContext,
  listener: (...exchange: Parameters<RequestListener>) => unknown,
): Promise<string> {
  // Port 0 lets the system choose a free one, so tests don't collide.
  const server = createServer((request, response) => void listener(request, response)).listen(0, "127.0.0.1");
  // Closing alone would wait for open connections, such as an event stream that the bridge still
  // reads.
  t.after(() => server.close().closeAllConnections());
  await once(server, "listening");
  return `127.0.0.1:${(server.address() as AddressInfo).port}`;
}

test("names, schemas and results are those that the library's own client gets", async (t) => {
  const client = new Client({ name: "peer", version: "1" });
  t.after(() => client.close());
  // Both servers start at the same time. Only the result of the first is needed.
  const [{ root, next, call }] = await Promise.all([
    connect(t, referenceServer),
    client.connect(new StdioClientTransport({ ...referenceServer, stderr: "ignore" })),
  ]);
  await next("connected");
  const { tools } = await client.listTools();
  assert.deepEqual(
    root.tools.definitions().map(({ name, description, parameters }) => [name, description, parameters]),
    tools.map(({ name, description, inputSchema }) => [`mcp__s__${name}`, description, inputSchema]),
  );
  const calls = { echo: { message: "hi" }, "get-tiny-image": {}, "get-structured-content": { location: "Chicago" } };
  for (const [name, args] of Object.entries(calls)) {
    const result = await call(name, args);
    // A failed call yields false here, which can't equal the client's result, so the assertion
    // fails. The check also narrows the type to results that have a value.
    assert.deepEqual(!result.isError && result.value, await client.callTool({ name, arguments: args }));
  }
  // The value compared above still held the image. Only the content meant for the model has it
  // replaced, because connect declares a text model by default.
  assert.match((await call("get-tiny-image")).text, /image not shown: model "m" does not declare image input/);
  assert.match((await call("simulate-research-query", { topic: "x" })).text, /requires task-based execution/);
});

test("images reach a model that sees, and a changed list leaves the other tools as they are", async (t) => {
  const { root, next, call } = await connect(t, stdioServer, ["text", "image"]);
  await next("connected");
  assert.equal((await call("picture")).text, "A pixel. image");
  // The bytes would decode without padding, but encoding them again brings the padding back and
  // the comparison fails. The text block before the image is kept.
  assert.match((await call("unpadded")).text, /^A pixel\. .*not canonical base64/);
  assert.match((await call("drawing")).text, /not PNG, JPEG, WebP, or GIF/);

  // The hook runs after the image has been stored, so this checks that the prepared image content
  // is dropped once the result's content was replaced.
  const stopHook = root.on("tools/post-execute", async () => ({
    kind: "accept" as const,
    content: [{ type: "text" as const, text: "Withheld." }],
  }));
  assert.equal((await call("picture")).text, "Withheld.");
  await stopHook();

  // Kept to compare by identity below: an equal but newly registered definition would not pass.
  const kept = root.tools.get("mcp__s__picture");
  await call("swap");
  // The new list is reported as another "connected". Without this wait the checks below could see
  // the old table.
  await next("connected");
  assert.equal(root.tools.get("mcp__s__swap"), undefined);
  assert.equal(root.tools.get("mcp__s__picture"), kept);
  // The dot is not allowed in a public name, so this goes out under a changed name with a hash,
  // while the server must still be called with "with.dot".
  assert.equal((await call("with.dot")).text, "swapped");
});

test("the connection follows its credential, which is masked in all that fails or is logged", async (t) => {
  const { root, next, call, warnings, statuses, config } = await connect(t, withToken);
  assert.match(
    JSON.stringify(await next("failed")),
    /servers.s.env.TOKEN: credential \W+MCP_TEST_TOKEN\W+ is not configured/,
  );
  await root.credentials.set(TOKEN, "first-secret");
  await next("connected");
  // A credential that the server does not use must not cause a reconnect. The call and the status
  // count below would show one.
  await root.credentials.set(credentialRef("MCP_TEST_OTHER"), "other");
  assert.equal((await call("token")).text, "first-secret");
  assert.equal(statuses.at(-1)?.state, "connected");
  assert.equal(statuses.length, 3);

  await root.credentials.set(TOKEN, "second-secret");
  await next("connected");
  assert.equal((await call("token")).text, "second-secret");
  // The secret comes back by two ways, as a result marked as an error and as a protocol error.
  // Both must be masked.
  for (const tool of ["refuse", "throw"]) assert.match((await call(tool)).text, /^Error: .*bad token \[redacted\]/);
  // Here the secret is part of the command itself, which the failure to start it names.
  const probe = await bridge.probeServer(root, { ...config, command: "/none/${credential:MCP_TEST_TOKEN}" });
  assert.match(JSON.stringify(probe), /"ok":false.*\/none\/\[redacted\]/);
  // The server kills itself without answering, and the bridge has to notice and connect again.
  await call("die");
  await next("connecting");
  // The server writes this line with its token to standard error when it starts.
  assert.match(warnings.join("\n"), /starting with \[redacted\]/);
  // Both secrets end alike, so one pattern finds either.
  assert.doesNotMatch(JSON.stringify([warnings, statuses]), /-secret/);

  await root.credentials.unset(TOKEN);
  await next("failed");
  assert.deepEqual(root.tools.definitions(), []);
});

test("a secret is masked also where only a piece or another spelling of it comes back", async (t) => {
  // At /junk the body claims to be JSON but is not, and a JSON parser's message quotes just the
  // start of it, so only a piece of the secret comes back. Elsewhere the answer repeats the path
  // and the second word of the authorization header, followed by 100,000 characters that must not
  // all land in the error.
  const host = await listen(t, ({ url = "", headers }, response) => {
    if (url === "/junk")
      response.writeHead(200, { "content-type": "application/json" }).end("sesame-0123456789 is not the token here");
    else response.writeHead(401).end(`${url} refuses ${headers.authorization?.split(" ")[1]} ${"x".repeat(100_000)}`);
  });
  const { root, config } = await connect(t, withToken);
  const template = "${credential:MCP_TEST_PROBED}";
  // The rows hold the credential's value, the URL and the headers. In turn the secret is the word
  // after the scheme, a literal header that uses no template, a path segment within a URL that is
  // itself the credential, a password with characters that URLs spell differently, and a token
  // that is quoted in part.
  const cases = [
    ["Bearer sesame-0123456789", `http://${host}/`, { Authorization: template }],
    ["unused", `http://${host}/`, { Authorization: "Bearer sesame-0123456789" }],
    [`http://${host}/sesame-0123456789/mcp`, template, {}],
    ["sesame+01=23", `http://me:${template}@${host}/`, {}],
    ["sesame-0123456789", `http://${host}/junk`, { Authorization: template }],
  ] as const;
  const shown: string[] = [];
  for (const [value, url, headers] of cases) {
    await root.credentials.set(credentialRef("MCP_TEST_PROBED"), value);
    const probe = await bridge.probeServer(root, { ...config, transport: "streamable-http", url, headers });
    assert.ok(!probe.ok);
    // Collected rather than asserted at once, so that a failure shows all cases that leak. The
    // excerpt is cut to stay readable.
    if (probe.error.includes("sesame") || probe.error.length > 5000) shown.push(probe.error.slice(0, 150));
  }
  assert.deepEqual(shown, []);
});

test("a call whose stream ends early fails alone and at once, unless the stream can be resumed", async (t) => {
  // Records the tool calls that arrive. A call sent a second time would show up as a duplicate.
  const calls: string[] = [];
  const event = (id: unknown, result: object) => `data: ${JSON.stringify({ jsonrpc: "2.0", id, result })}\n\n`;
  const results: Record<string, object> = {
    initialize: { protocolVersion: "2025-11-25", capabilities: { tools: {} }, serverInfo: { name: "s", version: "1" } },
    "tools/list": { tools: ["broken", "ended", "resumed"].map((name) => ({ name, inputSchema: { type: "object" } })) },
  };
  const host = await listen(t, async (request, response) => {
    const stream = () => response.writeHead(200, { "content-type": "text/event-stream" });
    const resumedId = request.headers["last-event-id"];
    // The event ID handed out below is the request's own ID, so the answer can be addressed
    // without remembering anything. It arrives as header text, and must be a number again to match
    // the request.
    if (resumedId) return stream().end(event(Number(resumedId), { content: [{ type: "text", text: "Late." }] }));
    // Tells the client that there is no separate stream for server messages, which the protocol
    // allows.
    if (request.method !== "POST") return response.writeHead(405).end();
    const { id, method, params } = (await json(request)) as { id?: number; method: string; params: { name: string } };
    // A message without an ID is a notification and gets no result.
    if (id === undefined) return response.writeHead(202).end();
    if (method !== "tools/call") return stream().end(event(id, results[method] ?? {}));
    calls.push(params.name);
    // Destroyed only once the comment line is written, so that the stream breaks after it has
    // begun.
    if (params.name === "broken") return stream().write(": working\n\n", () => response.destroy());
    // The resumable stream gives an event ID and a retry delay of 1 ms before it ends. The other
    // ends without any event, so the client has nothing to resume from.
    return stream().end(params.name === "resumed" ? `id: ${id}\nretry: 1\ndata: \n\n` : "");
  });
  const { next, call, statuses } = await connect(t, { transport: "streamable-http", url: `http://${host}/` });
  await next("connected");
  for (const tool of ["broken", "ended"]) assert.match((await call(tool)).text, /stream ended before the answer/);
  assert.equal((await call("resumed")).text, "Late.");
  // Each call was sent once, and there are only two statuses, so the broken streams did not cost
  // the connection.
  assert.deepEqual([calls, statuses.length], [["broken", "ended", "resumed"], 2]);
});

test("a server that keeps dying is given up, and a row can be told to fail with it", async (t) => {
  // Exits before any handshake, so every attempt fails in the same way.
  const dying = { transport: "stdio", command: "sh", args: ["-c", "echo no licence >&2; exit 3"] };
  const { root, next, statuses, config } = await connect(t, {
    ...dying,
    reconnect: { initialDelayMs: 1, maxAttempts: 3 },
  });
  assert.match(JSON.stringify(await next("failed")), /"connection".*ended with status 3/);
  // Statuses without an attempt number drop out, which leaves the count up to the limit of 3.
  assert.deepEqual(
    statuses.flatMap((status) => ("attempt" in status ? status.attempt : [])),
    [1, 2, 3],
  );
  // Uses the plugin itself, since the startup failure has to come out of mounting it.
  await assert.rejects(
    root.plugin(bridge, { ...config, serverName: "t", failOnStartupError: true }).await(),
    /"t" is not available/,
  );
});

test("a call that gets no answer fails alone", async (t) => {
  // The tool's promise does not settle, so the limit of 3 seconds is what ends the call.
  const { next, call, statuses } = await connect(t, { ...stdioServer, toolCallTimeoutMs: 3000 });
  await next("connected");
  assert.match((await call("hang")).text, /tools\/call failed: .*timed out/);
  assert.equal(statuses.at(-1)?.state, "connected");
});

test("public names that had to be changed never fall together", () => {
  // "a.b" and "a b" both turn into "a_b" and are told apart by their hashes, while the real "a_b"
  // stays unchanged. The long names differ only in their 81st character, which is cut off, but the
  // hash is taken from the full name.
  const names = ["a.b", "a b", "a_b", `${"x".repeat(80)}1`, `${"x".repeat(80)}2`].map((raw) =>
    publicToolName("s", raw),
  );
  assert.equal(new Set(names).size, names.length);
  // The prefix "mcp__s__" has 8 characters, which leaves 56 of the 64 allowed.
  for (const name of names) assert.match(name, /^mcp__s__[\w-]{1,56}$/);
});

test("a bad reconnect policy is refused with its place", () => {
  // The first key is one that every plain object inherits, so looking it up with "in" would
  // wrongly find it. The second value is one above the longest delay that Node's timers take. The
  // messages are compared in full, including the place "p".
  const cases = [
    [{ constructor: 1 }, "p.constructor is not a reconnect option"],
    [{ maxDelayMs: 2 ** 31 }, "p.maxDelayMs must be a positive finite number no greater than 2147483647"],
    [{ initialDelayMs: 5000, maxDelayMs: 1000 }, "p.initialDelayMs must be less than or equal to maxDelayMs"],
    [{ maxAttempts: 1.5 }, "p.maxAttempts must be a positive integer"],
  ] as const;
  for (const [policy, message] of cases) assert.throws(() => resolveReconnectPolicy(policy, "p"), { message });
});
