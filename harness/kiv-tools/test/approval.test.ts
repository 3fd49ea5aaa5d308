/*
 * Takes one tool through a chain of calls that ask for a sandbox mode and checks when somebody is
 * asked and in which mode the tool then runs. The listener replies with whatever `answer` holds at
 * that moment, so the test steers it by assigning anew between calls. Requests and modes pile up
 * in two lists over the whole test, so the later counts and indexes depend on the calls before
 * them.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { setImmediate as turn } from "node:timers/promises";
import SandboxPolicyService, { type SandboxMode } from "@quorvane-ai/kiv-sandbox-policy";
import { SessionId, SessionStore } from "@quorvane-ai/kiv-session";
import SessionProjectionRegistry from "@quorvane-ai/kiv-session-projection";
import type { ApprovalRequest } from "../src/index.ts";
import { startTools, textOf, textTool } from "./live-tools.ts";

test("a call runs in another sandbox mode only when exactly that was allowed", async (t) => {
  const { root, tools, run, createAgent } = await startTools(t);
  for (const plugin of [SessionStore, SessionProjectionRegistry, SandboxPolicyService]) await root.plugin(plugin);
  const session = root.sessions.prepare(SessionId("s"));
  await root.sessions.publish(session);
  const agent = createAgent(undefined, { session });
  const ranIn: (SandboxMode | undefined)[] = [];
  tools.register(textTool("bash", (_, { sandboxMode }) => (ranIn.push(sandboxMode), "ran"), { checkEscalation() {} }));
  const full = { sandbox_permissions: "danger-full-access", justification: "The build writes to /opt." };

  const refusal = 'Error: running "bash" in sandbox mode "danger-full-access" was not approved';
  // Nobody listens yet, and a request without an answer counts as refused.
  assert.equal(textOf(await run("bash", full, { agent })), refusal);
  const asked: ApprovalRequest[] = [];
  let answer: unknown = true;
  root.on("approval/request", (request) => (asked.push(request), answer as never));
  assert.equal(textOf(await run("bash", full, { agent })), refusal);
  answer = "cancelled";
  assert.match(textOf(await run("bash", full, { agent })), /was cancelled$/);
  assert.match(textOf(await run("bash", { ...full, justification: " " }, { agent })), /invalid justification/);
  assert.deepEqual(ranIn, []);
  // Two requests, for the answers `true` and "cancelled"; the blank justification was refused
  // before anybody was asked.
  assert.equal(asked.length, 2);

  answer = "allowed-once";
  await run("bash", full, { agent });
  // Index 2 is the third request, the first one to be allowed. Its call id is "bash" because the
  // helper uses the name as id by default.
  const { callId, toolName, reason, sandboxMode, displayReason } = asked[2] ?? assert.fail("nobody was asked");
  assert.deepEqual([callId, toolName, reason, sandboxMode], ["bash", "bash", full.justification, "danger-full-access"]);
  assert.match(displayReason.de, /danger-full-access.*The build writes/);
  // The session's own mode needs no approval, and neither does a call that asks for nothing.
  await run("bash", { sandbox_permissions: "workspace-write" }, { agent });
  await run("bash", {}, { agent });
  root.sandboxPolicy.setMode(session, "danger-full-access");
  await run("bash", full, { agent });
  // Only the approved call was handed a mode. The last one asks for the same mode, but by then the
  // session has it already, so the tool gets `undefined`.
  assert.deepEqual(ranIn, ["danger-full-access", undefined, undefined, undefined]);
  assert.equal(asked.length, 3);

  // This answer never comes, so only the abort can end the call.
  answer = new Promise(() => {});
  const controller = new AbortController();
  const waiting = run("bash", { ...full, sandbox_permissions: "read-only" }, { agent, signal: controller.signal });
  // The abort must hit a call that is already waiting for its answer, so the fourth request has to
  // arrive first.
  while (asked.length < 4) await turn();
  controller.abort();
  assert.equal(textOf(await waiting), "Error: tool call aborted before dispatch");
});
