/*
 * Runs the approval service among the real session, sandbox and tool services, and its state
 * definition alone. The first test sends one escalating tool call again and again while the
 * session's policy changes, and watches three things: whether the call succeeded, how often the
 * tool ran and how often somebody was asked. The second applies events straight to the state.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { Agent } from "@quorvane-ai/kiv-agent";
import { ToolCallId } from "@quorvane-ai/kiv-brand";
import SandboxPolicyService from "@quorvane-ai/kiv-sandbox-policy";
import { SessionId, SessionStore } from "@quorvane-ai/kiv-session";
import SessionProjectionRegistry from "@quorvane-ai/kiv-session-projection";
import SystemPrompt from "@quorvane-ai/kiv-system-prompt";
import { ToolsService } from "@quorvane-ai/kiv-tools";
import { Context } from "@quorvane-ai/trellon";
import ApprovalService, { approvalStateDefinition } from "../src/index.ts";

test('under "never" nobody is asked, and nothing leaves the sandbox', async (t) => {
  const root = new Context();
  t.after(() => root.fiber.dispose());
  const asked: unknown[] = [];
  const allow = async (request: object): Promise<"allowed-once"> => (asked.push(request), "allowed-once");
  // Registered both before and after the service, so that its handler has to come first whatever
  // the order of registration. `allow` never calls `next`, so one request adds one entry to
  // `asked`, not two.
  root.on("approval/request", allow);
  for (const plugin of [SessionStore, SessionProjectionRegistry, SystemPrompt, SandboxPolicyService, ToolsService]) {
    await root.plugin(plugin);
  }
  await root.plugin(ApprovalService);
  root.on("approval/request", allow);

  const session = root.sessions.prepare(SessionId("child"));
  await root.sessions.publish(session);
  let runs = 0;
  root.tools.register({
    name: "bash",
    description: "",
    parameters: { type: "object" },
    output: { schema: {}, render: () => [] },
    checkEscalation() {},
    execute: () => ++runs,
  });
  const text = JSON.stringify({ sandbox_permissions: "danger-full-access", justification: "I want out." });
  const escape = async (): Promise<boolean> => {
    const calls = [{ type: "tool-call", id: ToolCallId("1"), name: "bash", arguments: text } as const];
    const agent = { session } as Agent;
    const { results } = await root.tools.execute({ calls, agent, signal: new AbortController().signal });
    // A missing result counts as a failed escape too, since undefined isn't false.
    return results[0]?.result.isError === false;
  };
  // The session has no policy yet, so the configured default "ask" applies.
  assert.deepEqual([await escape(), runs, asked.length], [true, 1, 1]);
  // "unless-trusted": a policy that only a newer harness knows.
  for (const policy of ["never", "unless-trusted"]) {
    // Appended directly, because `setPolicy` is typed for known policies only. Run and question
    // counts must stay at 1.
    session.append("approval/policy", { policy, source: "delegation" });
    assert.deepEqual([await escape(), runs, asked.length], [false, 1, 1]);
  }
  root.approval.setPolicy(session, "ask");
  assert.equal(await escape(), true);
});

test("an event that changes nothing leaves the same state", () => {
  const event = (type: string, data: object) => ({ type, data, seq: 0, time: 0 }) as never;
  const events = [
    event("turn/start", { turn: 1 }),
    event("approval/policy", { policy: "never" }),
    event("turn/end", { turn: 1 }),
  ];
  let state = approvalStateDefinition.init(undefined as never, 0 as never);
  for (const each of events) {
    const next = approvalStateDefinition.apply(state, each);
    assert.notEqual(next, state);
    // Strict equality compares identity here: applying the event again has to return the very same
    // object, not an equal copy.
    assert.equal(approvalStateDefinition.apply(next, each), next);
    state = next;
  }
  assert.deepEqual(state, { policy: "never", turnOpen: false });
});
