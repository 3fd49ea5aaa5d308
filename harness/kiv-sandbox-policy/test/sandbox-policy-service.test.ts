/*
 * Runs the service in a real `Context` with the session and projection plugins, and checks what
 * `resolve` answers as the log, the configuration and the directories on disk change. One test
 * follows a session from no choice through several modes, one expects bad grants to fail the
 * start, and one swaps granted directories for links and back. Every test disposes its context
 * through `t.after`.
 */
import assert from "node:assert/strict";
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, relative } from "node:path";
import { test } from "node:test";
import type { Agent } from "@quorvane-ai/kiv-agent";
import { SessionId, SessionStore } from "@quorvane-ai/kiv-session";
import SessionProjectionRegistry from "@quorvane-ai/kiv-session-projection";
import SystemPrompt from "@quorvane-ai/kiv-system-prompt";
import { Context } from "@quorvane-ai/trellon";
import SandboxPolicyService from "../src/index.ts";

test("a session's policy follows what its log says last", async (t) => {
  const root = new Context();
  t.after(() => root.fiber.dispose());
  // The service injects `sessionProjections`, so the registry is installed before it.
  for (const plugin of [SessionStore, SessionProjectionRegistry, SystemPrompt]) await root.plugin(plugin);
  await root.plugin(SandboxPolicyService, { workspaceRoot: "/default" });
  const { sandboxPolicy, sessions } = root;
  const session = sessions.prepare(SessionId("a"), { meta: { cwd: "/work" } });
  await sessions.publish(session);
  // The prompt reads nothing of the scope but its `session`, so a bare object can stand for an
  // agent.
  const shown = (): string => root.systemPrompt.assemble({ scope: { session } as Agent }).runtimeContext;

  assert.deepEqual(sandboxPolicy.resolve(), { mode: "workspace-write", workspaceRoot: "/default" });
  assert.deepEqual(sandboxPolicy.resolve({ session }), { mode: "workspace-write", workspaceRoot: "/work" });
  assert.equal(sandboxPolicy.overrideOf(session), undefined);
  assert.match(shown(), /workspace-write.*"\/work"/);

  sandboxPolicy.setMode(session, "read-only");
  // The mode is already chosen here, so this call appends nothing and `seq` stays at 1.
  sandboxPolicy.setMode(session, "read-only");
  assert.equal(session.seq, 1);
  assert.equal(sandboxPolicy.resolve({ session }).mode, "read-only");
  assert.equal(sandboxPolicy.resolve({ session, mode: "danger-full-access" }).mode, "danger-full-access");
  assert.match(shown(), /policy: read-only/);

  // The fork takes over the choice logged so far; it is checked before the first session moves on.
  const fork = sessions.fork(session);
  assert.equal(sandboxPolicy.overrideOf(fork), "read-only");
  sandboxPolicy.setMode(session, "danger-full-access");
  // As a newer harness may write it.
  session.append("sandbox/mode", { mode: "network-only" as "read-only" });
  // An unknown mode counts as the narrowest one, not as the "danger-full-access" chosen just
  // before it.
  assert.equal(sandboxPolicy.overrideOf(session), "read-only");
});

test("a grant that can't be enforced keeps the service from starting", async (t) => {
  const root = new Context();
  t.after(() => root.fiber.dispose());
  root.logger = { debug() {}, info() {}, warn() {}, error() {} };
  for (const plugin of [SessionStore, SessionProjectionRegistry]) await root.plugin(plugin);
  const grants = { additionalWritableRoots: [tmpdir(), "/no/such/directory"] };
  await assert.rejects(async () => root.plugin(SandboxPolicyService, grants), { code: "SANDBOX_INVALID_ROOT" });
  // A relative entry fails earlier, with a `TypeError` that has no code, so the message is matched
  // instead.
  await assert.rejects(async () => root.plugin(SandboxPolicyService, { additionalWritableRoots: ["."] }), /absolute/);
});

test("a grant doesn't follow a link that is put in the place of its directory", async (t) => {
  // The temporary directory may itself be reached through a link, and a grant with a link in it
  // would be refused.
  const home = realpathSync(mkdtempSync(join(tmpdir(), "sandbox-policy-")));
  const [workspace, cache] = [join(home, "workspace"), join(home, "cache")];
  for (const directory of [workspace, cache]) mkdirSync(directory);
  const root = new Context();
  t.after(async () => {
    await root.fiber.dispose();
    rmSync(home, { recursive: true });
  });
  root.logger = { ...root.logger, warn: () => undefined };
  for (const plugin of [SessionStore, SessionProjectionRegistry]) await root.plugin(plugin);
  // The workspace is given relative to the working directory, yet `granted` expects it absolute.
  await root.plugin(SandboxPolicyService, { workspaceRoot: relative("", workspace), additionalWritableRoots: [cache] });
  const granted = { mode: "workspace-write", workspaceRoot: workspace, additionalWritableRoots: [cache] };

  for (const directory of [workspace, cache]) {
    // On the second turn this also shows that the workspace, now a directory again, is accepted
    // once more.
    assert.deepEqual(root.sandboxPolicy.resolve(), granted);
    rmSync(directory, { recursive: true });
    symlinkSync(home, directory);
    assert.equal(root.sandboxPolicy.resolve().mode, "read-only");
    rmSync(directory);
    mkdirSync(directory);
  }
});
