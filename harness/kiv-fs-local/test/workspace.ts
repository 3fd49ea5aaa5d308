/*
 * Gives a test a file system service on a fresh temporary directory. A bare name becomes a path
 * for direct node calls through `at`, or a target for the service through `target`.
 */
import { mkdtempSync, realpathSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { TestContext } from "node:test";
import type { FileSystem, FsTarget } from "@quorvane-ai/kiv-fs";
import { LocalFileSystem } from "@quorvane-ai/kiv-fs-local";
import { Context } from "@quorvane-ai/trellon";

export interface Workspace {
  readonly directory: string;
  readonly fs: FileSystem;
  readonly at: (name: string) => string;
  readonly target: (name: string) => Promise<FsTarget>;
}

/** The service in an empty directory of its own, which goes with the test. */
export async function openWorkspace(t: TestContext, config: { diffBasisMaxBytes?: number } = {}): Promise<Workspace> {
  const directory = realpathSync(mkdtempSync(join(tmpdir(), "kiv-fs-")));
  const root = new Context();
  await root.plugin(LocalFileSystem, { cwd: directory, ...config });
  t.after(async () => {
    // The service goes first, so that it never runs on a directory that has been removed. `force`
    // lets a test remove the directory itself.
    await root.fiber.dispose();
    rmSync(directory, { recursive: true, force: true });
  });
  const { fs } = root;
  return { directory, fs, at: (name) => join(directory, name), target: (name) => fs.resolve(name) };
}
