import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

/** A test, or whatever else ends a server: `node:test`'s context fits. */
export interface Scope {
  after(end: () => unknown): void;
}

/** A directory for one test. `end` runs before it is removed. */
export function scratchDirectory(scope: Scope, end?: () => unknown): string {
  const directory = mkdtempSync(join(tmpdir(), "plenvaro-server-"));
  scope.after(async () => {
    try {
      await end?.();
    } finally {
      rmSync(directory, { recursive: true, force: true });
    }
  });
  return directory;
}
