/*
 * Checks how stored states and the events of a log are joined. A row gives a state and the seq up
 * to which it has folded, the events go on from their offset, and `folded` shows which of them
 * were really folded. Two tests work without a session; the one between them hydrates a prepared
 * session, publishes it and then offers it an older state.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { SessionId, SessionLogOffset, snapshotSessionHeader } from "@quorvane-ai/kiv-session";
import type { CheckpointRow, ProjectionCheckpoint } from "../src/index.ts";
import { planCount, start, switches } from "./live-projections.ts";

const header = snapshotSessionHeader(SessionId("stored"));
const none = SessionLogOffset(0);

test("stored states are taken up where they end, and folded anew where they are of no use", async (t) => {
  const { projections } = await start(t);
  const a = planCount("a", { stateVersion: 2 });
  projections.register(a);
  const log = switches(10);
  // `view` is what the row gives without the events. `firstFolded` is where folding starts: a row
  // at seq 7 leaves 8 and 9, one at seq 9 leaves nothing, and a row of no use means starting at 0.
  const cases: [row: CheckpointRow | undefined, view: number | undefined, firstFolded: number][] = [
    [{ seq: 7, ver: 2, val: { count: 40 } }, 40, 8],
    [{ seq: 9, ver: 2, val: { count: 40 } }, 40, 10],
    [undefined, undefined, 0],
    [{ seq: 7, ver: 1, val: { count: 40 } }, undefined, 0],
    [{ seq: 7, ver: 2, val: { count: "many" } }, undefined, 0],
    // The log that this one was folded from was longer.
    [{ seq: 10, ver: 2, val: { count: 40 } }, 40, 0],
  ];
  for (const [row, view, firstFolded] of cases) {
    const stored: ProjectionCheckpoint = row ? { a: row } : {};
    assert.deepEqual(projections.viewCheckpoint(stored), view === undefined ? {} : { a: view });
    // One definition serves all cases, so its list is emptied in place before each.
    a.folded.length = 0;
    const { checkpoint, snapshot } = projections.restore(stored, log, 0, header, none);
    assert.deepEqual(
      a.folded,
      log.slice(firstFolded).map(({ seq }) => seq),
    );
    // Folded anew, the log gives 5, from seqs 0, 2, 4, 6 and 8. From the row at seq 7 it gives 41,
    // since of 8 and 9 only 8 turns the mode on.
    const count = firstFolded === 0 ? 5 : 40 + log.slice(firstFolded).filter(({ seq }) => seq % 2 === 0).length;
    assert.deepEqual(snapshot, { asOfSeq: 9, values: { a: count } });
    assert.deepEqual(checkpoint, { a: { seq: 9, ver: 2, val: { count } } });
  }
  assert.deepEqual(projections.viewCheckpoint({ a: { seq: 0, ver: 2, val: { count: 1 } } }, ["b"]), {});
});

test("a prepared session goes on from what it was given, and a live one is never set back", async (t) => {
  const { root, projections } = await start(t);
  const a = planCount("a");
  projections.register(a);
  const log = switches(10);
  // Seqs 0 to 5 turn the mode on three times; 6 and 8 then make it 5.
  const stored = { a: { seq: 5, ver: 1, val: { count: 3 } } };
  const session = root.sessions.prepare(SessionId("stored"), { events: log });
  assert.deepEqual(projections.hydrate(session, stored, log.slice(6), 6), { asOfSeq: 9, values: { a: 5 } });
  await root.sessions.publish(session);
  session.append("plan/mode", { active: true });
  assert.deepEqual(projections.checkpoint(session), { a: { seq: 10, ver: 1, val: { count: 6 } } });
  assert.deepEqual(a.folded, [6, 7, 8, 9, 10]);

  // The answer describes the cell folded here, which ends at seq 5. The session's own cell is at
  // seq 10, so `install` keeps that one.
  assert.deepEqual(projections.hydrate(session, stored, [], 6), { asOfSeq: 5, values: { a: 3 } });
  assert.deepEqual(projections.snapshot(session).values, { a: 6 });
  assert.equal(a.folded.length, 5);
});

test("a log with a hole is not folded across it", async (t) => {
  const { projections } = await start(t);
  projections.register(planCount("a"));
  const log = switches(10);
  const missing = (seq: number) => ({ message: `session projection "a" cannot advance across missing seq ${seq}` });
  assert.throws(() => projections.restore({}, log.toSpliced(5, 1), 0, header, none), missing(5));
  // Without a row, folding begins at seq 0, which lies before the offset 4.
  assert.throws(() => projections.restore({}, log.slice(4), 4, header, none), missing(0));
});
