/*
 * Takes one loader through a missing package, a package that throws while it loads and a working
 * one, all inside a temporary directory.
 */
import assert from "node:assert/strict";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { pathToFileURL } from "node:url";
import { createLazyRequire } from "@quorvane-ai/kiv-lazy-require";

test("a module that is missing is found once it has been installed, and then loaded once", (t) => {
  const directory = mkdtempSync(join(tmpdir(), "kiv-lazy-"));
  t.after(() => rmSync(directory, { recursive: true, force: true }));
  const library = join(directory, "node_modules/optional-library");
  // `a.js` is never written: only its directory matters, as the place where the search for
  // `node_modules` begins.
  const load = createLazyRequire<{ loads: number }>("optional-library", pathToFileURL(join(directory, "a.js")).href);

  assert.throws(load, { code: "MODULE_NOT_FOUND" });
  mkdirSync(library, { recursive: true });
  writeFileSync(join(library, "index.js"), "throw new Error('half installed')");
  assert.throws(load, /half installed/);
  // The count lives on `globalThis`, outside the module, so a second evaluation would show as 2.
  writeFileSync(join(library, "index.js"), "exports.loads = (globalThis.loads = (globalThis.loads ?? 0) + 1)");
  assert.equal(load().loads, 1);
  assert.equal(load(), load());
});
