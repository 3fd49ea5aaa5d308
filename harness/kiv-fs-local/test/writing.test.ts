/*
 * Checks writes, edits and deletions of the local file system service on a real directory. The
 * tests prepare files with direct node calls, act through the service, and read the disk again to
 * see what was changed or left alone. Races and missing privileges need processes of their own, so
 * those tests start fixture programs. Some cases depend on the platform or on running as root and
 * are skipped elsewhere.
 */
import assert from "node:assert/strict";
import { spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import {
  chmodSync,
  chownSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { test } from "node:test";
import type { FsWriteExpectation } from "@quorvane-ai/kiv-fs";
import { LocalFileSystem } from "@quorvane-ai/kiv-fs-local";
import { Context } from "@quorvane-ai/trellon";
import { accessControlList, attributeOf, setAttribute } from "./attributes.ts";
import { openWorkspace } from "./workspace.ts";

/**
 * Windows has no `getuid`, which makes this false there.
 */
const isRoot = process.getuid?.() === 0;

test("a write happens only where what it expects is true", async (t) => {
  const { fs, at, target } = await openWorkspace(t);
  mkdirSync(at("directory"));
  writeFileSync(at("file"), "old");
  const file = await target("file");
  const first = await fs.stat(file);
  assert.ok(first);
  // This holds the version of "old". The first write below uses it up, and from then on the same
  // expectation serves as a stale one.
  const asFirst: FsWriteExpectation = { kind: "replaceIfVersion", version: first.version };
  const create: FsWriteExpectation = { kind: "createIfAbsent" };

  // The answer carries the version that a later `stat` reports, so a caller can write again
  // without another look at the file.
  const { version } = await fs.writeText(file, "new", asFirst);
  assert.equal(version, (await fs.stat(file))?.version);
  // "gone" was never created, so a version expected of it can't be met. "file/below" has a regular
  // file where a directory would have to be.
  const refusals: [name: string, expectation: FsWriteExpectation, code: string, message: RegExp][] = [
    ["file", asFirst, "FS_STALE_VERSION", /^cannot write ".*file": file changed since it was read$/],
    ["gone", asFirst, "FS_STALE_VERSION", /^cannot write ".*gone": file no longer exists$/],
    ["file", create, "FS_NOT_OBSERVED", /^cannot overwrite existing ".*file" without reading it first$/],
    ["directory", create, "FS_NOT_REGULAR_FILE", /^cannot write ".*directory": not a regular file$/],
    ["file/below", create, "FS_IO_ERROR", /^cannot write/],
  ];
  for (const [name, expectation, code, message] of refusals) {
    await assert.rejects(fs.writeText(await target(name), "lost", expectation), { name: "FsError", code, message });
  }
  // Without an expectation, only the aborted signal can stop this write.
  await assert.rejects(fs.writeText(file, "lost", undefined, AbortSignal.abort()), { code: "FS_ABORTED" });
  assert.equal(readFileSync(at("file"), "utf8"), "new");
  // The exact list shows that no refused write left a file behind, neither "gone" nor a temporary
  // one.
  assert.deepEqual(readdirSync(at("")), ["directory", "file"]);
});

test("a file in place of another keeps its owner, its permissions and the links to it", async (t) => {
  const { fs, at, target } = await openWorkspace(t);
  writeFileSync(at("script"), "old\r\n");
  // Only root can work on files of others.
  if (isRoot) chownSync(at("script"), 1234, 1235);
  chmodSync(at("script"), 0o751);
  // The ids are read back instead of assumed, since without root the file keeps those it was
  // created with.
  const { uid, gid } = statSync(at("script"));
  symlinkSync("script", at("link"));
  const written = await fs.writeText(await target("link"), "new\r\n");
  // Both texts are reported with LF, while the file on disk has CRLF. The version can't be
  // foretold, so it is compared with itself.
  assert.deepEqual(written, { operation: "update", version: written.version, before: "old\n", after: "new\n" });
  assert.equal(readFileSync(at("script"), "utf8"), "new\r\n");
  const now = statSync(at("script"));
  // The mask drops the file type from the mode and keeps the permission bits with the special
  // ones.
  assert.deepEqual([now.uid, now.gid, now.mode & 0o7777], [uid, gid, 0o751]);
  assert.ok(lstatSync(at("link")).isSymbolicLink());
  // Neither "new" nor "new/deep" exists, so the write has to make the directories too.
  assert.equal((await fs.writeText(await target("new/deep/file"), "")).operation, "create");
});

test(
  "a file in place of another keeps its access control list and extended attributes, and gains none",
  { skip: process.platform !== "linux" && "needs Linux" },
  async (t) => {
    const { fs, at, target } = await openWorkspace(t);
    for (const name of ["listed", "plain"]) writeFileSync(at(name), "old", { mode: 0o640 });
    const list = accessControlList(1234);
    if (!setAttribute(at("listed"), "system.posix_acl_access", list)) return t.skip("this file system has no ACLs");
    assert.ok(setAttribute(at("listed"), "user.origin", Buffer.from("mail")));
    // Every new file of the directory inherits this one.
    assert.ok(setAttribute(at(""), "system.posix_acl_default", accessControlList(4321)));

    for (const name of ["listed", "plain"]) {
      await fs.editText(await target(name), { oldString: "old", newString: "new", replaceAll: false });
    }
    assert.deepEqual(attributeOf(at("listed"), "system.posix_acl_access"), list);
    assert.equal(attributeOf(at("listed"), "user.origin")?.toString(), "mail");
    // The default list was set after "plain" was written. A list found here could only have come
    // with a new file that took its place.
    assert.equal(attributeOf(at("plain"), "system.posix_acl_access"), undefined);
  },
);

test("what can't be compared is written and deleted all the same", async (t) => {
  const { fs, at, target } = await openWorkspace(t, { diffBasisMaxBytes: 10 });
  // The NUL byte marks binary content, a lone 0xE9 is no valid UTF-8, and ten bytes already reach
  // the limit of 10.
  const contents = { binary: Buffer.from("a\0b"), latin: Buffer.from("caf\xe9", "latin1"), large: "0123456789" };
  for (const [name, content] of Object.entries(contents)) {
    writeFileSync(at(name), content);
    assert.equal((await fs.writeText(await target(name), "x")).before, null, name);
    // The write left "x", which could be compared, so the content is put back before the deletion
    // is tried.
    writeFileSync(at(name), content);
    assert.equal((await fs.deleteFile(await target(name))).before, null, name);
  }
  assert.deepEqual(readdirSync(at("")), []);
});

test("a deletion takes the file that was seen, and never what a link leads to", async (t) => {
  const { fs, at, target } = await openWorkspace(t);
  writeFileSync(at("file"), "text");
  symlinkSync("file", at("link"));
  const file = await target("file");
  const seen = await fs.stat(file);
  // A write through a link reaches the file behind it, but a deletion through one is refused.
  await assert.rejects(fs.deleteFile(await target("link")), {
    code: "FS_NOT_REGULAR_FILE",
    message: /link": not a reg/,
  });
  // `seen` is still current here, so the refusal comes from the signal alone.
  await assert.rejects(fs.deleteFile(file, seen, AbortSignal.abort()), { message: "delete aborted" });
  // This write goes around the service and makes `seen` stale.
  writeFileSync(at("file"), "more text");
  await assert.rejects(fs.deleteFile(file, seen), { code: "FS_STALE_VERSION" });
  assert.deepEqual(await fs.deleteFile(file, await fs.stat(file)), { before: "more text" });
  // A missing file counts as stale even when no version is expected.
  await assert.rejects(fs.deleteFile(file), { code: "FS_STALE_VERSION" });
});

test("of many creations in two processes one wins, whole", async (t) => {
  const { at } = await openWorkspace(t);
  const program = `${import.meta.dirname}/fixtures/create-once.ts`;
  const processes = ["a", "b"].map((name) =>
    spawn(process.execPath, [program, at("file"), name, "25"], { stdio: ["pipe", "pipe", "inherit"] }),
  );
  // Each process reports once when it is up. Waiting for both keeps a slow start from deciding the
  // race.
  await Promise.all(processes.map(({ stdout }) => once(stdout, "data")));
  // Reading starts before the signal to go, so that no outcome is missed. The first report is
  // already consumed and doesn't count among them.
  const outputs = processes.map(({ stdout }) => Array.fromAsync(stdout));
  for (const { stdin } of processes) stdin.write("go\n");
  const outcomes = (await Promise.all(outputs)).join("").trim().split("\n");
  const created = outcomes.filter((outcome) => outcome !== "FS_NOT_OBSERVED");
  // Two processes with 25 attempts each give 50 outcomes.
  assert.equal(outcomes.length, 50);
  // The one success names what the file holds, so the content is the winner's and not a mixture.
  assert.deepEqual(created, [`create ${readFileSync(at("file"), "utf8")}`]);
  assert.deepEqual(readdirSync(at("")), ["file"]);
});

/** Overwrites a file without root's capabilities, and answers with the failure. */
function overwriteUnprivileged(path: string, groups: string[] = []): string {
  const command = [process.execPath, `${import.meta.dirname}/fixtures/overwrite.ts`, path];
  // Root's capabilities would override the file modes under test. `setpriv` stands in front and
  // runs the rest of the command without them.
  if (isRoot) command.unshift("setpriv", "--bounding-set=-all", "--inh-caps=-all", ...groups);
  const [program = "", ...args] = command;
  const { status, stdout, stderr } = spawnSync(program, args, { encoding: "utf8" });
  // Empty output means that the overwrite succeeded, so a fixture that crashed must not pass for
  // one.
  assert.equal(status, 0, stderr);
  return stdout;
}

test("a write-protected file isn't replaced", { skip: process.platform === "win32" && "needs modes" }, async (t) => {
  const { at } = await openWorkspace(t);
  writeFileSync(at("file"), "precious", { mode: 0o444 });
  // On POSIX systems, renaming another file over this one takes rights to the directory alone. The
  // denial shows that the file's own mode counts as well.
  assert.equal(
    overwriteUnprivileged(at("file")),
    `FS_PERMISSION_DENIED cannot write "${at("file")}": permission denied`,
  );
  assert.equal(readFileSync(at("file"), "utf8"), "precious");
});

test("a file that a group works on stays the group's", { skip: !isRoot && "needs another group" }, async (t) => {
  const { at } = await openWorkspace(t);
  writeFileSync(at("file"), "shared");
  chownSync(at("file"), 1234, 1235);
  chmodSync(at("file"), 0o664);
  // The process owns nothing here and may write only as a member of group 1235. The owner isn't
  // checked afterwards, since without capabilities it can't give a file to user 1234.
  assert.equal(overwriteUnprivileged(at("file"), ["--groups=1235"]), "");
  const { gid, mode } = statSync(at("file"));
  assert.deepEqual([gid, mode & 0o7777], [1235, 0o664]);

  // The owner isn't in the group and can't keep it. The owner's own group mustn't get its rights.
  chownSync(at("file"), 0, 1236);
  assert.equal(overwriteUnprivileged(at("file")), "");
  // From 0o664 the group's 6 falls to 4, which is no more than others have.
  assert.equal(statSync(at("file")).mode & 0o7777, 0o644);
});

test("no change follows a directory that has become a link", { skip: process.platform !== "linux" }, async (t) => {
  const { fs, at, target } = await openWorkspace(t);
  for (const name of ["inner", "outside"]) {
    mkdirSync(at(name));
    writeFileSync(at(`${name}/file`), "old");
  }
  // The target is resolved while "inner" is still a real directory. Afterwards the same path leads
  // into "outside".
  const file = await target("inner/file");
  renameSync(at("inner"), at("was-inner"));
  symlinkSync("outside", at("inner"));
  // Neither call below states an expectation, so the refusal comes from the changed directory and
  // not from a version.
  const replaced = { code: "FS_STALE_VERSION", message: /its directory has been replaced$/ };
  await assert.rejects(fs.writeText(file, "new"), replaced);
  await assert.rejects(fs.deleteFile(file), replaced);
  assert.deepEqual(readdirSync(at("outside")), ["file"]);
  assert.equal(readFileSync(at("outside/file"), "utf8"), "old");
});

test("a limit that makes no sense keeps the service from starting", () => {
  // Zero, a fraction, and a number that is still a safe integer but too large: each breaks a
  // different rule.
  for (const diffBasisMaxBytes of [0, 1.5, 2 ** 52]) {
    assert.throws(
      () => new LocalFileSystem(new Context(), { cwd: null, diffBasisMaxBytes }),
      /^Error: fs-local: diffBasis/,
    );
  }
});
