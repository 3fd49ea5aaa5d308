/*
 * Runs the manager inside a real harness with servers from the client's testing helpers, and
 * checks it through its public methods, the tool registry and the spawned processes. The tests
 * change settings through edit, then wait on whenStarted or watch, because mounting and unmounting
 * go on after the edit returns. Two tests wrap the spawn method to learn when a process starts or
 * to spoil the news of its end.
 */
import assert from "node:assert/strict";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test, type TestContext } from "node:test";
import { startHarness } from "@quorvane-ai/kiv-agent-loop/testing";
import Credentials from "@quorvane-ai/kiv-credentials-local";
import { silentServer, stdioServer } from "@quorvane-ai/kiv-mcp-client/testing";
import Subprocess from "@quorvane-ai/kiv-subprocess-local";
import type { Context } from "@quorvane-ai/trellon";
import { Entry } from "../src/entry.ts";
import { McpServerManager, type ServerEntryInput } from "../src/index.ts";

const server = { ...stdioServer, startupTimeoutMs: 120_000 };

async function manage(t: TestContext, servers: Record<string, ServerEntryInput> = {}) {
  const { root } = await startHarness(t);
  const home = await mkdtemp(join(tmpdir(), "mcp-"));
  t.after(() => rm(home, { recursive: true }));
  await root.plugin(Credentials, { filename: join(home, "credentials.yml"), watch: false });
  await root.plugin(Subprocess);
  const fiber = root.plugin(McpServerManager, { servers });
  await fiber;
  // Replaces the whole set, so a name left out counts as removed. The live settings are changed in
  // place, and the event then tells the manager to look at them.
  const edit = (entries: Record<string, ServerEntryInput>): void => {
    const live = fiber.effectiveConfig as ReturnType<typeof McpServerManager.Config.parse>;
    live.servers.set(Object.fromEntries(Object.entries(entries).map(([name, entry]) => [name, Entry.parse(entry)])));
    root.emit("loader/volatile-update");
  };
  const states = (): string[] => root.mcpManager.list().map(({ name, status }) => `${name} ${status.state}`);
  return { root, fiber, edit, states };
}

test("servers follow the settings, and a bad entry fails alone", async (t) => {
  // Passes the settings but is refused by the check at mounting, so it becomes a failed server
  // instead of stopping the manager.
  const bad = { transport: "streamable-http", url: "file:///etc/passwd" } as const;
  const { root, edit, states } = await manage(t, { a: server, bad });
  const { mcpManager } = root;
  assert.deepEqual(await mcpManager.whenStarted(), [
    { name: "bad", error: "servers.bad.url must be an http or https address" },
  ]);
  assert.deepEqual(states(), ["a connected", "bad failed"]);
  assert.ok(root.tools.get("mcp__a__picture"));

  edit({ a: { ...server, enabled: false } });
  // Waits for the unmount to finish: until then the view still shows the earlier status, and an
  // immediate check would fail.
  for await (const [view] of mcpManager.watch(t.signal)) if (view?.status.state === "disabled") break;
  assert.deepEqual(states(), ["a disabled"]);
  // A disabled server can still be probed. The probe sees the tool names, yet the registry stays
  // empty, as the last check shows.
  const probe = await mcpManager.probe("a");
  assert.ok(probe.ok && probe.toolNames.includes("swap") && probe.closure.closeConfirmed);
  assert.deepEqual(root.tools.definitions(), []);
});

test("a registered server and its tools leave with the plugin", async (t) => {
  const { root, states } = await manage(t, { taken: { ...server, enabled: false } });
  // The first name is refused although its server is disabled, so being configured is enough to
  // occupy it. All three calls throw at once rather than reject.
  const refusals = [
    ["taken", server, /already configured or registered/],
    ["two words", server, /server name/],
    ["b", { ...server, cwd: "${credential:a-b}" }, /servers\.b\.cwd: a template/],
  ] as const;
  for (const [name, entry, message] of refusals) assert.throws(() => root.mcpManager.register(name, entry), message);

  // Registers from a plugin of its own, so that disposing this plugin alone must take the server
  // away while the manager lives on.
  const guest = root.plugin({
    inject: ["mcpManager"],
    apply: (ctx: Context) => void ctx.mcpManager.register("b", server),
  });
  await guest;
  await root.mcpManager.whenStarted();
  assert.ok(root.tools.get("mcp__b__picture"));
  await guest.dispose();
  // Nothing is awaited after the disposal, so the server and its tools must be gone by the time it
  // resolves.
  assert.deepEqual([states(), root.tools.definitions()], [["taken disabled"], []]);
});

test("the manager's end waits for the process of a probe, also of a disabled server", async (t) => {
  const { root, fiber } = await manage(t, { a: { ...silentServer, startupTimeoutMs: 600_000, enabled: false } });
  // Bound before the mock is set, so it refers to the real method. Looked up inside the mock, it
  // would call itself without end.
  const spawn = root.subprocess.spawn.bind(root.subprocess);
  const spawned = Promise.withResolvers<void>();
  t.mock.method(Subprocess.prototype, "spawn", (spec: Parameters<typeof spawn>[0]) => {
    spawned.resolve();
    return spawn(spec);
  });
  const outcomes: unknown[] = [];
  void root.mcpManager.probe("a").then(({ ok, closure }) => outcomes.push([ok, closure]));
  // Makes sure that there is a process to wait for. Disposed earlier, the manager could end
  // without having started one.
  await spawned.promise;
  await fiber.dispose();
  // The outcome must be there as soon as the disposal resolves. With a timeout of ten minutes, it
  // is the disposal that ends the probe.
  assert.deepEqual(outcomes, [[false, { closeConfirmed: true }]]);
});

test("a server whose end can't be confirmed is never started again", async (t) => {
  const { root, edit } = await manage(t);
  const spawn = root.subprocess.spawn.bind(root.subprocess);
  const spawned = t.mock.method(Subprocess.prototype, "spawn", (spec: Parameters<typeof spawn>[0]) => {
    const child = spawn(spec);
    const { pid, done, stdin, stdout, stderr, collected } = child;
    // Only the confirmation fails; terminate still reaches the real child, so the test leaves no
    // process behind on purpose.
    const waitForExit = () => Promise.reject(new Error("it survived"));
    return { pid, done, stdin, stdout, stderr, collected, terminate: () => child.terminate(), waitForExit };
  });
  // The command exits at once and the delay is 1 ms, so a wrongly allowed second start would come
  // quickly and show in the call count.
  edit({ a: { transport: "stdio", command: "false", reconnect: { initialDelayMs: 1 } } });
  for await (const [view] of root.mcpManager.watch(t.signal)) {
    if (view?.status.state !== "failed") continue;
    assert.equal(view.status.reason, "unclosed-generation");
    break;
  }
  await assert.rejects(root.mcpManager.restart("a"), /cleanup for "a" is incomplete; restart the Host/);
  edit({});
  await root.mcpManager.whenStarted();
  const result = { closeConfirmed: false, cleanupError: "Error: it survived" };
  // Removed from the settings but still listed, because the instance stays after the failed
  // cleanup.
  assert.deepEqual(root.mcpManager.list(), [
    { name: "a", configured: false, status: { state: "failed", reason: "cleanup", result } },
  ]);
  assert.equal(spawned.mock.callCount(), 1);
});
