/*
 * Exercises saving and sweeping on the real file system. Tests of the store mount it as a plugin
 * in a context, while most tests of the sweep call its functions directly, to choose the base
 * directory and the cut-off themselves. Files are made old by setting their times back after a
 * normal save, so their directories and names are those that the store itself would give.
 */
import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { chmod, chown, mkdir, mkdtemp, readdir, readFile, realpath, rm, stat, symlink, utimes } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, dirname, join } from "node:path";
import { type TestContext, test } from "node:test";
import { SessionId } from "@quorvane-ai/kiv-brand";
import { sleep } from "@quorvane-ai/kiv-util-values";
import { Context } from "@quorvane-ai/trellon";
import { LocalSpillStore } from "../src/index.ts";
import { saveTextFile } from "../src/spill-file.ts";
import { gatherSweepRoots, sweepRoot } from "../src/sweep.ts";

const DAY_MS = 86_400_000;

async function scratch(t: TestContext): Promise<string> {
  const directory = await realpath(await mkdtemp(join(tmpdir(), "spill-test-")));
  t.after(() => rm(directory, { recursive: true }));
  return directory;
}

/**
 * The sweep judges age by the modification time, so that is what is set back. Calls with the same
 * root and session id share one directory, and each adds a file to it.
 */
async function savedDaysAgo(days: number, root: string, sessionId: string): Promise<string> {
  const { path } = await saveTextFile({ root, sessionId, suggestedName: "a.txt", content: "text" });
  const time = new Date(Date.now() - days * DAY_MS);
  await utimes(path, time, time);
  return path;
}

/**
 * Without a root the store uses its default one, and its first sweep scans the machine's real
 * temporary directory. The session id would lead out of the root if it were used as a path. The
 * text has 2 characters but 1 + 3 = 4 bytes, so a count of characters would be noticed.
 */
async function mount(t: TestContext, root?: string) {
  const ctx = new Context();
  t.after(() => ctx.fiber.dispose());
  await ctx.plugin(LocalSpillStore, { root });
  const sessionId = SessionId("../s");
  const source = { kind: "session-reference", sessionId, label: "other" } as const;
  return (suggestedName: string) =>
    ctx.spillStore.saveText({ owner: { sessionId }, source, suggestedName, content: "a中" });
}

test("whatever its name, a text gets a private file of its own in the session's directory", async (t) => {
  const root = join(await scratch(t), "not", "there");
  const save = await mount(t, root);
  // Two equal names, two that climb with either separator, an empty one, and one of 300 × 3 = 900
  // bytes, far above what a file name may have. The saves run at once, so they also compete to
  // make the directories.
  const saved = await Promise.all(["a.txt", "a.txt", "../../up", "..\\up", "", "名".repeat(300)].map(save));
  const [directory = "", ...others] = await readdir(root);
  assert.deepEqual([others, (await readdir(join(root, directory))).length], [[], saved.length]);
  assert.equal((await stat(join(root, directory))).mode & 0o777, 0o700);
  assert.match(basename(saved[0]?.locator ?? ""), /^[0-9a-f]{12}-a\.txt$/);
  for (const { locator, path, bytes } of saved) {
    assert.deepEqual(
      [path, bytes, await readFile(locator, "utf8"), (await stat(locator)).mode & 0o777],
      [locator, 4, "a中", 0o600],
    );
  }
});

test("the default root is private, and gets a new name once it is gone", async (t) => {
  const save = await mount(t);
  const roots = new Set<string>();
  for (const name of ["a", "b"]) {
    // A locator is root, session directory and file name, so the root is two levels up.
    const root = dirname(dirname((await save(name)).locator));
    assert.match(basename(root), /^kiv-spill-/);
    assert.equal((await stat(root)).mode & 0o777, 0o700);
    // Does what another process's sweep could do. The next save must notice that the known root is
    // gone.
    await rm(root, { recursive: true });
    roots.add(root);
  }
  assert.equal(roots.size, 2);
});

test("a store that starts sweeps what is older than 30 days", { timeout: 60_000 }, async (t) => {
  const root = await scratch(t);
  // One day on either side of the default of 30. The two session ids give two directories, so the
  // old one can become empty.
  const [old, recent] = [await savedDaysAgo(31, root, "old"), await savedDaysAgo(29, root, "recent")];
  await mount(t, root);
  // Waits for the directory and not for the file, because the sweep removes it last.
  while (existsSync(dirname(old))) await sleep(10, t.signal);
  assert.ok(existsSync(recent));
});

test("a sweep prunes the user's own roots, and is led nowhere else", async (t) => {
  const base = await scratch(t);
  const at = (name: string): string => join(base, name);
  // The part after `kiv-spill-` has six letters here and below, or the scan would pass the
  // directory over. This root is found by the scan and also given as the active one. The active
  // entry must win, so that the root stays even when empty.
  const active = at("kiv-spill-active");
  await savedDaysAgo(2, active, "s");
  await savedDaysAgo(2, at("kiv-spill-former"), "s");
  const foreign = await savedDaysAgo(2, at("elsewhere"), "s");
  const inShared = await savedDaysAgo(2, at("kiv-spill-shared"), "s");
  await chmod(at("kiv-spill-shared"), 0o777);
  await symlink(at("elsewhere"), at("kiv-spill-linked"));
  await mkdir(at("kiv-spill-inside"), { mode: 0o700 });
  // The link bears a valid session name inside a root that is accepted, so only the look at the
  // directory itself keeps the sweep from following it.
  await symlink(dirname(foreign), join(at("kiv-spill-inside"), basename(dirname(foreign))));
  // A sweep unlinks only plain files. The old file beside this directory goes, but the session
  // directory isn't empty and stays.
  const nested = join(dirname(await savedDaysAgo(2, at("kiv-spill-nested"), "s")), "directory");
  await mkdir(nested);

  for (const root of await gatherSweepRoots(active, assert.fail, base)) {
    await sweepRoot(root, Date.now() - DAY_MS, assert.fail, t.signal);
  }
  assert.deepEqual([await readdir(active), await readdir(dirname(nested))], [[], ["directory"]]);
  assert.deepEqual([at("kiv-spill-former"), foreign, inShared].map(existsSync), [false, true, true]);
  // The link has outlived the sweep, and a save for the same session meets it. That error isn't
  // ENOENT, so it is thrown without another attempt.
  await assert.rejects(savedDaysAgo(0, at("kiv-spill-inside"), "s"), /is a symbolic link/);
});

test(
  "a sweep leaves other users' directories alone",
  { skip: process.geteuid?.() !== 0 && "needs root" },
  async (t) => {
    const base = await scratch(t);
    const [active, found] = [join(base, "active"), join(base, "kiv-spill-theirs")];
    const [inActive, inFound] = [await savedDaysAgo(2, active, "s"), await savedDaysAgo(2, found, "s")];
    // One case is a session directory inside the active root, the other a whole default root.
    // Root's rights would allow removing both, so only the comparison of owners spares them.
    for (const directory of [dirname(inActive), found]) await chown(directory, 1234, 1234);
    for (const root of await gatherSweepRoots(active, assert.fail, base)) {
      await sweepRoot(root, Date.now(), assert.fail, t.signal);
    }
    assert.deepEqual([inActive, inFound].map(existsSync), [true, true]);
  },
);

test("a sweep that is called off ends in the middle of a directory", async (t) => {
  const root = await scratch(t);
  const files = await Promise.all([1, 2, 3].map(() => savedDaysAgo(2, root, "s")));
  // Turns true as soon as one file is missing. The sweep asks before each entry, so it removes the
  // first, stops before the second and leaves 3 - 1 = 2.
  const afterFirstFile = {
    get aborted() {
      return !files.every(existsSync);
    },
  } as AbortSignal;
  await sweepRoot({ path: root, pruneWhenEmpty: false }, Date.now(), assert.fail, afterFirstFile);
  assert.equal(files.filter(existsSync).length, 2);
});

test("roots in a directory that others can write to count only if it is sticky", async (t) => {
  const base = await scratch(t);
  await mkdir(join(base, "kiv-spill-former"), { mode: 0o700 });
  for (const [mode, found] of [
    [0o1777, 1],
    [0o777, 0],
  ] as const) {
    // The root itself stays private in both rounds, and only its parent changes. With the sticky
    // bit, nobody else can rename an entry that belongs to this user.
    await chmod(base, mode);
    assert.equal((await gatherSweepRoots(undefined, assert.fail, base)).length, found);
  }
});

test("a base that can't be listed costs a warning, even one that fails itself", async (t) => {
  const root = await scratch(t);
  const warn = t.mock.fn((message: string) => assert.fail(message));
  // The base is a file, so listing it fails. The warning function throws as well, and the active
  // root must still be returned.
  const roots = await gatherSweepRoots(root, warn, await savedDaysAgo(0, root, "s"));
  assert.deepEqual(roots, [{ path: root, pruneWhenEmpty: false }]);
  assert.match(warn.mock.calls[0]?.arguments[0] ?? "", /^spill-local: failed to scan .* for default roots: ENOTDIR/);
});
