/*
 * Checks slash commands through the real program, where each run is a new process and the session
 * on disk is all that links one to the next. A scripted model server hands out its answers in
 * order and keeps the requests, so the tests can tell what reached the model and what a command
 * settled by itself. They cover a goal that outlives a kill, settings that hold for later runs,
 * and a command that fails.
 */
import assert from "node:assert/strict";
import { test, type TestContext } from "node:test";
import { type ScriptEntry, type SeenRequest, startModelServer } from "@quorvane-ai/kiv-llm-quorvane/test-server";
import { Machine, sessionIdIn } from "./kiv-program.ts";

/**
 * Takes entries off the front of the caller's array, and answers "Done." once it is empty. A
 * request is recorded before it is answered, so one that never gets an answer still counts in
 * `seen`.
 */
async function machineWith(t: TestContext, script: ScriptEntry[]) {
  const seen: string[] = [];
  const server = await startModelServer({
    otherwise(request) {
      seen.push(JSON.stringify(request));
      const entry = script.shift() ?? { text: "Done." };
      return typeof entry === "function" ? entry(request) : entry;
    },
  });
  // The server has to outlive this function, so it is closed after the test and not at the end of
  // this scope.
  t.after(() => server[Symbol.asyncDispose]());
  return { machine: await Machine.create(t, server.environment), seen };
}

/**
 * The id and revision are known only at run time, so they are read from the conversation. `\W+`
 * steps over quotes, colons and the backslashes of JSON within JSON, as in `\",\"revision\":2`.
 */
const completeGoal = ({ messages }: SeenRequest) => {
  const [, goal_id = "", revision] = /(goal-[\da-f-]{36})\W+revision\W+(\d+)/.exec(JSON.stringify(messages)) ?? [];
  return {
    toolCalls: [{ name: "update_goal", arguments: { goal_id, revision: Number(revision), action: "complete" } }],
  };
};

test("a goal survives SIGKILL in round 2, and goes on with round 3 once it is resumed", async (t) => {
  const inRoundTwo = Promise.withResolvers<void>();
  const { machine, seen } = await machineWith(t, [
    { text: "A start." },
    () => {
      // Tells the test that round 2 has begun, then leaves the request open so that the kill lands
      // in the middle of it.
      inRoundTwo.resolve();
      return new Promise(() => {});
    },
    { toolCalls: [{ name: "get_goal", arguments: {} }] },
    completeGoal,
    { text: "It is shipped." },
  ]);
  const first = machine.start("headless", "/goal Ship it");
  // Should the program end early, the race lets the test go on to a failed assertion and not wait
  // forever.
  await Promise.race([inRoundTwo.promise, first.ending]);
  first.child.kill("SIGKILL");
  // Waiting for the end also makes sure that the killed process is gone before another one opens
  // its session.
  const id = sessionIdIn((await first.ending).stderr);

  const shown = await machine.run("headless", "--session", id, "/goal");
  assert.equal(shown.status, 0, shown.stderr);
  assert.match(shown.stdout, /^Goal\nStatus: active\nObjective: Ship it\nRounds: 2\/20\nActivation: disarmed\n/);
  // Still the two requests from before the kill: showing a goal asks the model nothing.
  assert.equal(seen.length, 2);

  const resumed = await machine.run("headless", "--session", id, "/goal resume");
  assert.deepEqual([resumed.status, resumed.stderr], [0, `kiv: session ${id}\n`]);
  assert.match(resumed.stdout, /^Goal resumed\n.*\n\nIt is shipped\.\n$/s);
  // The third request overall is the first after the resumption. The round that was cut off counts
  // as used and isn't repeated.
  assert.match(seen[2] ?? "", /Round: 3\/20/);
  // Two before the kill, then get_goal, update_goal and the closing text.
  assert.equal(seen.length, 5);
  const last = (await machine.eventsOf(id)).findLast((event) => event.type === "goal/change");
  assert.equal(last?.data.operation, "complete");
});

test("what /plan, /permission, /feedback and /compact do is there for the next run", async (t) => {
  // The two prompts that reach the model get these, about 6,800 characters each, which leaves
  // /compact something to replace. The third entry is its summary.
  const long = { text: "Step after step. ".repeat(400) };
  const { machine, seen } = await machineWith(t, [long, long, { text: "A summary." }]);
  const planned = await machine.run("headless", "/plan");
  assert.deepEqual([planned.status, planned.stdout], [0, "Plan mode is on. Leave it with /plan off.\n"]);
  const id = sessionIdIn(planned.stderr);
  const say = async (prompt: string): Promise<string> => {
    const { status, stdout, stderr } = await machine.run("headless", "--session", id, prompt);
    assert.equal(status, 0, stderr);
    return stdout;
  };

  await say("/unknown word");
  // Plan mode was turned on by another process, so it must have come from the session. An unknown
  // command goes to the model as it was typed.
  assert.match(seen[0] ?? "", /You are in plan mode/);
  assert.match(seen[0] ?? "", /\/unknown word/);
  assert.equal(await say("/permission read-only"), "Permission: read-only\n");
  assert.match(await say("/feedback too slow "), /^Feedback recorded for session \S+\nAnonymous user: [\w-]{36}\.\n$/);
  await say("/plan And then?");
  assert.equal(await say("/compact"), "The conversation is compacted.\n");
  await say("Go on.");
  assert.match(seen.at(-1) ?? "", /A summary/);
  // Feedback is for the log and must appear in no request.
  assert.doesNotMatch(seen.join(), /too slow/);

  const events = await machine.eventsOf(id);
  assert.equal(events.findLast((event) => event.type === "sandbox/mode")?.data.mode, "read-only");
  // The quotes are part of the search: they match a value that is exactly the typed text, with the
  // spaces at both ends kept.
  const withFeedback = events.filter((event) => JSON.stringify(event).includes('" too slow "'));
  assert.deepEqual(
    withFeedback.map(({ type }) => type),
    ["feedback/record"],
  );
});

test("a command that answers with an error ends the run with 1", async (t) => {
  const { machine, seen } = await machineWith(t, []);
  const { status, stdout, stderr } = await machine.run("headless", "/feedback  ");
  // The script is empty, yet the server would have answered "Done.", so the count of 0 is what
  // shows that the model wasn't asked.
  assert.deepEqual([status, stdout, seen.length], [1, "", 0]);
  assert.match(stderr, /^kiv: Feedback text is required\. Usage: \/feedback <text>$/m);
});
