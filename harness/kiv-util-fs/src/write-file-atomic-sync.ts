import { randomUUID } from "node:crypto";
import { mkdirSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { syncDirectorySync } from "./directory.ts";

/** `writeFileAtomic` for a small file that has to change together with something in memory. A link is replaced. */
export function writeFileAtomicSync(
  path: string,
  content: string | Uint8Array,
  modes: { mode: number; dirMode: number },
): void {
  const directory = dirname(path);
  mkdirSync(directory, { recursive: true, mode: modes.dirMode });
  const staged = join(directory, `.${randomUUID()}.tmp`);
  try {
    writeFileSync(staged, content, { flag: "wx", mode: modes.mode, flush: true });
    renameSync(staged, path);
  } catch (error) {
    rmSync(staged, { force: true });
    throw error;
  }
  syncDirectorySync(directory);
}
