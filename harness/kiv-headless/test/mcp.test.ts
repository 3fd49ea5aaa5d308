/*
 * Drives headless runs of the program against a scripted model server and checks what MCP servers
 * do in them. Most tests go through one helper, which writes the servers into a patch file, starts
 * the run and hands back its ending together with the requests recorded on the way. A test then
 * compares the exit status, the output, the tool lists sent to the model and the stored session
 * events. Process ids, taken from tool results or from files in the project, show whether a server
 * and its children are still running.
 */
import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import { writeFileSync } from "node:fs";
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { test, type TestContext } from "node:test";
import { type ScriptEntry, type SeenRequest, startModelServer } from "@quorvane-ai/kiv-llm-quorvane/test-server";
import { silentServer, startHttpServer, stdioServer } from "@quorvane-ai/kiv-mcp-client/testing";
import type { JsonObject } from "@quorvane-ai/kiv-util-values";
import { Machine, sessionIdIn } from "./kiv-program.ts";

const call = (name: string, args: JsonObject = {}) => ({ name, arguments: args });
/**
 * Retries come 50 to 500 ms apart, so a server that a test kills is back soon. The two-minute
 * startup limit and the 1000 attempts keep a slow computer from deciding the result.
 */
const patience = { startupTimeoutMs: 120_000, reconnect: { initialDelayMs: 50, maxDelayMs: 500, maxAttempts: 1000 } };

/**
 * Resolves once the run has started, not when it has finished: callers await ending, and requests
 * keeps filling until then. Each request shifts one entry off the script, which changes the
 * caller's array; after that, each further request gets rest. An empty script with the default
 * rest thus makes a run of a single answer.
 */
async function runWith(
  t: TestContext,
  servers: object,
  script: ScriptEntry[],
  rest: ScriptEntry = { text: "Done." },
  prompt = "Go.",
) {
  const requests: SeenRequest[] = [];
  const server = await startModelServer({
    otherwise(request) {
      requests.push(request);
      const entry = script.shift() ?? rest;
      // A function is called only when its turn comes, so its reply can depend on what the request
      // holds.
      return typeof entry === "function" ? entry(request) : entry;
    },
  });
  // The server has to outlive this function, because the run is still going when it returns; so
  // its disposal is tied to the test and not to this scope.
  t.after(() => server[Symbol.asyncDispose]());
  const machine = await Machine.create(t, { ...server.environment, SHOP_LOGIN: "open-sesame" });
  const patch = [
    { id: "mcp-manager", config: { servers } },
    { id: "llm-quorvane-api-key", config: { models: [{ id: "quorvane-1", inputModalities: ["text", "image"] }] } },
  ];
  // JSON is also valid YAML, so the patch needs no YAML writer.
  await writeFile(join(machine.project, "mcp.yml"), JSON.stringify(patch));
  return { machine, requests, ...machine.start("--patch", "mcp.yml", "headless", prompt) };
}

for (const transport of ["stdio", "HTTP"]) {
  test(`over ${transport}, a server's tools and resources serve, also after it was killed in a call`, async (t) => {
    const entry = transport === "stdio" ? stdioServer : await startHttpServer(t);
    const read = call("read_mcp_resource", { server: "s", uri: "test://notes" });
    // The calls fix the order of the results checked below: picture is 0, the notes are 1, and
    // die, which fails as the server goes down, is 2.
    const script = [{ toolCalls: [call("mcp__s__picture"), read] }, { toolCalls: [call("mcp__s__die")] }];
    const { machine, requests, ending } = await runWith(
      t,
      { s: { ...entry, ...patience } },
      script,
      ({ body, messages }) => {
        if (/again\W+text\W+The notes/.test(JSON.stringify(messages))) return { text: "Done." };
        const isBack = JSON.stringify(body.tools).includes("read_mcp_resource");
        const again = call("read_mcp_resource", { server: "s", uri: "test://again" });
        return { toolCalls: [isBack ? again : call("bash", { command: "sleep 0.5", description: "Waits" })] };
      },
    );
    const { status, stdout, stderr } = await ending;
    assert.deepEqual([status, stdout], [0, "Done.\n"], stderr);
    assert.doesNotMatch(stderr, /mcp/i);
    assert.match(JSON.stringify(requests[0]?.body.tools), /mcp__s__picture.*mcp__s__swap/);
    assert.match(JSON.stringify(requests[0]?.body), /Use \{\{pixels\}\} wisely/);
    const results = (await machine.eventsOf(sessionIdIn(stderr))).flatMap((event) =>
      event.type === "tool/result" ? JSON.stringify(event.data.message.content) : [],
    );
    assert.match(results[0] ?? "", /A pixel\..*"type":"image"/);
    assert.match(results[1] ?? "", /MCP server: s.*The notes\..*binary resource: 4 base64 characters/);
    assert.match(results[2] ?? "", /Error: mcp-client\(s\): tools\/call failed/);
    // The number of sleeping rounds varies, so the read after the restart is found from the end.
    assert.match(results.at(-1) ?? "", /test:\/\/again.*The notes\./);
  });
}

test("a server that never answers is named, and the run goes on without it", async (t) => {
  const { requests, ending } = await runWith(t, { mute: { ...silentServer, startupTimeoutMs: 300 } }, []);
  const { status, stdout, stderr } = await ending;
  assert.deepEqual([status, stdout], [0, "Done.\n"], stderr);
  assert.match(stderr, /^kiv: MCP server "mute" is not available: the server was not ready within 300 ms$/m);
  // The pattern would match read_mcp_resource as well as a tool of the server, so neither may be
  // offered.
  assert.doesNotMatch(JSON.stringify(requests[0]?.body.tools), /mcp_/);
});

test("a command waits for the servers only when it leads to a request", async (t) => {
  // With a limit of ten minutes, a command that waited for the mute server would hold the run up
  // visibly. Without a goal, /goal only prints its message and asks no model.
  const alone = await runWith(t, { mute: { ...silentServer, startupTimeoutMs: 600_000 } }, [], undefined, "/goal");
  const { status, stdout, stderr } = await alone.ending;
  assert.deepEqual([status, stdout], [0, "No goal is set. Set one with /goal <objective>.\n"], stderr);
  assert.doesNotMatch(stderr, /mcp/i);

  const asking = await runWith(t, { s: { ...stdioServer, ...patience } }, [], undefined, "/plan What now?");
  await asking.ending;
  // The very first request must already list the server's tools, which shows that /plan did wait.
  assert.match(JSON.stringify(asking.requests[0]?.body.tools), /mcp__s__picture/);
});

test("commands don't inherit the credential of a server, even of one that is switched off", async (t) => {
  const shop = { ...stdioServer, env: { TOKEN: "${credential:SHOP_LOGIN}" }, enabled: false };
  const echo = call("bash", { command: "echo login=$SHOP_LOGIN.", description: "Looks" });
  const { requests, ending } = await runWith(t, { shop }, [{ toolCalls: [echo] }]);
  await ending;
  // The command's own text can't match, since "$" is outside the character class; only the echoed
  // line can. An inherited value would be captured as "open-sesame", and a missing line gives
  // undefined, which fails too.
  assert.equal(/login=([\w-]*)\./.exec(JSON.stringify(requests[1]?.messages))?.[1], "");
});

test("what a server has started ends when the server dies", async (t) => {
  const { requests, ending } = await runWith(t, { s: { ...stdioServer, ...patience } }, [
    { toolCalls: [call("mcp__s__pids")] },
    { toolCalls: [call("mcp__s__die")] },
  ]);
  await ending;
  // The first element, the whole match, is skipped. If nothing matched, pids is empty and the
  // comparison with two values fails, so the test can't pass by accident.
  const [, ...pids] = /pids (\d+) (\d+)/.exec(JSON.stringify(requests[1]?.messages)) ?? [];
  assert.deepEqual(pids.map(isRunning), [false, false]);
});

test("SIGINT ends a server and what it has started", async (t) => {
  const asked = Promise.withResolvers<SeenRequest>();
  const { machine, child, ending } = await runWith(t, { s: { ...stdioServer, ...patience } }, [
    { toolCalls: [call("mcp__s__pids")] },
    (request) => {
      // This request already carries the result of pids. The hanging call that answers it keeps
      // the run busy, so the signal arrives in the middle of a tool call.
      asked.resolve(request);
      return { toolCalls: [call("mcp__s__hang")] };
    },
  ]);
  const [, ...pids] = /pids (\d+) (\d+)/.exec(JSON.stringify((await asked.promise).messages)) ?? [];
  // Both must be seen running first, or their absence after the signal would prove nothing.
  assert.deepEqual(pids.map(isRunning), [true, true]);
  child.kill("SIGINT");
  const { status, stderr } = await ending;
  // 130 is 128 plus 2, the number of SIGINT.
  assert.deepEqual([status, pids.map(isRunning)], [130, [false, false]], stderr);
  assert.doesNotMatch(stderr, /mcp/i);
  await machine.eventsOf(sessionIdIn(stderr));
});

/**
 * The shell notes its own pid, interrupts the program whose pid is in the file, and then becomes
 * sleep under the same pid. It never speaks the protocol, so the program is still waiting for it
 * to get ready when the signal comes.
 */
const interrupting = {
  transport: "stdio",
  command: "sh",
  args: ["-c", "echo $$ >server-pid; kill -INT $(cat pid); exec sleep 600"],
  startupTimeoutMs: 600_000,
};
const ownRow = { id: "s", name: "@quorvane-ai/kiv-mcp-client", config: { ...interrupting, serverName: "s" } };

for (const [whose, patch] of [
  ["the manager's", { id: "mcp-manager", config: { servers: { s: interrupting } } }],
  ["a row of its own", { insert: [ownRow] }],
] as const) {
  test(`SIGINT ends a server that is still starting: ${whose}`, async (t) => {
    const machine = await Machine.create(t);
    await writeFile(join(machine.project, "mcp.yml"), JSON.stringify([patch]));
    const { child, ending } = machine.start("--patch", "mcp.yml", "headless", "Go.");
    // Written synchronously right after the start, with no await between, because the server's
    // shell reads this file to know which process to interrupt.
    writeFileSync(join(machine.project, "pid"), String(child.pid));
    const { status, stderr } = await ending;
    const pid = await readFile(join(machine.project, "server-pid"), "utf8");
    assert.deepEqual([status, isRunning(pid.trim())], [130, false], stderr);
    assert.doesNotMatch(stderr, /mcp/i);
  });
}

/** One that has ended and only waits to be reaped is not running. */
function isRunning(pid: string): boolean {
  // For a pid that doesn't exist ps prints nothing, and the pattern needs at least one character.
  // "S" or "R+" counts as running, "Z" doesn't.
  return /^[^Z]/.test(spawnSync("ps", ["-o", "stat=", "-p", pid], { encoding: "utf8" }).stdout.trim());
}
