/*
 * Checks the JSONL store against the files it leaves on disk. The tests write sessions through
 * handles, then tear, damage, extend or replace the files directly, and look at what reading,
 * writing and listing make of them. Two rules run through them: an unfinished end is dropped
 * quietly, while other damage is refused with an error that says what is wrong; and nothing that
 * was stored whole may vanish unnoticed. One test skips the store and feeds bytes to decodeLog, to
 * try every bit of a log.
 */
import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { appendFile, mkdir, readdir, readFile, rm, stat, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { test } from "node:test";
import { zstdCompressSync } from "node:zlib";
import {
  SessionAlreadyExistsError,
  SessionAlreadyOwnedError,
  SessionHandleClosedError,
  SessionId,
  SessionOwnershipLostError,
  SessionPersistenceCorruptionError,
  SessionPersistenceNotFoundError,
} from "@quorvane-ai/kiv-session";
import type { JsonlSessionPersistence } from "@quorvane-ai/kiv-session-persistence-jsonl";
import { encodeEvents, encodeMaterialization } from "../src/log-text.ts";
import { decodeLog } from "../src/stored-log.ts";
import { headerOf, logFileOf, startHarness, storedTurns, turns } from "./store.ts";

const id = SessionId("s");

test("a new session is known at once, and leaves a file only when something is stored", async () => {
  await using harness = await startHarness();
  const { sessionPersistence } = harness.ctx;
  const file = logFileOf(harness.root, "s");
  const handle = await sessionPersistence.create(headerOf("s"));
  const snapshot = await sessionPersistence.stat(id);
  // Nothing is on disk yet, so the revision comes from memory and there is no location.
  assert.match(snapshot?.revision ?? "", /^memory:/);
  assert.equal(snapshot?.location, undefined);
  assert.deepEqual(await sessionPersistence.list(), [snapshot]);
  assert.deepEqual((await handle.read(0)).events, []);
  await assert.rejects(sessionPersistence.create(headerOf("s")), SessionAlreadyExistsError);
  await handle.close();
  assert.equal(await sessionPersistence.stat(id), undefined);
  // Not even the project's directory is left by a session that stored nothing.
  assert.deepEqual(await readdir(harness.root), []);

  // Two calls race for one id. Exactly one may win, and the id has to be free again after the
  // close above.
  const attempts = await Promise.allSettled([1, 2].map(() => sessionPersistence.create(headerOf("s"))));
  const [again, ...others] = attempts.flatMap((attempt) => (attempt.status === "fulfilled" ? [attempt.value] : []));
  assert.ok(again !== undefined && others.length === 0);
  await again.flush();
  await again.flush();
  await again.close();
  // Parsing the whole file as one JSON value works only if it holds a single line, so the second
  // flush wrote no second header.
  assert.equal(JSON.parse(await readFile(file, "utf8")).id, "s");
  // The mask drops the file type bits. Only the owner may read the log or enter its directory.
  assert.deepEqual([(await stat(file)).mode & 0o777, (await stat(dirname(file))).mode & 0o777], [0o600, 0o700]);
  assert.deepEqual(await storedTurns(harness.ctx, "s"), []);
  await assert.rejects(sessionPersistence.create(headerOf("s")), SessionAlreadyExistsError);
  // 300 characters are more than common file systems allow in a name. The answer still has to be
  // "not found", not an error of the file system.
  await assert.rejects(sessionPersistence.open(SessionId("x".repeat(300)), "read"), SessionPersistenceNotFoundError);
});

for (const compression of ["none", "zstd"] as const) {
  test(`a log is read back as it was appended, without a torn end (compression ${compression})`, async () => {
    await using harness = await startHarness({ compression });
    const { sessionPersistence } = harness.ctx;
    // The header takes more than one read.
    const header = headerOf("s", { agentPreset: "p".repeat(20_000), delegationDepth: 2 });
    const handle = await sessionPersistence.create(header);
    await handle.append(turns(2));
    // Seq 3 would leave a gap after seqs 0 and 1. The refusal must not harm the handle: the next
    // append, with seq 2, goes through.
    await assert.rejects(handle.append(turns(1, 3)), /event 3 doesn't continue the 2 stored events/);
    await handle.append(turns(1, 2));
    // A read that was asked for before the close is still answered. It starts at seq 1 and takes
    // one event.
    const [middle] = await Promise.all([handle.read(1, 1), handle.close()]);
    assert.deepEqual(middle.events, turns(1, 1));
    await assert.rejects(handle.append(turns(1, 3)), SessionHandleClosedError);

    const snapshot = await sessionPersistence.stat(id);
    assert.deepEqual([snapshot?.header, snapshot?.formatStatus], [header, "current"]);
    assert.deepEqual(await sessionPersistence.list(), [snapshot]);
    const path = String(snapshot?.location?.path);
    const whole = await readFile(path);
    // Adds the first 30 bytes of the log once more, too few for a whole header line or frame, as
    // if a write had stopped midway.
    const torn = Buffer.concat([whole, whole.subarray(0, 30)]);
    await writeFile(path, torn);
    assert.deepEqual(await storedTurns(harness.ctx, "s"), [1, 2, 3]);
    // Reading skips the torn end but leaves it in the file, because a reader doesn't own the log.
    assert.deepEqual(await readFile(path), torn);
    const writer = await sessionPersistence.open(id, "write");
    await assert.rejects(sessionPersistence.open(id, "write"), SessionAlreadyOwnedError);
    await writer.append(turns(1, 3));
    await writer.close();
    assert.deepEqual(await storedTurns(harness.ctx, "s"), [1, 2, 3, 4]);
    // The whole part is untouched byte for byte. As turn 4 could be read back, it wasn't written
    // onto the torn bytes.
    assert.deepEqual((await readFile(path)).subarray(0, whole.length), whole);
  });
}

test("a flipped bit in a compressed log is an error or harmless, and frames without a checksum are read", () => {
  const start = encodeMaterialization(headerOf("s"), 0, turns(1), "zstd");
  const damageable = Buffer.concat([start, encodeEvents(turns(2, 1), "zstd")]);
  // The last frame is made by zlib's defaults, which add no checksum. It must be readable, but a
  // flipped bit in it could go unnoticed, so the loop below damages only the frames before it.
  const log = Buffer.concat([damageable, zstdCompressSync(encodeEvents(turns(1, 3), "none"))]);
  const sound = decodeLog(log, id, "log", "zstd");
  assert.deepEqual(sound.events, turns(4));
  // Gives nothing for a log that was refused, and lets no error through but the one for
  // corruption.
  const readOrRefused = (bytes: Buffer): typeof sound | undefined => {
    try {
      return decodeLog(bytes, id, "log", "zstd");
    } catch (error) {
      assert.ok(error instanceof SessionPersistenceCorruptionError);
      return undefined;
    }
  };
  for (let bit = 0; bit < damageable.length * 8; bit += 1) {
    const damaged = Buffer.from(log);
    // The upper part of the number picks the byte and the lowest three bits the bit in it: 13 is
    // bit 5 of byte 1.
    damaged.writeUInt8(log.readUInt8(bit >> 3) ^ (1 << (bit & 7)), bit >> 3);
    // A refusal passes, and so does a result equal to the sound one. A log that reads differently
    // fails.
    assert.deepEqual(readOrRefused(damaged) ?? sound, sound, `bit ${bit}`);
    // Without the last frame, a damaged length in the one before it looks just like a torn end.
    // Dropping that frame would lose turns 2 and 3 in silence, so only a refusal or all three
    // turns will do.
    const asLastFrame = readOrRefused(damaged.subarray(0, damageable.length));
    assert.deepEqual(asLastFrame?.events ?? turns(3), turns(3), `bit ${bit}, with no frame behind it`);
  }
  // The opposite case: a second frame that really is cut short, from none of its bytes to all but
  // one, has to be dropped without an error.
  for (let length = start.length; length < damageable.length; length += 1) {
    assert.deepEqual(decodeLog(log.subarray(0, length), id, "log", "zstd").events, turns(1), `torn at ${length}`);
  }
});

test("a log that somebody else has changed takes nothing more, and loses nothing", async () => {
  await using harness = await startHarness();
  const { sessionPersistence } = harness.ctx;
  const file = logFileOf(harness.root, "s");
  const writer = await sessionPersistence.create(headerOf("s"));
  await writer.append(turns(2));
  const reader = await sessionPersistence.open(id, "read");
  // Makes the reader remember two events, which the shrunken log is measured against below.
  await reader.read(0);
  const whole = await readFile(file, "utf8");
  // A valid third event from outside. The writer must notice it, although its own event would have
  // had the same seq.
  await appendFile(file, `${JSON.stringify(turns(1, 2)[0])}\n`);
  await assert.rejects(writer.append(turns(1, 2)), SessionOwnershipLostError);
  assert.deepEqual(await storedTurns(harness.ctx, "s"), [1, 2, 3]);
  // Cuts the earlier text at its last brace, which spoils the second event. One whole event is
  // left where both handles have seen two.
  await writeFile(file, whole.slice(0, whole.lastIndexOf("{")));
  for (const handle of [reader, writer]) {
    await assert.rejects(handle.read(0), /stored log shrank below a previously observed prefix \(1 < 2\)/);
  }
  await writer.close();
});

test("a damaged log is refused with its place, and doesn't keep others from being listed", async () => {
  await using harness = await startHarness();
  const { ctx, root } = harness;
  const sound = await ctx.sessionPersistence.create(headerOf("sound"));
  await sound.append(turns(1));
  await sound.close();
  const text = await readFile(logFileOf(root, "sound"), "utf8");
  const [header = "", row = ""] = text.split("\n");
  const newer = `${header.replace('"version":4', '"version":5')}\n`;
  // The faults go from the outside in: no content, no JSON, a header that is incomplete, a header
  // that doesn't fit its place, and then events. "other-id" holds the sound log unchanged under
  // another name; "moved" has the right id but a cwd that belongs to another project.
  const cases: [name: string, content: string, fault: RegExp][] = [
    ["empty", "", /^empty or header-less session log \(raw log: .*v4\.jsonl\)$/],
    ["no-json", "{]\n", /header line is not valid JSON/],
    ["no-object", "[]\n", /first line is not a JSON object/],
    ["no-version", '{"type":"session"}\n', /header version is not a non-negative safe integer/],
    ["no-header", '{"type":"session","version":4}\n', /first line is not a session header/],
    ["other-id", text, /requested id "other-id" does not match header id "sound"/],
    ["long-id", `${header.replace("sound", "x".repeat(300))}\n`, /does not match header id/],
    ["moved", `${header.replace("sound", "moved").replace("/work", "/play")}\n`, /header id "moved" and cwd identify/],
    ["newer", newer, /written by a newer harness — upgrade the harness to open it \(raw log: .*v4\.jsonl\)/],
    [
      "gap",
      `${header.replace("sound", "gap")}\n${row.replace('"seq":0', '"seq":1')}\n`,
      /stored log is corrupt: .*seq 1/,
    ],
    [
      "unfit",
      `${header.replace("sound", "unfit")}\n${row.replace('"turn":1', '"turn":0')}\n`,
      /failed validation: .*invalid data\.turn \(raw log: .*unfit.v4\.jsonl\)/,
    ],
  ];
  // Every directory is made beside the sound one, whose project directory exists already.
  for (const [name, content] of cases) {
    await mkdir(dirname(logFileOf(root, name)));
    await writeFile(logFileOf(root, name), content);
  }
  for (const [name, , fault] of cases) {
    await assert.rejects(ctx.sessionPersistence.open(SessionId(name), "read"), (error: Error) => {
      assert.match(error.message, fault);
      // A log from a newer harness isn't corrupt, so it alone is exempt from the error class.
      return name === "newer" || error instanceof SessionPersistenceCorruptionError;
    });
  }
  const listed = await ctx.sessionPersistence.list();
  // "gap" and "unfit" have good headers and fail only in their events, which a list doesn't check.
  // Those with a faulty or newer header are left out.
  assert.deepEqual(listed.map((session) => session.header.id).sort(), ["gap", "sound", "unfit"]);
});

test("a list shows what has changed since the last one", async () => {
  await using harness = await startHarness();
  const { sessionPersistence } = harness.ctx;
  for (const name of ["same", "longer", "renewed", "gone"]) {
    const handle = await sessionPersistence.create(headerOf(name));
    await handle.append(turns(1));
    await handle.close();
  }
  const directoryOf = (name: string): string => dirname(logFileOf(harness.root, name));
  const before = new Map((await sessionPersistence.list()).map((session) => [session.header.id, session]));

  const writer = await sessionPersistence.open(SessionId("longer"), "write");
  await writer.append(turns(1, 1));
  await writer.close();
  // A log of a newer format beside the v4 one. The session then drops out of the list instead of
  // being shown in its old state.
  await writeFile(join(directoryOf("renewed"), "v5.jsonl"), '{"type":"session","version":5}\n');
  await rm(directoryOf("gone"), { recursive: true });
  const after = new Map((await sessionPersistence.list()).map((session) => [session.header.id, session]));
  assert.deepEqual([...after.keys()].sort(), ["longer", "same"]);
  assert.deepEqual(after.get(SessionId("same")), before.get(SessionId("same")));
  // A list has to agree with a fresh stat, so a remembered entry may not outlive a change to its
  // file.
  assert.deepEqual(after.get(SessionId("longer")), await sessionPersistence.stat(SessionId("longer")));
  assert.notEqual(after.get(SessionId("longer"))?.revision, before.get(SessionId("longer"))?.revision);

  const store = sessionPersistence as JsonlSessionPersistence;
  assert.equal(await store.resolveCurrentLog(SessionId("same")), logFileOf(harness.root, "same"));
  assert.equal(await store.resolveCurrentLog(SessionId("gone")), undefined);
  // Refuses as well, although the older v4 log is still there to fall back on.
  await assert.rejects(store.resolveCurrentLog(SessionId("renewed")), /uses log format v5.*\(raw log: .*v5\.jsonl\)$/);
});

test("what the store can't work beside stops it, and is named", async () => {
  // Each file is set beside a sound log of the same session: one directly in the project
  // directory, one with the other compression, and one below a second project.
  const cases: [file: string, fault: RegExp][] = [
    ["--work-notes--/s.jsonl", /a layout that is no longer read/],
    ["--work-notes--/s/v4.jsonl.zstd", /isn't stored with compression "none"/],
    ["--elsewhere--/s/v4.jsonl", /duplicate JSONL session id "s" appears in multiple project directories/],
  ];
  for (const [file, fault] of cases) {
    await using harness = await startHarness();
    const { ctx, root } = harness;
    const handle = await ctx.sessionPersistence.create(headerOf("s"));
    await handle.flush();
    await handle.close();
    await mkdir(dirname(join(root, file)), { recursive: true });
    const log = await readFile(logFileOf(root, "s"), "utf8");
    // The copy gets a cwd that fits "--elsewhere--". Otherwise the third case could fail for a
    // header in the wrong place instead of a doubled id.
    await writeFile(join(root, file), log.replace("/work/notes", "/elsewhere"));
    await assert.rejects(ctx.sessionPersistence.stat(id), fault);
    await assert.rejects(ctx.sessionPersistence.list(), fault);
  }
  await using harness = await startHarness();
  const handle = await harness.ctx.sessionPersistence.create(headerOf("s"));
  await handle.flush();
  await handle.close();
  // Shares the root of the first harness. Disposal runs in reverse order, so this one ends before
  // the first removes the directory.
  await using other = await startHarness({ root: harness.root, compression: "zstd" });
  // Even a session with a new id is refused while the root holds logs of the other compression.
  await assert.rejects(other.ctx.sessionPersistence.create(headerOf("t")), /isn't stored with compression "zstd"/);
  assert.equal(existsSync(logFileOf(harness.root, "s")), true);
});
