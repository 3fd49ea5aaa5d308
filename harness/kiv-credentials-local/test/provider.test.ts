/*
 * Runs the provider against real files in scratch directories and checks values, events, log lines
 * and the text that ends up on disk. Providers come from `mount`, and the file is changed either
 * through them or behind their back with `write`. The tests go from the order of sources and edits
 * by several processes to broken and linked files, watching, records, the end of the service,
 * failures at start and the move from the flat layout.
 */
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdir, readFile, stat, symlink } from "node:fs/promises";
import { dirname, join } from "node:path";
import { test, type TestContext } from "node:test";
import { type CredentialRecord, credentialKey, credentialRef } from "@quorvane-ai/kiv-credentials";
import { writeFileAtomic } from "@quorvane-ai/kiv-util-fs";
import { mount, scratchFile } from "./mount.ts";

const KEY = credentialRef("QUORVANE_API_KEY");
const GRANT = credentialKey("account", "main");

/** In one step, as who follows the file might read it at any moment. */
const write = (file: string, text: string, mode = 0o600): Promise<void> =>
  writeFileAtomic(file, text, { mode, dirMode: 0o700 });

/**
 * The mask drops the bits for the file type, so a regular file of mode 0o100600 gives "600".
 */
const modeOf = async (path: string): Promise<string> => ((await stat(path)).mode & 0o777).toString(8);

test("the file beats the environment, and only its owner can read it", async (t) => {
  const file = await scratchFile(t);
  // `KEY` is in both layers and the first must win, while `OTHER` is found only in the second.
  // `EMPTY` is set but has no text, which must count as not configured.
  const layers = [
    { source: "process" as const, values: { [KEY]: "from-env", EMPTY: "" } },
    { source: "project-env" as const, path: "/p/.env", values: { [KEY]: "unseen", OTHER: "from-project" } },
  ];
  const { credentials, announced } = await mount(t, file, { layers });
  assert.deepEqual(await credentials.describe(KEY), { configured: true, source: "env", writable: true });
  assert.deepEqual(await credentials.resolve(credentialRef("OTHER")), { value: "from-project", source: "project-env" });
  assert.deepEqual(await credentials.describe(credentialRef("EMPTY")), { configured: false, writable: true });

  // Nothing is stored yet, so this must neither create the file nor announce anything.
  await credentials.unset(KEY);
  await assert.rejects(stat(file), { code: "ENOENT" });
  await credentials.set(KEY, "sk-0123456789abcdefghij");
  assert.deepEqual(await credentials.resolve(KEY), { value: "sk-0123456789abcdefghij", source: "file" });
  // `sk-`, 5 characters after it and 4 at the end are shown, which leaves 11 of the 23 hidden.
  assert.equal((await credentials.describe(KEY)).masked, "sk-01234•••••••••••ghij");
  // The folder was missing until `set` wrote the file, so its mode comes from that write too.
  assert.deepEqual([await modeOf(file), await modeOf(dirname(file))], ["600", "700"]);
  await credentials.unset(KEY);
  assert.equal((await credentials.resolve(KEY))?.source, "env");
  // One for the `set` and one for the second `unset`. The store remembers the text it wrote, so
  // reading it again announces nothing more.
  assert.deepEqual(announced, [KEY, KEY]);
  await assert.rejects(credentials.set(KEY, ""), /is empty; unset it instead/);
});

test("two processes that edit at once lose nothing, nor do comments", async (t) => {
  const file = await scratchFile(t);
  await write(file, "# mine\nversion: 1\nrefs:\n  # the first\n  FIRST: one # since May\n");
  const writer = join(import.meta.dirname, "fixtures", "writer.ts");
  // Separate processes share no queue, so only the file's lock puts their edits in order.
  const exits = ["A", "B"].map((prefix) =>
    once(spawn(process.execPath, [writer, file, prefix, "50"], { stdio: "inherit" }), "exit"),
  );
  // `exit` passes a code and a signal; 0 and null mean that the process ended normally.
  assert.deepEqual(await Promise.all(exits), [
    [0, null],
    [0, null],
  ]);
  const text = await readFile(file, "utf8");
  // Each of the two writers is given 50, so 100 lines must be there. An edit based on an outdated
  // text would have dropped some.
  assert.equal(text.match(/^ {2}[AB]_\d+: secret \d+$/gm)?.length, 100);
  assert.ok(text.startsWith("# mine\nversion: 1\nrefs:\n  # the first\n  FIRST: one # since May\n"));
  assert.equal(await modeOf(file), "600");
});

test("an edit keeps its hands off a file that was broken by hand", async (t) => {
  const file = await scratchFile(t);
  const { credentials } = await mount(t, file);
  await credentials.set(KEY, "good");
  const broken = "version: 1\nrefs:\n  A: 'sk-secret\n";
  await write(file, broken);
  // The position may be told, but not the text around it, which holds the secret.
  await assert.rejects(credentials.set(KEY, "next"), (error: Error) => {
    assert.match(error.message, /^credentials-local: invalid document at .*\(line 4, column 1\)$/);
    return !error.message.includes("sk-secret");
  });
  // The edit fails while the file is read again, before its plan runs, so neither the file nor the
  // document in memory changes.
  assert.equal(await readFile(file, "utf8"), broken);
  assert.equal((await credentials.resolve(KEY))?.value, "good");
});

test("an edit never changes a second entry that has the same value by reference", async (t) => {
  const file = await scratchFile(t);
  const text = "version: 1\nrefs:\n  QUORVANE_API_KEY: &key x\n  OTHER: *key\n";
  await write(file, text);
  const { credentials } = await mount(t, file);
  // Setting the anchored value would make `OTHER` read "y" as well. The store parses the new text,
  // compares it with the document it wanted and refuses before writing.
  await assert.rejects(credentials.set(KEY, "y"), /can't be changed alone/);
  // Without the anchor `*key` would lead nowhere, so here the text can't even be put together.
  await assert.rejects(credentials.unset(KEY), /can't be changed alone/);
  assert.equal(await readFile(file, "utf8"), text);
});

test("a linked file stays a link", async (t) => {
  const link = await scratchFile(t);
  // Two levels up is the scratch directory itself, so the target is removed with it when the test
  // ends.
  const target = join(dirname(dirname(link)), "synced.yml");
  await write(target, "version: 1\n");
  await mkdir(dirname(link));
  await symlink(target, link);
  const { credentials } = await mount(t, link);
  await credentials.set(KEY, "x");
  // Had the write replaced the link, the target would still hold only its version line.
  assert.equal(await readFile(target, "utf8"), "version: 1\nrefs:\n  QUORVANE_API_KEY: x\n");
});

test("what others write becomes known, and what can't be read changes nothing", async (t) => {
  const file = await scratchFile(t);
  const { credentials, root, log } = await mount(t, file, { watch: true });
  const changed = (): Promise<void> => new Promise((resolve) => void root.once("credentials/changed", () => resolve()));
  // Listening starts before the write, or the event could pass before anyone waits for it.
  let change = changed();
  await write(file, "version: 1\nrefs: { QUORVANE_API_KEY: first }\nextra: 1\n");
  await change;
  assert.equal((await credentials.resolve(KEY))?.value, "first");
  assert.match(log.join("\n"), /has the member .*extra/);

  // Valid YAML, but a string and not a mapping.
  await write(file, "nonsense");
  // A refused change raises no event, so the log is polled. `setImmediate` lets the event loop
  // turn between looks; a loop without it would keep the watcher from ever running.
  while (!log.some((line) => line.includes("stay as they were"))) await new Promise(setImmediate);
  assert.equal((await credentials.resolve(KEY))?.value, "first");
  change = changed();
  // The edit comes from a second provider, so the watching one can learn of it only through the
  // file. The file must be made valid first, as mounting fails on "nonsense".
  await (await mount(t, await replaced(file))).credentials.set(KEY, "second");
  await change;
  assert.equal((await credentials.resolve(KEY))?.value, "second");
});

async function replaced(file: string): Promise<string> {
  // The reference keeps the value that the watching provider already has, so this write announces
  // no change and the test goes on waiting for "second".
  await write(file, "version: 1\nrefs: { QUORVANE_API_KEY: first }\n");
  return file;
}

test("records are stored as they are, and made only once", async (t) => {
  const file = await scratchFile(t);
  // Each provider has a store and a queue of its own, so only the lock and the fresh reading under
  // it keep them apart.
  const [one, other] = [await mount(t, file), await mount(t, file)];
  const shared = { token: "t: #1", expires: 12.5 };
  // `shared` occurs twice but not within itself, so it isn't cyclic. The strings "12" and "null"
  // must not come back as a number and a null, nor may `: #` in the token be taken for YAML
  // syntax.
  const grant: CredentialRecord = { kind: "grant", payload: { a: shared, b: [shared, null, true, "12", "null"] } };
  const create =
    (record: CredentialRecord) =>
    async (current: CredentialRecord | undefined): Promise<CredentialRecord | undefined> =>
      current === undefined ? record : undefined;
  // Whichever gets the lock second finds the record there, makes none and returns the one it
  // found. So the results are equal, no matter who wins.
  const results = await Promise.all([
    one.credentials.modifyRecord(GRANT, create(grant)),
    other.credentials.modifyRecord(GRANT, create({ kind: "grant", payload: "late" })),
  ]);
  assert.deepEqual(results[0], results[1]);
  const keys = credentialKey("shop", "k");
  await other.credentials.modifyRecord(keys, async () => ({ kind: "api-key", env: { SHOP_KEY: "s" } }));
  // A fresh provider has nothing in memory, so what it returns was read from disk.
  const { credentials } = await mount(t, file);
  assert.deepEqual(await credentials.readRecord(GRANT), results[0]);
  assert.deepEqual(await credentials.listRecords(), [
    { key: GRANT, kind: "grant" },
    { key: keys, kind: "api-key" },
  ]);
  await credentials.deleteRecord(GRANT);
  assert.deepEqual(await credentials.describeRecord(GRANT), { configured: false, writable: true });
});

test("what a person writes while a record is being made stays", async (t) => {
  const file = await scratchFile(t);
  const { credentials } = await mount(t, file);
  await credentials.modifyRecord(GRANT, async () => {
    // Written while the store holds the lock, as an editor would that knows nothing of it. The
    // store reads the file once more after the plan, so the record is added to this text.
    await write(file, "version: 1\nrefs:\n  QUORVANE_API_KEY: by hand\n");
    return { kind: "grant", payload: "token" };
  });
  assert.equal((await credentials.resolve(KEY))?.value, "by hand");
  assert.match(await readFile(file, "utf8"), /QUORVANE_API_KEY: by hand\nrecords:\n {2}account\/main:/);
});

test("records that could not be read back are refused before anything is written", async (t) => {
  const file = await scratchFile(t);
  const { credentials } = await mount(t, file);
  const cyclic: Record<string, unknown> = {};
  cyclic.self = cyclic;
  const cases: [unknown, RegExp][] = [
    [{ kind: "grant", payload: cyclic }, /record "account\/main" payload is cyclic/],
    [{ kind: "grant", payload: [Infinity] }, /payload holds a non-finite number/],
    [{ kind: "grant", payload: { at: new Date() } }, /payload holds a value JSON cannot represent/],
    [{ kind: "api-key", key: "" }, /has an empty key; omit the field instead/],
    [{ kind: "api-key", env: { A: "" } }, /record "account\/main" env "A" must be a non-empty string/],
  ];
  for (const [record, message] of cases) {
    // The cast lets values through that the type forbids; the check inside `modifyRecord` has to
    // catch them.
    await assert.rejects(
      credentials.modifyRecord(GRANT, async () => record as CredentialRecord),
      message,
    );
  }
  // No case may have left a file behind, not even one with only a version.
  await assert.rejects(stat(file), { code: "ENOENT" });
});

test("an edit that still waits when the provider ends is refused", async (t) => {
  const file = await scratchFile(t);
  const { credentials, root } = await mount(t, file);
  // Not awaited, so the second edit queues behind this one and both are pending when the provider
  // is disposed of.
  const first = credentials.set(KEY, "1");
  const second = assert.rejects(credentials.set(KEY, "2"), /was disposed before the queued "QUORVANE_API_KEY" set ran/);
  // The first edit is under way and completes. The second finds the store closed when its turn
  // comes.
  await Promise.all([root.fiber.dispose(), first, second]);
  assert.match(await readFile(file, "utf8"), /QUORVANE_API_KEY: "?1"?\n/);
  // A call after the end is refused before it is queued, hence the different message.
  await assert.rejects(credentials.unset(KEY), /is disposed: cannot unset/);
});

/**
 * Gives the message with which mounting fails, or an empty string if it succeeds, so one table can
 * hold both outcomes. The path differs from run to run and is replaced by FILE.
 */
async function startFailure(t: TestContext, text: string, mode?: number): Promise<string> {
  const file = await scratchFile(t);
  await write(file, text, mode);
  return mount(t, file).then(
    () => "",
    (error: Error) => error.message.replaceAll(file, "FILE"),
  );
}

test("a file that can't be trusted keeps the service from starting", async (t) => {
  // This message appears only where the automatic move declines a flat file: once because of the
  // `---` line, once because a value is empty.
  const flat = "credentials-local: FILE uses the pre-release flat layout. Add `version: 1` and nest the existing";
  // The messages for invalid YAML stop short of what the library quotes from the text, as with
  // `\Usecret`.
  const cases: [string, string, number?][] = [
    ["version: 1\n", ""],
    ["", ""],
    ["{}", ""],
    ["version: 1\nrefs:\n", ""],
    [
      "version: 1",
      'credentials-local: FILE is readable beyond its owner (mode 644); run "chmod 600 FILE" before starting again',
      0o644,
    ],
    ['version: "1"', 'credentials-local: FILE declares version "1"; this build reads version 1'],
    ["version: 2", "credentials-local: FILE declares version 2; this build reads version 1"],
    ["- a", "credentials-local: FILE must be a mapping"],
    ["version: 1\nrefs: [a]", "credentials-local: refs in FILE must be a mapping"],
    ["---\nA: x\nB: y\n", `${flat} 2 entries under \`refs:\`. No values need to change.`],
    ['A: ""\n', `${flat} 1 entry under \`refs:\`. No values need to change.`],
    ["version: 1\nrefs: { A: 12 }", 'credentials-local: the value for "A" in FILE must be a string'],
    ['version: 1\nrefs: { A: "" }', 'credentials-local: the value for "A" in FILE is empty; remove the key instead'],
    [
      "version: 1\nrefs: { A: x, A: y }",
      "credentials-local: invalid document at FILE: Map keys must be unique (line 2, column 15)",
    ],
    [
      'version: 1\nrefs: { A: "\\Usecret" }',
      "credentials-local: invalid document at FILE: Invalid escape sequence (line 2, column 13)",
    ],
    [
      "version: 1\nrecords: { secret: {} }",
      'credentials-local: a key under records in FILE isn\'t a scope, "/" and an id',
    ],
    ["version: 1\nrecords: { a/b: { kind: grant } }", 'credentials-local: record "a/b" in FILE has no payload'],
    ["version: 1\nrecords: { a/b: { kind: x } }", 'credentials-local: record "a/b" in FILE has unknown kind "x"'],
  ];
  // The text is passed as the assertion's message, to show which case failed.
  for (const [text, message, mode] of cases) assert.equal(await startFailure(t, text, mode), message, text);
});

test("a file from before there were sections is brought into today's layout", async (t) => {
  const file = await scratchFile(t);
  // Has a byte order mark, an empty line and no newline at the end, each of which the move treats
  // specially.
  await write(file, "\uFEFF# keys\nA: x # a\n\nB: 'y'");
  const { credentials, log } = await mount(t, file);
  // Lines move right by two spaces, the empty one stays empty, the mark is gone and a final
  // newline is added.
  assert.equal(await readFile(file, "utf8"), "version: 1\nrefs:\n  # keys\n  A: x # a\n\n  B: 'y'\n");
  assert.equal((await credentials.resolve(credentialRef("B")))?.value, "y");
  // The whole log is compared, so a warning on the way would fail the test as well.
  assert.deepEqual(log, [`credentials-local: migrated ${file} to the version 1 layout; values are unchanged`]);
});
