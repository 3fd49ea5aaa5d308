/*
 * Runs the sandboxed file system on real directories and links, to see that the policy decides by
 * where a path really leads. `openPlace` builds a new directory tree and the services for each
 * test, and removes both afterwards. The table of mutations lets the test of forbidden changes try
 * each of them on each path. The last test swaps a directory for a link between resolving a path
 * and writing to it.
 */
import assert from "node:assert/strict";
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test, type TestContext } from "node:test";
import type { FileSystem, FsTarget } from "@quorvane-ai/kiv-fs";
import { SandboxedFileSystem } from "@quorvane-ai/kiv-fs-sandbox";
import { type SandboxMode, type SandboxPolicy, SandboxPolicyService } from "@quorvane-ai/kiv-sandbox-policy";
import { SessionProjectionRegistry } from "@quorvane-ai/kiv-session-projection";
import { Context } from "@quorvane-ai/trellon";

interface Place {
  readonly fs: FileSystem;
  readonly at: (name: string) => string;
  readonly policy: (mode: SandboxMode) => SandboxPolicy;
}

/** A workspace with links out of it and a link to it, beside a directory that isn't part of it. */
async function openPlace(t: TestContext): Promise<Place> {
  // The temporary directory may itself lie behind a link. With its real path, the only links in
  // play are those made below.
  const directory = realpathSync(mkdtempSync(join(tmpdir(), "kiv-fs-sandbox-")));
  const at = (name: string): string => join(directory, name);
  mkdirSync(at("work/inner"), { recursive: true });
  mkdirSync(at("outside"));
  for (const name of ["work/file", "outside/file"]) writeFileSync(at(name), "old\n");
  symlinkSync(at("outside"), at("work/out"));
  symlinkSync(at("outside/file"), at("work/out-file"));
  // This link leads to a file that doesn't exist, so writing through it would create one outside.
  symlinkSync(at("outside/new"), at("work/out-new"));
  symlinkSync(at("work"), at("alias"));

  const root = new Context();
  t.after(async () => {
    // The services end before their directory is removed.
    await root.fiber.dispose();
    rmSync(directory, { recursive: true, force: true });
  });
  await root.plugin(SessionProjectionRegistry);
  // The workspace is named by a link while the file system starts in the real directory, so
  // changes are allowed only if links are followed on both sides.
  await root.plugin(SandboxPolicyService, { workspaceRoot: at("alias") });
  await root.plugin(SandboxedFileSystem, { cwd: at("work") });
  return { fs: root.fs, at, policy: (mode) => root.sandboxPolicy.resolve({ mode }) };
}

const hunks = [{ oldLines: ["old"], newLines: ["new"] }];
const edit = { oldString: "old", newString: "new", replaceAll: false };

/** Every way to change a file. */
const mutations: Record<string, (fs: FileSystem, target: FsTarget, policy?: SandboxPolicy) => Promise<unknown>> = {
  // No expectation is given, so a refusal can't come from a version that doesn't match. The two
  // moves at the end put the target at either end, as both the source and the destination need the
  // policy's consent.
  write: (fs, target, policy) => fs.writeText(target, "new\n", undefined, undefined, policy),
  edit: (fs, target, policy) => fs.editText(target, edit, undefined, undefined, policy),
  patch: (fs, target, policy) => fs.patchText(target, hunks, undefined, undefined, policy),
  delete: (fs, target, policy) => fs.deleteFile(target, undefined, undefined, policy),
  "move away": async (fs, target, policy) =>
    fs.moveText(target, await fs.resolve("moved"), hunks, undefined, undefined, policy),
  "move there": async (fs, target, policy) =>
    fs.moveText(await fs.resolve("file"), target, hunks, undefined, undefined, policy),
};

/**
 * In the fifth path, dropping `out/..` as mere text would leave `work/outside/new`, which is in
 * the workspace. Followed as a link, `out` leads to `outside`, and `..` from there leads out of
 * the workspace.
 */
const outside = ["../outside/file", "out/file", "out-file", "out-new", "inner/../out/../outside/new", "out/deep/new"];

test("what the mode forbids stays as it was, whichever way leads there", async (t) => {
  const { fs, at, policy } = await openPlace(t);
  // Holds only names, sorted to be comparable; it shows files that were created, moved or deleted.
  // The contents are compared separately at the end.
  const tree = (): string[] => readdirSync(at(""), { recursive: true, encoding: "utf8" }).sort();
  const before = tree();
  const forbidden: [mode: SandboxMode, paths: string[]][] = [
    ["read-only", ["file", "new", "inner/../file", ...outside]],
    ["workspace-write", outside],
  ];
  for (const [mode, paths] of forbidden) {
    for (const path of paths) {
      for (const [name, mutate] of Object.entries(mutations)) {
        const change = mutate(fs, await fs.resolve(path), policy(mode));
        await assert.rejects(change, { name: "FsError", code: "FS_SANDBOX_DENIED" }, `${mode}: ${name} ${path}`);
      }
    }
  }
  assert.deepEqual(tree(), before);
  for (const name of ["work/file", "outside/file"]) assert.equal(readFileSync(at(name), "utf8"), "old\n");
});

test("what the mode allows is done", async (t) => {
  const { fs, at, policy } = await openPlace(t);
  assert.equal(fs.sandboxMode, "workspace-write");
  // Without a policy the default mode applies, and the directory `new` doesn't exist yet. `?.`
  // would skip a missing entry of the table, but the contents compared below would show that.
  await mutations.write?.(fs, await fs.resolve("new/deep"));
  await mutations.edit?.(fs, await fs.resolve(at("alias/file")), policy("workspace-write"));
  await mutations.patch?.(fs, await fs.resolve("out-file"), policy("danger-full-access"));
  const names = ["work/new/deep", "work/file", "outside/file"];
  assert.deepEqual(
    names.map((name) => readFileSync(at(name), "utf8")),
    ["new\n", "new\n", "new\n"],
  );
});

test("a directory that becomes a link after the path was resolved leads nowhere", async (t) => {
  const { fs, at, policy } = await openPlace(t);
  // Resolved while `inner` is still a real directory, so the key of the target lies in the
  // workspace. A check of that key alone would let the write through.
  const target = await fs.resolve("inner/file");
  renameSync(at("work/inner"), at("work/was-inner"));
  symlinkSync(at("outside"), at("work/inner"));
  await assert.rejects(fs.writeText(target, "new", undefined, undefined, policy("workspace-write")), {
    code: "FS_SANDBOX_DENIED",
  });
  assert.equal(readFileSync(at("outside/file"), "utf8"), "old\n");

  rmSync(at("work/inner"));
  // The link now leads to itself, so following it can't end. That must come out as an `FsError`
  // too, not as the bare error of the system.
  symlinkSync("inner", at("work/inner"));
  await assert.rejects(fs.writeText(target, "new"), { name: "FsError", code: "FS_IO_ERROR" });
});
