/*
 * Runs live sessions against the JSONL store in temporary directories, and checks when their
 * events reach the log, who may write it and what failed file calls leave behind. Events go in
 * through a session, whose flush or close carries them to the log, or straight through a handle's
 * append; storedTurns reads the log back over a separate read handle. Failures come from patching
 * the file methods of this whole process, so a test has to get its setup onto the disk before it
 * arms one. A second process plays the rival writer where ownership has to cross processes.
 */
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { open, readdir, readFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { text } from "node:stream/consumers";
import { test, type TestContext } from "node:test";
import { setImmediate } from "node:timers/promises";
import { type Session, SessionAlreadyOwnedError, SessionId } from "@quorvane-ai/kiv-session";
import { JsonlSessionPersistence } from "@quorvane-ai/kiv-session-persistence-jsonl";
import type { Context } from "@quorvane-ai/trellon";
import { headerOf, logFileOf, startHarness, storedTurns, turns } from "./store.ts";

/** A live session whose events are stored. */
async function storedSession(ctx: Context, name: string) {
  // The handle is made before the session is published. A session published without one has
  // nowhere to store its events, and its flush gives false, as "unstored" shows in the first test.
  const session = ctx.sessions.prepare(SessionId(name), { header: headerOf(name) });
  const handle = await ctx.sessionPersistence.create(session.header);
  await ctx.sessions.publish(session);
  return { session, handle };
}

/**
 * Numbers each turn one above the session's seq, so a new session gets turns 1, 2, 3, the same
 * numbers that turns() gives to seqs 0, 1, 2.
 */
function startTurn(session: Session): void {
  session.append("turn/start", { turn: session.seq + 1 });
}

/**
 * The kill after the test ends a writer that would otherwise outlive a failed assertion.
 */
function startWriter(t: TestContext, root: string) {
  const writer = spawn(process.execPath, [join(import.meta.dirname, "writer-process.ts"), root]);
  t.after(() => writer.kill());
  return writer;
}

/** Has the calls of every open file's method fail that the test picks. */
async function failFileCalls(t: TestContext, method: "sync" | "truncate", isDue: () => boolean): Promise<void> {
  // Node doesn't export the class of its file handles, so the prototype is taken from a handle
  // opened for this. Patching it reaches the handles that the store already holds as well as later
  // ones.
  const probe = await open(import.meta.filename);
  const prototype = Object.getPrototypeOf(probe) as typeof probe;
  await probe.close();
  const original = Reflect.get(prototype, method) as () => Promise<void>;
  // A plain function, because the real method needs the file handle as its "this".
  t.mock.method(prototype, method, function (this: unknown, ...args: []) {
    if (isDue()) return Promise.reject(Object.assign(new Error(`no ${method}`), { code: "EIO" }));
    return Reflect.apply(original, this, args);
  });
}

/**
 * Uses up one outcome per call, and lets calls succeed once the list is empty: failing(true,
 * false) fails the first call only.
 */
function failing(...outcomes: boolean[]): () => boolean {
  return () => outcomes.shift() ?? false;
}

test("what was flushed can be read by another process, and not written", async (t) => {
  await using harness = await startHarness();
  const { session, handle } = await storedSession(harness.ctx, "shared");
  startTurn(session);
  startTurn(session);
  assert.equal(await harness.ctx.sessions.flush(session), true);
  const unstored = harness.ctx.sessions.prepare(SessionId("unstored"));
  await harness.ctx.sessions.publish(unstored);
  assert.equal(await harness.ctx.sessions.flush(unstored), false);
  const other = startWriter(t, harness.root);
  // Both streams are collected from the start, so output on one can't be lost or block the writer
  // while the other is awaited.
  const errors = text(other.stderr);
  assert.equal(await text(other.stdout), "read 2\n");
  assert.match(await errors, /SessionAlreadyOwnedError/);
  await handle.close();
  assert.equal(await harness.ctx.sessions.flush(session), false);
});

test("a session belongs to one process until that ends, however it ends", async (t) => {
  await using harness = await startHarness();
  const { sessionPersistence } = harness.ctx;
  const file = logFileOf(harness.root, "shared");
  const handle = await sessionPersistence.create(headerOf("shared"));
  await handle.append(turns(3));
  // Closing gives up the ownership that the other process needs next.
  await handle.close();
  const before = await readFile(file);
  const owner = startWriter(t, harness.root);
  let said = "";
  // Output arrives in pieces of any size, so it is gathered until the word is complete.
  while (!said.includes("owner")) said += String(await once(owner.stdout, "data"));
  await assert.rejects(sessionPersistence.open(SessionId("shared"), "write"), SessionAlreadyOwnedError);
  assert.deepEqual(await readFile(file), before);
  // SIGKILL leaves the owner no chance to clean up, so the lock has to come free without its help.
  owner.kill("SIGKILL");
  await once(owner, "close");
  const next = await sessionPersistence.open(SessionId("shared"), "write");
  await next.append(turns(1, 3));
  await next.close();
  assert.deepEqual(await storedTurns(harness.ctx, "shared"), [1, 2, 3, 4]);
});

test("events are stored soon by themselves, and the last ones when the handle is closed", async (t) => {
  await using harness = await startHarness();
  const { session, handle } = await storedSession(harness.ctx, "s");
  // Stores the header first. Otherwise the one failing sync could hit the making of the log
  // instead of the storing of an event.
  await handle.flush();
  await failFileCalls(t, "sync", failing(true));
  startTurn(session);
  // Nothing has asked for a flush here: the warning comes from the store's own delayed write. Each
  // turn of the loop lets timers and file calls go on.
  while (harness.warnings.length === 0) await setImmediate();
  assert.match(harness.warnings.join(), /session "s": storing events failed, the next flush tries again: .*no sync/);
  startTurn(session);
  await harness.ctx.sessions.flush(session);
  assert.deepEqual(await storedTurns(harness.ctx, "s"), [1, 2]);
  startTurn(session);
  // Reading from seq 2 skips the two stored turns, so the wait ends when the third arrives without
  // a flush.
  while ((await handle.read(2)).events.length === 0) await setImmediate();

  startTurn(session);
  harness.ctx.sessions.detach(session);
  const closing = handle.close();
  // Strict equality of the promises: a second close joins the first instead of starting another.
  assert.equal(handle.close(), closing);
  await closing;
  assert.deepEqual(await storedTurns(harness.ctx, "s"), [1, 2, 3, 4]);
});

test("a handle that has failed to close writes nothing behind the next one's back", async (t) => {
  // Delayed writes now wait for runAll, so the test decides when one would fire.
  t.mock.timers.enable({ apis: ["setTimeout"] });
  // The first round has an event waiting when the close begins; the second gets its only event
  // after that.
  for (const isAppendedFirst of [true, false]) {
    await using harness = await startHarness();
    const { session, handle } = await storedSession(harness.ctx, "s");
    await handle.flush();
    await failFileCalls(t, "sync", failing(true));
    if (isAppendedFirst) startTurn(session);
    const closing = handle.close();
    startTurn(session);
    t.mock.timers.runAll();
    await assert.rejects(closing, /no sync/);
    const next = await harness.ctx.sessionPersistence.open(session.id, "write");
    await next.append(turns(1));
    await next.close();
    // Only the turn of the new handle is in the log. The old session's turns were not written
    // late, and no warning tells of an attempt.
    assert.deepEqual([await storedTurns(harness.ctx, "s"), harness.warnings], [[1], []]);
    // Both rounds share one test context, so the patched sync would otherwise stay and be patched
    // again.
    t.mock.restoreAll();
  }
});

test("a live session that doesn't continue the log is refused, and not mixed into it", async () => {
  await using harness = await startHarness();
  const { session, handle } = await storedSession(harness.ctx, "s");
  // Takes seq 0 in the log behind the session's back. The session's own first event also has seq
  // 0, where the log now expects 1.
  await handle.append(turns(1));
  startTurn(session);
  startTurn(session);
  await assert.rejects(harness.ctx.sessions.flush(session), /event 0 doesn't continue the 1 stored events/);
  await assert.rejects(handle.close(), /event 0 doesn't continue/);
  assert.deepEqual(await storedTurns(harness.ctx, "s"), [1]);
});

test("the flush of all sessions stores those that it can, and names the others", async (t) => {
  await using harness = await startHarness();
  const { ctx } = harness;
  const stored = [await storedSession(ctx, "a"), await storedSession(ctx, "b")];
  await ctx.sessionPersistence.flush();
  // Keeps the delayed writes from using up the single failure before the flush does.
  t.mock.timers.enable({ apis: ["setTimeout"] });
  for (const { session } of stored) startTurn(session);
  await failFileCalls(t, "sync", failing(true));
  await assert.rejects(ctx.sessionPersistence.flush(), ({ message, errors }: AggregateError) => {
    assert.deepEqual([message, errors.join()], ["session-persistence-jsonl flush failed", "Error: no sync"]);
    return true;
  });
  // The failing sync hit "a", and "b" was stored all the same. Closing then makes up for the turn
  // that "a" lacks.
  assert.deepEqual([await storedTurns(ctx, "a"), await storedTurns(ctx, "b")], [[], [1]]);
  for (const { handle } of stored) await handle.close();
  assert.deepEqual(await storedTurns(ctx, "a"), [1]);
});

test("a live session stays stored when its store is replaced", async () => {
  await using harness = await startHarness();
  const { ctx } = harness;
  const { session, handle } = await storedSession(ctx, "s");
  await harness.persistence.dispose();
  startTurn(session);
  assert.equal(await ctx.sessions.flush(session), true);
  await ctx.plugin(JsonlSessionPersistence, { root: harness.root });
  assert.deepEqual(await storedTurns(ctx, "s"), [1]);
  // The handle from the disposed store still owns the session, and the new store has to respect
  // that.
  await assert.rejects(ctx.sessionPersistence.open(session.id, "write"), SessionAlreadyOwnedError);
  await handle.close();
});

test("a failed write leaves nothing behind, and is made up for by the next one", async (t) => {
  // In the first round the truncate that undoes the append works. In the second it fails once and
  // works when tried again.
  for (const truncations of [[false], [true, false]]) {
    await using harness = await startHarness();
    const handle = await harness.ctx.sessionPersistence.create(headerOf("s"));
    await handle.append(turns(2));
    const file = logFileOf(harness.root, "s");
    const before = await readFile(file);
    await failFileCalls(t, "sync", failing(true));
    await failFileCalls(t, "truncate", failing(...truncations));
    const isRollbackFailing = truncations.length > 1;
    await assert.rejects(handle.append(turns(2, 2)), isRollbackFailing ? /failed to roll back append/ : /no sync/);
    if (!isRollbackFailing) assert.deepEqual(await readFile(file), before);
    // The same seqs 2 and 3 are accepted again, so the failed append didn't count as stored.
    // Leftover bytes would show as doubled or unreadable events.
    await handle.append(turns(2, 2));
    assert.deepEqual(await storedTurns(harness.ctx, "s"), [1, 2, 3, 4]);
    await handle.close();
    t.mock.restoreAll();
  }
});

test("a log that could not be made can be made again", async (t) => {
  await using harness = await startHarness();
  const handle = await harness.ctx.sessionPersistence.create(headerOf("s"));
  const file = logFileOf(harness.root, "s");
  let hasFailed = false;
  // Lets syncs pass until the log exists under its final name, then fails one, which puts the
  // failure at the last stretch of making the log.
  await failFileCalls(t, "sync", () => !hasFailed && (hasFailed = existsSync(file)));
  await assert.rejects(handle.append(turns(1)), /no sync/);
  // The log is gone again. The lock file stays, since the handle is still open.
  assert.deepEqual([hasFailed, await readdir(dirname(file))], [true, ["write.lock"]]);
  await handle.append(turns(1));
  await handle.close();
  assert.deepEqual(await storedTurns(harness.ctx, "s"), [1]);
});
