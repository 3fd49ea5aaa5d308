/*
 * Checks that an overdue daily reminder reaches its session exactly once, through edits,
 * interrupts and killed processes. A helper creates the reminder in a first run and moves its due
 * time back in the storage file between runs. The tests then start further runs on the same home
 * directory and judge them by the reminders in the session's events and by the delivery marks in
 * that file.
 */
import assert from "node:assert/strict";
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { test, type TestContext } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import { type ScriptEntry, startModelServer } from "@quorvane-ai/kiv-llm-quorvane/test-server";
import { Machine, sessionIdIn } from "./kiv-program.ts";

const DAY_MS = 86_400_000;

/** A plugin that stores no receipt, and kills its process at the event that finds the reminder in the given place. */
const diesAt = (event: string, place: string): string => `export const inject = ["sessions"];
export async function apply(ctx) {
  const { DomainTable } = await import(${JSON.stringify(import.meta.resolve("@quorvane-ai/kiv-storage-domain"))});
  const { put } = DomainTable.prototype;
  DomainTable.prototype.put = function (key, task) {
    return task.lastDelivery ? new Promise(() => {}) : put.call(this, key, task);
  };
  ctx.on("${event}", async (event, next) => {
    if (!JSON.stringify(${place}).includes("[SCHEDULE REMINDER")) return next?.();
    await ctx.sessions.flush(event.agent.session);
    process.kill(process.pid, "SIGKILL");
  });
}`;

/** A session with a daily reminder, three of whose occurrences have passed since its run ended. */
async function overdueReminder(t: TestContext) {
  // The latest occurrence lies half a day back, so none falls due during the test. With the start
  // two days earlier, the occurrences 60, 36 and 12 hours ago have passed, and the next is 12
  // hours ahead. Whole seconds are needed because the rule's start has no milliseconds.
  const latest = Math.floor(Date.now() / 1000) * 1000 - DAY_MS / 2;
  const start = new Date(latest - 2 * DAY_MS).toISOString();
  // The rule needs the compact form: 2030-01-02T03:04:05.000Z becomes 20300102T030405Z.
  const rrule = `DTSTART:${start.replaceAll(/[-:]|\.000/g, "")}\nRRULE:FREQ=DAILY`;
  const create = (target: string) => ({
    name: "schedule_create",
    arguments: { title: "Plants", prompt: "Water the plants.", rrule, target },
  });
  // The second call, with the target "new", is expected to be refused as invalid_rule. The array
  // is returned, so tests can queue further replies for later runs.
  const script: ScriptEntry[] = [{ toolCalls: [create("this_session"), create("new")] }];
  const server = await startModelServer({
    otherwise(request) {
      const entry = script.shift() ?? { text: "Done." };
      return typeof entry === "function" ? entry(request) : entry;
    },
  });
  t.after(() => server[Symbol.asyncDispose]());
  const machine = await Machine.create(t, server.environment);
  const first = await machine.run("headless", "Remind me every day.");
  assert.deepEqual([first.status, first.stdout], [0, "Done.\n"], first.stderr);
  assert.match(JSON.stringify(server.requests[1]?.messages.at(-1)), /scheduledAtLocal.*invalid_rule/);

  const file = join(machine.home, "storage", "schedule.json");
  const stored = () => readFile(file, "utf8");
  // After the first run the file names the coming occurrence, latest plus one day. Putting the
  // start in its place makes the reminder overdue; the run has ended by then, so nothing else
  // writes the file.
  await writeFile(file, (await stored()).replace(new Date(latest + DAY_MS).toISOString(), start));
  const sessionId = sessionIdIn(first.stderr);
  const reminders = async () =>
    (await machine.eventsOf(sessionId))
      .filter(({ type }) => type === "user/message")
      .map((event) => JSON.stringify(event))
      .filter((text) => text.includes("[SCHEDULE REMINDER"));
  return { machine, sessionId, stored, reminders, latest, script };
}

test("missed occurrences give one reminder, in a run of their own session only", async (t) => {
  const { machine, sessionId, stored, reminders, latest } = await overdueReminder(t);
  const before = await stored();
  assert.equal((await machine.run("headless", "Something else.")).status, 0);
  // A run of another session must leave the stored schedule exactly as it was, overdue reminder
  // included.
  assert.equal(await stored(), before);

  assert.equal((await machine.run("headless", "--session", sessionId, "Hello again.")).status, 0);
  const [reminder = "", ...more] = await reminders();
  assert.deepEqual(more, []);
  // Of the three passed occurrences the reminder names the latest, and the schedule moves on to
  // the day after it.
  assert.match(reminder, new RegExp(`${new Date(latest).toISOString()}.*Water the plants`));
  assert.ok((await stored()).includes(new Date(latest + DAY_MS).toISOString()));
});

test("an edit by a run that started before a delivery doesn't bring the reminder again", async (t) => {
  const { machine, sessionId, stored, reminders, script } = await overdueReminder(t);
  const [id = ""] = /schedule-[\w-]+/.exec(await stored()) ?? [];
  // While the outer run waits for this reply, a whole second run delivers the reminder. The outer
  // run then edits a task it had loaded before the delivery, and its write must not undo the
  // record of it.
  script.push(async () => {
    await machine.run("headless", "--session", sessionId, "Hello again.");
    return { toolCalls: [{ name: "schedule_edit", arguments: { id, title: "Flowers" } }] };
  });
  assert.equal((await machine.run("headless", "Rename the reminder.")).status, 0);
  assert.match(await stored(), /Flowers/);
  assert.equal((await machine.run("headless", "--session", sessionId, "Still there?")).status, 0);
  assert.equal((await reminders()).length, 1);
});

test("a reminder that waits behind an interrupted turn comes in the next run", async (t) => {
  const { machine, sessionId, stored, reminders, script } = await overdueReminder(t);
  const asked = Promise.withResolvers<void>();
  // The reply never comes, so the turn stays open until the interrupt; the promise tells the test
  // that the model was asked.
  script.push(() => new Promise(() => asked.resolve()));
  const run = machine.start("headless", "--session", sessionId, "Hello again.");
  await asked.promise;
  // Interrupting earlier could hit the run before the receipt is stored. The test context serves
  // as the options, so its signal also ends the polling.
  while (!(await stored()).includes("lastDelivery")) await sleep(20, undefined, t);
  run.child.kill("SIGINT");
  assert.equal((await run.ending).status, 130);
  assert.equal((await machine.run("headless", "--session", sessionId, "Still there?")).status, 0);
  assert.equal((await reminders()).length, 1);
});

for (const [when, source] of [
  ["a turn has taken it from the inbox", diesAt("agent/pre-step", "event.messages")],
  ["the model was asked", diesAt("agent/request", "event.request.messages")],
] as const) {
  // The plugin holds back any write that contains lastDelivery, flushes the session once the
  // reminder shows up at the chosen event, and kills its own process. On disk the delivery has
  // begun but isn't confirmed.
  test(`a reminder arrives once when its run is killed before the receipt, after ${when}`, async (t) => {
    const { machine, sessionId, stored, reminders } = await overdueReminder(t);
    const plugin = join(machine.project, "dies.mjs");
    const patch = join(machine.project, "dies.yml");
    await writeFile(plugin, source);
    await writeFile(patch, `- insert: [{ id: dies, name: ${JSON.stringify(plugin)} }]`);
    const killed = await machine.run("--patch", patch, "headless", "--session", sessionId, "Hello again.");
    // The status is the name of the signal, which shows that the plugin struck and the run didn't
    // end in the ordinary way.
    assert.equal(killed.status, "SIGKILL", killed.stderr);
    assert.match(await stored(), /pendingDelivery/);

    // This run goes without the plugin, so it can settle the open delivery: the session must still
    // hold one reminder, and the receipt takes the place of the pending mark.
    assert.equal((await machine.run("headless", "--session", sessionId, "Still there?")).status, 0);
    assert.equal((await reminders()).length, 1);
    assert.match(await stored(), /lastDelivery/);
    assert.doesNotMatch(await stored(), /pendingDelivery/);
  });
}
