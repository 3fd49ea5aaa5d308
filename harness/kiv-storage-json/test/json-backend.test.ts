/*
 * Runs the JSON backend on real files in a scratch directory, partly with both layouts. Tests
 * write through one opened unit and then open another on the same root, so that memory and disk
 * are compared. Failed writes are provoked by replacing `sync` on the prototype that file handles
 * share, which stays in force until the mocks are restored; a test with two phases therefore
 * restores them in between.
 */
import assert from "node:assert/strict";
import { existsSync, fstatSync } from "node:fs";
import {
  type FileHandle,
  mkdir,
  mkdtemp,
  open as openFile,
  readdir,
  readFile,
  rm,
  stat,
  writeFile,
} from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test, type TestContext } from "node:test";
import { Storage, type UnitDescriptor } from "@quorvane-ai/kiv-storage";
import * as storageDomain from "@quorvane-ai/kiv-storage-domain";
import { Schema } from "@quorvane-ai/plaxen";
import { Context } from "@quorvane-ai/trellon";
import * as plugin from "../src/index.ts";
import { JsonStorageBackend } from "../src/index.ts";

const unit: UnitDescriptor = {
  name: "places",
  version: 2,
  tables: ["rooms"],
  hasGlobal: true,
  compatibleVersions: [1],
};
/**
 * Same name as `unit`, so under one root this layout finds the other's `places.json` beside its
 * own `places` directory.
 */
const perRecord: UnitDescriptor = { ...unit, layout: "per-record" };
const put = (key: string, record: string) => ({ kind: "put", table: "rooms", key, record }) as const;

async function scratch(t: TestContext): Promise<string> {
  const directory = await mkdtemp(join(tmpdir(), "kiv-storage-"));
  t.after(() => rm(directory, { recursive: true, force: true }));
  return directory;
}

async function open(root: string, descriptor = unit) {
  const opened = await new JsonStorageBackend(root).open(descriptor);
  return Object.assign(opened, { all: () => Object.fromEntries(opened.records("rooms")) });
}

/** Has the syncs fail that the test picks. */
async function failSyncs(t: TestContext, isDue: (isDirectory: boolean) => boolean): Promise<void> {
  // The handle is opened just to reach the prototype, and is closed when this function returns.
  // The mock outlives it and affects handles opened later.
  await using probe = await openFile(import.meta.filename);
  const prototype = Object.getPrototypeOf(probe) as FileHandle;
  const sync = Reflect.get(prototype, "sync");
  t.mock.method(prototype, "sync", function (this: FileHandle) {
    // Telling directories from files lets a test fail either the sync of the contents, before the
    // file is replaced, or that of the directory, afterwards.
    return isDue(fstatSync(this.fd).isDirectory()) ? Promise.reject(new Error("no sync")) : sync.call(this);
  });
}

function legacy(members: object = {}): string {
  // The key "../c" can't be a file name, so a carry-over has to leave it behind.
  const rooms = { a: "A", b: "B", "../c": "C" };
  return JSON.stringify({
    unit: { name: "places", version: 1 },
    global: "g",
    tables: { rooms, halls: {} },
    ...members,
  });
}

for (const descriptor of [unit, perRecord]) {
  test(`a unit (${descriptor.layout ?? "single"}) comes back as it was written, from private files`, async (t) => {
    const root = join(await scratch(t), "storage");
    const first = await open(root, descriptor);
    assert.deepEqual([first.global, first.all()], [null, {}]);
    // No record was written yet, so in the per-record layout the table has no directory, and the
    // delete must tolerate that.
    await first.write([{ kind: "delete", table: "rooms", key: "never-there" }]);
    await assert.rejects(first.write([{ ...put("a", "1"), table: "../halls" }]), /has no table/);
    await first.write([put("a", "1"), put("b", "2"), { kind: "global", value: { x: 1 } }]);
    await first.write([{ kind: "delete", table: "rooms", key: "a" }, put("c", "3")]);
    const second = await open(root, descriptor);
    // `first` answers from memory, `second` from what it read off the disk; both must agree.
    for (const opened of [first, second])
      assert.deepEqual([opened.global, opened.all()], [{ x: 1 }, { b: "2", c: "3" }]);
    for (const entry of await readdir(root, { recursive: true, withFileTypes: true })) {
      if (entry.name.endsWith(".lock")) continue;
      const { mode } = await stat(join(entry.parentPath, entry.name));
      assert.equal((mode & 0o777).toString(8), entry.isDirectory() ? "700" : "600", entry.name);
    }
  });

  test(`a failed write (${descriptor.layout ?? "single"}) has changed nothing, or says that it may have`, async (t) => {
    const root = await scratch(t);
    const opened = await open(root, descriptor);
    await opened.write([put("a", "1")]);
    await failSyncs(t, (isDirectory) => !isDirectory);
    // The new text never got into place, so the original error comes through without the code
    // "unknown-state".
    await assert.rejects(opened.write([put("a", "2")]), { message: "no sync" });
    assert.deepEqual([opened.all(), (await open(root, descriptor)).all()], [{ a: "1" }, { a: "1" }]);
    assert.doesNotMatch((await readdir(root, { recursive: true })).join(), /\.tmp/);
    t.mock.restoreAll();
    await failSyncs(t, (isDirectory) => isDirectory);
    // Here the new text is already in place when the directory's sync fails. `writeAtomic` reads
    // it back, finds it equal and reports "unknown-state".
    await assert.rejects(opened.write([put("a", "3")]), { code: "unknown-state" });
    await assert.rejects(opened.write([{ kind: "delete", table: "rooms", key: "a" }]), { code: "unknown-state" });
  });
}

test("two processes that have a unit open keep each other's records", async (t) => {
  const root = await scratch(t);
  // Both open before there is a file. When `other` writes, the text on disk differs from the one
  // it knows, so it has to start from the file and not from its own empty state.
  const [one, other] = [await open(root), await open(root)];
  await one.write([put("a", "1")]);
  // The lock makes the two take turns in either order. Whoever comes second finds a text it
  // doesn't know and reads it before adding its record.
  await Promise.all([other.write([put("b", "2")]), one.write([put("c", "3")])]);
  assert.deepEqual((await open(root)).all(), { a: "1", b: "2", c: "3" });
});

test("a file that isn't the unit's is refused and stays", async (t) => {
  const root = await scratch(t);
  const path = join(root, "places.json");
  const cases: [string, RegExp][] = [
    ["{", /isn't JSON; repair the file or move it away/],
    [legacy({ unit: { name: "other", version: 1 } }), /holds the unit "other"/],
    [legacy({ unit: { name: "places", version: 3 } }), /has version 3, which this harness can't read/],
    [legacy({ tables: null }), /has no tables/],
  ];
  // Opened while the file is absent, so its write meets a text that it has never read.
  const early = await open(root);
  for (const [text, message] of cases) {
    await writeFile(path, text);
    await assert.rejects(open(root), { code: "malformed-medium", message });
    // The store parses the foreign text before it writes, and the refusal leaves the file
    // untouched.
    await assert.rejects(early.write([put("a", "1")]), { code: "malformed-medium" });
    assert.equal(await readFile(path, "utf8"), text);
    // The per-record layout ignores a single file that it can't use and starts out empty.
    assert.deepEqual((await open(root, perRecord)).all(), {});
  }
  await assert.rejects(open(root, { ...unit, name: "../x" }), { message: "invalid unit name '../x'" });
  await assert.rejects(open(root, { ...unit, tables: ["A"] }), { message: "invalid table name 'A' in unit 'places'" });
});

test("records of a single file get files of their own, also after a carry-over that broke off", async (t) => {
  const root = await scratch(t);
  const file = join(root, "places.json");
  await writeFile(file, legacy());
  await mkdir(join(root, "places"));
  // A stray file is neither a table nor the global value, so the directory still counts as having
  // no data and the carry-over starts.
  await writeFile(join(root, "places", "notes.txt"), "mine");
  // Syncs work until `a.json` is in place. The carry-over then breaks off before "b", with its
  // mark left behind.
  await failSyncs(t, () => existsSync(join(root, "places", "rooms", "a.json")));
  await assert.rejects(open(root, perRecord));
  assert.deepEqual(await readdir(join(root, "places", "rooms")), ["a.json"]);
  t.mock.restoreAll();
  // The mark makes this opening go on: "a" is there already and is skipped, "b" is added.
  const first = await open(root, perRecord);
  assert.deepEqual([first.global, first.all()], [null, { a: "A", b: "B" }]);
  // The file carries the descriptor's version 2, though the single file was stamped 1.
  assert.deepEqual(JSON.parse(await readFile(join(root, "places", "rooms", "a.json"), "utf8")), {
    version: 2,
    record: "A",
  });

  // The old file still holds "b". It must not come back, because without the mark the record files
  // count as whole.
  await first.write([{ kind: "delete", table: "rooms", key: "b" }]);
  assert.deepEqual((await open(root, perRecord)).all(), { a: "A" });
  assert.deepEqual((await readdir(join(root, "places"))).toSorted(), ["notes.txt", "rooms"]);
  assert.equal(await readFile(file, "utf8"), legacy());
});

test("a record file that can't be read counts as absent", async (t) => {
  const root = await scratch(t);
  const rooms = join(root, "places", "rooms");
  await mkdir(join(rooms, "directory.json"), { recursive: true });
  // A plain file where a table's directory would be is passed over instead of being listed.
  await writeFile(join(root, "places", "halls"), "no table");
  const record = (version: unknown): string => JSON.stringify({ version, record: "kept" });
  // Just `old.json` counts: 1 is a compatible version and 3 isn't, "{" doesn't parse, "a b" has a
  // space that keys can't have, and `notes` lacks the ending.
  const files = {
    "old.json": record(1),
    "new.json": record(3),
    "text.json": "{",
    "a b.json": record(2),
    notes: record(2),
  };
  for (const [name, text] of Object.entries(files)) await writeFile(join(rooms, name), text);
  const opened = await open(root, { ...perRecord, tables: ["rooms", "halls"] });
  assert.deepEqual(opened.all(), { old: "kept" });
  // Keys are checked before the first change is stored, so the valid "a" isn't written either.
  await assert.rejects(opened.write([put("a", "1"), put("../b", "2")]), { code: "malformed-medium" });
  await assert.rejects(opened.write([{ kind: "delete", table: "rooms", key: "../../x" }]), {
    code: "malformed-medium",
  });
  assert.deepEqual(opened.all(), { old: "kept" });
});

test("domains are kept in JSON files for as long as the plugin is there", async (t) => {
  const root = await scratch(t);
  const ctx = new Context();
  t.after(() => ctx.fiber.dispose());
  await ctx.plugin(Storage);
  await ctx.plugin(storageDomain, { backend: "json" });
  const mounted = ctx.plugin(plugin, { root });
  await mounted;
  const domain = await ctx.storageDomain.open({
    name: "places",
    version: 1,
    tables: { rooms: Schema.string().required() },
  });
  // Deliberately not awaited: the plugin is disposed while the write is under way, and the record
  // must still reach the file.
  const writing = domain.table("rooms").put("a", "1");
  await Promise.all([writing, mounted.dispose()]);
  assert.equal(ctx.get("storageDomain"), undefined);
  assert.deepEqual(JSON.parse(await readFile(join(root, "places.json"), "utf8")), {
    unit: { name: "places", version: 1 },
    global: null,
    tables: { rooms: { a: "1" } },
  });
});
