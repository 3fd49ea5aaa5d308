/*
 * Exercises the SQLite event log on a real database file: appending, filtered reading, verifying
 * the hash chain, and the ids and clock beneath it. Each test gets a fresh directory, database
 * path and fixed clock through shared variables, and the directory is removed when the test ends.
 * Tests append a valid default event with a few members replaced, then read it back or verify the
 * chain. Where damage or a full disk is needed, a second connection to the same file makes it
 * while the log stays open.
 */
import assert from "node:assert/strict";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { afterEach, beforeEach, test } from "node:test";
import type { EventInput } from "@plenvaro/contracts";
import { openStore } from "@plenvaro/core";
import { createUlidFactory, encodeTime, EVENT_LOG_MIGRATIONS, FixedClock, SqliteEventLog } from "../src/index.ts";

let directory: string;
let dbPath: string;
let clock: FixedClock;

beforeEach(() => {
  directory = mkdtempSync(join(tmpdir(), "plenvaro-events-"));
  dbPath = join(directory, "events.db");
  clock = new FixedClock("2026-03-02T09:00:00.000Z");
});
afterEach(() => rmSync(directory, { recursive: true, force: true }));

/**
 * The overrides replace whole top-level members and nothing is merged deeper, so a test that gives
 * its own correlation must repeat the trace_id.
 */
function event(over: Partial<EventInput> = {}): EventInput {
  return {
    schema_version: 1,
    workspace_id: "w1",
    type: "run.started",
    actor: { kind: "agent", id: "a1" },
    correlation: { trace_id: "t1" },
    payload: {},
    ...over,
  };
}

/** Changes the file behind the log's back. */
function tamper(sql: string, ...values: string[]): void {
  // A connection of its own goes around the log's append, so no hash is recomputed for what it
  // changes.
  const database = new DatabaseSync(dbPath);
  database.prepare(sql).run(...values);
  database.close();
}

test("an event comes back as it was appended, and each workspace has its own chain", () => {
  const log = new SqliteEventLog({ dbPath, clock });
  // The payload's keys are out of order on purpose, and it holds undefined both in a list and as a
  // member, which JSON treats differently.
  const full = event({
    actor: { kind: "person", id: "p1", run_id: "r0" },
    subject: { type: "approval_item", id: "apr_1" },
    correlation: { trace_id: "t", run_id: "r1", work_item_id: "i", change_id: "c", execution_id: "e" },
    payload: { b: 1, a: [2, undefined as never], B: null, gone: undefined },
    payload_encrypted: { note: "kept apart" },
  });
  const first = log.append(full);
  // The link to the previous event is kept for verifying, and isn't part of what append answers.
  assert.equal("prev_hash" in first, false);
  assert.equal("prev_hash" in log.append(event({ workspace_id: "w2" })), false);
  // Half an emoji, as a cut text can end with, doesn't survive in the database.
  log.append(event({ actor: { kind: "agent", id: "cut \ud83d" }, payload: { text: "cut \ud83d" } }));
  log.append(event({ payload: undefined as never }));

  const [read, ...rest] = log.readSync({ workspace_id: "w1" });
  // As in JSON, the undefined in the list became null and the undefined member is gone, while the
  // encrypted payload still equals what append answered.
  assert.deepEqual(read, { ...first, payload: { B: null, a: [2, null], b: 1 } });
  // deepEqual ignores the order of keys, so it's checked apart: sorted by character code, with "B"
  // before "a".
  assert.deepEqual(Object.keys(read?.payload ?? {}), ["B", "a", "b"]);
  assert.deepEqual(rest[0]?.payload, { text: "cut \ud83d" });
  // A payload that is undefined as a whole is read back as null. The event of w2 lies between
  // these in the file but isn't in this list.
  assert.equal(rest[1]?.payload, null);
  assert.deepEqual(log.verifyChain("w1"), { ok: true });
  // A workspace without events has nothing to break, so it counts as whole.
  assert.deepEqual(log.verifyChain("empty"), { ok: true });
  log.close();
});

test("reading goes by cursor, time, type and run", async () => {
  const log = new SqliteEventLog({ dbPath, clock });
  const ids: string[] = [];
  for (const [type, run_id] of [["a.one", "r1"], ["a.two"], ["a.one"], ["a.three", "r1"]] as const) {
    // The spread adds no run_id member at all when there is none. With a second between appends,
    // the four events stand at 09:00:00 to 09:00:03.
    ids.push(log.append(event({ type, correlation: { trace_id: "t", ...(run_id && { run_id }) } })).id);
    clock.advance(1_000);
  }
  // This id isn't put in the list, so if the event leaked into a w1 result it would show up as -1.
  log.append(event({ workspace_id: "w2", type: "a.one" }));
  // The numbers are positions in the list of ids. The cursor is exclusive: since the second event
  // gives 2 and 3. Both time bounds are inclusive: from second 1 to second 2 gives 1 and 2. An
  // empty list of types matches nothing, not everything.
  const cases: [Omit<Parameters<typeof log.readSync>[0], "workspace_id">, number[]][] = [
    [{}, [0, 1, 2, 3]],
    [{ since: ids[1] }, [2, 3]],
    [{ since: ids[3] }, []],
    [{ since_at: "2026-03-02T09:00:01.000Z", until_at: "2026-03-02T09:00:02.000Z" }, [1, 2]],
    [{ types: ["a.one", "a.two"] }, [0, 1, 2]],
    [{ types: [] }, []],
    [{ run_id: "r1" }, [0, 3]],
    [{ since: ids[0], limit: 2 }, [1, 2]],
    [{ limit: 0 }, []],
  ];
  for (const [filter, expected] of cases) {
    const found = log.readSync({ workspace_id: "w1", ...filter }).map(({ id }) => ids.indexOf(id));
    assert.deepEqual(found, expected, JSON.stringify(filter));
  }
  for (const limit of [2.5, -1, Number.NaN]) {
    assert.throws(() => log.readSync({ workspace_id: "w1", limit }), /limit must be a non-negative integer/);
  }
  assert.throws(() => log.readSync({ workspace_id: "w1", types: [""] }), {
    code: "invalid_input",
    message: /types\[\]/,
  });

  // The clock stands still here, so all these events share one millisecond and only the rest of
  // the id tells them apart.
  for (let count = 0; count < 2_500; count += 1) log.append(event({ workspace_id: "long" }));
  const read = await Array.fromAsync(log.read({ workspace_id: "long", limit: 2_200 }));
  // Counting distinct ids means that an event read twice can't make up for one that was skipped.
  assert.equal(new Set(read.map(({ id }) => id)).size, 2_200);
  log.close();
});

test("what has no place in the log is refused, and leaves the chain whole", () => {
  const log = new SqliteEventLog({ dbPath, clock });
  const first = log.append(event());
  // The first case has two faults and expects the workspace to be named, which fixes the order of
  // the checks.
  const cases: [Partial<Record<keyof EventInput, unknown>>, RegExp][] = [
    [{ workspace_id: "", type: "" }, /^workspace_id/],
    [{ type: "" }, /^type/],
    [{ actor: undefined }, /^event requires an actor$/],
    [{ actor: { kind: "agent", id: "" } }, /^actor\.id/],
    [{ correlation: null }, /^event requires a correlation$/],
    [{ correlation: {} }, /^correlation\.trace_id/],
    [{ correlation: { trace_id: "t", run_id: 5 } }, /by texts, not by numbers$/],
    [{ prev_hash: "somebody's guess" }, /^prev_hash is not/],
  ];
  for (const [over, message] of cases) {
    assert.throws(() => log.append({ ...event(), ...over } as EventInput), { code: "invalid_input", message });
  }
  // After the refusals the next event must still link to the first one, or the verification below
  // fails.
  const second = log.append(event());
  assert.ok(second.id > first.id);
  assert.deepEqual(log.verifyChain("w1"), { ok: true });
  log.close();
  // A bad clock doesn't fail the constructor; the error comes with the first append that asks for
  // the time.
  const lost = new SqliteEventLog({ clock: { now: () => "soon" } });
  assert.throws(() => lost.append(event()), /not a valid ISO-8601 instant/);
  lost.close();
});

test("an event that its emitter repeats is stored once", () => {
  const log = new SqliteEventLog({ dbPath, clock });
  const told = event({ id: "evt_1", subject: { type: "approval_item", id: "apr_1" } });
  const first = log.append(told);
  log.append(event({ id: "evt_2" }));
  // An emitter's id counts within its workspace, so the same id in w2 is another event.
  log.append(event({ id: "evt_1", workspace_id: "w2" }));
  log.close();
  const reopened = new SqliteEventLog({ dbPath, clock });
  // The repeat is recognised after reopening, so the emitter's ids must be remembered in the file.
  // The answer is the event stored the first time, under the log's own id and not under evt_1.
  assert.deepEqual(reopened.append(told), first);
  assert.notEqual(first.id, "evt_1");
  assert.equal(reopened.readSync({ workspace_id: "w1" }).length, 2);
  assert.equal(reopened.readSync({ workspace_id: "w2" }).length, 1);
  assert.deepEqual(reopened.verifyChain("w1"), { ok: true });
  reopened.close();
});

test("an event that was rolled back is no link of the chain", () => {
  const log = new SqliteEventLog({ dbPath, clock });
  log.append(event());
  // The trigger fails only the insert that remembers an emitter's id. An append with an id
  // therefore aborts, while the one without an id below goes through.
  tamper("CREATE TRIGGER full_disk BEFORE INSERT ON emitted_events BEGIN SELECT RAISE(ABORT, 'disk full'); END");
  assert.throws(() => log.append(event({ id: "evt_1" })), /disk full/);
  log.append(event());
  // The failed event left no row, and the third append links to the first event instead of to the
  // one that was rolled back.
  assert.equal(log.readSync({ workspace_id: "w1" }).length, 2);
  assert.deepEqual(log.verifyChain("w1"), { ok: true });
  log.close();
});

test("a log goes on where it ended, even when the clock was set back in between", () => {
  const before = new SqliteEventLog({ dbPath, clock });
  const last = before.append(event());
  before.close();
  const after = new SqliteEventLog({ dbPath, clock: new FixedClock("2026-03-01T00:00:00.000Z") });
  const next = after.append(event());
  // The new id must sort after the stored one although the clock is more than a day behind. The
  // event's time still follows the clock, so order by id and order by time can differ.
  assert.ok(next.id > last.id);
  assert.equal(next.at, "2026-03-01T00:00:00.000Z");
  assert.deepEqual(after.verifyChain("w1"), { ok: true });
  after.close();
});

test("a log of an earlier version keeps its chains, and its ids go on", () => {
  const today = new SqliteEventLog({ dbPath: join(directory, "today.db"), clock });
  // The workspaces alternate, so the newest id belongs to w2 while the event appended further down
  // goes to w1: ids grow across the whole file, not for each workspace.
  for (const workspace_id of ["w2", "w1"]) today.append(event({ workspace_id }));
  const last = today.append(event({ workspace_id: "w2" }));
  today.close();
  // Applying only the first two migrations gives a file with an older schema. The rows are copied
  // in with their hashes, and opening the log below has to bring the file up to date.
  const earlier = openStore("events.db", EVENT_LOG_MIGRATIONS.slice(0, 2), { dbPath, clock });
  earlier.exec(`ATTACH '${join(directory, "today.db")}' AS today; INSERT INTO events SELECT * FROM today.events`);
  earlier.close();

  const log = new SqliteEventLog({ dbPath, clock: new FixedClock("2026-03-01T00:00:00.000Z") });
  assert.ok(log.append(event()).id > last.id);
  assert.deepEqual([log.verifyChain("w1"), log.verifyChain("w2")], [{ ok: true }, { ok: true }]);
  log.close();
});

test("a changed, missing or moved row breaks the chain where it stands", () => {
  const log = new SqliteEventLog({ dbPath, clock });
  const ids = [1, 2, 3].map((n) => log.append(event({ payload: { n } })).id);
  // The payload changes from 2 to 7 but the stored hash stays, so the break is reported at the
  // second event itself.
  tamper(`UPDATE events SET payload = '{"n":7}' WHERE id = ?`, ids[1] ?? "");
  const changed = { ok: false, broken_at: ids[1], reason: "stored hash does not match the payload" };
  assert.deepEqual(log.verifyChain("w1"), changed);
  // With the second event gone, the third follows the first while its prev_hash still names the
  // deleted one, so the break moves to the third.
  tamper("DELETE FROM events WHERE id = ?", ids[1] ?? "");
  const missing = { ok: false, broken_at: ids[2], reason: "prev_hash does not match the previous event" };
  assert.deepEqual(log.verifyChain("w1"), missing);
  tamper("DELETE FROM events WHERE id = ?", ids[2] ?? "");
  tamper("UPDATE events SET actor_id = 'somebody else'");
  assert.equal(log.verifyChain("w1").ok, false);
  log.close();
});

test("ids grow when the clock stalls, steps back, or a millisecond runs out of them", () => {
  assert.equal(encodeTime(0), "0000000000");
  // Ten base-32 characters hold 50 bits but the time has 48, so the first character never goes
  // beyond 7.
  assert.equal(encodeTime(2 ** 48 - 1), "7ZZZZZZZZZ");
  for (const time of [-1, 0.5, 2 ** 48]) assert.throws(() => encodeTime(time), /ulid timestamp out of range/);
  // The factory goes on from an id at time 5 whose random part is one short of full, and the clock
  // says 2. The first id keeps time 5 and raises the final Y to Z. The second finds no room left
  // at 5, so it moves to time 6 with fresh characters, which a source just below 1 makes all Z.
  const next = createUlidFactory(() => 0.999_999, `${encodeTime(5)}ZZZZZZZZZZZZZZZY`);
  const early = new Date(2).toISOString();
  assert.deepEqual(
    [next(early), next(early)],
    [`${encodeTime(5)}${"Z".repeat(16)}`, `${encodeTime(6)}${"Z".repeat(16)}`],
  );
  // Without an earlier id the clock's time is taken as it is.
  assert.equal(createUlidFactory(() => 0)(early), `${encodeTime(2)}${"0".repeat(16)}`);
});

test("a fixed clock moves only when it is told to", async () => {
  const still = new FixedClock(0);
  // Sleeping moves the clock by the time asked for, here from the epoch to 1.5 seconds after it.
  await still.sleep(1_500);
  assert.equal(still.now(), "1970-01-01T00:00:01.500Z");
  assert.throws(() => new FixedClock("noon"), new RangeError("invalid clock start: noon"));
});
