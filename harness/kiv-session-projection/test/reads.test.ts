/*
 * These tests run the projection registry against published sessions and compare what it returns
 * with what it had to do for it. Each starts its own root, registers counters made by planCount,
 * and appends "plan/mode" events. The expected values count only the events that switch the mode
 * on. The numbers of folded events, views made and lines logged show that reads are lazy and that
 * no work is done twice.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { planCount, publish, start, switches } from "./live-projections.ts";

test("a read folds the projections it asks for, each event once, and no others", async (t) => {
  const { root, projections } = await start(t);
  const [a, b] = [planCount("a"), planCount("b")];
  projections.register(a);
  const handle = await projections.register(b);
  const session = await publish(root, "resumed", switches(10_000));
  // The 10,000 events have the seqs 0 to 9999, and every second one switches the mode on, hence
  // 5000.
  assert.deepEqual(projections.snapshot(session, ["a"]), { asOfSeq: 9999, values: { a: 5000 } });
  assert.deepEqual([a.folded.length, b.folded.length], [10_000, 0]);

  // This event gets seq 10,000. The next read must fold it alone: 10,001 folds in all, not 20,001.
  session.append("plan/mode", { active: true });
  assert.deepEqual(projections.snapshot(session, new Set(["a"])), { asOfSeq: 10_000, values: { a: 5001 } });
  assert.deepEqual([a.folded.length, b.folded.length], [10_001, 0]);
  // The handle is that of "b", which nobody has read so far. It catches up with the whole log
  // here, and "a" must not be folded again for it.
  assert.deepEqual(handle.stateOf(session), { count: 5001 });
  assert.equal(a.folded.length, 10_001);
});

test("clients see the views in the order of registration, and nothing of the host's own states", async (t) => {
  const { root, projections } = await start(t);
  const session = await publish(root, "new");
  // Before the first event, which would have seq 0, a snapshot stands at -1.
  assert.deepEqual(projections.snapshot(session), { asOfSeq: -1, values: {} });
  projections.register(planCount("b"));
  // Without its wire part a projection has a state but no view, so snapshots leave it out.
  const { wire: _, ...hostOnly } = planCount("host");
  const host = await projections.register(hostOnly);
  // Assigning to this key on a plain object would set the prototype instead of adding a property,
  // so the view would be lost.
  const unlisted = planCount("__proto__");
  projections.register({
    ...unlisted,
    wire: { ...unlisted.wire, view: () => 7, summary: false } as typeof unlisted.wire,
  });

  // Compared as text, because that shows both the order of the keys and that "__proto__" is a key
  // of its own.
  assert.equal(JSON.stringify(projections.snapshot(session)), '{"asOfSeq":-1,"values":{"b":0,"__proto__":7}}');
  assert.deepEqual([...projections.summaryKeys()], ["b"]);
  assert.deepEqual(host.stateOf(session), { count: 0 });
});

test("a view is made once for each state, and checked", async (t) => {
  const { root, projections } = await start(t);
  const session = await publish(root, "new");
  let views = 0;
  const definition = planCount("a");
  projections.register({
    ...definition,
    wire: {
      viewSchema: definition.wire?.viewSchema ?? assert.fail(),
      // The count 2 gives -1, which the schema must refuse. The other counts pass.
      view: ({ count }) => {
        views += 1;
        return count === 2 ? -1 : count;
      },
    },
  });
  projections.snapshot(session);
  // Switching off leaves the count at 0, so the view made for the first snapshot serves again.
  session.append("plan/mode", { active: false });
  projections.snapshot(session);
  assert.equal(views, 1);
  session.append("plan/mode", { active: true });
  projections.snapshot(session);
  assert.equal(views, 2);
  session.append("plan/mode", { active: true });
  assert.throws(() => projections.snapshot(session), /number >= 0/);
});

test("the old reads still answer: one as far as somebody has read, one with a warning", async (t) => {
  const { root, projections, logged } = await start(t);
  const session = await publish(root, "resumed", switches(5));
  assert.equal(projections.cachedSnapshot(session), undefined);
  const a = await projections.register(planCount("a"));
  const b = await projections.register(planCount("b"));
  assert.equal(projections.cachedSnapshot(session), undefined);
  a.stateOf(session);
  session.append("plan/mode", { active: false });
  session.append("plan/mode", { active: true });
  b.stateOf(session);
  // "a" was read at seq 4 and "b" at seq 6. The snapshot claims only what holds for both, the
  // lower seq, though the value of "b" is newer.
  assert.deepEqual(projections.cachedSnapshot(session), { asOfSeq: 4, values: { a: 3, b: 4 } });
  const fresh = await publish(root, "new");
  assert.deepEqual(projections.cachedSnapshot(fresh, ["b"]), { asOfSeq: -1, values: { b: 0 } });

  // The old call catches up too, from 3 to 4. It is made twice to show that the warning comes once
  // for each key.
  assert.deepEqual(projections.stateOf(session, "a"), { count: 4 });
  assert.deepEqual(projections.stateOf(session, "a"), { count: 4 });
  // A name that every object inherits must not pass for a registered key.
  assert.equal(projections.stateOf(session, "toString"), undefined);
  assert.deepEqual(
    logged,
    ["a", "toString"].map(
      (key) =>
        `sessionProjections.stateOf(session, "${key}") is deprecated; read handle.stateOf(session) from an awaited registration, or use the owning domain service`,
    ),
  );
});
