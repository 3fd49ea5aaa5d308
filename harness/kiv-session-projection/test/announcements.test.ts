/*
 * Checks what listeners are told when a live session gets events. Each test registers counting
 * projections on a fresh context, publishes a session and appends to it; the registry compares the
 * views before and after an event and passes on those that differ. Listeners run inside the
 * append, so what they heard can be asserted at once.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { Schema } from "@quorvane-ai/plaxen";
import type { SessionProjectionRegistry } from "../src/index.ts";
import { planCount, publish, start, switches } from "./live-projections.ts";

type Heard = [id: string, changes: object, seq: number][];

function listen(projections: SessionProjectionRegistry): { heard: Heard; stop: () => Promise<void> } {
  const heard: Heard = [];
  const stop = projections.onEventChanged((session, changes, seq) => heard.push([session.id, { ...changes }, seq]));
  return { heard, stop };
}

test("listeners hear of each event that changed a view, with the view as it was then", async (t) => {
  const { root, projections } = await start(t);
  // Reads the whole batch while its first event is being told.
  root.on("session/event", (session) => void projections.snapshot(session), { prepend: true });
  const a = planCount("a");
  projections.register(a);
  // Makes a new state for every event, but the view stays.
  projections.register(planCount("b", { apply: ({ count }) => ({ count }) }));
  // Seqs 0 to 999 hold 500 switches to on, and the next append makes 501 before anybody listens.
  // The batch then brings 502 at seq 1001 and 503 at seq 1003; seq 1002 turns the mode off and
  // isn't heard.
  const session = await publish(root, "resumed", switches(1000));
  session.append("plan/mode", { active: true });

  const { heard, stop } = listen(projections);
  session.append([
    { type: "plan/mode", data: { active: true } },
    { type: "plan/mode", data: { active: false } },
    { type: "plan/mode", data: { active: true } },
  ]);
  assert.deepEqual(heard, [
    ["resumed", { a: 502 }, 1001],
    ["resumed", { a: 503 }, 1003],
  ]);
  await stop();
  session.append("plan/mode", { active: true });
  assert.equal(heard.length, 2);
  assert.deepEqual(projections.snapshot(session), { asOfSeq: 1004, values: { a: 504, b: 0 } });
});

test("an event is folded once for listeners and readers together", async (t) => {
  const { root, projections } = await start(t);
  const a = planCount("a");
  projections.register(a);
  const session = await publish(root, "resumed", switches(100));
  const { heard } = listen(projections);
  for (let count = 0; count < 10; count += 1) {
    session.append("plan/mode", { active: true });
    projections.snapshot(session);
  }
  assert.equal(heard.length, 10);
  // The first announcement folds the 100 old events and its own. Each announcement leaves a copy
  // of its cell to the readers, so the ten snapshots fold nothing more.
  assert.equal(a.folded.length, 110);
});

test("neither a projection nor a listener that fails keeps the others from being heard", async (t) => {
  const { root, projections, logged } = await start(t);
  const fail = (what: string) => (): never => {
    throw new Error(`${what} fails`);
  };
  projections.register(planCount("broken", { apply: fail("projection") }));
  projections.register(planCount("a"));
  projections.onEventChanged(fail("listener"));
  projections.onEventChanged(async () => fail("late listener")());
  const { heard } = listen(projections);
  const session = await publish(root, "new");
  session.append("plan/mode", { active: true });
  assert.deepEqual(heard, [["new", { a: 1 }, 0]]);
  // A listener's failure reaches the log through a rejected promise, so pending microtasks must
  // run first. The projection's failure was logged during the append.
  await new Promise(setImmediate);
  assert.deepEqual(
    logged.map((line) => line.split("\n")[0]),
    ["Error: projection fails", "Error: listener fails", "Error: late listener fails"],
  );
});

test("listeners hear of a view that is sound again after one that wasn't", async (t) => {
  const { root, projections, logged } = await start(t);
  const viewSchema = Schema.natural().required();
  projections.register(planCount("a", { wire: { view: ({ count }) => (count === 1 ? -1 : count), viewSchema } }));
  const { heard } = listen(projections);
  const session = await publish(root, "new");
  session.append("plan/mode", { active: true });
  session.append("plan/mode", { active: true });
  // Count 1 gives the view -1, which the schema refuses: that is logged and not heard. At seq 1
  // the view before fails again, this time silently, and stands as undefined, so 2 counts as a
  // change.
  assert.deepEqual(heard, [["new", { a: 2 }, 1]]);
  assert.equal(logged.length, 1);
});
