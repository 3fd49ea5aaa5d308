/*
 * Builds a source tree for the install tests: tiny files, two links, and a manifest whose members
 * a test can override.
 */
import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";

/** Writes a runtime tree of tiny files. `lib/linked` is a link that leads out of the tree. */
export function writeRuntime(tree: string, manifest: object = {}): void {
  const at = (path: string): string => join(tree, "dependencies", path);
  const files = ["python/bin/python3.12", "python/lib/python3.12/site-packages/tea.py", "../../outside"];
  for (const path of [...files, "node/bin/node", "node/node_modules/tea.js", "pnpm/bin/pnpm.mjs"]) {
    mkdirSync(dirname(at(path)), { recursive: true });
    writeFileSync(at(path), "tiny", { mode: 0o755 });
  }
  symlinkSync("python3.12", at("python/bin/python3"));
  // Four steps up from python/lib lead past the tree, to the file "outside" written beside it.
  symlinkSync("../../../../outside", at("python/lib/linked"));
  // The files of Node.js and pnpm are there in any case, but the manifest promises them only if a
  // test says so.
  const whole = { platform: process.platform, python: "3.12.1", pythonPackages: { tea: "1.0" }, ...manifest };
  writeFileSync(join(tree, "runtime.json"), JSON.stringify(whole));
}
