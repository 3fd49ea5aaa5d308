/*
 * Tests how paths turn into targets, entries and display paths, with real symbolic links in a
 * workspace. The recurring rule is that a parent segment applies to where a link leads, not to the
 * written path, and that this also holds for paths to what doesn't exist yet.
 */
import assert from "node:assert/strict";
import { mkdirSync, rmdirSync, symlinkSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { test } from "node:test";
import { localDisplayPath } from "@quorvane-ai/kiv-fs-local";
import { realTarget } from "../src/real-target.ts";
import { openWorkspace } from "./workspace.ts";

test("a target is where the system gets to by the path, whether or not there is a file", async (t) => {
  const { fs, at, target, directory } = await openWorkspace(t);
  mkdirSync(at("real/deep"), { recursive: true });
  writeFileSync(at("real/file"), "");
  symlinkSync("real/deep", at("link"));
  symlinkSync("real/new", at("dangling"));
  // The system reports this link as missing, so realTarget follows it by hand: `missing/..` leads
  // back to the workspace and `circle` to the same link, until the limit of 40 ends it. `loop` is
  // refused by realpath itself.
  symlinkSync("missing/../circle", at("circle"));
  symlinkSync("loop", at("loop"));

  // `link` leads to `real/deep`, so `link/../file` is `real/file` and not a `file` beside the
  // link.
  const cases: [path: string, key: string][] = [
    ["real/file", at("real/file")],
    ["link/../file", at("real/file")],
    ["link/a/b", at("real/deep/a/b")],
    ["link/../a", at("real/a")],
    ["dangling", at("real/new")],
    ["missing/../dangling", at("real/new")],
    ["real/file/below", at("real/file/below")],
    ["", directory],
    ["~/x-missing", `${homedir()}/x-missing`],
  ];
  for (const [path, key] of cases) assert.equal((await target(path)).targetKey, key, path);
  for (const path of ["circle", "loop", "loop/below"]) {
    await assert.rejects(target(path), { name: "FsError", code: "FS_IO_ERROR" });
  }
  assert.equal(await fs.stat(await target("real/file/below")), undefined);
  // The last path goes from `real/new` up to `real`, then to the workspace, and ends at
  // `real-not`. That key begins with the same characters as `real` but isn't below it, so a bare
  // comparison of prefixes would be wrong.
  const [root, inside, outside] = await Promise.all(["real", "link", "dangling/../../real-not"].map(target));
  assert.ok(root && inside && outside);
  assert.deepEqual(
    [fs.contains(root, root), fs.contains(root, inside), fs.contains(root, outside)],
    [true, true, false],
  );
});

test("an entry is looked at where the system finds it", async (t) => {
  const { fs, at, target, directory } = await openWorkspace(t);
  mkdirSync(at("real/deep"), { recursive: true });
  writeFileSync(at("real/beside"), "12345");
  symlinkSync("real/deep", at("link"));
  assert.equal((await fs.lstat("link"))?.type, "symlink");
  assert.equal((await fs.stat(await target("link")))?.type, "directory");
  assert.equal((await fs.lstat("link/../beside"))?.size, 5);
  // `link/../beside` shortened as mere text would be this path, where nothing exists.
  assert.equal(await fs.lstat("beside"), undefined);
  await assert.rejects(fs.lstat("  "), { code: "FS_NOT_FOUND", message: "file_path must be a non-empty string" });

  symlinkSync("loop", at("loop"));
  const listed = async (name: string): Promise<object> => {
    const found = await target(name);
    return { name, target: found, ...(await fs.stat(found)) };
  };
  // A link that can't be followed doesn't make the listing fail. It appears as "other" under its
  // own path.
  assert.deepEqual(await fs.listDir(await target("")), [
    await listed("link"),
    { name: "loop", type: "other", target: { targetKey: at("loop"), displayPath: at("loop") } },
    await listed("real"),
  ]);
  const aborted = AbortSignal.abort();
  await assert.rejects(fs.resolve(directory, { signal: aborted }), { code: "FS_ABORTED", message: "resolve aborted" });
  await assert.rejects(fs.listDir(await target("real/beside")), { code: "FS_NOT_FOUND" });
});

test("a path that is missing up to its top is refused", { skip: process.platform === "win32" }, async (t) => {
  const { at } = await openWorkspace(t);
  // Nothing else here is like a drive that isn't there.
  const start = process.cwd();
  // The working directory belongs to the whole process, so later tests would otherwise run in a
  // removed one.
  t.after(() => process.chdir(start));
  mkdirSync(at("gone"));
  process.chdir(at("gone"));
  rmdirSync(at("gone"));
  // The parents of `a/b` are `a` and then `.`, which is its own parent. There realTarget stops and
  // passes on the error, where it would otherwise call itself forever.
  await assert.rejects(realTarget("a/b"), { code: "ENOENT" });
});

test("display paths keep a parent segment where links count", () => {
  // On Linux `link/..` stays, because dropping it would name another place if `link` is a symbolic
  // link; on Windows it is resolved as text. `a..b` and `..c` are ordinary names.
  const cases: [cwd: string, path: string, platform: NodeJS.Platform, shown: string][] = [
    ["/w", "./a//b", "linux", "/w/a/b"],
    ["/w", "link/../b", "linux", "/w/link/../b"],
    ["/w/..", "/a/./b", "linux", "/a/b"],
    ["/w", "a..b/..c", "linux", "/w/a..b/..c"],
    ["w", "a", "linux", `${process.cwd()}/w/a`],
    ["C:\\w", "link\\..\\b", "win32", "C:\\w\\b"],
    ["C:\\w", "D:/a", "win32", "D:\\a"],
  ];
  for (const [cwd, path, platform, shown] of cases) assert.equal(localDisplayPath(cwd, path, platform), shown);
});
