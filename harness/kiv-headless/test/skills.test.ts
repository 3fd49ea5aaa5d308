/*
 * Has the scripted model write a skill file and load it, and follows the skill through the
 * messages of each request. A second run in the same session loads it by a slash prompt. `seen`
 * gets one string for each model call, three from the first run and one from the second, and the
 * checks count a text in each.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { type ScriptEntry, startModelServer } from "@quorvane-ai/kiv-llm-quorvane/test-server";
import { Machine, sessionIdIn } from "./kiv-program.ts";

test("a skill that the agent writes is in the next step's catalog, and the tool and a prompt load it", async (t) => {
  const content = "---\nname: greet\ndescription: Greets people.\n---\nSay <hello>.\n";
  const script: ScriptEntry[] = [
    { toolCalls: [{ name: "write", arguments: { file_path: ".kiv/skills/greet/SKILL.md", content } }] },
    { toolCalls: [{ name: "skill", arguments: { name: "greet" } }] },
  ];
  const seen: string[] = [];
  const server = await startModelServer({
    otherwise(request) {
      seen.push(JSON.stringify(request.messages));
      const entry = script.shift() ?? { text: "Hello." };
      return typeof entry === "function" ? entry(request) : entry;
    },
  });
  t.after(() => server[Symbol.asyncDispose]());
  const machine = await Machine.create(t, { ...server.environment, KIV_AGENTS_HOME: "none" });
  const first = await machine.run("headless", "Make a skill.");
  const sessionId = sessionIdIn(first.stderr);
  assert.deepEqual(first, { status: 0, stdout: "Hello.\n", stderr: `kiv: session ${sessionId}\n` });
  const second = await machine.run("headless", "--session", sessionId, "/greet Ada");
  assert.equal(second.status, 0, second.stderr);

  const counts = (text: string): number[] => seen.map((messages) => messages.split(text).length - 1);
  // The file didn't exist at the first request. After that the entry stays at one, so later steps
  // don't repeat it.
  assert.deepEqual(counts("- greet: Greets people."), [0, 1, 1, 1]);
  // The tool's result brings the text into the third request, and `/greet` adds a second copy in
  // the fourth.
  assert.deepEqual(counts("<skill_instructions>\\nSay <hello>."), [0, 0, 1, 2]);
  assert.ok(seen[2]?.includes(`Base directory for this skill: ${machine.project}/.kiv/skills/greet`));
  await machine.eventsOf(sessionId);
});
