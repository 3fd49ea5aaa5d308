/*
 * Runs the headless program from the prompt to its exit and reads back the session log that it
 * leaves. A scripted model server gives the answers in order, and one `Machine` keeps project and
 * home across the runs of a test, so a later run can resume the session whose id an earlier one
 * printed. The tests also cover runs that are killed, signalled, left without a reader or failed
 * by a plugin.
 */
import assert from "node:assert/strict";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { startModelServer } from "@quorvane-ai/kiv-llm-quorvane/test-server";
import { SessionStore } from "@quorvane-ai/kiv-session";
import { JsonlSessionPersistence } from "@quorvane-ai/kiv-session-persistence-jsonl";
import { SessionProjectionRegistry } from "@quorvane-ai/kiv-session-projection";
import { SessionQueryEngine } from "@quorvane-ai/kiv-session-query";
import { Context } from "@quorvane-ai/trellon";
import { Machine, sessionIdIn } from "./kiv-program.ts";

test("a prompt is answered with the help of tools, and a second run goes on from there", async (t) => {
  // The first run uses two answers, the tool calls and the text after them; the third is left for
  // the second run.
  await using server = await startModelServer({
    answers: [
      {
        reasoning: "I have to look.",
        toolCalls: [
          { name: "read", arguments: { file_path: "notes.txt" } },
          { name: "bash", arguments: { command: "uname -s && wc -l < notes.txt", description: "Counts lines" } },
        ],
      },
      { text: "Two lines, and that kernel." },
      { text: "It says one." },
    ],
  });
  const machine = await Machine.create(t, server.environment);
  await writeFile(join(machine.project, "notes.txt"), "one\ntwo\n");

  const first = await machine.run("headless", "How many lines has notes.txt, and which kernel is this?");
  const sessionId = sessionIdIn(first.stderr);
  assert.deepEqual([first.status, first.stdout], [0, "Two lines, and that kernel.\n"]);
  assert.ok(first.stderr.startsWith(`kiv: session ${sessionId}\nkiv: reasoning:\nI have to look.\n`), first.stderr);
  // The second request carries the tool results back to the model, in its last message.
  const results = JSON.stringify(server.requests[1]?.messages.at(-1));
  assert.match(results, /1.*one.*2.*two/);
  // `uname -s` prints "Linux" or "Darwin" where Node says "linux" or "darwin", hence the "i". The
  // 2 is the line count from `wc`.
  assert.match(results, new RegExp(`${process.platform}.*2`, "i"));

  const second = await machine.run("headless", "--json", "--session", sessionId, "And its first line?");
  const outcome = { sessionId, text: "It says one.", reason: { kind: "completed" } };
  assert.deepEqual([second.status, second.stdout], [0, `${JSON.stringify(outcome)}\n`]);

  const events = await machine.eventsOf(sessionId);
  // Events of other kinds are dropped, so new ones don't break the comparison.
  const story = events.map(({ type }) => type).filter((type) => /^(turn|step|tool|user|assistant)\//.test(type));
  // Each prompt is followed by the time.
  const expected = [
    "turn/start step/start user/message user/message assistant/message",
    "tool/call tool/result tool/call tool/result step/end",
    "step/start assistant/message step/end turn/end",
    "turn/start step/start user/message user/message assistant/message step/end turn/end",
  ];
  assert.equal(story.join(" "), expected.join(" "));
  // A single id shows that the second run continued the session and didn't open another.
  assert.deepEqual(await listedSessions(machine.home), [sessionId]);
});

/**
 * Lists the sessions through the query engine, in this process, over the directory that the
 * program wrote.
 */
async function listedSessions(home: string): Promise<string[]> {
  const root = new Context();
  await root.plugin(SessionStore);
  await root.plugin(SessionProjectionRegistry);
  await root.plugin(JsonlSessionPersistence, { root: join(home, "sessions") });
  await root.plugin(SessionQueryEngine);
  try {
    return (await root.sessionQuery.listSessions()).map(({ header }) => header.id);
  } finally {
    // Runs also when the listing throws, so the context isn't left open.
    await root.fiber.dispose();
  }
}

test("after a crash, the next run closes the turn and goes on", async (t) => {
  // The stalled answer is for the run that gets killed. The next run meets the 529 first and needs
  // its retry to reach the last answer.
  await using server = await startModelServer({
    answers: [
      { text: "Half an", end: "stall" },
      { status: 529, type: "overloaded_error", message: "busy" },
      { text: "Here I am." },
    ],
  });
  const machine = await Machine.create(t, server.environment);
  const { child, ending } = machine.start("headless", "First question");
  // The kill must not come before the model has been asked, or there might be no prompt in the log
  // to recover.
  await server.received(1);
  // SIGKILL can't be caught, so the program has no chance to close the turn itself.
  child.kill("SIGKILL");
  const { status, stderr } = await ending;
  assert.equal(status, "SIGKILL");
  const sessionId = sessionIdIn(stderr);
  const committed = await machine.eventsOf(sessionId);
  assert.ok(committed.some(({ type }) => type === "user/message"));

  const next = await machine.run("headless", "--session", sessionId, "Second question");
  assert.deepEqual([next.status, next.stdout], [0, "Here I am.\n"]);
  assert.match(next.stderr, /^kiv: trying again, because: .*busy$/m);
  const events = await machine.eventsOf(sessionId);
  // Recovery may only append: what the killed run committed stays as it was.
  assert.deepEqual(events.slice(0, committed.length), committed);
  // Sequence numbers equal positions, 0, 1, 2 and so on, with no gap or repeat where the second
  // run took over.
  assert.deepEqual(
    events.map(({ seq }) => seq),
    [...events.keys()],
  );
  const ends = events.flatMap((event) => (event.type === "turn/end" ? [event.data.reason.kind] : []));
  assert.deepEqual(ends, ["interrupted", "completed"]);
  // Request 1 is the second run's first attempt, and it already holds the unanswered question.
  assert.match(JSON.stringify(server.requests[1]?.messages), /First question.*Second question/);
});

test("a run waits for the slowest plugin, and fails when its log isn't safe", async (t) => {
  await using server = await startModelServer({ otherwise: { text: "Hello." } });
  const machine = await Machine.create(t, server.environment);
  // Flushing fails only when the newest event, at `seq - 1`, is the end of a turn, so earlier
  // flushes pass. The 300 ms delay makes "mounted" come late, and the pattern below still wants it
  // before the session line.
  const plugin = `export const inject = ["agentLoop"];
    export async function apply(ctx) {
      ctx.on("session/flush", (session) => {
        if (session.eventAt(session.seq - 1)?.type === "turn/end") throw new Error("no space left");
      });
      await new Promise((resolve) => setTimeout(resolve, 300));
      process.stderr.write("mounted\\n");
    }`;
  await writeFile(join(machine.project, "slow.mjs"), plugin);
  await writeFile(join(machine.project, "slow.yml"), "- insert: [{ name: ./slow.mjs }]");
  const { status, stdout, stderr } = await machine.run("--patch", "slow.yml", "headless", "Hi");
  // The model did answer, but an answer whose log couldn't be saved isn't printed.
  assert.deepEqual([status, stdout], [1, ""]);
  assert.match(stderr, /^mounted\nkiv: session .*\nkiv: .*no space left/);
});

test("the answer comes also when nobody reads along", async (t) => {
  await using server = await startModelServer({ answers: [{ reasoning: "Hm.", text: "Hello." }] });
  const machine = await Machine.create(t, server.environment);
  const { child, ending } = machine.start("headless", "Hi");
  // Closes the reading end, so what the program writes to stderr fails. The reasoning in the
  // answer gives it something to write there.
  child.stderr?.destroy();
  const { status, stdout } = await ending;
  assert.deepEqual([status, stdout], [0, "Hello.\n"]);
});

test("a signal ends the turn cleanly, and the process with the status that stands for it", async (t) => {
  await using server = await startModelServer({ otherwise: { text: "Half an", end: "stall" } });
  const machine = await Machine.create(t, server.environment);
  // A shell reports 128 plus the signal's number: 2 for SIGINT gives 130, 15 for SIGTERM gives
  // 143.
  for (const [signal, expected] of [
    ["SIGINT", 130],
    ["SIGTERM", 143],
  ] as const) {
    const { child, ending } = machine.start("headless", "--json", "Hello");
    // Both rounds share one server, so the count goes on: the first waits for request 1, the
    // second for request 2.
    await server.received(server.requests.length + 1);
    child.kill(signal);
    const { status, stdout } = await ending;
    const { sessionId, reason } = JSON.parse(stdout) as { sessionId: string; reason: unknown };
    assert.deepEqual([status, reason], [expected, { kind: "aborted", reason: { kind: "user" } }]);
    // Unlike after SIGKILL, the turn is closed in the log by the run itself.
    assert.equal((await machine.eventsOf(sessionId)).at(-1)?.type, "turn/end");
  }
});
