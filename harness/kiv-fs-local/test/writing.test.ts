import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import {
  chmodSync,
  chownSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { test } from "node:test";
import type { FsWriteExpectation } from "@quorvane-ai/kiv-fs";
import { LocalFileSystem } from "@quorvane-ai/kiv-fs-local";
import { Context } from "@quorvane-ai/trellon";
import { openWorkspace } from "./workspace.ts";

test("a write happens only where what it expects is true", async (t) => {
  const { fs, at, target } = await openWorkspace(t);
  mkdirSync(at("directory"));
  writeFileSync(at("file"), "old");
  const file = await target("file");
  const first = await fs.stat(file);
  assert.ok(first);
  const asFirst: FsWriteExpectation = { kind: "replaceIfVersion", version: first.version };
  const create: FsWriteExpectation = { kind: "createIfAbsent" };

  const { version } = await fs.writeText(file, "new", asFirst);
  assert.equal(version, (await fs.stat(file))?.version);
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
  await assert.rejects(fs.writeText(file, "lost", undefined, AbortSignal.abort()), { code: "FS_ABORTED" });
  assert.equal(readFileSync(at("file"), "utf8"), "new");
  assert.deepEqual(readdirSync(at("")), ["directory", "file"]);
});

test("a file in place of another keeps its owner, its permissions and the links to it", async (t) => {
  const { fs, at, target } = await openWorkspace(t);
  writeFileSync(at("script"), "old\r\n");
  // Only an administrator can work on files of others.
  if (process.getuid?.() === 0) chownSync(at("script"), 1234, 1235);
  chmodSync(at("script"), 0o751);
  const { uid, gid } = statSync(at("script"));
  symlinkSync("script", at("link"));
  const written = await fs.writeText(await target("link"), "new\r\n");
  assert.deepEqual(written, { operation: "update", version: written.version, before: "old\n", after: "new\n" });
  assert.equal(readFileSync(at("script"), "utf8"), "new\r\n");
  const now = statSync(at("script"));
  assert.deepEqual([now.uid, now.gid, now.mode & 0o7777], [uid, gid, 0o751]);
  assert.ok(lstatSync(at("link")).isSymbolicLink());
  assert.equal((await fs.writeText(await target("new/deep/file"), "")).operation, "create");
});

test("what can't be compared is written and deleted all the same", async (t) => {
  const { fs, at, target } = await openWorkspace(t, { diffBasisMaxBytes: 10 });
  const contents = { binary: Buffer.from("a\0b"), latin: Buffer.from("caf\xe9", "latin1"), large: "0123456789" };
  for (const [name, content] of Object.entries(contents)) {
    writeFileSync(at(name), content);
    assert.equal((await fs.writeText(await target(name), "x")).before, null, name);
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
  await assert.rejects(fs.deleteFile(await target("link")), {
    code: "FS_NOT_REGULAR_FILE",
    message: /link": not a reg/,
  });
  await assert.rejects(fs.deleteFile(file, seen, AbortSignal.abort()), { message: "delete aborted" });
  writeFileSync(at("file"), "more text");
  await assert.rejects(fs.deleteFile(file, seen), { code: "FS_STALE_VERSION" });
  assert.deepEqual(await fs.deleteFile(file, await fs.stat(file)), { before: "more text" });
  await assert.rejects(fs.deleteFile(file), { code: "FS_STALE_VERSION" });
});

test("of many creations in two processes one wins, whole", { timeout: 60_000 }, async (t) => {
  const { at } = await openWorkspace(t);
  const program = `${import.meta.dirname}/fixtures/create-once.ts`;
  const processes = ["a", "b"].map((name) =>
    spawn(process.execPath, [program, at("file"), name, "25"], { stdio: ["pipe", "pipe", "inherit"] }),
  );
  await Promise.all(processes.map(({ stdout }) => once(stdout, "data")));
  const outputs = processes.map(({ stdout }) => Array.fromAsync(stdout));
  for (const { stdin } of processes) stdin.write("go\n");
  const outcomes = (await Promise.all(outputs)).join("").trim().split("\n");
  const created = outcomes.filter((outcome) => outcome !== "FS_NOT_OBSERVED");
  assert.equal(outcomes.length, 50);
  assert.deepEqual(created, [`create ${readFileSync(at("file"), "utf8")}`]);
  assert.deepEqual(readdirSync(at("")), ["file"]);
});

test("a limit that makes no sense keeps the service from starting", () => {
  for (const diffBasisMaxBytes of [0, 1.5, 2 ** 52]) {
    assert.throws(
      () => new LocalFileSystem(new Context(), { cwd: null, diffBasisMaxBytes }),
      /^Error: fs-local: diffBasis/,
    );
  }
});
