/*
 * Writes the files one test needs and removes them when that test ends.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import type { TestContext } from "node:test";

/** A temporary directory with these files. Objects are written as JSON. */
export function directoryWith(t: TestContext, files: Readonly<Record<string, unknown>>): string {
  // The system's temporary directory can be a symbolic link; with the real path, names built here
  // match those of modules loaded from it.
  const directory = realpathSync(mkdtempSync(join(tmpdir(), "kiv-boot-")));
  t.after(() => rmSync(directory, { recursive: true, force: true }));
  for (const [name, content] of Object.entries(files)) {
    const path = join(directory, name);
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, typeof content === "string" ? content : JSON.stringify(content));
  }
  return directory;
}
