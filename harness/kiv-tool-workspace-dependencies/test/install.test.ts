/*
 * Runs the installer on real directories in the system's temporary folder, with tiny source trees
 * from the fixture. The inode of the installed Python tells whether a copy was kept or replaced,
 * and a listing of the root's neighbours shows whether anything was left behind.
 */
import assert from "node:assert/strict";
import { lstatSync, mkdtempSync, readdirSync, readlinkSync, rmSync, statSync, writeFileSync } from "node:fs";
import fs from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { test, type TestContext } from "node:test";
import { installPrimaryRuntime } from "../src/install.ts";
import { writeRuntime } from "./runtime-fixture.ts";

/**
 * Gives a test its own home and as many source trees as it asks for. The home doesn't exist yet,
 * so the first install has to create it.
 */
function startMachine(t: TestContext) {
  const directory = mkdtempSync(join(tmpdir(), "kiv-runtime-"));
  t.after(() => rmSync(directory, { recursive: true }));
  const root = join(directory, "home", "runtime");
  const source = (manifest?: object): string => {
    const tree = mkdtempSync(join(directory, "source-"));
    writeRuntime(tree, manifest);
    return tree;
  };
  return {
    source,
    install: (tree: string) => installPrimaryRuntime(tree, root, new AbortController().signal),
    at: (path: string) => join(root, "dependencies", path),
    // A lock may stay, but a staging directory or a previous copy would show up here.
    besideRoot: () => readdirSync(dirname(root)).filter((name) => !name.endsWith(".lock")),
  };
}

test("installs at the same time make one copy, of real files and the alias; a newer source replaces it", async (t) => {
  const { source, install, at, besideRoot } = startMachine(t);
  const tree = source();
  const [paths, same] = await Promise.all([install(tree), install(tree)]);
  const python = at("python/bin/python3");
  const pythonPackages = at("python/lib/python3.12/site-packages");
  assert.deepEqual([paths, same], [{ python, pythonPackages, pythonDistributions: { tea: "1.0" } }, paths]);
  assert.equal(readlinkSync(python), "python3.12");
  // In the source this is a link that leads out of the tree, so a plain file proves that the copy
  // was dereferenced. The mask is the owner's execute bit, which must survive copying.
  assert.ok(lstatSync(at("python/lib/linked")).isFile() && statSync(python).mode & 0o100);

  const { ino } = statSync(python);
  await install(tree);
  assert.equal(statSync(python).ino, ino);
  assert.deepEqual(await install(source({ node: "24", pnpm: "10" })), {
    ...paths,
    node: at("node/bin/node"),
    nodePackages: at("node/node_modules"),
    pnpm: at("pnpm/bin/pnpm.mjs"),
  });
  assert.deepEqual(besideRoot(), ["runtime"]);
});

test("a bad source leaves the installed copy alone, and a damaged copy is not trusted", async (t) => {
  const { source, install, at, besideRoot } = startMachine(t);
  const good = source();
  const { python, pythonPackages } = await install(good);
  const { ino } = statSync(python);
  // The manifest names Node.js but its program is gone, so this source fails only after copying,
  // when the staging directory is checked.
  const incomplete = source({ node: "24" });
  rmSync(join(incomplete, "dependencies/node/bin/node"));
  // Each source fails at another step: platform, manifest, aliases, payload. Version 3.11.2 calls
  // for python3.11, while the fixture's link leads to python3.12.
  const cases: [string, RegExp][] = [
    [source({ platform: "other" }), /built for other/],
    [source({ python: "3.12/../.." }), /must have platform, python/],
    [source({ python: "3.11.2" }), /invalid Python alias dependencies\/python\/bin\/python3$/],
    [incomplete, /ENOENT/],
  ];
  for (const [tree, message] of cases) await assert.rejects(install(tree), message);
  assert.deepEqual([statSync(python).ino, besideRoot()], [ino, ["runtime"]]);

  rmSync(pythonPackages, { recursive: true });
  writeFileSync(pythonPackages, "");
  // The installed manifest still matches, so the copy is checked instead of replaced, and the
  // check fails.
  await assert.rejects(install(good), /expected directory at .*site-packages/);
  // Now the manifest can't be parsed, so the copy counts as outdated and the same source replaces
  // it.
  writeFileSync(at("../runtime.json"), "{");
  await install(good);
  assert.ok(statSync(pythonPackages).isDirectory());
});

test("when the last rename fails, the old copy is put back", async (t) => {
  const { source, install, besideRoot } = startMachine(t);
  const { python } = await install(source());
  const { ino } = statSync(python);
  const { rename } = fs;
  // Only a rename out of a staging directory fails. Moving the old copy aside and back goes to the
  // real function, which was taken before the mock.
  const failing = t.mock.method(fs, "rename", (from: string, to: string) =>
    from.includes(".primary-runtime-") ? Promise.reject(new Error("busy")) : rename(from, to),
  );
  // The installer imports rename by name, and such a binding sees the mock, or its removal, only
  // after this call.
  syncBuiltinESMExports();
  t.after(() => {
    failing.mock.restore();
    syncBuiltinESMExports();
  });
  // The extra member makes the manifests differ, so the install goes as far as the swap.
  await assert.rejects(install(source({ build: 2 })), /busy/);
  assert.deepEqual([statSync(python).ino, besideRoot()], [ino, ["runtime"]]);
});
