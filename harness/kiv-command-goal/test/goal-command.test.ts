/*
 * Types /goal commands into a real command runtime and goal service, and matches the answers. The
 * steps share one agent, so each depends on the goal that the earlier ones left.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { startHarness } from "@quorvane-ai/kiv-agent-loop/testing";
import { CommandRuntime } from "@quorvane-ai/kiv-commands";
import { GoalService } from "@quorvane-ai/kiv-goal";
import * as goalCommand from "../src/index.ts";

test("/goal tells control words from objectives, and offers what makes sense next", async (t) => {
  const { root, createAgent } = await startHarness(t);
  await root.plugin(CommandRuntime);
  await root.plugin(GoalService);
  await root.plugin(goalCommand);
  const agent = await createAgent();
  // Kind and text are joined so that one pattern checks both. If the command isn't found, this
  // gives "undefined undefined", which no pattern matches.
  const type = async (input: string): Promise<string> => {
    const result = (await root.commands.execute(agent, `/goal ${input}`))?.result;
    return `${result?.kind} ${result?.text}`;
  };
  // "editorial plan" starts with "edit" and "clear all" with "clear", yet both are objectives; the
  // second fails because a goal exists by then.
  const steps: [string, RegExp][] = [
    ["", /^success No goal is set/],
    ["pause", /^error No goal is set/],
    ["editorial plan", /^success Goal created.*Objective: editorial plan\n.*\/goal pause, \/goal clear$/s],
    ["clear all", /^error goal "\S+" already exists/],
    ["edit", /^error An objective is required/],
    ["Edit   New launch", /Objective: New launch\nRounds: 0\/20\nActivation: armed\n\n/],
    [" Pause ", /Status: paused.*\/goal resume, \/goal clear$/s],
    ["CLEAR", /^success Goal cleared/],
  ];
  for (const [input, answer] of steps) assert.match(await type(input), answer);
  // The last step cleared the goal, so a new one can be created here.
  root.goals.block(agent, root.goals.create(agent, { objective: "Ship" }), { code: "no-key", message: "No key." });
  assert.match(await type(""), /Status: blocked\nBlocker: no-key: No key\.\nObjective: Ship/);
});
