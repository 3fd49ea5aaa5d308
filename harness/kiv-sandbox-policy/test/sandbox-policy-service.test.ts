import assert from "node:assert/strict";
import { tmpdir } from "node:os";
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
  for (const plugin of [SessionStore, SessionProjectionRegistry, SystemPrompt]) await root.plugin(plugin);
  await root.plugin(SandboxPolicyService, { workspaceRoot: "/default" });
  const { sandboxPolicy, sessions } = root;
  const session = sessions.prepare(SessionId("a"), { meta: { cwd: "/work" } });
  await sessions.publish(session);
  const shown = (): string => root.systemPrompt.assemble({ scope: { session } as Agent }).runtimeContext;

  assert.deepEqual(sandboxPolicy.resolve(), { mode: "workspace-write", workspaceRoot: "/default" });
  assert.deepEqual(sandboxPolicy.resolve({ session }), { mode: "workspace-write", workspaceRoot: "/work" });
  assert.equal(sandboxPolicy.overrideOf(session), undefined);
  assert.match(shown(), /workspace-write.*"\/work"/);

  sandboxPolicy.setMode(session, "read-only");
  sandboxPolicy.setMode(session, "read-only");
  assert.equal(session.seq, 1);
  assert.equal(sandboxPolicy.resolve({ session }).mode, "read-only");
  assert.equal(sandboxPolicy.resolve({ session, mode: "danger-full-access" }).mode, "danger-full-access");
  assert.match(shown(), /policy: read-only/);

  const fork = sessions.fork(session);
  assert.equal(sandboxPolicy.overrideOf(fork), "read-only");
  sandboxPolicy.setMode(session, "danger-full-access");
  // As a newer harness may write it.
  session.append("sandbox/mode", { mode: "network-only" as "read-only" });
  assert.equal(sandboxPolicy.overrideOf(session), "read-only");
});

test("a grant that can't be enforced keeps the service from starting", async (t) => {
  const root = new Context();
  t.after(() => root.fiber.dispose());
  root.logger = { debug() {}, info() {}, warn() {}, error() {} };
  for (const plugin of [SessionStore, SessionProjectionRegistry]) await root.plugin(plugin);
  const grants = { additionalWritableRoots: [tmpdir(), "/no/such/directory"] };
  await assert.rejects(async () => root.plugin(SandboxPolicyService, grants), { code: "SANDBOX_INVALID_ROOT" });
});
