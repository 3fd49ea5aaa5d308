/*
 * Plays one scripted turn per case and checks what the goal tool answers. The cases vary who
 * starts the turn (a user, a goal round, a schedule or a subagent's prompt) and what the model
 * then asks for. Each case has its own agent, goal and provider, so neither goals nor scripts
 * carry over.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { route, say, startHarness, story } from "@quorvane-ai/kiv-agent-loop/testing";
import { GoalService } from "@quorvane-ai/kiv-goal";
import { createUserMessage, ScriptedAdapter } from "@quorvane-ai/kiv-llm";
import * as goalTools from "../src/index.ts";

test("what the model may do with a goal depends on who began the turn", async (t) => {
  const { root, createAgent } = await startHarness(t);
  await root.plugin(GoalService);
  // With 2, the first round is still too early for "blocked", which the case with "Hard." relies
  // on.
  await root.plugin(goalTools, { blockedAfter: 2 });
  const cases: [starter: string, args: object, outcome: RegExp][] = [
    ["user", { action: "edit", max_goal_rounds: 50 }, /"maxGoalRounds":50/],
    ["user", { action: "blocked", blocked_reason: "No key." }, /"code":"model-reported","message":"No key."/],
    ["user", { action: "blocked" }, /GOAL_TOOL_INVALID_UPDATE/],
    ["user", { action: "pause", revision: 0 }, /GOAL_TOOL_INVALID_UPDATE/],
    ["user", { action: "pause", revision: 2 }, /GOAL_STALE_REVISION/],
    ["round", { action: "complete" }, /"phase":"complete"/],
    ["round", { action: "edit", max_goal_rounds: 50 }, /GOAL_TOOL_AUTHORITY_REQUIRED/],
    ["round", { action: "blocked", blocked_reason: "Hard." }, /GOAL_TOOL_BLOCKED_TOO_EARLY/],
    ["schedule", { action: "complete" }, /GOAL_TOOL_AUTHORITY_REQUIRED/],
    ["schedule", { objective: "More" }, /GOAL_TOOL_AUTHORITY_REQUIRED/],
    ["child", { action: "complete" }, /GOAL_TOOL_AUTHORITY_REQUIRED/],
  ];
  for (const [index, [starter, args, outcome]] of cases.entries()) {
    const provider = `p${index}`;
    const agent = await createAgent({ ...route, provider, subagentDepth: starter === "child" ? 1 : 0 });
    const { id } = root.goals.create(agent, { objective: "Ship" });
    // The case's own fields come last, so a case can replace the valid revision 1 with 0 or 2. A
    // case without an action calls create_goal instead.
    const call =
      "action" in args
        ? { name: "update_goal", arguments: { goal_id: id, revision: 1, ...(args as object) } }
        : { name: "create_goal", arguments: { ...args } };
    // The second reply has no tool call, which lets the turn end and whenIdle resolve.
    root.llm.registerAdapter([provider], new ScriptedAdapter([{ toolCalls: [call] }, { text: "Done." }]));
    const round = createUserMessage({
      content: say("Go").content,
      source: { kind: "goal", goalId: id, revision: 1, round: 1 },
    });
    // The child's message has the source "user" like a human's, so only the agent's depth of 1 can
    // be what refuses it.
    agent.followup(starter === "round" ? round : say("Go", starter === "child" ? "user" : starter));
    await agent.whenIdle();
    assert.match(story(agent.session).find((line) => line.startsWith("tool/result")) ?? "", outcome);
  }
});
